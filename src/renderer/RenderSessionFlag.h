#pragma once

#include "kestal/Base.h"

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

// Where the picture goes: into what the host gives out, the frame-buffer window or a view. It is decided when the
// render starts.
enum class Target { Host, Window, View };
constexpr Target getTarget(Flags<RenderSessionFlag> flags) {
  return flags.has(RenderSessionFlag::InteractiveViewport) ? Target::View
         : flags.has(RenderSessionFlag::FrameBufferWindow) ? Target::Window
                                                           : Target::Host;
}

}
