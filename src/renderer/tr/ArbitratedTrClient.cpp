/*
 * Renders as a client of a network render and hands its samples to the server on request.
 * initialize comes first: it finds the job that the messages are sent through. Then renderLoop
 * polls `mWishes`, which answers and incoming messages fill through noteWishes: Data asks for
 * samples, End stops the render. Two timers run beside it, one for the next ping and one for the
 * server's silence.
 */
#include "renderer/tr/ArbitratedTrClient.h"

#include <algorithm>

#include "cinema/C4DThread.h"
#include "cinema/NetRender.h"
#include "renderer/RenderSession.h"
#include "renderer/tr/NetworkMessageData.h"
#include "renderer/tr/ServerCall.h"
#include "renderer/utils/SynchronizedSettings.h"
#include "utils/C4DUniqueId.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix::TeamRender {

using namespace ArbitratedProtocol;

namespace {
constexpr int LONGEST_SILENCE = 300000, PING_INTERVAL = 120000, PING_AFTER_FAILURE = 1000;  // ms
}

ArbitratedTrClient::ArbitratedTrClient() : mResponseTimeout(LONGEST_SILENCE), mPingTimer(PING_INTERVAL) {}

bool ArbitratedTrClient::initialize(RenderSession& session, TrSettings const& settings) {
  constexpr int SMALLEST_PACKET = 16 << 10;
  NetRenderService* const service = GetGlobalNetRenderService();
  mJob = service ? service->GetActive() : nullptr;
  if (!mJob) {
    logInfo("[TR client] Initialization failed: cannot get %s", service ? "current render job" : "TR service");
    return false;
  }
  // A setting of 4096 is raised to 16384 (16 << 10).
  mPacketSize = std::max(settings.packetSize, SMALLEST_PACKET);
  mTransferInfo.minPacketSize = mTransferInfo.maxPacketSize = mPacketSize;

  logInfo("[TR client] Sending HELLO to server");
  NetworkMessageData hello(*mJob, PROTOCOL_VERSION);
  hello.metadata()->SetId(HELLO);
  hello.metadata()->SetUInt64(SESSION, C4DUniqueID::getSessionUid());
  addPostProcessMetadata(*hello.metadata(), *session.settings);
  Expected<BaseContainer> const answer = hello.sendToServer(mTransferInfo, nullptr, PROTOCOL_VERSION);
  if (!answer) {
    logInfo("[TR client] Initialization failed: " + answer.error());
    return false;
  }
  if (answer->GetBool(IS_FINISHED)) {
    logInfo("[TR client] Canceling render - server already finished rendering");
    // initialize still succeeds; renderUntilEnd then leaves at its first test of End.
    noteWishes(false, true);
  }
  initializeSettings(*session.settings, answer->GetInt32(SEED));
  return true;
}

// --- rendering ---

void ArbitratedTrClient::renderLoop(RenderSession& session, BaseThread* thread) {
  mPingTimer.reset();
  mResponseTimeout.reset();
  bool const isComplete = renderUntilEnd(session, thread);
  session.cancelRender(true);
  if (!(mWishes & Data)) return;
  if (!isComplete) logInfo("[TR client] Attempting to send remaining data to server...");
  constexpr int MOST_TRIES = 10, PAUSE_MS = 1000;  // the server waits longer
  // The core has been cancelled by now. No thread is passed on, so a break does not cut off the
  // sending itself; it is heeded between the tries, of which there are at most ten, a second
  // apart.
  for (int i = 0; i < MOST_TRIES && !sendData(session.core->getFrameBuffer(), session.core->getStats(), nullptr); ++i) {
    if (thread && thread->TestBreak()) return;
    GeSleep(PAUSE_MS);
  }
}

bool ArbitratedTrClient::renderUntilEnd(RenderSession& session, BaseThread* thread) {
  constexpr int POLL_MS = 200;
  auto const isBroken = [thread] { return thread && thread->TestBreak(); };
  // What belongs to no whole pass yet would cost as much to send and not count.
  auto const hasPass = [&] { return session.core->getStats().getFileStats().passes > 0; };
  while (!(mWishes & End)) {
    if (!isBroken()) {
      // Succeeds when Data is the sole wish; with End beside it the loop ends and renderLoop
      // sends. The wish is cleared before sending, so that a request arriving meanwhile is kept.
      // Before the first whole pass it stays pending.
      if (int onlyData = Data; hasPass() && mWishes.compare_exchange_strong(onlyData, 0)) {
        // The server asks again, but who is interrupted has no time to wait for that.
        if (!sendData(session.core->getFrameBuffer(), session.core->getStats(), thread) && isBroken())
          noteWishes(true, false);
      } else if (mPingTimer.check() || mResponseTimeout.check()) {
        // Also tried once the silence has lasted too long: an answer resets that timer, and the
        // check below then lets the render go on.
        sendPing(session.core->getStats(), thread);
      }
    }
    if (mResponseTimeout.check()) {
      logInfo("[TR client] Canceling render - server did not respond in last %d seconds.",
              int(mResponseTimeout.getElapsed() / 1000));
      return false;
    }
    if (isBroken()) {
      logInfo("[TR client] Canceling render - client was interrupted.");
      return false;
    }
    // A session that has stopped by itself counts as complete; renderLoop still meets a pending
    // wish for data.
    if (!session.isRendering()) {
      logInfo("[TR client] Canceling render - session was not rendering.");
      return true;
    }
    GeSleep(POLL_MS);
  }
  return true;
}

// --- messages to the server ---

// Samples leave the frame buffer only when they are in the message, and return when it does not arrive.
bool ArbitratedTrClient::sendData(IFrameBuffer& frame, Stats& stats, BaseThread* thread) {
  logInfo("[TR client] Sending data to server...");
  NetworkMessageData result(*mJob, PROTOCOL_VERSION);
  result.metadata()->SetId(RESULT);
  result.metadata()->SetUInt64(PASSES, stats.getPassCount());
  result.metadata()->SetInt32(RESULT_NUMBER, ++mResultCount);
  uint8_t* dump = nullptr;
  int64_t dumpSize = 0;
  // The memory belongs to `result`; address and size are kept so that takeBack can return the
  // samples while the message still exists.
  auto const getRoom = [&](int64_t size) {
    dumpSize = size;
    return dump = result.writeBinaryData(size, mPacketSize);
  };
  if (!frame.take({{0, 0}, frame.getSize()}, getRoom)) {
    constexpr int MOST_SHORTAGES = 3;  // in a row; the server would ask for ever
    warnOfNoRoom();
    // Three shortages in a row end the render, one success starts the count anew. True is returned
    // even so, which keeps renderLoop from trying again.
    if (++mShortages >= MOST_SHORTAGES) noteWishes(false, true);
    return true;
  }
  mShortages = 0;
  Expected<BaseContainer> const answer = result.sendToServer(mTransferInfo, thread, PROTOCOL_VERSION);
  if (!answer) takeBack(dump, dumpSize, frame, stats);
  handleServerResponse(answer);
  mPacketSize = mTransferInfo.adjustPacketSize(mPacketSize);
  return !result.isCutOff();
}

void ArbitratedTrClient::sendPing(Stats& stats, BaseThread* thread) {
  NetworkMessageData ping(*mJob, PROTOCOL_VERSION);
  ping.metadata()->SetId(PING);
  ping.metadata()->SetUInt64(PASSES, stats.getPassCount());
  handleServerResponse(ping.sendToServer(mTransferInfo, thread, PROTOCOL_VERSION));
}

// --- what the server says ---

// After a failure the server soon hears that this machine is still there, and asks again.
void ArbitratedTrClient::handleServerResponse(Expected<BaseContainer> const& answer) {
  // An answer brings the next ping after 120 s, a failure after 1 s. A failure leaves the silence
  // timer running, so 300 s without a word from the server still end the render.
  mPingTimer = Timer(answer ? PING_INTERVAL : PING_AFTER_FAILURE);
  if (!answer) {
    logInfo("[TR client] Frame synchronization failed: " + answer.error());
    return;
  }
  mResponseTimeout.reset();
  noteWishes(answer->GetBool(SENDS_DATA), answer->GetBool(IS_FINISHED));
}

bool ArbitratedTrClient::handleMessage(BaseContainer const& message) {
  mResponseTimeout.reset();
  // A message without REQUEST counts as a wish for data, by the default given here.
  noteWishes(message.GetInt32(REQUEST, DATA_WANTED) == DATA_WANTED, message.GetBool(IS_FINISHED));
  return true;
}

// With both wishes the render ends first, so that nothing it made is left behind.
void ArbitratedTrClient::noteWishes(bool data, bool end) {
  // Once End is noted, further wishes are dropped: Data and End together set both bits, while Data
  // after End changes nothing.
  if (!(mWishes & End)) mWishes |= (data ? Data : 0) | (end ? End : 0);
}

}
