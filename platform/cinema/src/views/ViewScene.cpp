/*
 * Turns a document into what views draw: its visible objects, the meshes and floors of a ray walk
 * with their places, and boxes and lines in pixels. GetShownMeshes also marks the meshes to be
 * drawn as wires, whose edges GetEdges collects. GetScreenBox and ProjectLine both leave out what
 * is nearer than NearestDepth in perspective. No state is kept between calls.
 */
#include "cinema/src/views/ViewScene.h"

#include <algorithm>
#include <limits>
#include <span>

#include "cinema/BaseDocument.h"
#include "cinema/BaseTag.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/NodeCore.h"

// The first mode on the way up that isn't AsParent decides, so a child that is On shows even under
// a parent that is off. Without such a mode the object counts as on.
static Bool IsSwitchedOn(BaseObject const& object) {
  for (BaseObject const* each = &object; each; each = each->GetUp())
    if (Int32 const mode = each->GetEditorMode(); mode != ShownMode::AsParent) return mode == ShownMode::On;
  return true;
}

void VisitDrawnObjects(BaseDocument& document, std::function<void(BaseObject&)> const& visit) {
  auto const look = [&](BaseList2D& node) {
    if (node.GetKind() != NodeType::Object) return true;
    auto& object = static_cast<BaseObject&>(node);
    if (NodeCore::DrawsItself(object) && IsSwitchedOn(object) && IsShown(&object, &document, ShownIn::Views))
      visit(object);
    return true;
  };
  NodeCore::Walk(&document.GetList(NodeType::Object), look, NodeCore::HasDrawing);
}

// The nearest display tag that is in use decides, be it on the object or above it.
static Bool IsWire(BaseObject const& object) {
  constexpr Int32 usesShading = 1007, shading = 1000, wire = 6;
  for (BaseObject const* each = &object; each; each = GetAbove(each))
    if (BaseTag* const tag = each->GetTag(NodeType::DisplayTag); tag && tag->GetDataInstance()->GetBool(usesShading))
      return tag->GetDataInstance()->GetInt32(shading) == wire;
  return false;
}

std::vector<ShownMesh> GetShownMeshes(RayWalk const& walk) {
  std::vector<ShownMesh> meshes;
  for (ListedObject const& listed : walk.objects) {
    Bool const isMesh = listed.object->IsInstanceOf(Opolygon);
    if (!isMesh && listed.type != RecordType::Floor) continue;
    InstanceStep const* step = listed.step;
    // Taken from the innermost step, before the loop below moves on to the outermost one, whose
    // instance stands in the document.
    Matrix const place = step ? step->toWorld * listed.object->GetMg() : listed.object->GetMg();
    while (step && step->outer) step = step->outer;
    BaseObject* object = step ? step->instance : listed.object;
    while (BaseObject* const generator = object->GetCacheParent()) object = generator;
    auto const* const mesh = isMesh ? static_cast<PolygonObject const*>(listed.object) : nullptr;
    meshes.push_back({mesh, place, object, &listed, isMesh && IsWire(*listed.object)});
  }
  return meshes;
}

// Needs a mesh, which floors don't have; GetShownMeshes never marks those as wire.
std::vector<std::pair<Vector, Vector>> GetEdges(ShownMesh const& shown) {
  std::vector<std::pair<Int32, Int32>> edges;
  for (PolygonCorners const& polygon :
       std::span(shown.mesh->GetPolygons(), std::size_t(shown.mesh->GetPolygonCount()))) {
    // The first corner is repeated to close the ring. A triangle 5, 2, 7, 7 gives 2-5, 2-7 and
    // 5-7, as 7-7 is dropped; minmax makes a shared edge equal from both sides.
    Int32 const corners[] = {polygon.a, polygon.b, polygon.c, polygon.d, polygon.a};
    for (Int32 i = 0; i < 4; ++i)
      if (corners[i] != corners[i + 1]) edges.push_back(std::minmax({corners[i], corners[i + 1]}));
  }
  std::ranges::sort(edges);
  edges.erase(std::unique(edges.begin(), edges.end()), edges.end());

  std::vector<std::pair<Vector, Vector>> lines;
  lines.reserve(edges.size());
  Vector const* const points = shown.mesh->GetPoints();
  for (auto const& [a, b] : edges) lines.emplace_back(shown.place * points[a], shown.place * points[b]);
  return lines;
}

ScreenBox GetScreenBox(PolygonRun const& run, BaseView::Projection const& fromObject) {
  constexpr Float endless = std::numeric_limits<Float>::infinity();
  ScreenBox box{endless, endless, -endless, -endless};
  Int32 behind = 0;
  for (Float const x : {run.low.x, run.high.x})
    for (Float const y : {run.low.y, run.high.y})
      for (Float const z : {run.low.z, run.high.z}) {
        Vector const corner = fromObject.ToScreen({x, y, z});
        if (!fromObject.parallel && corner.z < NearestDepth) {
          ++behind;
          continue;
        }
        box = {std::min(box.left, corner.x), std::min(box.top, corner.y), std::max(box.right, corner.x),
               std::max(box.bottom, corner.y)};
      }
  // With some corners behind, the others don't bound what is drawn, so the box is endless. With
  // all eight behind it stays inverted, which GetPixels turns into an empty area.
  return behind > 0 && behind < 8 ? ScreenBox{-endless, -endless, endless, endless} : box;
}

Bool ProjectLine(BaseView::Projection const& view, Vector const& a, Vector const& b, std::pair<Vector, Vector>& line) {
  Float const depthA = (view.toCamera * a).z, depthB = (view.toCamera * b).z;
  Vector from = a, to = b;
  if (!view.parallel) {
    if (depthA < NearestDepth && depthB < NearestDepth) return false;
    // Equal depths get here just when both ends are in front, and then cut isn't used. From depth
    // -1 to 1 the factor is 1.001 / 2 = 0.5005.
    Vector const cut = a + (b - a) * ((NearestDepth - depthA) / (depthB - depthA));
    if (depthA < NearestDepth) from = cut;
    if (depthB < NearestDepth) to = cut;
  }
  line = {view.ToScreen(from), view.ToScreen(to)};
  return true;
}
