/*
 * Turns the data that a material node has collected into a core material handle. The kind follows
 * from the type held in the variant and picks the handle class. Visibility is applied last: a
 * material that some rays must not see is put behind a ray switcher, while data that is a ray
 * switcher already is narrowed itself.
 */
#include "materials/utils/RawMaterialData.h"

#include "plugin/MaterialParameters.h"

namespace Kestal::Nubrix {

// The enumerators have to keep the order of the types in Data, with Link right after the eighth,
// since the index is cast without a check.
RawMaterialData::Kind RawMaterialData::getKind() const { return Kind(data.index()); }

ArrayView<BaseMaterial* const> RawMaterialData::getSubmaterials() const {
  if (submaterials.empty()) return {};
  return {submaterials.data(), size_t(submaterials.size())};
}

BaseMaterial* RawMaterialData::getSubmaterial(int index) const {
  return index >= 0 && index < submaterials.size() ? submaterials[index] : nullptr;
}

void RawMaterialData::setVisibilityFromContainer(ConstContainerWrapper const& container) {
  using namespace CommonMaterial;
  // The order is that of the bytes: others, reflected, refracted, camera. Parameters that are not
  // set count as visible.
  visibility = {container->GetBool(VisibleToOtherRays, true), container->GetBool(VisibleInReflections, true),
                container->GetBool(VisibleInRefractions, true), container->GetBool(VisibleToCamera, true)};
}

Optional<CommonMtlData> RawMaterialData::getMaterialCommonData() const {
  return data.visit([](auto const& group) -> Optional<CommonMtlData> {
    // Decided at compile time for each type, so a new kind takes part as soon as its data has a
    // member `common`.
    if constexpr (requires { group.common; })
      return group.common.get();
    else
      return {};
  });
}

void RawMaterialData::setMaterialCommonData(CommonMtlData const& common) {
  data.visit([&](auto const& group) {
    if constexpr (requires { group.common; })
      const_cast<std::remove_cvref_t<decltype(group)>&>(group).common = common;  // `data` itself is not constant
  });
}

EntityHolder<IMaterialHandle> RawMaterialData::createMaterial() const {
  switch (getKind()) {
    case Native:
      return createVisibleMaterial<NativeMtlHandle>(data.get<NativeMtlData>());
    case Layered:
      return createVisibleMaterial<LayeredMtlHandle>(data.get<LayeredMtlData>());
    case ShadowCatcher:
      return createVisibleMaterial<ShadowCatcherMtlHandle>(data.get<ShadowCatcherMtlData>());
    case Skin:
      return createVisibleMaterial<SkinMtlHandle>(data.get<SkinMtlData>());
    case Hair:
      return createVisibleMaterial<HairMtlHandle>(data.get<HairMtlData>());
    case Unsupported:
      return createVisibleMaterial<UnsupportedMtlHandle>(data.get<UnsupportedMtlData>());
    case Physical:
      return createVisibleMaterial<PhysicalMtlHandle>(data.get<PhysicalMtlData>());
    case RaySwitcher:
      break;
    case Link:
      return {};
  }
  // A copy, so that narrowing does not change `data` and the call can be repeated with the same
  // result.
  RaySwitcherMtlData switcher = data.get<RaySwitcherMtlData>();
  restrictVisibility(switcher, visibility);
  return createMaterial<RaySwitcherMtlHandle>(switcher);
}

EntityHolder<IMaterialHandle> RawMaterialData::limitToRays(EntityHolder<IMaterialHandle> const& material,
                                                           MaterialRayVisibility const& visibility) {
  // The common case costs no extra entity: the caller gets back the very handle it passed.
  if (visibility.isFull()) return material;
  RaySwitcherMtlData switcher;
  switcher.normalMaterial = material;
  restrictVisibility(switcher, visibility);
  return createMaterial<RaySwitcherMtlHandle>(switcher);
}

void restrictVisibility(RaySwitcherMtlData& switcher, MaterialRayVisibility const& visibility) {
  // Rays are only switched off. One that the switcher already hides stays hidden even if
  // `visibility` allows it, so the result is what both let through.
  for (RayType type : {RayType::normal, RayType::reflected, RayType::refracted, RayType::direct})
    if (!visibility[type]) switcher.visible(type) = false;
}

}
