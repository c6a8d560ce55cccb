/*
 * Passes on its input, with colours and mono values run through the context's colorUnMap unless
 * exposure, LUT and tone mapping are all affected. prepareForRendering has to come first, as it
 * fills the evaluator and the flags that the evaluations read.
 */
#include "tintora/TonemapControlMap.h"

#include "tintora/MapMath.h"

namespace Kestal {

void TonemapControlMap::prepareForRendering() const {
  mInput = ColorOrMap::Evaluator(data.inputMap.get());
  // Starts from none, or a step switched off since the last preparation would keep its flag.
  mAffected = {};
  if (data.exposureAffected.get()) mAffected = mAffected | ColorUnMap::Exposure;
  if (data.lutAffected.get()) mAffected = mAffected | ColorUnMap::Lut;
  if (data.toneMappingAffected.get()) mAffected = mAffected | ColorUnMap::ToneMapping;
}

Rgb TonemapControlMap::unmapIfNotAffected(Rgb const& color, IShadeContext const& context) const {
  static constexpr auto all = Flags(ColorUnMap::Exposure) | ColorUnMap::Lut | ColorUnMap::ToneMapping;
  return mAffected == all ? color : context.colorUnMap(color, mAffected);
}

RgbAlpha TonemapControlMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  RgbAlpha color = mInput.evalColor(context, cache);
  return MapMath::finite(RgbAlpha(unmapIfNotAffected(color.getRgb(), context), color.a));
}
MonoAlpha TonemapControlMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  MonoAlpha mono = mInput.evalMono(context, cache);
  // colorUnMap takes a colour, so the number goes in as grey and comes back as the mean of the
  // channels; alpha is left as it was.
  return MapMath::finite(MonoAlpha{unmapIfNotAffected(MapMath::grey(mono.value), context).getMean(), mono.alpha});
}
Dir TonemapControlMap::evalBumpImpl(IShadeContext const& context, MapCache* cache) const {
  return mInput.evalBump(context, cache);
}

}
