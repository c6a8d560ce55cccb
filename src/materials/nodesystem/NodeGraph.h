#pragma once

#include "cinema/BaseLink.h"
#include "foundation/Function.h"
#include "materials/nodesystem/NodeSystemUiNode.h"

namespace Kestal::Nubrix::NodeSystem {

// The nodes of the view that the node editor shows. They lie in the document, the selected ones first and the last
// selected at the very front, and follow its materials and shaders. Main thread.
class NodeGraph : public Noncopyable {
 public:
  using Nodes = Stack<NodeSystemUiNode*>;
  explicit NodeGraph(Function<void()> selectionChanged) : mSelectionChanged(std::move(selectionChanged)) {}

  bool setView(BaseList2D*);    // false: it is shown already
  BaseList2D* getView() const;  // null: there is none
  NodeSystemUiNode* getViewNode() const { return NodeSystemUiNode::cast(getView()); }
  ViewPlacement getPlacement() const;  // of the view in its area
  // Makes the nodes that are missing and arranges them. Nodes whose material or shader is gone are removed with undo
  // only; without it they stay, unseen, for the undo that brings it back. True: something has changed.
  bool follow(UndoHandleRef);

  // --- Nodes
  Nodes getNodes() const;                                               // the frontmost first
  static Nodes getWithSources(Nodes);                                   // and all that leads into them
  void arrange(Nodes const&, UndoHandleRef, bool ignoresOthers) const;  // these only
  static bool isOrphanedShader(BaseList2D&);  // used by nothing: it lies in the document's list for the editor

  // --- Selection
  enum class SelectionMode { Replace, Add, Toggle };
  void select(BaseList2D* node, SelectionMode);  // null: with Replace none
  Nodes getSelected() const;                     // the last selected first, without hidden ones

  // --- New nodes. Null: there is no view, or no memory
  void placeNewNodes(Function<Vector2()> getCorner) { mGetNewCorner = std::move(getCorner); }
  NodeSystemUiNode* createEmptyNode();
  static void removeNode(NodeSystemUiNode&);  // one that was just made
  // The node of a material or shader, which is shown if it was hidden; made when missing.
  NodeSystemUiNode* getOrCreateNode(BaseList2D&, UndoHandleRef);
  // With a new shader from the host's menu of shaders. `file`: for those entries that take one. Null also: cancelled.
  NodeSystemUiNode* createShaderNode(Int32 menuId, UndoHandleRef, Filename const* file = nullptr);

 private:
  static bool moveSelectedToFront(BaseList2D& view);
  NodeSystemUiNode* createNodeFor(BaseList2D& attached, UndoHandleRef);

  BaseLink mView;
  Function<void()> const mSelectionChanged;
  Function<Vector2()> mGetNewCorner;
};

}
