/*
 * Gives the number of channels of a colour mode, whatever its depth: Rgb8 and RgbFloat both give
 * 3.
 */
#include "cinema/RenderTypes.h"

Int32 ColourMode::GetComponents(Int32 mode) {
  switch (mode) {
    case Alpha8:
    case Alpha16:
    case AlphaFloat:
      return 1;
    case Rgb8:
    case Rgb16:
    case RgbFloat:
      return 3;
    case Rgba8:
    case Rgba16:
    case RgbaFloat:
      return 4;
    default:
      return 0;
  }
}
