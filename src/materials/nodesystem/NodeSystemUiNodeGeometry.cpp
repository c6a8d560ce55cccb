// Where a node and its connections lie, and what lies at a place.
#include "materials/nodesystem/NodeSystemUiNode.h"
#include "utils/C4DCanvas.h"

namespace Kestal::Nubrix::NodeSystem {

using namespace EditorNode;

// Moves add up in mTranslation until a call without Preview stores the sum. With X at 2, previews
// by 1 and 0.5 and a last call by 0 store 3.5.
void NodeSystemUiNode::translate(Vector2 delta, Flags<TranslationFlag> flags) {
  // With Reset the delta counts from the stored place, without it from the last preview. Reset
  // with a delta of 0 and no Preview therefore cancels a drag.
  if (flags.has(TranslationFlag::Reset)) {
    mTranslation = {};
    mIsDuplicatePreview = false;
  }
  mTranslation = mTranslation + delta;
  mIsDuplicatePreview = flags.has(TranslationFlag::Duplicate);
  if (flags.has(TranslationFlag::Preview)) return;
  // A move that ends where it began writes nothing to the node's data.
  if (mTranslation != Vector2()) {
    getData().SetFloat(X, readLength(getData(), X, 0) + mTranslation.x);
    getData().SetFloat(Y, readLength(getData(), Y, 0) + mTranslation.y);
  }
  mTranslation = {};
  mIsDuplicatePreview = false;
}

void NodeSystemUiNode::setFlag(Int32 flag, bool value) {
  // Needed for more than speed: setting PreviewHidden to the value it has would shift the node
  // again.
  if (isFlagSet(flag) == value) return;
  getData().SetBool(flag, value);
  if (flag != PreviewHidden) return;
  // The head shrinks or grows by PREVIEW_HEIGHT, so the top moves the opposite way and the sum of
  // both, where the rows begin, stays the same.
  getData().SetFloat(Y, readLength(getData(), Y, 0) + (value ? PREVIEW_HEIGHT : -PREVIEW_HEIGHT));
}

Vector2 NodeSystemUiNode::getPlace(bool isMoved) const {
  Vector2 const place(float(readLength(getData(), X, 0)), float(readLength(getData(), Y, 0)));
  return isMoved ? place + mTranslation : place;
}

float NodeSystemUiNode::getHeadHeight() const {
  return isFlagSet(PreviewHidden) ? TITLE_HEIGHT : TITLE_HEIGHT + PREVIEW_HEIGHT;
}

Box NodeSystemUiNode::getOuterBoundingBox() const {
  // An open node without inputs still gets one row, which leaves a place for its first output.
  float const rows = isFlagSet(PortsFolded) ? 0 : float(std::max(1, getShownPortCount()));
  // A node that is being duplicated stays at its stored place, one that is being moved follows the
  // mouse.
  Vector2 const place = getPlace(!mIsDuplicatePreview);
  return {place, place + Vector2(NODE_WIDTH, getHeadHeight() + rows * ROW_HEIGHT)};
}

Box NodeSystemUiNode::getInnerBoundingBox(InnerBoundingBoxType type) const {
  Box box;
  for (BaseList2D* each = getNode().GetDown(); each; each = each->GetNext()) {
    NodeSystemUiNode const* const node = cast(each);
    if (node && node->isShown() && (type == InnerBoundingBoxType::All || node->isSelected()))
      box.extend(node->getOuterBoundingBox());
  }
  return box;
}

ViewPlacement NodeSystemUiNode::getViewPlacement() const {
  // Scale and pan both use the limited zoom, so a stored value out of range cannot make them
  // disagree.
  float const zoom = std::clamp(float(readLength(getData(), Zoom, 1)), SMALLEST_ZOOM, LARGEST_ZOOM);
  float const scale = zoom * PIXELS_PER_UNIT;
  return {Vector2(float(readLength(getData(), PanX, 0)), float(readLength(getData(), PanY, 0))) * scale, scale};
}

NodePosition NodeSystemUiNode::classifyPosition(Vector2 units) const {
  Box const box = getOuterBoundingBox();
  // The left and upper edges belong to the node, the right and lower ones do not, so nodes that
  // touch do not both claim a place on the shared edge.
  if (units.x < box.min.x || units.x >= box.max.x || units.y < box.min.y || units.y >= box.max.y || !isShown())
    return {};
  Vector2 const place = units - box.min;
  float const head = getHeadHeight();

  // A folded node has no rows, so whatever is inside its box belongs to the head.
  if (place.y <= head || isFlagSet(PortsFolded)) {
    // The head is higher than the title only while the preview is shown; otherwise there is no
    // picture to hit.
    bool const isInPicture = head > TITLE_HEIGHT && place.y <= PREVIEW_HEIGHT;
    constexpr float PICTURE = 0.625f, TOP = 0.0375f, LEFT = (NODE_WIDTH - PICTURE) / 2;
    // Next to the picture it is the head. In the title row the left end, as wide as a connector
    // strip, counts as the preview too.
    bool const isSwitch = isInPicture
                              ? place.x >= LEFT && place.x < LEFT + PICTURE && place.y >= TOP && place.y < TOP + PICTURE
                              : place.x < CONNECTOR_WIDTH;
    return {isSwitch ? NodePart::Preview : NodePart::Head};
  }

  // The place is below the head here, so the row cannot be negative: two and a half rows further
  // down gives 2.
  int const row = int((place.y - head) / ROW_HEIGHT);
  bool const isPort = row < getShownPortCount();
  if (place.x < CONNECTOR_WIDTH) return isPort ? NodePosition{NodePart::Input, row} : NodePosition{NodePart::Body};
  // Outputs are tested against their own count, as they can exist in a row that has no input.
  if (place.x > NODE_WIDTH - CONNECTOR_WIDTH)
    return row < mOutputs.size() ? NodePosition{NodePart::Output, row} : NodePosition{NodePart::Body};
  return isPort ? NodePosition{NodePart::Label, row} : NodePosition{NodePart::Body};
}

// --- Connections

Vector2 NodeSystemUiNode::getConnectorPosition(int row, ViewPlacement const& view, bool isMoved) const {
  // Gives the left edge of the node. Row -1 comes out one row above the first connector, which is
  // in the title, so folded nodes need no case of their own.
  return view.toPixels(getPlace(isMoved) + Vector2(0, getHeadHeight() + CONNECTOR_INSET + float(row) * ROW_HEIGHT));
}
Vector2 NodeSystemUiNode::getInputPosition(int row, ViewPlacement const& view) const {
  return getConnectorPosition(row, view, !mIsDuplicatePreview);
}
Vector2 NodeSystemUiNode::getOutputPosition(int row, ViewPlacement const& view) const {
  return getInputPosition(row, view) + Vector2(NODE_WIDTH * view.scale, 0);
}

// The row in which a port can be seen: its own, that of the folded group around it, or -1, the title of a folded node.
// Empty: it is hidden.
Optional<int> NodeSystemUiNode::findVisibleRow(PortInfo const& port) const {
  int row = -1;
  // The nearest row on the way up wins: a port without a row, in a folded group in row 3, gives 3.
  // The walk goes on to the outermost group even then, because a hidden group further up hides the
  // port as well.
  for (PortInfo const* each = &port; each; each = each->parentIndex >= 0 ? &mInputs[each->parentIndex] : nullptr) {
    if (each->flags.has(PortFlag::Hidden)) return {};
    if (row < 0) row = each->row;
  }
  // Tested last, so that a hidden port has no connection at the title of a folded node either.
  return isFlagSet(PortsFolded) ? -1 : row;
}

void NodeSystemUiNode::processConnections(ViewPlacement const& view, ExcludedNodes const& sources,
                                          ConnectionVisitor const& visit, bool duplicatesOnly) const {
  if ((duplicatesOnly && !mIsDuplicatePreview) || !isShown()) return;
  BaseDocument const* const document = getNode().GetDocument();
  // For copies both ends lie at the moved place. Otherwise a node whose copy is dragged keeps its
  // connections at the stored place.
  auto const isMoved = [&](NodeSystemUiNode const& node) { return duplicatesOnly || !node.mIsDuplicatePreview; };
  for (PortInfo const& port : mInputs) {
    NodeSystemUiNode const* const source = cast(port.connectedNode.GetLink(document));
    if (!source || !sources.accepts(&source->getNode()) || !source->isShown()) continue;
    if (duplicatesOnly && !source->mIsDuplicatePreview) continue;
    Optional<int> const row = findVisibleRow(port);
    if (!row) continue;
    int const outputRow = source->isFlagSet(PortsFolded) ? -1 : 0;
    // This is the left edge of the source; the width of a node is added below to reach its output
    // side.
    Vector2 const from = source->getConnectorPosition(outputRow, view, isMoved(*source));
    visit(from + Vector2(NODE_WIDTH * view.scale, 0), getConnectorPosition(*row, view, isMoved(*this)), *row, port);
  }
}

// To the right it runs level; back to the left it makes a bow around the nodes.
NodeSystemUiNode::Tangents NodeSystemUiNode::resolveConnectionTangents(Vector2 from, Vector2 to, float scale) {
  // At a scale of 200 length is 100. From (300, 0) back to (240, 50), back is 60 and reach (100,
  // 60), so the control points are (400, 60) and (140, -10). If the target lies to the right, back
  // is 0 and both tangents are level.
  float const length = 0.5f * scale, back = std::clamp(from.x - to.x, 0.f, length);
  Vector2 const reach(length, from.y < to.y ? back : -back);
  return {from + reach, to - reach};
}

Optional<ConnectionHit> NodeSystemUiNode::classifyConnectionPosition(Vector2 pixel, ViewPlacement const& view,
                                                                     ExcludedNodes const& sources) const {
  // The scale divided by PIXELS_PER_UNIT is the zoom, so the reach is 6 pixels at zoom 1 and 4 at
  // 0.5.
  float const reach = view.scale / PIXELS_PER_UNIT * 4 + 2;
  PortInfo const* nearest = nullptr;
  int nearestRow = -1;
  C4DCanvas::CurveHit best{2 * reach, 0};
  processConnections(view, sources, [&](Vector2 from, Vector2 to, int row, PortInfo const& port) {
    auto const [atSource, atTarget] = resolveConnectionTangents(from, to, view.scale);
    auto const hit = C4DCanvas::checkBezierSelection(pixel, from, atSource, atTarget, to, reach);
    // Of two connections at the same distance the one visited first stays.
    if (!hit || hit->distance >= best.distance) return;
    best = *hit;
    nearest = &port;
    nearestRow = row;
  });
  // Row -1 means that the nearest connection ends at the title of a folded node or group without a
  // row, which gives no hit, even if another connection was in reach.
  if (!nearest || nearestRow < 0) return {};
  ConnectionInfo connection{cast(nearest->connectedNode.ForceGetLink()), 0, const_cast<NodeSystemUiNode*>(this),
                            nearestRow, nearest->id};
  return ConnectionHit{std::move(connection), best.parameter, best.distance};
}

}
