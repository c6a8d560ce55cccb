// What lasts until the button is released. Meanwhile the host goes on: undo, edits and the end of the document may come
// between two steps, so every step looks for its nodes anew.
#include <cmath>

#include "cinema/C4DThread.h"
#include "cinema/MainLoop.h"
#include "cinema/WorldContainer.h"
#include "dialogs/MaterialNodeSystemDialog.h"
#include "dialogs/NodeSystemUi.h"
#include "materials/nodesystem/ConnectionEditing.h"
#include "materials/nodesystem/NodeCopies.h"

namespace Kestal::Nubrix::NodeSystem {

using namespace EditorNode;
using Translation = NodeSystemUiNode::TranslationFlag;

// --- The loop

NodeSystemUi::DragEnd NodeSystemUi::handleMouseDrag(Int32 channel, Pixel start, Flags<MouseDragFlag> flags,
                                                    DragStep const& step) {
  constexpr Int32 TABLET = 1005, TABLET_JITTER = 6, JITTER = 2, POLL = 5;
  // A drag within a drag is refused here, before the scope exists, so the outer one keeps its
  // flag.
  if (!mGraph.getView() || std::exchange(mIsDragging, true)) return DragEnd::Cancelled;
  // Clears the flag on each way out of the loop.
  struct Scope {
    ~Scope() { isDragging = false; }
    bool& isDragging;
  } const scope{mIsDragging};
  BaseContainer const* const preferences = WorldPreferences();
  double const threshold = preferences && preferences->GetBool(TABLET) ? TABLET_JITTER : JITTER;
  bool const tellsQualifier = flags.has(MouseDragFlag::TellsQualifier);
  MOUSEDRAGFLAGS hostFlags{};
  if (!flags.has(MouseDragFlag::HidePointer)) hostFlags |= MOUSEDRAGFLAGS::DONTHIDEMOUSE;
  if (tellsQualifier) hostFlags |= MOUSEDRAGFLAGS::NOMOVE;
  MouseDragStart(channel, start.x, start.y, hostFlags);

  // Stays so until the first step; a release before the threshold is therefore a click.
  DragEnd end = DragEnd::Clicked;
  QUALIFIER qualifier{};
  double x = 0, y = 0;  // not yet told
  for (;;) {
    double dx = 0, dy = 0;
    BaseContainer state;
    MOUSEDRAGRESULT const result = MouseDrag(&dx, &dy, &state);
    // The view may vanish between two calls. MouseDragEnd is due in either case, and a drag that
    // finished just then still returns its result, so callers look for the view again.
    if (result != MOUSEDRAGRESULT::CONTINUE || !mGraph.getView()) {
      MouseDragEnd();
      return result == MOUSEDRAGRESULT::FINISHED ? end : DragEnd::Cancelled;
    }
    // Subtracting turns the sign of the host's deltas round. The steps rely on it: positions add
    // dx and dy, the pan subtracts them.
    x -= dx;
    y -= dy;
    auto const now = QUALIFIER(state.GetInt32(FourCC("ipqa")));
    // Up to the first step the movement since the start has to reach the threshold on one axis;
    // later any movement will do. At a threshold of 2, two deltas of 1 make no step and then one
    // of 2, so nothing is lost. Once dragging, a changed qualifier also makes a step with the
    // pointer at rest, if the caller wants to know.
    bool const isStep = end == DragEnd::Dragged ? x || y || (tellsQualifier && now != qualifier)
                                                : std::abs(x) >= threshold || std::abs(y) >= threshold;
    if (!isStep) {
      // Keeps the loop from spinning while nothing happens; what has been summed up stays for the
      // next round.
      GeSleep(POLL);
      continue;
    }
    // Read for each step, as a step may change the zoom. At 160 pixels per unit, 8 pixels become
    // 0.05 units.
    double const scale = flags.has(MouseDragFlag::InPixels) ? 1 : 1 / mGraph.getPlacement().scale;
    end = DragEnd::Dragged;
    qualifier = now;
    // The sums are emptied as they are handed over, so each movement is told once.
    step(std::exchange(x, 0) * scale, std::exchange(y, 0) * scale, now);
  }
}

NodeSystemUi::DragEnd NodeSystemUi::handleMouseDrag(Int32 channel, Flags<MouseDragFlag> flags, DragStep const& step) {
  BaseContainer state;
  // Without a readable mouse state there is no place to start from, and the step is not called.
  if (!ReadInput(FourCC("mous"), channel, state)) return DragEnd::Cancelled;
  Int32 x = state.GetInt32(FourCC("ipvx")), y = state.GetInt32(FourCC("ipvy"));
  GlobalToLocal(&x, &y);
  return handleMouseDrag(channel, {x, y}, flags, step);
}

// Takes the pointer's own place where the host reports it, and otherwise adds the deltas. These
// lose their fractions, 2.7 counting as 2, so they must be in pixels: both callers drag with
// InPixels. If the place cannot be converted, the position stays as it was.
void NodeSystemUi::addDeltaToPosition(Pixel& position, double dx, double dy) const {
  BaseContainer state;
  Int32 x, y;
  if (ReadInput(FourCC("mous"), 1, state) && state.GetInt32(FourCC("ipva"))) {
    x = state.GetInt32(FourCC("ipvx"));
    y = state.GetInt32(FourCC("ipvy"));
    if (GlobalToLocal(&x, &y)) position = {x, y};
  } else {
    position = {position.x + int(dx), position.y + int(dy)};
  }
}

// --- The view

void NodeSystemUi::startDraggingMove(Int32 channel) {
  dragView([&] {
    return handleMouseDrag(channel, MouseDragFlag::HidePointer, [this](double dx, double dy, QUALIFIER) {
      BaseContainer& data = *mGraph.getView()->GetDataInstance();
      // The pan is the place in units at the area's left edge. It goes against the pointer so that
      // the content goes along: from 3, a movement of 0.5 to the right leads to 2.5. The loop has
      // checked the view just before the step.
      data.SetFloat(PanX, readLength(data, PanX, 0) - dx);
      data.SetFloat(PanY, readLength(data, PanY, 0) - dy);
      Redraw();
    });
  });
}

void NodeSystemUi::startDraggingScale(Int32 channel, Optional<Pixel> centre) {
  Pixel const fixed = centre ? *centre : Pixel(GetWidth() / 2, GetHeight() / 2);
  dragView([&] {
    return handleMouseDrag(channel, MouseDragFlag::HidePointer, [this, fixed](double dx, double dy, QUALIFIER) {
      constexpr float DOUBLINGS_PER_UNIT = 0.25f;
      // Right and up enlarge, as y grows downwards. In one step, 2 units to the right and 2 up
      // give 2 - (-2) = 4, times 0.25 one doubling.
      updateZoom(fixed, float(dx - dy) * DOUBLINGS_PER_UNIT);
      Redraw();
    });
  });
}

// Cancelled, the view is as it was.
void NodeSystemUi::dragView(Function<DragEnd()> const& drag) {
  if (!mGraph.getView()) return;
  // A copy of the values, since the steps write into the view's own container.
  BaseContainer const former = *mGraph.getView()->GetDataInstance();
  if (drag() != DragEnd::Cancelled || !mGraph.getView()) return;
  // Only what these drags change is put back; other settings of the view may have been edited
  // meanwhile.
  for (Int32 const id : {Zoom, PanX, PanY}) mGraph.getView()->GetDataInstance()->SetData(id, former.GetData(id));
  Redraw();
}

void NodeSystemUi::updateZoom(Pixel centre, float doublings) {
  BaseContainer& data = *mGraph.getView()->GetDataInstance();
  ViewPlacement const view = mGraph.getPlacement();
  Vector2 const pixel{float(centre.x), float(centre.y)}, fixed = view.toUnits(pixel);
  // Limited before the pan is derived from it; at a limit the content therefore does not slide
  // away.
  float const zoom = std::clamp(std::exp2(doublings) * view.scale / PIXELS_PER_UNIT, SMALLEST_ZOOM, LARGEST_ZOOM);
  // Chosen so that the pixel shows the same place as before. With a pan of 1 and 100 pixels per
  // unit, pixel 200 shows 1 + 2 = 3; at 200 pixels per unit the pan becomes 3 - 1 = 2.
  Vector2 const pan = fixed - pixel * (1 / (zoom * PIXELS_PER_UNIT));
  data.SetFloat(Zoom, zoom);
  data.SetFloat(PanX, pan.x);
  data.SetFloat(PanY, pan.y);
}

// --- Nodes

bool NodeSystemUi::nodeMouseDrag(Pixel start) {
  // Set anew by each step, so the last state of Ctrl decides between moving and copying.
  bool isCopying = false;
  DragEnd const end =
      handleMouseDrag(1, start, MouseDragFlag::TellsQualifier, [&](double dx, double dy, QUALIFIER qualifier) {
        isCopying = Has(qualifier, QUALIFIER::Ctrl);
        Flags<Translation> flags = Translation::Preview;
        if (isCopying) flags = flags | Translation::Duplicate;
        for (NodeSystemUiNode* const node : mGraph.getSelected()) node->translate({float(dx), float(dy)}, flags);
        Redraw();
      });
  // Takes the preview back from all nodes, not just the selected ones, because the selection may
  // have changed during the drag. Only a click returns false; a cancelled drag counts as handled.
  if (end != DragEnd::Dragged || !mGraph.getView()) {
    for (NodeSystemUiNode* const node : mGraph.getNodes()) node->translate({}, Translation::Reset);
    return end != DragEnd::Clicked;
  }

  UndoHandle undo(*mGraph.getView(), UndoHandle::Mode::OwnGroup);
  if (isCopying) return duplicateSelected(undo), true;
  for (NodeSystemUiNode* const node : mGraph.getSelected()) {
    // The undo has to record the node before translate changes it.
    undo.addUndo(UNDOTYPE::CHANGE_SMALL, &node->getNode());
    node->translate({}, {});
  }
  return true;
}

void NodeSystemUi::duplicateSelected(UndoHandle& undo) {
  StopAllThreads();
  // Kept from before the copying, so that the reset below reaches the originals whatever is
  // selected then.
  NodeGraph::Nodes const originals = mGraph.getSelected();
  // Gets no offset of its own, so it has to run while the originals still carry the previewed one;
  // only afterwards are they reset.
  copyNodes(originals, *mGraph.getView(), undo);
  for (NodeSystemUiNode* const node : originals) node->translate({}, Translation::Reset);
  updateView(UpdateViewFlag::Redraw, undo.getRef());
}

bool NodeSystemUi::regionSelectionDrag(Int32 channel, Pixel start) {
  // While this is set, DrawMsg draws the rectangle.
  mRegion = Region{start, start};
  DragEnd const end = handleMouseDrag(channel, start, MouseDragFlag::InPixels, [this](double dx, double dy, QUALIFIER) {
    addDeltaToPosition(mRegion->end, dx, dy);
    Redraw();
  });
  Region const region = *mRegion;
  mRegion.reset();
  if (end == DragEnd::Cancelled) return false;

  ViewPlacement const view = mGraph.getPlacement();
  // Both corners extend the box, so the direction of the drag does not matter: from x 200 to x 80
  // it spans 80 to 200. A mere click gives a box without size at its place.
  Box box;
  for (Pixel const corner : {region.start, region.end}) {
    Vector2 const place = view.toUnits({float(corner.x), float(corner.y)});
    box.extend({place, place});
  }
  for (NodeSystemUiNode* const node : mGraph.getNodes()) {
    if (!node->isShown() || !box.overlaps(node->getOuterBoundingBox())) continue;
    // Puts the node at the front of the view's list. Drawing relies on the selected nodes coming
    // first there.
    node->getNode().InsertUnder(mGraph.getView());
    node->getNode().SetBits(NodeBit::Selected);
  }
  mDialog.selectedNodeChanged({});
  return true;
}

// --- Connections

void NodeSystemUi::portMouseDrag(NodeSystemUiNode& node, Pixel start) {
  // Dragging from an output looks for an input, and the other way round. The end at this node
  // stays; the other is loose.
  bool const findsInput = mPointer.part == NodePart::Output;
  Optional<ConnectionInfo> pickedUp;
  if (mHighlighted) pickedUp = mHighlighted->connection;
  // Both ends name this node for now; updateDraggedConnection clears the loose one before the loop
  // starts.
  ConnectionInfo connection{&node, mPointer.index, &node, mPointer.index, 0};
  if (pickedUp) connection.targetPortId = pickedUp->targetPortId;
  if (!findsInput) {
    PortInfo const* const port =
        pickedUp ? node.getInputPortById(connection.targetPortId) : node.getInputPortByIndex(mPointer.index);
    // Nothing can be connected to a group or a disabled input. Nothing has been set yet, so there
    // is nothing to clear up.
    if (!port || port->isGroup() || port->flags.has(PortFlag::Disabled)) return;
    connection.targetPortId = port->id;
  }

  mDragged = DraggedConnection{.connection = connection, .pointer = {float(start.x), float(start.y)}};
  updateDraggedConnection(findsInput);
  Pixel pointer = start;
  DragEnd const end = handleMouseDrag(1, start, MouseDragFlag::InPixels, [&](double dx, double dy, QUALIFIER) {
    addDeltaToPosition(pointer, dx, dy);
    mDragged->pointer = {float(pointer.x), float(pointer.y)};
    if (classifyMousePosition(pointer.x, pointer.y)) updateDraggedConnection(findsInput);
    Redraw();
  });
  if (end == DragEnd::Dragged && mGraph.getView()) {
    // Once more, since the document may have changed after the last step and finishConnection acts
    // on these ends.
    updateDraggedConnection(findsInput);
    finishConnection(pickedUp, findsInput);
  }
  mDragged.reset();
  mHighlighted.reset();
  // With the drag gone, what lies below the pointer is determined afresh.
  classifyMousePosition(pointer.x, pointer.y);
  Redraw();
}

void NodeSystemUi::finishConnection(Optional<ConnectionInfo> const& pickedUp, bool findsInput) {
  ConnectionInfo& connection = mDragged->connection;
  // A refused end counts as incomplete, so a picked-up connection that is dropped there is
  // removed.
  bool isComplete = !mDragged->isRefused && connection.isComplete();
  if (findsInput && !isComplete) mDragged->opener.open(nullptr, -1);
  // Dropped where it came from, it leaves before an undo step is begun.
  if (pickedUp && isComplete && connection.isSame(*pickedUp)) return;

  StopAllThreads();
  UndoHandle undo(*mGraph.getView(), UndoHandle::Mode::OwnGroup);
  // Taken from input B to input C, a connection keeps its output and is rewired. Taken at B to
  // another output, it has a different source and is created for B.
  if (pickedUp) {
    if (!isComplete)
      removeConnection(*pickedUp, undo);
    else if (connection.sourceNode == pickedUp->sourceNode && connection.sourceIndex == pickedUp->sourceIndex)
      rewireConnection(*pickedUp, connection, undo);
    else
      createConnection(connection, undo);
  } else {
    // Dropped on the background, an input asks what to connect with it.
    NodeSystemUiNode* const target = connection.targetNode;
    PortInfo const* const port = target && !findsInput ? target->getInputPortById(connection.targetPortId) : nullptr;
    BaseList2D* const attached = port ? target->getAttachedNode() : nullptr;
    if (!isComplete && !mDragged->isRefused && attached && !mHovered) {
      // mDragged has to last through the menu: from it getNewCorner learns the pointer's place and
      // that an input waits for the new node's output. No choice leaves the source null, and
      // nothing is connected.
      connection.sourceNode = backgroundPopupMenuForDraggedConnection(*attached, *port, undo.getRef());
      connection.sourceIndex = 0;
      isComplete = connection.isComplete();
    }
    if (!isComplete) return;
    createConnection(connection, undo);
  }
  updateView(UpdateViewFlag::Redraw, undo.getRef());
}

// Its loose end is where the pointer is.
void NodeSystemUi::updateDraggedConnection(bool findsInput) {
  // Clears the loose end first and sets it again only if the place below the pointer passes each
  // check. Early returns thus leave it at the pointer, marked as refused only where a connector is
  // there but does not fit.
  if (!mDragged) return;
  ConnectionInfo& connection = mDragged->connection;
  EditorNodeLink& end = findsInput ? connection.targetNode : connection.sourceNode;
  NodeSystemUiNode* const node = mHovered;
  mDragged->isRefused = false;
  end = nullptr;

  bool isOverInput = node && mPointer.part == NodePart::Input && mPointer.index >= 0;
  // A change of the groups moves rows, so the pointer's row has to be found again before it is
  // used.
  if (mDragged->opener.open(node, findsInput && isOverInput ? mPointer.index : -1)) {
    classifyMousePosition(int(mDragged->pointer.x), int(mDragged->pointer.y));  // other groups have folded
    isOverInput = mHovered && mPointer.part == NodePart::Input && mPointer.index >= 0;
  }
  (findsInput ? connection.targetRow : connection.sourceIndex) = mPointer.index;
  if (!node) return;
  bool const isSnapping = !findsInput && node->getOutputPorts().size() == 1;  // anywhere on a node with one output
  if (isSnapping) {
    connection.sourceIndex = 0;
  } else if (mPointer.isConnector() && isOverInput != findsInput) {
    mDragged->isRefused = true;
    return;
  } else if (!mPointer.isConnector()) {
    return;
  }

  // Set provisionally, as the checks below need both ends; each failure clears it again.
  end = node;
  NodeSystemUiNode* const source = connection.sourceNode;
  NodeSystemUiNode* const target = connection.targetNode;
  PortInfo const* port = nullptr;
  if (target)
    port = findsInput ? target->getInputPortByIndex(connection.targetRow)
                      : target->getInputPortById(connection.targetPortId);
  // Guards the index into the output ports below.
  bool const hasOutput =
      source && connection.sourceIndex >= 0 && connection.sourceIndex < source->getOutputPorts().size();
  if (!port || !hasOutput) {
    end = nullptr;
    return;
  }
  // The row is only where the port was found; from here on the id names it.
  if (findsInput) connection.targetPortId = port->id;
  PortDataType const& output = source->getOutputPorts()[connection.sourceIndex].dataType;
  if (port->flags.has(PortFlag::Disabled) || !output.canBeAssignedTo(port->id, port->dataType, source, target)) {
    mDragged->isRefused = true;
    end = nullptr;
  }
}

}
