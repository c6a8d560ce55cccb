#pragma once

#include "cinema/C4DThread.h"
#include "foundation/SharedPtr.h"
#include "nubrix/Forward.h"

namespace Kestal::Nubrix::TeamRender {

// Runs the core of a server, which shows what is merged into it and takes no samples itself.
class ServerRenderingThread : public C4DThread {
 public:
  ServerRenderingThread(RenderSession&, char const* name);
  ~ServerRenderingThread() override;
  bool startAndWait(BaseThread* host);  // until results can be merged; false: they never can, or the host's break
  void finish();                        // no more results come: the core denoises, stores and ends
  void Main() override;
  char const* GetThreadName() override { return mName; }

 private:
  SharedPtr<IRenderingCore> const mCore;
  char const* const mName;
};

}
