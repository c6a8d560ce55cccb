#pragma once

#include <vector>

#include "cinema/BaseList2D.h"

// mode 0 document colour, 1 and 2 own colour, 3 layer colour
struct ObjectColorProperties {
  Int32 mode = 0;
  Vector colour;
  Bool xray = false;
};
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
};
class CameraObject : public BaseObject {};  // 5103
// 5126
class InstanceObject : public BaseObject {
 public:
  Bool IsMultiInstance() const;
  Int32 GetInstanceCount() const;  // parameter 1002 is 2; number of stored matrices
  Matrix GetInstanceMatrix(Int32) const;
  Vector GetInstanceColor(Int32) const;                                               // matrices are global
  void SetInstances(std::vector<Matrix> const&, std::vector<Vector> const& colours);  // missing colours are white
};
