/*
 * Works out the one displacement description of a polygon group from the tags on its front side.
 * The override is asked first; then the pool's mode either picks a single tag or has all of them
 * stacked by the same covering rule as the materials. A stack of several layers goes to
 * combineLayers, which brings their maps to one common range of levels, while a single layer keeps
 * its own. Tags that lie only on the back have no say.
 */
#include "materials/maps/MaterialStackMaps.h"
#include "materials/utils/C4DColorMixedMapSlot.h"
#include "renderer/MaterialPool.h"
#include "renderer/materials/MaterialGroups.h"
#include "renderer/materials/MaterialLayers.h"
#include "renderer/utils/EnhancedRayObject.h"
#include "tintora/ColorMathMap.h"

namespace Kestal::Nubrix {

namespace {

// Displacement of one texture tag; without a tag the flat surface below all of them.
struct DisplacementLayer {
  int slotIndex = -1;
  TexData const* texData = nullptr;
  DisplacementMaterialData const* displacement = nullptr;
  MaterialMapSlot::Evaluator opacity;
};

// The slot's values, scaled so that 0 to 1 of the common range shows the layer's own levels.
MaterialMapSlot moveToRange(DisplacementMaterialData const& layer, float low, float range) {
  EntityHolder<ColorMathMap> const math = makeEntity<ColorMathMap>();
  // The range must not be zero; combineLayers calls this only for layers whose own levels lie
  // apart, and the common range is at least as wide. Levels 0 to 1 within -1 to 3 give scale 0.25
  // and offset 0.25, so a value of 1 becomes 0.5, which is level 1 again. Levels in reverse order
  // give a negative scale and stay reversed.
  float const scale = (layer.maxLevel.get() - layer.minLevel.get()) / range;
  float const offset = (layer.minLevel.get() - low) / range;
  math->data.input = C4DColorMixedMapSlot(layer.map.get()).toColorOrMap(C4DColorMixedMapSlot::ConversionFlag::Simplify);
  math->data.multiplier.rgb = Rgb(scale, scale, scale);
  math->data.additiveConstant = Rgb(offset, offset, offset);
  return MaterialMapSlot(Rgb(1, 1, 1), math);
}

// All layers in one description: their values over the common range of levels, each as far as its tag covers.
DisplacementMaterialData combineLayers(MaterialPool& pool, Stack<DisplacementLayer> const& layers, int groupIndex) {
  DisplacementMaterialData result;
  float low = 0, high = 0;
  bool isFirst = true;
  for (DisplacementLayer const& layer : layers) {
    if (!layer.displacement) continue;
    // The minimum level may be above the maximum one, so both are sorted before they widen the
    // range.
    auto const [least, greatest] =
        std::minmax({layer.displacement->minLevel.get(), layer.displacement->maxLevel.get()});
    // Settings other than the levels and the map come from the lowest layer that has a
    // displacement.
    if (isFirst) result = *layer.displacement;
    low = isFirst ? least : std::min(low, least);
    high = isFirst ? greatest : std::max(high, greatest);
    isFirst = false;
  }

  constexpr float EQUAL = 0.0001f;
  ShaderMappingHelper const helper{&pool, MapProperties{0}};
  Stack<MaterialMapSlot> values, amounts;
  for (int i = 0; i < layers.size(); ++i) {
    auto const& [slotIndex, texData, displacement, opacity] = layers[i];
    // A layer with practically equal levels has no slope to scale, so its map goes in as it is.
    bool const isMoved = displacement && std::abs(displacement->maxLevel.get() - displacement->minLevel.get()) > EQUAL;
    values.push_back(isMoved        ? moveToRange(*displacement, low, high - low)
                     : displacement ? displacement->map.get()
                                    : MaterialMapSlot());
    EntityHolder<IMap> coverage;
    // Only the bare layer lacks a tag, and it can stand at index 0 alone, so the tag is present
    // here.
    if (i > 0)
      coverage = AuxiliaryCinemaMap::construct<MaterialStackBlendMap>(helper, *texData, groupIndex, slotIndex,
                                                                      i + 1 == layers.size(), opacity);
    else if (isMoved)
      coverage = AuxiliaryCinemaMap::construct<MaterialStackBlendMap>(helper, groupIndex, slotIndex);
    // One amount for each value, also where the coverage is empty, since both lists are matched by
    // index.
    amounts.push_back(MaterialMapSlot(Rgb(1, 1, 1), coverage));
  }
  result.minLevel = low;
  result.maxLevel = high;
  result.map = MaterialMapSlot(Rgb(1, 1, 1), makeEntity<LayeredMapC4D>(values, amounts));
  return result;
}

}

// Empty when no material displaces anything: there is nothing to replace.
MaterialGroups::Displacement MaterialGroups::getDisplacement(ManualRayObject const& object,
                                                             Assignments const& assignments, int groupIndex,
                                                             BaseThread* thread) const {
  if (!mSlots.hasDisplacements()) return {};
  return createDisplacementForMaterialGroup(assignments, groupIndex, thread, object.getTopObject());
}

DisplacementMaterialData MaterialGroups::createDisplacementForMaterialGroup(Assignments const& assignments,
                                                                            int groupIndex, BaseThread* thread,
                                                                            BaseObject const* topObject) const {
  AssignedPolygonMaterials const& assignment = assignments.distinctAssignments[groupIndex];
  auto const& front = assignment.front;
  int const count = std::min(assignments.texData.size(), 256);

  // The override brings its own displacement, also where a material is kept, unless the objects keep theirs.
  using Reach = MaterialOverride::Reach;
  bool const isKept = mOverride.getKept().has(MaterialOverrideFlag::KeepDisplacement);
  // With a reach of Nothing, replace hands back each tag's own material in all the branches below.
  Reach const reach = isKept ? Reach::Nothing : mOverride.getReach(topObject);
  // Leaving here when no front tag is set also guarantees that the search for a single tag below
  // finds one.
  if (reach == Reach::Everything || front == decltype(assignment.front)())
    return mPool.getDisplacement(mOverride.replace(nullptr, reach), thread);

  // One tag decides.
  enum GroupDisplacementMode { Combined = 0, Lowest = 1, Uppermost = 2 };
  int const mode = mPool.getGroupDisplacementMode();
  if (mode == Lowest || mode == Uppermost) {
    constexpr int LAST = 255;
    bool const isLowest = mode == Lowest;
    // Tag 0 is on top, so the lowest is searched from 255 down and the uppermost from 0 up. With
    // tags 2 and 5 on the front, Lowest takes 5 and Uppermost takes 2. A tag beyond the count
    // gives an empty description.
    int slot = isLowest ? LAST : 0;
    while (!front.get(slot)) slot += isLowest ? -1 : 1;
    TexData const* const texData = slot < count ? assignments.texData[slot] : nullptr;
    return texData && texData->material ? mPool.getDisplacement(mOverride.replace(texData->material, reach), thread)
                                        : DisplacementMaterialData();
  }

  // All tags count, from the lowest to the one on top.
  Stack<DisplacementLayer> layers{DisplacementLayer()};
  bool isFresh = true;
  for (int i = count - 1; i >= 0; --i) {
    TexData const* const texData = front.get(i) ? assignments.texData[i] : nullptr;
    MaterialSlot const* const slot =
        texData ? mSlots.getMaterialSlot(mOverride.replace(texData->material, reach)) : nullptr;
    // Such a tag adds no layer and hides none: the displacement of the tags below it shows
    // through.
    if (!slot || !slot->data.visibility[RayType::normal] || !slot->displacement.enabled.get()) continue;
    MaterialMapSlot::Evaluator const opacity(mVariants.getSlotOpacity(*slot, RayType::normal));
    // The first covering tag removes the flat surface whatever its opacity; later ones clear the
    // stack only when they are opaque. Since a layer is pushed right after, the stack does not
    // stay empty.
    if (coversPlane(*texData) && (isFresh || isOpaque(opacity))) layers.clear();
    layers.push_back({i, texData, &slot->displacement, opacity});
    isFresh = false;
  }
  if (layers.empty()) return {};
  if (layers.size() > 1) return combineLayers(mPool, layers, groupIndex);

  DisplacementLayer const& only = layers[0];
  // Without a displacement this is the flat surface, left because no tag added a layer.
  if (!only.displacement || isVoid(*only.displacement)) return {};
  DisplacementMaterialData result = *only.displacement;
  // The map is tied to its slot index only when the tag is not the group's main material;
  // otherwise it is passed on unchanged.
  if (only.slotIndex != assignment.getMainMaterial())
    result.map = MaterialMapSlot(
        Rgb(1, 1, 1), makeEntity<DisplacmentMappingAttachmentMap>(MaterialMapSlot::Evaluator(result.map.get()), mPool,
                                                                  groupIndex, only.slotIndex));
  return result;
}

}
