#pragma once

#include "materials/nodesystem/NodeGraph.h"

class AtomArray;
struct SDKBrowserDragInfo;
namespace maxon {
class DragAndDropDataAssetArray;
}

namespace Kestal::Nubrix::NodeSystem {

// What is dropped on the node editor becomes selected nodes of its graph: materials, shaders, images, colours, and what
// the host's browsers hold. Kinds and objects are the host's. Main thread.
class NodeDrops {
 public:
  static bool isKnown(Int32 kind);
  static Int32 check(Int32 kind, void const* object);  // the cursor that tells whether it fits

  NodeDrops(NodeGraph& graph, UndoHandleRef undo) : mGraph(graph), mUndo(undo) {}
  void take(Int32 kind, void const* object);  // the host's threads are stopped

 private:
  using Nodes = NodeGraph::Nodes;
  Nodes makeNodes(Int32 kind, void const* object);
  Nodes takeNodes(AtomArray const&);
  Nodes takeTexture(Filename const&);
  Nodes takeColor(::Vector const&);

  // --- NodeDropsBrowsers.cpp
  static Int32 checkContent(SDKBrowserDragInfo const&);
  static Int32 checkAssets(maxon::DragAndDropDataAssetArray const&);
  Nodes takeContent(SDKBrowserDragInfo const&);
  Nodes takeAssets(maxon::DragAndDropDataAssetArray const&);
  NodeSystemUiNode* adoptPreset(BaseList2D& preset, BaseMaterial* last);

  NodeGraph& mGraph;
  UndoHandleRef const mUndo;
};

}
