#pragma once

#include "cinema/Memory.h"
#include "cinema/NetRender.h"
#include "kestal/Base.h"
#include "nubrix/Forward.h"
#include "plugin/PluginIds.h"

namespace Kestal::Nubrix::TeamRender {

// A block of bytes on its way between client and server of a job; its memory goes with it.
struct SentBuffer : NetRenderBuffer, Noncopyable {
  explicit SentBuffer(RenderJob const& job) {
    id = VideoPostType::Renderer;
    uuid = job.GetUuid();
  }
  ~SentBuffer() { HostFree(data); }
};

// Bytes of all samples of that frame buffer: nobody has to send more at once, and a denoiser's guides.
int64_t getLargestResult(IFrameBuffer const&, bool isDenoised);

// A client cannot put its result anywhere.
void warnOfNoRoom();

// For the noise of a machine, which must not be that of another one.
uint32_t createRandomSeed();

}
