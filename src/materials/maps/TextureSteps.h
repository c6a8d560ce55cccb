#pragma once

#include "materials/maps/ShaderMapper.h"

namespace Kestal::Nubrix {

// How far the texture coordinates at a shade point move with a step along the surface. Made on the stack, while the
// mapper is at the point.
class TextureSteps {
 public:
  TextureSteps(IShadeContext const&, ShaderMapper const&);
  ::Vector get(::Vector const& step) const;  // zero when the mapping is unknown there

 private:
  ShaderMapper const& mMapper;
  bool mIsKnown = false, mIsTriangle = false;
  ::Vector mStart, mAcrossA, mAcrossB, mUvws[3];
};

}
