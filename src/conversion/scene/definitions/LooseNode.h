#pragma once

#include "cinema/BaseDocument.h"
#include "foundation/SharedPtr.h"
#include "kestal/Memory.h"

namespace Conversion {

// It finds files and links as if it lay in the document, but no list there has it. Empty for null.
using SharedNode = Kestal::SharedPtr<BaseList2D>;
inline SharedNode makeLooseNode(BaseList2D* node, BaseDocument& document) {
  SharedNode kept;
  if (!node) return kept;
  GeListHead* list = GeListHead::Alloc();
  if (!list) {
    BaseList2D::Free(node);
    throw Kestal::OutOfMemoryException();
  }
  list->SetParent(&document);
  list->InsertFirst(node);
  kept.reset(node, [list](BaseList2D*) mutable { GeListHead::Free(list); });
  return kept;
}

}
