/*
 * Pixels of three or four one-byte channels, zero by default and compared channel by channel.
 */
#pragma once

#include <cstdint>

namespace Kestal {

struct RgbBytes {
  uint8_t r = 0, g = 0, b = 0;
  constexpr bool operator==(RgbBytes const&) const = default;
};
struct RgbaBytes {
  uint8_t r = 0, g = 0, b = 0, a = 0;
  constexpr bool operator==(RgbaBytes const&) const = default;
};

}
