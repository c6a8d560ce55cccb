#include "renderer/utils/CameraPostProcessing.h"

#include "cinema/BaseTag.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "conversion/Converter.h"
#include "dialogs/ColorMappingDialog.h"
#include "dialogs/WxFrameBuffer.h"
#include "nubrixcore/SettingIds.h"
#include "plugin/Plugin.h"
#include "plugin/PluginIds.h"
#include "renderer/RenderParameters.h"
#include "renderer/RenderSession.h"
#include "renderer/RenderVP.h"
#include "renderer/utils/CameraHandler.h"
#include "tags/CameraParameters.h"

namespace Kestal::Nubrix {

namespace {

using Override = CameraPostProcessOverride;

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

ArrayView<PostProcessPropertyInfo const> getRows() { return PostProcessPropertyInfo::getProperties(); }

// The row of a core setting; -1: it has nothing to do with post-processing.
int findRow(int coreId) {
  for (int i = 0; i < int(getRows().size()); ++i)
    if (getRows()[i].coreId == coreId) return i;
  return -1;
}

bool isOverridden(PostProcessPropertyInfo const& row, Flags<Override> overrides) {
  return row.overrideGroup & overrides.getBits();
}

// Links lie in host memory and are made when they are first needed.
void setLink(BaseLink*& link, BaseList2D* target) {
  if (!link) link = BaseLink::Alloc();
  if (link) link->SetLink(target);
}

void addParagraph(String& text, String const& paragraph) {
  if (!text.empty()) text << L"\n\n";
  text << paragraph;
}

}

bool CameraPostProcessingProperties::broadcastRecursionCheck = false;

CameraPostProcessingProperties::CameraPostProcessingProperties() {
  mSettingsValues.resize(int(getRows().size()), false);
  mCameraValues.resize(int(getRows().size()), false);
}

CameraPostProcessingProperties::~CameraPostProcessingProperties() {
  BaseLink::Free(mDocumentLink);
  BaseLink::Free(mCameraLink);
}

CameraPostProcessingProperties& CameraPostProcessingProperties::operator=(CameraPostProcessingProperties&& other) {
  if (this == &other) return *this;
  std::scoped_lock lock(mLock, other.mLock);
  std::swap(mDocumentLink, other.mDocumentLink);
  std::swap(mCameraLink, other.mCameraLink);
  loaded = bool(other.loaded);
  denoisingCancelled = bool(other.denoisingCancelled);
  interactive = bool(other.interactive);
  mSettingsValues = other.mSettingsValues;
  mCameraValues = other.mCameraValues;
  mCameraName = other.mCameraName;
  mInfoTextOverride = other.mInfoTextOverride;
  mDenoiseAmountAvailable = other.mDenoiseAmountAvailable;
  mHasCameraTag = other.mHasCameraTag;
  mOverrides = other.mOverrides;
  return *this;
}

void CameraPostProcessingProperties::update(ConstContainerWrapper settings, BaseObject* camera, bool isEditorCamera,
                                            Flags<LoadFlag> const& flags) {
  if (!settings) return;
  std::lock_guard lock(mLock);
  bool const resets = flags.has(LoadFlag::ResetAndExposure);
  if (resets)
    for (int i = 0; i < int(getRows().size()); ++i)
      mSettingsValues[i] = mCameraValues[i] = getRows()[i].getDefaultValue();

  // Which groups does the camera override, and where do its values stand?
  BaseContainer const* cameraData = nullptr;
  int PostProcessPropertyInfo::*cameraId = &PostProcessPropertyInfo::tagId;
  if (!flags.has(LoadFlag::SettingsOnly) && !flags.has(LoadFlag::SettingsIntoCamera)) {
    mCameraName.clear();
    mOverrides = {};
    mHasCameraTag = false;
    if (camera) {
      mCameraName = Converter::convertString(camera->GetName());
      if (BaseTag* tag = camera->GetTag(TagType::Camera)) {
        cameraData = tag->GetDataInstance();
        mHasCameraTag = true;
        for (TagSwitch const& entry : TAG_SWITCHES)
          if (cameraData->GetBool(entry.id)) mOverrides = mOverrides | entry.groups;
      } else if (!isEditorCamera && camera->IsInstanceOf(Ocamera)) {
        cameraData = camera->GetDataInstance();
        cameraId = &PostProcessPropertyInfo::cameraId;
        mCameraValues[findRow(Setting::WhiteBalance)] = float(cameraData->GetFloat(HostCamera::WhiteBalance, 6500));
        mOverrides = Override::WhiteBalance;
      }
    }
  }

  for (int i = 0; i < int(getRows().size()); ++i) {
    PostProcessPropertyInfo const& row = getRows()[i];
    if (row.kind != 2 && !resets) continue;
    row.updateProperty(row.settingsId, settings, mSettingsValues[i]);
    if (cameraData) row.updateProperty(row.*cameraId, cameraData, mCameraValues[i]);
  }
  if (resets) {
    int const mode = settings->GetInt32(RenderParameters::DenoiseMode);
    mDenoiseAmountAvailable = mode != 0 && mode != 3 && !interactive;
  }
  if (flags.has(LoadFlag::SettingsIntoCamera)) {
    mHasCameraTag = true;
    mCameraValues = mSettingsValues;
  }
}

void CameraPostProcessingProperties::update(Property const& value, int coreId, UpdateTarget target) {
  std::lock_guard lock(mLock);
  int const row = findRow(coreId);
  if (row < 0) return;
  bool const toCamera =
      target == UpdateTarget::Camera || (target == UpdateTarget::Active && isOverridden(getRows()[row], mOverrides));
  (toCamera ? mCameraValues : mSettingsValues)[row] = value;
}

void CameraPostProcessingProperties::updateAllFromSettings(SynchronizedSettings const& settings) {
  for (PostProcessPropertyInfo const& row : getRows())
    if (row.kind == 2) update(settings.get(row.coreId), row.coreId, UpdateTarget::Active);
}

void CameraPostProcessingProperties::updateActiveCamera(BaseObject& camera) {
  std::lock_guard lock(mLock);
  setLink(mCameraLink, &camera);
}

Property CameraPostProcessingProperties::getActiveProperty(int coreId) const {
  int const row = findRow(coreId);
  if (row < 0) return {};
  std::lock_guard lock(mLock);
  Property const& value = (isOverridden(getRows()[row], mOverrides) ? mCameraValues : mSettingsValues)[row];
  return value.getType() == PropertyType::Empty ? getRows()[row].getDefaultValue() : value;
}

void CameraPostProcessingProperties::store(SynchronizedSettings& settings) const {
  if (!loaded) return;
  std::lock_guard lock(mLock);
  SynchronizedSettings::Batch batch(settings);
  for (int i = 0; i < int(getRows().size()); ++i) {
    PostProcessPropertyInfo const& row = getRows()[i];
    if (row.kind == 2) settings.set(row.coreId, (isOverridden(row, mOverrides) ? mCameraValues : mSettingsValues)[i]);
  }
}

void CameraPostProcessingProperties::saveToSettings(BaseList2D* node) {
  if (!node) return;
  std::lock_guard lock(mLock);
  for (int i = 0; i < int(getRows().size()); ++i)
    if (getRows()[i].kind == 2) getRows()[i].storeProperty(getRows()[i].settingsId, mSettingsValues[i], *node);
}

void CameraPostProcessingProperties::saveToCamera(BaseObject* camera) const {
  std::lock_guard lock(mLock);
  BaseTag* const tag = mHasCameraTag ? camera->GetTag(TagType::Camera) : nullptr;
  if (!tag && !camera->IsInstanceOf(Ocamera)) return;
  for (int i = 0; i < int(getRows().size()); ++i) {
    PostProcessPropertyInfo const& row = getRows()[i];
    if (row.kind != 2) continue;
    if (tag)
      row.storeProperty(row.tagId, mCameraValues[i], *tag);
    else
      row.storeProperty(row.cameraId, mCameraValues[i], *camera);
  }
}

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

BaseObject* CameraPostProcessingProperties::findCamera() const {
  BaseDocument* const document = findDocument();
  std::lock_guard lock(mLock);
  return document && mCameraLink ? static_cast<BaseObject*>(mCameraLink->GetLink(document, NodeType::Object)) : nullptr;
}

void CameraPostProcessingProperties::broadcastChanges() {
  if (broadcastRecursionCheck) return;
  SharedPtr<RenderSession> const session = getNubrixPlugin()->globalSession;
  if (!session) return;
  CameraPostProcessingProperties& properties = session->cameraHandler.getPostProcessing();
  if (!properties.loaded || properties.isDisabled()) return;

  struct Mark {  // also taken back when one of the receivers throws
    Mark() { broadcastRecursionCheck = true; }
    ~Mark() { broadcastRecursionCheck = false; }
  } const mark;
  if (!properties.findDocument())
    properties.attachLinks(session->getDocumentMarker(), session->cameraHandler.getCameraId());
  properties.store(*session->settings);
  if (BaseDocument* const document = properties.findDocument()) properties.saveToSettings(RenderVP::find(document));
  if (BaseObject* const camera = properties.findCamera()) properties.saveToCamera(camera);
  ColorMappingDialog::reloadPostProcessData();
  WxFrameBuffer::getInstance()->reloadPostProcessingData();
  EventAdd();
}

void CameraPostProcessingProperties::broadcastChanges(Property const& value, int coreId, UpdateTarget target) {
  SharedPtr<RenderSession> const session = getNubrixPlugin()->globalSession;
  if (broadcastRecursionCheck || !session) return;
  CameraPostProcessingProperties& properties = session->cameraHandler.getPostProcessing();
  if (properties.isDisabled()) return;
  properties.update(value, coreId, target);
  broadcastChanges();
}

void CameraPostProcessingProperties::disableByAnimation() {
  std::lock_guard lock(mLock);
  mInfoTextOverride = "Tone mapping is not supported during rendering of animation.";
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
    bool const isPartOfToneMapping = kind == Override::WhiteBalance && mOverrides.has(Override::ToneMapping);
    if (mOverrides.has(kind) && !isPartOfToneMapping) names.push_back(group.name);
  }
  String text;
  for (int i = 0; i < names.size(); ++i) {
    text << names[i];
    int const following = names.size() - 1 - i;
    if (following) text << (following > 1 ? StringView(L", ") : StringView(L" and "));
  }
  return text;
}

CameraPostProcessingProperties::InfoText CameraPostProcessingProperties::getInfoText() const {
  constexpr uint32_t ALL = 0xFFFC0, WITHOUT_EV = 0xFFF80, WITHOUT_DENOISE_AMOUNT = 0xFF7C0;
  std::lock_guard lock(mLock);
  if (!mInfoTextOverride.empty()) return {mInfoTextOverride, 0};

  InfoText info;
  bool const hasDocument = mDocumentLink && mDocumentLink->ForceGetLink();
  if (!hasDocument) {
    info.text = "Document was closed, values won't be synchronized.";
  } else if (mOverrides) {
    String names = getOverridesNames();
    if (mCameraLink && mCameraLink->ForceGetLink()) {
      names.data()[0] += L'A' - L'a';
      info.text = names + " controls are synchronized with " +
                  (mCameraName.empty() ? String("camera.") : "'" + mCameraName + "'.");
    } else if (mDenoiseAmountAvailable && !denoisingCancelled && mOverrides.getBits() == 63) {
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
    info.controlMask &= WITHOUT_DENOISE_AMOUNT;
  } else if (denoisingCancelled) {
    addParagraph(info.text, "Denoising was canceled.");
    info.controlMask &= WITHOUT_DENOISE_AMOUNT;
  }
  return info;
}

CameraPostProcessingProperties::InfoText CameraPostProcessingProperties::getInfoTextGlobal() {
  SharedPtr<RenderSession> const session = getNubrixPlugin()->globalSession;
  if (!session || !session->settings->getChangeCount()) return {"Nothing rendered yet.", 0};
  return session->cameraHandler.getPostProcessing().getInfoText();
}

}
