#pragma once

#include "cinema/Render.h"

namespace Kestal::Nubrix {

// Size, inclusive region (y downwards) and view frame of a render.
struct RenderRegionDescription {
  int imageWidth = 0, imageHeight = 0;
  int top = 0, left = 0, bottom = 0, right = 0;
  int frameWidth = 0, frameHeight = 0;
  RenderRegionDescription() = default;
  explicit RenderRegionDescription(VideoPostStruct const&);
  bool operator==(RenderRegionDescription const&) const = default;
};

}
