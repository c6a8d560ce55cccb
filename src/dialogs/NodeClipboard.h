#pragma once

#include "cinema/BaseDocument.h"
#include "materials/nodesystem/NodeSystemUiNode.h"
#include "utils/NodePtr.h"

namespace Kestal::Nubrix::NodeSystem {

// What the node editor's Copy takes. Materials go to the host's clipboard, with everything that leads into them, as if
// they had been copied in its own list. Textures are kept here, connected among each other only. Main thread.
class NodeClipboard : public Noncopyable {
 public:
  void copy(Stack<NodeSystemUiNode*> const&);

  struct Pasted {
    Stack<NodeSystemUiNode*> textures;
    Stack<BaseMaterial*> materials;  // by the host, also such as were copied elsewhere; they have no nodes yet
  };
  // What was copied last, here or in the host. Objects are left to the host's own windows.
  Pasted paste(BaseList2D& view, UndoHandle&) const;

 private:
  NodePtr<BaseDocument> mDocument;  // its one view holds the textures; null: there are none
  bool mHasMaterials = false;
  int mHostCopies = 0;  // as counted after the last copy from here
};

}
