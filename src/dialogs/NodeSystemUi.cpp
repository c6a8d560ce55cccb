/*
 * Ties the canvas to its graph: it gives new nodes their place, redraws when the graph has
 * changed, brings a material into sight and pastes. Places come from pixels, of a drag, the
 * pointer or the middle of the area, and are turned into units by the graph's placement. Changes
 * of nodes are followed by updateView, which brings the graph up to date before it redraws.
 */
#include "dialogs/NodeSystemUi.h"

#include "cinema/BaseMaterial.h"
#include "cinema/MainLoop.h"
#include "dialogs/MaterialNodeSystemDialog.h"
#include "materials/nodesystem/ViewFraming.h"

namespace Kestal::Nubrix::NodeSystem {

NodeSystemUi* NodeSystemUi::mLastMouseMoveUi = nullptr;

NodeSystemUi::NodeSystemUi(MaterialNodeSystemDialog& dialog, NodeGraph& graph) : mDialog(dialog), mGraph(graph) {
  mGraph.placeNewNodes([this] { return getNewCorner(); });
}

NodeSystemUi::~NodeSystemUi() {
  // Another canvas may have taken the pointer over by now; its entry stays.
  if (mLastMouseMoveUi == this) mLastMouseMoveUi = nullptr;
}

Bool NodeSystemUi::GetMinSize(Int32& w, Int32& h) {
  w = h = GuiPixels(250);
  return true;
}

void NodeSystemUi::updateView(Flags<UpdateViewFlag> flags, UndoHandleRef undo) {
  // The graph is asked first, as a set Redraw flag on the left would skip follow.
  if (mGraph.follow(undo) || flags.has(UpdateViewFlag::Redraw)) Redraw();
}

// The node's middle comes to the pointer of a drag, or its output, if an input waits for it; else into the middle.
Vector2 NodeSystemUi::getNewCorner() const {
  Vector2 const pixel = mDragged ? mDragged->pointer : getSize() * 0.5f;
  bool const isAwaited = mDragged && mDragged->connection.targetNode;
  // With the pointer at (10, 5) in units, the corner is (9.075, 4.05) for an awaited output, else
  // (9.5, 4.5625).
  return mGraph.getPlacement().toUnits(pixel) - (isAwaited ? Vector2(0.925f, 0.95f) : Vector2(0.5f, 0.4375f));
}

void NodeSystemUi::showWithSources(BaseMaterial& material) {
  NodeSystemUiNode* const node = mGraph.getOrCreateNode(material, nullptr);
  if (!node) return;
  updateView(UpdateViewFlag::Redraw, nullptr);  // makes the nodes of its textures
  mGraph.select(&node->getNode(), SelectionMode::Replace);
  Box box;
  for (NodeSystemUiNode const* const each : NodeGraph::getWithSources({node}))
    if (each->isShown()) box.extend(each->getOuterBoundingBox());
  revealBox(*mGraph.getViewNode(), box, getSize());
}

void NodeSystemUi::paste() {
  if (!mGraph.getView()) return;
  StopAllThreads();
  UndoHandle undo(*mGraph.getView(), UndoHandle::Mode::OwnGroup);
  Vector2 const place = mPointerPixel ? *mPointerPixel : getSize() * 0.5f;
  mClipboard.paste(mGraph, mGraph.getPlacement().toUnits(place), undo);
  updateView(UpdateViewFlag::Redraw, nullptr);
}

}
