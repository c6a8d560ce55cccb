#include "materials/maps/MaterialStackMaps.h"
#include "renderer/MaterialPool.h"
#include "renderer/utils/MaterialLayers.h"

namespace Kestal::Nubrix {

namespace {

using SpecialMaterial = Detail::MaterialPoolSpecialMaterial;
constexpr RayType RAY_TYPES[] = {RayType::normal, RayType::reflected, RayType::refracted, RayType::direct};
constexpr int MAXIMAL_SLOTS = 256;

// One texture tag in the stack of materials that a ray type sees; without a slot the bare surface below all tags.
struct AssignedLayer {
  int slotIndex = -1;
  TexData const* texData = nullptr;
  MaterialPool::MaterialSlot* slot = nullptr;
  MaterialMapSlot::Evaluator opacity;
};

struct RayLayers {
  Stack<AssignedLayer> layers;  // the lowest first
  bool isFresh = true;          // no tag yet
  bool isSeparate = false;      // differs from what normal rays see
  bool isVisible = false;
};

EntityHolder<IMaterialHandle> createStackMaterial(MaterialPool& pool, Stack<AssignedLayer> const& layers,
                                                  int groupIndex, Flags<MaterialFlag> flags,
                                                  Optional<DisplacementMaterialData> const& displacement) {
  AssignedLayer const& lowest = layers[0];
  auto createLowest = [&](SpecialMaterial bareSurface) {
    return lowest.slot ? pool.createModifiedMaterial(*lowest.slot, flags, displacement)
                       : pool.getSpecialMaterial(bareSurface, {}, flags, displacement).material;
  };
  if (layers.size() == 1) return createLowest(SpecialMaterial::Default);

  Flags<MaterialFlag> const layerFlags =
      flags & ~(Flags(MaterialFlag::PropagationOff) | MaterialFlag::PropagationOn | MaterialFlag::KeepOpacity);
  ShaderMappingHelper const helper{&pool, MapProperties{0}};
  Stack<LayeredMtlData::MtlEntry> entries;
  LayeredMtlData description;
  description.baseMaterial = createLowest(SpecialMaterial::ExitOpacity);
  if (lowest.slot)
    entries.push_back({description.baseMaterial.get(),
                       MaterialMapSlot(Rgb(1, 1, 1), AuxiliaryCinemaMap::construct<MaterialStackBlendMap>(
                                                         helper, groupIndex, lowest.slotIndex))});
  for (int i = 1; i < layers.size(); ++i) {
    AssignedLayer const& layer = layers[i];
    bool const isTop = i + 1 == layers.size();
    entries.push_back({pool.createModifiedMaterial(*layer.slot, layerFlags, {}),
                       MaterialMapSlot(Rgb(1, 1, 1), AuxiliaryCinemaMap::construct<MaterialStackBlendMap>(
                                                         helper, *layer.texData, groupIndex, layer.slotIndex, isTop,
                                                         layer.opacity))});
  }
  description.layers.setItems({entries.data(), size_t(entries.size())});
  return RawMaterialData::createMaterial<LayeredMtlHandle>(description);
}

}

// --- cache ---

size_t MaterialPool::MaterialGroupKey::Hasher::operator()(MaterialGroupKey const& key) const {
  return HashBuilder()
      .add(uint64_t(key.object))
      .add(uint64_t(key.groupIndex) << 32 | key.flags)
      .add(AssignedPolygonMaterials::Hasher()(key.assignment))
      .add(key.overrideBits)
      .value;
}

EntityHolder<IMaterialHandle> MaterialPool::MaterialGroupCachedValue::getMaterial(
    MaterialRayVisibility const& visibility) {
  for (auto const& [made, material] : materials)
    if (made == visibility) return material;

  MaterialRayVisibility visible = visibility;
  bool isPlain = true;
  for (RayType type : RAY_TYPES) {
    visible.visible[int(type)] &= uint8_t(description.visible(type).get());
    isPlain &= visible[type] && (type == RayType::normal || !description.material(type).get());
  }
  EntityHolder<IMaterialHandle> material = description.normalMaterial.get();
  if (!isPlain) {
    RaySwitcherMtlData switcher = description;
    restrictVisibility(switcher, visible);
    material = RawMaterialData::createMaterial<RaySwitcherMtlHandle>(switcher);
  }
  materials.push_back({visibility, material});
  return material;
}

void MaterialPool::clearMaterialGroupCache() {
  std::lock_guard lock(mGroupLock);
  mMaterialGroups.clear();
}

// --- groups ---

MaterialPool::ObjectOverride MaterialPool::getObjectOverride(RayObject const& ray) const {
  constexpr int SKY = 1;
  if (!mOverride.material || ray.type == SKY) return {};
  bool const isListed = mOverride.nodes.contains(ray.instance ? ray.instance->instanceObject : ray.link);
  return {mOverride.material, isListed, !isListed || mOverride.nodes.inclusive};
}

EntityHolder<IMaterialHandle> MaterialPool::createMaterialGroup(ManualRayObject const& object,
                                                                GeometryMaterialAssignmentsConverter const& assignments,
                                                                int groupIndex, BaseThread* thread,
                                                                Flags<MaterialFlag> flags) {
  RayObject const& ray = *object.getRayObject();
  MaterialRayVisibility const visibility(ray);
  AssignedPolygonMaterials const& assignment = assignments.distinctAssignments[groupIndex];
  ObjectOverride const override = getObjectOverride(ray);

  // Most instances share their group with another one.
  uint32_t const overrideBits = override.applies | mOverride.keepDisplacement << 1 | mOverride.keepLightMaterials << 2 |
                                mOverride.keepGlassMaterials << 3 | mOverride.keepForeignMaterials << 4;
  MaterialGroupKey const key{ray.textureLink, groupIndex, assignment, uint32_t(flags.getBits()), overrideBits};
  {
    std::lock_guard lock(mGroupLock);
    if (auto found = mMaterialGroups.find(key); found != mMaterialGroups.end())
      return found->second.getMaterial(visibility);
  }

  // The override takes the whole object, or what has no material of its own.
  bool const isInclusive = mOverride.nodes.inclusive;
  bool const isBare = assignment.getMainMaterial() < 0;
  bool const isReplaced = override.material && override.isListed && isInclusive;
  if (isReplaced || (isBare && override.applies && !isInclusive)) {
    OptionalDisplacement kept;
    if (mOverride.keepDisplacement)
      kept = createDisplacementForMaterialGroup(assignments, groupIndex, thread,
                                                ray.instance ? ray.instance->instanceObject : ray.link);
    return getMaterialInternal(override.material, nullptr, visibility, flags, false, kept);
  }
  if (isBare) return getSpecialMaterial(SpecialMaterial::Default, visibility, flags, {}).material;

  DisplacementMaterialData const displacement = createDisplacementForMaterialGroup(
      assignments, groupIndex, thread, ray.instance ? ray.instance->instanceObject : ray.link);
  RaySwitcherMtlData const description =
      buildMaterialGroup(ray, assignments, groupIndex, flags, override, displacement);
  std::lock_guard lock(mGroupLock);
  // Another thread may have built the same meanwhile: one of the two serves all.
  return mMaterialGroups.try_emplace(key, MaterialGroupCachedValue{description, {}})
      .first->second.getMaterial(visibility);
}

RaySwitcherMtlData MaterialPool::buildMaterialGroup(RayObject const& ray,
                                                    GeometryMaterialAssignmentsConverter const& assignments,
                                                    int groupIndex, Flags<MaterialFlag> flags,
                                                    ObjectOverride const& override,
                                                    DisplacementMaterialData const& displacement) {
  AssignedPolygonMaterials const& assignment = assignments.distinctAssignments[groupIndex];
  StaticArray<RayLayers, 4> stacks;
  for (RayLayers& stack : stacks) stack.layers.push_back(AssignedLayer());
  stacks[0].isSeparate = true;

  // Tags from the lowest to the one on top; a tag that covers all hides what lies below.
  int const count = std::min({ray.textureCount, MAXIMAL_SLOTS, assignments.texData.size()});
  for (int i = count - 1; i >= 0; --i) {
    bool const isOnFront = assignment.front.get(i), isOnBack = assignment.back.get(i);
    TexData const* const texData = assignments.texData[i];
    if (!(isOnFront || isOnBack) || !texData) continue;
    BaseMaterial* material = texData->material;
    if (override.applies && mOverride.nodes.accepts(material) &&
        !preserveMaterial(material, mOverride.keepGlassMaterials, mOverride.keepForeignMaterials))
      material = override.material;
    MaterialSlot* const slot = getMaterialSlot(material);
    if (!slot) continue;

    StaticArray<MaterialSlot*, 4> const shown = getSubmaterialsForRays(*slot);
    bool const coversSurface = isOnFront && isOnBack && coversPlane(*texData);
    for (RayType type : RAY_TYPES) {
      RayLayers& stack = stacks[int(type)];
      stack.isSeparate |= shown[int(type)] != shown[0];
      if (!slot->data.visibility[type]) continue;
      stack.isVisible = true;
      MaterialMapSlot::Evaluator const opacity(getSlotOpacity(*slot, type));
      if (coversSurface && (stack.isFresh || isOpaque(opacity))) stack.layers.clear();
      if (!shown[int(type)]) continue;
      stack.layers.push_back({i, texData, shown[int(type)], opacity});
      stack.isFresh = false;
    }
  }

  // Only the normal material carries the displacement.
  RaySwitcherMtlData description;
  for (RayType type : RAY_TYPES) {
    RayLayers& stack = stacks[int(type)];
    if (stack.isSeparate && stack.layers.empty())
      stack.isVisible = false;
    else if (stack.isSeparate)
      setRaySwitcherMaterial(
          description,
          createStackMaterial(*this, stack.layers, groupIndex, flags,
                              type == RayType::normal ? OptionalDisplacement(displacement) : OptionalDisplacement()),
          type);
    description.visible(type) = stack.isVisible;
  }
  return description;
}

}
