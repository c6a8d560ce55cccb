#pragma once

#include "renderer/newir/InteractiveOperation.h"
#include "renderer/newir/MaterialOperation.h"
#include "renderer/newir/SettingsChanges.h"

namespace Kestal::Nubrix {

// All that one check has found. The render thread applies it as a whole, in this order.
struct DocumentEdits {
  Stack<InteractiveOperation> objects;
  Stack<MaterialOperation> materials;
  SettingsEdit settings;
  bool cameraChanged = false;  // the view shows another camera, or it has moved

  bool empty() const { return objects.empty() && materials.empty() && settings.empty() && !cameraChanged; }
};

// Finds what the user has changed since the last look: by the host's counters, without reading what has not changed.
// Main thread, under the check lock of the interactive handler, which owns it.
class DocumentCheck {
 public:
  // The document as it is copied; then every look goes on from the one before.
  void rememberObject(BaseObject& user, C4DNodeUuid const&, NodeSynchronizationFlags);
  void rememberMaterial(BaseMaterial& user);
  void rememberEditorCamera(BaseObject& camera, NodeSynchronizationFlags);
  void clear();
  void noteUndo() { mIsUndone = true; }  // or redo: nodes may be back

  // A failure on the way ends the look: what it has found by then counts, and nothing is taken for removed.
  DocumentEdits findEdits(BaseDocument& user, CameraHandler&);

 private:
  struct ObjectInfo {
    BaseObject const *object = nullptr, *parent = nullptr, *predecessor = nullptr;  // keys: where it stood
    ObjectDirtyInfo dirty;
    bool seen = false;
  };
  // A list of siblings while it is walked.
  struct Siblings {
    C4DNodeUuid const *parent = nullptr, *last = nullptr;  // those above, and the one looked at last
    int moved = -1;  // edit that puts the last one to its place: those that stayed behind it go along
  };

  void checkCamera(DocumentEdits&, CameraHandler&);
  void checkObjects(DocumentEdits&, BaseDocument&);
  void checkCounters(DocumentEdits&);
  void checkTree(DocumentEdits&, BaseObject* first, Siblings&);
  void checkObject(DocumentEdits&, BaseObject&, Siblings&);
  void checkInPlace(DocumentEdits&, BaseObject&);
  void checkMaterials(DocumentEdits&, BaseDocument&);
  void checkUsersOfReturned(DocumentEdits&, BaseDocument&);

  NodeSynchronizationFlags mSynchronization;
  std::unordered_map<C4DNodeUuid, ObjectInfo> mObjects;
  // All objects in their order with their counted changes, as long as the tree is the one of the last look.
  struct CountedObject {
    BaseObject* object;
    uint32_t changes;
  };
  std::vector<CountedObject> mOrder;
  Optional<uint32_t> mTreeChanges;
  bool mIsUndone = false;
  std::unordered_map<BaseMaterial*, MaterialInfo> mMaterials;
  BaseObject const* mEditorCamera = nullptr;  // of the view; it stands in no object list; a key
  ObjectDirtyInfo mEditorCameraDirty;
};

}
