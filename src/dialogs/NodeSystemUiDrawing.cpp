/*
 * Draws the whole canvas anew for each message: grid, nodes with their connections, notes, then a
 * dragged connection and the selection rectangle on top. Nodes draw themselves; the order of the
 * passes decides what covers what, and it relies on the selected nodes being first in the graph's
 * list. What the nodes report while drawing is gathered, to schedule another redraw or to add the
 * preview of duplicates. Drag, highlight and region are only read here; the mouse handling sets
 * them.
 */
#include <algorithm>

#include "dialogs/MaterialNodeSystemDialog.h"
#include "dialogs/NodeSystemUi.h"
#include "utils/C4DCanvas.h"

namespace Kestal::Nubrix::NodeSystem {

using Status = NodeSystemUiNode::ConnectionStatus;
using Handling = NodeSystemUiNode::HighlightedHandling;
using Result = NodeSystemUiNode::DrawResult;

void NodeSystemUi::DrawMsg(Int32 x1, Int32 y1, Int32 x2, Int32 y2, BaseContainer const& message) {
  if (!mGraph.getView()) return GeUserArea::DrawMsg(x1, y1, x2, y2, message);
  C4DCanvas canvas(*this, x1, y1, x2, y2);
  // The canvas begins at the corner of the part to be drawn. Places in the area therefore have it
  // subtracted: with x1 at 100, pixel 130 is drawn at 30. The placement takes it into its origin
  // once, for all that is given in units.
  Vector2 const corner{float(x1), float(y1)};
  ViewPlacement view = mGraph.getPlacement();
  view.origin = view.origin + corner;

  canvas.setColor(RgbBytes{25, 25, 25});
  canvas.setBackgroundColor(RgbBytes{51, 51, 51});
  // The last column and row belong to the area, hence the 1: from 0 to 99 there are 100 pixels.
  canvas.drawGrid({0, 0}, {x2 - x1 + 1, y2 - y1 + 1}, view.origin, view.scale,
                  {.referenceSpacing = 320, .subdivisions = 5, .squaredFade = true});
  drawNodes(canvas, view);
  // Also true without any nodes; broken ones count as none.
  if (std::ranges::all_of(mGraph.getNodes(), &NodeSystemUiNode::isBroken)) drawHint(canvas, corner);
  drawHiddenCount(canvas, corner);
  if (mDragged) drawDraggedConnection(canvas, view, corner);
  if (!mRegion) return;
  canvas.setColor(RgbBytes{128, 128, 255});
  canvas.setPenWidth(1);
  canvas.setBackgroundColor(RgbaBytes{128, 128, 255, 32});
  canvas.drawRectangle({mRegion->start.x - x1, mRegion->start.y - y1}, {mRegion->end.x - x1, mRegion->end.y - y1});
}

// How to begin, while there is nothing.
void NodeSystemUi::drawHint(C4DCanvas& canvas, Vector2 corner) const {
  constexpr float INSET = 24, LETTERS = 13, LINE = 20;
  constexpr char const* LINES[] = {"Drop a material, a shader or an image here,", "or right-click to make a new one."};
  canvas.setColor(RgbBytes{160, 160, 160});
  Vector2 place = Vector2(INSET, INSET) - corner;
  for (char const* const line : LINES) {
    canvas.drawText(place, LETTERS, line);
    place.y += LINE;
  }
}

// They still act.
void NodeSystemUi::drawHiddenCount(C4DCanvas& canvas, Vector2 corner) const {
  constexpr float INSET = 10, LETTERS = 13;
  int count = 0;
  for (NodeSystemUiNode const* const node : mGraph.getNodes())
    count += node->isFlagSet(EditorNode::IsHidden) && !node->isBroken();
  if (!count) return;
  canvas.setColor(RgbBytes{220, 170, 80});
  // At a height of 400 the text is placed at 400 - 10 - 13 = 377, before the corner is taken off.
  canvas.drawText(Vector2(INSET, float(GetHeight()) - INSET - LETTERS) - corner, LETTERS,
                  IntToString(count) + (count == 1 ? " hidden node" : " hidden nodes"));
}

// From the back: connections between unselected nodes, these nodes, connections of the selected ones, and those.
void NodeSystemUi::drawNodes(C4DCanvas& canvas, ViewPlacement const& view) {
  NodeGraph::Nodes const nodes = mGraph.getNodes();
  ConnectionInfo const* const highlighted = mHighlighted ? &mHighlighted->connection : nullptr;
  // During a drag the highlighted connection is left out, as drawDraggedConnection draws the one
  // at the pointer.
  Handling const handling = mDragged ? Handling::Skip : Handling::Draw;
  ExcludedNodes selected;
  int selectedCount = 0;
  // Stops at the first unselected node, so a selected one behind it would be treated as
  // unselected.
  for (; selectedCount < nodes.size() && nodes[selectedCount]->isSelected(); ++selectedCount)
    selected.insert(OpaqueHandle(&nodes[selectedCount]->getNode()));
  for (int i = selectedCount; i < nodes.size(); ++i)
    nodes[i]->drawConnections(canvas, view, selected, Status::Usual, highlighted, handling);

  Flags<Result> results;
  auto const drawFromBack = [&](int first, int end) {
    // Runs from the end, so the first node of the list comes out on top. With 5 nodes of which 2
    // are selected, the order is 4, 3, 2 and later 1, 0.
    for (int i = end; i-- > first;) results = results | nodes[i]->draw(canvas, view);
  };
  drawFromBack(selectedCount, nodes.size());
  // Turns the set's meaning round: unselected nodes now draw just the connections that the first
  // pass left out, while selected ones exclude nothing.
  selected.inclusive = true;
  for (int i = nodes.size(); selectedCount && i-- > 0;)
    nodes[i]->drawConnections(canvas, view, i < selectedCount ? ExcludedNodes() : selected, Status::OfSelection,
                              highlighted, handling);
  drawFromBack(0, selectedCount);

  if (results.has(Result::PreviewOutdated)) mDialog.scheduleDelayedRedraw();
  // Duplicates come last, above the originals, and only if a node reported one while it was drawn.
  if (!results.has(Result::DuplicatePreview)) return;
  for (NodeSystemUiNode const* node : nodes)
    node->drawConnections(canvas, view, {}, Status::OfDuplicate, nullptr, Handling::Skip);
  for (int i = nodes.size(); i-- > 0;) nodes[i]->drawDuplicated(canvas, view);
}

// From connector to connector, or to the pointer.
void NodeSystemUi::drawDraggedConnection(C4DCanvas& canvas, ViewPlacement const& view, Vector2 corner) const {
  ConnectionInfo const& connection = mDragged->connection;
  Vector2 const inset(CONNECTOR_INSET * view.scale, 0);
  // Both ends begin at the pointer, and a fixed end replaces its own. With neither fixed they stay
  // equal, and nothing is drawn.
  Vector2 from = mDragged->pointer - corner, to = from;
  NodeSystemUiNode const *const source = connection.sourceNode, *const target = connection.targetNode;
  if (source && connection.sourceIndex >= 0) from = source->getOutputPosition(connection.sourceIndex, view) - inset;
  if (target && connection.targetRow >= 0) to = target->getInputPosition(connection.targetRow, view) + inset;
  if (from != to)
    NodeSystemUiNode::drawConnection(canvas, from, to, view.scale,
                                     mDragged->isRefused ? Status::Refused : Status::Dragged);
}

}
