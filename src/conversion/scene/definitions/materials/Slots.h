#pragma once

#include "conversion/scene/definitions/Definitions.h"
#include "materials/utils/C4DColorMixedMapSlot.h"

// What the renderer's own materials have again and again.
namespace Conversion {

using MixMode = Kestal::Nubrix::C4DColorMixedMapSlot::MixMode;

// A colour with a texture.
struct ColorSlot {
  ColorSlot(SectionBase* section, Kestal::Nubrix::ColorChannel const& ids, ::Vector const& preset = {1, 1, 1})
      : color(section, ids.color, preset),
        texture(section, ids.texture),
        level(section, ids.level, 1),
        mixAmount(section, ids.amount, 1),
        mixMode(section, ids.mode) {}

  Fields::Color color;
  Texture texture;
  CReal level, mixAmount;
  Enum<MixMode> mixMode;
};

// A number with a texture.
struct ValueSlot {
  ValueSlot(SectionBase* section, Kestal::Nubrix::ValueChannel const& ids, Float preset)
      : value(section, ids.value, preset), texture(section, ids.texture) {}

  CReal value;
  Texture texture;
};

}
