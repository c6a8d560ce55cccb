#pragma once

#include "renderer/tr/ITrServer.h"

namespace Kestal::Nubrix::TeamRender {

// Asks one client after the other for its whole frame buffer, the one first whose results are the oldest.
class ArbitratingTrServer : public ITrServer {
 public:
  bool start(RenderSession&, TrSettings const&, ServerContext const&) override;
  void stop(StopType) override;
  Int32 getState() const override;
  bool handleMessage(C4DUuid const& sender, NetRenderBuffer const& in, NetRenderBuffer* out) override;
  void finalize(BaseDocument&) override;
};

}
