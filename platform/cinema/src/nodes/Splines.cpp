/*
 * Turns a spline object into a line object of straight pieces and registers both types. The
 * spline's segments are walked in order and sampled into one list of points and one of segments,
 * which are then copied into a newly allocated line. That line serves as the spline's cache and is
 * returned again until the object is marked dirty.
 */
#include "cinema/BaseTag.h"
#include "cinema/ObjectData.h"
#include "cinema/Registration.h"
#include "cinema/SplineObject.h"
#include "cinema/src/nodes/ParameterTable.h"

namespace {
using namespace Table;
constexpr Int32 stepsPerSpan = 8, bezier = 4;

constexpr Parameter splineParameters[] = {I(1000, 0, "Type", "Linear|4=Bezier"), B(1002, false, "Close Spline")};

// The cache of a spline: straight lines along it.
class SplineCurveData : public ObjectData {
 public:
  BaseObject* GetVirtualObjects(BaseObject* object, HierarchyHelp*) override {
    if (object->GetCache() && !object->IsDirty(Dirty::Data | Dirty::Cache | Dirty::Description))
      return object->GetCache();
    auto* spline = static_cast<SplineObject*>(object);
    Int32 const steps = spline->GetDataInstance()->GetInt32(1000) == bezier ? stepsPerSpan : 1;
    std::vector<Vector> points;
    std::vector<SplineSegment> segments;
    for (Int32 i = 0, first = 0; i < spline->GetSegmentCount(); ++i) {
      SplineSegment const segment = spline->GetSegment(i);
      if (segment.count == 0) continue;
      // A closed segment has one span more, leading back to its start, and does not repeat that
      // point. Four Bezier points give 32 pieces and 32 points when closed, 24 pieces and 25
      // points when open.
      Int32 const pieces = (segment.closed ? segment.count : segment.count - 1) * steps;
      Int32 const count = segment.closed ? pieces : pieces + 1;
      // A single open point has no pieces; it is sampled at 0, which avoids dividing by zero.
      for (Int32 k = 0; k < count; ++k)
        points.push_back(spline->GetPointAlong(segment, first, pieces ? Float(k) / pieces : 0));
      // GetPointAlong needs the index of the segment's first point among all the spline's points,
      // so this counts source points and not sampled ones.
      first += segment.count;
      segments.push_back({count, segment.closed});
    }
    // A spline without points has no cache, so it comes through here at each call.
    if (points.empty()) return nullptr;

    auto* line = static_cast<SplineObject*>(BaseObject::Alloc(NodeType::Line));
    if (!line || !line->Resize(Int32(points.size()))) {
      BaseList2D::Free(line);
      return nullptr;
    }
    std::copy(points.begin(), points.end(), line->EditPoints());
    line->SetSegments(segments.data(), Int32(segments.size()));
    line->SetName(object->GetName());
    return line;
  }
};
}

void RegisterSplines() {
  RegisterHostNode({.type = NodeType::Line, .base = NodeType::Object, .name = "Line", .create = Create<SplineObject>});
  RegisterHostNode({.type = NodeType::Spline,
                    .base = NodeType::Object,
                    .name = "Spline",
                    .info = PluginInfo::Object::Generator,
                    .parameters = splineParameters,
                    .alloc = Make<SplineCurveData>,
                    .create = Create<SplineObject>});
}
