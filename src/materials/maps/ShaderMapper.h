#pragma once

#include "materials/maps/MapProperties.h"
#include "nubrix/utils/VDPool.h"

namespace Kestal::Nubrix {

// Handed to maps that build shader mappers.
struct ShaderMappingHelper {
  MaterialPool* pool = nullptr;
  MapProperties properties;
};

// Brings the calling thread's host shading state to one shade point of the core, and undoes it at the end. One per
// evaluation, on the stack; while it lives no other thread samples through the same state.
class ShaderMapper : public Noncopyable {
 public:
  struct MaterialMappingToAttach {
    int mappingId = 0, textureIndex = 0;
  };
  ShaderMapper(MaterialPool&, IShadeContext const&, VirtualTexData*, MaterialMappingToAttach const* = nullptr);
  ~ShaderMapper();

  Pos resolveTextureMapping(IShadeContext const&);
  void resolveTextureSpaceMapping();
  void resolveObjectSpaceMapping(IShadeContext const&);
  void resolveWorldSpaceMapping();
  void resolveCameraSpaceMapping(IShadeContext const&);
  void resolveScreenSpaceMapping(IShadeContext const&);
  static TexData* resolveTexData(MaterialPool const&, IShadeContext const&, ObjectTexDataResolver const&);

  ChannelData& getChannelData() const;
  VolumeData* getVolumeData() const { return mVolumeData; }
  SharedMaterialTLS::SharedData* getThreadData() const { return mSlot; }

 private:
  ObjectTexDataResolver* mResolver = nullptr;
  Vector mPosition;  // world space, or the ray's direction without a surface
  bool mSharedVolumeData = false, mFrontalEnvironment = false, mHasVirtualTexData = false, mVirtualTexDataFlag = false;
  RayHitID mHitId;
  ManualRayObject const* mRayObject = nullptr;
  TexData const* mTexData = nullptr;
  VolumeData* mVolumeData = nullptr;
  SharedMaterialTLS::SharedData* mSlot = nullptr;
  int mSetFlags = 0;
};

}
