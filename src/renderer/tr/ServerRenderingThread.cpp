/*
 * Runs the core's render call on its own thread and turns exceptions from it into error reports.
 * The destructor must finish the core before End(true) waits for the thread, because Main returns
 * only when render does.
 */
#include "renderer/tr/ServerRenderingThread.h"

#include "nubrixcore/Core.h"
#include "renderer/RenderSession.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix::TeamRender {

ServerRenderingThread::ServerRenderingThread(RenderSession& session, char const* name)
    : mCore(session.getCore()), mName(name) {}

ServerRenderingThread::~ServerRenderingThread() {
  finish();
  End(true);
}

bool ServerRenderingThread::startAndWait(BaseThread* host) {
  constexpr int POLL_MS = 10;
  // Set before the thread starts, since render begins there.
  mCore->setClearImage(true);
  if (!Start()) return false;
  while (IsRunning() && !(host && host->TestBreak())) {
    // A render time above 0 shows that the core is running. If the thread ends before that, for
    // instance after an exception, the loop ends with false.
    if (mCore->getStats().getValue(StatId::RenderTimeMs) > 0) return true;
    GeSleep(POLL_MS);
  }
  return false;
}

void ServerRenderingThread::finish() { mCore->finish(); }

void ServerRenderingThread::Main() try { mCore->render(); } catch (std::bad_alloc const&) {
  reportError("There is not enough memory to gather the results of the render network.");
} catch (std::exception const& failure) {
  reportError("The results of the render network cannot be gathered: " + String::fromAscii(failure.what()));
}

}
