/*
 * Chooses between a wire, a corner and a base input by the distance from the shading point to the
 * edges and corners of the triangle it lies in. prepareForRendering settles units and switches
 * into mPrepared and has to run before the queries. getPlace measures with a Ruler and returns the
 * input to evaluate, along with the offset from the middle of the wire. Color and mono use the
 * input alone; bump also leans the surface by that offset.
 */
#include "tintora/WireframeMap.h"

#include "tintora/MapMath.h"

namespace Kestal {

namespace {

// Ways from the shading point to edges and corners: in the world, or as they are seen, across the ray.
class Ruler {
 public:
  Ruler(IShadeContext const& context, bool isInPixels) : mContext(context), mPoint(context.getWorldPosition()) {
    // In world units mLook stays zero, and isInWorld relies on that. toCorner then returns the way
    // unchanged.
    if (isInPixels) mLook = vectorCast<Pos>(context.getRay().direction);
  }
  // Ways start at the shading point, so for the methods below it is the origin.
  Pos getWay(Pos const& target) const { return vectorCast<Pos>(vectorCast<WorldPos>(target) - mPoint); }
  // Takes out the part along the ray, which needs a direction of length 1.
  Pos toCorner(Pos const& way) const { return way - mLook * dot(way, mLook); }
  // In the world this is the nearest point of the segment: from (-1, 1, 0) to (3, 1, 0) the
  // clamped factor is 4 / 16 = 0.25, giving (0, 1, 0). In pixels it is the way across the ray to
  // the line through both ends. An edge without length, or one seen end on, counts as its start.
  Pos toEdge(Pos const& start, Pos const& end) const {
    Pos const edge = end - start, across = cross(edge, mLook);
    if (isInWorld()) {
      float const square = dot(edge, edge);
      return square > 0 ? start + edge * MapMath::clamp01(-dot(start, edge) / square) : start;
    }
    float const square = dot(across, across);
    return square > 0 ? across * (dot(start, across) / square) : toCorner(start);
  }
  float measure(Pos const& way) const {
    if (isInWorld()) return getLength(way);
    // Mirrors and glass show it elsewhere, about as large.
    if (mContext.getRayDepth() > 0) return getLength(way) / mContext.getPixelToWorldRatio({}, 1);
    Vector2 const from = mContext.unprojectPoint({}), to = mContext.unprojectPoint(mPoint + vectorCast<WorldPos>(way));
    return std::hypot(to.x - from.x, to.y - from.y);
  }

 private:
  bool isInWorld() const { return mLook == Pos(); }
  IShadeContext const& mContext;
  WorldPos mPoint;
  Pos mLook;
};

}

void WireframeMap::prepareForRendering() const {
  bool const isInPixels = data.widthSpace.get() == WidthSpace::Pixels;
  // Only the widths in the chosen unit are kept; a kind that is switched off gets width 0, which
  // getPlace skips.
  float const edge = isInPixels ? data.edgePixels.get() : data.edgeWorld.get();
  float const vertex = isInPixels ? data.vertexPixels.get() : data.vertexWorld.get();
  mPrepared = {ColorOrMap::Evaluator(data.wireColor.get()),
               ColorOrMap::Evaluator(data.baseColor.get()),
               ColorOrMap::Evaluator(data.vertexColor.get()),
               isInPixels,
               data.allEdges.get(),
               data.edges.get() ? edge : 0,
               data.vertices.get() ? vertex : 0,
               data.roundness.get()};
}

// The color in the result points into mPrepared, so it must not be kept across another
// prepareForRendering.
WireframeMap::Place WireframeMap::getPlace(IShadeContext const& context) const {
  Prepared const& p = mPrepared;
  Place const base{&p.base, {}};
  if (context.getHitType() != HitType::Surface || context.isIsolatedMapRenderStrict()) return base;
  auto const triangle = context.getTriangleVertices();
  if (!triangle) return base;
  Ruler const ruler(context, p.isInPixels);
  Pos corners[3];
  for (int i = 0; i < 3; ++i) corners[i] = ruler.getWay((*triangle)[i]);

  // The nearest of what reaches the point, with half its width.
  Place place = base;
  // Distances are counted in half widths, so 1 is the border. At width 0.3 an edge 0.06 away has
  // 0.06 * 2 / 0.3 = 0.4 and is drawn.
  float nearest = 1;
  auto const offer = [&](ColorOrMap::Evaluator const& color, Pos const& way, float width) {
    float const distance = ruler.measure(way) * 2 / width;
    if (distance >= nearest) return;
    nearest = distance;
    // The way leads to the edge, so the minus turns it to point from the middle to the shading
    // point, with the distance as its length. The lower bound avoids 0 / 0 right on the edge.
    place = {&color, way * (-distance / std::max(getLength(way), 1e-20f))};
  };
  // Corners lie on top of edges.
  if (p.vertexWidth > 0)
    for (Pos const& corner : corners) offer(p.vertex, ruler.toCorner(corner), p.vertexWidth);
  // A corner that reaches the point ends the search; otherwise a nearer edge would cover it.
  if (place.color == &p.vertex || !(p.edgeWidth > 0)) return place;
  // Bit i stands for the edge opposite corner i: a mask of 5 shows the edges 1-2 and 0-1. Without
  // the property all edges are shown.
  auto const* const visible = static_cast<uint8_t const*>(context.getUserPropertyImpl(1, VISIBLE_EDGES));
  for (int i = 0; i < 3; ++i) {
    bool const isShown = p.allEdges || !visible || *visible >> i & 1;
    if (isShown) offer(p.wire, ruler.toEdge(corners[(i + 1) % 3], corners[(i + 2) % 3]), p.edgeWidth);
  }
  return place;
}

RgbAlpha WireframeMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  return MapMath::finite(getPlace(context).color->evalColor(context, cache));
}
MonoAlpha WireframeMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  return MapMath::meanOf(evalColorImpl(context, cache));
}
Dir WireframeMap::evalBumpImpl(IShadeContext const& context, MapCache* cache) const {
  auto const [color, fromMiddle] = getPlace(context);
  Dir const bump = color->evalBump(context, cache), normal = context.getNormal(NormalType::Shading);
  // Away from the middle, along the surface.
  Dir const lean = vectorCast<Dir>(fromMiddle);
  // Removing the part along the normal keeps the lean within the surface. On the base input
  // fromMiddle is zero, so its bump stays as it is.
  return MapMath::finite(bump + (lean - normal * dot(lean, normal)) * mPrepared.roundness);
}

}
