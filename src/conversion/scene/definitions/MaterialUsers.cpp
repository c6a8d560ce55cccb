/*
 * Notes for each material the nodes that link to it, and later turns those links to a replacement.
 * `add` walks a node and its branches and searches the containers, nested ones and object lists
 * included; `moveLinks` then needs only the entry of the old material. Nodes have to be added
 * before the move, as links that were not noted stay as they are.
 */
#include "conversion/scene/definitions/MaterialUsers.h"

#include "cinema/BaseMaterial.h"
#include "cinema/CustomData.h"
#include "cinema/NodeTypes.h"
#include "materials/nodesystem/LinkReplacement.h"
#include "utils/NodeBranches.h"

namespace Conversion {

using Kestal::Nubrix::UndoHandle;

void MaterialUsers::add(BaseList2D& node) {
  addLinks(node, *node.GetDataInstance());
  Kestal::Nubrix::forEachBranchNode(node, [this](BaseList2D& member) { add(member); });
}

void MaterialUsers::addLinks(BaseList2D& user, BaseContainer const& container) {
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

void MaterialUsers::addLink(BaseList2D& user, BaseList2D const* target) {
  // A user with two links to one material is noted twice.
  if (target && target->IsInstanceOf(NodeType::Material)) mUsers[target].emplace_back().SetLink(&user);
}

void MaterialUsers::moveLinks(UndoHandle& undo, BaseMaterial& old, BaseMaterial& replacement) {
  auto const found = mUsers.find(&old);
  if (found == mUsers.end()) return;
  Kestal::Stack<BaseLink> const users = std::move(found->second);
  // The entry leaves the map before the loop, because addLink writes to the same map. It files the
  // users under the replacement, so that a second move, from there to a third material, finds them
  // again.
  mUsers.erase(found);
  for (BaseLink const& link : users)
    if (BaseList2D* const user = link.ForceGetLink()) {
      UndoHandle* const recorded = user->GetDocument() ? &undo : nullptr;
      replaceLinksInContainer(recorded, *user, *user->GetDataInstance(), old, replacement);
      addLink(*user, &replacement);
    }
}

}
