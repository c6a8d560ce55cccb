/*
 * Gathers the texture data of a ray object once, then answers lookups by material index while
 * shading. The cache fills its textures before its assignments, because the records are taken from
 * them. The resolver prefers the active mapping to the cache.
 */
#include "nubrix/utils/ObjectTexData.h"

#include "conversion/GeometryMaterialAssignmentsConverter.h"

namespace Kestal::Nubrix {

ObjectTexDataCache::ObjectTexDataCache(VolumeData&, RayObject const& object,
                                       GeometryMaterialAssignmentsConverter const& converter, TexData& fallback) {
  constexpr int MAXIMUM = 256;
  textures.resize(std::min(object.textureCount, MAXIMUM));
  for (int i = 0; i < textures.size(); ++i) textures[i] = VolumeData::GetTexData(&object, i);

  assignments.resize(converter.distinctAssignments.size());
  for (int i = 0; i < assignments.size(); ++i) {
    // With 3 textures, main material 2 gives the record {textures[2], 2}, while 3 or -1 gives the
    // fallback with index -1.
    int const texture = converter.distinctAssignments[i].getMainMaterial();
    bool const exists = texture >= 0 && texture < textures.size();
    assignments[i] = exists ? Assignment{textures[texture], texture} : Assignment{&fallback, -1};
  }
}

ObjectTexDataResolver::ObjectTexDataResolver(VolumeData const& vd) : channelData{} {
  channelData.time = vd.time;
  channelData.scale = vd.channelScale;
}

void ObjectTexDataResolver::setActiveMapping(Vector const& point, int index, void const* instance, TexData* texData) {
  ActiveMapping& mapping = getActiveMapping(point);
  mapping.index = index;
  mapping.instance = instance;
  mapping.texData = texData;
}

void ObjectTexDataResolver::resetActiveMapping() { active = {}; }

TexData* ObjectTexDataResolver::resolveTexData(int index, void const* instance, ObjectTexDataCache const& cache) const {
  // Both must match, since the same index occurs in other instances too.
  if (index == active.index && instance == active.instance) return active.texData;
  return index >= 0 && index < cache.assignments.size() ? cache.assignments[index].texData : nullptr;
}

}
