#include "cinema/src/views/ViewScene.h"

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

std::vector<ShownMesh> GetShownMeshes(BaseDocument& document) {
  std::vector<ShownMesh> meshes;
  for (ListedObject const& listed : RayWalk(&document, ShownIn::Views).objects) {
    if (!listed.object->IsInstanceOf(Opolygon)) continue;
    InstanceStep const* step = listed.step;
    Matrix const place = step ? step->toWorld * listed.object->GetMg() : listed.object->GetMg();
    while (step && step->outer) step = step->outer;
    BaseObject* object = step ? step->instance : listed.object;
    while (BaseObject* const generator = object->GetCacheParent()) object = generator;
    meshes.push_back({static_cast<PolygonObject const*>(listed.object), place, object});
  }
  return meshes;
}

Bool ProjectLine(BaseView::Projection const& view, Vector const& a, Vector const& b, std::pair<Vector, Vector>& line) {
  constexpr Float nearest = 1e-3;
  Float const depthA = (view.toCamera * a).z, depthB = (view.toCamera * b).z;
  Vector from = a, to = b;
  if (!view.parallel) {
    if (depthA < nearest && depthB < nearest) return false;
    Vector const cut = a + (b - a) * ((nearest - depthA) / (depthB - depthA));
    if (depthA < nearest) from = cut;
    if (depthB < nearest) to = cut;
  }
  line = {view.ToScreen(from), view.ToScreen(to)};
  return true;
}
