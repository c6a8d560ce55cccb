// Cameras get the renderer's camera tag, also in place of Tarv's.
#include "conversion/scene/definitions/objects/CinemaCamera.h"

#include "cinema/BaseDocument.h"
#include "cinema/NodeMessages.h"
#include "cinema/RenderData.h"
#include "conversion/scene/converters/Converters.h"
#include "conversion/scene/definitions/Animation.h"
#include "conversion/scene/definitions/tags/NubrixCameraTag.h"
#include "conversion/scene/definitions/tags/TarvCameraTag.h"
#include "renderer/RenderVP.h"
#include "renderer/utils/CameraProperties.h"

namespace Conversion {

namespace {

// The new tag shows what renders have shown without it, ready to be changed.
class CameraTask : public Task {
 public:
  CameraTask(Document& document, BaseObject& camera) : Task(document), mCamera(camera), mTag(document) {}

  // Collects all values without touching the document; apply() writes them. Without the renderer's
  // video post, the three sensor fields keep what the tag's definition starts with, while the
  // white balance still comes from the lens.
  void run() override {
    mCamera.load();
    mAnimation.addSource(mCamera, true);
    mTag.overrides.sensor = true;
    mTag.overrides.exposure = true;
    mTag.overrides.toneMapping = true;
    if (BaseVideoPost* const settings = RenderVP::find(&mDocument.getHost())) {
      Kestal::Nubrix::CameraSensorProperties sensor;
      sensor.load(settings->GetDataInstance(), mCamera.getNode());
      mTag.sensor.iso = sensor.iso;
      mTag.sensor.shutter = sensor.shutter;
      mTag.sensor.fNumber = sensor.fNumber;
    }
    mTag.toneMapping.whiteBalance = mCamera.lens.whiteBalance;
  }

  // As when the user adds a tag, it takes over the render settings. What is the camera's, too, reaches it through a tag
  // that is in place.
  void apply() override {
    // The undo step is taken before the tag goes in, so that undoing brings back the camera's tags
    // as they were.
    mDocument.addUndo(UNDOTYPE::Tree, *mCamera.getNode());
    insertTag();
    if (!mTag.getNode()) return;
    // The message has to go out before the save below: what the tag sets up on creation would
    // otherwise replace the values taken over in run().
    mTag.getNode()->Message(NodeMessage::Created, &mDocument.getHost());
    mTag.overrides.forEachField([](Fields::Field& isOn) { isOn.markChanged(); });
    for (Fields::Field* const field :
         {&mTag.sensor.iso, &mTag.sensor.shutter, &mTag.sensor.fNumber, &mTag.toneMapping.whiteBalance})
      field->markChanged();
    mTag.save();
    mCamera.save();
    mAnimation.moveTo(mTag);
    mAnimation.moveTo(mCamera);
    mAnimation.reportLosses(*mCamera.getNode());
  }

 protected:
  // Decides where the tag goes. A task that replaces another tag overrides this, and apply() stays
  // the same for both.
  virtual void insertTag() { mDocument.insert(mTag, mCamera); }

  Objects::Cinema::Camera mCamera;
  Tags::Nubrix::CameraTag mTag;
  Animation mAnimation;
};

class TarvCameraTask final : public CameraTask {
 public:
  TarvCameraTask(Document& document, BaseObject& camera, BaseTag& tag) : CameraTask(document, camera), mSource(tag) {}

  // The base fills the tag from the camera and the render settings first, and what the source tag
  // knows then overwrites it. For a source that is not physical, the base's values stand
  // unchanged.
  void run() override {
    CameraTask::run();
    mSource.load();
    auto const& source = mSource.camera;
    if (!source.isPhysical) return;
    mAnimation.addSource(mSource);
    // Without exposure in the source, both overrides are off, though the sensor values of the base
    // stay in the tag.
    mTag.overrides.sensor = source.hasExposure;
    mTag.overrides.exposure = source.hasExposure;
    if (source.hasExposure) {
      mTag.sensor.iso = source.iso;
      mTag.sensor.shutter = source.shutter;
      mTag.sensor.fNumber = source.fNumber;
    }
    fillWhiteBalance();
    // A factor of 1 changes nothing, and zero or less is no usable zoom, so the lens keeps its
    // values for both.
    if (source.zoom > 0 && source.zoom != 1) zoomIn(source.zoom);
  }

 private:
  // The old tag marks the place for the new one, so it can be removed only after the insertion.
  void insertTag() override {
    mDocument.insert(mTag, mSource);
    mDocument.remove(mSource);
  }

  // A colour takes effect; a temperature is only noted, as the render settings have one.
  void fillWhiteBalance() {
    // The preset is the index, and 0 marks those that work by colour. Preset 2 gives 6500: the
    // override is off and the number is stored. Preset 1 gives 0: the override is on and the tint
    // is taken. Preset 7 or -1 is outside the table: the override is off, and the white balance of
    // the lens stays.
    constexpr Float BY_COLOR = 0, KELVIN[] = {BY_COLOR, BY_COLOR, 6500, BY_COLOR, 7500, 5500, 5000};
    Int32 const preset = mSource.camera.whiteBalance;
    bool const isKnown = preset >= 0 && preset < Int32(std::size(KELVIN));
    // The range check comes first and guards the access to the table.
    mTag.overrides.toneMapping = isKnown && KELVIN[preset] == BY_COLOR;
    if (mTag.overrides.toneMapping)
      mTag.toneMapping.tint = mSource.camera.whiteBalanceColor;
    else if (isKnown)
      mTag.toneMapping.whiteBalance = KELVIN[preset];
  }

  // Without perspective, the factor goes into the lens's own zoom, and the focal length stays.
  // With perspective, the focal length is scaled, and the preset becomes Own, as the new length
  // need not be that of a preset.
  void zoomIn(Float factor) {
    auto& lens = mCamera.lens;
    if (lens.projection != Objects::Cinema::Camera::Projection::Perspective) {
      lens.zoom = factor;
      return;
    }
    lens.focalLengthPreset = Objects::Cinema::Camera::FocalLengthPreset::Own;
    lens.focalLength.scale(lens.focalLength, factor);
  }

  Tags::Tarv::CameraTag mSource;
};

}

TaskPtr convertCinemaCamera(Document& document, BaseObject& camera) {
  return Kestal::makeSharedPtr<CameraTask>(document, camera);
}

TaskPtr convertTarvCamera(Document& document, BaseObject& camera, BaseTag& tag) {
  return Kestal::makeSharedPtr<TarvCameraTask>(document, camera, tag);
}

}
