#include "cinema/src/views/ViewScene.h"

#include "cinema/BaseDocument.h"
#include "cinema/NodeTypes.h"

namespace {
void Visit(BaseObject* object, Int32 parentMode, BaseDocument& document,
           std::function<void(BaseObject&)> const& visit) {
  Int32 const mode = GetShownMode(object, parentMode, ShownIn::Views);
  if (mode == ShownMode::On && IsShown(object, &document, ShownIn::Views)) visit(*object);
  for (BaseObject* child = object->GetDown(); child; child = child->GetNext()) Visit(child, mode, document, visit);
  BaseObject* const cache = object->GetDeformCache() ? object->GetDeformCache() : object->GetCache();
  if (cache) Visit(cache, mode, document, visit);
}
}

void VisitShownObjects(BaseDocument& document, std::function<void(BaseObject&)> const& visit) {
  for (BaseObject* object = document.GetFirstObject(); object; object = object->GetNext())
    Visit(object, ShownMode::On, document, visit);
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
