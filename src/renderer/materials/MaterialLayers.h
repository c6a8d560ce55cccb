#pragma once

#include "cinema/RayTypes.h"
#include "nubrixcore/MaterialData.h"

// Questions that decide how the materials and displacements of texture tags lie over each other.
namespace Kestal::Nubrix {

// No map, and white.
inline bool isOpaque(MaterialMapSlot::Evaluator const& opacity) {
  constexpr float WHITE = 0.999999f;
  Rgb const color = opacity.constantColor.getRgb();
  return !opacity.map && color.r >= WHITE && color.g >= WHITE && color.b >= WHITE;
}

// Tiled without an end in either direction: nothing shows beside the tag's picture.
inline bool coversPlane(TexData const& texData) {
  constexpr int TILE = 1;
  constexpr double UNBOUNDED = 0.0001;
  return (texData.flags & TILE) && texData.repeatU < UNBOUNDED && texData.repeatV < UNBOUNDED;
}

// Moves nothing.
inline bool isVoid(DisplacementMaterialData const& displacement) {
  constexpr float FLAT = 0.00001f;
  bool const hasWater = displacement.waterLevelEnabled.get() && displacement.waterLevel.get() >= 0;
  return std::abs(displacement.minLevel.get()) < FLAT && std::abs(displacement.maxLevel.get()) < FLAT && !hasWater;
}

}
