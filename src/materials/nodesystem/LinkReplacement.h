#pragma once

#include "utils/DocumentUtils.h"

namespace Kestal::Nubrix {

// Whatever links to the old node links to the new one: in a document, below a node, or in one container.
void replaceDocumentLinksWithUndo(UndoHandleRef, BaseDocument&, BaseList2D& oldNode, BaseList2D& newNode);
void replaceLinksInNode(UndoHandleRef, BaseList2D& node, BaseList2D& oldNode, BaseList2D& newNode);
bool replaceLinksInContainer(UndoHandleRef, BaseList2D& owner, BaseContainer&, BaseList2D& oldNode,
                             BaseList2D& newNode);

}
