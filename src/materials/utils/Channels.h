#pragma once

#include "cinema/Types.h"

// Parameters of materials and shaders that belong together.
namespace Kestal::Nubrix {

// A colour with a texture: five ids in a row.
struct ColorChannel {
  Int32 color, texture, level, amount, mode;
  constexpr explicit ColorChannel(Int32 first)
      : color(first), texture(first + 1), level(first + 2), amount(first + 3), mode(first + 4) {}
  constexpr ColorChannel withoutLevel() const {
    ColorChannel channel = *this;
    channel.level = 0;
    return channel;
  }
};

// For all ids of a colour in turn: `channel.*id`.
constexpr Int32 ColorChannel::*COLOR_CHANNEL_IDS[] = {&ColorChannel::color, &ColorChannel::texture,
                                                      &ColorChannel::level, &ColorChannel::amount, &ColorChannel::mode};

// A number with a texture.
struct ValueChannel {
  Int32 value, texture;
};

// What fills an object and changes the light on its way. The colours are amounts.
struct MediumChannel {
  ColorChannel absorption, scattering;
  Int32 distance, directionality, singleScattering;
};

// Parameters of a displacement, which lie in a row unless a node has others.
struct DisplacementIdSet {
  int minHeightId, maxHeightId, shaderId, waterLevelEnabledId, waterLevelId;
  constexpr explicit DisplacementIdSet(int first)
      : minHeightId(first),
        maxHeightId(first + 1),
        shaderId(first + 2),
        waterLevelEnabledId(first + 3),
        waterLevelId(first + 4) {}
};

}
