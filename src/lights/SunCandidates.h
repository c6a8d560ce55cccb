#pragma once

#include "cinema/BaseLink.h"
#include "foundation/Stack.h"

namespace Kestal::Nubrix {

// The objects of one document that may be suns, for who asks at every evaluation: it looks at all objects only after
// some came or went. A host light becomes a sun by a tag, so all of them are here. Belongs to one thread at a time.
class SunCandidates {
 public:
  Stack<BaseObject*> const& get(BaseDocument&);  // in the order of the document

 private:
  Stack<BaseObject*> mObjects;
  BaseLink mDocument;
  uint32_t mTreeChanges = 0;
};

}
