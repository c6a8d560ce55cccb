#pragma once

#include <unordered_map>

#include "cinema/BaseDocument.h"
#include "cinema/BaseObject.h"
#include "nubrix/C4DNodeUuid.h"
#include "renderer/newir/IrLinkTranslator.h"
#include "renderer/newir/NodeDirtyInfo.h"
#include "utils/NodePtr.h"

namespace Kestal::Nubrix {

// The copy of the user's document that an interactive render renders, and the way from the user's nodes to their
// copies. The main thread makes it; then the render thread edits it. The interactive handler owns it and hands it out
// under the update lock, which is held as long as the copy is edited or evaluated.
//
// User's nodes are keys here: they may be changed or freed at any moment and are never followed.
struct RenderedCopy {
  BaseDocument* document = nullptr;  // whoever starts the render frees it, after the render; null: none runs
  NodeSynchronizationFlags synchronization;
  IrLinkTranslator links;
  std::unordered_map<C4DNodeUuid, BaseLink> objects;  // by the identity of the user's object

  // Undo may bring them back. Until then all links to one lead to a node that is no material.
  struct RemovedMaterial {
    BaseLink user;  // to the user's material; only compared
    NodePtr<BaseList2D> users;
  };
  Stack<RemovedMaterial> removedMaterials;

  // Since the copy was evaluated last
  Stack<BaseObject*> touched;
  bool hierarchyChanged = false;
  Stack<NodePtr<BaseList2D>> removed;  // taken out; ray objects name them until the scene is brought up to date

  BaseObject* findObject(C4DNodeUuid const&) const;  // null: the user's object has no copy
};

// Where the user's object stands, by the identities of its neighbours; empty ones: it has none.
struct ObjectPlace {
  C4DNodeUuid parent, predecessor;
};

// A multi-instance of a single instance becomes a plain render instance in its place and colour. `source` is the object
// that this one is a copy of.
void convertSingleMultiInstance(BaseObject& copy, BaseObject const& source);

}
