/*
 * Declares a core map that wraps another one and serves two callers: the core through the eval
 * methods, and the host through evalOutput, which builds the shade point itself.
 */
#pragma once

#include "materials/maps/AbstractCinemaMap.h"
#include "materials/maps/C4DPreviewShadeContext.h"

namespace Kestal::Nubrix {

// Lets the host sample a core map.
class C4DPreviewMap : public EntityClass<C4DPreviewMap, AbstractCinemaMap> {
 public:
  C4DPreviewMap() = default;
  C4DPreviewMap(EntityHolder<IMap> const&, Flags<C4DPreviewShadeContext::Flag>);
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  Vector evalOutput(ChannelData&) const override;

 private:
  ColorOrMap::Evaluator mEvaluator;
  // Read by evalOutput alone; the core brings a context of its own.
  Flags<C4DPreviewShadeContext::Flag> mFlags;
};

}
