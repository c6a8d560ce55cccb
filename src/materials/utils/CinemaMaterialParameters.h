#pragma once

#include "materials/utils/C4DColorMixedMapSlot.h"

// Parameters of the host's standard material.
namespace Kestal::Nubrix::CinemaMaterial {

// Colour, brightness, strength and mode of the mixture, in a row; the texture lies elsewhere.
constexpr ColorMapIdSet getChannel(Int32 first, Int32 texture) {
  return {.colorId = first,
          .shaderId = texture,
          .mixModeId = first + 3,
          .mixAmountId = first + 2,
          .colorScaleId = first + 1};
}
constexpr ColorMapIdSet Color = getChannel(2100, 8000), Luminance = getChannel(2300, 8002),
                        Transparency = getChannel(2400, 8003), Alpha{.colorId = 2900, .shaderId = 8007};
constexpr Int32 ColorOn = 2000, LuminanceOn = 2002, TransparencyOn = 2003, ReflectanceOn = 2004, AlphaOn = 2008,
                AlphaOfImage = 1013;
constexpr Int32 RefractionIor = 1005, RefractionRoughness = 8020, GlassRoughness = 8021, AbsorptionColor = 2405,
                AbsorptionDistance = 2406;
constexpr float MIRROR = 100;  // refraction index for the core of what reflects the same from all sides
constexpr Int32 ReflectionBrightness = 32944, SpecularBrightness = 32960;

// Of one reflectance layer, which adds its data id to them.
struct Layer {
  Int32 id;
  constexpr explicit Layer(Int32 dataId)
      : id(dataId),
        type(id + 16),
        takesColor{id + 18, id + 19},
        fresnel(id + 145),
        roughness{id + 32, id + 40},
        reflection{id + 36, id + 44},
        specular{id + 37, id + 45},
        anisotropy{id + 106, id + 109},
        orientation{id + 107, id + 110},
        ior{id + 150, id + 154},
        color(getColorSlot(id + 65)),
        mask(getColorSlot(id + 81)) {}

  Int32 type;
  Int32 takesColor[2];  // switches; one is enough to tint the colour channel instead of white
  Int32 fresnel;        // 0: none
  ValueChannel roughness, reflection, specular, anisotropy, orientation, ior;
  ColorMapIdSet color, mask;

 private:
  static constexpr ColorMapIdSet getColorSlot(Int32 first) {
    return {.colorId = first,
            .shaderId = first + 2,
            .mixModeId = first + 3,
            .mixAmountId = first + 4,
            .colorScaleId = first + 1};
  }
};

}
