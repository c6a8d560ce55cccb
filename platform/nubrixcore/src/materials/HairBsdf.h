#pragma once

#include "nubrixcore/src/materials/Bsdf.h"

// Light on a thin cylinder: lobes around the cone of the mirror direction, normalised over the sphere.
namespace Kestal::Nubrix::HairBsdf {

enum class Path : uint8_t { Reflected, Transmitted, Inner };  // off the surface, through the fibre, off its far wall

// Fills the shape of a hair lobe: `width` and `shift` along the fibre in radians.
void setShape(Lobe&, Path, Dir const& tangent, float width, float shift);
float getDensity(Lobe const&, Dir const& outgoing, Dir const& incoming);
Dir sample(Lobe const&, Dir const& outgoing, Vector2 const& random);

}
