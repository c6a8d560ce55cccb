// The light's surface for the core.
#include <numbers>

#include "cinema/BaseObject.h"
#include "lights/LightParameters.h"
#include "lights/NubrixLight.h"
#include "nubrixcore/Scene.h"

namespace Kestal::Nubrix {

using namespace LightParameter;

constexpr float PI = std::numbers::pi_v<float>;

// Without a node there is no matrix to ask, and the answer is true. For a sphere,
// fillGeometryGroup and getTrianglesMl both rest on this answer and have to get the same one.
bool NubrixLight::hasUniformScaling() const {
  auto const* const object = static_cast<BaseObject*>(GetNode());
  return !object || LightObjectGeometry::isUniform(object->GetMg());
}

NubrixLight::Shape NubrixLight::getShape(BaseContainer const& container) {
  constexpr int MAXIMUM_SEGMENTS = 1000;  // as the panel has it
  auto const get = [&](Int32 id) { return float(container.GetFloat(id)); };
  // The values stand in the order of Shape's members. The limits on the opening keep the latitude
  // that is computed from it between the two poles.
  return {lightType(ConstContainerWrapper(&container)),
          std::min(container.GetInt32(Segments, 3), MAXIMUM_SEGMENTS),
          std::clamp(get(Opening), 0.f, 2 * PI),
          get(Radius),
          get(Length),
          get(SizeX),
          get(SizeY),
          get(SizeZ)};
}

void NubrixLight::fillGeometryGroup(IGeometryGroup& group) const {
  ConstContainerWrapper const container = getContainer();
  if (!container) return;
  Shape const shape = getShape(*container);
  using Geometry = LightObjectGeometry;
  switch (shape.code) {
    case Rectangle:
      Geometry::fillRectangleGeometry(group, shape.width, shape.height);
      break;
    case Disc:
      Geometry::fillCircleGeometry(group, shape.radius, shape.segments);
      break;
    case Cap:
      // The surface begins at this latitude: an opening of PI gives 0, a hemisphere, and one of 2
      // * PI gives -PI / 2, the whole sphere as below.
      Geometry::fillSphereGeometry(group, shape.radius, PI / 2 - shape.opening / 2, shape.segments);
      break;
    case Sphere:
      // This entity is given no radius here; getTrianglesMl puts it into the matrix instead.
      if (hasUniformScaling())
        group.addObject(makeEntity<SphereObject>());
      else
        Geometry::fillSphereGeometry(group, shape.radius, -PI / 2, shape.segments);
      break;
    case Cube:
      Geometry::fillCubeGeometry(group, shape.width, shape.height, shape.depth);
      break;
    case Cylinder:
      Geometry::fillCylinderGeometry(group, shape.radius, shape.length, shape.segments);
      break;
  }
}

IGeometryGroup* NubrixLight::buildGeometryGroup(IScene& scene) const {
  IGeometryGroup* const group = scene.createGeometryGroup();
  if (!group) return nullptr;
  fillGeometryGroup(*group);
  // A missing container or an unknown shape code leaves the group empty. The scene made the group,
  // so the scene has to remove it.
  if (group->getObjectCount()) return group;
  scene.removeGeometryGroup(group);
  return nullptr;
}

// Emitters point along -z, the object along +z: half a turn about x. The core's sphere has the radius 1.
AffineTm NubrixLight::getTrianglesMl() const {
  ConstContainerWrapper const container = getContainer();
  // A radius of 50 gives the scale 50 for the sphere entity. The other shapes have their sizes in
  // their vertices already, and scaling them here would apply the size twice.
  float const scale =
      container && lightType(container) == Sphere && hasUniformScaling() ? float(container->GetFloat(Radius, 1)) : 1;
  return {{{scale, 0, 0, 0}, {0, -scale, 0, 0}, {0, 0, -scale, 0}}};
}

}
