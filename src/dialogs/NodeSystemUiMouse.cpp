// What lies below the pointer, and what clicks there do.
#include <cmath>

#include "cinema/MainLoop.h"
#include "dialogs/MaterialNodeSystemDialog.h"
#include "dialogs/NodeSystemUi.h"
#include "materials/nodesystem/NodeDrops.h"
#include "materials/nodesystem/ViewFraming.h"

namespace Kestal::Nubrix::NodeSystem {

using namespace EditorNode;

namespace {

// The host's channel numbers. WHEEL brings its steps as a whole number, FINE_WHEEL as a fraction
// in another field; mouseEvent brings both to one scale.
constexpr Int32 LEFT = 1, RIGHT = 2, MIDDLE = 3, WHEEL = 100, FINE_WHEEL = 102;
constexpr Int32 QUALIFIERS = FourCC("ipqa"), IS_DOUBLE_CLICK = FourCC("ipdb"), IS_SCROLL = FourCC("imsc");

}

// --- What the host tells

Bool NodeSystemUi::InputEvent(BaseContainer const& message) {
  // Events of other devices are refused, so that the host can pass them on.
  if (message.GetInt32(FourCC("ipdv")) != FourCC("mous")) return false;
  // While a drag is going on, further mouse events are swallowed here; otherwise a second button
  // could start another drag inside the first.
  if (mIsDragging) return true;  // with another button
  Int32 x = message.GetInt32(FourCC("ipvx")), y = message.GetInt32(FourCC("ipvy"));
  if (!GlobalToLocal(&x, &y)) x = y = 0;
  return mouseEvent(message.GetInt32(FourCC("ipca")), {x, y}, message.GetInt32(FourCC("ipva")), message);
}

// Handles drags and the cursor; the rest goes to the base class. A pointer that left is passed on
// as -1, -1, which mouseMove takes as being nowhere, so that hover marks go away.
Bool NodeSystemUi::Message(BaseContainer const& message, BaseContainer& result) {
  constexpr Int32 DRAG = 10003, CURSOR_LEFT = FourCC("cirm"), CURSOR_WANTED = FourCC("cinf");
  constexpr Int32 SCREEN_X = 3, SCREEN_Y = 4, SHAPE = 1, TIP = 2;
  if (message.GetId() == DRAG) return receiveDrag(message);
  if (message.GetId() == CURSOR_LEFT) mouseMove(-1, -1);
  if (message.GetId() == CURSOR_WANTED) {
    Int32 x = message.GetInt32(SCREEN_X), y = message.GetInt32(SCREEN_Y);
    if (ScreenToLocal(&x, &y)) mouseMove(x, y);
    // The callback captures nothing and finds its area through this static member. Exchanging it
    // for null means that the area is told once, by a message that leads back to the CURSOR_LEFT
    // branch above.
    mLastMouseMoveUi = this;
    RemoveLastCursorInfo([] {
      BaseContainer answer;
      if (NodeSystemUi* const left = std::exchange(mLastMouseMoveUi, nullptr))
        left->Message(BaseContainer(CURSOR_LEFT), answer);
    });
    result.SetId(CURSOR_WANTED);
    result.SetInt32(SHAPE, Cursor::Arrow);
    result.SetString(TIP, getTip());
    return true;
  }
  return GeUserArea::Message(message, result);
}

bool NodeSystemUi::receiveDrag(BaseContainer const& message) {
  constexpr Int32 IS_DROPPED = 5, IS_LOST = 7;
  Int32 kind = 0;
  void* object = nullptr;
  if (message.GetBool(IS_LOST) || !mGraph.getView() || !CheckDropArea(message, true, true) ||
      !GetDragObject(message, &kind, &object) || !NodeDrops::isKnown(kind))
    return false;
  // Still hovering: only the cursor is answered, and the graph stays as it is.
  if (!message.GetBool(IS_DROPPED)) return SetDragDestination(NodeDrops::check(kind, object));

  StopAllThreads();
  UndoHandle undo(*mGraph.getView(), UndoHandle::Mode::OwnGroup);
  Int32 x = 0, y = 0;
  // Set only while NodeDrops works, to give it the place of the pointer, and cleared right after.
  if (mDialog.GetDragPosition(message, &x, &y)) mDragged = DraggedConnection{.pointer = {float(x), float(y)}};
  NodeDrops(mGraph, undo.getRef()).take(kind, object);
  mDragged.reset();
  updateView(UpdateViewFlag::Redraw, undo.getRef());
  // Nodes that were there already stay where they are.
  ViewPlacement const view = mGraph.getPlacement();
  // The box of the selection stands for what was dropped. The view moves only if that box lies
  // wholly outside: with 0 to 10 units in sight, a box from 9 to 12 leaves the view alone, one
  // from 15 to 18 brings it over.
  Box const dropped = mGraph.getViewNode()->getInnerBoundingBox(NodeSystemUiNode::InnerBoundingBoxType::Selected);
  if (!dropped.overlaps({view.toUnits({}), view.toUnits(getSize())}))
    revealBox(*mGraph.getViewNode(), dropped, getSize());
  return true;
}

// --- What lies there

void NodeSystemUi::mouseMove(int x, int y) {
  // A negative position leaves the pixel empty but still goes through the classification, which
  // clears the hover state. Redrawing depends on its result, so moves within the same part cost no
  // redraw.
  mPointerPixel.reset();
  if (x >= 0 && y >= 0) mPointerPixel = Vector2(float(x), float(y));
  if (classifyMousePosition(x, y)) Redraw();
}

::String NodeSystemUi::getTip() const {
  // A highlighted connection takes precedence over the node below it, so that node shows no tip.
  NodeSystemUiNode const* const node = mHighlighted ? nullptr : mHovered;
  return node ? node->getTip(mPointer, mGraph.getPlacement().scale) : ::String();
}

// Sets mHovered, mPointer and mHighlighted together, so that clicks, tips and drawing agree, and
// returns whether anything visible changed. It relies on getNodes giving the nodes from front to
// back with selected ones first.
bool NodeSystemUi::classifyMousePosition(int x, int y) {
  bool const isInside = x >= 0 && y >= 0;
  Vector2 const pixel{float(x), float(y)};
  ViewPlacement const view = mGraph.getPlacement();
  NodeGraph::Nodes const nodes = mGraph.getNodes();

  // The frontmost node
  NodeSystemUiNode* hovered = nullptr;
  NodePosition pointer;
  // Stops at the first node that is hit. If none is, pointer keeps the part Nothing from the last
  // node asked.
  for (int i = 0; i < nodes.size() && isInside && !hovered; ++i) {
    pointer = nodes[i]->classifyPosition(view.toUnits(pixel));
    if (pointer.part != NodePart::Nothing) hovered = nodes[i];
  }

  // Connections of selected nodes lie above the nodes that are not.
  Optional<ConnectionHit> highlighted;
  if (mDragged) highlighted = mHighlighted;  // the one that was picked up
  // A hovered node proves that the list is not empty, so nodes[0] exists. As selected nodes come
  // first, that one tells whether there are any.
  bool const isBelowSelection = hovered && !hovered->isSelected() && nodes[0]->isSelected();
  // Connectors win over connections, so a port stays within reach where lines of selected nodes
  // cross it. During a drag nothing new is looked up.
  if (isInside && !mDragged && (!hovered || (isBelowSelection && !pointer.isConnector())))
    highlighted = findConnection(nodes, pixel, view, isBelowSelection);
  NodeSystemUiNode const* const marked = highlighted && !mDragged ? nullptr : hovered;

  // The last comparison may read mHighlighted: it is reached only if both are set or both are
  // empty, and highlighted is set.
  bool isChanged = bool(highlighted) != bool(mHighlighted) || pointer != mPointer ||
                   (highlighted && !highlighted->connection.isSame(mHighlighted->connection));
  for (NodeSystemUiNode* const node : nodes) {
    // Only nodes whose bit differs are touched, so a pointer at rest reports no change.
    if (node->getNode().HasBits(NodeBit::Hovered) == (node == marked)) continue;
    node == marked ? node->getNode().SetBits(NodeBit::Hovered) : node->getNode().ClearBits(NodeBit::Hovered);
    isChanged = true;
  }
  mHovered = hovered;
  mPointer = pointer;
  mHighlighted = std::move(highlighted);
  return isChanged;
}

// The nearest one, those of selected nodes first.
Optional<ConnectionHit> NodeSystemUi::findConnection(NodeGraph::Nodes const& nodes, Vector2 pixel,
                                                     ViewPlacement const& view, bool ofSelectedOnly) {
  Optional<ConnectionHit> best;
  bool isBestSelected = false;
  for (NodeSystemUiNode* const node : nodes) {
    Optional<ConnectionHit> hit = node->classifyConnectionPosition(pixel, view, {});
    // A connection must be complete before its source node is asked whether it is selected.
    if (!hit || !hit->connection.isComplete()) continue;
    bool const isSelected = node->isSelected() || hit->connection.sourceNode->isSelected();
    if (ofSelectedOnly && !isSelected) continue;
    // Selection counts before distance: a selected connection at distance 6 beats an unselected
    // one at 2, whichever comes first. Among equals the nearer wins, and at the same distance the
    // one found earlier stays.
    if (best && (isSelected == isBestSelected ? hit->distance >= best->distance : isBestSelected)) continue;
    best.emplace(std::move(*hit));
    isBestSelected = isSelected;
  }
  return best;
}

// --- Buttons

bool NodeSystemUi::mouseEvent(Int32 channel, Pixel at, Int32 value, BaseContainer const& message) {
  BaseList2D* const view = mGraph.getView();
  if (!view) return false;
  if (channel == WHEEL || channel == FINE_WHEEL || channel == MIDDLE) {
    BaseContainer& data = *view->GetDataInstance();
    // Scrolling brings a distance on both axes: 100 moves the pan by 0.5, against the sign of the
    // scroll.
    if (message.GetBool(IS_SCROLL)) {
      constexpr double UNITS = 0.005;
      data.SetFloat(PanX, readLength(data, PanX, 0) - message.GetFloat(FourCC("ihsc")) * UNITS);
      data.SetFloat(PanY, readLength(data, PanY, 0) - message.GetFloat(FourCC("ivsc")) * UNITS);
    } else if (channel == MIDDLE) {
      if (value) startDraggingMove(channel);
    } else {
      // Both wheels end on one scale: 120 from WHEEL and 1.2 from FINE_WHEEL both become 120
      // steps, a zoom change of 0.1.
      double const steps = channel == WHEEL ? value : message.GetFloat(FourCC("ipvA")) * 100;
      updateZoom(at, float(steps / 1200));
    }
    Redraw();
    return true;
  }
  if (channel != LEFT && channel != RIGHT) return false;

  // With a digit held down, both buttons move the view.
  BaseContainer state;
  // Asks for the state of the key at this moment, as the mouse message does not tell which digits
  // are down.
  auto const isHeld = [&](Int32 key) {
    return ReadInput(FourCC("keyb"), key, state) && state.GetInt32(FourCC("ipva"));
  };
  // With 1 the left button moves and the right one scales from the click. With 2 both scale, but
  // the right one passes no position.
  if (isHeld('1')) {
    channel == LEFT ? startDraggingMove(channel) : startDraggingScale(channel, at);
  } else if (isHeld('2')) {
    startDraggingScale(channel, channel == LEFT ? Optional(at) : Optional<Pixel>());
  } else if (value) {
    classifyMousePosition(at.x, at.y);  // the graph may have changed below a resting pointer
    channel == LEFT ? leftButton(at, message) : rightButton(at);
  }
  Redraw();
  return true;
}

// The order decides what a click means: double click on a node, then port, then connection, then
// empty canvas, then the body of a node. A double click that nodeDoubleClick does not use goes on
// as a plain one.
void NodeSystemUi::leftButton(Pixel at, BaseContainer const& message) {
  bool const isAdding = message.GetInt32(QUALIFIERS) & Int32(QUALIFIER::Shift);
  SelectionMode const mode = isAdding ? SelectionMode::Toggle : SelectionMode::Replace;
  if (mHovered && message.GetBool(IS_DOUBLE_CLICK)) {
    mGraph.select(&mHovered->getNode(), mode);
    if (nodeDoubleClick(*mHovered)) return;
  }
  if (mHovered && mPointer.isConnector()) return portMouseDrag(*mHovered, at);
  if (mHighlighted) return pickUpConnection(at);

  if (!mHovered) {
    mGraph.select(nullptr, mode);
    regionSelectionDrag(LEFT, at);
    return;
  }
  mGraph.select(&mHovered->getNode(), mode);
  // A label folds its ports only if the press did not become a drag. mHovered is tested again
  // because it may have changed during nodeMouseDrag.
  if (!nodeMouseDrag(at) && mPointer.part == NodePart::Label && mHovered) mHovered->flipPortFoldStatus(mPointer.index);
}

// Near one of its ends a connection can be taken off there.
void NodeSystemUi::pickUpConnection(Pixel at) {
  // The parameter tells how far along the connection the click was. At 0.2 the source end comes
  // off and the drag goes on from the target's input; at 0.9 it goes on from the source's output;
  // at 0.5 nothing happens.
  constexpr float SOURCE_END = 0.4f, TARGET_END = 0.6f;
  // A copy, since mHighlighted can be replaced while the drag runs. mPointer is set by hand before
  // each drag, because the pointer lies on the line and not on the port.
  ConnectionInfo const connection = mHighlighted->connection;
  if (mHighlighted->parameter <= SOURCE_END) {
    mPointer = {NodePart::Input, connection.targetRow};
    portMouseDrag(*connection.targetNode, at);
  } else if (mHighlighted->parameter >= TARGET_END) {
    mPointer = {NodePart::Output, connection.sourceIndex};
    // A folded target port is unfolded before the drag begins. The lookup may give null, which
    // just skips this.
    PortInfo const* const port = connection.targetNode->getInputPortByIndex(connection.targetRow);
    if (port && port->flags.has(PortFlag::Folded)) connection.targetNode->flipPortFoldStatus(connection.targetRow);
    portMouseDrag(*connection.sourceNode, at);
  }
}

void NodeSystemUi::rightButton(Pixel at) {
  // What lies below the pointer is selected first, so the menu acts on it and not on an earlier
  // selection.
  mGraph.select(mHovered ? &mHovered->getNode() : nullptr, SelectionMode::Replace);
  if (mHovered) return nodePopupMenu(*mHovered);
  if (!regionSelectionDrag(RIGHT, at)) return;
  // After a region was drawn, the menu is that of the first selected node. With nothing selected,
  // the menu for new nodes opens instead.
  if (NodeGraph::Nodes const selected = mGraph.getSelected(); !selected.empty()) return nodePopupMenu(*selected[0]);

  // What is made now comes to the pointer.
  if (!mGraph.getView()) return;
  UndoHandle undo(*mGraph.getView(), UndoHandle::Mode::OwnGroup);
  // Carries a position but no target node, so processCreateMenuCommand does not take it for a
  // connection that waits for its port.
  mDragged = DraggedConnection{.pointer = {float(at.x), float(at.y)}};
  backgroundPopupMenu(undo.getRef());
  mDragged.reset();
}

// True tells leftButton that the click is used up; on other parts of the node it returns false.
bool NodeSystemUi::nodeDoubleClick(NodeSystemUiNode& node) {
  if (mPointer.part == NodePart::Preview)
    node.setFlag(PreviewHidden, !node.isFlagSet(PreviewHidden));
  else if (mPointer.part == NodePart::Head)
    node.setFlag(PortsFolded, !node.isFlagSet(PortsFolded));
  else
    return false;
  return true;
}

}
