/*
 * Turns the texture tags on a group of polygons into one material handle for the core.
 * createMaterialGroup first settles hair, volume grids, whole-object overrides and bare surfaces;
 * the rest goes through a cache to buildMaterialGroup, which stacks the tags separately for each
 * ray type and has every stack that is needed made into a material. The cached group does not
 * depend on an object's ray visibility, which is applied when a handle is taken from it. The cache
 * is split into parts with a lock each, and that lock also covers the switchers a group gathers
 * over time.
 */
#include "exchange/volumegrid/VolumeGridObject.h"
#include "materials/maps/MaterialStackMaps.h"
#include "renderer/Hair.h"
#include "renderer/MaterialPool.h"
#include "renderer/utils/MaterialLayers.h"
#include "renderer/utils/RayObjectHelpers.h"

namespace Kestal::Nubrix {

namespace {

using SpecialMaterial = Detail::MaterialPoolSpecialMaterial;
constexpr RayType RAY_TYPES[] = {RayType::normal, RayType::reflected, RayType::refracted, RayType::direct};
// Lower indices lie on top, so with 300 tags the lowest 44 are left out.
constexpr int MAXIMAL_SLOTS = 256;

// One texture tag in the stack of materials that a ray type sees; without slots the bare surface below all tags.
struct AssignedLayer {
  int slotIndex = -1;
  TexData const* texData = nullptr;
  MaterialPool::MaterialSlot* slot = nullptr;
  MaterialPool::MaterialSlot* shown = nullptr;  // what the slot shows to the ray type
};
using AssignedLayers = Stack<AssignedLayer, HybridAllocator<AssignedLayer, 4>>;

struct RayLayers {
  // Starts with the bare surface, which a covering tag removes. The stack can therefore be empty
  // in between, and also at the end.
  AssignedLayers layers{AssignedLayer()};  // the lowest first
  bool isFresh = true;                     // no tag yet
  bool isSeparate = false;                 // differs from what normal rays see
};

// Needs at least one layer, which the caller checks. A single layer becomes a material directly,
// without a layered one around it.
EntityHolder<IMaterialHandle> createStackMaterial(MaterialPool& pool, AssignedLayers const& layers, RayType type,
                                                  int groupIndex, Flags<MaterialFlag> flags,
                                                  Optional<DisplacementMaterialData> const& displacement) {
  AssignedLayer const& lowest = layers[0];
  auto createLowest = [&](SpecialMaterial bareSurface) {
    return lowest.shown ? pool.createModifiedMaterial(*lowest.shown, flags, displacement)
                        : pool.getSpecialMaterial(bareSurface, {}, flags, displacement).material;
  };
  if (layers.size() == 1) return createLowest(SpecialMaterial::Default);

  // The opacity of an upper layer goes into the stack as part of its amount, so its material must
  // not keep it too.
  Flags<MaterialFlag> const layerFlags = flags & ~(Flags(MaterialFlag::Propagation) | MaterialFlag::KeepOpacity);
  ShaderMappingHelper const helper{&pool, MapProperties{0}};
  auto toAmount = [](EntityHolder<IMap> const& coverage) { return MaterialMapSlot(Rgb(1, 1, 1), coverage); };
  LayeredMtlData description;
  description.baseMaterial = createLowest(SpecialMaterial::ExitOpacity);
  Stack<LayeredMtlData::MtlEntry> entries;
  // A tag at the bottom serves as the base and again as the first entry, weighted by its own map;
  // a bare surface is just the base. Either way there is one entry per tag: the bare surface with
  // two tags gives two, three tags without it give three.
  if (lowest.shown)
    entries.push_back({description.baseMaterial.get(), toAmount(AuxiliaryCinemaMap::construct<MaterialStackBlendMap>(
                                                           helper, groupIndex, lowest.slotIndex))});
  for (int i = 1; i < layers.size(); ++i) {
    // Above the bottom `shown` is set, because buildMaterialGroup pushes only tags that show
    // something.
    AssignedLayer const& layer = layers[i];
    bool const isTop = i + 1 == layers.size();
    // Opacity can depend on the ray type, so it is asked for the type that this stack serves.
    MaterialMapSlot::Evaluator const opacity(pool.getSlotOpacity(*layer.slot, type));
    entries.push_back({pool.createModifiedMaterial(*layer.shown, layerFlags, {}),
                       toAmount(AuxiliaryCinemaMap::construct<MaterialStackBlendMap>(
                           helper, *layer.texData, groupIndex, layer.slotIndex, isTop, opacity))});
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

// Call it with the lock of the group's cache part held, since it may add a switcher. The plain
// normal material is enough only if all rays see the object and none has a material of its own.
// Otherwise there is one switcher per visibility, made at first need and shared afterwards.
EntityHolder<IMaterialHandle> MaterialPool::MaterialGroupCachedValue::getMaterial(MaterialRayVisibility const& asked) {
  MaterialRayVisibility const visible = visibility & asked;
  bool const isPlain = !materials[RayType::reflected] && !materials[RayType::refracted] && !materials[RayType::direct];
  if (visible.isFull() && isPlain) return materials[RayType::normal];
  for (auto const& [seenBy, switcher] : switchers)
    if (seenBy == visible) return switcher;

  RaySwitcherMtlData description;
  for (RayType type : RAY_TYPES) setRaySwitcherMaterial(description, materials[type], type);
  restrictVisibility(description, visible);
  switchers.push_back({visible, RawMaterialData::createMaterial<RaySwitcherMtlHandle>(description)});
  return switchers.back().second;
}

// The group is built outside the lock. When another thread has built the same meanwhile, one of the two serves all.
template<class Build>
EntityHolder<IMaterialHandle> MaterialPool::getGroupMaterial(MaterialGroupKey const& key,
                                                             MaterialRayVisibility const& visibility, Build build) {
  // Threads that ask for different keys then seldom wait for the same lock.
  MaterialGroupCache& cache = mMaterialGroups[int(MaterialGroupKey::Hasher()(key) % mMaterialGroups.size())];
  {
    std::lock_guard lock(cache.lock);
    if (auto found = cache.groups.find(key); found != cache.groups.end()) return found->second.getMaterial(visibility);
  }
  MaterialGroupCachedValue group = build();
  std::lock_guard lock(cache.lock);
  // A group that is already there stays, so handles given out before remain the ones in use.
  return cache.groups.try_emplace(key, std::move(group)).first->second.getMaterial(visibility);
}

void MaterialPool::clearMaterialGroupCache() {
  for (MaterialGroupCache& cache : mMaterialGroups) {
    std::lock_guard lock(cache.lock);
    cache.groups.clear();
  }
}

// --- groups ---

MaterialPool::ObjectOverride MaterialPool::getObjectOverride(RayObject const& ray) const {
  if (!mOverride.material || ray.type == RayObjectType::Sky) return {};
  // An instance is looked up by the object that places it, not by the one it repeats.
  bool const isListed = mOverride.nodes.contains(ray.instance ? ray.instance->instanceObject : ray.link);
  // An exclusive list spares its objects. An inclusive one applies everywhere: listed objects are
  // replaced whole by createMaterialGroup, on others the tags' materials are tested one by one.
  return {mOverride.material, isListed, !isListed || mOverride.nodes.inclusive};
}

EntityHolder<IMaterialHandle> MaterialPool::createMaterialGroup(ManualRayObject const& object,
                                                                GeometryMaterialAssignmentsConverter const& assignments,
                                                                int groupIndex, BaseThread* thread,
                                                                Flags<MaterialFlag> flags) {
  RayObject const& ray = *object.getRayObject();
  // Hair and volume grids come first, as they use neither the polygon assignments nor the
  // override.
  if (Hair::isHair(ray)) return Hair::createHairMaterial(*this, object);
  MaterialRayVisibility const visibility(ray);
  if (VolumeGridObject::isVolumeGrid(ray.link))
    return getGroupMaterial({ray.link}, visibility, [&] {
      MaterialGroupCachedValue group;
      group.materials[RayType::normal] = VolumeGridObject::createMaterial(*this, mDocument, thread, ray.link);
      return group;
    });

  AssignedPolygonMaterials const& assignment = assignments.distinctAssignments[groupIndex];
  ObjectOverride const override = getObjectOverride(ray);

  // The override takes the whole object, or what has no material of its own. Objects that share their tags, and so
  // their cached groups, can differ in this.
  bool const isInclusive = mOverride.nodes.inclusive;
  bool const isBare = assignment.getMainMaterial() < 0;
  bool const isReplaced = override.material && override.isListed && isInclusive;
  // Two cases end here: a listed object under an inclusive list, and a surface without material
  // that an exclusive list does not spare. With keepDisplacement the object's own displacement
  // goes along with the foreign material.
  if (isReplaced || (isBare && override.applies && !isInclusive)) {
    OptionalDisplacement const kept = mOverride.keepDisplacement
                                          ? getGroupDisplacement(ray, assignments, groupIndex, thread)
                                          : OptionalDisplacement();
    return getMaterialInternal(override.material, nullptr, visibility, flags, false, kept);
  }
  if (isBare) return getSpecialMaterial(SpecialMaterial::Default, visibility, flags, {}).material;

  // Most instances share their group with another one.
  uint32_t const overrideBits = override.applies | mOverride.keepDisplacement << 1 | mOverride.keepLightMaterials << 2 |
                                mOverride.keepGlassMaterials << 3 | mOverride.keepForeignMaterials << 4;
  // Objects with the same textureLink can share a group, and the override bits separate those that
  // are treated differently: an override that applies and keeps glass gives 1 | 1 << 3 = 9.
  // Visibility is left out on purpose of sharing, as getMaterial handles it.
  MaterialGroupKey const key{ray.textureLink, groupIndex, assignment, uint32_t(flags.getBits()), overrideBits};
  return getGroupMaterial(key, visibility, [&] {
    // Within the builder, so that displacement is worked out only when the cache has no group.
    return buildMaterialGroup(ray, assignments, groupIndex, flags, override,
                              getGroupDisplacement(ray, assignments, groupIndex, thread));
  });
}

// Empty when no material displaces anything: there is nothing to replace.
MaterialPool::OptionalDisplacement MaterialPool::getGroupDisplacement(
    RayObject const& ray, GeometryMaterialAssignmentsConverter const& assignments, int groupIndex, BaseThread* thread) {
  if (!mHasDisplacements) return {};
  return createDisplacementForMaterialGroup(assignments, groupIndex, thread,
                                            ray.instance ? ray.instance->instanceObject : ray.link);
}

MaterialPool::MaterialGroupCachedValue MaterialPool::buildMaterialGroup(
    RayObject const& ray, GeometryMaterialAssignmentsConverter const& assignments, int groupIndex,
    Flags<MaterialFlag> flags, ObjectOverride const& override, OptionalDisplacement const& displacement) {
  AssignedPolygonMaterials const& assignment = assignments.distinctAssignments[groupIndex];
  StaticArray<RayLayers, 4, RayType> stacks;
  // Normal rays need their stack in any case; the other types get one only where a tag shows them
  // something else.
  stacks[RayType::normal].isSeparate = true;
  MaterialGroupCachedValue group;
  // Nothing is visible until a tag turns out to be seen by a ray type.
  group.visibility = {false, false, false, false};

  // Tags from the lowest to the one on top; a tag that covers all hides what lies below.
  int const count = std::min({ray.textureCount, MAXIMAL_SLOTS, assignments.texData.size()});
  // Say tag 1 is opaque and covers all, and tag 0 is a decal. Tag 1 removes the bare surface and
  // becomes the base, then tag 0 goes on top, which leaves the layers 1, 0. Were tag 0 opaque and
  // covering as well, it alone would remain.
  for (int i = count - 1; i >= 0; --i) {
    bool const isOnFront = assignment.front.get(i), isOnBack = assignment.back.get(i);
    TexData const* const texData = assignments.texData[i];
    if (!(isOnFront || isOnBack) || !texData) continue;
    BaseMaterial* material = texData->material;
    // Only the material is exchanged. The tag keeps its projection, its sides and its place in the
    // stack.
    if (override.applies && mOverride.nodes.accepts(material) &&
        !preserveMaterial(material, mOverride.keepGlassMaterials, mOverride.keepForeignMaterials))
      material = override.material;
    MaterialSlot* const slot = getMaterialSlot(material);
    // A tag without a slot leaves the stacks as they are, so what lies below still shows.
    if (!slot) continue;

    StaticArray<MaterialSlot*, 4> const shown = getSubmaterialsForRays(*slot);
    // A tag on one side only, or one that leaves parts of the plane free, must not remove the
    // layers below.
    bool const coversSurface = isOnFront && isOnBack && coversPlane(*texData);
    for (RayType type : RAY_TYPES) {
      RayLayers& stack = stacks[type];
      // Noted before the tests below, and it stays noted even if a higher tag hides this one
      // later.
      stack.isSeparate |= shown[int(type)] != shown[0];
      // For a ray type that does not see this material the tag does not exist: it neither hides
      // nor adds anything.
      if (!slot->data.visibility[type]) continue;
      group.visibility.visible[int(type)] = 1;
      // Above other tags a covering tag must be opaque to hide them. The first one replaces the
      // bare surface even when it is transparent.
      if (coversSurface && (stack.isFresh || isOpaque(MaterialMapSlot::Evaluator(getSlotOpacity(*slot, type)))))
        stack.layers.clear();
      // Comes after the clearing: a covering tag that shows nothing to this ray type still hides
      // what lies below.
      if (!shown[int(type)]) continue;
      stack.layers.push_back({i, texData, slot, shown[int(type)]});
      stack.isFresh = false;
    }
  }

  // Only the normal material carries the displacement.
  for (RayType type : RAY_TYPES) {
    RayLayers const& stack = stacks[type];
    if (!stack.isSeparate) continue;
    // Only covering tags that show nothing can empty a stack. createStackMaterial could not take
    // it, so the object becomes invisible to these rays instead.
    if (stack.layers.empty())
      group.visibility.visible[int(type)] = 0;
    else
      group.materials[type] = createStackMaterial(*this, stack.layers, type, groupIndex, flags,
                                                  type == RayType::normal ? displacement : OptionalDisplacement());
  }
  return group;
}

}
