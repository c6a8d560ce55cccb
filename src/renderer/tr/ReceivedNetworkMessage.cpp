#include "renderer/tr/ReceivedNetworkMessage.h"

namespace Kestal::Nubrix::TeamRender {

// Not written yet: no message is understood, none answered.
ReceivedNetworkMessage::ReceivedNetworkMessage(NetRenderBuffer const&) {}
AckResult ReceivedNetworkMessage::getAckResult() const { return AckResult::NotAccepted; }
BaseContainer const* ReceivedNetworkMessage::metadata() const { return nullptr; }
bool ReceivedNetworkMessage::setResponse(NetRenderBuffer&, AckResult, ConstContainerWrapper, Optional<int>) const {
  return false;
}

}
