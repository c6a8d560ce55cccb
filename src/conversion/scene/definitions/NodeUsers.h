#pragma once

#include <unordered_map>

#include "cinema/BaseLink.h"
#include "foundation/Stack.h"
#include "utils/DocumentUtils.h"

namespace Conversion {

// Which nodes link to what a conversion replaces or removes: materials, lights of the host, and the null objects that
// these aim at. Noted once, so that moving the links of one looks at its users alone.
class NodeUsers {
 public:
  void add(BaseList2D&);  // the node and all below it
  // Undo steps only for users in a document.
  void moveLinks(Kestal::Nubrix::UndoHandle&, BaseList2D& old, BaseList2D& replacement);
  // Lists with the first node get the second one, too.
  void addToLists(Kestal::Nubrix::UndoHandle&, BaseList2D& member, BaseList2D& added);
  bool isLinked(BaseList2D const&) const;  // by something in a document

 private:
  void addLinks(BaseList2D& user, BaseContainer const&);
  void addLink(BaseList2D& user, BaseList2D const* target);

  // Some users may be gone when their turn comes.
  std::unordered_map<BaseList2D const*, Kestal::Stack<BaseLink>> mUsers;
};

}
