/*
 * Translates Tarv's suns and their skies and answers what has to be known about a light, its tag
 * and the camera to do so. Directions are taken from the light's axis in the world and become two
 * angles, while a rotation is passed on only if nothing above changes that axis. Brightness
 * depends on the camera of the document's view, so getIntensity asks hasPhysicalCamera before it
 * picks a value.
 */
#include "conversion/scene/converters/Suns.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "conversion/scene/definitions/Task.h"
#include "conversion/scene/definitions/tags/TarvCameraTag.h"

namespace Conversion {

using Tags::Nubrix::SkyTag;
using Tags::Tarv::CameraTag;
using Tags::Tarv::LightTag;

// Azimuth lies between 0 and two pi: towards +x, atan2 gives minus half pi, which becomes one and
// a half pi. Straight up, the elevation is half pi. The clamp is for rounding: an asin of slightly
// more than 1 would be no number.
void fillSun(Lights::Nubrix::Sun& sun, Object& light, Fields::Color const& color) {
  light.basic.load(*light.getNode());
  sun.basic.name = getConvertedName(light.basic.name);
  sun.basic.isOn = light.basic.isOn;
  sun.basic.position = light.basic.position;
  sun.light.isRealistic = false;
  sun.light.color = color;

  ::Vector const toSun = -light.getNode()->GetMg().zAxis.GetNormalized();
  double const azimuth = std::atan2(-toSun.x, toSun.z);
  sun.light.azimuth = azimuth < 0 ? azimuth + 2 * std::numbers::pi : azimuth;
  sun.light.elevation = std::asin(std::clamp(toSun.y, -1.0, 1.0));

  // The sun turns by itself alone, so it cannot follow what was turned from above.
  constexpr double SAME = 1e-6;
  // toSun is the negated axis in the world, so the sum is near zero just when the light's own axis
  // equals it.
  if ((light.getNode()->GetMl().zAxis.GetNormalized() + toSun).GetLength() < SAME)
    sun.basic.rotation.follow(light.basic.rotation);
}

// A curve with a single key turns nothing and does not count. One loss is noted at most, however
// many objects above turn.
void noteTurnsFromAbove(BaseObject& light, Animation& animation) {
  constexpr Int32 ROTATION = 904;
  auto const turns = [](AnimationCurve const& curve) { return curve.id[0].id == ROTATION && curve.keys.size() > 1; };
  for (BaseObject* above = light.GetUp(); above; above = above->GetUp())
    if (std::ranges::any_of(GetAnimation(*above), turns)) return animation.addLoss("what turns it from above");
}

bool isTarvSun(BaseTag& tag) {
  if (tag.GetType() != LightTag::TYPE) return false;
  LightTag light(tag);
  light.kind.load(tag);
  light.sun.load(tag);
  return light.kind.kind == LightTag::LightKind::Infinity && light.sun.isSun;
}

bool hasPhysicalCamera(BaseDocument& document) {
  BaseDraw const* const active = document.GetActiveView();
  BaseDraw const* const view = active ? active : document.GetRenderBaseDraw();
  BaseObject const* const camera = view ? view->GetSceneCamera(&document) : nullptr;
  BaseTag* const tag = camera ? camera->GetTag(CameraTag::TYPE) : nullptr;
  if (!tag) return false;
  CameraTag definition(*tag);
  definition.camera.load(*tag);
  return definition.camera.isPhysical;
}

// The result refers to a value inside the light tag and must not outlive it.
CReal const& getIntensity(LightTag const& light, BaseDocument& document) {
  return hasPhysicalCamera(document) ? light.sun.intensityForPhysicalCamera : light.sun.intensity;
}

void fillSky(SkyTag& sky, LightTag const& light) {
  constexpr Float BRIGHTER = 2.5;
  sky.sky.model = SkyTag::Sky::Model::hosek;
  // A sky intensity of 5 becomes a multiplier of 2.
  sky.sky.multiplier.scale(light.sun.skyIntensity, 1 / BRIGHTER);
  sky.sky.horizonBlur = 1;
  sky.sky.turbidity = light.sun.turbidity;
}

}
