/*
 * Keeps the post-processing values of a picture in step with the document they come from and with
 * the core settings that show them. mShown holds what the picture uses, once from the render
 * settings and once from the camera; the override groups decide per value which of the two counts.
 * mRead holds what the document said at the last reading, so that followDocument can tell an edit
 * in the document from one made on the picture. Edits on the picture go back through saveEdits,
 * with undo. The document and the camera are held by links and looked up at each use, as either
 * may go away while the picture stays, and a lock guards the values.
 */
#include "renderer/utils/CameraPostProcessing.h"

#include "app/Plugin.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseTag.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "dialogs/ColorMappingDialog.h"
#include "dialogs/WxFrameBuffer.h"
#include "nubrixcore/SettingIds.h"
#include "plugin/PluginIds.h"
#include "renderer/RenderParameters.h"
#include "renderer/RenderSession.h"
#include "renderer/RenderVP.h"
#include "renderer/utils/CameraHandler.h"
#include "tags/CameraParameters.h"
#include "utils/Converter.h"

namespace Kestal::Nubrix {

namespace {

using Override = CameraPostProcessOverride;

// One switch of the camera tag and the groups that it hands over to the camera. The tone mapping
// switch takes white balance along, which has none of its own here.
struct TagSwitch {
  int id;
  Flags<Override> groups;
};
TagSwitch const TAG_SWITCHES[] = {
    {CameraTagParameter::OverrideExposure, Override::Exposure},
    {CameraTagParameter::OverrideToneMapping, Flags(Override::ToneMapping) | Override::WhiteBalance},
    {CameraTagParameter::OverrideVignette, Override::Vignette},
    {CameraTagParameter::OverrideBloomGlare, Override::BloomAndGlare},
    {CameraTagParameter::OverrideSharpening, Override::Sharpening}};

// The index of a row is also the index of its value in the settings and camera arrays, so all of
// them must have the same length and order.
ArrayView<PostProcessPropertyInfo const> getRows() { return PostProcessPropertyInfo::getProperties(); }

// The row of a core setting; -1: it has nothing to do with post-processing.
int findRow(int coreId) {
  for (int i = 0; i < int(getRows().size()); ++i)
    if (getRows()[i].coreId == coreId) return i;
  return -1;
}

// A row without a group is never overridden; its value always comes from the render settings.
bool isOverridden(PostProcessPropertyInfo const& row, Flags<Override> overrides) {
  return row.overrideGroup & overrides.getBits();
}

// Links lie in host memory and are made when they are first needed.
void setLink(BaseLink*& link, BaseList2D* target) {
  // If the allocation fails the link stays null, and the lookups then find nothing.
  if (!link) link = BaseLink::Alloc();
  if (link) link->SetLink(target);
}

// The blank line goes between paragraphs only, so a text that was empty doesn't begin with one.
void addParagraph(String& text, String const& paragraph) {
  if (!text.empty()) text << L"\n\n";
  text << paragraph;
}

}

// Shared by all instances: while one spreads its values, calls to broadcastChanges from the
// receivers return at once instead of going round in a circle.
bool CameraPostProcessingProperties::broadcastRecursionCheck = false;

// Scopes are not to be nested: the end of an inner one would clear the flag while the outer one
// still runs.
struct CameraPostProcessingProperties::Spreading {  // also over when one of the receivers throws
  Spreading() { broadcastRecursionCheck = true; }
  ~Spreading() { broadcastRecursionCheck = false; }
};

// mRead is left empty here. Empty arrays in it mean that the document has not been read yet, and
// several methods test for that.
CameraPostProcessingProperties::CameraPostProcessingProperties() {
  mShown.settings.resize(int(getRows().size()), false);
  mShown.camera.resize(int(getRows().size()), false);
}

CameraPostProcessingProperties::~CameraPostProcessingProperties() {
  BaseLink::Free(mDocumentLink);
  BaseLink::Free(mCameraLink);
}

// Both locks are taken together, which can't deadlock if two threads assign in opposite
// directions. The links are swapped and not copied, so each is still freed exactly once, by one
// destructor or the other.
CameraPostProcessingProperties& CameraPostProcessingProperties::operator=(CameraPostProcessingProperties&& other) {
  if (this == &other) return *this;
  std::scoped_lock lock(mLock, other.mLock);
  std::swap(mDocumentLink, other.mDocumentLink);
  std::swap(mCameraLink, other.mCameraLink);
  loaded = bool(other.loaded);
  denoisingCancelled = bool(other.denoisingCancelled);
  interactive = bool(other.interactive);
  hasOwnLook = bool(other.hasOwnLook);
  mShown = other.mShown;
  mRead = other.mRead;
  mInfoTextOverride = other.mInfoTextOverride;
  mDenoiseAmountAvailable = other.mDenoiseAmountAvailable;
  return *this;
}

// Reads the render settings and, unless the flags forbid it, the camera into mShown. A camera tag
// goes before the parameters of a plain camera object. Without settings nothing changes.
void CameraPostProcessingProperties::update(ConstContainerWrapper settings, BaseObject* camera, bool isEditorCamera,
                                            Flags<LoadFlag> const& flags) {
  if (!settings) return;
  std::lock_guard lock(mLock);
  bool const resets = flags.has(LoadFlag::ResetAndExposure);
  // Every value starts from its default, so one that the document doesn't store has a usable
  // value. Without the reset it keeps what it had, which in a new instance is empty.
  if (resets)
    for (int i = 0; i < int(getRows().size()); ++i)
      mShown.settings[i] = mShown.camera[i] = getRows()[i].getDefaultValue();

  // Which groups does the camera override, and where do its values stand?
  BaseContainer const* cameraData = nullptr;
  // Chooses the column of the table that holds the ids: those of the tag or, further down, those
  // of the camera object.
  int PostProcessPropertyInfo::*cameraId = &PostProcessPropertyInfo::tagId;
  // With either of these flags the name, the groups and the sensor of the camera stay as they are.
  if (!flags.has(LoadFlag::SettingsOnly) && !flags.has(LoadFlag::SettingsIntoCamera)) {
    mShown.cameraName.clear();
    mShown.overrides = {};
    mShown.hasCameraTag = false;
    mShown.sensor.load(settings, camera);
    if (camera) {
      mShown.cameraName = Converter::convertString(camera->GetName());
      if (BaseTag* tag = camera->GetTag(TagType::Camera)) {
        cameraData = tag->GetDataInstance();
        mShown.hasCameraTag = true;
        for (TagSwitch const& entry : TAG_SWITCHES)
          if (cameraData->GetBool(entry.id)) mShown.overrides = mShown.overrides | entry.groups;
      } else if (!isEditorCamera && camera->IsInstanceOf(Ocamera)) {
        // A camera object without a tag overrides white balance and nothing else. The 6500 is for
        // a camera that has no value stored.
        cameraData = camera->GetDataInstance();
        cameraId = &PostProcessPropertyInfo::cameraId;
        mShown.camera[findRow(Setting::WhiteBalance)] = float(cameraData->GetFloat(HostCamera::WhiteBalance, 6500));
        mShown.overrides = Override::WhiteBalance;
      }
    }
  }

  for (int i = 0; i < int(getRows().size()); ++i) {
    PostProcessPropertyInfo const& row = getRows()[i];
    // Rows that are no plain values are read on a reset only; edits of them go through the sensor
    // values instead.
    if (!row.isValue() && !resets) continue;
    row.updateProperty(row.settingsId, settings, mShown.settings[i]);
    if (cameraData) row.updateProperty(row.*cameraId, cameraData, mShown.camera[i]);
  }
  // Decided on a reset only, from the render settings and the interactive flag, which the caller
  // must have set by then.
  if (resets) {
    int const mode = settings->GetInt32(RenderParameters::DenoiseMode);
    mDenoiseAmountAvailable = mode != 0 && mode != 3 && !interactive;
  }
  if (flags.has(LoadFlag::SettingsIntoCamera)) {
    // The camera gets the values of the render settings, as if it had a tag holding them. The
    // groups that it overrides don't change.
    mShown.hasCameraTag = true;
    mShown.camera = mShown.settings;
  }
  // What a take render reads is not kept as the document's word. With mRead empty, the next
  // followDocument of a loaded picture only notes what it finds and changes nothing.
  mRead = flags.has(LoadFlag::OfTake) ? Values() : mShown;
}

// An id outside the table is ignored. Active means the place that the picture takes the value
// from: with exposure overridden the camera's, else that of the settings.
void CameraPostProcessingProperties::update(Property const& value, int coreId, UpdateTarget target) {
  std::lock_guard lock(mLock);
  int const row = findRow(coreId);
  if (row < 0) return;
  bool const toCamera = target == UpdateTarget::Camera ||
                        (target == UpdateTarget::Active && isOverridden(getRows()[row], mShown.overrides));
  (toCamera ? mShown.camera : mShown.settings)[row] = value;
  // The document says so now. It may be undone before anybody reads it.
  if (!mRead.settings.empty()) (toCamera ? mRead.camera : mRead.settings)[row] = value;
}

void CameraPostProcessingProperties::updateAllFromSettings(SynchronizedSettings const& settings) {
  std::lock_guard lock(mLock);
  // update writes into mRead as well, so the old reading is kept and put back. It also takes the
  // lock that is already held here, so the lock has to allow that on one thread.
  Values const read = mRead;
  for (PostProcessPropertyInfo const& row : getRows())
    if (row.isValue()) update(settings.get(row.coreId), row.coreId, UpdateTarget::Active);
  mRead = read;  // the document did not say it
  mShown.sensor.load(settings);
}

void CameraPostProcessingProperties::updateActiveCamera(BaseObject& camera) {
  std::lock_guard lock(mLock);
  setLink(mCameraLink, &camera);
}

// An unknown id gives an empty property. A known one without a value gives the default of its row.
Property CameraPostProcessingProperties::getActiveProperty(int coreId) const {
  int const row = findRow(coreId);
  if (row < 0) return {};
  std::lock_guard lock(mLock);
  Property const& value = (isOverridden(getRows()[row], mShown.overrides) ? mShown.camera : mShown.settings)[row];
  return value.getType() == PropertyType::Empty ? getRows()[row].getDefaultValue() : value;
}

// Before the first load the values mean nothing and must not reach the core. Rows that are no
// plain values are left to the sensor, which writes its own.
void CameraPostProcessingProperties::store(SynchronizedSettings& settings) const {
  if (!loaded) return;
  std::lock_guard lock(mLock);
  SynchronizedSettings::Reading const reading;
  SynchronizedSettings::Batch const batch(settings);
  for (int i = 0; i < int(getRows().size()); ++i) {
    PostProcessPropertyInfo const& row = getRows()[i];
    if (row.isValue())
      settings.set(row.coreId, (isOverridden(row, mShown.overrides) ? mShown.camera : mShown.settings)[i]);
  }
  mShown.sensor.store(settings);
}

// Writes all plain values of the camera's array, whether or not their group is overridden. They go
// into the tag if the shown camera had one, else into the camera object; an object of another kind
// without a tag is left alone.
void CameraPostProcessingProperties::saveToCamera(BaseObject* camera) const {
  std::lock_guard lock(mLock);
  BaseTag* const tag = mShown.hasCameraTag ? camera->GetTag(TagType::Camera) : nullptr;
  if (!tag && !camera->IsInstanceOf(Ocamera)) return;
  for (int i = 0; i < int(getRows().size()); ++i) {
    PostProcessPropertyInfo const& row = getRows()[i];
    if (!row.isValue()) continue;
    if (tag)
      row.storeProperty(row.tagId, mShown.camera[i], *tag);
    else
      row.storeProperty(row.cameraId, mShown.camera[i], *camera);
  }
}

// Both lookups are done before the lock is taken. What isn't found is stored as null and so clears
// an earlier link.
void CameraPostProcessingProperties::attachLinks(Optional<GeMarker> const& marker, C4DNodeUuid const& cameraId) {
  BaseDocument* const document = marker ? Converter::findDocumentByMarker(*marker) : nullptr;
  BaseObject* const camera =
      document && !cameraId.isEmpty() ? Converter::findObjectByUuid(*document, cameraId, 0) : nullptr;
  std::lock_guard lock(mLock);
  setLink(mDocumentLink, document);
  setLink(mCameraLink, camera);
}

BaseDocument* CameraPostProcessingProperties::findDocument() const {
  std::lock_guard lock(mLock);
  return mDocumentLink ? static_cast<BaseDocument*>(mDocumentLink->ForceGetLink()) : nullptr;
}

// The camera is only looked for within the linked document; null once either is gone.
BaseObject* CameraPostProcessingProperties::findCamera() const {
  BaseDocument* const document = findDocument();
  std::lock_guard lock(mLock);
  return document && mCameraLink ? static_cast<BaseObject*>(mCameraLink->GetLink(document, NodeType::Object)) : nullptr;
}

// Reads the document into an instance of its own, so neither mShown nor mRead is touched. Nothing
// is returned if there is no document or it doesn't use this renderer.
Optional<CameraPostProcessingProperties::Values> CameraPostProcessingProperties::readDocument() const {
  BaseDocument* const document = findDocument();
  BaseVideoPost* const renderer = RenderVP::find(document);
  if (!renderer) return {};
  BaseObject* const camera = findCamera();
  bool isEditorCamera = false;
  // Whether the camera is the editor camera of some view has to be found out from the views, as
  // the link only leads to the object. For an editor camera without a tag, update doesn't take
  // white balance from it.
  for (Int32 i = 0; i < document->GetViewCount(); ++i) {
    BaseDraw const* const view = document->GetView(i);
    isEditorCamera |= camera && view && view->GetEditorCamera() == camera;
  }
  // No reset here: a value that the document doesn't store stays empty, and the callers skip it.
  CameraPostProcessingProperties now;
  now.update(renderer->GetDataInstance(), camera, isEditorCamera, {});
  return std::move(now.mShown);
}

// Takes over what has changed in the document since the last reading and leaves alone what was
// only changed on the picture. Returns whether the picture's values are different afterwards.
bool CameraPostProcessingProperties::followDocument() {
  Optional<Values> const now = readDocument();
  if (!now) return false;
  BaseObject const* const camera = findCamera();
  std::lock_guard lock(mLock);
  Values const before = std::exchange(mRead, *now);
  // The first reading for a picture that is already loaded just becomes the basis for later
  // comparisons. If nothing is loaded yet, all values are taken.
  if (before.settings.empty() && loaded) return false;

  bool isEdited = false;
  // Say the document had 1.0 and the picture was set to 2.0. If the document still says 1.0, the
  // picture keeps 2.0; if it now says 1.5, the picture gets 1.5 and counts as edited.
  auto const follow = [&](Array<Property> Values::*values) {
    for (int i = 0; i < int(getRows().size()); ++i) {
      Property const& value = (*now.*values)[i];
      if (value.getType() == PropertyType::Empty || (!before.settings.empty() && value == (before.*values)[i]))
        continue;
      isEdited |= !((mShown.*values)[i] == value);
      (mShown.*values)[i] = value;
    }
  };
  follow(&Values::settings);
  bool const hasOtherSensor = before.settings.empty() || !(now->sensor == before.sensor);
  // If the camera is gone and had a tag, the sensor values are likely to be its own and are kept,
  // rather than replaced by those of the render settings.
  if (hasOtherSensor && (camera || !mShown.hasCameraTag)) {
    isEdited |= !(now->sensor == mShown.sensor);
    mShown.sensor = now->sensor;
  }
  if (!camera && mShown.overrides) return isEdited;  // it was removed: the picture keeps its values
  follow(&Values::camera);
  // The values are already taken over at this point. A change of the groups, the tag or the name
  // alone also counts as a change, since it moves values between the two places or alters the info
  // text.
  if (now->overrides == before.overrides && now->hasCameraTag == before.hasCameraTag &&
      now->cameraName == before.cameraName)
    return isEdited;
  mShown.overrides = now->overrides;
  mShown.hasCameraTag = now->hasCameraTag;
  mShown.cameraName = now->cameraName;
  return true;
}

// Any row other than ISO and f-number is taken for the shutter, so callers may pass rows of the
// sensor only.
void CameraPostProcessingProperties::saveSensorValue(PostProcessPropertyInfo const& row, float value, int id,
                                                     BaseList2D& node, UndoHandle& undo) {
  double& shown = row.coreId == Setting::Iso       ? mShown.sensor.iso
                  : row.coreId == Setting::FNumber ? mShown.sensor.fNumber
                                                   : mShown.sensor.shutter;
  // The shown value is a double and the edit a float. Comparing as float keeps a value such as
  // 1/60 from looking changed by rounding alone.
  if (float(shown) == value) return;
  shown = value;
  // The undo step has to be recorded before the node changes, since it keeps the state to return
  // to.
  undo.addUndo(UNDOTYPE::CHANGE_SMALL, &node);
  node.SetParameter(DescID(id), GeData(Float(value)));
}

// Writes edits made on the picture to wherever the value comes from: the render settings, the
// camera tag or the camera object. If that place is gone, the edit stays with the picture. The
// flag is held throughout, so that messages caused by writing don't start another broadcast.
void CameraPostProcessingProperties::saveEdits(Stack<SynchronizedSettings::Edit> const& edits, UndoHandle& undo) {
  Spreading const spreading;
  BaseVideoPost* const renderer = RenderVP::find(findDocument());
  BaseObject* const camera = findCamera();
  std::lock_guard lock(mLock);
  BaseTag* const tag = camera && mShown.hasCameraTag ? camera->GetTag(TagType::Camera) : nullptr;
  for (SynchronizedSettings::Edit const& edit : edits) {
    int const i = findRow(edit.id);
    if (i < 0) continue;
    PostProcessPropertyInfo const& row = getRows()[i];
    if (!row.isValue()) {
      // Sensor values go into the tag only while its exposure is switched on, else into the render
      // settings.
      bool const isOfTag = tag && tag->GetDataInstance()->GetBool(CameraTagParameter::ExposureOn);
      BaseList2D* const node = isOfTag ? static_cast<BaseList2D*>(tag) : renderer;
      if (node) saveSensorValue(row, edit.value.toFloat(), isOfTag ? row.tagId : row.settingsId, *node, undo);
      continue;
    }
    update(edit.value, edit.id, UpdateTarget::Active);
    // The value present in the node is read first, so an edit that changes nothing leaves no undo
    // step behind.
    auto const save = [&](int id, BaseList2D& node) {
      Property present;
      row.updateProperty(id, node.GetDataInstance(), present);
      if (present == edit.value) return;
      undo.addUndo(UNDOTYPE::CHANGE_SMALL, &node);
      row.storeProperty(id, edit.value, node);
    };
    if (!isOverridden(row, mShown.overrides)) {
      if (renderer) save(row.settingsId, *renderer);
    } else if (tag) {
      save(row.tagId, *tag);
    } else if (camera && camera->IsInstanceOf(Ocamera)) {
      save(row.cameraId, *camera);
    }
  }
  // The document now says what has just been written. Without reading it again, followDocument
  // would take these edits for new ones of the document.
  if (Optional<Values> const now = readDocument()) mRead = *now;
}

// Compares the values in effect, not the places they come from. A value that moved from the render
// settings to the camera and stayed equal is no difference. False if there is no document to
// compare with.
bool CameraPostProcessingProperties::isAsInDocument() const {
  Optional<Values> const now = readDocument();
  if (!now) return false;
  std::lock_guard lock(mLock);
  // Only the resulting exposure counts. ISO 100 with 50 and f/2 gives 100 / (50 * 4) = 0.5, and
  // ISO 200 with 100 and f/2 gives 0.5 too, so the two are equal.
  auto const getExposure = [](CameraSensorProperties const& sensor) {
    return float(sensor.iso / (sensor.shutter * sensor.fNumber * sensor.fNumber));
  };
  if (getActiveProperty(Setting::PhotographicExposure).toBool() &&
      getExposure(now->sensor) != getExposure(mShown.sensor))
    return false;
  for (int i = 0; i < int(getRows().size()); ++i) {
    PostProcessPropertyInfo const& row = getRows()[i];
    // Render regions say which part is rendered and not how it looks, so they are left out.
    bool const isOfPicture = row.coreId != Setting::RenderRegions && row.coreId != Setting::RenderRegionsOn;
    Property const& stored = (isOverridden(row, now->overrides) ? now->camera : now->settings)[i];
    if (row.isValue() && isOfPicture && stored.getType() != PropertyType::Empty &&
        !(stored == getActiveProperty(row.coreId)))
      return false;
  }
  return true;
}

// Sends the values of the current session to the core settings, has the windows read them again
// and tells the host that something changed. Nothing happens before the first load or while an
// animation has it disabled.
void CameraPostProcessingProperties::broadcastChanges() {
  if (broadcastRecursionCheck) return;
  SharedPtr<RenderSession> const session = getNubrixPlugin()->globalSession;
  if (!session) return;
  CameraPostProcessingProperties const& properties = session->cameraHandler.getPostProcessing();
  if (!properties.loaded || properties.isDisabled()) return;
  Spreading const spreading;
  properties.store(*session->settings);
  reloadWindows();
  EventAdd();
}

void CameraPostProcessingProperties::reloadWindows() {
  ColorMappingDialog::reloadPostProcessData();
  WxFrameBuffer::getInstance()->reloadPostProcessingData();
}

// The flag is tested before the value is stored, so a receiver can't alter it while it is being
// spread. If nothing is loaded yet the value is kept, but not sent.
void CameraPostProcessingProperties::broadcastChanges(Property const& value, int coreId, UpdateTarget target) {
  SharedPtr<RenderSession> const session = getNubrixPlugin()->globalSession;
  if (broadcastRecursionCheck || !session) return;
  CameraPostProcessingProperties& properties = session->cameraHandler.getPostProcessing();
  if (properties.isDisabled()) return;
  properties.update(value, coreId, target);
  broadcastChanges();
}

// The text is also the switch: as long as it isn't empty, isDisabled is true and broadcasts stop.
void CameraPostProcessingProperties::disableByAnimation() {
  std::lock_guard lock(mLock);
  mInfoTextOverride = "Tone mapping is not supported during rendering of animation.";
}

void CameraPostProcessingProperties::enableAfterAnimation() {
  std::lock_guard lock(mLock);
  mInfoTextOverride = {};
  mRead = {};  // the document stands at another frame
}

bool CameraPostProcessingProperties::isDisabled() const {
  std::lock_guard lock(mLock);
  return !mInfoTextOverride.empty();
}

// "exposure, tone mapping and vignette"
String CameraPostProcessingProperties::getOverridesNames() const {
  std::lock_guard lock(mLock);
  Stack<StringView> names;
  for (GenericEnumItem const& group : enumItems<Override>()) {
    auto const kind = Override(group.value);
    // The tone mapping switch of the tag brings white balance along, so it is only named when it
    // stands alone, as for a camera object without a tag.
    bool const isPartOfToneMapping = kind == Override::WhiteBalance && mShown.overrides.has(Override::ToneMapping);
    if (mShown.overrides.has(kind) && !isPartOfToneMapping) names.push_back(group.name);
  }
  String text;
  for (int i = 0; i < names.size(); ++i) {
    text << names[i];
    // With three names the first is followed by a comma, as two are still to come, the second by
    // "and", and the last by nothing.
    int const following = names.size() - 1 - i;
    if (following) text << (following > 1 ? StringView(L", ") : StringView(L" and "));
  }
  return text;
}

// Puts together the explanation and the mask of controls that may be used. The first two cases
// stand alone; after them, paragraphs add up and each restriction takes its bit from the mask.
CameraPostProcessingProperties::InfoText CameraPostProcessingProperties::getInfoText() const {
  // ALL has bits 6 to 19 set. WITHOUT_EV lacks bit 6 and WITHOUT_DENOISE_AMOUNT bit 11; combined
  // they give 0xFF780.
  constexpr uint32_t ALL = 0xFFFC0, WITHOUT_EV = 0xFFF80, WITHOUT_DENOISE_AMOUNT = 0xFF7C0;
  std::lock_guard lock(mLock);
  if (!mInfoTextOverride.empty()) return {mInfoTextOverride, 0};
  if (hasOwnLook)
    return {
        "This picture comes from the history. Its colours and its light mix are not those of the document, until "
        "\"Use look\" gives it these.",
        ALL};

  InfoText info;
  bool const hasDocument = mDocumentLink && mDocumentLink->ForceGetLink();
  if (!hasDocument) {
    info.text = "Document was closed, values won't be synchronized.";
  } else if (mShown.overrides) {
    String names = getOverridesNames();
    if (mCameraLink && mCameraLink->ForceGetLink()) {
      // Turns "exposure" into "Exposure". This relies on a first letter between a and z and on a
      // list that isn't empty, which holds because at least one group is overridden here.
      names.data()[0] += L'A' - L'a';
      info.text = names + " controls are synchronized with " +
                  (mShown.cameraName.empty() ? String("camera.") : "'" + mShown.cameraName + "'.");
    } else if (mDenoiseAmountAvailable && !denoisingCancelled && mShown.overrides.getBits() == 63) {
      info.text = "Camera was removed, only denoising will be synchronized with document.";
    } else {
      info.text = "Camera was removed, controls for " + names + " won't be synchronized.";
    }
  }

  info.controlMask = ALL;
  if (getActiveProperty(Setting::PhotographicExposure).toBool()) {
    addParagraph(info.text, "EV spinner is disabled because photographic exposure is being used.");
    info.controlMask = WITHOUT_EV;
  }
  if (!mDenoiseAmountAvailable) {
    addParagraph(info.text, interactive
                                ? String("Blending denoised image with original via denoising amount is available "
                                         "only in non-interactive rendering mode")
                                : "To use 'Denoise amount', enable denoising in Render Settings before rendering.");
    // Combined with &=, so that an EV control disabled above stays disabled.
    info.controlMask &= WITHOUT_DENOISE_AMOUNT;
  } else if (denoisingCancelled) {
    addParagraph(info.text, "Denoising was canceled.");
    info.controlMask &= WITHOUT_DENOISE_AMOUNT;
  }
  return info;
}

CameraPostProcessingProperties::InfoText CameraPostProcessingProperties::getInfoTextGlobal() {
  SharedPtr<RenderSession> const session = getNubrixPlugin()->globalSession;
  if (!session || !session->cameraHandler.getPostProcessing().loaded) return {"Nothing rendered yet.", 0};
  CameraPostProcessingProperties& shown = session->cameraHandler.getPostProcessing();
  // The links are made when they are first needed. As long as the document can't be found, each
  // call tries again by the marker and the camera's id.
  if (!shown.findDocument()) shown.attachLinks(session->getDocumentMarker(), session->cameraHandler.getCameraId());
  return shown.getInfoText();
}

}
