/*
 * Gives a shading thread the texture data for a material index of an object's geometry. The cache
 * is built once from the ray object and the converter's distinct assignments; the resolver then
 * looks into it, unless the asked index and instance are those of the active mapping.
 */
#include "materials/utils/ObjectTexData.h"

#include "conversion/GeometryMaterialAssignmentsConverter.h"

namespace Kestal::Nubrix {

ObjectTexDataCache::ObjectTexDataCache(VolumeData&, RayObject const& object,
                                       GeometryMaterialAssignmentsConverter const& converter, TexData& fallback) {
  constexpr int MAXIMUM = 256;
  textures.resize(std::min(object.textureCount, MAXIMUM));
  for (int i = 0; i < textures.size(); ++i) textures[i] = VolumeData::GetTexData(&object, i);

  assignments.resize(converter.distinctAssignments.size());
  for (int i = 0; i < assignments.size(); ++i) {
    int const texture = converter.distinctAssignments[i].getMainMaterial();
    bool const exists = texture >= 0 && texture < textures.size();
    // Indices outside the table, such as 256 and above, get the fallback. Its address is kept, so
    // it has to outlive the cache.
    assignments[i] = exists ? Assignment{textures[texture], texture} : Assignment{&fallback, -1};
  }
}

ObjectTexDataResolver::ObjectTexDataResolver(VolumeData const& vd) : channelData{} {
  channelData.time = vd.time;
  channelData.scale = vd.channelScale;
}

void ObjectTexDataResolver::setActiveMapping(int index, void const* instance, TexData* texData) {
  activeIndex = index;
  activeInstance = instance;
  activeTexData = texData;
}

void ObjectTexDataResolver::resetActiveMapping() { setActiveMapping(-1, nullptr, nullptr); }

TexData* ObjectTexDataResolver::resolveTexData(int index, void const* instance, ObjectTexDataCache const& cache) const {
  // The active mapping wins over the cache, even when its texture data is null.
  if (index == activeIndex && instance == activeInstance) return activeTexData;
  return index >= 0 && index < cache.assignments.size() ? cache.assignments[index].texData : nullptr;
}

}
