/*
 * Turns a camera object, its camera tag and the render settings into plain values for the
 * renderer: view geometry, exposure, depth of field and motion blur. For exposure and depth of
 * field, a switch in the tag decides whether the whole group comes from the tag or from the render
 * settings; a projection set in the tag goes before the camera's own. The loaders reset their
 * fields first, so an earlier camera leaves nothing behind, except the exchange of exposure values
 * with core settings, which touches just those three numbers. Motion blur takes its shutter from
 * the sensor properties, so these must be loaded before it.
 */
#include "renderer/utils/CameraProperties.h"

#include <cmath>
#include <numbers>

#include "cinema/BaseObject.h"
#include "cinema/BaseShader.h"
#include "cinema/BaseTag.h"
#include "cinema/NodeTypes.h"
#include "nubrixcore/SettingIds.h"
#include "plugin/PluginIds.h"
#include "renderer/RenderParameters.h"
#include "renderer/utils/SynchronizedSettings.h"
#include "tags/CameraParameters.h"

namespace Kestal::Nubrix {

namespace {

constexpr double PARALLEL_WIDTH = 1024, STANDARD_LENS = 36;

// The second argument counts only where the core's default is not a float.
double getDefault(int id, double otherwise) {
  Property const value = DefaultSettings::getInstance().get(id);
  return value.getType() == PropertyType::Float ? value.toFloat() : otherwise;
}

// Null without a camera or without the tag, so callers test the result. It points into the tag's
// own data and is valid only as long as the tag keeps it.
BaseContainer const* getTagData(BaseObject* camera) {
  BaseTag* const tag = camera ? camera->GetTag(TagType::Camera) : nullptr;
  return tag ? tag->GetDataInstance() : nullptr;
}

// The preset stands in both for a parameter the object does not have and for one without a value.
// The object must not be null.
double getNumber(BaseObject* object, int id, double preset) {
  GeData value;
  return object->GetParameter(DescID(id), value) && value.GetType() != DataType::None ? value.GetFloat() : preset;
}

// The view's six straight sides: 2 left, 3 right, 4 front, 5 back, 6 top, 7 bottom.
struct Axes {
  ::Vector x, y, z;
};
// Indexed by the host's projection number minus 2, so the order of rows matters. The z axis is the
// viewing direction: 6, top, takes row 4 and looks down along -y.
Axes const SIDES[] = {{{0, 0, -1}, {0, 1, 0}, {1, 0, 0}}, {{0, 0, 1}, {0, 1, 0}, {-1, 0, 0}},
                      {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}},  {{-1, 0, 0}, {0, 1, 0}, {0, 0, -1}},
                      {{1, 0, 0}, {0, 0, 1}, {0, -1, 0}}, {{1, 0, 0}, {0, 0, -1}, {0, 1, 0}}};

}

CameraGeometryProperties::CameraGeometryProperties(RenderRegionDescription const& region, BaseObject& object)
    : camera(&object), matrix(object.GetMg()) {
  double const frameToImage = region.frameWidth ? double(region.imageWidth) / region.frameWidth : 1;
  // The offset is a fraction of the image and becomes one of the frame: 0.1 with an image of 960
  // in a frame of 1920 gives 0.1 / 0.5 = 0.2. The check also keeps a zero ratio out of the
  // division.
  if (region.imageWidth > 0) filmOffsetX = getNumber(camera, HostCamera::FilmOffsetX, 0) / frameToImage;
  if (region.imageHeight > 0)
    filmOffsetY = -getNumber(camera, HostCamera::FilmOffsetY, 0) * region.frameHeight / region.imageHeight;
  if (getNumber(camera, HostCamera::NearClipOn, 0)) nearClip = float(getNumber(camera, HostCamera::NearClip, 0));
  if (getNumber(camera, HostCamera::FarClipOn, 0)) farClip = float(getNumber(camera, HostCamera::FarClip, 0));
  // Offsets and clipping are set before this, so they hold for the tag's projections too; the lens
  // and zoom below do not.
  if (parseProjectionOverride()) return;

  // Widens or narrows the angle with the image's share of the frame. A lens of 36 on a sensor of
  // 36 gives 2 * atan(0.5), about 53 degrees; at a ratio of 0.5 it is 2 * atan(0.25), about 28.
  auto getFieldOfView = [&](double focalLength, double sensor) {
    return 2 * std::atan(frameToImage / (2 * focalLength / sensor));
  };
  if (!object.IsInstanceOf(Ocamera)) {
    orthographicWidth = PARALLEL_WIDTH;
    fieldOfView = getFieldOfView(STANDARD_LENS, STANDARD_LENS);
    return;
  }
  int const hostProjection = int(getNumber(camera, HostCamera::Projection, 0));
  // A higher zoom shows less of the scene: zoom 2 at ratio 1 gives a width of 512.
  orthographicWidth = frameToImage * PARALLEL_WIDTH / getNumber(camera, HostCamera::Zoom, 1);
  if (hostProjection == 0) {
    fieldOfView = getFieldOfView(getNumber(camera, HostCamera::FocalLength, STANDARD_LENS),
                                 getNumber(camera, HostCamera::SensorWidth, STANDARD_LENS));
    return;
  }
  projection = CameraType::Orthographic;
  // Other parallel projections keep the object's own orientation; this also keeps the index below
  // within the table.
  if (hostProjection < 2 || hostProjection > 7) return;
  Axes const& side = SIDES[hostProjection - 2];
  // Only the position survives; the object's rotation and scale are replaced by the fixed axes.
  matrix = Matrix{matrix.offset, side.x, side.y, side.z};
}

// False leaves the choice of projection to the host camera's parameters.
bool CameraGeometryProperties::parseProjectionOverride() {
  namespace Tag = CameraTagParameter;
  constexpr float INFINITE = std::numeric_limits<float>::infinity();
  BaseContainer const* tag = getTagData(camera);
  if (!tag || !tag->GetBool(Tag::ProjectionOn)) return false;
  enum { Spherical = 0, Cylindrical = 1, CubeMap = 3, Fisheye = 5 };
  int const kind = tag->GetInt32(Tag::Projection);
  // Also the result for kinds that are not named here; those get no stereo.
  projection = CameraType::Spherical;
  if (kind == Cylindrical) {
    projection = CameraType::Cylindrical;
    // The cylinder's height travels in the field for the orthographic width. Returning here leaves
    // stereo off.
    orthographicWidth = tag->GetFloat(Tag::CylinderHeight, 100);
    return true;
  }
  if (kind == CubeMap) projection = CameraType::CubeMap;
  if (kind == Fisheye) {
    projection = CameraType::Fisheye;
    fieldOfView = tag->GetFloat(Tag::FisheyeFov, std::numbers::pi_v<float>);
  }
  if ((kind == Spherical || kind == CubeMap || kind == Fisheye) && tag->GetBool(Tag::Stereo)) {
    int const mode = tag->GetInt32(Tag::ConvergenceMode);
    stereo = true;
    eyeDistance = float(tag->GetFloat(Tag::EyeDistance, 6.3));
    eyeNeckDistance = float(tag->GetFloat(Tag::NeckDistance, 0));
    // At an infinite distance the two eyes look in parallel.
    convergence = mode == 0 || mode == 2 ? INFINITE : float(tag->GetFloat(Tag::Convergence, 100));
  }
  return true;
}

void CameraSensorProperties::reset() {
  sensorWidth = 35;
  fNumber = getDefault(Setting::FNumber, 16);
  iso = getDefault(Setting::Iso, 200);
  shutter = getDefault(Setting::Shutter, 50);
}

void CameraSensorProperties::load(ConstContainerWrapper settings, BaseObject* camera) {
  namespace Tag = CameraTagParameter;
  // Must come first: the values set here are the presets for the lookups below.
  reset();
  BaseContainer const* tag = getTagData(camera);
  if (camera && camera->IsInstanceOf(Ocamera))
    sensorWidth = getNumber(camera, HostCamera::SensorWidth, sensorWidth);
  else if (tag)
    sensorWidth = tag->GetFloat(Tag::SensorWidth, sensorWidth);
  if (tag && tag->GetBool(Tag::ExposureOn)) {
    fNumber = tag->GetFloat(Tag::FNumber, fNumber);
    iso = tag->GetFloat(Tag::Iso, iso);
    shutter = tag->GetFloat(Tag::Shutter, shutter);
    // The groups are not mixed: an ISO missing in the tag falls back to the core's default, not to
    // the render settings.
    return;
  }
  fNumber = settings->GetFloat(RenderParameters::FNumber, fNumber);
  iso = settings->GetFloat(RenderParameters::Iso, iso);
  shutter = settings->GetFloat(RenderParameters::Shutter, shutter);
}

// The sensor width stays as it was, since only the exposure values are exchanged with these
// settings.
void CameraSensorProperties::load(ISettings const& settings) {
  iso = settings.get(Setting::Iso).toFloat();
  shutter = settings.get(Setting::Shutter).toFloat();
  fNumber = settings.get(Setting::FNumber).toFloat();
}

void CameraSensorProperties::store(ISettings& settings) const {
  settings.set(Setting::Iso, float(iso));
  settings.set(Setting::Shutter, float(shutter));
  settings.set(Setting::FNumber, float(fNumber));
}

void CameraDofProperties::load(BaseDocument& document, ConstContainerWrapper settings, BaseObject* camera,
                               bool isEditorCamera) {
  namespace Tag = CameraTagParameter;
  struct Ids {
    int on, aperture, shader, blades, rotation, centerBias, vignetting, anisotropy;
  };
  // Both tables are filled by position, so their entries must stay in the order of the struct's
  // members.
  constexpr Ids TAG{Tag::Dof,           Tag::Aperture,   Tag::BokehShader, Tag::Blades,
                    Tag::BladeRotation, Tag::CenterBias, Tag::Vignetting,  Tag::Anisotropy};
  constexpr Ids SETTINGS{RenderParameters::DepthOfField,  RenderParameters::Aperture,
                         RenderParameters::ApertureImage, RenderParameters::Blades,
                         RenderParameters::BladeRotation, RenderParameters::CenterBias,
                         RenderParameters::Vignetting,    RenderParameters::Anisotropy};
  reset();
  BaseContainer const* tag = getTagData(camera);
  focusDistance = settings->GetFloat(RenderParameters::FocusDistance, 100);
  // The focus distance is chosen apart from the tag's depth of field switch; the editor camera
  // keeps that of the render settings.
  if (camera && !isEditorCamera) {
    if (camera->IsInstanceOf(Ocamera))
      focusDistance = getNumber(camera, HostCamera::FocusDistance, focusDistance);
    else if (tag)
      focusDistance = tag->GetFloat(Tag::FocusDistance, focusDistance);
  }

  // A tag that takes over can also turn the effect off while the render settings have it on,
  // because the on switch is read from the same container.
  bool const byTag = tag && tag->GetBool(Tag::DofOn);
  BaseContainer const& c = byTag ? *tag : *settings;
  Ids const& ids = byTag ? TAG : SETTINGS;
  enum { Polygonal = 1, Custom = 2 };
  enabled = c.GetBool(ids.on);
  int const aperture = c.GetInt32(ids.aperture);
  // The link is resolved within the given document and only to a shader, which makes the cast
  // valid. It can be null if the shader is gone.
  if (aperture == Custom) bokehShader = static_cast<BaseShader*>(c.GetLink(ids.shader, &document, NodeType::Shader));
  if (aperture == Polygonal) {
    bladeCount = c.GetInt32(ids.blades, 6);
    bladeRotation = c.GetFloat(ids.rotation);
  }
  centerBias = c.GetFloat(ids.centerBias);
  vignetting = c.GetFloat(ids.vignetting);
  anisotropy = c.GetFloat(ids.anisotropy);
}

void MotionBlurProperties::reset() {
  *this = {};
  shutter = getDefault(Setting::Shutter, 50);
}

void MotionBlurProperties::load(ConstContainerWrapper settings, CameraSensorProperties const& sensor) {
  reset();
  frameOffset = settings->GetFloat(RenderParameters::FrameOffset);
  cameraBlur = settings->GetBool(RenderParameters::CameraBlur);
  geometryBlur = settings->GetBool(RenderParameters::ObjectBlur);
  constexpr int MOST = 1000;  // more than the core tells apart; each is evaluated and kept for each object
  // Without blur the preset from the reset stays. Otherwise 0 becomes 1 and 5000 becomes 1000; the
  // geometry's own count below may be 0.
  if (cameraBlur || geometryBlur) segments = std::clamp(settings->GetInt32(RenderParameters::MotionSegments), 1, MOST);
  if (geometryBlur) geometrySegments = std::clamp(settings->GetInt32(RenderParameters::GeometrySegments), 0, MOST);
  shutter = sensor.shutter;
}

// Answers from the same two switches as the loading does, without needing a loaded object; a new
// kind of blur has to be added in both.
bool MotionBlurProperties::isEnabled(ConstContainerWrapper settings) {
  return settings->GetBool(RenderParameters::CameraBlur) || settings->GetBool(RenderParameters::ObjectBlur);
}

}
