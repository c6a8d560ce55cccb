#pragma once

#include "cinema/Description.h"
#include "utils/ContainerWrapper.h"

// Shows a render setting together with the node that overrides it. Not built yet: the host's own fields show only the
// setting.
class LinkedFieldGui {
 public:
  // Gets a container with the id of the parameter and, under 1, a link to the node that owns it; null: not overridden.
  using Resolver = BaseList2D* (*)(ContainerWrapper);
  static void initializeLinkedFields(BaseList2D*, Description&, Resolver) {}
};
