#pragma once

#include "cinema/ShaderSampling.h"
#include "cinema/VolumeData.h"
#include "foundation/Array.h"
#include "nubrix/Forward.h"

namespace Kestal::Nubrix {

// Texture data of one render object, by texture and by material of its geometry. Lights have none.
class ObjectTexDataCache {
 public:
  struct Assignment {
    TexData* texData = nullptr;
    int textureIndex = -1;
  };
  ObjectTexDataCache(VolumeData&, RayObject const&, GeometryMaterialAssignmentsConverter const&, TexData& fallback);
  explicit ObjectTexDataCache(RayLight&) {}

  Array<TexData*> textures;  // of the host ray object, at most 256
  Array<Assignment> assignments;
};

// The texture mapping that the calling thread shades with, and the host channel data that samples are taken through.
class ObjectTexDataResolver {
 public:
  enum Flag : int { ChannelDataReady = 1, MappingResolved = 2, IorQuery = 4, UvwFromCore = 8 };

  explicit ObjectTexDataResolver(VolumeData const&);
  void setActiveMapping(int index, void const* instance, TexData*);
  void resetActiveMapping();
  TexData* resolveTexData(int index, void const* instance, ObjectTexDataCache const&) const;

  ChannelData channelData;
  void const* activeInstance = nullptr;
  int activeIndex = -1;
  TexData* activeTexData = nullptr;
  int flags = 0;
  Vector position;         // of the point that ChannelDataReady stands for
  bool isCovered = false;  // a texture tag of the stack covers the point
};

}
