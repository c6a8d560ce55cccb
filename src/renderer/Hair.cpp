#include "renderer/Hair.h"

#include "cinema/BaseObject.h"
#include "cinema/NodeTypes.h"
#include "renderer/MaterialPool.h"
#include "renderer/utils/RayObjectHelpers.h"

namespace Kestal::Nubrix {

bool Hair::isHair(BaseObject const& object) {
  constexpr std::string_view DUMMY = "__hair_dummy_ignore__";
  if (object.IsInstanceOf(NodeType::Hair)) return true;
  // Asked for every object of a render: the length rules out nearly all names without making a text.
  ::String const name = object.GetName();
  return name.GetLength() == Int64(DUMMY.size()) && name == ::String(DUMMY.data());
}

bool Hair::isHair(RayObject const& object) {
  return object.type == RayObjectType::Polygons && object.link && isHair(*object.link);
}

BaseObject* Hair::getHair(BaseObject& object) {
  BaseObject* hair = isHair(object) ? &object : nullptr;
  while (hair && !hair->IsInstanceOf(NodeType::Hair)) hair = hair->GetCacheParent();
  return hair;
}

BaseObject* Hair::getHair(RayObject const& ray) { return isHair(ray) ? getHair(*ray.link) : nullptr; }

// No ray object has strands yet: what has none shows the default material.
EntityHolder<IMaterialHandle> Hair::createHairMaterial(MaterialPool& pool, ManualRayObject const&) {
  return pool.getSpecialMaterial(Detail::MaterialPoolSpecialMaterial::Default, {}, MaterialFlag::Default, {});
}

void Hair::initializeCompositingFlags(RayObject& object) {
  if (!object.link) return;
  object.switch1000 = object.switch1001 = object.switch1002 = object.switch1126 = object.switch1017 = 1;
  object.switch1004 = object.switch1143 = object.switch1145 = 0;
  object.rayVisibility = 1 | 2 | 4 | 16;
}

}
