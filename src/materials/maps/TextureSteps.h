#pragma once

#include "materials/maps/ShaderMapper.h"
#include "tintora/UvwShadeContext.h"

namespace Kestal::Nubrix {

// How far the texture coordinates at a shade point move with a step along the surface. Made on the stack, while the
// mapper is at the point.
class TextureSteps {
 public:
  TextureSteps(IShadeContext const&, ShaderMapper const&);
  ::Vector get(::Vector const& step) const;  // zero when the mapping is unknown there

 private:
  ShaderMapper const& mMapper;
  bool mIsKnown = false, mIsTriangle = false, mIsFromCore = false;
  ::Vector mStart, mAcrossA, mAcrossB, mUvws[3];
};

// Where the mapping of the host, or a core map around the one that asks, puts the texture. The tangents stay empty
// unless they are needed.
TexturePlace findTexturePlace(IShadeContext const&, ShaderMapper&, bool needsTangents);
// The same for a point that nobody shades yet and a texture that follows the coordinates of the mesh, as most do: the
// host is not asked, which costs more than the image. False: the mapper must say.
enum class PlaceDetail { Coordinates, Width, Tangents };  // each with those before it
bool findPlaceOnMesh(MaterialPool const&, IShadeContext const&, PlaceDetail, TexturePlace&);

}
