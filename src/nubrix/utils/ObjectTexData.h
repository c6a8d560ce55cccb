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
  // What the coverage of a texture tag leaves for the maps that are asked after it at the same point.
  struct ActiveMapping {
    int index = -1;
    void const* instance = nullptr;
    TexData* texData = nullptr;
    bool isCovered = false;  // a texture tag of the stack covers the point
  };

  explicit ObjectTexDataResolver(VolumeData const&);
  // A ray from inside a host shader may have met the point: what is left there must not disturb the shader's own point.
  ActiveMapping& getActiveMapping(Vector const& point) {
    return (flags & ChannelDataReady) && !(position == point) ? next : active;
  }
  void setActiveMapping(Vector const& point, int index, void const* instance, TexData*);
  void resetActiveMapping();
  TexData* resolveTexData(int index, void const* instance, ObjectTexDataCache const&) const;

  ChannelData channelData;
  ActiveMapping active, next;  // of the point that is shaded, and of the point that will be shaded inside it
  int flags = 0;
  Vector position;  // of the point that ChannelDataReady stands for
};

}
