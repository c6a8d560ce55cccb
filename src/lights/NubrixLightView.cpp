// The light in the host's views.
#include <algorithm>
#include <bit>
#include <numbers>

#include "cinema/BaseDraw.h"
#include "cinema/BaseObject.h"
#include "lights/LightParameters.h"
#include "lights/NubrixLight.h"
#include "utils/Converter.h"
#include "utils/DrawUtils.h"

namespace Kestal::Nubrix {

using namespace LightParameter;

namespace {

constexpr double PI = std::numbers::pi;
constexpr ::Vector X(1, 0, 0), Y(0, 1, 0), Z(0, 0, 1);

// Handles stand on an axis of the light, at a measure or at half of it. That of the opening goes round on the rim.
struct Handle {
  int shape;
  Int32 id, parameter;
  ::Vector axis;
  double part;
};
// The ids of a shape run from 0 without a gap, because GetHandleCount stops at the first one that
// is missing. For the opening, the axis is only the direction reported to the host, not the place
// of the handle.
constexpr Handle HANDLES[] = {{Rectangle, 0, SizeX, X, 0.5}, {Rectangle, 1, SizeY, Y, 0.5}, {Disc, 0, Radius, X, 1},
                              {Cap, 0, Radius, Z, 1},        {Cap, 1, Opening, Y, 0.5},     {Sphere, 0, Radius, X, 1},
                              {Cube, 0, SizeX, X, 0.5},      {Cube, 1, SizeY, Y, 0.5},      {Cube, 2, SizeZ, Z, 0.5},
                              {Cylinder, 0, Radius, X, 1},   {Cylinder, 1, Length, Z, 0.5}};

// The result points into the constant table, so it stays valid; it is null for an id that the
// shape does not have.
Handle const* findHandle(ConstContainerWrapper const& container, Int32 id) {
  int const shape = lightType(container);
  auto const isIt = [&](Handle const& handle) { return handle.shape == shape && handle.id == id; };
  auto const* const found = std::ranges::find_if(HANDLES, isIt);
  return container && found != std::end(HANDLES) ? found : nullptr;
}

}

Int32 NubrixLight::Draw(BaseObject* object, Int32 pass, BaseDraw* view, BaseDrawHelp* help) {
  ConstContainerWrapper const container = getContainer();
  if (pass != DrawPass::Object || !container) return ObjectData::Draw(object, pass, view, help);

  constexpr double HOVERED = 1.2;
  ::Vector const color = Converter::toVector(getColor()) * (help->IsHovered() ? HOVERED : 1);
  // Hovering can take a channel past 1: 0.9 * 1.2 = 1.08 is drawn as 1.
  auto const limit = [](double part) { return std::clamp(part, 0., 1.); };
  view->UsePen(help->IsSelected() ? ::Vector(1, 1, 1) : ::Vector(limit(color.x), limit(color.y), limit(color.z)));
  view->UseMatrix(help->GlobalMatrix());
  Shape const shape = getShape(*container);
  // The same test as in fillGeometryGroup, so the view shows a round sphere just where the render
  // gets one, and segments elsewhere.
  if (shape.code == Sphere && hasUniformScaling())
    DrawUtils::DrawSphere(view, shape.radius);
  else
    drawOutline(*view, shape);
  return 1;
}

void NubrixLight::drawOutline(BaseDraw& view, Shape const& shape) {
  HashBuilder key;
  key.add(shape.code).add(shape.segments);
  for (float const size : {shape.opening, shape.radius, shape.length, shape.width, shape.height, shape.depth})
    key.add(std::bit_cast<uint32_t>(size + 0.f));  // -0 is 0

  // Build it anew when it has changed.
  std::lock_guard const guard(mOutlineLock);
  // The guard lasts to the end of the function, so the points cannot be rebuilt by another thread
  // while they are being drawn.
  if (mOutlineKey != key.value) {
    mOutlineKey = key.value;
    switch (shape.code) {
      case Rectangle:
        mOutline.generateBlock(shape.width, shape.height, 0);
        break;
      case Disc:
        // A disc is a cylinder of no length, as the rectangle above is a block of no depth.
        mOutline.generateCylinder(shape.radius, shape.segments, 0);
        break;
      case Cap:
        mOutline.generateSphere(shape.radius, shape.segments, float(PI / 2) - shape.opening / 2);
        break;
      case Sphere:
        mOutline.generateSphere(shape.radius, shape.segments, -float(PI / 2));
        break;
      case Cube:
        mOutline.generateBlock(shape.width, shape.height, shape.depth);
        break;
      case Cylinder:
        mOutline.generateCylinder(shape.radius, shape.segments, shape.length);
        break;
      default:
        // Otherwise the outline of the former shape would go on being drawn under the new key.
        mOutline.clear();
    }
  }

  // All polylines share one array of points. With counts of 5 and 3, the first joins points 0 to 4
  // and the second 5 to 7; nothing joins 4 to 5.
  int first = 0;
  for (LightObjectGeometry::Polyline const& line : mOutline.polylines) {
    for (int i = first + 1; i < first + line.pointCount; ++i)
      view.DrawLine(mOutline.points[i - 1], mOutline.points[i], 0);
    first += line.pointCount;
  }
}

Int32 NubrixLight::GetHandleCount(BaseObject*) {
  Int32 count = 0;
  while (findHandle(getContainer(), count)) ++count;
  return count;
}

void NubrixLight::GetHandle(BaseObject*, Int32 id, HandleInfo& info) {
  ConstContainerWrapper const container = getContainer();
  Handle const* const handle = findHandle(container, id);
  if (!handle) return;
  // A width of 200 puts its handle at 100, and SetHandle divides by the same part to get 200 back.
  double const size = container->GetFloat(handle->parameter) * handle->part;
  info = {.position = handle->axis * size, .direction = handle->axis};
  if (handle->parameter != Opening) return;
  info.type = 1;
  info.radius = container->GetFloat(Radius);
  // Here the size is half the opening, as an angle from the z axis. An opening of PI gives PI / 2,
  // which is the point (radius, 0, 0).
  info.position = ::Vector(std::sin(size), 0, std::cos(size)) * info.radius;
}

void NubrixLight::SetHandle(BaseObject* object, Int32 id, ::Vector const& position, HandleInfo const& info) {
  Handle const* const handle = findHandle(getContainer(), id);
  if (!handle) return;
  // The sign is dropped, so a handle dragged through the centre to the other side still gives a
  // positive measure.
  double size = std::abs(Dot(position, info.direction));
  // Rounding may leave z slightly beyond 1, where acos has no result. The angle lies between 0 and
  // PI, so the opening set below lies between 0 and 2 * PI.
  if (handle->parameter == Opening) size = std::acos(std::clamp((position - info.center).GetNormalized().z, -1., 1.));
  object->SetParameter(handle->parameter, size / handle->part);
}

}
