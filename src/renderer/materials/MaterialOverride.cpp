/*
 * Decides which materials the override replaces and finds the objects whose look changes with it.
 * A question runs in two steps: getReach judges the object, then replace judges each material with
 * that reach. During interactive rendering, set remembers the state that the objects were last
 * told, and notifyChanges compares it with the present one and forgets it.
 */
#include "renderer/materials/MaterialOverride.h"

#include "cinema/BaseObject.h"
#include "cinema/NodeTypes.h"
#include "cinema/VolumeData.h"
#include "materials/utils/MaterialTraits.h"
#include "plugin/MaterialPlugin.h"
#include "plugin/PluginIds.h"
#include "renderer/MaterialPool.h"
#include "renderer/RenderFrameData.h"
#include "renderer/utils/RayObjectHelpers.h"

namespace Kestal::Nubrix {

namespace {

uint64_t hashNodes(ExcludedNodes const& excluded) {
  HashBuilder hash;
  // An empty list hashes like a missing one, whose hash stays 0, so swapping the two is no change.
  if (excluded.nodes.empty()) hash.value = 0;
  for (OpaqueHandle const& node : excluded.nodes) {
    // Generators rebuild their caches: the same list names other objects then.
    if (node.isType<BaseObject>() && static_cast<BaseObject const*>(node.pointer)->GetCacheParent()) continue;
    hash.add(uint64_t(node.pointer));
  }
  return hash.value ^ uint64_t(excluded.inclusive);
}

}

// --- the rule ---

MaterialOverride::Reach MaterialOverride::State::getReach(BaseObject const* topObject) const {
  if (!material) return Reach::Nothing;
  // An object that is not listed can still be affected through its materials, which replace checks
  // one by one.
  if (!nodes.contains(topObject)) return Reach::ByMaterial;
  return nodes.inclusive ? Reach::Everything : Reach::Nothing;
}

MaterialOverride::Reach MaterialOverride::State::getReach(ManualRayObject const& object) const {
  // The sky keeps its own material, whatever the list says.
  if (!material || object.getRayObject()->type == RayObjectType::Sky) return Reach::Nothing;
  return getReach(object.getTopObject());
}

BaseMaterial* MaterialOverride::State::replace(BaseMaterial* own, Reach reach) const {
  bool const isReplaced = reach == Reach::Everything || (reach == Reach::ByMaterial && nodes.accepts(own));
  return isReplaced ? material : own;
}

bool MaterialOverride::preserveMaterial(BaseMaterial* material, bool keepGlass, bool keepForeign) const {
  if (!material) return false;
  if (mState.kept.has(MaterialOverrideFlag::KeepLightMaterials) && material->IsInstanceOf(MaterialType::Light))
    return true;
  BaseNubrixMaterial const* const own = BaseNubrixMaterial::nubrixMaterialCast(material);
  // Holds only for materials that are neither Nubrix ones nor convertible; others still go on to
  // the glass test.
  if (keepForeign && !own && !mPool.isConvertible(*material)) return true;
  if (!keepGlass) return false;
  return own ? own->isGlassMaterial()
             : material->IsInstanceOf(NodeType::StandardMaterial) && isCinemaGlassMaterial(material);
}

// --- changes ---

void MaterialOverride::set(BaseMaterial* material, Flags<MaterialOverrideFlag> kept, ExcludedNodes const* nodes,
                           bool isInteractive) {
  // Kept from the first change on, so several changes before the next notification are compared
  // with what the objects really show.
  if (isInteractive && !mToldState) mToldState = mState;
  mState = {material, kept};
  if (material && nodes) mState.nodes = *nodes;
  if (!isInteractive) return;

  if (material && nodes) mState.nodesHash = hashNodes(*nodes);
  auto getIdentity = [](State const& state) { return std::tuple(state.material, state.kept, state.nodesHash); };
  // Going from A to B and back to A leaves nothing to tell.
  if (getIdentity(*mToldState) == getIdentity(mState)) mToldState.reset();
}

void MaterialOverride::clear() {
  mState = {};
  mToldState.reset();
}

void MaterialOverride::notifyChanges(RenderFrameData& frameData, bool isEdited) {
  if (!mToldState && !isEdited) return;
  // When only the material was edited, both states are equal and the edit flag alone marks objects
  // as changed.
  State const before = mToldState ? *mToldState : mState;
  mToldState.reset();
  bool const looksDifferent = isEdited || before.kept != mState.kept;

  for (auto const& [handle, object] : frameData.getObjects()) {
    RayObject const* ray = object.getRayObject();
    if (!ray) continue;
    Reach const reach = mState.getReach(object), formerReach = before.getReach(object);
    auto isChanged = [&](BaseMaterial* own) {
      BaseMaterial* const shown = mState.replace(own, reach);
      BaseMaterial* const formerlyShown = before.replace(own, formerReach);
      // The same override material can look different after an edit or with other kept flags, so
      // objects that show it count as changed too.
      return shown != formerlyShown || (looksDifferent && shown != own);
    };
    // Null stands for the bare surface, which the override can cover even on an object without
    // tags.
    bool isObjectChanged = isChanged(nullptr);
    for (int i = 0; i < ray->textureCount && !isObjectChanged; ++i)
      if (TexData const* texData = VolumeData::GetTexData(ray, i)) isObjectChanged = isChanged(texData->material);
    if (isObjectChanged) frameData.objectMaterialsChanged(object);
  }
}

}
