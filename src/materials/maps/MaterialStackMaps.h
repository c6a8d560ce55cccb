#pragma once

#include "materials/maps/AbstractCinemaMap.h"
#include "materials/maps/ShaderMapper.h"
#include "tintora/MaterialMapSlot.h"

namespace Kestal::Nubrix {

// Coverage of one texture tag in a stack of materials: its side, tiling and opacity.
class MaterialStackBlendMap : public EntityClass<MaterialStackBlendMap, AuxiliaryCinemaMap> {
 public:
  MaterialStackBlendMap();
  MaterialStackBlendMap(ShaderMappingHelper const&, int mappingIndex, int texDataIndex);
  MaterialStackBlendMap(ShaderMappingHelper const&, TexData const&, int mappingIndex, int texDataIndex,
                        bool clearsActive, MaterialMapSlot::Evaluator const& blend);
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;

 private:
  bool isCovered(IShadeContext const&) const;

  MaterialMapSlot::Evaluator mBlend;
  ShaderMapper::MaterialMappingToAttach mMapping;
  uint8_t mSide = 0;  // 0 both, 1 front, 2 back
  bool mUnbounded = true;
  double mLimitU = 0, mLimitV = 0;
  bool mClearsActive = false;
};

// 1 where no texture tag of the stack covers the surface, 0 elsewhere. The blend maps of the tags are asked before.
class MaterialStackExitOpacityMap : public EntityClass<MaterialStackExitOpacityMap, AuxiliaryCinemaMap> {
 public:
  MaterialStackExitOpacityMap();
  explicit MaterialStackExitOpacityMap(MaterialPool&);
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
};

// Values weighed by amounts, the last pair on top.
class LayeredMapC4D : public EntityClass<LayeredMapC4D, IInternalMap> {
 public:
  LayeredMapC4D() = default;
  LayeredMapC4D(Stack<MaterialMapSlot> const& values, Stack<MaterialMapSlot> const& amounts);
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override { return {}; }
  void prepareForRendering() const override {}

 private:
  Stack<MaterialMapSlot::Evaluator> mValues, mAmounts;
};

// A displacement slot, evaluated with the texture mapping of one texture of one material.
class DisplacmentMappingAttachmentMap : public EntityClass<DisplacmentMappingAttachmentMap, IInternalMap> {
 public:
  DisplacmentMappingAttachmentMap() = default;
  DisplacmentMappingAttachmentMap(MaterialMapSlot::Evaluator const&, MaterialPool&, int mappingIndex, int texDataIndex);
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override { return {}; }
  void prepareForRendering() const override {}

 private:
  template<class Evaluate> auto evaluateAttached(IShadeContext const&, Evaluate) const;

  MaterialMapSlot::Evaluator mSlot;
  MaterialPool* mPool = nullptr;
  ShaderMapper::MaterialMappingToAttach mMapping;
};

}
