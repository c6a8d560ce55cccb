/*
 * Multiplies the results of two material slots; prepareForRendering() makes the evaluators that
 * the other methods read, so it has to run before them and again after data has changed.
 */
#include "tintora/SlotMultiplyMap.h"

namespace Kestal {

void SlotMultiplyMap::prepareForRendering() const {
  mFirst = MaterialMapSlot::Evaluator(data.first.get());
  mSecond = MaterialMapSlot::Evaluator(data.second.get());
}
RgbAlpha SlotMultiplyMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  // Alpha is 1 whatever the slots hold.
  return {mFirst.evalColor(context, cache) * mSecond.evalColor(context, cache), 1};
}
MonoAlpha SlotMultiplyMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  return {mFirst.evalMono(context, cache) * mSecond.evalMono(context, cache), 1};
}
Dir SlotMultiplyMap::evalBumpImpl(IShadeContext const&, MapCache*) const { KESTAL_STOP(); }

}
