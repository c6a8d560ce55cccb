#pragma once

#include "cinema/Types.h"

enum class RENDERFLAGS : Int32 {
  ExternalRender = 0x1,         // full render, image files are written
  NoDocumentClone = 0x2,        // render the given document itself; renderers then skip their scene conversion
  PreviewRender = 0x8,          // small preview, nothing is saved
  InteractiveRegion = 0x10,     // the host's own interactive render region
  PictureViewer = 0x20,         // the image goes to the picture viewer
  NoFrameBufferWindow = 0x100,  // batch render: renderers open no window of their own
  NetworkRender = 0x200         // part of a Team Render job
};                              // in use: 3, 515 (3 + network), 9 (previews), 0x21 (picture-viewer render)
// MultiLayer: all layers in one file
enum class SAVEBIT : Int32 { Alpha = 1, MultiLayer = 2, Bits16 = 8, Bits32 = 256 };
CINEMA_FLAGS(RENDERFLAGS)
CINEMA_FLAGS(SAVEBIT)

namespace RenderResult {
constexpr Int32 Ok = 0, Failed = 1, AssetMissing = 2, UserBreak = 6;
}

namespace ColourMode {
constexpr Int32 Alpha8 = 2, Rgb8 = 4, Rgba8 = 5, Alpha16 = 18, Rgb16 = 20, Rgba16 = 21, AlphaFloat = 34, RgbFloat = 36,
                RgbaFloat = 37;
Int32 GetComponents(Int32 mode);  // 1, 3 or 4; 0 for an unknown mode
}
namespace RenderPhase {
constexpr Int32 FrameSequence = 1, Frame = 2, SubFrame = 3, Render = 4, Inner = 5;
}
// the last also for shadow rays
namespace RayBits {
constexpr Int32 Camera = 0, Reflection = 0x10, Refraction = 0x40, GlobalIllumination = 0x400;
}
