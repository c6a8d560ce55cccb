#include "cinema/src/views/ViewScene.h"

#include <algorithm>
#include <limits>

#include "cinema/BaseDocument.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/NodeCore.h"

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

std::vector<ShownMesh> GetShownMeshes(RayWalk const& walk) {
  std::vector<ShownMesh> meshes;
  for (ListedObject const& listed : walk.objects) {
    Bool const isMesh = listed.object->IsInstanceOf(Opolygon);
    if (!isMesh && listed.type != RecordType::Floor) continue;
    InstanceStep const* step = listed.step;
    Matrix const place = step ? step->toWorld * listed.object->GetMg() : listed.object->GetMg();
    while (step && step->outer) step = step->outer;
    BaseObject* object = step ? step->instance : listed.object;
    while (BaseObject* const generator = object->GetCacheParent()) object = generator;
    auto const* const mesh = isMesh ? static_cast<PolygonObject const*>(listed.object) : nullptr;
    meshes.push_back({mesh, place, object, &listed});
  }
  return meshes;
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
  return behind > 0 && behind < 8 ? ScreenBox{-endless, -endless, endless, endless} : box;
}

Bool ProjectLine(BaseView::Projection const& view, Vector const& a, Vector const& b, std::pair<Vector, Vector>& line) {
  Float const depthA = (view.toCamera * a).z, depthB = (view.toCamera * b).z;
  Vector from = a, to = b;
  if (!view.parallel) {
    if (depthA < NearestDepth && depthB < NearestDepth) return false;
    Vector const cut = a + (b - a) * ((NearestDepth - depthA) / (depthB - depthA));
    if (depthA < NearestDepth) from = cut;
    if (depthB < NearestDepth) to = cut;
  }
  line = {view.ToScreen(from), view.ToScreen(to)};
  return true;
}
