#pragma once

#include "foundation/ExtendedEnum.h"
#include "kestal/Color.h"

namespace Kestal {

struct WorldRay {
  WorldPos origin;
  Dir direction;
};

// normal: indirect diffuse, shadow and every other ray; direct: camera
enum class RayType : uint8_t { normal = 0, reflected = 1, refracted = 2, direct = 3 };
// 45: a point without surface data
namespace HitType {
inline constexpr int Surface = 38, PointInVolume = 45, Environment = 93;
}
// 1 may be NaN: the caller then takes 0
namespace NormalType {
inline constexpr int Shading = 0, Host = 1, Geometry = 2;
}

KESTAL_ENUM(BsdfComp, uint8_t, diffuse, translucency, reflect, refract)
// one switch per BsdfComp
struct BsdfCompSelector {
  bool on[4] = {};
  bool operator==(BsdfCompSelector const&) const = default;
};

// the light shaders' colour space
struct alignas(16) WideRGB {
  float v[4] = {};
};
// by BsdfComp
struct BsdfComponents {
  WideRGB component[4];
};
WideRGB lightToWide(Rgb const&);
Rgb wideToLight(WideRGB const&);
WideRGB reflectanceToWide(Rgb const&);

}
