#include "lights/NubrixSkyObject.h"

#include "cinema/BaseObject.h"
#include "cinema/NodeTypes.h"

namespace Kestal::Nubrix {

NubrixSkyObject::EnvironmentType NubrixSkyObject::getEnvironmentType() const {
  return getAttachedMaterial() ? EnvironmentType::Material : EnvironmentType::Color;
}

TextureTag* NubrixSkyObject::getAttachedMaterial() const {
  TextureTag* last = nullptr;
  auto* const object = static_cast<BaseObject*>(GetNode());
  for (BaseTag* tag = object ? object->GetFirstTag() : nullptr; tag; tag = tag->GetNext())
    if (tag->IsInstanceOf(NodeType::TextureTag)) last = static_cast<TextureTag*>(tag);
  return last;
}

MaterialRayVisibility NubrixSkyObject::getVisibility() const {
  auto const* const object = static_cast<BaseObject const*>(GetNode());
  return object ? MaterialRayVisibility(*object, CastShadowsHandling::Ignore) : MaterialRayVisibility();
}

}
