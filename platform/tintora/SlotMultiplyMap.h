/*
 * Declares a map that joins two material slots into one by multiplication. Evaluation goes through
 * evaluators made from the slots and not through data, so a new slot counts from the next
 * prepareForRendering() on.
 */
#pragma once

#include "tintora/MaterialMapSlot.h"

namespace Kestal {
class SlotMultiplyMap : public EntityClass<SlotMultiplyMap, IMap> {
 public:
  struct Data : DataObject<Data> {
    Property<MaterialMapSlot> first{"first"};
    Property<MaterialMapSlot> second{"second"};
  } data;
  SlotMultiplyMap() = default;
  SlotMultiplyMap(MaterialMapSlot const& first, MaterialMapSlot const& second) {
    data.first = first;
    data.second = second;
  }
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  void prepareForRendering() const override;

 private:
  /* Mutable, because the const prepareForRendering() fills them. */
  mutable MaterialMapSlot::Evaluator mFirst, mSecond;
};
}
