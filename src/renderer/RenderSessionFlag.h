#pragma once

namespace Kestal::Nubrix {

// What a render is for, from its start to its end.
enum class RenderSessionFlag : int {
  FinalRender = 0x1,  // started by the plug-in
  Preview = 0x2,
  Interactive = 0x4,
  Resume = 0x8,
  FrameBufferWindow = 0x10,
  SceneExport = 0x40,
  TeamRenderClient = 0x80,
  TeamRenderServer = 0x100,
  InteractiveViewport = 0x200
};

}
