#pragma once

#include "cinema/BaseContainer.h"
#include "cinema/BaseTime.h"
#include "cinema/RenderTypes.h"

// exists only while a Team Render job renders on this machine
struct NetRenderContext {
  Bool singleImage = false;
  NetRenderService* service = nullptr;
};

struct VideoPostStruct {
  Int32 phase = 0;    // RenderPhase
  Bool open = false;  // true on the open call, false on the close call
  BaseDocument* document = nullptr;
  Render* render = nullptr;
  BaseThread* thread = nullptr;  // the video-post thread
  VolumeData* vd = nullptr;  // GetInitialVolumeData(0) from sub-frame open to sub-frame close, both included; else null
  BaseTime time;
  Float fps = 0;                             // of the frame
  Int32 subFrame = 0, motionBlurSample = 0;  // the two sub-frame counters; always 0 in this host
  RENDERFLAGS renderFlags = RENDERFLAGS(0);
  Bool externalRenderer = false;  // becomes build flag 4 of BaseDocument::ExecutePasses
  NetRenderContext* netContext = nullptr;
  Bool netServer = false;  // context set and this false = a Team Render client
};

// The running render as video posts see it. Belongs to the host, lives as long as the render.
class Render {
 public:
  VolumeData* GetInitialVolumeData(Int32 thread = 0);  // 0 .. thread count - 1; null before the sub-frame opens
  VPBuffer* GetBuffer(Int32 type, Int32 subId);        // (1, -1) main RGBA, (111, sub id) post effect; null = none
  Int32 AllocateBufferFX(Int32 type, String const& name, Int32 bits, Bool visible);  // (111, name, 32, true) -> sub id
  BaseContainer GetRenderData();  // a copy of what is being rendered; single frames have 5017 == 5018

 private:
  friend class RenderRun;
  explicit Render(class RenderRun& run) : mRun(run) {}
  RenderRun& mRun;
};
