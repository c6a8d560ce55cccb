#pragma once

#include "dataobjects/BumpData.h"
#include "materials/utils/Channels.h"
#include "materials/utils/MapProperties.h"
#include "nubrix/Forward.h"
#include "tintora/MaterialMapSlot.h"
#include "utils/ContainerWrapper.h"

namespace Kestal::Nubrix {

enum class MapSlotType : int { Mixed = 0, TextureTimesColor = 1, WhiteToValue = 2 };

// Parameter ids of one slot in a host container; 0: no such parameter.
struct ColorMapIdSet {
  int colorId = 0, shaderId = 0, multiplierId = 0, mixModeId = 0, mixAmountId = 0, colorScaleId = 0;
  MapSlotType slotType = MapSlotType::Mixed;
};
constexpr ColorMapIdSet toIds(ColorChannel const& c) { return {c.color, c.texture, c.level, c.mode, c.amount}; }

// A colour, a texture and how they mix, as the host's materials describe it; the way from host parameters to core
// slots.
class C4DColorMixedMapSlot {
 public:
  enum class MixMode : int { Normal = 0, Add = 1, Subtract = 2, Multiply = 3, MultiplyMix = 4 };
  enum class ConversionFlag : int { Simplify = 1 };  // drop arithmetic and textures that change nothing

  C4DColorMixedMapSlot() = default;
  C4DColorMixedMapSlot(BaseContainer const&, ColorMapIdSet const&, bool isDisplay);  // without the texture
  C4DColorMixedMapSlot(MaterialPool&, ConstContainerWrapper const&, ColorMapIdSet const&, Flags<ShaderFlag>,
                       BaseThread*, MapProperties);
  explicit C4DColorMixedMapSlot(ColorOrMap const&);
  explicit C4DColorMixedMapSlot(MaterialMapSlot const&);
  C4DColorMixedMapSlot& scaleColor(float factor);
  void switchSlotType(MapSlotType);
  struct Arithmetic {
    Rgb multiplier{1, 1, 1}, addend;
  };
  Arithmetic getArithmetic() const;  // the slot's value: texture x multiplier + addend
  ColorOrMap toColorOrMap(Flags<ConversionFlag>) const;
  EntityHolder<IMap> toMap(Flags<ConversionFlag>) const;
  operator MaterialMapSlot() const;

  float mMultiplier = 1;
  int mMixMode = 0;
  float mMixAmount = 1;
  Rgb mColor;
  EntityHolder<IMap> mMap;
};
BumpData parseC4DBumpSlot(MaterialPool&, ContainerWrapper const&, int shaderId, int strengthId, BaseThread*);

}
