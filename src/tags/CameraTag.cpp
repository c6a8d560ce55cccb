// The tag that gives a camera its own exposure, lens and post-processing.
#include <algorithm>
#include <cmath>
#include <numbers>
#include <span>

#include "app/Plugin.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/Description.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "cinema/TagData.h"
#include "gui/ExtendedDescription.h"
#include "kestal/MainThread.h"
#include "plugin/PluginIds.h"
#include "renderer/RenderSession.h"
#include "renderer/RenderVP.h"
#include "renderer/utils/CameraHandler.h"
#include "renderer/utils/CameraPostProcessing.h"
#include "renderer/utils/RenderSettingSynchronizer.h"
#include "tags/CameraParameters.h"
#include "utils/DocumentUtils.h"
#include "utils/PanelEntries.h"

namespace Kestal::Nubrix {

namespace {

using namespace CameraTagParameter;

// Only the choices that isEnabled tests have names here.
enum Projections : Int32 { CylindricalProjection = 1, FisheyeProjection = 5 };
enum Apertures : Int32 { PolygonalAperture = 1, ImageAperture = 2 };
enum ConvergenceModes : Int32 { ChosenConvergence = 1 };

// --- Values with a list of usual ones

constexpr Int32 SHUTTERS[] = {17,   33,    67,    125,   250,    500,    1000,   2000,   4000,
                              8000, 15000, 30000, 60000, 125000, 250000, 500000, 1000000};
constexpr Int32 F_NUMBERS[] = {10, 11, 12, 14, 16, 18, 20,  22,  25,  28,  32,  35,  40,  45,
                               50, 56, 63, 71, 80, 90, 100, 110, 130, 140, 160, 180, 200, 220};
constexpr Int32 SENSORS[] = {48, 96, 220, 360, 525};
constexpr Int32 ISOS[] = {50, 100, 200, 400, 800, 1600, 3200, 6400};

// Ties a drop-down of whole numbers to the value it stands for. An f-number of 2.8 with scale 10
// is preset 28; choosing 28 divides by 10 again.
struct Preset {
  Int32 id, valueId;
  double scale;      // a preset's number for a value of 1
  double tolerance;  // of that number
  std::span<Int32 const> numbers;
};
// The shutter's tolerance of 0.5 allows for rounded entries: 1/30 times 1000 is 33.33 and still
// shows as 33. The other rows need a nearly exact match.
Preset const PRESETS[] = {{ShutterPreset, Shutter, 1000, 0.5, SHUTTERS},
                          {FNumberPreset, FNumber, 10, 1e-4, F_NUMBERS},
                          {SensorPreset, SensorWidth, 10, 1e-4, SENSORS},
                          {IsoPreset, Iso, 1, 5e-3, ISOS}};

// The preset that shows the value; 0: none does.
void updatePreset(BaseContainer& c, Int32 valueId, double value) {
  // A shutter of 60 gives 60000, which is listed; 55 gives 55000, which is not, so the preset
  // becomes 0. An id without a preset changes nothing, which lets Init pass all its numbers
  // through here.
  for (Preset const& preset : PRESETS) {
    if (preset.valueId != valueId) continue;
    auto const isShown = [&](Int32 number) { return std::abs(value * preset.scale - number) <= preset.tolerance; };
    auto const found = std::find_if(preset.numbers.begin(), preset.numbers.end(), isShown);
    c.SetInt32(preset.id, found == preset.numbers.end() ? 0 : *found);
  }
}

// --- Values that the tag shares with the host's camera

struct Shared {
  // Edits of the tag's value go to cameraId whatever isRead says; the flag only governs the way
  // back, in GetDParameter.
  Int32 id, cameraId;
  bool isRead;  // the tag shows the camera's value, also after an edit there
};
constexpr Shared SHARED[] = {{SensorWidth, HostCamera::SensorWidth, true},
                             {FNumber, HostCamera::FNumber, false},
                             {FocusDistance, HostCamera::FocusDistance, true},
                             {Shutter, HostCamera::ShutterTime, true},
                             {Iso, HostCamera::Iso, false},
                             {WhiteBalance, HostCamera::WhiteBalance, true}};

Shared const* findShared(Int32 id) {
  auto const* const found = std::find_if(std::begin(SHARED), std::end(SHARED), [&](auto& s) { return s.id == id; });
  return found == std::end(SHARED) ? nullptr : found;
}

// The camera keeps the time that the shutter is open, the tag its reciprocal.
double convertShared(Int32 id, double value) { return id == Shutter ? 1 / std::max(value, 0.001) : value; }

// Null when the tag sits on nothing or on something other than a camera; callers then work on the
// tag alone.
BaseObject* getCamera(BaseTag const& tag) {
  BaseObject* const object = tag.GetObject();
  return object && object->IsInstanceOf(Ocamera) ? object : nullptr;
}

// --- Lens mapping of the fisheye

constexpr double MAPPINGS[] = {0, -0.5, -1, 0.5};  // by preset
// The number just past the presets, 4. It is also what checkFisheye's search yields when no preset
// fits.
constexpr Int32 OWN_MAPPING = std::size(MAPPINGS);

// Keeps the fisheye's field of view within what its mapping allows, and its preset in step with
// the mapping.
void checkFisheye(BaseContainer& c) {
  constexpr double FULL_CIRCLE = 6.2831855, NEARLY_FULL = 6.265732, PI = std::numbers::pi;
  double const mapping = float(c.GetFloat(FisheyeMapping));
  double limit = FULL_CIRCLE;
  // A mapping of 1 limits the angle to pi. For 0.5 the quotient would be a full circle, so the cap
  // of 6.265732, which is 359 degrees, applies.
  if (mapping > 1e-6) limit = std::min(NEARLY_FULL, PI / mapping);
  // Negative mappings may reach the full circle: -1 allows pi, -0.5 two pi. Around 0 neither
  // branch runs, which avoids dividing by almost nothing.
  if (mapping < -1e-6) limit = std::min(FULL_CIRCLE, -PI / mapping);
  // Only ever lowers the angle; a smaller one is left alone.
  if (c.GetFloat(FisheyeFov) > limit) c.SetFloat(FisheyeFov, limit);

  auto const* const preset =
      std::find_if(std::begin(MAPPINGS), std::end(MAPPINGS), [&](double m) { return std::abs(mapping - m) <= 1e-4; });
  // The position in MAPPINGS is the preset's number: -0.5 gives 1, and 0.3 gives 4.
  if (Int32 const number = Int32(preset - MAPPINGS); c.GetInt32(FisheyeMappingPreset) != number)
    c.SetInt32(FisheyeMappingPreset, number);
}

// --- The render that looks through the camera

constexpr Int32 OVERRIDES[] = {OverrideExposure,   OverrideToneMapping, OverrideVignette,
                               OverrideBloomGlare, OverrideSharpening,  ExposureOn};

// Null: none does. Copies of a document have the same cameras, so only the user's own edits count.
SharedPtr<RenderSession> findRender(BaseTag const& tag) {
  // Off the main thread the answer is null, and the global session is not even read.
  SharedPtr<RenderSession> const session = isMainThread() ? getNubrixPlugin()->globalSession : nullptr;
  BaseObject const* const object = session ? tag.GetObject() : nullptr;
  return object && C4DNodeUuid(object) == session->cameraHandler.getCameraId() ? session : nullptr;
}

// Sends one edited value to the render, converted to the core's type. SetDParameter calls this
// before the value is stored, so it has to be passed in rather than read from the tag. The render
// is looked up only once a row matches.
void updateRender(BaseTag const& tag, Int32 id, GeData const& value) {
  for (PostProcessPropertyInfo const& row : PostProcessPropertyInfo::getProperties())
    if (row.tagId == id && row.isValue() && findRender(tag))
      return CameraPostProcessingProperties::broadcastChanges(reinterpret<Property>(value, row.type), row.coreId,
                                                              CameraPostProcessingProperties::UpdateTarget::Camera);
}

// A switch affects a whole group of values, so all of them are read again from settings and camera
// before they are broadcast.
void reloadRender(BaseTag const& tag) {
  SharedPtr<RenderSession> const session = findRender(tag);
  BaseDocument* const document = session ? tag.GetDocument() : nullptr;
  BaseVideoPost* const settings = document ? RenderVP::find(document) : nullptr;
  if (!settings) return;
  session->cameraHandler.getPostProcessing().update(settings->GetDataInstance(), tag.GetObject(), false, {});
  CameraPostProcessingProperties::broadcastChanges();
}

// --- The tag

// Between a person's eyes, in the document's unit.
double getEyeDistance(BaseDocument* document) {
  constexpr double CENTIMETRES = 6.3, MILLIMETRES = 63;
  // A scale of 10 millimetres per unit gives 63 / 10 = 6.3, the same as without a document.
  return document ? MILLIMETRES / getDocumentToMmUnitScale(document) : CENTIMETRES;
}

// A new tag looks as the document's renders do now, and is ready to change that.
void takeOverSettings(BaseTag& tag, BaseDocument* document) {
  using enum CameraPostProcessingProperties::LoadFlag;
  BaseObject* const object = tag.GetObject();
  // A tag that is not on an object has no camera to write to and keeps the defaults from Init.
  if (!object) return;
  BaseContainer& c = *tag.GetDataInstance();
  // Done before the document is looked at, so the switches are on even when there are no render
  // settings to copy.
  for (Int32 const id : OVERRIDES) c.SetBool(id, true);
  c.SetFloat(EyeDistance, getEyeDistance(document));
  BaseVideoPost* const settings = document ? RenderVP::find(document) : nullptr;
  if (!settings) return;
  CameraPostProcessingProperties properties;
  // No camera is passed, so the values come from the render settings; the next line writes them to
  // the tag's object.
  properties.update(settings->GetDataInstance(), nullptr, false, Flags(ResetAndExposure) | SettingsIntoCamera);
  properties.saveToCamera(object);
}

// Comes before the render settings: the camera's properties read it (renderer/utils/CameraProperties.h).
class CameraTag : public NubrixNodePlugin<CameraTag, TagData, TagType::Camera> {
 public:
  static Bool registerPlugin() {
    // Written into files with the tag and handed back to Read, where level 1 or lower marks the
    // older form.
    constexpr Int32 DISK_LEVEL = 2;
    return NubrixNodePlugin::registerPlugin("tnubrixcamera", DISK_LEVEL, PluginInfo::Tag::Visible, "camera.png");
  }

  Bool Init(GeListNode* node) override {
    if (!node) return false;
    auto& tag = *static_cast<BaseTag*>(node);
    BaseContainer& c = *tag.GetDataInstance();
    // Rows without a positive tag id have no parameter here and are skipped.
    for (PostProcessPropertyInfo const& row : PostProcessPropertyInfo::getProperties())
      if (row.tagId > 0) c.SetData(row.tagId, reinterpret<GeData>(row.getDefaultValue(), -1));

    constexpr std::pair<Int32, double> NUMBERS[] = {{SensorWidth, 36},     {Shutter, 60},
                                                    {FNumber, 16},         {Iso, 200},
                                                    {CylinderHeight, 100}, {NeckDistance, 0},
                                                    {Convergence, 100},    {FisheyeFov, std::numbers::pi_v<float>},
                                                    {FisheyeMapping, 0},   {FisheyeFocalLength, 7.64f}};
    // Each preset is derived from its number, so the two agree from the start: 36 gives 360, 60
    // gives 60000, 16 gives 160 and 200 stays 200.
    for (auto const& [id, value] : NUMBERS) {
      c.SetFloat(id, value);
      updatePreset(c, id, value);
    }
    // Without a document this is 6.3; takeOverSettings sets it again once the tag has been created
    // on an object.
    c.SetFloat(EyeDistance, getEyeDistance(tag.GetDocument()));
    c.SetInt32(Blades, 6);
    for (Int32 const id : {Projection, ConvergenceMode, FisheyeFormat, FisheyeMappingPreset}) c.SetInt32(id, 0);
    c.SetBool(ProjectionOn, false);
    c.SetBool(FisheyeCrop, true);
    return true;
  }

  // Bloom and glare had no switch before level 2: they were on where there was something to see.
  Bool Read(GeListNode* node, HyperFile* file, Int32 level) override {
    // Has to come first: the conversion below looks at the values that the file has just brought
    // in.
    Bool const wasRead = TagData::Read(node, file, level);
    BaseContainer& c = *static_cast<BaseTag*>(node)->GetDataInstance();
    if (level <= 1)
      c.SetBool(BloomGlare, c.GetBool(BloomGlare) || c.GetFloat(BloomIntensity) > 0 || c.GetFloat(BloomThreshold) > 0);
    return wasRead;
  }

  Bool GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) override {
    if (!description || !description->LoadDescription(PLUGIN_ID)) return false;
    // Without a node there are no values to go by, and the description stays as loaded.
    if (BaseContainer const* const c = node ? static_cast<BaseTag*>(node)->GetDataInstance() : nullptr)
      PanelEntries(*description).followSwitches(*c);
    handleExtendedDescription(description);
    flags |= DESCFLAGS_DESC::Loaded;
    return TagData::GetDDescription(node, description, flags);
  }

  // Decides which parameters can be edited. Dependent ones need their whole chain of switches: a
  // bokeh shader needs DofOn, Dof and the image aperture.
  bool isEnabled(Int32 id, BaseContainer const& c) const override {
    auto const isOn = [&](Int32 parameter) { return bool(c.GetBool(parameter)); };
    Int32 const projection = c.GetInt32(Projection), format = c.GetInt32(FisheyeFormat);
    bool const hasLens = isOn(DofOn) && isOn(Dof);
    // A cylindrical projection rules stereo out, even if its switch is still on from before.
    bool const isStereo = isOn(ProjectionOn) && projection != CylindricalProjection && isOn(Stereo);
    bool const isFisheye = isOn(ProjectionOn) && projection == FisheyeProjection;
    switch (id) {
      case SensorWidth:
        return true;
      case FocusDistance: {
        BaseObject const* const camera = getCamera(*static_cast<BaseTag*>(GetNode()));
        // With a focus object on the camera the distance cannot be typed in; without a camera it
        // can.
        return !camera || !camera->GetData().GetLink(HostCamera::FocusObject, camera->GetDocument());
      }
      case FNumber:
      case Shutter:
      case Iso:
      case ShutterPreset:
      case FNumberPreset:
      case IsoPreset:
        // The presets are listed with their values, since choosing one changes the value.
        return isOn(ExposureOn);
      case Dof:
        return isOn(DofOn);
      case Aperture:
      case CenterBias:
      case Vignetting:
      case Anisotropy:
        return hasLens;
      case Blades:
      case BladeRotation:
        return hasLens && c.GetInt32(Aperture) == PolygonalAperture;
      case BokehShader:
        return hasLens && c.GetInt32(Aperture) == ImageAperture;
      case Projection:
        return isOn(ProjectionOn);
      case CylinderHeight:
        return isOn(ProjectionOn) && projection == CylindricalProjection;
      case Stereo:
        return isOn(ProjectionOn) && projection != CylindricalProjection;
      case EyeDistance:
      case NeckDistance:
      case ConvergenceMode:
        return isStereo;
      case Convergence:
        return isStereo && c.GetInt32(ConvergenceMode) == ChosenConvergence;
      case FisheyeFov:
      case FisheyeFormat:
      case FisheyeMappingPreset:
      case FisheyeMapping:
        return isFisheye;
      case FisheyeCrop:
        // Cropping is offered for the formats other than full frame and custom; the custom one
        // offers a focal length instead.
        return isFisheye && format != int(FisheyeLensFormat::FullFrame) && format != int(FisheyeLensFormat::Custom);
      case FisheyeFocalLength:
        return isFisheye && format == int(FisheyeLensFormat::Custom);
      default:
        return isPostProcessingEnabled(c, id);
    }
  }

  // For values marked isRead the camera is the source. Its value is also copied into the tag's
  // container, so reading a parameter can change the tag, and code that reads the container
  // directly finds the camera's value.
  Bool GetDParameter(GeListNode* node, DescID const& id, GeData& value, DESCFLAGS_GET& flags) override {
    auto& tag = *static_cast<BaseTag*>(node);
    Shared const* const shared = findShared(id[0].id);
    BaseObject* const camera = shared && shared->isRead ? getCamera(tag) : nullptr;
    GeData ofCamera;
    if (camera && camera->GetParameter(shared->cameraId, ofCamera)) {
      // The shutter is inverted: a camera time of 0.02 shows as 50. Times below 0.001 count as
      // 0.001, so 0 shows as 1000 instead of dividing by zero.
      double const number = convertShared(shared->id, ofCamera.GetFloat());
      BaseContainer& c = *tag.GetDataInstance();
      // Writes only when the value is absent or differs, and then moves the preset along: 50 has
      // no entry in the list, so its preset becomes 0.
      if (c.GetType(shared->id) == DataType::None || c.GetFloat(shared->id) != number) {
        c.SetFloat(shared->id, number);
        updatePreset(c, shared->id, number);
      }
      value = GeData(number);
      flags |= DESCFLAGS_GET::Got;
    }
    return TagData::GetDParameter(node, id, value, flags);
  }

  // Carries an edit to the camera and the running render before the base class stores it in the
  // tag. A chosen preset first sets its value through SetParameter, which comes back here under
  // the value's id, so 28 becomes an f-number of 2.8 on tag and camera alike. A preset of 0 sets
  // nothing.
  Bool SetDParameter(GeListNode* node, DescID const& id, GeData const& value, DESCFLAGS_SET& flags) override {
    auto& tag = *static_cast<BaseTag*>(node);
    Int32 const parameter = id[0].id;
    // A preset sets its value, which then goes its own way.
    for (Preset const& preset : PRESETS)
      if (preset.id == parameter && value.GetInt32() >= 1)
        tag.SetParameter(preset.valueId, value.GetInt32() / preset.scale, flags);
    // Choosing the entry past the presets leaves the mapping as it is, and a negative number is
    // treated as preset 0.
    if (parameter == FisheyeMappingPreset && value.GetInt32() < OWN_MAPPING)
      tag.GetDataInstance()->SetFloat(FisheyeMapping, MAPPINGS[std::max(0, value.GetInt32())]);

    // On anything but a camera only the tag itself changes.
    if (BaseObject* const camera = getCamera(tag)) {
      if (Shared const* const shared = findShared(parameter)) {
        // The reciprocal works both ways: a shutter of 50 is written to the camera as 0.02.
        camera->SetParameter(shared->cameraId, convertShared(parameter, value.GetFloat()),
                             flags | DESCFLAGS_SET::Force);
        updatePreset(*tag.GetDataInstance(), parameter, value.GetFloat());
      }
      updateRender(tag, parameter, value);
    }
    return TagData::SetDParameter(node, id, value, flags);
  }

  Bool Message(GeListNode* node, Int32 type, void* data) override {
    auto& tag = *static_cast<BaseTag*>(node);
    if (type == NodeMessage::CheckUpdate && data) {
      // The edit will reach the camera, and undoing it has to.
      auto const& check = *static_cast<DescriptionCheck*>(data);
      // An empty id becomes 0, which matches neither a preset nor a shared value.
      Int32 const id = check.id.GetDepth() ? check.id[0].id : 0;
      // Presets count as well, because the value they set goes on to the camera.
      bool const isPreset = std::any_of(std::begin(PRESETS), std::end(PRESETS), [&](auto& p) { return p.id == id; });
      BaseObject* const camera = isPreset || findShared(id) ? getCamera(tag) : nullptr;
      // An undo step keeps the state at the time of this call, so it has to be added before the
      // camera is changed.
      if (camera && check.doc) check.doc->AddUndo(UNDOTYPE::CHANGE_SMALL, camera);
    } else if (type == NodeMessage::PostSet && data) {
      // By now the switch is stored, so the reload reads its new state.
      DescID const* const id = static_cast<DescriptionPostSet*>(data)->id;
      if (id && std::find(std::begin(OVERRIDES), std::end(OVERRIDES), (*id)[0].id) != std::end(OVERRIDES))
        reloadRender(tag);
    } else if (type == NodeMessage::CheckValues) {
      checkFisheye(*tag.GetDataInstance());
    } else if (type == NodeMessage::Created) {
      // The data is the document here; takeOverSettings copes with null.
      takeOverSettings(tag, static_cast<BaseDocument*>(data));
    }
    return TagData::Message(node, type, data);
  }

  Bool AddToExecution(BaseTag*, PriorityList*) override { return true; }  // it has nothing to do

 private:
  // Finds the post-processing row of the parameter and answers with the switch of its group.
  static bool isPostProcessingEnabled(BaseContainer const& c, Int32 id) {
    constexpr std::pair<int, Int32> SWITCHES[] = {{int(CameraPostProcessOverride::Exposure), OverrideExposure},
                                                  {int(CameraPostProcessOverride::ToneMapping), OverrideToneMapping},
                                                  {int(CameraPostProcessOverride::Vignette), OverrideVignette},
                                                  {int(CameraPostProcessOverride::BloomAndGlare), OverrideBloomGlare},
                                                  {int(CameraPostProcessOverride::Sharpening), OverrideSharpening}};
    for (PostProcessPropertyInfo const& row : PostProcessPropertyInfo::getProperties())
      for (auto const& [group, enabled] : SWITCHES)
        if (row.tagId == id && row.overrideGroup == group) return c.GetBool(enabled);
    // Reached by ids without a row and by rows whose group is not in the table.
    return true;  // the white balance always is the camera's
  }
};

}

template<> void registerNode<TagType::Camera>() { getNubrixPlugin()->registerNubrixPlugin<CameraTag>(); }

}
