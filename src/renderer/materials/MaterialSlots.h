#pragma once

#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "renderer/materials/SpecialMaterials.h"

namespace Kestal::Nubrix {

// The core material of every host material that a frame uses, built once until the host material changes. Slots are
// built by the thread that prepares the frame, or the only one that uses the pool; then any number of threads read.
class MaterialSlots : public Noncopyable {
 public:
  MaterialSlots(MaterialPool& pool, SpecialMaterials const& specialMaterials)
      : mPool(pool), mSpecialMaterials(specialMaterials) {}
  void clear();  // end of a frame

  // Builds the slot when it is missing or dirty. No material: the slot of what has none.
  MaterialSlot& getOrCreateMaterialSlot(BaseMaterial*, BaseThread*);
  MaterialSlot const* getMaterialSlot(BaseMaterial*) const;  // null when there is none
  MaterialSlot* getMaterialSlot(BaseMaterial*);
  void markDirty(BaseMaterial*);  // a key, maybe without a slot
  void remove(BaseMaterial*);
  std::unordered_set<BaseMaterial*> takeChanged() { return std::exchange(mChanged, {}); }  // marked since the last call
  bool hasDisplacements() const { return mHasDisplacements; }

 private:
  bool translateMaterial(BaseMaterial&, BaseThread*, MaterialSlot&);
  void addDisplacement(MaterialSlot&) const;
  EntityHolder<IMaterialHandle> createSlotMaterial(MaterialSlot&) const;

  MaterialPool& mPool;
  SpecialMaterials const& mSpecialMaterials;
  std::unordered_map<BaseMaterial*, MaterialSlot> mSlots;
  std::unordered_set<BaseMaterial*> mChanged;  // keys
  MaterialSlot mMissingSlot;                   // stands for no material
  bool mHasDisplacements = false;              // of any slot
};

}
