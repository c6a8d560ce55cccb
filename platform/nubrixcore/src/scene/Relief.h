#pragma once

#include "nubrixcore/src/scene/SceneStore.h"

// The heights that materials want for the surfaces that they displace.
namespace Kestal::Nubrix {

struct CompiledDisplacement;  // MaterialCompile.h

// A point on a mesh as given, before it was displaced. Object space.
struct SurfacePoint {
  Pos position;
  Dir normal;     // unit
  Vector2 place;  // barycentrics of the triangle's corners 1 and 2
};
SurfacePoint getSurfacePoint(ObjectView const& source, int triangle, Vector2 place);

// How far the point moves along its normal; empty: it is cut away. The hit names instance, object, primitive and the
// place there, for which maps are asked. `width`: how much of the surface counts, when that is wider than a pixel.
Optional<float> getLevel(FrozenScene const&, CompiledDisplacement const&, Hit, SurfacePoint const&, float width = 0);

// What the triangles of a displaced mesh leave out of its relief, as bump: the change of the hit's normal. Nothing
// where they are as fine as `width`, which is how much of the surface the ray stands for.
Dir getFineRelief(FrozenScene const&, CompiledDisplacement const&, Hit const&, float width);

}
