#include "renderer/tr/ArbitratedTrClient.h"

#include "utils/Logging.h"

namespace Kestal::Nubrix::TeamRender {

bool ArbitratedTrClient::initialize(RenderSession&, TrSettings const&) {
  logInfo("[TR client] Initialization failed: the protocol in which the server asks for results is not built yet");
  return false;
}
void ArbitratedTrClient::renderLoop(RenderSession&, BaseThread*) {}
bool ArbitratedTrClient::handleMessage(BaseContainer const&) { return false; }

}
