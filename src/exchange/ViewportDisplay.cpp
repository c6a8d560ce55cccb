/*
 * Helps objects to show themselves in the host's views: it tells a view's evaluation from a
 * render's, makes a wireframe tag, and converts bounds and points to the host's types.
 */
#include "exchange/ViewportDisplay.h"

#include <vector>

#include "cinema/BaseDraw.h"
#include "cinema/BaseObject.h"
#include "cinema/C4DThread.h"
#include "cinema/NodeTypes.h"

namespace Kestal::Nubrix::ViewportDisplay {

bool isForViews(HierarchyHelp const* help) { return GeIsMainThread() && help && help->flags == BUILDFLAGS(0); }

NodePtr<BaseTag> makeWireTag() {
  constexpr Int32 USES_SHADING = 1007, SHADING = 1000, WIRE = 6;
  NodePtr<BaseTag> tag(BaseTag::Alloc(NodeType::DisplayTag));
  if (!tag) return tag;
  tag->GetDataInstance()->SetBool(USES_SHADING, true);
  tag->GetDataInstance()->SetInt32(SHADING, WIRE);
  return tag;
}

// A box that is not finite counts as a point at the origin, with radius 0. On an axis from -1 to 3
// the centre is 1 and the radius 2.
void getDimension(BoundingBox<Pos> const& box, ::Vector* centre, ::Vector* radius) {
  ::Vector const low = box.isFinite() ? vectorCast<::Vector>(box.min) : ::Vector();
  ::Vector const high = box.isFinite() ? vectorCast<::Vector>(box.max) : ::Vector();
  if (centre) *centre = (low + high) * 0.5;
  if (radius) *radius = (high - low) * 0.5;
}

void drawPoints(BaseDraw& view, BaseObject const& object, Stack<Pos> const& positions, int count, Float size,
                float const* colors) {
  if (count <= 0) return;
  std::vector<maxon::Vec3<Float32>> points;
  points.reserve(size_t(count));
  for (int i = 0; i < count; ++i) points.push_back({positions[i].x, positions[i].y, positions[i].z});
  // The points are in object space, so the view needs the object's matrix before it draws.
  view.UseMatrix(object.GetMg());
  view.UsePointSize(size);
  view.DrawPoints(count, points.data(), colors);
}

}
