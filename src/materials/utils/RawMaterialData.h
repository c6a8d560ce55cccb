#pragma once

#include "dataobjects/MaterialHandles.h"
#include "dataobjects/SimpleMediumParams.h"
#include "foundation/Optional.h"
#include "materials/utils/MaterialRayVisibility.h"
#include "utils/ContainerWrapper.h"

namespace Kestal::Nubrix {

// What a material node hands to the material pool: the core's data of one kind, or a link to another host material.
class RawMaterialData {
 public:
  enum Kind : int { Native, Layered, RaySwitcher, ShadowCatcher, Skin, Hair, Unsupported, Physical, Link };
  using Data = Variant<NativeMtlData, LayeredMtlData, RaySwitcherMtlData, ShadowCatcherMtlData, SkinMtlData,
                       HairMtlData, UnsupportedMtlData, PhysicalMtlData>;

  Data data;  // empty: a link
  MaterialRayVisibility visibility;
  SimpleMediumParams::MediumParamsData medium;
  Stack<BaseMaterial*, HybridAllocator<BaseMaterial*, 4>> submaterials;  // not owned
  bool emits = false;                                                    // a material node wrote emission data

  Kind getKind() const;
  bool isLink() const { return getKind() == Link; }
  BaseMaterial* getLinkedMaterial() const { return getSubmaterial(0); }
  ArrayView<BaseMaterial* const> getSubmaterials() const;
  BaseMaterial* getSubmaterial(int index) const;  // null outside the range
  bool hasImmutableChannels() const { return getKind() == Unsupported; }
  bool hasImmutableMasksVisibility() const { return false; }
  bool isFullyVisible() const { return visibility == MaterialRayVisibility(); }
  void setVisibilityFromContainer(ConstContainerWrapper const&);
  Optional<CommonMtlData> getMaterialCommonData() const;  // empty for layered and ray-switcher data
  void setMaterialCommonData(CommonMtlData const&);
  EntityHolder<IMaterialHandle> createMaterial() const;  // empty for a link

  template<class Handle, class HandleData> static EntityHolder<IMaterialHandle> createMaterial(HandleData const& data) {
    EntityHolder<Handle> handle = makeEntity<Handle>();
    handle->data = data;
    return handle;
  }
  // The material itself, or behind a ray switcher that hides it from some rays.
  static EntityHolder<IMaterialHandle> limitToRays(EntityHolder<IMaterialHandle> const&, MaterialRayVisibility const&);

 private:
  template<class Handle, class HandleData>
  EntityHolder<IMaterialHandle> createVisibleMaterial(HandleData const& handleData) const {
    return limitToRays(createMaterial<Handle>(handleData), visibility);
  }
};

// Hides the switcher's materials from the ray types that are off in `visibility`.
void restrictVisibility(RaySwitcherMtlData& switcher, MaterialRayVisibility const& visibility);

}
