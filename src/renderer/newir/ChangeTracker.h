#pragma once

#include <unordered_map>
#include <unordered_set>

#include "nubrix/C4DNodeUuid.h"
#include "renderer/newir/NodeDirtyInfo.h"

namespace Kestal::Nubrix {

// Finds out what the core has to hear about after the rendered copy was edited and evaluated: walks it with all caches
// and compares each object with the one that had the same identity before. Render thread; it only reads the copy.
//
// One round: update, then the camera mappings add to the lists, then the frame data follows them, then reset.
class ChangeTracker {
 public:
  struct ObjectPair {
    BaseObject* previous;  // that had the identity before, maybe freed: a key; null: none had it
    BaseObject* object;
  };
  struct MovedObject {
    BaseObject* object;
    C4DNodeUuid id;
  };
  struct RemovedObject {
    BaseObject* previous;  // a key
    BaseObject* object;    // that has the identity now; the same key when there is none
    C4DNodeUuid id;
  };

  void initialize(BaseDocument&);                              // forgets all: the next update finds everything new
  void update(std::unordered_set<C4DNodeUuid> const& forced);  // these count as changed
  void reset();                                                // empties the lists
  void addChangedObject(BaseObject&);                          // unless it left the document
  bool isValidRenderInstance(BaseObject&) const;

  Stack<ObjectPair> newObjects, changedObjects;
  Stack<BaseObject*> newInstances;  // render instances are never changed or moved: they go and come anew
  Stack<MovedObject> movedObjects;
  Stack<RemovedObject> removedObjects, removedInstances;
  Stack<BaseObject*> hierarchyChangedObjects;
  std::unordered_map<BaseObject*, BaseObject*> replacedObjects;  // from keys

 private:
  struct ObjectInfo {
    BaseObject *object = nullptr, *parent = nullptr;  // keys
    ObjectDirtyInfo dirty;
    bool seen = false, isRenderInstance = false, visible = false, hasTextureTag = false;
  };
  // What an object takes over from those above it.
  struct Inherited {
    int renderMode = 0;
    bool changed = false, moved = false, texturesChanged = false;
  };
  void updateObject(BaseObject&, Inherited const&, std::unordered_set<C4DNodeUuid> const& forced, SiblingPositions&);

  BaseDocument* mDocument = nullptr;
  NodeSynchronizationFlags mSynchronization;
  std::unordered_map<C4DNodeUuid, ObjectInfo> mRecords;
};

}
