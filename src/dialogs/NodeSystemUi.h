#pragma once

#include <unordered_map>

#include "cinema/GeUserArea.h"
#include "dialogs/NodeClipboard.h"
#include "dialogs/ShaderSelectDialog.h"
#include "materials/nodesystem/NodeSystemUiNode.h"

class AtomArray;
struct SDKBrowserDragInfo;
namespace maxon {
class DragAndDropDataAssetArray;
}

namespace Kestal::Nubrix::NodeSystem {

class INodePortsHandler;
class MaterialNodeSystemDialog;

// The canvas of the node editor: shows one view of the document, with its nodes and connections, and takes mouse, drops
// and commands. It keeps no graph of its own: nodes lie in the document, connections in the materials and shaders.
// Below a view the selected nodes come first, the last selected at the very front; they are also drawn above the
// others.
//
// Each part of the class has its own source. Main thread.
class NodeSystemUi final : public GeUserArea {
 public:
  explicit NodeSystemUi(MaterialNodeSystemDialog& dialog) : mDialog(dialog) {}
  ~NodeSystemUi() override;

  // --- NodeSystemUi.cpp: the view and its nodes
  void setRoot(BaseList2D* view);
  BaseList2D* getRoot() const;                     // null: there is none
  enum class UpdateViewFlag : int { Redraw = 1 };  // also when nothing has changed
  // Follows materials and shaders: makes the nodes that are missing and arranges them. Nodes whose material or shader
  // is gone are removed with undo only; without it they stay, unseen, for the undo that brings it back.
  void updateView(Flags<UpdateViewFlag>, UndoHandleRef);
  NodeSystemUiNode* createEmptyNode();  // at the pointer of a dragged connection, else in the middle; null: no view
  // The node of a material or shader, which is shown if it was hidden; made when missing. Null: no view.
  NodeSystemUiNode* getOrCreateNode(BaseList2D&, UndoHandleRef);
  // With a new shader from the host's menu of shaders. `file`: for those entries that take one. Null: cancelled.
  NodeSystemUiNode* createShaderNode(Int32 menuId, UndoHandleRef, Filename const* file = nullptr);
  enum class SelectionMode { Replace, Add, Toggle };
  void selectNode(BaseList2D* node, SelectionMode);  // null: with Replace none
  void clearSelection() { selectNode(nullptr, SelectionMode::Replace); }
  Stack<NodeSystemUiNode*> getSelectedNodes() const;  // the last selected first
  static bool isOrphanedShader(BaseList2D&);          // used by nothing: it lies in the document's list for the editor
  ViewPlacement getPlacement() const;                 // of the view in the area
  Vector2 getSize() const { return {float(GetWidth()), float(GetHeight())}; }
  void copySelected() { mClipboard.copy(getSelectedNodes()); }
  void paste();                         // at the pointer, or into the middle
  void showWithSources(BaseMaterial&);  // selected, in sight with all that leads into it; its node is made when missing

  // --- NodeSystemUiMenus.cpp
  // Lets the user choose what to make, or what to show. With a port only what fits there. Null: nothing.
  NodeSystemUiNode* backgroundPopupMenu(UndoHandleRef);
  NodeSystemUiNode* backgroundPopupMenuForDraggedConnection(BaseList2D& target, PortInfo const&, UndoHandleRef);
  NodeSystemUiNode* processCreateMenuCommand(Int32 id, UndoHandleRef, Flags<ShaderSelectDialog::Entity>,
                                             Function<bool(BaseList2D*)> const& filter);
  void nodePopupMenu(NodeSystemUiNode&);
  bool processNodeMenuCommand(Int32 id);        // on the selected nodes; false: another command
  void updateMenuState(NodeSystemUiNode*);      // of commands, for the node that was clicked; null: none
  Int32 getMenuItemState(Int32 command) const;  // as GetState of commands

  // --- NodeSystemUiDrags.cpp: they last until the button is released
  void startDraggingMove(Int32 channel);                               // of the view
  void startDraggingScale(Int32 channel, Optional<Pixel> centre);      // none: the middle
  static void setNodeHiddenFlag(NodeSystemUiNode&, Int32 flag, bool);  // ports keep their place when a preview goes

  // --- Called by the host
  Bool GetMinSize(Int32& w, Int32& h) override;
  void DrawMsg(Int32 x1, Int32 y1, Int32 x2, Int32 y2, BaseContainer const&) override;  // NodeSystemUiDrawing.cpp
  Bool InputEvent(BaseContainer const&) override;                                       // NodeSystemUiMouse.cpp
  Bool Message(BaseContainer const&, BaseContainer& result) override;

 private:
  struct DraggedConnection {
    ConnectionInfo connection;  // empty while something is made at the pointer
    Vector2 pointer;            // in the area, as all that follows
    bool isRefused = false;
    GroupPortAutoOpener opener;
  };
  struct Region {
    Pixel start, end;
  };
  Stack<NodeSystemUiNode*> getNodes() const;          // the frontmost first
  bool updateNodes(BaseList2D& view, UndoHandleRef);  // true: something changed
  static bool moveSelectedToFront(BaseList2D& view);
  NodeSystemUiNode* createNodeFor(BaseList2D& attached, UndoHandleRef);
  static void removeNode(NodeSystemUiNode&);  // one that was just made
  void moveTo(Stack<NodeSystemUiNode*> const&, Vector2 middle) const;

  // --- NodeSystemUiDrawing.cpp
  void drawHint(C4DCanvas&, Vector2 corner) const;
  void drawHiddenCount(C4DCanvas&, Vector2 corner) const;
  void drawNodes(C4DCanvas&, ViewPlacement const&);
  void drawDraggedConnection(C4DCanvas&, ViewPlacement const&, Vector2 corner) const;

  // --- NodeSystemUiMouse.cpp
  bool classifyMousePosition(int x, int y);  // below 0: outside. True: something else is highlighted now
  static Optional<ConnectionHit> findConnection(Stack<NodeSystemUiNode*> const&, Vector2 pixel, ViewPlacement const&,
                                                bool ofSelectedOnly);
  void mouseMove(int x, int y);
  ::String getTip() const;  // on what lies below the pointer; empty: nothing has to be said
  bool mouseEvent(Int32 channel, Pixel, Int32 value, BaseContainer const&);
  void leftButton(Pixel, BaseContainer const&);
  void pickUpConnection(Pixel);
  void rightButton(Pixel);
  bool nodeDoubleClick(NodeSystemUiNode&);

  // --- NodeSystemUiDrags.cpp
  enum class MouseDragFlag : int { InPixels = 1, HidePointer = 2, TellsQualifier = 4 };
  enum class DragEnd { Cancelled, Clicked, Dragged };
  using DragStep = Function<void(double dx, double dy, QUALIFIER)>;
  DragEnd handleMouseDrag(Int32 channel, Pixel start, Flags<MouseDragFlag>, DragStep const&);
  DragEnd handleMouseDrag(Int32 channel, Flags<MouseDragFlag>, DragStep const&);  // from where the pointer is
  void dragView(Function<DragEnd()> const&);
  void updateZoom(Pixel centre, float doublings);  // the centre stays where it is
  bool nodeMouseDrag(Pixel start);                 // of the selected nodes; false: a click
  void duplicateSelected(UndoHandle&);
  void portMouseDrag(NodeSystemUiNode&, Pixel start);
  void finishConnection(Optional<ConnectionInfo> const& pickedUp, bool findsInput);
  void updateDraggedConnection(bool findsInput);
  bool regionSelectionDrag(Int32 channel, Pixel start);  // false: cancelled
  void addDeltaToPosition(Pixel&, double dx, double dy) const;

  // --- NodeSystemUiMenus.cpp
  Stack<NodeSystemUiNode*> getHiddenNodesAtPort(NodeSystemUiNode const&) const;
  void deleteAttachedNodes(Stack<NodeSystemUiNode*> const&, UndoHandle&);

  // --- NodeSystemUiDrops.cpp
  bool receiveDrag(BaseContainer const&);
  using DroppedNodes = Stack<NodeSystemUiNode*>;
  static Int32 checkDrag(Int32 type, void const* object);  // the cursor that tells whether it fits
  DroppedNodes processDrag(Int32 type, void const* object, UndoHandleRef);
  DroppedNodes processAtomArrayDrag(AtomArray const&, UndoHandleRef);
  DroppedNodes processTextureFileDrag(Filename const&, UndoHandleRef);
  DroppedNodes processRgbColorDrag(::Vector const&, UndoHandleRef);

  // --- NodeSystemUiBrowserDrops.cpp
  static Int32 checkContentBrowserDrag(SDKBrowserDragInfo const&);
  static Int32 checkAssetBrowserDrag(maxon::DragAndDropDataAssetArray const&);
  DroppedNodes processContentBrowserDrag(SDKBrowserDragInfo const&, UndoHandleRef);
  DroppedNodes processAssetBrowserDrag(maxon::DragAndDropDataAssetArray const&, UndoHandleRef);
  NodeSystemUiNode* adoptPreset(BaseList2D& preset, BaseMaterial* last, UndoHandleRef);

  MaterialNodeSystemDialog& mDialog;
  BaseLink mView;
  EditorNodeLink mHovered;
  NodePosition mPointer;            // in the hovered node
  Optional<Vector2> mPointerPixel;  // empty: outside of the area
  Optional<Region> mRegion;
  Optional<ConnectionHit> mHighlighted;
  Optional<DraggedConnection> mDragged;
  bool mIsDragging = false;
  std::unordered_map<Int32, Int32> mCommandStates;

  NodeClipboard mClipboard;

  static NodeSystemUi* mLastMouseMoveUi;  // the one that the pointer is over
};

}
