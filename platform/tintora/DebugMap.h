/*
 * Declares a map that shows a chosen property of the hit as a colour, with the choice and the UVW
 * channel copied from data before rendering.
 */
#pragma once

#include "tintora/IMap.h"

namespace Kestal {
class DebugMap : public EntityClass<DebugMap, IMap> {
 public:
  /* Each mode needs its own case in DebugMap::evalColorImpl, whose switch has no default and stops
     after it. */
  KESTAL_MEMBER_ENUM(Mode, uint8_t, primitiveType, meshComponent, materialId, primitiveId, sourceNode, dUvw, absDUvw,
                     pixelToWorld, worldPosition, shadingNormal, geometryNormal, dotProductShading, zDepth, backsideHit,
                     tangent, objectSpaceNormal, objectGradient, wireColor, uvw, subPrimitiveId)
  struct DebugMapData : DataObject<DebugMapData> {
    Property<Mode> mode{"mode", Mode::primitiveType};
    Property<int> uvwChannel{"uvwChannel", 0};
  } data;
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  void prepareForRendering() const override;

 private:
  mutable Mode mMode = Mode::primitiveType;
  mutable int mChannel = 0;
};
}
