#pragma once

#include <algorithm>

#include "materials/utils/MapProperties.h"
#include "nubrix/utils/ObjectTexData.h"
#include "nubrix/utils/VDPool.h"
#include "tintora/ShadeContext.h"

namespace Kestal::Nubrix {

// Handed to maps that build shader mappers.
struct ShaderMappingHelper {
  MaterialPool* pool = nullptr;
  MapProperties properties;
};

// Number of the core's set of texture coordinates; the host counts from 1, and 0 means the first too.
inline int getUvwSet(TexData const& texData) { return std::max(texData.uvwChannel - 1, 0); }

// Brings the calling thread's host shading state to one shade point of the core, and undoes it at the end. One per
// evaluation, on the stack. Evaluations nest: a host shader may contain maps of the core that sample host shaders.
class ShaderMapper : public Noncopyable {
 public:
  struct MaterialMappingToAttach {
    int mappingId = 0, textureIndex = 0;
  };
  ShaderMapper(MaterialPool&, IShadeContext const&, VirtualTexData*, MaterialMappingToAttach const* = nullptr);
  ~ShaderMapper();

  // Texture coordinates at the point; they stay in the channel data.
  Pos resolveTextureMapping(IShadeContext const&);
  // The point in other spaces, in cells of noise
  Pos resolveTextureSpaceMapping() const;
  Pos resolveObjectSpaceMapping(IShadeContext const&) const;
  Pos resolveWorldSpaceMapping() const;
  Pos resolveCameraSpaceMapping(IShadeContext const&) const;
  Pos resolveScreenSpaceMapping(IShadeContext const&) const;
  static TexData* resolveTexData(MaterialPool const&, IShadeContext const&, ObjectTexDataResolver const&);

  ObjectTexDataResolver& getResolver() const { return *mResolver; }
  ChannelData& getChannelData() const;
  VolumeData* getVolumeData() const { return mVolumeData; }  // null only when memory is exhausted
  SharedMaterialTLS::SharedData& getThreadData() const { return *mSlot; }
  ::Vector const& getPosition() const { return mPosition; }
  // The point's place in the picture, for whoever reads it from the volume data.
  void locateOnScreen(IShadeContext const&) const;
  RayHitID getHitId() const { return mHitId; }
  RayObject* getHitObject() const;
  TexData* getTexData() const { return mTexData; }
  bool hasOwnSpace() const { return mHasVirtualTexData; }  // the texture lies in one of its own

  // For maps that only choose which texture of the object the maps after them shade with.
  static void attachMapping(IShadeContext const&, ObjectTexDataResolver&, MaterialMappingToAttach const&);

 private:
  struct OuterPoint;
  void leaveOuterPoint();
  void prepareHit(IShadeContext const&, bool isDirectional);
  Matrix44 const* findCameraMapping() const;
  Pos storeCoordinates(::Vector const& uvw);
  Pos storeCoordinates(double u, double v);

  SharedMaterialTLS::SharedData* mSlot;
  ObjectTexDataResolver* mResolver = nullptr;
  VolumeData* mVolumeData = nullptr;
  ::Vector mPosition;  // world space; without a surface the ray's direction
  bool mIsEnvironment = false, mHasVirtualTexData = false;
  RayHitID mHitId;
  ManualRayObject const* mRayObject = nullptr;
  TexData* mTexData = nullptr;

  int mSetFlags = 0;  // of the resolver, by this mapper
  AutoPtr<OuterPoint> mOuterPoint;
  RayObject* mOuterHitObject = nullptr;  // of the enclosing evaluation
  RayHitID mOuterHitId;
  TexData* mOuterTexData = nullptr;
};

}
