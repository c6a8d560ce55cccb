#include "tags/CompositingTag.h"

#include "cinema/BaseObject.h"
#include "cinema/NodeTypes.h"

using Kestal::Nubrix::CastShadowsHandling;
using Kestal::Nubrix::MaterialRayVisibility;

namespace {
namespace HostParameter {
constexpr Int32 CastsShadows = 1000, SeenByCamera = 1002, SeenByRays = 1003, SeenByOthers = 1017,
                SeenByReflection = 1128, SeenByRefraction = 1129;
}
// Object buffers: switch, buffer id.
constexpr Int32 BUFFERS[][2] = {{1010, 1110}, {1011, 1111}, {1012, 1112}, {1013, 1113}, {1014, 1114}, {1015, 1115},
                                {1136, 1120}, {1137, 1121}, {1138, 1122}, {1139, 1123}, {1140, 1124}, {1141, 1125}};
}

BaseTag* CompositingTag::GetCompositing(BaseObject* object) {
  while (object) {
    if (BaseTag* tag = object->GetTag(NodeType::CompositingTag)) return tag;
    BaseObject* parent = object->GetUp();
    object = parent ? parent : object->GetCacheParent();
  }
  return nullptr;
}

MaterialRayVisibility CompositingTag::getVisibility(BaseTag const* tag, CastShadowsHandling shadows) {
  if (!tag) return {};
  BaseContainer const c = tag->GetData();
  bool const byRays = c.GetBool(HostParameter::SeenByRays, true);
  bool const others = c.GetBool(HostParameter::SeenByOthers, true) &&
                      (shadows == CastShadowsHandling::Ignore || c.GetBool(HostParameter::CastsShadows, true));
  return {others, byRays && c.GetBool(HostParameter::SeenByReflection, true),
          byRays && c.GetBool(HostParameter::SeenByRefraction, true),
          bool(c.GetBool(HostParameter::SeenByCamera, true))};
}

CompositingTag::BufferIds CompositingTag::GetObjectBufferIDs(BaseTag const* tag) {
  BufferIds result;
  if (!tag) return result;
  BaseContainer const c = tag->GetData();
  for (auto const& [enabled, id] : BUFFERS)
    if (c.GetBool(enabled)) result.ids.insert(uint32_t(c.GetInt32(id)));
  return result;
}
