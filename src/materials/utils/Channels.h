#pragma once

#include "cinema/Types.h"

// Parameters of materials and shaders that belong together.
namespace Kestal::Nubrix {

// A colour with a texture: five ids in a row.
struct ColorChannel {
  Int32 color, texture, level, amount, mode;
  constexpr explicit ColorChannel(Int32 first)
      : color(first), texture(first + 1), level(first + 2), amount(first + 3), mode(first + 4) {}
};

// A number with a texture.
struct ValueChannel {
  Int32 value, texture;
};

}
