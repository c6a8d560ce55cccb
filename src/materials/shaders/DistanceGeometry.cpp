/*
 * Flattens chosen scene objects into one list of triangles in world space. Collector walks the
 * hierarchy depth first and calls itself for children, caches and the targets of instances,
 * handing down the matrix at which each object is shown. The shapes it meets all end up in add,
 * where lines and points become triangles without area. The path of objects being visited is
 * shared by the whole walk and keeps instances from recursing without end.
 */
#include "materials/shaders/DistanceGeometry.h"

#include <algorithm>
#include <unordered_set>

#include "cinema/ModelingCommand.h"
#include "cinema/NodeTypes.h"
#include "cinema/PolygonObject.h"
#include "cinema/SplineObject.h"
#include "exchange/proxy/ProxyObject.h"
#include "utils/Converter.h"
#include "utils/InstanceWrapper.h"

namespace Kestal::Nubrix {

namespace {

// Keeps references to the selection and the callback, so both must outlive it.
class Collector {
 public:
  Collector(ExcludedNodes const& chosen, Function<void(BaseObject&)> const& followed)
      : mChosen(chosen), mFollowed(followed) {}

  // The children of a chosen object count only when they are chosen themselves; those of its caches always.
  void collect(BaseObject& object, Matrix const& place, bool isPart) {
    // Must be matched by the pop at the end; an early return in between would leave a stale object
    // on the path, and instances of it would be skipped.
    mPath.push_back(&object);
    if (isPart || mChosen.contains(&object)) {
      // The deformed cache comes first, since it holds the shape after the deformers.
      BaseObject* const cache = object.GetDeformCache() ? object.GetDeformCache() : object.GetCache();
      if (object.GetType() == ObjectType::Proxy)
        addProxy(object, place);
      else if (cache)
        collect(*cache, place * cache->GetMl(), true);
      else if (!object.HasBits(NodeBit::Control))
        addShape(object, place);
      // Runs whether or not there is a cache, as the originals have to be reported in both cases.
      if (object.GetType() == Oinstance) followInstance(static_cast<InstanceObject&>(object), place);
    }
    for (BaseObject* child = object.GetDown(); child; child = child->GetNext())
      collect(*child, place * child->GetMl(), isPart);
    mPath.pop_back();
  }

  ListPropertyValue<TriangleGeometry> getResult() const {
    ListPropertyValue<TriangleGeometry> list;
    list.appendItems(ArrayView<TriangleGeometry const>(mResult));
    return list;
  }

 private:
  // Those that only refer to their object have no cache.
  void followInstance(InstanceObject& instance, Matrix const& place) {
    tellOfOriginals(instance);
    BaseObject* const target = findShownObject(instance, instance.GetDocument());
    // A target on the path is being collected right now, as with an instance that lies inside its
    // own target. Following it would never end.
    bool const isCircle = std::ranges::find(mPath, target) != mPath.end();
    if (!target || isCircle) return;
    // The target's own matrix is not used: it appears where the instance stands.
    if (!instance.IsMultiInstance()) return collect(*target, place, true);
    // The matrices of the copies are in world space. This takes them from where the instance
    // really stands to where it is shown; if both are the same, it is the identity.
    Matrix const toPlace = place * ~instance.GetMg();  // other instances may show this one elsewhere
    for (Int32 i = 0; i < instance.GetInstanceCount(); ++i)
      collect(*target, toPlace * instance.GetInstanceMatrix(i), true);
  }

  // Caches hold copies, also of what an instance shows by way of others.
  void tellOfOriginals(BaseObject& instance) {
    BaseDocument const* const document = instance.GetDocument();
    BaseObject* original = mFollowed ? findLinkedObject(instance, document) : nullptr;
    // Stopping at an object seen before means that each is told of once, and it also ends circular
    // links: for A to B to A, the walk stops when B comes up again.
    for (; original && mOriginals.insert(original).second; original = findLinkedObject(*original, document))
      mFollowed(*original);
  }

  void addShape(BaseObject& object, Matrix const& place) {
    // Types not listed here add nothing. A camera counts as a single point.
    switch (object.GetType()) {
      case Opolygon:
        return addPolygons(static_cast<PolygonObject&>(object), place);
      case Osphere:
        return addSphere(object, place);
      case NodeType::Line:
        return addLines(static_cast<SplineObject&>(object), place);
      case Ocamera:
        return add(place.offset, place.offset, place.offset);
    }
  }

  void addPolygons(PolygonObject const& mesh, Matrix const& place) {
    Vector const* const points = mesh.GetPoints();
    // An index outside the points gives the zero vector instead of a read past the array.
    auto const getPoint = [&](Int32 i) { return i >= 0 && i < mesh.GetPointCount() ? place * points[i] : Vector(); };
    for (Int32 i = 0; i < mesh.GetPolygonCount(); ++i) {
      PolygonCorners const& polygon = mesh.GetPolygons()[i];
      Vector const a = getPoint(polygon.a), c = getPoint(polygon.c);
      add(a, getPoint(polygon.b), c);
      // A triangle repeats its third corner as the fourth; anything else is split along the
      // diagonal from a to c.
      if (polygon.c != polygon.d) add(c, getPoint(polygon.d), a);
    }
  }

  // Its cache only stands for the mesh.
  void addProxy(BaseObject& proxy, Matrix const& place) {
    ListPropertyValue<TriangleObject::Triangle> triangles;
    ListPropertyValue<CompressedPos> positions;
    if (!proxy.GetNodeData<ProxyObject>()->getTriangleData(proxy.GetDocument(), triangles, positions)) return;
    auto const getPoint = [&](int i) { return place * vectorCast<Vector>(positions[i]); };
    for (TriangleObject::Triangle const& triangle : triangles)
      add(getPoint(triangle.vertex[0]), getPoint(triangle.vertex[1]), getPoint(triangle.vertex[2]));
  }

  // One that was never evaluated.
  void addSphere(BaseObject& sphere, Matrix const& place) {
    constexpr Int32 MAKE_POLYGONS = 245;
    ModelingCommandData command;
    command.command = MAKE_POLYGONS;
    command.document = sphere.GetDocument();
    command.object = &sphere;
    // A sphere without a cache has no points to read, so the host is asked to make a mesh of it;
    // on failure it adds nothing.
    if (!SendModelingCommand(command) || command.result.empty()) return;
    if (command.result[0]->GetType() == Opolygon) addPolygons(static_cast<PolygonObject&>(*command.result[0]), place);
  }

  void addLines(SplineObject const& line, Matrix const& place) {
    Vector const* const points = line.GetPoints();
    Int32 first = 0;
    for (Int32 i = 0; i < line.GetSegmentCount() && first < line.GetPointCount(); ++i) {
      // A damaged line may claim more points than it has.
      SplineSegment const segment = line.GetSegment(i);
      // With 10 points, a segment that starts at 8 and claims 5 gets 2.
      Int32 const count = std::clamp(segment.count, 0, line.GetPointCount() - first);
      auto const addPart = [&](Int32 from, Int32 to) {
        Vector const start = place * points[first + from];
        add(start, start, place * points[first + to]);
      };
      for (Int32 k = 1; k < count; ++k) addPart(k - 1, k);
      // Three points give the pieces 0-1 and 1-2, and a closed segment adds 2-0.
      if (segment.closed && count > 0) addPart(count - 1, 0);
      first += count;
    }
  }

  // Stores one corner and the two edges from it, so a line from p to q is kept as p, zero and q -
  // p.
  void add(Vector const& a, Vector const& b, Vector const& c) {
    Pos const corner = Converter::toPos(a);
    mResult.push_back({corner, Converter::toPos(b) - corner, Converter::toPos(c) - corner});
  }

  ExcludedNodes const& mChosen;
  Function<void(BaseObject&)> const& mFollowed;
  Stack<BaseObject*> mPath;
  std::unordered_set<BaseObject*> mOriginals;
  Stack<TriangleGeometry> mResult;
};

}

ListPropertyValue<TriangleGeometry> collectDistanceGeometry(BaseDocument& document, ExcludedNodes const& objects,
                                                            Function<void(BaseObject&)> const& followed) {
  Collector collector(objects, followed);
  // Starts from the world matrix of each top object; further down, local matrices are multiplied
  // onto it.
  for (BaseObject* object = document.GetFirstObject(); object; object = object->GetNext())
    collector.collect(*object, object->GetMg(), false);
  return collector.getResult();
}

}
