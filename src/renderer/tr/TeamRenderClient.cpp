/*
 * Greets the server and then sends the picture band by band from a polling loop. Each round may
 * take one band out of the frame buffer and send it; the answer tells which band is next and when.
 * mSyncTimer holds the planned time of the next band, mRetryTimer the pause after a failure. Once
 * rendering is over, mIsFinishing lets bands go without the plan, until enough of them are counted
 * or the backoff reaches DEAD.
 */
#include "renderer/tr/TeamRenderClient.h"

#include <algorithm>

#include "cinema/C4DThread.h"
#include "kestal/Environment.h"
#include "plugin/PluginIds.h"
#include "renderer/RenderSession.h"
#include "renderer/tr/ServerCall.h"
#include "renderer/utils/FrameBufferHandler.h"
#include "renderer/utils/SynchronizedSettings.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix::TeamRender {

using namespace ClassicProtocol;

namespace {

constexpr int DEAD = 1 << 7;  // the backoff after eight failures in a row

String nameOf(MessageResult result) { return String(*enumName(result)); }

// 23 bits fit a float exactly, so the largest result is just below 1 and is not rounded up to it.
float getUniform(Xorshift64StarRng& rng) { return float(uint32_t(rng.next()) >> 9) / float(1 << 23); }  // [0, 1)

}

// --- start ---

bool TeamRenderClient::initialize(RenderSession& session, TrSettings const& settings) {
  IFrameBuffer const& frame = session.core->getFrameBuffer();
  mChunks = Chunks(frame.getSize().x, frame.getSize().y, frame.getElementCount(), settings.packetSize);
  mSyncInterval = settings.automatic ? session.settings->get(Setting::RefreshInterval).toInt() : settings.syncInterval;
  mRng = Xorshift64StarRng(createRandomSeed());
  mSeed = uint32_t(mRng.next());

  logInfo("[TR] Sending HELLO to server");
  MessageResult result = sayHello(session);
  if (result == MessageResult::UnsupportedServer) {
    logInfo("[TR] Server does not support our protocol (UNSUPPORTED_SERVER)");
    // handleResponse has put the version to use into mProtocolVersion. At -1 there is none in
    // common, and the first result stands.
    if (mProtocolVersion >= 0) result = sayHello(session);
  }
  if (result != MessageResult::Success) {
    logInfo("[TR] Initialization failed: " + nameOf(result));
    return false;
  }
  logInfo("[TR] Connection established");
  // Comes after the greeting, because the server's answer may have replaced mSeed.
  initializeSettings(*session.settings, int(mSeed));
  if (mIsFinishing) mFinalChunksSent = mChunks.count;  // the server has all that it needs
  return true;
}

MessageResult TeamRenderClient::sayHello(RenderSession& session) {
  NetworkData hello;
  hello.metadata.SetId(HELLO);
  hello.metadata.SetInt32(VERSION, mProtocolVersion);
  addPostProcessMetadata(hello.metadata, *session.settings);
  return sendMessageToServer(hello);
}

// --- one exchange ---

MessageResult TeamRenderClient::sendMessageToServer(NetworkData const& request) {
  NetRenderService* const service = GetGlobalNetRenderService();
  RenderJob* const job = service ? service->GetActive() : nullptr;
  if (!job) {
    logInfo("[TR] UNKNOWN_ERROR while sending data");
    return MessageResult::UnknownError;
  }
  SentBuffer out(*job), answer(*job);
  if (!request.store(out)) {
    logInfo("[TR] MEMORY_ERROR while sending data");
    return MessageResult::MemoryError;
  }

  Timer const timer;
  Int32 const sent = NetSendData(service, job->GetServerUuid(), &out, &answer, nullptr);
  // At least 1 ms, since the transfer rate is divided by it.
  int64_t const elapsed = std::max<int64_t>(1, timer.getElapsed());
  switch (sent) {
    case NetResult::Delivered:
      break;
    case NetResult::NetworkFailure:
      return MessageResult::ConnectionError;
    case NetResult::CommunicationFailure:
      return MessageResult::CommunicationError;
    case NetResult::OutOfMemory:
      return MessageResult::MemoryError;
    default:
      return MessageResult::UnknownError;
  }
  // Only bands are measured: 2000000 bytes there and back in 500 ms make 4000000 bytes per second.
  // The product is formed in 64 bits and capped before it becomes an int.
  if (request.metadata.GetId() == RESULT)
    mTransferRate = int(std::min<int64_t>((int64_t(out.size) + answer.size) * 1000 / elapsed, INT32_MAX));
  return handleResponse(request, NetworkData(answer).metadata, elapsed);
}

MessageResult TeamRenderClient::handleResponse(NetworkData const& request, BaseContainer const& response,
                                               int64_t elapsed) {
  int const status = response.GetInt32(STATUS);
  if (status == UNSUPPORTED_VERSION) {
    int const version = response.GetInt32(SERVER_VERSION, -1);
    // Only a version below ours is taken over. The same, a higher or a missing one becomes -1,
    // which keeps initialize from greeting again.
    mProtocolVersion = version < LEGACY_PROTOCOL_VERSION ? std::max(version, -1) : -1;
    return MessageResult::UnsupportedServer;
  }
  if (status == NOT_USABLE) return MessageResult::CommunicationError;
  if (status != ACCEPTED) return MessageResult::UnknownError;

  int const interval = response.GetInt32(SYNC_INTERVAL);
  mIsAwaited = response.GetBool(IS_AWAITED);
  // After one failure an awaited band is still due at once; at a backoff of 2 the plan no longer
  // counts, and getPause adds 2 seconds. The backoff is still the old one here, as synchronize
  // lowers it only after this answer.
  bool const isPlanned = (mIsAwaited || interval > 0) && mBackoff <= 1;  // the server knows when the end should come
  int const delay = mIsAwaited ? 0 : getNextDelay(interval > 0 ? interval : mSyncInterval, elapsed);
  mSyncTimer = Timer((isPlanned ? 0 : getPause()) + delay);
  if (request.metadata.GetId() == RESULT) mChunkIndex = (mChunkIndex + 1) % mChunks.count;
  // Counted before IS_FINISHED is read: the band whose answer brings that news was sent while
  // rendering went on, and is not a final one.
  if (mIsFinishing) ++mFinalChunksSent;
  if (response.GetBool(IS_FINISHED)) mIsFinishing = true;
  if (response.GetBool(IS_COMPLETE)) mFinalChunksSent = mChunks.count;
  // The band in turn is only the default; the server may name another. The clamp keeps the row
  // range of dumpChunk inside the picture.
  mChunkIndex = std::clamp(response.GetInt32(NEXT_CHUNK, mChunkIndex), 0, mChunks.count - 1);
  mSeed = uint32_t(response.GetInt32(SEED, Int32(mSeed)));
  return MessageResult::Success;
}

// Spread, so that the clients of a job don't all send at once; slow exchanges take half of the time at most.
int TeamRenderClient::getNextDelay(int interval, int64_t elapsed) {
  float const random = getUniform(mRng);
  // An exchange of 6000 ms is followed by a wait of 3000 to 9000 ms.
  if (elapsed >= interval) return int(float(elapsed) * (random + 0.5f));
  int const rest = interval - int(elapsed);
  // An interval of 5000 ms less an exchange of 1000 leaves 4000, spread to between 3000 and 5000.
  return rest + int((random - 0.5f) * float(rest / 2));
}

// --- bands ---

bool TeamRenderClient::synchronize(IFrameBuffer& frame, Stats& stats) {
  Optional<Progress> const progress = stats.getProgress();
  bool const isDue = mSyncTimer.check() && (!progress || progress->phase >= RenderPhase::Rendering);
  // Finishing overrides the plan and the render phase, but not the pause after a failure.
  if (!mRetryTimer.check() || !(isDue || mIsFinishing)) return false;

  NetworkData result;
  if (!dumpChunk(frame, result.block)) {
    // The user is warned once; only a band that could be dumped makes another warning possible.
    if (!std::exchange(mLacksRoom, true)) warnOfNoRoom();
    noteFailure(MessageResult::MemoryError);  // the job must not wait for this machine for ever
    return false;
  }
  mLacksRoom = false;
  result.metadata.SetId(RESULT);
  result.metadata.SetBool(IS_FINAL, mIsFinishing);
  result.metadata.SetInt32(VERSION, mProtocolVersion);
  result.metadata.SetInt32(TRANSFER_RATE, mTransferRate);
  result.metadata.SetInt32(CHUNK, mChunkIndex);
  logInfo("[TR] Sending chunk %d/%d to the server", mChunkIndex, mChunks.count);
  MessageResult const sent = sendMessageToServer(result);
  if (sent != MessageResult::Success) {
    noteFailure(sent);
    // Taking the band cleared its samples in the frame, so they would be lost if they were not put
    // back. The block still points into mRoom, which stays unchanged until the next dump.
    takeBack(result.block.bytes, result.block.size, frame, stats);
    logInfo("[TR] Frame synchronization failed: " + nameOf(sent));
    return false;
  }
  // One success does not wipe out a run of failures: 64 falls to 16, then 4, then 1.
  mBackoff = std::max(1, mBackoff / 4);
  if (mFinalChunksSent > 0) logInfo("[TR] Finished chunks: %d/%d", mFinalChunksSent, mChunks.count);
  return true;
}

// The samples of the next band move into memory.
bool TeamRenderClient::dumpChunk(IFrameBuffer& frame, NetworkData::Block& dump) {
  Pixel const size = frame.getSize();
  int const first = mChunkIndex * mChunks.rowsPerChunk;
  // The last band may be lower: of 1080 rows at 500 per band, the third has rows 1000 to 1079.
  FrameRegion const region{{0, first}, {size.x, std::min(first + mChunks.rowsPerChunk, size.y)}};
  auto const getRoom = [&](int64_t count) {
    if (count > mRoom.size) {
      // The old memory goes first, so that both blocks are never held together. If the new one
      // cannot be had, the size is already 0 and matches.
      mRoom = {};
      mRoom = {std::make_unique_for_overwrite<uint8_t[]>(size_t(count)), count};
    }
    dump = {mRoom.bytes.get(), count};
    return mRoom.bytes.get();
  };
  bool const isTaken = frame.take(region, getRoom);
  if (!isTaken) logInfo("[TR] Aborting synchronization: dumpExr failed");
  return isTaken;
}

int TeamRenderClient::getPause() const {
  constexpr int LONGEST = 8, SECOND = 1000;
  // Backoffs of 1, 2, 4, 8 and 16 give 1, 2, 4, 8 and 8 seconds: the pause stops growing while the
  // backoff goes on towards DEAD.
  return std::min(mBackoff, LONGEST) * SECOND;
}

// Who is cut off has half a minute to come back, at the end some seconds. A server that refuses what comes after a
// break has ended the job itself.
void TeamRenderClient::noteFailure(MessageResult failure) {
  bool const isOver = isBroken() && failure == MessageResult::CommunicationError;
  mBackoff = isOver ? DEAD : std::max(1, 2 * mBackoff);
  // While finishing, 8 seconds become 800 ms.
  mRetryTimer = Timer(mIsFinishing ? getPause() / 10 : getPause());
}

void TeamRenderClient::renderLoop(RenderSession& session, BaseThread* thread) {
  constexpr int POLL_MS = 100;
  mThread = thread;
  bool isCancelled = false;
  while (mBackoff < DEAD && !sentAllFinalChunks()) {
    bool const hasSent = synchronize(session.core->getFrameBuffer(), session.core->getStats());
    if (bool const isStopped = isBroken(); !mIsFinishing && (isStopped || !session.isRendering())) {
      logInfo("[TR] Canceling render because of %s", isStopped ? "test break" : "session was not rendering");
      mIsFinishing = true;
      // Drops a pause left from an earlier failure, so that it does not hold up the final bands.
      mRetryTimer = Timer();
    }
    // Stands outside the branch above because the server's answer can set mIsFinishing too; the
    // exchange makes it happen once.
    if (mIsFinishing && !std::exchange(isCancelled, true)) session.cancelRender(true);
    // The last bands go one after another.
    if (!sentAllFinalChunks() && !((mIsFinishing || mIsAwaited) && hasSent)) GeSleep(POLL_MS);
  }
  // Needed when the loop ended without finishing, as at DEAD, or was never entered because the
  // server had all at the greeting.
  if (!isCancelled) session.cancelRender(true);
}

}
