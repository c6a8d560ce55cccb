#pragma once

#include "cinema/BaseObject.h"
#include "cinema/RayTypes.h"

// t 0 root .. 1 tip; -1 = no interpolation map; values clamped by callers
class HairMaterialData {
 public:
  BaseTag* GetMaterialTag(Int32 guide);  // type 1017729; its parameter 1000 links the hair material (1017730)
  void GetMaterialData(Int32 guide, Float& v1, Float& v2, Float& v3, Float& v4, Float& v5, Float& v6, Float& v7,
                       Bool& b8, Float& v9, Float& v10, Bool& b11, Float& v12, Float& v13, Float& v14, Bool& b15,
                       Bool& b16, Float& v17, Float& v18, Float& v19, Float& v20);
  Float GetThickness(Int32 guide, Float t, Int32 map);
  Vector GetColor(Int32 guide, Float t, const Vector& p3, const Vector& position, const Vector& p1, const Vector& p2,
                  VolumeData* vd, const RayHitID& hit, Int32 map);
  Vector GetBackColor(Int32 guide, Float t, const Vector& front, const Vector& p3, const Vector& position,
                      const Vector& p1, const Vector& p2, VolumeData* vd, const RayHitID& hit, Int32 map);
  Bool GetSpecularColor(Int32 guide, Float t, const Vector& position, const Vector& p1, const Vector& p2,
                        VolumeData* vd, const RayHitID& hit, Vector& first, Vector& second);
  Float GetTransparency(Int32 guide, Float t, const Vector& p1, const Vector& p2, VolumeData* vd, Int32 map);
};
class HairGuides {
 public:
  Int32 GetCount() const;
  Int32 GetSegmentCount() const;
  const Vector* GetPoints() const;  // world space, guide after guide, segments + 1 each
  Vector GetRootUV(Int32 guide) const;
  Bool GetRootData(Int32 guide, Vector& first, Vector& second, Int32& index, Bool flag1, Bool flag2, Bool flag3) const;
};
// type 1017305; the object factory really makes this class
class HairObject : public BaseObject {
 public:
  Bool Lock(BaseDocument* document, BaseThread* thread, Bool flag, Int32 mode);
  void Unlock();
  // -1 = own values
  HairGuides* GenerateHair(Int32 flags, Int32 count, Int32 segments, HairMaterialData** material, void* map);
};
