#pragma once

#include <unordered_map>

#include "cinema/BaseLink.h"
#include "foundation/Stack.h"
#include "utils/DocumentUtils.h"

namespace Conversion {

// Which nodes link to which materials: noted once, so that moving the links of one material looks at its users alone.
class MaterialUsers {
 public:
  void add(BaseList2D&);  // the node and all below it
  // Undo steps only for users in a document.
  void moveLinks(Kestal::Nubrix::UndoHandle&, BaseMaterial& old, BaseMaterial& replacement);

 private:
  void addLinks(BaseList2D& user, BaseContainer const&);
  void addLink(BaseList2D& user, BaseList2D const* target);

  // Some users may be gone when their turn comes.
  std::unordered_map<BaseList2D const*, Kestal::Stack<BaseLink>> mUsers;
};

}
