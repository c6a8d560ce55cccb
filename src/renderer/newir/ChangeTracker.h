#pragma once

#include <unordered_map>
#include <unordered_set>

#include "nubrix/C4DNodeUuid.h"
#include "renderer/newir/NodeDirtyInfo.h"

namespace Kestal::Nubrix {

// Finds out what the core has to hear about after the rendered copy was edited and evaluated: walks it with all caches
// and compares each object with the one that had the same identity before. Where no counter has changed, it looks no
// closer. Render thread; it only reads the copy.
//
// One round: update, then the camera mappings add to the lists, then the frame data follows them, then reset. An object
// is in one of the first five lists at most, but when it became a render instance or ceased to be one.
class ChangeTracker {
 public:
  struct Object {
    BaseObject* object;
    C4DNodeUuid id;
  };

  void initialize(BaseDocument&);                              // forgets all: the next update finds everything new
  void update(std::unordered_set<C4DNodeUuid> const& forced);  // these count as changed
  void reset();                                                // empties the lists
  void addChangedObject(C4DNodeUuid const&);                   // unless it is gone
  bool hasOnlyMoves() const;                                   // all objects are as they were, but for their places

  // What the document shows
  Stack<Object> changedObjects, changedInstances;  // new ones, too; the latter are render instances
  Stack<Object> movedObjects;                      // of both kinds, with nothing else changed
  Stack<C4DNodeUuid> removedObjects, removedInstances;
  // What it does not show may be shown by render instances. `alteredObjects`: all that look different in those that
  // show them or something above them.
  Stack<Object> changedHiddenObjects;
  Stack<BaseObject*> alteredObjects;

 private:
  enum class Kind : uint8_t { Hidden, Shown, Instance, MultiInstance };
  struct ObjectInfo {
    BaseObject *object = nullptr, *parent = nullptr;  // keys
    ObjectDirtyInfo dirty;
    uint32_t round = 0;  // when it was met last
    Kind kind = Kind::Hidden;
    uint8_t renderMode = 0;
    bool hasTextures = false, hasCompositing = false;  // tags that those below take over
  };
  using Record = std::pair<C4DNodeUuid const, ObjectInfo>;
  // Each object that the last update met, in the order of its walk. What lies below one follows it, deeper.
  struct Met {
    BaseObject* object;
    uint32_t changes;
    uint16_t depth;
    uint8_t inheritedRenderMode;
    bool isGeneratedMesh;  // stays as it is until its generator's counters change
    Record* record;        // null: the object is left out
  };
  // What an object takes over from the one above it.
  struct Inherited {
    BaseObject* former = nullptr;  // a key: who had the identity of that one before
    int renderMode = 0, depth = 0;
    bool isNew = false, changed = false, moved = false, texturesChanged = false;
  };
  void updateAll(std::unordered_set<C4DNodeUuid> const& forced);
  void updateWhereCounted();
  void noteRemoval(Record const&);
  void updateObject(BaseObject&, Inherited const&, std::unordered_set<C4DNodeUuid> const& forced, SiblingPositions&);
  Kind getKind(BaseObject&, int renderMode) const;
  Stack<Object>& getChangedObjects(Kind);

  BaseDocument* mDocument = nullptr;
  NodeSynchronizationFlags mSynchronization;
  uint32_t mRound = 0, mTreeChanges = 0;
  std::vector<Met> mMet;
  bool mLeavesOut = false;
  size_t mMetCount = 0;
  std::unordered_map<C4DNodeUuid, ObjectInfo> mRecords;
};

}
