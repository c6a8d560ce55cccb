#pragma once

#include <unordered_map>

#include "cinema/BaseDocument.h"
#include "cinema/BaseObject.h"
#include "nubrix/C4DNodeUuid.h"
#include "renderer/newir/IrLinkTranslator.h"
#include "utils/NodePtr.h"

namespace Kestal::Nubrix {

// The copy of the user's document that an interactive render renders, and the way from the user's nodes to their
// copies. The main thread makes it; then the render thread edits it. The interactive handler owns it and hands it out
// under the update lock, which is held as long as the copy is edited or evaluated.
//
// User's nodes are keys here: they may be changed or freed at any moment and are never followed.
struct RenderedCopy {
  BaseDocument* document = nullptr;  // whoever starts the render frees it, after the render; null: none runs
  IrLinkTranslator links;
  std::unordered_map<C4DNodeUuid, BaseLink> objects;  // by the identity of the user's object
  Stack<NodePtr<BaseList2D>> removed;  // taken out; ray objects name them until the scene is brought up to date

  BaseObject* findObject(C4DNodeUuid const&) const;  // null: the user's object has no copy

  // Undo may bring the object back. Until then all links to it lead to a stand-in, which is no object of the document.
  void removeObject(C4DNodeUuid const&);

  // The same for an object of either copy: this one, or the one that motion blur evaluates.
  using StandIns = std::unordered_map<C4DNodeUuid, NodePtr<BaseList2D>>;
  void takeOut(BaseObject&, NodePtr<BaseList2D>& standIn);
  StandIns standIns, movingStandIns;
};

// Where the user's object stands, by the identities of its neighbours; empty ones: it has none.
struct ObjectPlace {
  C4DNodeUuid parent, predecessor;
  int followers = 0;  // siblings right behind it that go along when it changes its place
};

// After each evaluation of a copy: some generators number what they make anew each time, or not at all, and interactive
// renders know objects by these numbers.
void numberGenerated(BaseDocument& copy);

// A multi-instance of a single instance becomes a plain render instance in its place and colour. `source` is the object
// that this one is a copy of.
bool isSingleMultiInstance(BaseObject const&);
bool convertSingleMultiInstance(BaseObject& copy, BaseObject const& source);  // false: it is none

}
