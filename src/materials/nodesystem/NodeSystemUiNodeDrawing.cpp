/*
 * Paints an editor node and the connections that end in it, and words the tip for what is cut off
 * or disabled. A node is clipped by its outer bounding box, then body, preview and ports are
 * painted from the same top left corner, and flags tell the caller what came of it. Sizes are in
 * units and become pixels by the scale of the view, so a change here has to be matched in the hit
 * test of the geometry. Connections take their ends and tangents from the geometry code, which
 * also uses them to find a connection under the mouse.
 */
#include "cinema/GuiColors.h"
#include "materials/nodesystem/INodePortsHandler.h"
#include "materials/nodesystem/NodeSystemUiNode.h"
#include "materials/nodesystem/PreviewCache.h"
#include "utils/C4DCanvas.h"

namespace Kestal::Nubrix::NodeSystem {

using namespace EditorNode;

namespace {

constexpr RgbaBytes HEAD{35, 35, 35, 255}, STRIP{46, 46, 46, 255}, BLACK{0, 0, 0, 255};
constexpr RgbBytes BODY{51, 51, 51}, OUTLINE{15, 15, 15}, HOVERED{153, 153, 153}, OUTDATED{255, 0, 0};
constexpr RgbBytes TEXT{229, 229, 229}, FAINT_TEXT{128, 128, 128}, TRIANGLE{100, 100, 100}, INSIDE{46, 46, 46};

constexpr float CONNECTOR_SIZE = 0.075f;  // also of the texts beside them
constexpr Vector2 NAME_SIZE(NODE_WIDTH - 0.25f, 0.1f);

// Where the name of a port begins.
float getLabelStart(PortInfo const& port) { return 0.255f + float(port.depth) * 0.0625f; }
// Each level of depth takes 0.0625 from the width, so a nested name still ends before the strip of
// the outputs. Drawing and tip both measure with this; if they differed, a cut name could lack its
// tip.
Vector2 getLabelSize(PortInfo const& port) {
  return {NODE_WIDTH - CONNECTOR_WIDTH - getLabelStart(port), CONNECTOR_SIZE};
}

// By ConnectionStatus
constexpr RgbBytes CONNECTION_COLORS[] = {{160, 160, 160}, {200, 200, 200}, {230, 230, 230},
                                          {230, 230, 230}, {155, 42, 42},   {200, 200, 200}};

// Groups carry the subtype -1 and so get the grey at the end, unlike 0, which has a colour of its
// own.
RgbBytes getPortColor(Int32 type) {
  switch (type) {
    case NodeType::Shader:
      return {237, 106, 60};
    case NodeType::Material:
      return {171, 60, 237};
    case 0:
      return {60, 237, 194};
  }
  return {149, 149, 149};
}

// Around the place where the mouse finds it.
void drawConnector(C4DCanvas& canvas, Int32 type, bool isConnected, Vector2 middle, float scale) {
  RgbBytes const color = getPortColor(type);
  // At least one pixel, so a connector does not vanish when zoomed out. At a scale of 200 the size
  // is 15, and a middle at 100 gives the pixels 93 to 107, as both corners belong to the circle.
  int const size = std::max(1, int(CONNECTOR_SIZE * scale));
  int const x = int(std::floor(middle.x - float(size - 1) / 2)), y = int(std::floor(middle.y - float(size - 1) / 2));
  float const pen = 0.00625f * scale;
  canvas.setColor(color);
  canvas.setPenWidth(pen > 0.25f ? pen : -1);
  canvas.setBackgroundColor(C4DCanvas::lerpColor(color, INSIDE, isConnected ? 0.4f : 0.8f));
  canvas.drawCircle({x, y}, {x + size - 1, y + size - 1});
}

// Points down when the group is open, else to the right.
void drawTriangle(C4DCanvas& canvas, Vector2 corner, float scale, bool isOpen) {
  // At a scale of 200 base is 9 and depth 4, so the five lines span 9, 7, 5, 3 and 1: each starts
  // one pixel further in and ends one pixel earlier. An open group stacks them downwards, a folded
  // one side by side to the right.
  int const base = int(0.045f * scale), depth = int(0.0225f * scale);
  canvas.disablePen();
  canvas.setBackgroundColor(TRIANGLE);
  for (int i = 0; i <= depth; ++i) {
    Pixel const from(int(corner.x) + i, int(corner.y) + i), along(base - 2 * i, 0);
    if (along.x < 0) break;
    if (isOpen)
      canvas.drawRectangle(from, {from.x + along.x, from.y});
    else
      canvas.drawRectangle({int(corner.x) + i, int(corner.y) + i}, {int(corner.x) + i, int(corner.y) + base - i});
  }
}

}

// The flag for a dragged copy is set before clipping, so the caller learns of the copy even if the
// node itself lies outside the canvas. Drawn is added only after the clipping test.
Flags<NodeSystemUiNode::DrawResult> NodeSystemUiNode::draw(C4DCanvas& canvas, ViewPlacement const& view) {
  Flags<DrawResult> result;
  if (!isShown()) return result;
  if (mIsDuplicatePreview) result = DrawResult::DuplicatePreview;
  Box const box = getOuterBoundingBox();
  // The last pixel inside the box, since the shapes include their lower right corner. The ports
  // get the edge itself back by adding 1.
  Vector2 const topLeft = view.toPixels(box.min), bottomRight = view.toPixels(box.max) - Vector2(1, 1);
  // Leaving here also means that no preview is requested for a node outside the clipping area.
  if (!canvas.checkClipping(topLeft, bottomRight)) return result;
  result = result | DrawResult::Drawn;

  drawBody(canvas, topLeft, bottomRight, view.scale);
  if (!drawPreview(canvas, topLeft, view.scale)) result = result | DrawResult::PreviewOutdated;
  if (!isFlagSet(PortsFolded)) drawPorts(canvas, topLeft, bottomRight.x + 1, view.scale);
  return result;
}

Flags<NodeSystemUiNode::DrawResult> NodeSystemUiNode::drawDuplicated(C4DCanvas& canvas, ViewPlacement const& view) {
  // While the flag is set, the bounding box stays at the stored place. Clearing it makes draw()
  // use the place with the translation, where the copy will lie. It has to be set again
  // afterwards, or the drag would go on as a move of the node itself.
  if (!std::exchange(mIsDuplicatePreview, false)) return {};
  auto const result = draw(canvas, view);
  mIsDuplicatePreview = true;
  return result;
}

void NodeSystemUiNode::drawBody(C4DCanvas& canvas, Vector2 topLeft, Vector2 bottomRight, float scale) const {
  bool const isFolded = isFlagSet(PortsFolded), hasPreview = !isFlagSet(PreviewHidden);
  C4DCanvas::RoundedRectangleParams shape;
  int const radius = int(0.0625f * scale);
  for (int& each : shape.radii) each = radius;
  // A folded node is all head, with square lower corners. An open one gets its head as a thick top
  // border and the connector strips as side borders, so these widths must agree with
  // getHeadHeight() and CONNECTOR_WIDTH.
  if (isFolded) {
    shape.radii[C4DCanvas::BottomLeft] = shape.radii[C4DCanvas::BottomRight] = 0;
  } else {
    shape.borders[C4DCanvas::Top] = {HEAD, getHeadHeight() * scale};
    shape.borders[C4DCanvas::Right] = shape.borders[C4DCanvas::Left] = {STRIP, CONNECTOR_WIDTH * scale};
  }
  shape.first = C4DCanvas::Top;
  shape.second = C4DCanvas::Left;
  isFolded ? canvas.setBackgroundColor(HEAD) : canvas.setBackgroundColor(BODY);

  bool const isHovered = getNode().HasBits(NodeBit::Hovered);
  if (isSelected())
    canvas.setColor(isHovered ? C4DCanvas::lerpColor(GuiColor::SelectedOutline, HOVERED, 0.4f)
                              : C4DCanvas::resolveColor(GuiColor::SelectedOutline));
  else
    canvas.setColor(isHovered ? HOVERED : OUTLINE);
  canvas.setPenWidth(0.00875f * scale);
  canvas.drawRoundedRectangle({int(topLeft.x), int(topLeft.y)}, {int(bottomRight.x), int(bottomRight.y)}, shape);

  canvas.setColor(TEXT);
  // The title row lies below the preview, so the name moves down by the same height that
  // getHeadHeight() adds.
  float const nameTop = hasPreview ? 0.0375f + PREVIEW_HEIGHT : 0.0375f;
  canvas.drawEllipsedText(topLeft + Vector2(0.1875f, nameTop) * scale, NAME_SIZE * scale, getNode().GetName());
}

// False: a newer picture is on its way.
bool NodeSystemUiNode::drawPreview(C4DCanvas& canvas, Vector2 topLeft, float scale) const {
  bool const isSmall = isFlagSet(PreviewHidden);
  constexpr float SIDE = 0.625f, SMALL_SIDE = 0.1125f;
  constexpr Pixel RENDERED(200, 200), SMALL_RENDERED(36, 36);
  int const side = int((isSmall ? SMALL_SIDE : SIDE) * scale);
  Vector2 const place = topLeft + (isSmall ? Vector2(0.01875f, 0.04375f) * scale + Vector2(1, 0)
                                           : Vector2((NODE_WIDTH - SIDE) / 2, 0.075f) * scale);
  // Too small to be seen, so nothing is requested and the preview does not count as outdated. A
  // small picture at a scale of 8 would have a side of 0.9, cut to 0.
  if (side < 1) return true;
  Pixel const first(int(place.x), int(place.y)), last(first.x + side - 1, first.y + side - 1);

  BaseList2D* const attached = getAttachedNode();
  // Without a material or shader this state remains, which gives a black square with no red frame
  // and no report of an outdated preview.
  PreviewCache::Preview preview{.state = PreviewCache::State::UpToDate};
  if (attached)
    preview = PreviewCache::getOrRequestPreview(*attached, {side, side}, isSmall ? SMALL_RENDERED : RENDERED);
  // Picture and state are independent: a bitmap that is already outdated is still drawn, and gets
  // the red frame below.
  if (preview.bitmap) {
    canvas.drawImage(first, *preview.bitmap);
  } else {
    canvas.disablePen();
    canvas.setBackgroundColor(BLACK);
    canvas.drawRectangle(first, last);
  }
  if (preview.state == PreviewCache::State::UpToDate) return true;
  canvas.disableBackgroundColor();
  canvas.setColor(OUTDATED);
  canvas.setPenWidth(std::max(1.f, 0.0125f * scale));
  canvas.drawRectangle(first, last);
  return false;
}

void NodeSystemUiNode::drawPorts(C4DCanvas& canvas, Vector2 topLeft, float right, float scale) const {
  BaseDocument const* const document = getNode().GetDocument();
  // The same height as in getConnectorPosition(), so that connections meet their connectors.
  // Inputs and outputs share these rows, both counted from 0.
  auto const getMiddle = [&](int row) {
    return topLeft.y + (getHeadHeight() + CONNECTOR_INSET + float(row) * ROW_HEIGHT) * scale;
  };
  for (int row = 0; row < getShownPortCount(); ++row) {
    PortInfo const& port = *getInputPortByIndex(row);
    float const middle = getMiddle(row), top = middle - CONNECTOR_SIZE / 2 * scale;
    // Triangle and name move right together with depth: at depth 2 the triangle starts at 0.3125
    // and the name at 0.38.
    float const column = topLeft.x + (0.1875f + float(port.depth) * 0.0625f) * scale;
    if (port.isGroup()) {
      bool const isOpen = !port.flags.has(PortFlag::Folded);
      drawTriangle(canvas, {column, top + (isOpen ? 0.02625f : 0.015f) * scale}, scale, isOpen);
    }
    // Resolved in the document at each drawing, so a link that finds no node there shows as an
    // open connector.
    bool const isConnected = port.connectedNode.GetLink(document);
    drawConnector(canvas, port.dataType.subtype, isConnected, {topLeft.x + CONNECTOR_INSET * scale, middle}, scale);

    bool const isFaint = port.flags.has(PortFlag::Disabled) || port.flags.has(PortFlag::SwitchedOff);
    canvas.setColor(isFaint ? FAINT_TEXT : TEXT);
    canvas.drawEllipsedText({topLeft.x + getLabelStart(port) * scale, top}, getLabelSize(port) * scale, port.name);
  }
  // Connections are stored at the input they end in, so an output has no link to ask and is
  // painted as unconnected.
  for (int i = 0; i < mOutputs.size(); ++i)
    drawConnector(canvas, mOutputs[i].dataType.subtype, false, {right - CONNECTOR_INSET * scale, getMiddle(i)}, scale);
}

::String NodeSystemUiNode::getTip(NodePosition const& place, float scale) const {
  bool const isPort = place.part == NodePart::Input || place.part == NodePart::Label;
  PortInfo const* const port = isPort ? getInputPortByIndex(place.index) : nullptr;
  BaseList2D* const attached = getAttachedNode();
  // The reason for a disabled port goes before the test for room, so it is given even if the name
  // can be read in full.
  if (port && port->flags.has(PortFlag::Disabled) && attached)
    return port->name + ": " + INodePortsHandler::getHandlerFor(*attached, {})->explainDisabled(port->id);
  if (!port && place.part != NodePart::Head) return {};

  ::String const text = port ? port->name : getNode().GetName();
  // Measuring text needs a canvas, so a bitmap of one pixel serves for this one question and is
  // freed right after it.
  GeClipMap* map = GeClipMap::Alloc();
  bool const isCut = !C4DCanvas(*map, 1, 1).hasRoomFor(text, (port ? getLabelSize(*port) : NAME_SIZE) * scale);
  GeClipMap::Free(map);
  return isCut ? text : ::String();
}

// --- Connections

void NodeSystemUiNode::drawConnections(C4DCanvas& canvas, ViewPlacement const& view, ExcludedNodes const& sources,
                                       ConnectionStatus status, ConnectionInfo const* highlighted,
                                       HighlightedHandling handling) const {
  // Port ids are compared below without their node, so a highlighted connection that ends
  // elsewhere has to be dropped first, or a port with the same id here would light up.
  if (highlighted && highlighted->targetNode != this) highlighted = nullptr;
  auto const drawOne = [&](Vector2 from, Vector2 to, int, PortInfo const& port) {
    bool const isHighlighted = highlighted && port.id == highlighted->targetPortId;
    if (isHighlighted && handling == HighlightedHandling::Skip) return;
    drawConnection(canvas, from, to, view.scale, isHighlighted ? ConnectionStatus::Highlighted : status);
  };
  // The status for copies also selects what is visited: just connections whose two ends are being
  // duplicated.
  processConnections(view, sources, drawOne, status == ConnectionStatus::OfDuplicate);
}

void NodeSystemUiNode::drawConnection(C4DCanvas& canvas, Vector2 from, Vector2 to, float scale,
                                      ConnectionStatus status) {
  auto const [atSource, atTarget] = resolveConnectionTangents(from, to, scale);
  // A Bézier curve stays within the hull of its four control points, so the box around them is
  // enough for clipping, including the bow of a connection that runs back.
  Box box{from, from};
  for (Vector2 const point : {atSource, atTarget, to}) box.extend({point, point});
  if (!canvas.checkClipping(box.min, box.max)) return;
  canvas.setPenWidth(std::clamp(0.00625f * scale, 0.2f, 1.f));
  // The status is the index, so the table of colours has to keep the order and length of
  // ConnectionStatus.
  canvas.setColor(CONNECTION_COLORS[int(status)]);
  canvas.drawBezier(from, atSource, atTarget, to);
}

}
