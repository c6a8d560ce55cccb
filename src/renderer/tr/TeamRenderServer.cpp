/*
 * Collects the partial results of several rendering machines in one picture and tells each machine
 * what to send next. start() lays out the bands and the pass plan, then launches the rendering
 * thread and the server thread. The latter polls in gatherResults(), redraws the picture and
 * decides how long to wait, while handleMessage() merges what arrives into the core's frame buffer
 * and answers with the next band. Both paths meet in the atomic flags and in the guarded mClients
 * and mPlan. finalize() has to end the server thread before the picture is finished.
 */
#include "renderer/tr/TeamRenderServer.h"

#include <algorithm>

#include "cinema/MultipassBitmap.h"
#include "foundation/Random.h"
#include "kestal/Str.h"
#include "renderer/RenderSession.h"
#include "renderer/tr/ServerCall.h"
#include "renderer/utils/FrameBufferHandler.h"
#include "renderer/utils/SynchronizedSettings.h"
#include "utils/Converter.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix::TeamRender {

using namespace ClassicProtocol;

namespace {
constexpr int LONGEST_SILENCE = 120000;  // ms
// Compared with <=, so five refusals in a row are forgiven and the sixth shuts the client out.
// From then on isWorthReading() turns away its greetings too, so a new hello cannot clear the
// count.
constexpr int MOST_REFUSALS = 5;
}

TeamRenderServer::ClientResult::ClientResult() : timeout(LONGEST_SILENCE) {}

// The thread works on the members of this object, so it has to be over before the first of them is
// destroyed.
TeamRenderServer::~TeamRenderServer() { mServerThread.End(true); }

// --- the job's life ---

bool TeamRenderServer::start(RenderSession& session, TrSettings const& settings, ServerContext const& context) {
  mSession = &session;
  mContext = context;
  initializeSession(session, mContext);
  setProgress(session, mContext, TeamRenderPhase::INITIALIZATION, 0);
  NetRenderData const& frame = *context.netRenderData;
  mChunks = Chunks(frame.width, frame.height, session.core->getFrameBuffer().getElementCount(), settings.packetSize);
  mLargestMessage = context.job->GetLargestBuffer();
  mPassLimit = session.settings->get(Setting::PassLimit).toInt();
  {
    auto const plan = mPlan.access();
    *plan = ChunkPlan(mChunks.count, mPassLimit);
  }
  // In automatic mode the interval may grow from the refresh interval up to the set value,
  // depending on the size of the results. Otherwise both bounds are equal, and getSyncInterval()
  // can only shorten the interval near the end.
  mSyncInterval = settings.automatic ? session.settings->get(Setting::RefreshInterval).toInt() : settings.syncInterval;
  mLongestInterval = settings.automatic ? settings.syncInterval : mSyncInterval;
  int const seed = session.settings->getRandomSeed();
  mSeed = seed ? uint32_t(seed) : createRandomSeed();
  mTimeSinceStart.reset();

  mRenderingThread = makeAutoPtr<ServerRenderingThread>(session, "TrRenderThread");
  // The server thread comes last because its loop reads what was set above.
  if (!mRenderingThread->startAndWait(context.thread) || !mServerThread.Start()) return false;
  logInfo("[TR] Started");
  return true;
}

void TeamRenderServer::stop(StopType type) {
  // LetDenoise only raises a flag, and the loop goes on until the clients have sent what they
  // still owe or are given up. The other types break the thread, and only CancelAndWait blocks the
  // caller meanwhile.
  if (type == StopType::LetDenoise)
    mIsStopped = true;
  else
    mServerThread.End(type == StopType::CancelAndWait);
}

void TeamRenderServer::gatherResults(BaseThread& thread) {
  constexpr int POLL_MS = 100, PROGRESS_MS = 1000, SOON_MS = 1000, LATER_MS = 5000, MANY_MS = 30000, GOODBYE_MS = 2000;
  Timer progress(PROGRESS_MS, Timer::Periodic), update(SOON_MS), wholeUpdate(MANY_MS, Timer::Periodic);
  Timer goodbye(GOODBYE_MS);
  showProgress(false);
  while (!isFinished() || countActiveClients() > 0) {
    // A complete picture need not wait for a client whose line is slow or dead.
    if (!mIsComplete) goodbye.reset();
    // Each turn before completion has reset this timer, so the two seconds count from about the
    // moment when the picture became complete. Then the loop ends even if clients still count as
    // active.
    if (goodbye.check()) break;
    GeSleep(POLL_MS);
    if (thread.TestBreak()) {
      logInfo("[TR] ServerThread received Break");
      break;
    }
    if (progress.check()) showProgress(false);
    if (!mNeedsUpdate || !update.check()) continue;
    updateBitmap(wholeUpdate.check());
    // Started after the redraw, so a slow redraw does not use up the pause before the next one.
    update = Timer(mTimeSinceStart.getElapsed() > MANY_MS ? LATER_MS : SOON_MS);
  }
  showProgress(true);  // the picture itself comes at once, or as soon as it is denoised
}

// Asking can change the state: once a reason to stop is seen, mIsStopped is set and nothing clears
// it again.
bool TeamRenderServer::isFinished() {
  Optional<Progress> const progress = mSession->core->getStats().getProgress();
  bool const isStoppedByHost = mContext.thread && mContext.thread->TestBreak();
  // It also holds when all passes are rendered, of which some are still on their way.
  bool const isHolding = progress && progress->phase == RenderPhase::Holding && !hasAllPasses();
  if (isStoppedByHost || isHolding) mIsStopped = true;
  // The plan stays locked until the whole condition is evaluated, while isSendingSlow() locks
  // mClients. Code that needs both has to keep this order, or two threads could block each other.
  if (hasAllPasses() && !isSendingSlow(mPlan.access()->countLacking())) mIsStopped = true;
  return mIsStopped || mIsComplete;
}

bool TeamRenderServer::hasAllPasses() const {
  return mPassLimit > 0 && int64_t(mSession->core->getStats().getPassCount()) >= mPassLimit;
}

int TeamRenderServer::countActiveClients() {
  auto const clients = mClients.access();
  return int(std::ranges::count_if(*clients, [this](auto& entry) {
    auto& [id, client] = entry;
    Machine const* const machine = getMachine(mContext, id);
    bool const hasLeft = machine && machine->GetCurrentJobCommand() != JobCommand::Renders;
    bool const isUseful = client.refusals <= MOST_REFUSALS;
    return client.finalChunks < mChunks.count && isUseful && !hasLeft && !client.timeout.check();
  }));
}

void TeamRenderServer::updateBitmap(bool isWhole) {
  // Cleared before drawing: a result that arrives meanwhile sets it again and gets its own redraw.
  // Cleared afterwards, that result could stay unseen until another one comes.
  mNeedsUpdate = false;
  updatePicture(*mSession, mContext, isWhole);
}

void TeamRenderServer::showProgress(bool isDone) {
  using Phase = TeamRenderPhase;
  bool const hasClients = !mClients.access()->empty();
  Phase const phase = isDone                         ? Phase::POSTPROCESSING
                      : !hasClients                  ? Phase::WAITING_FOR_CLIENTS
                      : mIsStopped || hasAllPasses() ? Phase::WAITING_FOR_CHUNKS
                                                     : Phase::RENDERING;
  setProgress(*mSession, mContext, phase, countActiveClients());
}

void TeamRenderServer::finalize(BaseDocument&) {
  if (!mRenderingThread) return;
  mServerThread.End(true);
  finishPicture(*mSession, mContext, *mRenderingThread);
  mRenderingThread.reset();
  if (!mClients.access()->empty())
    logInfo(
        "[TR] Total rendering time is preparing + rendering + finishing phase = (connection wait + assets transfer + "
        "scene parsing + UHD cache computation) + (remaining assets transfer when on demand transfer is enabled + "
        "rendering) + (denoising + final transfer of rendered images to server)");
}

// --- messages ---

bool TeamRenderServer::handleMessage(C4DUuid const& sender, NetRenderBuffer const& in, NetRenderBuffer* out) {
  if (!isWorthReading(sender, in)) return false;
  NetworkData const request(in);
  NetworkData response;
  int status = NOT_USABLE;
  switch (request.metadata.GetId()) {
    case 0:
      logInfo("[TR] Received invalid message from " + getMachineName(mContext, sender));
      return false;
    case HELLO:
      status = handleHello(sender, request.metadata);
      break;
    case RESULT:
      status = handleResult(sender, request);
      break;
  }
  response.metadata.SetInt32(SERVER_VERSION, LEGACY_PROTOCOL_VERSION);
  response.metadata.SetInt32(STATUS, status);
  response.metadata.SetInt32(SYNC_INTERVAL, getSyncInterval(in.size));
  response.metadata.SetBool(IS_AWAITED, isAwaited(sender));
  // The atomic increment gives messages different counter values even when several are handled at
  // once.
  response.metadata.SetInt32(SEED, Int32(Xorshift64StarRng(mSeed++).next()));
  // Asked after the message was handled, so the client whose result completes the picture learns
  // of the end in this very answer.
  bool const isOver = isFinished();
  if (isOver) {
    logInfo("[TR] Sending RenderingFinished");
    response.metadata.SetBool(IS_FINISHED, true);
  }
  if (status != ACCEPTED) return response.store(*out);  // it sends the same once more

  bool const renders = !isOver && !request.metadata.GetBool(IS_FINAL);
  Optional<int> const next = mPlan.access()->chooseNext(sender, renders, mTimeSinceStart.getElapsed());
  if (next) {
    response.metadata.SetInt32(NEXT_CHUNK, *next);
  } else {
    response.metadata.SetBool(IS_COMPLETE, true);
    sayGoodbye(sender);
  }
  return response.store(*out);
}

// Results that no render can have are refused, after time and memory went into them: a client that goes on sending
// such, or more than the picture has, is no longer listened to.
bool TeamRenderServer::isWorthReading(C4DUuid const& client, NetRenderBuffer const& message) {
  if (message.size > mLargestMessage) {
    logInfo("[TR] Received more data than the picture has from " + getMachineName(mContext, client));
    return false;
  }
  auto const clients = mClients.access();
  auto const known = clients->find(client);
  return known == clients->end() || known->second.refusals <= MOST_REFUSALS;
}

int64_t TeamRenderServer::getRest(int64_t interval) const {
  int64_t const passes = int64_t(mSession->core->getStats().getPassCount());
  if (mPassLimit <= 0 || passes <= 0) return -1;
  // What was rendered since the last results is not counted yet.
  int64_t const now = mTimeSinceStart.getElapsed(), counted = now - std::min(interval, now) / 2;
  // Extrapolates linearly. With 500 of 1000 passes after 60000 ms and an interval of 4000, counted
  // is 58000, which makes 116000 ms for all passes and leaves 56000.
  return std::max<int64_t>(counted * mPassLimit / passes - now, 0);
}

// Clients hear of the end when they send: the nearer it comes, the sooner they do. 0: they keep their own interval.
// Both sides spend on a large result what many samples would cost, so those come less often.
int TeamRenderServer::getSyncInterval(int64_t receivedBytes) const {
  constexpr int64_t SHORTEST_MS = 200, BYTES_PER_MS = 20000;
  // Keeps the bounds of std::clamp in order when the set interval is shorter than the refresh
  // interval; a reversed pair is undefined behaviour.
  int64_t const longest = std::max(mSyncInterval, mLongestInterval);
  int64_t const usual = std::clamp<int64_t>(receivedBytes / BYTES_PER_MS, mSyncInterval, longest);
  int const preset = usual > mSyncInterval ? int(usual) : 0;
  int64_t const rest = getRest(preset);
  // With bounds of 1000 and 5000 ms, a result of 40 million bytes gives 2000. If 3000 ms are left,
  // half of that, 1500, is sent instead; with 300 left the floor of 200 applies.
  return rest >= 0 && rest / 2 < usual ? int(std::max(rest / 2, SHORTEST_MS)) : preset;
}

bool TeamRenderServer::isSendingSlow(int chunkCount) {
  int64_t const passes = int64_t(mSession->core->getStats().getPassCount()), now = mTimeSinceStart.getElapsed();
  auto const clients = mClients.access();
  int64_t longest = 0;
  for (auto const& [id, client] : *clients) longest = std::max(longest, client.chunkTime * chunkCount);
  // Compares the slowest line with the time one client needs for a pass, now * clients / passes,
  // multiplied out so that zero passes cannot divide. Four clients with 100 passes in 50000 ms
  // take 2000 each; ten bands of 300 ms take 3000, which is slow.
  return longest * passes > now * int64_t(clients->size());
}

// When it can send its whole picture only just before the end, it has to begin.
bool TeamRenderServer::isAwaited(C4DUuid const& client) {
  int64_t const rest = getRest(0);
  // isSendingSlow() locks mClients itself, so it is called before the lock below is taken.
  if (rest < 0 || !isSendingSlow(mChunks.count)) return false;
  auto const clients = mClients.access();
  auto const known = clients->find(client);
  return known != clients->end() && rest < known->second.chunkTime * mChunks.count;
}

int TeamRenderServer::handleHello(C4DUuid const& client, BaseContainer const& metadata) {
  logInfo("[TR] Received initialization message from " + getMachineName(mContext, client));
  if (metadata.GetInt32(VERSION) > LEGACY_PROTOCOL_VERSION) return UNSUPPORTED_VERSION;
  if (isFinished()) return ACCEPTED;  // it has nothing to send
  ClientResult fresh;
  fresh.helloTime = mTimeSinceStart.getElapsed();
  {
    auto const clients = mClients.access();
    clients->insert_or_assign(client, fresh);
  }
  mPlan.access()->begin(client, fresh.helloTime);
  // exchange() lets a single greeting through, even when several arrive at once.
  if (mAwaitsPostProcess.exchange(false)) parsePostProcessFromClient(*mSession, metadata);
  return ACCEPTED;
}

int TeamRenderServer::handleResult(C4DUuid const& client, NetworkData const& request) {
  ::String const machine = getMachineName(mContext, client);
  int const chunk = request.metadata.GetInt32(CHUNK);
  if (!request.block.bytes || chunk < 0 || chunk >= mChunks.count) {
    logInfo("[TR] Received invalid render chunk from " + machine);
    return NOT_USABLE;
  }
  // A late band is acknowledged without being merged, so the sender need not repeat it and the
  // complete picture stays as it is.
  if (mIsComplete) return ACCEPTED;
  Expected<MergeResult> const merged = mSession->core->getFrameBuffer().merge(request.block.bytes, request.block.size);
  if (!merged) {
    logInfo("[TR] Received invalid render chunk from " + Converter::convertString(machine) + ": " + merged.error());
    auto const clients = mClients.access();
    ++(*clients)[client].refusals;
    return NOT_USABLE;
  }
  mSession->frameBufferHandler.nothingRendered = false;
  mSession->core->getStats().add(merged->stats);
  mNeedsUpdate = true;

  bool const isFinal = request.metadata.GetBool(IS_FINAL);
  {
    auto const plan = mPlan.access();
    plan->add(client, chunk, merged->stats.passes, !isFinal, mTimeSinceStart.getElapsed());
    // Decided under the same lock as add(); the block ends before mClients is locked.
    if (plan->countLacking() == 0) mIsComplete = true;
  }

  auto const clients = mClients.access();
  ClientResult& result = (*clients)[client];
  result.passes += merged->stats.passes;
  // The rate counts bytes per second: 6 million bytes at 2 million per second give 3000 ms.
  // Without a rate the last known time is kept.
  if (int64_t const rate = request.metadata.GetInt32(TRANSFER_RATE); rate > 0)
    result.chunkTime = request.block.size * 1000 / rate;
  result.refusals = 0;
  result.timeout.reset();
  // Previews move the end of the rendering phase forward and final bands leave it, which is how
  // logTimes() tells rendering from finishing.
  if (isFinal)
    ++result.finalChunks;
  else
    result.lastPreviewTime = mTimeSinceStart.getElapsed();
  logInfo("[TR] Received " + ::String(result.finalChunks ? "final" : "preview") + " render chunk " +
          IntToString(chunk) + "/" + IntToString(mChunks.count) + " of " + IntToString(Int64(result.passes)) + "/" +
          IntToString(mPassLimit) + " passes from " + machine);
  if (isFinal && result.finalChunks >= mChunks.count) logTimes(machine, result);
  return ACCEPTED;
}

void TeamRenderServer::sayGoodbye(C4DUuid const& client) {
  auto const clients = mClients.access();
  auto const known = clients->find(client);
  if (known == clients->end() || known->second.finalChunks >= mChunks.count) return;
  // Counts as if all final bands had come, which takes the client out of countActiveClients().
  known->second.finalChunks = mChunks.count;
  logTimes(getMachineName(mContext, client), known->second);
}

void TeamRenderServer::logTimes(::String const& machine, ClientResult const& result) const {
  int64_t const now = mTimeSinceStart.getElapsed();
  auto const log = [&](char const* what, int64_t time) {
    logInfo(String::fromAscii(what) + Str::getFormattedTime(time, L":") + " on " + Converter::convertString(machine));
  };
  log("[TR] Preparing phase took ", result.helloTime);
  // The three phases add up to the total: a hello at 5 s, the last preview at 65 s and the end at
  // 70 s give 5, 60 and 5.
  log("[TR] Rendering phase took ", result.lastPreviewTime - result.helloTime);
  log("[TR] Finishing phase took ", now - result.lastPreviewTime);
  log("[TR] Total rendering time was ", now);
}

}
