#pragma once

#include "cinema/RayTypes.h"
#include "nubrix/C4DNodeUuid.h"
#include "nubrix/Forward.h"

namespace Kestal::Nubrix {

struct InstanceChain;

// A host ray light with what the core makes of it.
class ManualRayLight : public Noncopyable {
 public:
  enum class Kind : uint8_t { Empty = 0, Geometry = 1, Shader = 2, Sun = 3 };

  ManualRayLight() = default;
  explicit ManualRayLight(RayLight const* borrowed, SiblingPositions* = nullptr);
  ManualRayLight(BaseDocument*, BaseObject*);
  ManualRayLight(ManualRayLight&&) noexcept;
  ManualRayLight& operator=(ManualRayLight&&) noexcept;
  ~ManualRayLight() { freeData(); }
  static ManualRayLight createInstanced(ManualRayLight const& source, Matrix const&, InstanceChain const&);
  void freeData();
  void setNubrixInstance(IInstance*) const;
  void setNubrixShader(ILightShader*) const;
  void setRenderInstance(InstanceChain const&);
  void updateCacheParentsAndType();

  RayLight* getLight() const { return mLight; }
  bool isOwned() const { return mOwned; }
  Kind getKind() const { return mKind; }
  C4DNodeUuid const& getUuid() const { return mUuid; }
  BaseObject* getLightObject() const { return mLightObject; }  // stands for the light in the generator hierarchy
  // By which lists know it: the outermost instance that shows it, in a generator that one.
  BaseObject* getTopObject() const { return mTopObject; }
  BaseTag* getCompositingTag() const;  // of the renderer or the host; null: none
  IInstance* getNubrixInstance() const { return mInstance; }
  ILightShader* getNubrixShader() const { return mShader; }
  bool needsMaterialRefresh() const { return mRefreshMaterial; }
  void setMaterialRefresh(bool on) const { mRefreshMaterial = on; }

 private:
  RayLight* mLight = nullptr;
  bool mOwned = false;
  Kind mKind = Kind::Empty;
  C4DNodeUuid mUuid;
  BaseObject* mLightObject = nullptr;
  BaseObject* mTopObject = nullptr;
  bool mIsInstance = false;
  BaseTag* mInstanceTag = nullptr;         // the compositing tag that counts there
  mutable IInstance* mInstance = nullptr;  // at most one of the two is set
  mutable ILightShader* mShader = nullptr;
  mutable bool mRefreshMaterial = false;
};

}
