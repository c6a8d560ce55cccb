#pragma once

#include "renderer/tr/ITrClient.h"

namespace Kestal::Nubrix::TeamRender {

// Renders, and sends its whole frame buffer whenever the server asks for it.
class ArbitratedTrClient : public ITrClient {
 public:
  bool initialize(RenderSession&, TrSettings const&) override;
  void renderLoop(RenderSession&, BaseThread*) override;
  bool handleMessage(BaseContainer const&) override;
};

}
