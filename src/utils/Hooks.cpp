/*
 * Runs two kinds of requests to the user: for objects, through the host's pick session, and for a
 * point, answered from the clicks that answerPoint is given. Each kind keeps its pending request
 * in static state. For a point, the object under the pixel is turned into triangles in its own
 * space, and the view's ray is cut with them.
 */
#include "utils/Hooks.h"

#include <array>

#include "cinema/AtomArray.h"
#include "cinema/BaseDocument.h"
#include "cinema/Collider.h"
#include "cinema/ModelingCommand.h"
#include "cinema/NodeTypes.h"
#include "cinema/PolygonObject.h"
#include "utils/NodeUtils.h"

namespace {

// The host keeps the session's address while it runs.
struct ObjectPick {
  AutoAlloc<AtomArray> picked;
  PickSessionDataStruct session{picked, nullptr, nullptr, false};
  BaseLink document;  // in which the user is asked

  static ObjectPick& get() {
    static ObjectPick pick;
    return pick;
  }
};

struct PointPick {
  PickSessionDataHandler::PointCallback callback = nullptr;  // null: nobody waits for a point
  void* userData = nullptr;
} gPointPick;

// Where the view's ray through the pixel first meets the object.
PickedPointData findPoint(BaseObject& object, BaseDraw const& view, Int32 x, Int32 y) {
  constexpr Int32 CURRENT_STATE_TO_OBJECT = 245;
  ModelingCommandData command;
  command.document = object.GetDocument();
  command.object = &object;
  command.command = CURRENT_STATE_TO_OBJECT;
  if (!SendModelingCommand(command) || command.result.empty()) return {};

  // All its polygons, in its own space.
  Matrix const toObject = ~object.GetMg();
  std::vector<std::array<Vector, 3>> triangles;
  constexpr int WITH_CHILDREN = 1;
  for (Kestal::Nubrix::Detail::C4DNodeIterator part(command.result.front(), WITH_CHILDREN); part; ++part) {
    if (!(*part)->IsInstanceOf(Opolygon)) continue;
    auto const& mesh = static_cast<PolygonObject const&>(**part);
    Matrix const place = toObject * mesh.GetMg();
    for (Int32 i = 0; i < mesh.GetPolygonCount(); ++i) {
      PolygonCorners const& polygon = mesh.GetPolygons()[i];
      Vector const a = place * mesh.GetPoints()[polygon.a], c = place * mesh.GetPoints()[polygon.c];
      triangles.push_back({a, place * mesh.GetPoints()[polygon.b], c});
      // A triangle repeats its third corner as the fourth. Corners 0, 1, 2, 3 give the triangles
      // 0, 1, 2 and 0, 2, 3, while 0, 1, 2, 2 gives just the first.
      if (polygon.c != polygon.d) triangles.push_back({a, c, place * mesh.GetPoints()[polygon.d]});
    }
  }
  AutoAlloc<ColliderCache> cache;
  // The id is the index in `triangles`, by which the loop over the hits finds the corners again.
  for (Int32 i = 0; i < Int32(triangles.size()); ++i)
    cache->AddTriangle(triangles[i][0], triangles[i][1], triangles[i][2], i);

  PickedPointData point;
  Vector const origin = toObject * view.ScreenToWorld(x, y, 0);
  // Two depths at the same pixel give the ray. Both points are moved into the object's space
  // before they are subtracted, so that distances are in its units even if it is scaled.
  Vector const direction = (toObject * view.ScreenToWorld(x, y, 1) - origin).GetNormalized();
  std::vector<Int32> hits;
  AutoAlloc<ColliderEngine> engine;
  engine->Ray(*cache, origin, direction, point.distance, hits);
  for (Int32 const hit : hits) {
    auto const& [a, b, c] = triangles[hit];
    Vector const normal = Cross(b - a, c - a);
    // Where the ray meets the triangle's plane: a plane at z = 5, seen from z = 0 along z, gives
    // 5. The length of the normal cancels out.
    Float const distance = Dot(normal, a - origin) / Dot(normal, direction);
    // The order of the hits is not relied on: the nearest one wins.
    if (distance < point.distance) point = {&object, origin + direction * distance, distance};
  }
  return point;
}

}

void PickSessionDataHandler::StartObjectPickSession(ObjectCallback callback, void* userData, bool multi,
                                                    BaseDocument* document) {
  if (!document) document = GetActiveDocument();
  ObjectPick& pick = ObjectPick::get();
  // The session struct is reused and the host holds its address, so the running session has to end
  // before the struct is filled anew. This happens even when there is no document for the new
  // request.
  if (BaseList2D* const former = pick.document.ForceGetLink())
    static_cast<BaseDocument*>(former)->StopPickSession(true);
  if (!document) return;
  pick.picked->Flush();
  pick.document.SetLink(document);
  pick.session = {pick.picked, callback, userData, multi};
  document->StartPickSession(&pick.session);
}

void PickSessionDataHandler::StartPointPickSession(PointCallback callback, void* userData) {
  // Who waited before hears that nothing was hit, as with objects.
  PointPick const former = std::exchange(gPointPick, {callback, userData});
  // The new request is already in place, so a callback that asks again replaces it.
  if (former.callback) former.callback({}, former.userData);
}

void PickSessionDataHandler::StopPickSession(BaseDocument* document) {
  gPointPick = {};
  if (!document) document = GetActiveDocument();
  if (document) document->StopPickSession(true);
}

bool PickSessionDataHandler::isPointWanted() { return gPointPick.callback; }

bool PickSessionDataHandler::answerPoint(BaseDocument& document, BaseDraw& view, Int32 x, Int32 y) {
  PointPick const asked = std::exchange(gPointPick, {});  // the answer may ask for the next one
  if (!asked.callback) return false;
  constexpr Int32 RADIUS = 5;
  AutoAlloc<AtomArray> hits;
  PickedPointData point;
  // The search reaches around the pixel, but the ray goes through the pixel itself, so an object
  // beside it may yield no point. The callback runs in any case, with a null object if nothing was
  // met, and the click counts as used.
  if (ViewportSelect::PickObject(&view, &document, x, y, RADIUS, 0, *hits))
    point = findPoint(static_cast<BaseObject&>(*hits->At(0)), view, x, y);
  asked.callback(point, asked.userData);
  return true;
}
