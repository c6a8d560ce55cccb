#pragma once

#include <memory>
#include <mutex>

#include "cinema/BaseObject.h"
#include "cinema/CustomData.h"
#include "cinema/RayTypes.h"

class BaseMaterial;
class BaseTag;
class HairObject;

// What the hair material said when the hairs were generated; without one the values of a new material. The same for all
// guides. t 0 root .. 1 tip; -1 = no interpolation map; values clamped by callers
class HairMaterialData {
 public:
  BaseTag* GetMaterialTag(Int32 guide);  // type 1017729; its parameter 1000 links the hair material (1017730)
  void GetMaterialData(Int32 guide, Float& v1, Float& v2, Float& v3, Float& v4, Float& v5, Float& v6, Float& v7,
                       Bool& b8, Float& v9, Float& v10, Bool& b11, Float& v12, Float& v13, Float& v14, Bool& b15,
                       Bool& b16, Float& v17, Float& v18, Float& v19, Float& v20);
  Float GetThickness(Int32 guide, Float t, Int32 map);
  Vector GetColor(Int32 guide, Float t, Vector const& p3, Vector const& position, Vector const& p1, Vector const& p2,
                  VolumeData* vd, RayHitID const& hit, Int32 map);
  Vector GetBackColor(Int32 guide, Float t, Vector const& front, Vector const& p3, Vector const& position,
                      Vector const& p1, Vector const& p2, VolumeData* vd, RayHitID const& hit, Int32 map);
  Bool GetSpecularColor(Int32 guide, Float t, Vector const& position, Vector const& p1, Vector const& p2,
                        VolumeData* vd, RayHitID const& hit, Vector& first, Vector& second);
  Float GetTransparency(Int32 guide, Float t, Vector const& p1, Vector const& p2, VolumeData* vd, Int32 map);

 private:
  friend class HairObject;
  void Read(BaseObject& hair);

  BaseLink mTag;
  Gradient mColour, mBackColour, mTransparency;
  Float mBrightness = 1, mBackBrightness = 1, mOpacityLoss = 1;
  Bool mHasBackLight = false, mIsTransparent = false;
  Vector mSpecular;
  Float mFirstStrength = 0, mFirstSharpness = 0, mSecondStrength = 0, mSecondSharpness = 0;
  Float mRootThickness = 1, mTipThickness = 0;
  struct Textures;
  std::shared_ptr<Textures> mTextures;  // over the colour; null: none
};
class HairGuides {
 public:
  Int32 GetCount() const { return mCount; }
  Int32 GetSegmentCount() const { return mSegments; }
  Vector const* GetPoints() const { return mPoints.Read(); }  // world space, guide after guide, segments + 1 each
  Vector GetRootUV(Int32 guide) const;
  // position and normal in world space, polygon (-1: grows on none); false: no such guide
  Bool GetRootData(Int32 guide, Vector& first, Vector& second, Int32& index, Bool flag1, Bool flag2, Bool flag3) const;

 private:
  friend class HairObject;
  struct Root {
    Vector position, normal, uv;  // the normal is as long as one unit of the surface
    Int32 polygon;
  };
  Bool Grow(HairObject& hair, Int32 count, Int32 segments, BaseThread const*);  // false: out of memory, or a break
  Bool PlantGrid(Matrix const& place, Int32 count);
  Bool PlantOn(BaseObject& surface, Int32 count);
  Root const* FindRoot(Int32 guide) const;  // null: no such guide

  SharedArray<Root> mRoots;  // one for each guide
  SharedArray<Vector> mPoints;
  Int32 mCount = 0, mSegments = 0;
};
// type 1017305; the object factory really makes this class
class HairObject : public BaseObject {
 public:
  // Waits while another thread has it. A break of the given thread ends what is generated until Unlock.
  Bool Lock(BaseDocument* document, BaseThread* thread, Bool flag, Int32 mode);
  void Unlock();
  // -1 = own values; null: out of memory, or a break. Guides and material data stay as they are until the next call.
  HairGuides* GenerateHair(Int32 flags, Int32 count, Int32 segments, HairMaterialData** material, void* map);
  BaseObject* GetSurface();  // that the hairs grow on; null: they grow around the hair object

 private:
  std::mutex mLock;
  BaseThread* mThread = nullptr;
  HairGuides mGuides;
  HairMaterialData mMaterialData;
};
