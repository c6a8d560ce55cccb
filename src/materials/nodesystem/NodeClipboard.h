#pragma once

#include "cinema/BaseDocument.h"
#include "materials/nodesystem/NodeGraph.h"
#include "utils/NodePtr.h"

namespace Kestal::Nubrix::NodeSystem {

// What the node editor's Copy takes. Materials go to the host's clipboard, with everything that leads into them, as if
// they had been copied in its own list. Textures are kept here, connected among each other only. Main thread.
class NodeClipboard : public Noncopyable {
 public:
  void copy(NodeGraph::Nodes const&);
  // What was copied last, here or in the host, as selected nodes around a place. Objects are left to the host's own
  // windows. The host's threads are stopped.
  void paste(NodeGraph&, Vector2 middle, UndoHandle&) const;

 private:
  NodeGraph::Nodes pasteTextures(BaseList2D& view, UndoHandle&) const;

  NodePtr<BaseDocument> mDocument;  // its one view holds the textures; null: there are none
  bool mIsReleasedAtEnd = false;
  bool mHasMaterials = false;
  int mHostCopies = 0;  // as counted after the last copy from here
};

}
