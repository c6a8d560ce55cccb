#pragma once

#include <unordered_map>
#include <unordered_set>

#include "renderer/RenderFrameData.h"
#include "utils/InstanceWrapper.h"

namespace Kestal::Nubrix {

// Which ray object or light of the frame data belongs to which object of the rendered copy, by the object's identity,
// and what the render instances among them were expanded to. The frame data owns all of them. Render thread, while it
// applies edits.
class RayInstanceManager {
 public:
  void startFrame(RenderFrameData&, BaseDocument& copy);
  void stopFrame();

  // Objects that the document shows
  void updateOrCreateObject(BaseObject&, C4DNodeUuid const&);
  void removeObject(C4DNodeUuid const&);                     // also of one that only instances show
  void moveObject(C4DNodeUuid const&, Matrix const& world);  // a render instance with all that it shows

  // Render instances and multi-instances. They show their linked object with all below it and in its caches, in its own
  // place relative to that object, also what the document hides.
  void updateOrCreateInstance(BaseObject&, C4DNodeUuid const&);
  void removeInstance(C4DNodeUuid const&);
  bool hasInstances() const { return !mInstances.empty(); }
  // Instances that link the object, also by way of other instances; null: none.
  std::unordered_set<C4DNodeUuid> const* findInstancesOf(C4DNodeUuid const&) const;
  BaseObject& getInstance(C4DNodeUuid const& id) const { return *mInstances.at(id).object; }

 private:
  struct ObjectRecord {
    enum class Kind : int { RayObject, HiddenRayObject, RayLight };
    int handle = -1;
    Kind kind = Kind::RayObject;
  };
  struct InstanceData {
    BaseObject* object = nullptr;
    Matrix matrix;  // where it stood when it was expanded or moved last
    std::unordered_set<C4DNodeUuid> linked;
    Stack<RayObjectHandle> objects;
    Stack<RayLightHandle> lights;
  };
  // On the way from an instance object into what it shows.
  struct Step {
    InstanceData& expanded;
    InstanceChain const* path = nullptr;
    C4DInstanceData element;
    Matrix toWorld;  // from the linked object's own place to the element
    int renderMode = 0;
    BaseObject* textureOwner = nullptr;
    Matrix textureMatrix;
    Hash hash = HashBuilder().value;
  };
  void followInstance(BaseObject& instance, C4DNodeUuid const&, Step);
  void showObject(BaseObject&, Step);
  RayObjectHandle getOrCreateSource(BaseObject&);

  RenderFrameData* mFrameData = nullptr;
  BaseDocument* mCopy = nullptr;
  std::unordered_map<C4DNodeUuid, ObjectRecord> mObjects;
  std::unordered_map<C4DNodeUuid, InstanceData> mInstances;
  std::unordered_map<C4DNodeUuid, std::unordered_set<C4DNodeUuid>> mInstancesByObject;
  Stack<BaseObject*> mPath;  // being shown, against circles of links
};

}
