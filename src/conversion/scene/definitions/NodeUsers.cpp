/*
 * Keeps a reverse index from materials, host lights and null objects to the nodes that link to
 * them. `add` fills it from a node, its branches and their containers; the other methods look up
 * one target and visit its users alone. Links that come into being later are unknown to it, except
 * those that `moveLinks` makes and files under the replacement.
 */
#include "conversion/scene/definitions/NodeUsers.h"

#include <algorithm>

#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/CustomData.h"
#include "cinema/NodeTypes.h"
#include "materials/nodesystem/LinkReplacement.h"
#include "utils/NodeBranches.h"

namespace Conversion {

using Kestal::Nubrix::UndoHandle;

void NodeUsers::add(BaseList2D& node) {
  addLinks(node, *node.GetDataInstance());
  Kestal::Nubrix::forEachBranchNode(node, [this](BaseList2D& member) { add(member); });
}

void NodeUsers::addLinks(BaseList2D& user, BaseContainer const& container) {
  for (Int32 i = 0; GeData const* value = container.DataAt(i); ++i) {
    if (value->GetType() == DataType::Link) {
      addLink(user, value->GetBaseLink()->ForceGetLink());
    } else if (value->GetType() == DataType::Container) {
      addLinks(user, *const_cast<GeData*>(value)->FindContainer());
    } else if (value->GetType() == InExcludeData::ID) {
      auto const& list = *static_cast<InExcludeData const*>(value->GetCustomData(InExcludeData::ID));
      for (Int32 index = 0; index < list.GetCount(); ++index) addLink(user, list.ObjectFromIndex(nullptr, index));
    }
  }
}

void NodeUsers::addLink(BaseList2D& user, BaseList2D const* target) {
  if (!target) return;
  // Lights and null objects must be of exactly this type, while for materials derived types count,
  // too.
  bool const isNoted = target->GetType() == Olight || target->GetType() == Onull;
  if (isNoted || target->IsInstanceOf(NodeType::Material)) mUsers[target].emplace_back().SetLink(&user);
}

void NodeUsers::moveLinks(UndoHandle& undo, BaseList2D& old, BaseList2D& replacement) {
  auto const found = mUsers.find(&old);
  if (found == mUsers.end()) return;
  Kestal::Stack<BaseLink> const users = std::move(found->second);
  // Taken out first, as addLink below may add entries to the map while the users are visited.
  mUsers.erase(found);
  for (BaseLink const& link : users)
    if (BaseList2D* const user = link.ForceGetLink()) {
      UndoHandle* const recorded = user->GetDocument() ? &undo : nullptr;
      replaceLinksInContainer(recorded, *user, *user->GetDataInstance(), old, replacement);
      addLink(*user, &replacement);
    }
}

void NodeUsers::addToLists(UndoHandle& undo, BaseList2D& member, BaseList2D& added) {
  auto const found = mUsers.find(&member);
  if (found == mUsers.end()) return;
  // Users with a plain link are in this stack as well; their values have no list, so the index
  // stays -1 and they are passed over.
  for (BaseLink const& link : found->second) {
    BaseList2D* const user = link.ForceGetLink();
    BrowseContainer entries(user ? user->GetDataInstance() : nullptr);
    Int32 id = 0;
    // The test for the user comes first, so that a user that is gone ends the loop before anything
    // is read.
    for (GeData* value = nullptr; user && entries.GetNext(&id, &value);) {
      auto* const list = static_cast<InExcludeData*>(value->GetCustomData(InExcludeData::ID));
      Int32 const index = list ? list->IndexOf(&member, user->GetDocument()) : -1;
      // A user with the member in two lists is noted twice. Its first turn fills both lists, and
      // its second finds the new node in each and changes nothing.
      if (index < 0 || list->IndexOf(&added, nullptr) >= 0) continue;
      // The undo step has to come before the insertion, since it keeps the state from before the
      // change.
      if (user->GetDocument()) undo.addUndo(UNDOTYPE::CHANGE_SMALL, user);
      // With the flags of the member, the new node is treated by the list just as the member is.
      list->InsertObject(&added, list->FlagsAt(index));
    }
  }
}

bool NodeUsers::isLinked(BaseList2D const& node) const {
  auto const found = mUsers.find(&node);
  // Users that are gone or lie outside a document do not count, so a node can have an entry here
  // and still not be linked.
  return found != mUsers.end() && std::ranges::any_of(found->second, [](BaseLink const& link) {
           BaseList2D const* const user = link.ForceGetLink();
           return user && user->GetDocument();
         });
}

}
