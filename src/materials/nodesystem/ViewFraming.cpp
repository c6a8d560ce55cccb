/*
 * Places a view by writing its zoom and the graph position of its top left corner, so that a box
 * lies in the middle of the area.
 */
#include "materials/nodesystem/ViewFraming.h"

namespace Kestal::Nubrix::NodeSystem {

static void showBox(NodeSystemUiNode& view, Box const& box, Vector2 area, float largestZoom) {
  Vector2 const size = box.max - box.min, middle = (box.min + box.max) * 0.5f;
  // Divides by the size, so callers turn away empty boxes first. A 400 x 100 box in 800 x 600
  // pixels gets min(2, 6) = 2 pixels per unit.
  float const fitting = std::min(area.x / size.x, area.y / size.y) / PIXELS_PER_UNIT;
  float const zoom = std::clamp(fitting, SMALLEST_ZOOM, largestZoom);
  Vector2 const corner = middle - area * (0.5f / (zoom * PIXELS_PER_UNIT));
  view.getData().SetFloat(EditorNode::Zoom, zoom);
  view.getData().SetFloat(EditorNode::PanX, corner.x);
  view.getData().SetFloat(EditorNode::PanY, corner.y);
}

void frameBox(NodeSystemUiNode& view, Box const& box, Vector2 area) {
  if (!box.isEmpty()) showBox(view, box, area, LARGEST_ZOOM);
}

void revealBox(NodeSystemUiNode& view, Box const& box, Vector2 area) {
  if (box.isEmpty()) return;
  ViewPlacement const placement = view.getViewPlacement();
  Vector2 const first = placement.toPixels(box.min), last = placement.toPixels(box.max);
  bool const isSeen = first.x >= 0 && first.y >= 0 && last.x <= area.x && last.y <= area.y;
  // The present zoom is the upper limit: the view moves, and zooms out only if the box needs it.
  if (!isSeen) showBox(view, box, area, placement.scale / PIXELS_PER_UNIT);
}

}
