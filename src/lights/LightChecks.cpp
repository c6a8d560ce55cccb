/*
 * Decides whether an object gives light: by its own type, by the materials on its texture tags, by
 * what its cache contains or by what lies below it. isLightNode and hasLightInCache call each
 * other while they walk through children, caches and the targets of instances. Both pass on one
 * set of visited objects, so a chain of instances that leads back to itself ends. Visibility is
 * tested too, unless a flag turns that off.
 */
#include "lights/LightChecks.h"

#include "cinema/BaseTag.h"
#include "cinema/NodeTypes.h"
#include "materials/utils/MaterialTraits.h"
#include "plugin/MaterialPlugin.h"
#include "plugin/PluginIds.h"
#include "renderer/utils/ObjectVisibility.h"
#include "utils/InstanceWrapper.h"
#include "utils/NodeUtils.h"

namespace Kestal::Nubrix {

bool emitsLight(BaseObject* object) {
  if (!object) return false;
  for (int type : {ObjectType::Light, ObjectType::Sun, Olight, Osky, ObjectType::Sky})
    if (object->IsInstanceOf(type)) return true;
  for (BaseTag* tag = object->GetFirstTag(); tag; tag = tag->GetNext())
    if (tag->IsInstanceOf(NodeType::TextureTag) && emitsLight(static_cast<TextureTag*>(tag)->GetMaterial()))
      return true;
  return false;
}

bool emitsLight(BaseMaterial* material) {
  if (!material) return false;
  if (material->IsInstanceOf(NodeType::StandardMaterial)) return isCinemaLightEmitingMaterial(material);
  BaseNubrixMaterial* own = BaseNubrixMaterial::nubrixMaterialCast(material);
  return own && own->emitsLight();
}

bool hasLightInCache(BaseObject* object, SeenObjects seen, Flags<LightCheckFlags> flags) {
  if (!object) return false;
  // The set is made before the loop so that all leaves of this cache share it.
  if (!seen) seen = makeSharedPtr<std::unordered_set<BaseObject*>>();
  if (!flags.has(LightCheckFlags::ResolveInstances) && object->IsInstanceOf(Oinstance)) return false;
  for (BaseObject* leaf : Detail::C4DCacheIterator(object, CacheIterationFlag::CacheContents))
    if (isLightNode(leaf, seen, flags | LightCheckFlags::ResolveInstances)) return true;
  return false;
}

bool isLightNode(BaseObject* object, SeenObjects seen, Flags<LightCheckFlags> flags) {
  // An object met again answers false: with A an instance of B and B of A, the calls would
  // otherwise not end.
  if (!object || (seen && seen->contains(object))) return false;
  bool const isInstance = object->IsInstanceOf(Oinstance);
  BaseObject* target = isInstance ? getRealNodeInstance(object) : nullptr;
  BaseObject* real = isInstance && flags.has(LightCheckFlags::ResolveInstances) ? target : object;
  if (!seen && real != object) seen = makeSharedPtr<std::unordered_set<BaseObject*>>();
  if (seen) seen->insert(object);

  bool const isLight = emitsLight(real) || emitsLight(object) ||
                       (object->HasBits(NodeBit::Control) && hasLightInCache(object, seen, flags));
  if (isLight) {
    // A missing target counts as switched on, so the object's own mode decides.
    auto isOn = [](BaseObject* o) { return !o || ObjectVisibility::resolveRenderMode(*o) == 0; };
    if (flags.has(LightCheckFlags::IgnoreVisibility) || (isOn(object) && isOn(real))) return true;
  }

  if (!flags.has(LightCheckFlags::Children) && !isInstance) return false;
  BaseObject* parent = isInstance ? target : object;
  if (!parent) return false;
  // Below the first level instances are resolved and children searched, whatever the caller asked
  // for.
  Flags<LightCheckFlags> const below = flags | LightCheckFlags::ResolveInstances | LightCheckFlags::Children;
  if (parent != object && parent->IsInstanceOf(Oinstance)) return isLightNode(parent, seen, below);
  for (BaseObject* child = parent->GetDown(); child; child = child->GetNext())
    if (isLightNode(child, seen, below)) return true;
  return false;
}

}
