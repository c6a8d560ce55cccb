#pragma once

#include "kestal/Memory.h"
#include "nubrix/Forward.h"
#include "nubrixcore/FrameBuffer.h"
#include "utils/ContainerWrapper.h"

namespace Kestal::Nubrix::TeamRender {

constexpr int POST_PROCESSING = 8;  // key of a client's first message, in both protocols

// How the machines of a job exchange results.
struct TrSettings {
  bool arbitrated = false;      // the server asks for results; else clients send them when they choose
  Int32 syncInterval = 5000;    // ms
  Int32 packetSize = 64 << 20;  // bytes
  bool automatic = true;        // the values above are the built-in ones
};

// This machine renders the frame for another one, its server, and sends it what it has.
class ITrClient : public Noncopyable, public KestalAllocated {
 public:
  virtual ~ITrClient() = default;
  // Introduces this machine to the server, on the thread that prepares the scene; false: it has no part in the job.
  virtual bool initialize(RenderSession&, TrSettings const&) = 0;
  // Exchanges results until this machine has done its part, and ends the session's render then. On the host's thread of
  // the frame, while the core renders on the session's own.
  virtual void renderLoop(RenderSession&, BaseThread*) = 0;
  virtual bool handleMessage(BaseContainer const&) = 0;  // from the server, on another thread than the loop

 protected:
  static void initializeSettings(ISettings&, int seed);  // renders until it is stopped, with the noise of that seed
  // The server shows the picture with the post-processing of its clients' document.
  static void addPostProcessMetadata(ContainerWrapper metadata, ISettings const&);
  // Samples that did not arrive go with the next ones, and are reported once more.
  static void takeBack(void const* dump, int64_t size, IFrameBuffer&, Stats&);
};

}
