/*
 * Derives two things from a material: a picture of the environment and a medium without a surface.
 * Both functions fetch the material's slot from the pool, look for native or physical data in it
 * and build something new from that. If there is none, createEnvironmentMap warns and returns the
 * pool's fallback map, while createVolumeMaterial searches on through links and containers.
 */
#include "renderer/materials/EnvironmentMaterials.h"

#include <unordered_set>

#include "cinema/BaseMaterial.h"
#include "materials/utils/C4DColorMixedMapSlot.h"
#include "materials/utils/RawMaterialData.h"
#include "renderer/MaterialPool.h"
#include "renderer/materials/MaterialSlot.h"
#include "renderer/materials/ShaderMaps.h"
#include "utils/Converter.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix {

namespace {

ColorOrMap toEnvironment(MaterialMapSlot const& slot) {
  return C4DColorMixedMapSlot(slot).toColorOrMap(C4DColorMixedMapSlot::ConversionFlag::Simplify);
}

bool isBlack(MaterialMapSlot const& slot) {
  constexpr float BLACK = 1e-6f;
  MaterialMapSlot::Evaluator const evaluator(slot);
  Rgb const color = evaluator.constantColor.getRgb();
  return !evaluator.map && (color.r + color.g + color.b) / 3 < BLACK;
}

// What a native material is; of one with layers of its own, the lowest of them.
NativeMtlData const* findNative(RawMaterialData const& data) {
  if (auto const* native = data.data.getIf<NativeMtlData>()) return native;
  auto const* layered = data.data.getIf<LayeredMtlData>();
  // Layers with submaterials are refused here and left to the loop in createVolumeMaterial. The
  // stacks of buildCinemaMaterial get no submaterials, so their base surface is used.
  if (!layered || !data.getSubmaterials().empty()) return nullptr;
  // The returned pointer leads into the handle that data holds, so it must not outlive it. It is
  // null if the base is not native.
  auto const* lowest = dynamic_cast<NativeMtlHandle const*>(layered->baseMaterial.get().get());
  return lowest ? &lowest->data : nullptr;
}

// An invisible surface with the medium of another.
template<class Handle, class MaterialData>
EntityHolder<IMaterialHandle> createMediumMaterial(MaterialData data, MaterialData const& source) {
  CommonMtlData common;
  common.opacity = Rgb();
  data.common = common;
  data.medium = source.medium;
  return RawMaterialData::createMaterial<Handle>(data);
}

}

EnvironmentMap createEnvironmentMap(MaterialPool& pool, BaseMaterial* material, BaseThread* thread) {
  if (!material) return {};
  RawMaterialData const& data = pool.getOrCreateMaterialSlot(material, thread).data;
  EmissionData emission;
  MaterialMapSlot surface;
  if (auto const* native = findNative(data)) {
    emission = native->emission.get();
    surface = native->diffuse.get();
  } else if (auto const* physical = data.data.getIf<PhysicalMtlData>()) {
    emission = physical->emission.get();
    surface = physical->baseColor.get();
  } else {
    reportWarning(Converter::convertString(material->GetLabel()) +
                  " is black around the scene: use a Light Material there");
    return {ColorOrMap(pool.getSpecialMap(Detail::MaterialPoolSpecialMap::Fallback))};
  }

  // A material that emits nothing shows its surface.
  if (!data.emits && isBlack(emission.color.get())) return {toEnvironment(surface), true, data.visibility};
  // The surface gives way to the glow if either the emits mark is set or the emission colour is
  // not black.
  return {toEnvironment(emission.color.get()), emission.generatesCaustics.get(), data.visibility};
}

EntityHolder<IMaterialHandle> createVolumeMaterial(MaterialPool& pool, BaseMaterial* material, BaseThread* thread) {
  std::unordered_set<BaseMaterial*> passed;
  // insert fails for a material seen before, so links that form a circle end with an empty result.
  while (material && passed.insert(material).second) {
    RawMaterialData const& data = pool.getOrCreateMaterialSlot(material, thread).data;
    if (auto const* source = findNative(data)) {
      // Without diffuse and with full refraction at an index of 1, light passes straight on into
      // the medium.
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
    // Containers are followed through their first submaterial alone; null ends the loop.
    material = containsMaterials ? data.getSubmaterial(0) : nullptr;
  }
  return {};
}

}
