// The sun in the host's views.
#include <algorithm>
#include <numbers>

#include "cinema/BaseDraw.h"
#include "cinema/BaseObject.h"
#include "cinema/GuiColors.h"
#include "lights/NubrixSun.h"
#include "lights/SunParameters.h"
#include "utils/DrawUtils.h"

namespace Kestal::Nubrix {

using namespace SunParameter;

namespace {

constexpr double PI = std::numbers::pi;
constexpr Int32 FAILED = 0, DRAWN = 1, SKIPPED = 2;
// The host hands these numbers back as the hit and the hot handle, so they count from 0, and
// GetHandleCount must agree with them.
enum Handle : Int32 { AzimuthHandle, ElevationHandle };

// What is shown stands around the object: the sun in its direction, and the point of the horizon below it.
struct Display {
  // Reads the container without a test, so callers check GetDataInstance first. Where no distance
  // is stored, 100 stands in.
  explicit Display(BaseObject& sun)
      : azimuth(sun.GetDataInstance()->GetFloat(Azimuth)),
        elevation(sun.GetDataInstance()->GetFloat(Elevation)),
        distance(sun.GetDataInstance()->GetFloat(Distance, 100)),
        center(sun.GetMg().offset) {}
  ::Vector getDirection(Int32 handle) const {
    return NubrixSun::getDirection(azimuth, handle == AzimuthHandle ? 0 : elevation);
  }
  // Scales by the distance and leaves out the object's rotation: with a distance of 100, the unit
  // direction (0, 0, 1) lands 100 units along the world's z axis from the centre.
  Matrix getFrame() const { return {center, {distance, 0, 0}, {0, distance, 0}, {0, 0, distance}}; }

  double azimuth, elevation, distance;
  ::Vector center;
};

::Vector getPointUnderMouse(BaseDraw const& view, ::Vector const& center, ::Vector const& normal,
                            ::Vector const& mouse) {
  Int32 isSeenEdgeOn = 0;
  ::Vector const point = view.ProjectPointOnPlane(center, normal, mouse.x, mouse.y, &isSeenEdgeOn);
  if (!isSeenEdgeOn) return point;

  // The plane is a line on the screen, at right angles to its normal.
  ::Vector const onScreen = view.WorldToScreen(center), tip = view.WorldToScreen(center + normal);
  ::Vector const along = Cross(::Vector(tip.x - onScreen.x, tip.y - onScreen.y, 0).GetNormalized(), {0, 0, 1});
  ::Vector const beside = view.ScreenToWorld(onScreen.x + along.x, onScreen.y + along.y, onScreen.z);
  // One pixel along that line, taken back to the world at the centre's depth, gives a second point
  // and so the direction to slide in. A normal drawn as (0, -1) on the screen gives (-1, 0), a
  // level line.
  return view.ProjectPointOnLine(center, (beside - center).GetNormalized(), mouse.x, mouse.y);
}

}

Int32 NubrixSun::Draw(BaseObject* sun, Int32 pass, BaseDraw* view, BaseDrawHelp* help) {
  if (!sun || !sun->GetDataInstance()) return FAILED;
  Display const display(*sun);
  ::Vector const toSun = display.getDirection(ElevationHandle), toHorizon = display.getDirection(AzimuthHandle);
  view->UseMatrix(display.getFrame());

  if (pass == DrawPass::Handles) {
    constexpr Int32 BIG = 3;
    Int32 const hot = view->HotHandle(sun);
    view->UsePen(GetViewColor(ViewColor::Handle));
    // The hot handle is left out here and drawn last in its own colour. With a negative index none
    // is hot, and both are drawn here.
    for (Int32 const handle : {AzimuthHandle, ElevationHandle})
      if (handle != hot) view->DrawGrip(display.getDirection(handle), BIG);
    view->UsePen(GetViewColor(ViewColor::HighlightedHandle));
    if (hot >= 0) view->DrawGrip(display.getDirection(hot), BIG);
    return DRAWN;
  }
  if (pass != DrawPass::Object) return SKIPPED;

  bool const isActive = help->IsSelected() || help->IsHovered();
  ::Vector color(0.7, 0.7, 0.7);
  if (isActive) {
    color = GetViewColor(ViewColor::SelectedObject);
  } else if (sun->GetDataInstance()->GetBool(Enabled)) {
    color = getSunColor(sun);
    // Brings the largest component down to 1 and keeps the hue: (4, 2, 1) becomes (1, 0.5, 0.25).
    // The 1.0 in the list leaves darker colours as they are.
    color = color / std::max({color.x, color.y, color.z, 1.0});
  }
  view->UsePen(color);
  view->DrawLine({}, toSun, 0);
  if (isActive) {
    view->DrawLine({}, toHorizon, 0);
    view->DrawLine({}, {0, 0, 1}, 0);
  }
  constexpr int LOGO_STEPS = 256;
  if (!mLogo) mLogo.reset(DrawUtils::ConstructNubrixLogoSpline());
  DrawUtils::DrawSpline(view, mLogo.get(), LOGO_STEPS);
  if (!isActive) return DRAWN;

  // The angles: the azimuth on the ground, the elevation above it.
  constexpr Int32 ARC_SEGMENTS = 32;
  // The axes have unit length now, so the radius is the distance itself. The arc starts at the
  // world's z axis and turns towards negative x, just as MoveHandle measures the azimuth.
  view->UseMatrix({display.center, {0, 0, 1}, {-1, 0, 0}, {0, 1, 0}});
  view->DrawArcLine({}, display.distance, 0, display.azimuth, ARC_SEGMENTS);
  view->UseMatrix({display.center, toHorizon, {0, 1, 0}, {-toHorizon.z, 0, toHorizon.x}});
  view->DrawArcLine({}, display.distance, 0, display.elevation, ARC_SEGMENTS);
  return DRAWN;
}

Int32 NubrixSun::GetHandleCount(BaseObject*) { return 2; }

// Where both lie on one another, Shift takes the elevation.
Int32 NubrixSun::DetectHandle(BaseObject* sun, BaseDraw* view, Int32 x, Int32 y, QUALIFIER qualifier) {
  constexpr Int32 NONE = -1;
  if (!sun || !sun->GetDataInstance() || Has(qualifier, QUALIFIER::Ctrl)) return NONE;
  Display const display(*sun);
  auto const isHit = [&](Handle handle) {
    return view->IsNearPixel(display.getFrame() * display.getDirection(handle), x, y);
  };
  bool const hitsAzimuth = isHit(AzimuthHandle);
  if (hitsAzimuth && !Has(qualifier, QUALIFIER::Shift)) return AzimuthHandle;
  return isHit(ElevationHandle) ? ElevationHandle : hitsAzimuth ? AzimuthHandle : NONE;
}

// Lays the mouse on the plane in which the handle turns, the ground for the azimuth and the
// upright plane through the sun for the elevation, then turns the direction from the centre into
// an angle.
Bool NubrixSun::MoveHandle(BaseObject* sun, BaseObject* undoCopy, ::Vector const& mouse, Int32 hit, QUALIFIER,
                           BaseDraw* view) {
  if (!sun || !sun->GetDataInstance() || !undoCopy || (hit != AzimuthHandle && hit != ElevationHandle)) return false;
  ::Vector const center = (sun->GetParentMatrix() * undoCopy->GetMl()).offset;
  ::Vector const toHorizon = Display(*sun).getDirection(AzimuthHandle);
  ::Vector const normal = hit == AzimuthHandle ? ::Vector(0, 1, 0) : ::Vector(-toHorizon.z, 0, toHorizon.x);
  ::Vector const point = getPointUnderMouse(*view, center, normal, mouse);
  ::Vector toMouse = (point - center).GetNormalized();
  // Beyond the plane's horizon the mouse meets it behind the camera.
  if (view->GetProjection().IsBehind(view->WorldToScreen(point).z)) toMouse = -toMouse;

  // Rounding can push a component just past 1, where asin gives NaN, hence the clamp. A height of
  // 0.5 gives pi / 6, and no result leaves the range from -pi / 2 to pi / 2.
  if (hit == ElevationHandle)
    return sun->SetParameter(Elevation, std::asin(std::clamp(toMouse.y, -1., 1.)), DESCFLAGS_SET::UserInteraction);
  double const fromNorth = std::acos(std::clamp(toMouse.z, -1., 1.));
  // The arc cosine covers half a turn, from 0 at z to pi, and the sign of x picks the half: (-1,
  // 0, 0) gives pi / 2, (1, 0, 0) gives 3 pi / 2.
  return sun->SetParameter(Azimuth, toMouse.x > 0 ? 2 * PI - fromNorth : fromNorth, DESCFLAGS_SET::UserInteraction);
}

}
