#pragma once

#include "cinema/GeUserArea.h"
#include "dialogs/ShaderSelectDialog.h"
#include "materials/nodesystem/NodeClipboard.h"
#include "materials/nodesystem/NodeCommands.h"

namespace Kestal::Nubrix::NodeSystem {

class INodePortsHandler;
class MaterialNodeSystemDialog;

// The canvas of the node editor: draws its graph with the connections, and takes mouse, drops and commands. Selected
// nodes are drawn above the others.
//
// Each part of the class has its own source. Main thread.
class NodeSystemUi final : public GeUserArea {
 public:
  using SelectionMode = NodeGraph::SelectionMode;
  NodeSystemUi(MaterialNodeSystemDialog&, NodeGraph&);
  ~NodeSystemUi() override;

  enum class UpdateViewFlag : int { Redraw = 1 };         // also when nothing has changed
  void updateView(Flags<UpdateViewFlag>, UndoHandleRef);  // follows materials and shaders, as the graph does
  Vector2 getSize() const { return {float(GetWidth()), float(GetHeight())}; }
  void showWithSources(BaseMaterial&);  // selected, in sight with all that leads into it; its node is made when missing
  void copySelected() { mClipboard.copy(mGraph.getSelected()); }
  void paste();  // at the pointer, or into the middle

  // --- NodeSystemUiMenus.cpp
  // Lets the user choose what to make, or what to show. With a port only what fits there. Null: nothing.
  NodeSystemUiNode* backgroundPopupMenu(UndoHandleRef);
  NodeSystemUiNode* backgroundPopupMenuForDraggedConnection(BaseList2D& target, PortInfo const&, UndoHandleRef);
  NodeSystemUiNode* processCreateMenuCommand(Int32 id, UndoHandleRef, Flags<ShaderSelectDialog::Entity>,
                                             Function<bool(BaseList2D*)> const& filter);
  void nodePopupMenu(NodeSystemUiNode&);
  bool processNodeMenuCommand(Int32 id);  // false: another command
  void updateMenuState(NodeSystemUiNode* clicked) { mCommands.updateStates(clicked, mPointer); }
  Int32 getMenuItemState(Int32 command) const { return mCommands.getState(command); }

  // --- NodeSystemUiDrags.cpp: they last until the button is released
  void startDraggingMove(Int32 channel);                           // of the view
  void startDraggingScale(Int32 channel, Optional<Pixel> centre);  // none: the middle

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
  Vector2 getNewCorner() const;  // of nodes that are made, in units

  // --- NodeSystemUiDrawing.cpp
  void drawHint(C4DCanvas&, Vector2 corner) const;
  void drawHiddenCount(C4DCanvas&, Vector2 corner) const;
  void drawNodes(C4DCanvas&, ViewPlacement const&);
  void drawDraggedConnection(C4DCanvas&, ViewPlacement const&, Vector2 corner) const;

  // --- NodeSystemUiMouse.cpp
  bool receiveDrag(BaseContainer const&);
  bool classifyMousePosition(int x, int y);  // below 0: outside. True: something else is highlighted now
  static Optional<ConnectionHit> findConnection(NodeGraph::Nodes const&, Vector2 pixel, ViewPlacement const&,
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

  MaterialNodeSystemDialog& mDialog;
  NodeGraph& mGraph;
  EditorNodeLink mHovered;
  NodePosition mPointer;            // in the hovered node
  Optional<Vector2> mPointerPixel;  // empty: outside of the area
  Optional<Region> mRegion;
  Optional<ConnectionHit> mHighlighted;
  Optional<DraggedConnection> mDragged;
  bool mIsDragging = false;
  NodeCommands mCommands{mGraph};
  NodeClipboard mClipboard;

  static NodeSystemUi* mLastMouseMoveUi;  // the one that the pointer is over
};

}
