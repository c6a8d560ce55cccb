/*
 * Makes what links to one node link to another, from a whole document down to single values. A
 * node's branches are walked first, then its own container, for which a LinkReplacer goes through
 * the entries and afterwards through the ports of a shader. An owner that changed is marked dirty
 * and gets a message. The undo handle is passed down all the way and dropped once an owner has its
 * step.
 */
#include "materials/nodesystem/LinkReplacement.h"

#include <algorithm>

#include "cinema/BaseTag.h"
#include "cinema/CustomData.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "foundation/Stack.h"
#include "materials/nodesystem/INodePortsHandler.h"
#include "utils/NodeBranches.h"

namespace Kestal::Nubrix {

void replaceDocumentLinksWithUndo(UndoHandleRef undo, BaseDocument& document, BaseList2D& oldNode,
                                  BaseList2D& newNode) {
  // With the same node on both sides, links would be replaced by themselves, at the price of undo
  // steps and change messages for nothing.
  if (&oldNode != &newNode) replaceLinksInNode(undo, document, oldNode, newNode);
}

void replaceLinksInNode(UndoHandleRef undo, BaseList2D& node, BaseList2D& oldNode, BaseList2D& newNode) {
  forEachBranchNode(node, [&](BaseList2D& member) { replaceLinksInNode(undo, member, oldNode, newNode); });
  if (BaseContainer* container = node.GetDataInstance())
    replaceLinksInContainer(undo, node, *container, oldNode, newNode);
}

namespace {

// The new node takes the old one's position and flags.
void replaceInList(InExcludeData& list, int index, BaseDocument* document, BaseList2D& newNode) {
  // New entries go to the end, so those behind the old one are moved there as well, in their
  // order. With A, old, B, C and index 1 there are two followers: A, B, C, new becomes A, C, new,
  // B and then A, new, B, C.
  int const followers = list.GetCount() - 1 - index;
  list.InsertObject(&newNode, list.FlagsAt(index));
  list.RemoveAt(index);
  for (int i = 0; i < followers; ++i) {
    // A follower whose object is not found in the document cannot be inserted again, so its entry
    // goes.
    if (BaseList2D* follower = list.ObjectFromIndex(document, index)) list.InsertObject(follower, list.FlagsAt(index));
    list.RemoveAt(index);
  }
}

// Replaces what one node links to, with at most one undo step.
class LinkReplacer {
 public:
  LinkReplacer(UndoHandleRef undo, BaseList2D& owner, BaseList2D& oldNode, BaseList2D& newNode)
      : mUndo(undo), mOwner(owner), mOldNode(oldNode), mNewNode(newNode) {}

  void replaceEntries(BaseContainer& container) {
    BrowseContainer entries(&container);
    Int32 id = 0;
    GeData* value = nullptr;
    while (entries.GetNext(&id, &value)) {
      switch (value->GetType()) {
        case DataType::Container:
          // The nested call has the same owner and may have recorded its step already; markChanged
          // then keeps this replacer from adding a second one.
          if (replaceLinksInContainer(mUndo, mOwner, *value->FindContainer(), mOldNode, mNewNode)) markChanged();
          break;
        case DataType::Link:
          if (value->GetBaseLink()->ForceGetLink() != &mOldNode) break;
          // The step comes before the change, because undo keeps the owner as it is at that
          // moment.
          recordStep();
          value->GetBaseLink()->SetLink(&mNewNode);
          break;
        case InExcludeData::ID: {
          auto& list = *static_cast<InExcludeData*>(value->GetCustomData(InExcludeData::ID));
          int const index = list.IndexOf(&mOldNode, mOwner.GetDocument());
          if (index < 0) break;
          recordStep();
          replaceInList(list, index, mOwner.GetDocument(), mNewNode);
          break;
        }
      }
    }
  }

  // Links that a shader keeps outside its container.
  void replacePorts() {
    using namespace NodeSystem;
    if (!mOwner.IsInstanceOf(NodeType::Shader) || !mOldNode.IsInstanceOf(NodeType::Shader)) return;
    AutoPtr<INodePortsHandler> handler = INodePortsHandler::getHandlerFor(mOwner, {});
    if (!handler || !handler->getFlags().has(PortsHandlerFlag::LinksOutsideContainer)) return;
    BaseContainer ports;
    handler->getPorts(ports);
    // Groups of ports can be nested. The stack points into `ports`, which therefore has to stay
    // unchanged during the walk.
    Stack<BaseContainer*> groups{&ports};
    while (!groups.empty()) {
      BaseContainer& group = *groups.back();
      groups.pop_back();
      for (int i = 0; group.IdAt(i) != -1; ++i) {
        int const id = group.IdAt(i);
        if (BaseContainer* inner = group.DataAt(i)->FindContainer()) {
          groups.push_back(inner);
        } else if (id >= 2 && handler->getLinkPropertyValue(id) == &mOldNode) {
          recordStep();
          handler->setPropertyValue(id, GeData(&mNewNode));
        }
      }
    }
  }

  bool hasChanged() const { return mChanged; }

 private:
  void recordStep() {
    if (mUndo) mUndo->addUndo(UNDOTYPE::CHANGE_SMALL, &mOwner);
    markChanged();
  }
  // Without the handle no further step is possible: of three matching links the first records one,
  // the other two only set their link.
  void markChanged() {
    mChanged = true;
    mUndo = nullptr;
  }

  UndoHandleRef mUndo;
  BaseList2D &mOwner, &mOldNode, &mNewNode;
  bool mChanged = false;
};

void announceChange(BaseList2D& node) {
  node.SetDirty(Dirty::Data);
  node.Message(NodeMessage::Changed);
}

}

bool replaceLinksInContainer(UndoHandleRef undo, BaseList2D& owner, BaseContainer& container, BaseList2D& oldNode,
                             BaseList2D& newNode) {
  LinkReplacer replacer(undo, owner, oldNode, newNode);
  replacer.replaceEntries(container);
  replacer.replacePorts();
  if (!replacer.hasChanged()) return false;
  announceChange(owner);
  // A tag's object is told as well, since it may depend on what the tag links to.
  if (owner.IsInstanceOf(NodeType::Tag))
    if (BaseObject* object = static_cast<BaseTag&>(owner).GetObject()) announceChange(*object);
  return true;
}

}
