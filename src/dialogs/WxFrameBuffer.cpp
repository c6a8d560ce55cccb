#include "dialogs/WxFrameBuffer.h"

#include <array>

#include "app/Plugin.h"
#include "cinema/AttributePanel.h"
#include "cinema/Colour.h"
#include "cinema/HostInfo.h"
#include "cinema/PictureViewer.h"
#include "dialogs/BitmapSaveDialog.h"
#include "dialogs/FrameBufferPicking.h"
#include "gui/GlobalPreferences.h"
#include "kestal/FileDialogs.h"
#include "kestal/Image.h"
#include "kestal/MainThread.h"
#include "kestal/Str.h"
#include "renderer/GlobalRenderInterface.h"
#include "renderer/RenderSession.h"
#include "renderer/utils/CameraPostProcessing.h"
#include "renderer/utils/FrameBufferHandler.h"
#include "renderer/utils/LightMixProperties.h"
#include "utils/Logging.h"
#include "utils/PictureViewer.h"
#include "utils/Utils.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

namespace {

using Preferences = GlobalPreferences;
using StartFlag = GlobalRenderInterface::StartFlag;
using StopFlag = GlobalRenderInterface::StopFlag;

// From the window's plain curve (gamma 2.2) to the host's display colours: entry i belongs to i / 1024.
constexpr int CURVE_STEPS = 1024, CURVE_END = 1536;
std::array<float, CURVE_END + 1> gDisplayCurve;

void fillDisplayCurve() {
  for (int i = 0; i <= CURVE_END; ++i) {
    double const linear = powApprox(float(i) * (1.f / CURVE_STEPS), 2.2f);
    ::Vector const shown = TransformColor({linear, linear, linear}, LinearToSrgb);
    gDisplayCurve[i] = (float(shown.x) + float(shown.y) + float(shown.z)) / 3;
  }
}

float toDisplay(float value) {
  // The comparison comes out false for what is not a number.
  return gDisplayCurve[value > 0 ? int(std::min(value * CURVE_STEPS, float(CURVE_END))) : 0];
}

bool isOn(int preference) { return Preferences::getValue(preference).GetBool(); }
bool isEmpty(IFrameBuffer const& frame) { return frame.getSize().x == 0 || frame.getSize().y == 0; }

// The picture in the core of the window; null: there is none.
IFrameBuffer* getFrame() {
  auto const& session = getNubrixPlugin()->globalSession;
  if (!session || !session->core) return nullptr;
  IFrameBuffer& frame = session->core->getFrameBuffer();
  return isEmpty(frame) ? nullptr : &frame;
}

Optional<BitmapSaveDialog::SaveInfo> askHowToSave() {
  using Option = BitmapSaveDialog::OptionsFlag;
  Flags<Option> options = Option::OFFER_ALPHA;
  if (!isOn(Preferences::VfbHostColors)) options = options | Option::LIBRARY_ONLY;
  return BitmapSaveDialog::open(options, {});
}

void showInHost() {
  MultipassBitmap* bitmap = FrameBufferHandler::copyLastSession(nullptr);
  if (bitmap) ShowBitmap(bitmap);
  MultipassBitmap::Free(bitmap);
}

}

// --- to the window ---

WxFrameBuffer::WxFrameBuffer() {
  auto const& session = getNubrixPlugin()->globalSession;
  if (getNubrixPlugin()->isUiAllowed() && session && session->core) mWindow = WxVfb::of(*session->core);
  fillDisplayCurve();
}

SharedPtr<WxFrameBuffer> WxFrameBuffer::constructInstance() {
  auto bridge = makeSharedPtr<WxFrameBuffer>();
  if (!bridge->mWindow) return bridge;
  bridge->mWindow->setCallbacks(bridge);
  bridge->mWindow->setPickCallback(&answerPick);
  return bridge;
}

SharedPtr<WxFrameBuffer> WxFrameBuffer::getInstance() { return getNubrixPlugin()->frameBuffer; }

bool WxFrameBuffer::open() {
  constexpr int BRING_TO_FRONT = 2;
  if (!mWindow) return false;
  mWindow->open(BRING_TO_FRONT);
  reloadPostProcessingData();
  return true;
}

void WxFrameBuffer::update() {
  if (mWindow) mWindow->redraw(0);
}

void WxFrameBuffer::reloadPostProcessingData() {
  if (!mWindow) return;
  auto const info = CameraPostProcessingProperties::getInfoTextGlobal();
  mWindow->setPostProcessingInfo(info.text, info.controlMask);
  update();
}

bool WxFrameBuffer::isDropped(StatusBarUpdateType type) {
  switch (type) {
    case StatusBarUpdateType::Normal:
      return mStatusHeld;
    case StatusBarUpdateType::Hold:
      return mStatusHeld.exchange(true);
    case StatusBarUpdateType::Release:
      return !mStatusHeld.exchange(false);
    case StatusBarUpdateType::Override:
      mStatusHeld = false;
  }
  return false;
}

void WxFrameBuffer::updateStatus(Kestal::String const& text, StatusBarUpdateType type) {
  if (!mWindow || isDropped(type)) return;
  {
    auto const status = mNewStatus.access();
    bool const isAwaited = status->has_value();
    *status = text;
    if (isAwaited) return;
  }
  executeInMainThread([] {
    SharedPtr<WxFrameBuffer> const bridge = getInstance();
    if (!bridge) return;
    auto const status = bridge->mNewStatus.access();
    if (*status) bridge->mWindow->setStatusText(**status);
    status->reset();
  });
}

Pixel WxFrameBuffer::getCanvasSize() const {
  auto const stored = mCanvasSize.access();
  Pixel const size = *stored;
  return size.x < 0 || size.y < 0 ? Pixel() : size;
}

// --- renders ---

void WxFrameBuffer::windowClosed() {
  if (GlobalRenderInterface::isRunning(GlobalRenderInterface::RenderingCheckFlag::Interactive))
    GlobalRenderInterface::cancelRendering({});
}

void WxFrameBuffer::canvasSizeChanged(Pixel size) {
  auto const stored = mCanvasSize.access();
  *stored = size;
}

void WxFrameBuffer::renderStartClicked(Start start) {
  Flags<StartFlag> const here = Flags(StartFlag::Restart) | StartFlag::FrameBufferWindow;
  if (start == Start::Render) GlobalRenderInterface::startRendering(here);
  if (start == Start::Interactive) GlobalRenderInterface::startRendering(here | StartFlag::Interactive);
  if (start == Start::ResumeLast) GlobalRenderInterface::resumeLastRender(here);
  if (start == Start::ResumeFromFile) GlobalRenderInterface::resumeRenderFromFile(here);
}

void WxFrameBuffer::renderStopClicked(bool cancel) {
  cancel ? GlobalRenderInterface::cancelRendering({}) : GlobalRenderInterface::tryStopRendering(StopFlag::StopDialog);
}

void WxFrameBuffer::historyResumeFromFileClicked(Kestal::Nubrix::Io::Path const& file) {
  GlobalRenderInterface::resumeRenderFromFile(Flags(StartFlag::Restart) | StartFlag::FrameBufferWindow, file);
}

void WxFrameBuffer::duplicateClicked(int) {
  // Final renders are there already.
  if (isOn(Preferences::DuplicateToPictureViewer) && PictureViewerUtils::hasLastRender())
    return PictureViewerUtils::open();
  if (!getFrame()) return;
  showInHost();
}

// --- files ---

BitmapImpl<Rgb, false> WxFrameBuffer::getImageData(IFrameBuffer const& frame, int channel, bool withEffects) const {
  constexpr int WITH_EFFECTS = 0x7F, WITHOUT = 0x7B;
  return frame.getImage(channel, {{0, 0}, frame.getSize()}, withEffects ? WITH_EFFECTS : WITHOUT);
}

void WxFrameBuffer::saveClicked(IFrameBuffer const& frame, int channel) {
  if (isEmpty(frame)) return;
  if (auto const info = askHowToSave()) BitmapSaveDialog::saveImage(getImageData(frame, channel, true), *info);
}

// The picture gets the chosen name, each pass its own behind it.
void WxFrameBuffer::saveAllClicked() {
  IFrameBuffer const* const frame = getFrame();
  auto const chosen = frame ? askHowToSave() : Optional<BitmapSaveDialog::SaveInfo>();
  if (!chosen) return;
  constexpr int PICTURE = -1, WITHOUT_DOT = 1;
  Kestal::Io::PathParts const parts = chosen->path.split(WITHOUT_DOT);
  std::vector<Kestal::String> written;  // in small letters: for some file systems there are no others
  auto const isWritten = [&](Kestal::Io::Path const& file) {
    return std::find(written.begin(), written.end(), Str::toLower(file.nativeStr())) != written.end();
  };
  for (int channel = PICTURE; channel < frame->getElementCount(); ++channel) {
    BitmapSaveDialog::SaveInfo info = *chosen;
    if (channel != PICTURE) {
      Kestal::String const name = parts.stem + "_" + Str::escapeFilename(frame->getElementName(channel));
      info.path = parts.directory / Kestal::Io::Path(name + "." + parts.extension);
      for (int number = 1; isWritten(info.path); ++number)
        info.path = parts.directory / Kestal::Io::Path(name + toStr(number) + "." + parts.extension);
    }
    written.push_back(Str::toLower(info.path.nativeStr()));
    if (!BitmapSaveDialog::saveImage(getImageData(*frame, channel, channel == PICTURE), info)) return;
  }
}

void WxFrameBuffer::dumpVfbClicked() {
  IFrameBuffer const* const frame = getFrame();
  if (!frame) return;
  constexpr int NEW_NAME = 1;
  Kestal::Io::Path const file =
      Wx::filenameSaveDlg(getMainC4DWindowHandle(), "Save as", getNubrixExrFileDialogFilter(), NEW_NAME, {});
  if (file.nativeStr().empty() || frame->dump({{0, 0}, frame->getSize()}, file)) return;
  logMessage(ErrorMsg{.message = "Failed to create file " + file.nativeStr(), .severity = 1, .code = 1});
}

// --- lights and colours ---

bool WxFrameBuffer::bakeLightMixClicked(RenderElementParams::LightSelect const& lights, Rgb const& color,
                                        float intensity) {
  SharedPtr<RenderSession> const session = getNubrixPlugin()->globalSession;
  return session && session->lightMix.bake(*session, lights, color, intensity);
}

void WxFrameBuffer::modifyLightSelectionClicked(ArrayView<OpaqueHandle const> lights, SelectionAction action) {
  constexpr Int32 REPLACE = 0, ADD = 1, REMOVE = 2, OBJECT_MODE = 1, SELECTION_CHANGED = 4;
  SharedPtr<RenderSession> const session = getNubrixPlugin()->globalSession;
  BaseDocument* const document = GetActiveDocument();
  if (!session || !document) return;
  if (action == SelectionAction::Replace) document->SetSelection(nullptr, REPLACE);
  for (OpaqueHandle const& light : lights) {
    if (!light.isType<BaseObject>()) continue;
    if (BaseObject* const object =
            session->findOriginalObject(*document, static_cast<BaseObject const*>(light.pointer)))
      document->SetSelection(object, action == SelectionAction::Remove ? REMOVE : ADD);
  }
  ActiveObjectManager_SetMode(OBJECT_MODE, false);
  EventAdd(SELECTION_CHANGED);
}

void WxFrameBuffer::modifyPreviewBitmap(BitmapImpl<Rgb, false>& image, bool convert) {
  if (!convert || !isOn(Preferences::VfbHostColors)) return;
  Rgb* const pixels = image.data();
  for (int64_t i = 0, count = int64_t(image.getSize().x) * image.getSize().y; i < count; ++i) {
    pixels[i].r = toDisplay(pixels[i].r);
    pixels[i].g = toDisplay(pixels[i].g);
    pixels[i].b = toDisplay(pixels[i].b);
  }
}
