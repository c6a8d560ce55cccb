#include "renderer/tr/ArbitratingTrServer.h"

#include "utils/Logging.h"

namespace Kestal::Nubrix::TeamRender {

bool ArbitratingTrServer::start(RenderSession&, TrSettings const&, ServerContext const&) {
  reportError("Team Render modes in which the server asks for results are not built yet.");
  return false;
}
void ArbitratingTrServer::stop(StopType) {}
Int32 ArbitratingTrServer::getState() const { return 0; }
bool ArbitratingTrServer::handleMessage(C4DUuid const&, NetRenderBuffer const&, NetRenderBuffer*) { return false; }
void ArbitratingTrServer::finalize(BaseDocument&) {}

}
