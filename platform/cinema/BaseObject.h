#pragma once

#include <atomic>
#include <vector>

#include "cinema/BaseList2D.h"
#include "cinema/BaseTime.h"
#include "cinema/SharedArray.h"

// mode 0 document colour, 1 and 2 own colour, 3 layer colour
struct ObjectColorProperties {
  Int32 mode = 0;
  Vector colour;
  Bool xray = false;
};
class DataTag;
class BaseObject : public BaseList2D {
 public:
  CINEMA_NODE(BaseObject)
  static BaseObject* Alloc(Int32 type);
  // matrices
  Matrix GetMl() const;
  void SetMl(Matrix const&);  // local to the parent, or to the generator for a cache root
  Matrix GetMg() const;
  void SetMg(Matrix const&);
  Matrix GetParentMatrix() const;  // global; global matrix of the parent
  // position, scale, rotation (heading, pitch, bank); callers bind the first six as member pointers
  Vector GetAbsPos() const;
  Vector GetAbsScale() const;
  Vector GetAbsRot() const;
  void SetAbsPos(Vector const&);
  void SetAbsScale(Vector const&);
  void SetAbsRot(Vector const&);
  // local = frozen * relative; setting the absolute form adjusts the relative one
  Vector GetRelPos() const;
  Vector GetRelScale() const;
  Vector GetRelRot() const;
  void SetRelPos(Vector const&);
  void SetRelScale(Vector const&);
  void SetRelRot(Vector const&);
  Vector GetFrozenPos() const;
  Vector GetFrozenScale() const;
  Vector GetFrozenRot() const;
  void SetFrozenPos(Vector const&);
  void SetFrozenScale(Vector const&);
  void SetFrozenRot(Vector const&);
  Vector GetBoxCentre() const;
  Vector GetBoxRadius() const;  // own space; generators answer through GetDimension or their cache
  // generator output
  BaseObject* GetCache(HierarchyHelp* = nullptr) const;  // null when not built or not a generator
  BaseObject* GetDeformCache() const;
  BaseObject* GetCacheParent() const;        // generator for any node of a cache tree, null for real objects
  Bool NeedsNewCache(HierarchyHelp*) const;  // time, children or inputs changed since the cache was built
  Bool IsDirty(Int32 mask) const;            // counters moved since the cache was built
  void SetCache(BaseObject*);
  // No cache from now on, until the generator returns another root, which frees this one, or the same one again: node
  // data may keep theirs for life.
  void RestCache();
  void SetDeformCache(BaseObject*);  // evaluation and fixtures
  // tags
  BaseTag* GetFirstTag() const;
  BaseTag* GetTag(Int32 type, Int32 index = 0) const;
  void InsertTag(BaseTag*, BaseTag* pred = nullptr);  // null = first
  BaseTag* MakeTag(Int32 type, BaseTag* pred = nullptr);
  // switches: 0 on, 1 off, 2 default
  Int32 GetRenderMode() const;
  void SetRenderMode(Int32);
  Int32 GetEditorMode() const;
  void SetEditorMode(Int32);
  Bool GetDeformMode() const;
  void SetDeformMode(Bool);  // the enabled switch, parameter 906
  void GetColorProperties(ObjectColorProperties*) const;
  void SetColorProperties(ObjectColorProperties const*);
  // identity
  Int32 GetUniqueIP() const;
  void SetUniqueIP(Int32);
  UInt64 GetGuid() const;  // GUID: from the marker

  BaseObject();
  ~BaseObject() override;
  void CopyClassState(BaseList2D& dest, COPYFLAGS, AliasTrans*) const override;
  Bool WriteClassState(HyperFile&) const override;
  Bool ReadClassState(HyperFile&, Int32 level) override;
  Bool GetClassParameter(DescID const&, GeData&) const override;
  Bool SetClassParameter(DescID const&, GeData const&, Bool& changed) override;
  Int32 GetClassBranches(BranchEntry out[], Int32 max) const override;
  GeListNode* GetOwner() const override;
  // elements behind a geometry tag (5600 points, 5604 polygons, 5672 segments); -1: this class has no such geometry
  virtual Int32 GetGeometry(Int32 tagType, void const*& first) const;
  Bool GetCacheBounds(Vector& low, Vector& high) const;   // of the caches taken together, in own space
  Bool IsGenerator() const;                               // its type makes caches
  Bool IsInput() const { return mInput; }                 // the host hides it behind the cache of a generator above
  void SetInput(Bool);                                    // evaluation only; also sets or clears the control bit
  UInt32 GetDeformState() const { return mDeformState; }  // what the deform cache was made from
  void SetDeformState(UInt32 state) { mDeformState = state; }
  UInt32 CountChangesBelow() const;  // rises with every change of a node below

 private:
  struct BuildState {  // counters at the time the cache was built
    UInt32 matrix = 0, data = 0, cache = 0, children = 0, description = 0, below = 0;
    BaseTime time;
  };
  BuildState CurrentState() const;
  void SetRelative(Matrix const& relative);
  void RelativeChanged();
  void ReplaceCache(BaseObject*& place, BaseObject* cache);

  Matrix mLocal;
  Vector mRelPos, mRelRot, mRelScale{1, 1, 1}, mFrozenPos, mFrozenRot, mFrozenScale{1, 1, 1};
  GeListHead mTags;
  mutable std::atomic<DataTag*> mGeometryTags[3]{};  // made when asked for; they stand in no list
  BaseObject *mCache = nullptr, *mDeformCache = nullptr, *mCacheParent = nullptr;
  BaseObject *mRestingCache = nullptr, *mRestsFor = nullptr;  // of the generator, of the root
  BuildState mBuilt;
  UInt32 mDeformState = 0;
  Int32 mRenderMode = 2, mUniqueIP = 0;
  Bool mInput = false;
};
// 5103; focal length, film width and field of view follow each other
class CameraObject : public BaseObject {
 public:
  Bool SetClassParameter(DescID const&, GeData const&, Bool& changed) override;
};
// 5126
class InstanceObject : public BaseObject {
 public:
  Bool IsMultiInstance() const;
  Int32 GetInstanceCount() const;  // parameter 1002 is 2; number of stored matrices
  Matrix GetInstanceMatrix(Int32) const;
  Vector GetInstanceColor(Int32) const;                                               // matrices are global
  void SetInstances(std::vector<Matrix> const&, std::vector<Vector> const& colours);  // missing colours are white

  void CopyClassState(BaseList2D& dest, COPYFLAGS, AliasTrans*) const override;
  Bool WriteClassState(HyperFile&) const override;
  Bool ReadClassState(HyperFile&, Int32 level) override;

 private:
  SharedArray<Matrix> mMatrices;
  SharedArray<Vector> mColours;
};
