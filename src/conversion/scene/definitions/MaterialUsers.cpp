#include "conversion/scene/definitions/MaterialUsers.h"

#include <algorithm>

#include "cinema/BaseMaterial.h"
#include "cinema/CustomData.h"
#include "cinema/NodeTypes.h"
#include "utils/NodeUtils.h"

namespace Conversion {

using Kestal::Nubrix::UndoHandle;

void MaterialUsers::add(BaseList2D& node) {
  addLinks(node, *node.GetDataInstance());
  constexpr Int32 MOST = 32, ONLY_WITH_NODES = 2;
  BranchEntry branches[MOST];
  Int32 const count = std::min(node.GetBranchInfo(branches, MOST, ONLY_WITH_NODES), MOST);
  for (BranchEntry const& branch : std::span(branches, size_t(count))) {
    GeListNode* const first = branch.head ? branch.head->GetFirst() : nullptr;
    if (!first || !Kestal::Nubrix::isBranchTranslated(branch.id) || !first->IsInstanceOf(NodeType::ListNode)) continue;
    Kestal::Nubrix::Detail::C4DNodeIterator<BaseList2D> member(static_cast<BaseList2D*>(first));
    for (; member; ++member) add(**member);
  }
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
  if (target && target->IsInstanceOf(NodeType::Material)) mUsers[target].emplace_back().SetLink(&user);
}

void MaterialUsers::moveLinks(UndoHandle& undo, BaseMaterial& old, BaseMaterial& replacement) {
  auto const found = mUsers.find(&old);
  if (found == mUsers.end()) return;
  Kestal::Stack<BaseLink> const users = std::move(found->second);
  mUsers.erase(found);
  for (BaseLink const& link : users)
    if (BaseList2D* const user = link.ForceGetLink()) {
      UndoHandle* const recorded = user->GetDocument() ? &undo : nullptr;
      replaceLinksInContainer(recorded, *user, *user->GetDataInstance(), old, replacement);
      addLink(*user, &replacement);
    }
}

}
