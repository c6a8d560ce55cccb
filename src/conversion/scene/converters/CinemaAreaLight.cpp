// The host's own area lights in renders: the host makes a surface of the light's shape, and it shines.
#include "cinema/BaseDocument.h"
#include "cinema/ModelingCommand.h"
#include "cinema/NodeTypes.h"
#include "cinema/PolygonObject.h"
#include "conversion/scene/converters/Converters.h"
#include "conversion/scene/converters/RenderAreaLight.h"
#include "conversion/scene/definitions/lights/CinemaLight.h"
#include "dataobjects/FillList.h"
#include "lights/LightObjectGeometry.h"
#include "nubrixcore/Scene.h"
#include "renderer/utils/EnhancedRayLight.h"
#include "utils/Converter.h"
#include "utils/Defaults.h"
#include "utils/Logging.h"

namespace Conversion {

using namespace Kestal::Nubrix;
using Kestal::efficientlyFillList;
using Light = Lights::Cinema::Light;
using Materials::Nubrix::LightMaterial;

namespace {

// --- surfaces ---

// An object of the host and how it is squeezed; zero: not at all, and it is as large as the light's axes.
struct Primitive {
  // Zero means that there is nothing to build; addPrimitive then gives up with an area of 0.
  Int32 type = 0;
  std::vector<Default> parameters;
  ::Vector scale;
};

Primitive getPrimitive(Light::Area const& area) {
  constexpr Int32 DISC_RADIUS = 1161, PLANE_WIDTH = 1230, PLANE_HEIGHT = 1231, SPHERE_RADIUS = 1110, SPHERE_KIND = 1112,
                  CYLINDER_RADIUS = 5000, CYLINDER_HEIGHT = 5005, CUBE_SIZE = 1100;
  constexpr Int32 HEMISPHERE = 5;
  Default const alongX{1300, 0}, alongY{1300, 2}, alongZ{1300, 4};
  Float const x = area.sizeX, y = area.sizeY, z = area.sizeZ;
  using enum Light::Shape;
  switch (area.shape) {
    case Disc:
      // The disc is round, so x sets the radius and the scale makes the ellipse: x = 200 and y =
      // 100 give a radius of 100 and a y scale of 0.5.
      return {NodeType::Disc, {{DISC_RADIUS, x / 2}, alongZ}, {1, y / x, 1}};
    case Rectangle:
      return {NodeType::Plane, {{PLANE_WIDTH, x}, {PLANE_HEIGHT, y}, alongZ}, {}};
    case Sphere:
      // The same in three axes: sizes of 200, 100 and 50 give a radius of 100 and a scale of (1,
      // 0.5, 0.25).
      return {Osphere, {{SPHERE_RADIUS, x / 2}, alongZ}, {1, y / x, z / x}};
    case Cylinder:
      return {NodeType::Cylinder, {{CYLINDER_RADIUS, x / 2}, {CYLINDER_HEIGHT, z}, alongZ}, {1, y / x, 1}};
    case Cube:
      // Depth and height change places in the cube's size: 10, 20, 30 become (10, 30, 20). All
      // three sizes are parameters, so no scale is needed.
      return {Ocube, {{CUBE_SIZE, ::Vector(x, z, y)}, alongZ}, {}};
    case Hemisphere:
      return {Osphere, {{SPHERE_RADIUS, x / 2}, {SPHERE_KIND, HEMISPHERE}, alongY}, {1, y / x, z / x}};
    case LyingCylinder:
      // Here y sets the radius, so the scale is relative to y and squeezes z alone: y = 20 and z =
      // 10 give a radius of 10 and a z scale of 0.5.
      return {NodeType::Cylinder, {{CYLINDER_RADIUS, y / 2}, {CYLINDER_HEIGHT, x}, alongX}, {1, 1, z / y}};
    case Object:
    case Line:
      // Neither gets a primitive: a linked object goes through addLinkedObject, and a line is sent
      // to renderCinemaLight before this class is used.
      break;
  }
  return {};
}

// The area that comes back is in the object's own measures.
Float addMesh(IGeometryGroup& group, PolygonObject const& object) {
  ::Vector const* const points = object.GetPoints();
  Kestal::Stack<TriangleObject::Triangle> triangles;
  Float area = 0;
  auto const add = [&](Int32 a, Int32 b, Int32 c) {
    triangles.push_back({{a, b, c}});  // lights to the side that the host calls its front
    // Half the length of the cross product is the triangle's area: edges of (2, 0, 0) and (0, 3,
    // 0) give 6 / 2 = 3.
    area += Cross(points[b] - points[a], points[c] - points[a]).GetLength() / 2;
  };
  for (Int32 i = 0; i < object.GetPolygonCount(); ++i) {
    PolygonCorners const& polygon = object.GetPolygons()[i];
    add(polygon.a, polygon.b, polygon.c);
    // The host stores a triangle as a polygon whose c and d are equal. A quad is cut along a-c,
    // and both halves keep its winding.
    if (polygon.c != polygon.d) add(polygon.c, polygon.d, polygon.a);
  }

  auto const mesh = Kestal::makeEntity<TriangleObject>();
  TriangleObject::MbSnapshot snapshot;
  // All points are taken over in their order, so the corner indices of the polygons stay valid.
  snapshot.vertices = efficientlyFillList(std::span(points, size_t(object.GetPointCount())), toCompressedPos);
  mesh->data.mbSnapshots.appendItem(snapshot);
  mesh->data.triangles = efficientlyFillList(triangles, std::identity());
  group.addObject(mesh);
  return area;
}

// The first thing that the command makes of the object must have polygons; the command frees it.
PolygonObject const* makePolygons(ModelingCommandData& command) {
  constexpr Int32 MAKE_EDITABLE = 245;
  command.command = MAKE_EDITABLE;
  char const* problem = nullptr;
  // The order of the tests matters: the first result is looked at only after the command succeeded
  // and the list proved not empty.
  if (!SendModelingCommand(command))
    problem = "Fail to make editable";
  else if (command.result.empty() || !command.result[0])
    problem = "Fail to fetch polygonal";
  else if (!command.result[0]->IsInstanceOf(Opolygon))
    problem = "Object is not polygonal";
  if (problem) logInfo("%s", problem);
  return problem ? nullptr : static_cast<PolygonObject const*>(command.result[0]);
}

// --- the light ---

class RenderCinemaAreaLight final : public RenderAreaLight {
 public:
  RenderCinemaAreaLight(ManualRayLight const& light, MaterialPool* pool, BaseThread* thread)
      : RenderAreaLight(light, pool, thread), mDefinition(*light.getLight()->link) {
    mDefinition.load();
  }
  using RenderAreaLight::convert;

  bool convert(IGeometryGroup& group) override {
    // The surface
    bool const isLinked = mDefinition.area.shape == Light::Shape::Object;
    // With the shape set to an object but none linked there is nothing to shine; that counts as
    // converted, with nothing added to the group.
    if (isLinked && !mDefinition.area.object.get()) return true;
    Matrix transform = mLight.getLight()->transformation;
    Float const area = isLinked ? addLinkedObject(group, transform) : addPrimitive(group, transform);
    // Catches zero and NaN alike, before the division by the area below.
    if (!(area > 0)) return false;

    // What it lights with, and what it looks like
    LightMaterial light, surface;
    Float const falloff = mDefinition.details.falloff;
    // Dividing by the area keeps the total light the same when the surface grows: falloff 100,
    // intensity 1 and area 20000 give 10000 / 20000 * 0.5 = 0.25, and twice the area gives 0.125.
    light.emission.slot.level = falloff * falloff * mDefinition.general.intensity / area * 0.5;
    // Not divided by the area, so the look of the surface does not hang on its size or on the
    // light's intensity.
    surface.emission.slot.level = mDefinition.area.visibleIntensity;
    for (LightMaterial* const each : {&light, &surface}) {
      each->emission.enabled = true;
      each->emission.slot.color = mDefinition.general.color;
      // A closed shape hides its inside, so only open ones can shine from both faces, unless the
      // light is set to one side.
      each->emission.twoSided = isOpen() && !mDefinition.details.oneSided;
    }
    logInfo("%s area: %g %g", mDefinition.getNode()->GetName().ToUtf8().c_str(), area, light.emission.slot.level.get());

    RaySwitcherMtlData materials;
    materials.normalMaterial = createMaterial(light);
    // Camera rays and reflections see the surface's look, while the normal material carries the
    // actual lighting.
    materials.reflectedMaterial = materials.directMaterial = createMaterial(surface);
    materials.directVisible = mDefinition.area.visibleDirectly.get();
    // The host has two switches for this and the renderer's material one, so either is enough.
    materials.reflectedVisible = mDefinition.area.visibleInHighlights || mDefinition.area.visibleInReflections;
    // By now transform is the one that addLinkedObject or addPrimitive wrote back, which fits the
    // mesh they added.
    addInstance(group, Converter::toAffineTm(transform), materials);
    return true;
  }

 private:
  bool isOpen() const {
    Light::Shape const shape = mDefinition.area.shape;
    return shape == Light::Shape::Disc || shape == Light::Shape::Rectangle || shape == Light::Shape::Hemisphere;
  }

  Float addLinkedObject(IGeometryGroup& group, Matrix& transform) const {
    BaseObject const& object = *mDefinition.area.object.get();
    // The surface stays where the linked object is, whatever the light's own position.
    transform = object.GetMg();
    // An object without polygons of its own gives 0, which makes convert return false.
    return object.IsInstanceOf(Opolygon) ? addMesh(group, static_cast<PolygonObject const&>(object)) : 0;
  }

  Float addPrimitive(IGeometryGroup& group, Matrix& transform) const {
    Primitive const primitive = getPrimitive(mDefinition.area);
    // The primitive is built and made editable in a document of its own, so the scene is left
    // alone.
    AutoAlloc<BaseDocument> scratch;
    BaseObject* const object = scratch && primitive.type ? BaseObject::Alloc(primitive.type) : nullptr;
    if (!object) return 0;
    // From here on the scratch document owns the object and frees it with itself.
    scratch->InsertObject(object, nullptr, nullptr);
    setDefaults(*object->GetDataInstance(), primitive.parameters);
    object->SetMg(transform);
    // Set after the matrix, so it replaces the light's scale but keeps its position and rotation.
    // Reading the matrix back hands the result to the caller.
    if (primitive.scale != ::Vector()) object->SetAbsScale(primitive.scale);
    transform = object->GetMg();

    ModelingCommandData command;
    command.document = scratch;
    command.object = object;
    // The polygons belong to command, so addMesh has to finish while command is still in scope.
    PolygonObject const* const polygons = makePolygons(command);
    return polygons ? addMesh(group, *polygons) : 0;
  }

  Light mDefinition;
};

}

ImplicitTaskPtr renderCinemaAreaLight(ManualRayLight const& light, MaterialPool* pool, BaseThread* thread) {
  Light definition(*light.getLight()->link);
  // The area part is enough to read the shape; the task loads the full definition itself.
  definition.area.load(*definition.getNode());
  // A line has no surface.
  if (definition.area.shape == Light::Shape::Line) return renderCinemaLight(light, pool, thread);
  return Kestal::makeSharedPtr<RenderCinemaAreaLight>(light, pool, thread);
}

}
