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

  // Objects
  RayObjectHandle getOrCreateRayObject(BaseObject&);
  RayLightHandle getOrCreateRayLight(BaseObject&);
  void updateOrCreateObject(BaseObject&);
  bool tryRemoveObject(C4DNodeUuid const&);                  // false: it has neither ray object nor light
  void moveObject(C4DNodeUuid const&, Matrix const& world);  // a render instance with all that it shows

  // Render instances and multi-instances
  void createInstanceObjects(BaseObject& instance);
  void removeInstanceObjects(BaseObject& instance, C4DNodeUuid const&);
  void removeInstanceRayObject(BaseObject const& instance, RayObjectHandle);
  void removeInstanceRayLight(BaseObject const& instance, RayLightHandle);
  std::unordered_set<BaseObject*> const* getObjectInstances(BaseObject*) const;  // that show the object; null: none

 private:
  struct ObjectRecord {
    enum class Kind : int { RayObject, RayLight };
    int handle = -1;
    Kind kind = Kind::RayObject;
  };
  struct InstanceData {
    Matrix matrix;  // of the instance object, when it was expanded or moved last
    BaseObject* reference = nullptr;
    std::unordered_set<RayObjectHandle> objects;
    std::unordered_set<RayLightHandle> lights;
  };
  RayObjectHandle createRayObject(BaseObject&, C4DNodeUuid const&);
  RayLightHandle createRayLight(BaseObject&, C4DNodeUuid const&);

  RenderFrameData* mFrameData = nullptr;
  BaseDocument* mCopy = nullptr;
  std::unordered_map<C4DNodeUuid, ObjectRecord> mObjects;
  std::unordered_map<C4DNodeUuid, InstanceData> mInstances;
  std::unordered_map<BaseObject*, std::unordered_set<BaseObject*>> mInstancesByObject;
};

}
