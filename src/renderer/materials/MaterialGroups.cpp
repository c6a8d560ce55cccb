/*
 * Builds the core material of a polygon group and shares it between objects with equal keys.
 * createMaterialGroup settles hair, bare surfaces and wholly overridden objects directly; volume
 * grids and the rest go through the cache. On a miss buildGroup stacks the tags once for each ray
 * type, and createStackMaterial turns a stack into one handle. Visibility stays out of the key: a
 * cached group makes a ray switcher for each visibility that needs one. Keys hold raw object
 * addresses, so the cache must be emptied before objects are rebuilt.
 */
#include "renderer/materials/MaterialGroups.h"

#include "exchange/volumegrid/VolumeGridObject.h"
#include "materials/maps/MaterialStackMaps.h"
#include "renderer/Hair.h"
#include "renderer/MaterialPool.h"
#include "renderer/materials/MaterialLayers.h"
#include "renderer/utils/EnhancedRayObject.h"
#include "renderer/utils/RayObjectHelpers.h"

namespace Kestal::Nubrix {

namespace {

using SpecialMaterial = SpecialMaterials::Kind;
using Reach = MaterialOverride::Reach;
constexpr RayType RAY_TYPES[] = {RayType::normal, RayType::reflected, RayType::refracted, RayType::direct};
constexpr int MAXIMAL_SLOTS = 256;

// One texture tag in the stack of materials that a ray type sees; without slots the bare surface below all tags.
struct AssignedLayer {
  int slotIndex = -1;
  TexData const* texData = nullptr;
  MaterialSlot const* slot = nullptr;
  BaseMaterialSlot const* shown = nullptr;  // what the slot shows to the ray type
};
using AssignedLayers = Stack<AssignedLayer, HybridAllocator<AssignedLayer, 4>>;

struct RayLayers {
  // Starts with the bare surface, so that a first tag that does not cover everything has something
  // beneath it.
  AssignedLayers layers{AssignedLayer()};  // the lowest first
  bool isFresh = true;                     // no tag yet
  bool isSeparate = false;                 // differs from what normal rays see
};

EntityHolder<IMaterialHandle> createStackMaterial(MaterialPool& pool, AssignedLayers const& layers, RayType type,
                                                  int groupIndex, Flags<MaterialFlag> flags,
                                                  Optional<DisplacementMaterialData> const& displacement) {
  // The stack must hold at least one layer; buildGroup hides the ray type instead of calling this
  // with an empty one.
  AssignedLayer const& lowest = layers[0];
  auto createLowest = [&](SpecialMaterial bareSurface) {
    return lowest.shown ? pool.createModifiedMaterial(*lowest.shown, flags, displacement)
                        : pool.getSpecialMaterial(bareSurface, {}, flags, displacement);
  };
  if (layers.size() == 1) return createLowest(SpecialMaterial::Default);

  // Propagation and KeepOpacity go to the lowest material alone, as the displacement does; the
  // layers above it get neither.
  Flags<MaterialFlag> const layerFlags = flags & ~(Flags(MaterialFlag::Propagation) | MaterialFlag::KeepOpacity);
  ShaderMappingHelper const helper{&pool, MapProperties{0}};
  auto toAmount = [](EntityHolder<IMap> const& coverage) { return MaterialMapSlot(Rgb(1, 1, 1), coverage); };
  LayeredMtlData description;
  description.baseMaterial = createLowest(SpecialMaterial::ExitOpacity);
  Stack<LayeredMtlData::MtlEntry> entries;
  // A real material at the bottom is the base and also the first entry, with a coverage map for
  // its own slot. A bare surface is the base only.
  if (lowest.shown)
    entries.push_back({description.baseMaterial.get(), toAmount(AuxiliaryCinemaMap::construct<MaterialStackBlendMap>(
                                                           helper, groupIndex, lowest.slotIndex))});
  for (int i = 1; i < layers.size(); ++i) {
    AssignedLayer const& layer = layers[i];
    bool const isTop = i + 1 == layers.size();
    // Taken for this ray type, so the same tag can cover differently in two stacks.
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

size_t MaterialGroups::Key::Hasher::operator()(Key const& key) const {
  // The flags fill the low 32 bits of the second number and the group index the high ones, so they
  // cannot overlap: group 2 with flags 5 gives 0x200000005.
  return HashBuilder()
      .add(uint64_t(key.object))
      .add(uint64_t(key.groupIndex) << 32 | key.flags)
      .add(AssignedPolygonMaterials::Hasher()(key.assignment))
      .add(key.overrideBits)
      .value;
}

EntityHolder<IMaterialHandle> MaterialGroups::Group::getMaterial(MaterialRayVisibility const& asked) {
  // A ray type must be allowed by both the tags' slots and the object. Callers hold the lock of
  // the map here, because a new switcher is added to the shared group below.
  MaterialRayVisibility const visible = visibility & asked;
  bool const isPlain = !materials[RayType::reflected] && !materials[RayType::refracted] && !materials[RayType::direct];
  // Without any restriction and without materials of their own for other rays, the normal material
  // needs no switcher around it.
  if (visible.isFull() && isPlain) return materials[RayType::normal];
  for (auto const& [seenBy, switcher] : switchers)
    if (seenBy == visible) return switcher;

  RaySwitcherMtlData description;
  // Materials left empty by buildGroup are handed on empty.
  for (RayType type : RAY_TYPES) description.material(type) = materials[type];
  restrictVisibility(description, visible);
  switchers.push_back({visible, RawMaterialData::createMaterial<RaySwitcherMtlHandle>(description)});
  return switchers.back().second;
}

// The group is built outside the lock. When another thread has built the same meanwhile, one of the two serves all.
template<class Build>
EntityHolder<IMaterialHandle> MaterialGroups::getMaterial(Key const& key, MaterialRayVisibility const& visibility,
                                                          Build build) {
  // The same key leads to the same map, so a lookup and the later insertion meet under one lock.
  auto& guarded = mGroups[int(Key::Hasher()(key) % mGroups.size())];
  {
    auto const groups = guarded.access();
    if (auto found = groups->find(key); found != groups->end()) return found->second.getMaterial(visibility);
  }
  Group group = build();
  // try_emplace leaves an existing group in place, so switchers already made for it stay in use.
  return guarded.access()->try_emplace(key, std::move(group)).first->second.getMaterial(visibility);
}

// Locks one map at a time. A group still being built could be inserted behind it, so no materials
// may be created meanwhile.
void MaterialGroups::clearMaterialGroupCache() {
  for (auto& groups : mGroups) groups.access()->clear();
}

// --- groups ---

EntityHolder<IMaterialHandle> MaterialGroups::createMaterialGroup(ManualRayObject const& object,
                                                                  Assignments const& assignments, int groupIndex,
                                                                  BaseThread* thread, Flags<MaterialFlag> flags) {
  RayObject const& ray = *object.getRayObject();
  if (Hair::isHair(ray)) return Hair::createHairMaterial(mPool, object);
  MaterialRayVisibility const visibility(ray);
  // The link alone is the key: neither flags nor the override enter into a volume's material.
  if (VolumeGridObject::isVolumeGrid(ray.link))
    return getMaterial({ray.link}, visibility, [&] {
      Group group;
      group.materials[RayType::normal] = VolumeGridObject::createMaterial(mPool, mPool.getDocument(), thread, ray.link);
      return group;
    });

  // The override takes the whole object, or what has no material of its own.
  AssignedPolygonMaterials const& assignment = assignments.distinctAssignments[groupIndex];
  Reach const reach = mOverride.getReach(object);
  bool const isBare = assignment.getMainMaterial() < 0;
  if (reach == Reach::Everything || isBare) {
    BaseMaterial* const replacement = mOverride.replace(nullptr, reach);
    // Happens only for bare surfaces that the override does not replace, since a reach of
    // Everything implies a material.
    if (!replacement) return mPool.getSpecialMaterial(SpecialMaterial::Default, visibility, flags, {});
    Displacement const kept = mOverride.getKept().has(MaterialOverrideFlag::KeepDisplacement)
                                  ? getDisplacement(object, assignments, groupIndex, thread)
                                  : Displacement();
    return mPool.getMaterial(replacement, visibility, flags, kept);
  }

  // Most instances share their group with another one. Objects with the same tags can differ in what the override does.
  uint32_t const overrideBits = uint32_t(mOverride.getKept().getBits()) | (reach == Reach::ByMaterial);
  // The displacement is worked out inside the callback, so a hit in the cache costs nothing for
  // it.
  return getMaterial({ray.textureLink, groupIndex, assignment, uint32_t(flags.getBits()), overrideBits}, visibility,
                     [&] {
                       return buildGroup(ray, assignments, groupIndex, flags, reach,
                                         getDisplacement(object, assignments, groupIndex, thread));
                     });
}

MaterialGroups::Group MaterialGroups::buildGroup(RayObject const& ray, Assignments const& assignments, int groupIndex,
                                                 Flags<MaterialFlag> flags, Reach reach,
                                                 Displacement const& displacement) const {
  AssignedPolygonMaterials const& assignment = assignments.distinctAssignments[groupIndex];
  StaticArray<RayLayers, 4, RayType> stacks;
  // Normal rays need their stack in any case; the other types get a material only where they turn
  // out to differ.
  stacks[RayType::normal].isSeparate = true;
  Group group;
  // Begins with nothing visible; each slot then switches on the ray types that it is visible to.
  group.visibility = {false, false, false, false};

  bool const keepsGlass = mOverride.getKept().has(MaterialOverrideFlag::KeepGlassMaterials);
  bool const keepsForeign = mOverride.getKept().has(MaterialOverrideFlag::KeepForeignMaterials);

  // Tags from the lowest to the one on top; a tag that covers all hides what lies below. One without a material shows
  // nothing.
  bool isBare = true;
  int const count = std::min({ray.textureCount, MAXIMAL_SLOTS, assignments.texData.size()});
  // Tag 0 is on top, so counting down builds the stack from below.
  for (int i = count - 1; i >= 0; --i) {
    bool const isOnFront = assignment.front.get(i), isOnBack = assignment.back.get(i);
    TexData const* const texData = assignments.texData[i];
    if (!(isOnFront || isOnBack) || !texData) continue;
    // The pool's default material counts as no material, so the override treats such a tag like a
    // bare surface.
    BaseMaterial* const worn = texData->material == mPool.getDefaultMaterial() ? nullptr : texData->material;
    BaseMaterial* material = mOverride.replace(worn, reach);
    // Asked only after a replacement: a protected material takes its place back.
    if (material != worn && mOverride.preserveMaterial(worn, keepsGlass, keepsForeign)) material = worn;
    MaterialSlot const* const slot = mSlots.getMaterialSlot(material);
    if (!slot) continue;
    // Set before visibility is looked at: a tag hidden from all rays makes the surface invisible,
    // not bare.
    isBare = false;

    auto const shown = mVariants.getSubmaterialsForRays(*slot);
    bool const coversSurface = isOnFront && isOnBack && coversPlane(*texData);
    for (RayType type : RAY_TYPES) {
      RayLayers& stack = stacks[type];
      // Compared before the visibility check, so a tag that is hidden from this ray type can still
      // split its stack from the normal one.
      stack.isSeparate |= shown[type] != shown[RayType::normal];
      if (!slot->data.visibility[type]) continue;
      group.visibility.visible[int(type)] = 1;
      // The first covering tag removes the bare surface even when it is partly transparent; later
      // ones must be opaque too. With tag 1 covering and tag 0 above it, the stack is 1, 0 while
      // tag 0 has an opacity map, but only 0 when it covers and is opaque.
      if (coversSurface &&
          (stack.isFresh || isOpaque(MaterialMapSlot::Evaluator(mVariants.getSlotOpacity(*slot, type)))))
        stack.layers.clear();
      if (!shown[type]) continue;
      stack.layers.push_back({i, texData, slot, shown[type]});
      stack.isFresh = false;
    }
  }

  // No tag had a slot, so the default visibility replaces the empty one. The normal stack still
  // holds its bare layer and yields the Default special material.
  if (isBare) group.visibility = {};

  // Only the normal material carries the displacement.
  for (RayType type : RAY_TYPES) {
    RayLayers const& stack = stacks[type];
    if (!stack.isSeparate) continue;
    // An opaque covering tag that shows nothing to this ray type has cleared the stack; the type
    // is switched off rather than given a material.
    if (stack.layers.empty())
      group.visibility.visible[int(type)] = 0;
    else
      group.materials[type] = createStackMaterial(mPool, stack.layers, type, groupIndex, flags,
                                                  type == RayType::normal ? displacement : Displacement());
  }
  return group;
}

}
