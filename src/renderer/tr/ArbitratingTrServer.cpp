/*
 * Runs a distributed render in which client machines keep rendering and hand over their results
 * one at a time. A sync thread polls every 200 ms: it merges complete results into the session's
 * frame buffer, drops silent clients and asks the next one. Messages from clients come in through
 * handleMessage, which collects packets in the sender's record for the thread to pick up. Both
 * sides share the records and the one open request through the guarded mClients, and mPhase, which
 * only rises, tells them when the job ends. start has to come first, and finalize stops the thread
 * before it clears the records.
 */
#include "renderer/tr/ArbitratingTrServer.h"

#include <algorithm>

#include "cinema/MultipassBitmap.h"
#include "kestal/Str.h"
#include "renderer/RenderSession.h"
#include "renderer/tr/NetworkMessageData.h"
#include "renderer/tr/ServerCall.h"
#include "renderer/tr/TeamRenderHandler.h"
#include "renderer/utils/FrameBufferHandler.h"
#include "renderer/utils/SynchronizedSettings.h"
#include "utils/C4DUniqueId.h"
#include "utils/Converter.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix::TeamRender {

using namespace ArbitratedProtocol;
using Phase = ITrServer::TeamRenderPhase;

namespace {

constexpr int LONGEST_SILENCE = 20000;  // ms that a client may take for its next packet
constexpr int MOST_FAILURES = 2;
constexpr int SOON_MS = 1000, LATER_MS = 5000;  // between two updates of the host's picture
constexpr int MANY_MS = 30000;                  // the same with all of its passes

String describe(int64_t first, int64_t size, ::String const& machine) {
  return Str::getFormattedMemorySize(first) + " - " + Str::getFormattedMemorySize(first + size) + ") from " +
         Converter::convertString(machine);
}

}

// --- clients ---

bool ArbitratingTrServer::ClientRecord::canBeAsked() const {
  return isActive && !hasLeft && !isDone && failures <= MOST_FAILURES;
}

// The phases are differences between moments counted from the server's start. With a hello at 5 s,
// the last message at 65 s and the last merge at 66 s, it prints 5 s, 60 s and 1 s, and 66 s as
// the total.
void ArbitratingTrServer::ClientRecord::logSummary() const {
  auto const format = [](int64_t ms) { return Str::getFormattedTime(ms, L":"); };
  logInfo("[TR server] Preparing phase took " + format(helloTime));
  logInfo("[TR server] Rendering phase took " + format(lastMessageTime - helloTime));
  logInfo("[TR server] Finishing phase took " + format(lastMergeTime - lastMessageTime));
  logInfo("[TR server] Rendered total of " + Converter::convertString(IntToString(Int64(passes))) + " passes in " +
          format(lastMergeTime));
}

ArbitratingTrServer::ClientRecord* ArbitratingTrServer::Clients::find(C4DUuid const& id) {
  auto const found = records.find(id);
  return found == records.end() ? nullptr : &found->second;
}

void ArbitratingTrServer::Clients::forgetRequest(C4DUuid const& id) {
  if (asked && *asked == id) asked.reset();
}

bool ArbitratingTrServer::isRendering(C4DUuid const& id) const {
  Machine const* const machine = getMachine(mContext, id);
  return machine && machine->GetCurrentJobCommand() == JobCommand::Renders;
}

int ArbitratingTrServer::countClients() {
  auto const clients = mClients.access();
  return int(std::ranges::count_if(clients->records, [](auto const& entry) { return entry.second.canBeAsked(); }));
}

// --- the job's life ---

ArbitratingTrServer::~ArbitratingTrServer() { mSyncThread.End(true); }

bool ArbitratingTrServer::start(RenderSession& session, TrSettings const& settings, ServerContext const& context) {
  mSession = &session;
  mContext = context;
  mInterval = Timer(std::max(settings.syncInterval, 0));
  mBitmapTimer = Timer(SOON_MS);
  mWholeBitmapTimer = Timer(MANY_MS, Timer::Periodic);
  initializeSession(session, mContext);
  setProgress(session, mContext, Phase::INITIALIZATION, 0);
  mLargestResult = context.job->GetLargestBuffer();
  int const seed = session.settings->getRandomSeed();
  {
    auto const clients = mClients.access();
    // A fixed seed in the settings gives the same series of client seeds in each run, handed out
    // in the order of the hellos; 0 means a random start.
    clients->seeds = Xorshift64StarRng(seed ? uint32_t(seed) : createRandomSeed());
  }
  mTimeSinceStart.reset();

  mRenderingThread = makeAutoPtr<ServerRenderingThread>(session, "TrRenderThread");
  // The sync thread reads the members set above, so it is started last, and not at all when the
  // rendering thread fails to start.
  return mRenderingThread->startAndWait(context.thread) && mSyncThread.Start();
}

// LetDenoise only lifts the phase, so the loop goes on and fetches what clients still hold; the
// other types end the thread, and CancelAndWait also waits for it. A failed exchange reloads
// `before`, so the loop stops as soon as someone else has raised the phase far enough.
void ArbitratingTrServer::stop(StopType type) {
  if (type == StopType::LetDenoise) {
    Phase before = mPhase;
    while (before < Phase::WAITING_FOR_CHUNKS && !mPhase.compare_exchange_weak(before, Phase::WAITING_FOR_CHUNKS)) {}
  } else {
    mSyncThread.End(type == StopType::CancelAndWait);
  }
}

void ArbitratingTrServer::arbitrate(BaseThread& thread) {
  constexpr int POLL_MS = 200;
  updatePhase(Phase::WAITING_FOR_CLIENTS, 0);
  while (mPhase < Phase::FINISHED && !thread.TestBreak()) {
    GeSleep(POLL_MS);
    checkRenderCompletion();
    updateClients(thread);
    if (mIsBitmapDirty && mBitmapTimer.check()) updateBitmap();
  }
  if (thread.TestBreak())
    logInfo("[TR server] Canceling render - server was interrupted.");
  else
    terminateClients(thread);
  updatePhase(Phase::POSTPROCESSING, 0);
}

// Raises the phase but never lowers it, as stop may set a later one meanwhile. When the loop ends,
// `before` is either the lower value that was replaced or one that is already high enough, so the
// maximum is the phase to show.
void ArbitratingTrServer::updatePhase(Phase phase, int nodes) {
  Phase before = mPhase;
  while (before < phase && !mPhase.compare_exchange_weak(before, phase)) {}
  setProgress(*mSession, mContext, std::max(before, phase), nodes);
}

void ArbitratingTrServer::checkRenderCompletion() {
  Optional<Progress> const progress = mSession->core->getStats().getProgress();
  bool const isStoppedByHost = mContext.thread && mContext.thread->TestBreak();
  if (isStoppedByHost || (progress && progress->phase == RenderPhase::Holding)) stop(StopType::LetDenoise);
}

void ArbitratingTrServer::updateBitmap() {
  mIsBitmapDirty = false;
  updatePicture(*mSession, mContext, mWholeBitmapTimer.check());
  // The picture is refreshed about every second during the first 30 s and about every 5 s later,
  // and only after a merge has marked it dirty.
  mBitmapTimer = Timer(mTimeSinceStart.getElapsed() > MANY_MS ? LATER_MS : SOON_MS);
}

void ArbitratingTrServer::finalize(BaseDocument&) {
  if (!mRenderingThread) return;
  // The sync thread merges into the frame buffer and uses the records, so it has to be over before
  // the picture is finished and the records go. The reset of mRenderingThread makes a second call
  // return at once.
  mSyncThread.End(true);
  finishPicture(*mSession, mContext, *mRenderingThread);
  mRenderingThread.reset();
  auto const clients = mClients.access();
  if (!clients->records.empty())
    logInfo(
        "[TR server] Total rendering time is preparing + rendering + finishing phase = (connection wait + assets "
        "transfer + scene parsing + UHD cache computation) + (remaining assets transfer when on demand transfer is "
        "enabled + rendering) + (denoising + final transfer of rendered images to server)");
  clients->records.clear();
}

// --- arbitration ---

void ArbitratingTrServer::updateClients(BaseThread& thread) {
  // The pass limit is tested only after results were taken, since nothing else here adds passes;
  // once it is reached, the phase goes straight to FINISHED without a last round.
  if (mergeResults()) {
    mInterval.reset();
    if (hasEnoughPasses()) return updatePhase(Phase::FINISHED, 0);
  }
  dropSilentClients();
  if (haveAllLeft()) {
    reportWarning("All machines of the render network have left before the picture was complete.");
    stop(StopType::LetDenoise);
  }
  bool const isLastRound = mPhase >= Phase::WAITING_FOR_CHUNKS;
  int const count = countClients();
  // A client whose final result is still on its way counts until that is merged or the client is
  // given up, so the job does not end too early.
  if (isLastRound && count == 0) return updatePhase(Phase::FINISHED, 0);
  if (count > 0) updatePhase(Phase::RENDERING, count);
  // Before the last round a request waits for the interval or a good reason; in the last round the
  // next one goes out as soon as the previous one is settled.
  if (!isLastRound && !mInterval.check() && !isWorthAsking()) return;
  if (Optional<C4DUuid> const next = chooseClient()) askForResult(*next, isLastRound, thread);
}

// Clients may come and go while a result is merged.
bool ArbitratingTrServer::mergeResults() {
  Stack<C4DUuid> ids;
  {
    auto const clients = mClients.access();
    for (auto const& [id, client] : clients->records)
      if (client.result.isComplete()) ids.push_back(id);
  }
  for (C4DUuid const& id : ids) {
    ReceivedResult result;
    ::String name;
    {
      auto const clients = mClients.access();
      ClientRecord* const client = clients->find(id);
      // The lock was released after the ids were gathered, and a new hello may have replaced the
      // record with an empty one.
      if (!client || !client->result.isComplete()) continue;
      result = client->result.take();
      name = client->name;
    }
    Optional<uint64_t> const passes = merge(name, result);
    auto const clients = mClients.access();
    ClientRecord* const client = clients->find(id);
    // The request stays open until the merge is over, which keeps a second result from being asked
    // for meanwhile.
    clients->forgetRequest(id);
    client->result.noteMerged();
    client->failures = passes ? 0 : client->failures + 1;
    client->passes += passes.value_or(0);
    // Set after a failed merge too, so the client goes to the back of the queue instead of staying
    // the oldest.
    client->lastMergeTime = mTimeSinceStart.getElapsed();
    client->isDone = client->isAskedForAll;
    if (!client->isDone) continue;
    logInfo("[TR server] Received final data from " + name);
    client->logSummary();
  }
  return !ids.empty();
}

// What clients say of their passes does not count before it is merged.
Optional<uint64_t> ArbitratingTrServer::merge(::String const& machine, ReceivedResult& result) {
  Expected<MergeResult> const merged = result.accumulateTo(mSession->core->getFrameBuffer());
  if (!merged) {
    logInfo("[TR server] Failed to accumulate data retrieved from client " + Converter::convertString(machine) + ": " +
            merged.error());
    return {};
  }
  mSession->frameBufferHandler.nothingRendered = false;
  mSession->core->getStats().add(merged->stats);
  mIsBitmapDirty = true;
  if (merged->incomplete) logInfo("[TR server] Incomplete data retrieved from " + machine);
  return merged->stats.passes;
}

bool ArbitratingTrServer::hasEnoughPasses() const {
  int const limit = mSession->settings->get(Setting::PassLimit).toInt();
  return limit > 0 && mSession->core->getStats().getPassCount() >= uint64_t(limit);
}

void ArbitratingTrServer::dropSilentClients() {
  int64_t const now = mTimeSinceStart.getElapsed();
  auto const clients = mClients.access();
  for (auto& [id, client] : clients->records) {
    if (client.isDone) continue;
    // A complete result that waits to be merged keeps its sender from being counted as gone, even
    // if the host says it has stopped.
    bool const hadLeft = std::exchange(client.hasLeft, !client.result.isComplete() && !isRendering(id));
    bool const isAsked = clients->asked && *clients->asked == id;
    // A request starts the clock anew, and so does each packet: asked at 10 s and last heard at 14
    // s, a client is given up once the time passes 34 s.
    int64_t const silence = now - std::max(client.lastMessageTime, client.lastRequestTime);
    if (client.hasLeft) {
      clients->forgetRequest(id);
      if (!hadLeft) logInfo("[TR server] Client " + client.name + " no longer rendering.");
    } else if (isAsked && silence > LONGEST_SILENCE) {
      client.isActive = false;
      // Put above the limit at once, so that after a timeout in the last round the client is not
      // tried again, while a request that could not be delivered allows up to two more.
      client.missed = MOST_FAILURES + 1;
      clients->forgetRequest(id);
      logInfo("[TR server] Deactivating client " + client.name + " (timeout)");
    } else if (mPhase < Phase::WAITING_FOR_CHUNKS ? silence > LONGEST_SILENCE : client.missed <= MOST_FAILURES) {
      client.isActive = true;  // is tried once more; at the end at once
    }
  }
}

// Before the interval is over: for the first picture, and when clients should have enough by now at their speed so far.
bool ArbitratingTrServer::isWorthAsking() {
  int const limit = mSession->settings->get(Setting::PassLimit).toInt();
  int64_t const now = mTimeSinceStart.getElapsed();
  double merged = 0, open = 0;  // ms of rendering
  auto const clients = mClients.access();
  for (auto const& [id, client] : clients->records) {
    merged += double(client.lastMergeTime - client.helloTime);
    if (client.canBeAsked()) open += double(now - client.lastMergeTime);
  }
  double const passes = double(mSession->core->getStats().getPassCount());
  // Estimates the passes at the speed so far, multiplied out so that nothing is divided by zero.
  // With 100 passes merged from 50 s and 25 s still open, 100 * 75 reaches 150 * 50 for a limit of
  // 150, so it is time to ask.
  return passes == 0 || (limit > 0 && passes * (merged + open) >= limit * merged);
}

// Or they send nothing of use. Others may still be preparing the scene.
bool ArbitratingTrServer::haveAllLeft() {
  constexpr int PATIENCE = 60000;  // ms
  // RENDERING is entered only with a client that can be asked, so the records are not empty below,
  // where all_of would be true for none.
  if (mPhase != Phase::RENDERING) return false;
  auto const clients = mClients.access();
  return std::ranges::all_of(clients->records, [this](auto const& entry) {
    auto const& [id, client] = entry;
    return (!isRendering(id) || client.failures > MOST_FAILURES) &&
           mTimeSinceStart.getElapsed() - client.lastMessageTime > PATIENCE;
  });
}

// Whose picture is the oldest; none while a result is awaited.
Optional<C4DUuid> ArbitratingTrServer::chooseClient() {
  auto const clients = mClients.access();
  if (clients->asked) return {};
  ClientRecord* oldest = nullptr;
  for (auto& [id, client] : clients->records) {
    // On a tie the first one found stays. With last merges at 4 s, 1.5 s and 3 s the second is
    // chosen; a client without a merge counts from its hello.
    if (!client.canBeAsked() || (oldest && client.lastMergeTime >= oldest->lastMergeTime)) continue;
    oldest = &client;
    clients->asked = id;
  }
  if (oldest) oldest->lastRequestTime = mTimeSinceStart.getElapsed();
  return clients->asked;
}

// In the last round it ends its render before it sends, so that nothing is left behind.
void ArbitratingTrServer::askForResult(C4DUuid const& id, bool isLast, BaseThread& thread) {
  ::String name;
  bool isLocal = false;
  {
    auto const clients = mClients.access();
    ClientRecord& client = *clients->find(id);
    client.isAskedForAll = isLast;
    name = client.name;
    isLocal = client.isLocal;
  }
  logInfo("[TR server] Requesting " + ::String(isLast ? "final" : "partial") + " result from " + name + "...");
  BaseContainer request(VideoPostType::Renderer);
  request.SetBool(SENDS_DATA, true);
  if (isLast) request.SetBool(IS_FINISHED, true);
  bool const isReached = sendMessage(id, request, isLocal, thread);
  auto const clients = mClients.access();
  ClientRecord& client = *clients->find(id);
  client.missed = isReached ? 0 : client.missed + 1;
  if (isReached) return;
  // Out of the choice until dropSilentClients activates it again or it sends something; the
  // request is freed so that another client can have its turn.
  client.isActive = false;
  clients->forgetRequest(id);
}

// Those that are silent would hold up the end of the job; the host tells them.
void ArbitratingTrServer::terminateClients(BaseThread& thread) {
  Stack<std::pair<C4DUuid, bool>> remaining;
  {
    auto const clients = mClients.access();
    for (auto& [id, client] : clients->records)
      if (client.isActive && !std::exchange(client.isDone, true)) remaining.push_back({id, client.isLocal});
  }
  BaseContainer notice(VideoPostType::Renderer);
  notice.SetInt32(REQUEST, NOTHING_WANTED);
  notice.SetBool(IS_FINISHED, true);
  for (auto const& [id, isLocal] : remaining)
    if (!sendMessage(id, notice, isLocal, thread)) return;
}

bool ArbitratingTrServer::sendMessage(C4DUuid const& id, BaseContainer const& message, bool isLocal,
                                      BaseThread& thread) const {
  if (isLocal
          ? TeamRenderHandler::handleClientMessage(message)
          : NetGeSyncMessage(mContext.job->GetNetRenderService(), id, message, &thread, false) == NetResult::Delivered)
    return true;
  logInfo("[TR server] Failed to send message to " + getMachineName(mContext, id));
  return false;
}

// --- messages of clients ---

bool ArbitratingTrServer::handleMessage(C4DUuid const& sender, NetRenderBuffer const& in, NetRenderBuffer* out) {
  if (in.size > mLargestResult) {  // reading it might copy it
    logInfo("[TR server] Received more data than the picture has from " + getMachineName(mContext, sender));
    auto const clients = mClients.access();
    if (ClientRecord* const client = clients->find(sender)) ++client->failures;
    // Without this the sync thread would wait for a result that has just been refused, until the
    // timeout.
    clients->forgetRequest(sender);
    return false;
  }
  ReceivedNetworkMessage const message(in);
  if (!message.isValid()) {
    logInfo("[TR server] Received invalid message from " + getMachineName(mContext, sender));
    return false;
  }
  if (message.getProtocolVersion() < PROTOCOL_VERSION)
    return message.setResponse(*out, AckResult::UnsupportedProtocol, {}, {});

  BaseContainer answer;
  bool isAccepted = false;
  BaseContainer const* const metadata = message.metadata();
  if (metadata && mPhase < Phase::FINISHED) switch (metadata->GetId()) {
      case HELLO:
        isAccepted = handleHello(sender, *metadata, answer);
        break;
      case RESULT:
        isAccepted = handleResult(sender, message);
        break;
      case PING:
        isAccepted = handlePing(sender);
        break;
    }
  return message.setResponse(*out, isAccepted ? AckResult::Accepted : AckResult::NotAccepted, answer, PROTOCOL_VERSION);
}

bool ArbitratingTrServer::handleHello(C4DUuid const& sender, BaseContainer const& metadata, BaseContainer& answer) {
  ::String const name = getMachineName(mContext, sender);
  logInfo("[TR server] Received initialization message from " + name);
  bool isFirst = false;
  {
    auto const clients = mClients.access();
    // The mask clears the sign bit, so the seed is never negative.
    answer.SetInt32(SEED, Int32(clients->seeds.next() & INT32_MAX));
    // A latecomer is told to stop and gets no new record, so the last round does not grow.
    if (mPhase >= Phase::WAITING_FOR_CHUNKS) {
      answer.SetBool(IS_FINISHED, true);
      return true;
    }
    if (ClientRecord const* const known = clients->find(sender)) {
      logInfo("[TR server] Machine " + name + " reconnected; previous statistics:");
      known->logSummary();
    }
    clients->forgetRequest(sender);
    // A fresh record throws away half-received packets and old failures. Its lastMergeTime starts
    // at the hello, so time spent on preparing does not count as rendering in isWorthAsking.
    ClientRecord& client = clients->records[sender] = ClientRecord();
    client.name = name;
    client.isLocal = metadata.GetUInt64(SESSION) == C4DUniqueID::getSessionUid();
    client.helloTime = client.lastMessageTime = client.lastMergeTime = mTimeSinceStart.getElapsed();
    // Only the first hello that gets this far supplies the post-process settings; the exchange
    // under the lock settles which one, and the parsing waits until the lock is released.
    isFirst = std::exchange(clients->awaitsPostProcess, false);
  }
  if (isFirst) parsePostProcessFromClient(*mSession, metadata);
  return true;
}

bool ArbitratingTrServer::handleResult(C4DUuid const& sender, ReceivedNetworkMessage const& message) {
  auto const clients = mClients.access();
  ClientRecord* const client = clients->find(sender);
  if (!client) {
    logInfo("[TR server] Received message from unexpected client " + getMachineName(mContext, sender));
    return false;
  }
  if (client->failures > MOST_FAILURES) return false;  // looking at it costs time
  // Each packet renews this, so a large result may take longer than 20 s in total as long as no
  // single gap does.
  client->lastMessageTime = mTimeSinceStart.getElapsed();
  client->isActive = true;
  try {
    client->result.append(message, mLargestResult);
  } catch (std::exception const& failure) {  // also without memory
    logInfo("[TR server] Failed to process message from " + Converter::convertString(client->name) + ": " +
            String::fromUtf8(failure.what()));
    if (!client->result.isComplete()) client->result = ReceivedResult();  // else it waits to be merged
    // Other exceptions, such as a lack of memory here, say nothing about the client; only an
    // Unusable result counts against it.
    if (dynamic_cast<ReceivedResult::Unusable const*>(&failure)) ++client->failures;
    clients->forgetRequest(sender);
    return false;
  }
  int64_t const offset = message.getOffset(), size = message.getBinarySize();
  if (!message.isLast())
    logInfo("[TR server] Received partial data chunk (" + describe(offset, size, client->name));
  else if (offset > 0)
    logInfo("[TR server] Received last data chunk (" + describe(offset, size, client->name));
  else
    logInfo("[TR server] Received data (" + Str::getFormattedMemorySize(size) + ") from " +
            Converter::convertString(client->name));
  return true;
}

// A client that was asked sends its result before it pings: if there is none, it was lost on the way. At worst another
// client is asked too early.
bool ArbitratingTrServer::handlePing(C4DUuid const& sender) {
  auto const clients = mClients.access();
  ClientRecord* const client = clients->find(sender);
  if (!client) {
    logInfo("[TR server] received message from unexpected client " + getMachineName(mContext, sender));
    return false;
  }
  logInfo("[TR server] Received ping from " + client->name);
  client->lastMessageTime = mTimeSinceStart.getElapsed();
  client->isActive = true;
  clients->forgetRequest(sender);
  return true;
}

}
