#pragma once

#include "tintora/OverridableShadeContext.h"

namespace Kestal {

// Where a texture lies at a shade point. Like the coordinates of meshes, those of a texture run from the left to the
// right and from the top down.
struct TexturePlace {
  Pos uvw, width;          // width: how far uvw moves across a pixel
  Dir tangentU, tangentV;  // world space, along growing u and v
};

// A shade point with other texture coordinates, the same in every set. Maps get no cache with it: caches know maps only
// by their addresses.
class UvwShadeContext : public OverridableShadeContext {
 public:
  UvwShadeContext(IShadeContext const& wrapped, TexturePlace const& place)
      : OverridableShadeContext(wrapped), mPlace(place) {}
  Pos getUvw(int) const override { return mPlace.uvw; }
  Pos getDUvw(int) const override { return mPlace.width; }
  Matrix33 getBumpBase(int) const override {
    Dir const &u = mPlace.tangentU, &v = mPlace.tangentV, n = mWrapped->getNormal(NormalType::Shading);
    return {{{u.x, v.x, n.x}, {u.y, v.y, n.y}, {u.z, v.z, n.z}}};
  }

 private:
  TexturePlace const mPlace;
};

}
