/*
 * Builds the pool's special materials and answers questions about ordinary ones: their
 * displacement, what they give to the surroundings and the medium inside them.
 * initializeSpecialSlots has to run first, because getSpecialMaterial reads the table it fills and
 * getEnvironmentMap falls back on the map it creates. The environment and volume queries go
 * through getOrCreateMaterialSlot, while getDisplacement settles for what getMaterialSlot finds,
 * which may be nothing.
 */
#include "materials/maps/MaterialStackMaps.h"
#include "materials/maps/SimpleMaps.h"
#include "materials/utils/C4DColorMixedMapSlot.h"
#include "renderer/MaterialPool.h"
#include "renderer/utils/MaterialLayers.h"
#include "tintora/DebugMap.h"

namespace Kestal::Nubrix {

namespace {

using SpecialMaterial = Detail::MaterialPoolSpecialMaterial;

ColorOrMap toEnvironment(MaterialMapSlot const& slot) {
  return C4DColorMixedMapSlot(slot).toColorOrMap(C4DColorMixedMapSlot::ConversionFlag::Simplify);
}

bool isBlack(MaterialMapSlot const& slot) {
  constexpr float BLACK = 1e-6f;
  MaterialMapSlot::Evaluator const evaluator(slot);
  Rgb const color = evaluator.constantColor.getRgb();
  return !evaluator.map && (color.r + color.g + color.b) / 3 < BLACK;
}

// An invisible surface with the medium of another.
template<class Handle, class MaterialData>
EntityHolder<IMaterialHandle> createMediumMaterial(MaterialData data, MaterialData const& source) {
  CommonMtlData common;
  // Zero opacity hides the surface, so the source's medium is what remains of it.
  common.opacity = Rgb();
  data.common = common;
  data.medium = source.medium;
  return RawMaterialData::createMaterial<Handle>(data);
}

}

void MaterialPool::initializeSpecialSlots() {
  mFallbackMap = makeEntity<SimpleColorMap>();

  // What has no material shows in its wire colour.
  EntityHolder<DebugMap> const wireColor = makeEntity<DebugMap>();
  wireColor->data.mode = DebugMap::Mode::wireColor;
  NativeMtlData native;
  native.diffuse = MaterialMapSlot(Rgb(1, 1, 1), wireColor);
  mSpecialMaterials[int(SpecialMaterial::Default)] = {RawMaterialData::createMaterial<NativeMtlHandle>(native), native};

  UnsupportedMtlData const unsupported;
  mSpecialMaterials[int(SpecialMaterial::Unsupported)] = {
      RawMaterialData::createMaterial<UnsupportedMtlHandle>(unsupported), unsupported};

  // The same wire colour where no texture tag covers the surface.
  EntityHolder<MaterialStackExitOpacityMap> const exitOpacity =
      AuxiliaryCinemaMap::construct<MaterialStackExitOpacityMap>(*this);
  mExitOpacityMap = exitOpacity;
  // native is reused from the Default entry, so this must come after it: a Default made from the
  // changed data would carry the exit opacity too.
  CommonMtlData common = native.common.get();
  common.opacity = MaterialMapSlot(Rgb(1, 1, 1), exitOpacity);
  native.common = common;
  mSpecialMaterials[int(SpecialMaterial::ExitOpacity)] = {RawMaterialData::createMaterial<NativeMtlHandle>(native),
                                                          native};

  // Needs the Default entry filled above, whose handle and data the missing slot takes over.
  SpecialMaterialSlot const& missing = mSpecialMaterials[int(SpecialMaterial::Default)];
  mMissingSlot = MaterialSlot();
  mMissingSlot.dirty = false;
  mMissingSlot.material = missing.material;
  mMissingSlot.data.data = missing.data;
}

MaterialPool::SpecialMaterialSlot MaterialPool::getSpecialMaterial(
    SpecialMaterial kind, MaterialRayVisibility visibility, Flags<MaterialFlag> flags,
    Optional<DisplacementMaterialData> displacement) const {
  SpecialMaterialSlot result = mSpecialMaterials[int(kind)];
  // With default flags and no displacement the table's handle is used as it is. Otherwise a
  // modified one replaces it in the local result, so the table keeps the plain material;
  // result.data still describes the unmodified one.
  if (flags != MaterialFlag::Default || displacement) {
    BaseMaterialSlot slot{result.material, {}};
    slot.data.data = result.data;
    result.material = createModifiedMaterial(slot, flags, displacement);
  }
  // Comes last so that the ray limits also apply to a handle made just above.
  result.material = RawMaterialData::limitToRays(result.material, visibility);
  return result;
}

DisplacementMaterialData MaterialPool::getDisplacement(BaseMaterial* material, BaseThread*) {
  MaterialSlot const* const slot = getMaterialSlot(material);
  if (!slot) return {};
  DisplacementMaterialData displacement = slot->displacement;
  // Void displacement is switched off explicitly, in the copy and not in the slot.
  if (isVoid(displacement)) displacement.enabled = false;
  return displacement;
}

MaterialPool::EnvironmentMap MaterialPool::getEnvironmentMap(BaseMaterial* material, BaseThread* thread) {
  if (!material) return {};
  RawMaterialData const& data = getOrCreateMaterialSlot(material, thread).data;
  EmissionData emission;
  MaterialMapSlot surface;
  if (auto const* native = data.data.getIf<NativeMtlData>()) {
    emission = native->emission.get();
    surface = native->diffuse.get();
  } else if (auto const* physical = data.data.getIf<PhysicalMtlData>()) {
    emission = physical->emission.get();
    surface = physical->baseColor.get();
  } else {
    return {ColorOrMap(mFallbackMap)};
  }

  // A material that emits nothing shows its surface.
  if (!data.emits && isBlack(emission.color.get())) return {toEnvironment(surface), true, data.visibility};
  // Also reached when the data is marked as emitting but its glow is black: the result is then
  // black, not the surface.
  return {toEnvironment(emission.color.get()), emission.generatesCaustics.get(), data.visibility};
}

EntityHolder<IMaterialHandle> MaterialPool::getVolumeMaterial(BaseMaterial* material, BaseThread* thread) {
  std::unordered_set<BaseMaterial*> passed;
  // Follows links and containers down to a native or physical material. The set ends a circle: if
  // A links to B and B to A, the third round finds A already passed and the result is empty.
  while (material && passed.insert(material).second) {
    RawMaterialData const& data = getOrCreateMaterialSlot(material, thread).data;
    if (auto const* source = data.data.getIf<NativeMtlData>()) {
      NativeMtlData clear;
      clear.diffuse = Rgb();
      clear.refract = 1.f;
      clear.refractIor = 1.f;
      return createMediumMaterial<NativeMtlHandle>(clear, *source);
    }
    if (auto const* source = data.data.getIf<PhysicalMtlData>()) {
      PhysicalMtlData clear;
      clear.baseColor = Rgb();
      clear.refractionAmount = 1.f;
      clear.baseIor = 1.f;
      return createMediumMaterial<PhysicalMtlHandle>(clear, *source);
    }
    bool const containsMaterials =
        data.isLink() || data.getKind() == RawMaterialData::Layered || data.getKind() == RawMaterialData::RaySwitcher;
    // The first submaterial speaks for the whole; data of another kind ends the search.
    material = containsMaterials ? data.getSubmaterial(0) : nullptr;
  }
  return {};
}

// Shows a slot of the material as the light that it emits.
void MaterialPool::debugMapInMaterial(MaterialMapSlot slot, NativeMtlData& material) {
  // slot comes by value, so it survives even if it was read from one of the channels cleared here.
  for (auto* channel : {&material.diffuse, &material.translucency, &material.reflect, &material.refract,
                        &material.translucencyFraction})
    *channel = Rgb();
  EmissionData emission = material.emission.get();
  emission.color = slot;
  emission.directionality = 0.f;
  emission.twoSided = false;
  emission.shadowless = false;
  emission.emissive = false;
  emission.unsampled = false;
  material.emission = emission;
}

}
