/*
 * Carries the camera of the rendered document into the core scene and its exposure and
 * post-processing into the settings. A frame starts with updateCamera, which writes a still
 * camera; for motion blur setSnapshotCount then makes room for samples and setSnapshot fills them,
 * so the three have to come in this order. Beside this, overrideCamera notes which camera of the
 * user's document is to be followed, by address, count of changes and id. isDirty compares against
 * these notes, and the link translator leads from that camera to its copy in the rendered
 * document.
 */
#include "renderer/utils/CameraHandler.h"

#include <cmath>
#include <numbers>

#include "cinema/BaseDraw.h"
#include "cinema/BaseShader.h"
#include "cinema/BaseTag.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "conversion/ShaderImage.h"
#include "nubrixcore/SettingIds.h"
#include "plugin/PluginIds.h"
#include "renderer/RenderVP.h"
#include "renderer/newir/IrLinkTranslator.h"
#include "tags/CameraParameters.h"
#include "utils/Converter.h"
#include "utils/DocumentUtils.h"

namespace Kestal::Nubrix {

namespace {

// isDirty and overrideCamera must ask with the same mask, else their counts can't be compared.
constexpr int CAMERA_DIRTY = Dirty::Matrix | Dirty::Data;

// The view marked for rendering goes before the active one. Null if the document has neither.
BaseDraw* findRenderView(BaseDocument& document) {
  BaseDraw* const view = document.GetRenderBaseDraw();
  return view ? view : document.GetActiveView();
}

// An object of null means that there is nothing to render through. Callers test it before they use
// getName, which relies on the view or the object being there.
struct RenderCamera {
  BaseDraw* view = nullptr;
  BaseObject* object = nullptr;
  bool isEditorCamera = false;
  String getName() const { return Converter::convertString(isEditorCamera ? view->GetName() : object->GetName()); }
};

RenderCamera findRenderCamera(BaseDocument& document) {
  RenderCamera camera;
  camera.view = findRenderView(document);
  if (!camera.view) return camera;
  camera.object = camera.view->GetSceneCamera(&document);
  // A view without a scene camera looks through its own editor camera. The flag has to be set
  // before the object is filled in, since it is derived from the object being null.
  camera.isEditorCamera = !camera.object;
  if (!camera.object) camera.object = camera.view->GetEditorCamera();
  return camera;
}

// (0, 3, 4) has length 5 and gives (0, 0.6, 0.8). A vector of length zero comes back as it is,
// which avoids a division by zero.
Dir normalise(Dir const& d) {
  float const length = std::sqrt(d.x * d.x + d.y * d.y + d.z * d.z);
  return length > 0 ? Dir(d.x / length, d.y / length, d.z / length) : d;
}

// Without samples the camera is still: the value itself is replaced and the index ignored. With
// samples the index must be below the count given to setSnapshotCount.
template<class Property, class T> void setSample(Property& property, T const& value, int index) {
  AnimatedType<T> animated = property.get();
  if (animated.samples.empty())
    animated.value = value;
  else
    animated.samples[index] = value;
  property = animated;
}

// Each sample starts with the still value, so one that is never set afterwards shows the camera
// where the frame has it. A count of 0 makes the property still again.
template<class Property> void setSampleCount(Property& property, int count) {
  auto animated = property.get();
  animated.samples.resize(count, false);
  for (auto& sample : animated.samples) sample = animated.value;
  property = animated;
}

// Shape and image are put back first, as the camera data outlives the frame and would otherwise
// keep the bokeh image of an earlier one. The remaining values are left alone while the effect is
// off.
void applyDepthOfField(CameraData& data, CameraDofProperties const& dof, CameraSensorProperties const& sensor,
                       double unitScale) {
  constexpr int BOKEH_SIZE = 256;
  data.depthOfField = dof.enabled;
  data.apertureShape = ApertureShape::Circular;
  data.bokehImage = BitmapImpl<Rgb, true>();
  if (!dof.enabled) return;
  // A width of 36 with a unit scale of 10 becomes 3.6.
  data.sensorWidth = float(sensor.sensorWidth / unitScale);
  data.focusDistance = AnimatedType<float>(float(dof.focusDistance));
  data.fNumber = float(sensor.fNumber);
  BitmapImpl<Rgb, true> bokeh;
  // An image from the shader wins over the blades. Without one, three or more blades make a
  // polygon; with two or fewer the aperture stays circular.
  if (MaterialConverter::ShaderToApertureShape(dof.bokehShader ? dof.bokehShader->GetDocument() : nullptr,
                                               dof.bokehShader, bokeh, BOKEH_SIZE)) {
    data.apertureShape = ApertureShape::Bitmap;
    data.bokehImage = bokeh;
  } else if (dof.bladeCount > 2) {
    data.apertureShape = ApertureShape::Polygonal;
    data.bladeCount = dof.bladeCount;
    data.bladeRotation = float(dof.bladeRotation);
  }
  data.bokehCenterBias = float(dof.centerBias);
  data.bokehVignetting = float(dof.vignetting);
  data.bokehAnisotropy = float(dof.anisotropy);
}

// The lens values come from the camera tag; without a tag the scene keeps those it has.
void applyFisheye(CameraData& data, BaseObject& camera, CameraSensorProperties const& sensor) {
  namespace Tag = CameraTagParameter;
  BaseTag* const tag = camera.GetTag(TagType::Camera);
  if (!tag) return;
  BaseContainer const& c = *tag->GetDataInstance();
  int const format = c.GetInt32(Tag::FisheyeFormat);
  // These two formats are cropped whatever the tag's switch says. For the others the switch
  // counts, and it is on when the tag has no value for it.
  bool const hasOwnCrop = format == int(FisheyeLensFormat::FullFrame) || format == int(FisheyeLensFormat::Custom);
  data.fisheyeFov = AnimatedType<float>(float(c.GetFloat(Tag::FisheyeFov, std::numbers::pi_v<float>)));
  data.fisheyeSensorWidth = AnimatedType<float>(float(sensor.sensorWidth));
  data.fisheyeMapping = float(c.GetFloat(Tag::FisheyeMapping));
  data.fisheyeFormat = FisheyeLensFormat(format);
  data.fisheyeCrop = hasOwnCrop || c.GetBool(Tag::FisheyeCrop, true);
  data.fisheyeFocalLength = AnimatedType<float>(float(c.GetFloat(Tag::FisheyeFocalLength, 7.64)));
}

// Only ever switches stereo on. updateCamera has switched it off before.
void applyStereo(CameraData& data, CameraGeometryProperties const& geometry) {
  if (!geometry.stereo) return;
  data.stereo = true;
  data.eyeDistance = geometry.eyeDistance;
  data.eyeNeckDistance = geometry.eyeNeckDistance;
  data.convergence = geometry.convergence;
}

}

CameraHandler::CameraHandler(BaseList2D const* node, IScene& scene, C4DNodeUuid const& cameraId)
    : mScene(&scene), mNode(node) {
  mMotionBlur.reset();
  auto const id = mCameraId.access();
  *id = cameraId;
}

// The counts of changes are not taken over but set to -1, so the camera counts as changed until it
// has been noted and written again. The other's id is copied out before this one's guard is taken,
// so the two are not held together.
CameraHandler& CameraHandler::operator=(CameraHandler&& other) {
  mScene = other.mScene;
  mNode = other.mNode;
  mMotionBlur = other.mMotionBlur;
  mPostProcessing = std::move(other.mPostProcessing);
  mOverrideCamera = other.mOverrideCamera.load();
  mCameraDirty = mOverrideDirty = -1;
  C4DNodeUuid const cameraId = other.getCameraId();
  auto const id = mCameraId.access();
  *id = cameraId;
  return *this;
}

void CameraHandler::reset(IScene& scene) { mScene = &scene; }

ConstContainerWrapper CameraHandler::getRenderSettings() const {
  return mNode ? const_cast<BaseList2D*>(mNode)->GetDataInstance() : nullptr;
}

// As far along the view as the camera is from the origin, so that single precision keeps the direction.
Pos CameraHandler::getSafeCameraTarget(Matrix const& matrix, Pos const& position) {
  // Near 1,000,000 single precision has steps of 0.0625, so a target one unit away would give a
  // coarse direction. At a distance of 1,000,000 the same step hardly turns it. The lower limit
  // keeps target and position apart for a camera at the origin.
  double const distance = std::max(0.001, Vector(position.x, position.y, position.z).GetLength());
  return Converter::toPos(Vector(position.x, position.y, position.z) + matrix.zAxis * distance);
}

// False means that there is no view or camera to render, and the scene's camera is left as it was.
// The order inside matters: the geometry needs the region, and the motion blur needs the loaded
// sensor.
bool CameraHandler::updateCamera(VideoPostStruct const& call, ISettings& settings) {
  if (!call.vd || !call.document) return false;
  RenderCamera const camera = findRenderCamera(*call.document);
  if (!camera.object) return false;
  mRegion = RenderRegionDescription(call);
  settings.set(Setting::CameraName, camera.getName());

  CameraGeometryProperties const geometry(mRegion, *camera.object);
  CameraSensorProperties sensor;
  CameraDofProperties dof;
  sensor.load(getRenderSettings(), camera.object);
  dof.load(*call.document, getRenderSettings(), camera.object, camera.isEditorCamera);
  mMotionBlur.load(getRenderSettings(), sensor);

  CameraData& data = mScene->getCameraData();
  Pos const position = Converter::toPos(geometry.matrix.offset);
  Pos const target = getSafeCameraTarget(geometry.matrix, position);
  Dir const up = vectorCast<Dir>(geometry.matrix.yAxis);
  Vector2 const start(float(geometry.filmOffsetX), float(geometry.filmOffsetY));
  // These still values are what setSnapshotCount copies into the samples, so it has to run after
  // this.
  data.position = AnimatedType<Pos>(position);
  data.target = AnimatedType<Pos>(target);
  data.type = geometry.projection;
  data.screenWindowStart = start;
  // The window is one wide and one high in each case; a film offset of 0.1 gives 0.1 to 1.1. The
  // offset shifts the picture and doesn't scale it.
  data.screenWindowEnd = Vector2(start.x + 1, start.y + 1);
  data.nearClip = geometry.nearClip;
  data.farClip = geometry.farClip;
  data.handedness = Handedness::Left;
  // Both are switched off here because only some of the cases below set them. A change from a
  // stereo fisheye to an orthographic camera would otherwise keep stereo on.
  data.stereo = false;
  data.depthOfField = false;
  data.up = AnimatedType<Dir>(up);
  switch (geometry.projection) {
    case CameraType::Orthographic:
      data.orthographicWidth = AnimatedType<float>(float(geometry.orthographicWidth));
      break;
    case CameraType::Perspective:
      data.createPerspective(position, target, up, float(geometry.fieldOfView), Handedness::Left);
      applyDepthOfField(data, dof, sensor, getDocumentToMmUnitScale(call.document));
      break;
    case CameraType::Cylindrical:
      data.projectionHeight = float(geometry.orthographicWidth);
      break;
    case CameraType::Fisheye:
      applyFisheye(data, *camera.object, sensor);
      applyStereo(data, geometry);
      break;
    case CameraType::Spherical:
    case CameraType::CubeMap:
      applyStereo(data, geometry);
      break;
  }
  // Takes the count noted by overrideCamera, not a fresh one of the rendered copy. An edit of the
  // user's camera made since then still shows up in isDirty.
  mCameraDirty = mOverrideDirty.load();
  return true;
}

// Writes the name and the sensor values into the settings and leaves the scene's camera alone. The
// name is written even if there are no render settings.
void CameraHandler::updateCameraForTr(BaseDocument& document, ISettings& settings) {
  RenderCamera const camera = findRenderCamera(document);
  if (!camera.object) return;
  settings.set(Setting::CameraName, camera.getName());
  if (!getRenderSettings()) return;
  CameraSensorProperties sensor;
  sensor.load(getRenderSettings(), camera.object);
  sensor.store(settings);
}

// Default values if the document doesn't use this renderer.
MotionBlurProperties CameraHandler::findMotionBlur(BaseDocument& document) {
  MotionBlurProperties blur;
  BaseVideoPost* const renderer = RenderVP::find(&document);
  if (!renderer) return blur;
  CameraSensorProperties sensor;
  sensor.load(renderer->GetDataInstance(), findRenderCamera(document).object);
  blur.load(renderer->GetDataInstance(), sensor);
  return blur;
}

bool CameraHandler::updatePostProcessing(BaseDocument& document, ISettings& settings) {
  RenderCamera const camera = findRenderCamera(document);
  if (!camera.object) return false;
  // Has to be set before the update, which decides by it whether the denoise amount can be
  // changed.
  mPostProcessing.interactive = settings.get(Setting::Interactive).toBool();
  using LoadFlag = CameraPostProcessingProperties::LoadFlag;
  Flags<LoadFlag> flags = LoadFlag::ResetAndExposure;
  if (IsTakeRenderRunning()) flags = flags | LoadFlag::OfTake;
  mPostProcessing.update(getRenderSettings(), camera.object, camera.isEditorCamera, flags);
  // store does nothing until this is set.
  mPostProcessing.loaded = true;
  mPostProcessing.store(static_cast<SynchronizedSettings&>(settings));
  return true;
}

// A single snapshot is no movement, so 1 becomes 0 and setSnapshot then replaces the still value.
// A count of 3 gives three samples. The two axes are sampled for perspective only, here as in
// setSnapshot.
void CameraHandler::setSnapshotCount(int count) {
  if (count < 2) count = 0;
  CameraData& data = mScene->getCameraData();
  setSampleCount(data.position, count);
  setSampleCount(data.target, count);
  setSampleCount(data.up, count);
  if (data.type.get() != CameraType::Perspective) return;
  setSampleCount(data.axisX, count);
  setSampleCount(data.axisY, count);
}

void CameraHandler::setSnapshot(Matrix const& matrix, int index) {
  CameraData& data = mScene->getCameraData();
  Pos const position = Converter::toPos(matrix.offset), target = getSafeCameraTarget(matrix, position);
  Dir const up = vectorCast<Dir>(matrix.yAxis);
  setSample(data.position, position, index);
  setSample(data.target, target, index);
  setSample(data.up, up, index);
  if (data.type.get() != CameraType::Perspective) return;
  // Looking along (0, 0, 1) with up at (0, 1, 0), side is (-1, 0, 0), hence the minus signs for
  // axisX: (1, 0, 0). axisY comes from side and view and is (0, 1, 0). It is at right angles to
  // both even where up is not exactly so to the view.
  Dir const view = normalise(Dir(target.x - position.x, target.y - position.y, target.z - position.z));
  Dir const side = normalise(cross(view, up));
  setSample(data.axisX, Dir(-side.x, -side.y, -side.z), index);
  setSample(data.axisY, normalise(cross(side, view)), index);
}

// True for another camera object as well as for an edit of the noted one.
bool CameraHandler::isDirty(CameraObject& camera) const {
  return int(camera.GetDirty(CAMERA_DIRTY)) != mCameraDirty || &camera != mOverrideCamera;
}

// isDirty stays true after this until updateCamera has taken over the count, so noting a camera
// doesn't count as having rendered it.
void CameraHandler::overrideCamera(CameraObject& camera) {
  mOverrideDirty = int(camera.GetDirty(CAMERA_DIRTY));
  mOverrideCamera = &camera;
  mPostProcessing.updateActiveCamera(camera);
  auto const id = mCameraId.access();
  *id = C4DNodeUuid(&camera);
}

// The noted address only serves as a key and is not followed, so it may be that of an object that
// is gone. Null if the camera has no copy in the rendered document.
BaseObject* CameraHandler::findRenderedCamera(IrLinkTranslator const& links) const {
  auto const pair = links.records.forward.find(mOverrideCamera.load());
  return pair == links.records.forward.end() ? nullptr : static_cast<BaseObject*>(pair->second);
}

bool CameraHandler::overriddenCameraDiffers(VideoPostStruct const& call, IrLinkTranslator const& links) const {
  BaseDraw const* view = findRenderView(*call.document);
  if (!view) return false;
  BaseObject const* shown = view->GetSceneCamera(call.document);
  // With a copy, the view has to show exactly that one. Without a copy, a difference means that
  // the view shows a scene camera other than its own editor camera.
  if (BaseObject const* wanted = findRenderedCamera(links)) return wanted != shown;
  return shown && shown != view->GetEditorCamera();
}

void CameraHandler::useOverriddenCamera(VideoPostStruct const& call, IrLinkTranslator const& links) const {
  if (BaseDraw* view = findRenderView(*call.document)) view->UseCamera(findRenderedCamera(links));
}

}
