#pragma once

#include <atomic>
#include <deque>
#include <optional>
#include <stdexcept>
#include <unordered_map>
#include <unordered_set>

#include "cinema/Render.h"
#include "foundation/Array.h"
#include "kestal/Locks.h"
#include "renderer/utils/EnhancedRayLight.h"
#include "renderer/utils/EnhancedRayObject.h"
#include "renderer/utils/VolumeDataInterfaceHook.h"

namespace Kestal::Nubrix {

namespace Detail {
// Index into the store; freed ones are handed out again. Objects and lights have spaces of their own.
template<class T> struct FrameDataHandle {
  int index = -1;
  explicit operator bool() const { return index >= 0; }
  bool operator==(FrameDataHandle const&) const = default;
};
}
using RayObjectHandle = Detail::FrameDataHandle<ManualRayObject>;
using RayLightHandle = Detail::FrameDataHandle<ManualRayLight>;

}
template<class T> struct std::hash<Kestal::Nubrix::Detail::FrameDataHandle<T>> {
  size_t operator()(Kestal::Nubrix::Detail::FrameDataHandle<T> handle) const { return size_t(handle.index); }
};
namespace Kestal::Nubrix {

// Objects or lights by handle. They keep their address until they are removed.
template<class T> class IndexedStorage {
 public:
  using Handle = Detail::FrameDataHandle<T>;
  // For range loops, [handle, item]. Lights whose host light has no link are left out.
  class Iterator {
   public:
    Iterator(IndexedStorage& storage, int index) : mStorage(&storage), mIndex(index) { skipMissing(); }
    std::pair<Handle, T&> operator*() const { return {{mIndex}, *mStorage->mItems[mIndex]}; }
    Iterator& operator++() {
      ++mIndex;
      skipMissing();
      return *this;
    }
    bool operator==(Iterator const&) const = default;

   private:
    void skipMissing() {
      while (mIndex < mStorage->getHandleLimit() && !isShown(mStorage->mItems[mIndex])) ++mIndex;
    }
    static bool isShown(std::optional<T> const& item) {
      if constexpr (std::is_same_v<T, ManualRayLight>) return item && item->getLight() && item->getLight()->link;
      return item.has_value();
    }
    IndexedStorage* mStorage;
    int mIndex;
  };

  Handle getNextHandle() const { return {mFree.empty() ? getHandleLimit() : mFree.back()}; }
  Handle add(T&& item) {
    Handle const handle = getNextHandle();
    if (mFree.empty()) {
      mItems.emplace_back(std::move(item));
    } else {
      mItems[handle.index] = std::move(item);
      mFree.pop_back();
    }
    return handle;
  }
  T& get(Handle handle) {  // throws for a missing handle
    if (T* item = find(handle)) return *item;
    throw std::out_of_range("no such object in this frame");
  }
  T* find(Handle handle) {
    return unsigned(handle.index) < mItems.size() && mItems[handle.index] ? &*mItems[handle.index] : nullptr;
  }
  void remove(Handle handle) {
    if (!find(handle)) return;
    mItems[handle.index].reset();
    mFree.push_back(handle.index);
  }
  void clear() { mItems.clear(), mFree.clear(); }
  int size() const { return getHandleLimit() - mFree.size(); }
  int getHandleLimit() const { return int(mItems.size()); }  // every handle in use is below it
  Iterator begin() { return {*this, 0}; }
  Iterator end() { return {*this, getHandleLimit()}; }

 private:
  std::deque<std::optional<T>> mItems;
  Stack<int> mFree;
};

// What one frame renders: the wrapped host objects and lights, and, while interactive, what changed about them. Filled
// on the video-post thread before the core renders; the core's workers read it.
class RenderFrameData : public Noncopyable {
 public:
  // What the host had set in one of its ray objects before the store wrote into it.
  struct StoredRayObjectData {
    bool stored = false;
    RayObject original{};
  };
  struct RemovedLightShader {
    C4DNodeUuid uuid;
    RayLightHandle handle;
    ILightShader* shader = nullptr;
  };
  // What the next update of an interactive render brings into the core, and how much of it is built for that. One
  // object can stand in several sets.
  struct Changes {
    std::unordered_set<RayObjectHandle> addedRayObjects;  // there with geometry of their own: it is built, shown or not
    std::unordered_set<RayObjectHandle> newRayObjects;    // shown now, by what is there: an instance is built
    std::unordered_set<C4DNodeUuid> replacedRayObjects;   // look different: geometry and instances are built anew
    std::unordered_set<C4DNodeUuid> rebuiltRayObjects;    // gone, or with other materials: the instances alone
    std::unordered_set<C4DNodeUuid> deletedMaterialRayObjects;  // lost a material: to be read from the document again
    std::unordered_set<C4DNodeUuid> updatedLightInstances, removedLightInstances;  // of lights with a shape
    std::unordered_set<RayLightHandle> changedRayLights;
    Stack<RayObjectHandle> movedRayObjects;
    Stack<RayLightHandle> movedRayLights;
    Stack<RemovedLightShader> removedLightShaders;
    bool areOnlyMoves = false;  // no object of the document has changed otherwise, rendered or not
  };

  RenderFrameData();
  ~RenderFrameData();
  void init(BaseVideoPost*, VideoPostStruct*, BaseMaterial* overrideMaterial);
  void clear();
  void clearRayObjectsAndLights();
  void flushChanges() { changes = {}; }
  void nextEpoch() { ++epoch; }
  void endVideoPostThread();               // asks it to break; any thread
  bool isOfDocument(BaseDocument const&);  // the one that is rendered, not the user's behind it; any thread

  RayObjectHandle addRayObject(ManualRayObject&&, bool isShown = true);  // false: only its instances are
  void setRayObject(RayObjectHandle, ManualRayObject&&);
  void removeRayObject(RayObjectHandle, bool updateInstanceSource);
  ManualRayObject& getRayObject(RayObjectHandle handle) const { return mObjects.get(handle); }
  RayObject* tryGetRawRayObject(RayObjectHandle) const;
  bool hasRayObject(RayObjectHandle handle) const { return mObjects.find(handle); }
  void setRayObjectTransform(RayObjectHandle, Matrix const&);
  // What the host reads of moved meshes follows only when it is asked to: for one, or for all.
  void moveGeometry(RayObjectHandle);
  void moveGeometry();
  void setRayObjectLink(RayObjectHandle, BaseObject*);
  void setRayObjectHash(RayObjectHandle, Hash);
  void updateRayObjectInstanceFlag(RayObjectHandle);
  static bool canHaveRayObject(BaseObject*);

  RayLightHandle addRayLight(ManualRayLight&&);
  void setRayLight(RayLightHandle, ManualRayLight&&);
  void removeRayLight(RayLightHandle);
  ManualRayLight& getRayLight(RayLightHandle handle) const { return mLights.get(handle); }
  bool hasRayLight(RayLightHandle handle) const { return mLights.find(handle); }
  RayLight* setRayLightTransform(RayLightHandle, Matrix const&);
  void setRayLightLink(RayLightHandle, BaseObject*);
  static bool canHaveRayLight(BaseObject*);

  void addMaterialAssociations(RayObjectHandle, ManualRayObject&);
  void removeMaterialAssociations(RayObjectHandle, ManualRayObject&);
  void materialChanged(BaseMaterial*);
  void materialDeleted(BaseMaterial*);
  void objectMaterialsChanged(ManualRayObject const&);

  Stack<BaseMaterial*> getUsedMaterials() const;  // by the objects' textures; only while interactive
  std::unordered_set<RayObjectHandle> const& getHairs() const { return mHairs; }

  IndexedStorage<ManualRayObject>& getObjects() const { return mObjects; }
  IndexedStorage<ManualRayLight>& getLights() const { return mLights; }

  BaseVideoPost* videoPost = nullptr;
  BaseContainer* settings = nullptr;
  VideoPostStruct* videoPostStruct = nullptr;
  std::atomic<int> epoch{0};  // not 0: the host's own list of ray objects may no longer match
  bool interactive = false;
  Changes changes;
  VolumeDataInterfaceHook::Registration registration = nullptr;
  std::atomic<bool> rendering{false};  // the core renders: the hook answers from here
  BaseMaterial* overrideMaterial = nullptr;
  std::atomic<bool> building{false};  // cleared from outside to stop a geometry build

 private:
  void connectRayObject(RayObjectHandle, ManualRayObject&);
  void retireLight(ManualRayLight&);
  template<class Action> void forEachMaterial(ManualRayObject const&, Action) const;
  // Host code that looks ray objects up by index sees the current geometry in the host's own records.
  void hookDataToInternalRayObject(RayObjectHandle, RayObject const&);
  void unhookDataInInternalRayObject(VolumeData&);

  mutable IndexedStorage<ManualRayObject> mObjects;
  mutable IndexedStorage<ManualRayLight> mLights;
  Stack<ManualRayLight> mRetiredLights;  // core light shaders may point to their host lights until the frame ends
  std::unordered_map<BaseMaterial*, std::unordered_set<RayObjectHandle>> mMaterialAssociations;
  std::unordered_set<RayObjectHandle> mHairs;
  std::unordered_set<RayObjectHandle> mLeftBehind;  // moved without their geometry
  SimpleLock mLock;                                 // init and clear against what any thread may call
  Array<StoredRayObjectData> mStoredHostData;
};

}
