/*
 * Connects the frame buffer window with the plug-in: clicks become calls to the renderer, the
 * document or the saver, and status texts and saving progress travel back. The one instance is
 * reached through the plug-in and may have no window, so calls to it are guarded. Texts from other
 * threads pass to the main thread, where the instance is looked up again. Session and picture are
 * also fetched anew for each action, since they can change in between. At the end of the plug-in,
 * a finalizer waits for the saves before the window lets go of the picture.
 */
#include "dialogs/WxFrameBuffer.h"

#include <array>

#include "app/Plugin.h"
#include "cinema/AttributePanel.h"
#include "cinema/Colour.h"
#include "cinema/HostDialogs.h"
#include "cinema/HostInfo.h"
#include "cinema/PictureViewer.h"
#include "dialogs/BitmapSaveDialog.h"
#include "dialogs/FrameBufferLook.h"
#include "dialogs/FrameBufferPicking.h"
#include "gui/GlobalPreferences.h"
#include "kestal/FileDialogs.h"
#include "kestal/FileUtils.h"
#include "kestal/Image.h"
#include "kestal/MainThread.h"
#include "kestal/Str.h"
#include "kestal/Thread.h"
#include "renderer/GlobalRenderInterface.h"
#include "renderer/RenderSession.h"
#include "renderer/utils/CameraHandler.h"
#include "renderer/utils/CameraPostProcessing.h"
#include "renderer/utils/FrameBufferHandler.h"
#include "renderer/utils/LightMixProperties.h"
#include "utils/Converter.h"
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
// Reaches to 1536 / 1024 = 1.5, so values somewhat brighter than white still have entries of their
// own.
std::array<float, CURVE_END + 1> gDisplayCurve;

void fillDisplayCurve() {
  for (int i = 0; i <= CURVE_END; ++i) {
    // Entry 512 stands for 0.5, which is about 0.218 in linear light.
    double const linear = powApprox(float(i) * (1.f / CURVE_STEPS), 2.2f);
    ::Vector const shown = TransformColor({linear, linear, linear}, LinearToSrgb);
    // A grey goes in, and the mean of the three results gives one curve for all channels.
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
  // The frame belongs to the core of the session. Do not keep the pointer across a dialog, during
  // which the render may be replaced.
  return isEmpty(frame) ? nullptr : &frame;
}

void undo(bool isRedo) {
  BaseDocument* const document = WxFrameBuffer::findDocument();
  bool const isDone = document && (isRedo ? document->Redo() : document->Undo());
  // Is there anything to see of it?
  SharedPtr<RenderSession> const session = getNubrixPlugin()->globalSession;
  // A picture with a look of its own does not change with the document, so undoing there would
  // seem to do nothing.
  bool const followsDocument = session && !session->cameraHandler.getPostProcessing().hasOwnLook;
  // Silent only where the user can see the result; in all other cases the status bar says what
  // happened.
  if (isDone && document == GetActiveDocument() && followsDocument) return;
  Kestal::String text(isRedo ? StringView(L"redo") : StringView(L"undo"));
  if (isDone)
    text = (isRedo ? Kestal::String("Redone in ") : Kestal::String("Undone in ")) + WxFrameBuffer::describe(*document);
  else
    text = "There is nothing to " + text;
  WxFrameBuffer::getInstance()->updateStatus(text, WxFrameBuffer::StatusBarUpdateType::Normal);
}

Optional<BitmapSaveDialog::SaveInfo> askHowToSave(Optional<Kestal::Io::Path> const& file) {
  using Option = BitmapSaveDialog::OptionsFlag;
  Flags<Option> options = Option::OFFER_ALPHA;
  if (!isOn(Preferences::VfbHostColors)) options = options | Option::LIBRARY_ONLY;
  return BitmapSaveDialog::open(options, file);
}

// The picture gets the chosen name, each render pass its own behind it.
Stack<Kestal::Io::Path> getPassFiles(IFrameBuffer const& frame, Kestal::Io::Path const& chosen) {
  constexpr int WITHOUT_DOT = 1;
  Kestal::Io::PathParts const parts = chosen.split(WITHOUT_DOT);
  // The picture is at index 0 and pass n at n + 1. saveAllClicked counts on this order.
  Stack<Kestal::Io::Path> files{chosen};
  auto const isTaken = [&](Kestal::Io::Path const& file) {  // for some file systems there are only small letters
    return std::ranges::any_of(
        files, [&](auto const& other) { return Str::toLower(other.nativeStr()) == Str::toLower(file.nativeStr()); });
  };
  for (int pass = 0; pass < frame.getElementCount(); ++pass) {
    Kestal::String const name = parts.stem + "_" + Str::escapeFilename(frame.getElementName(pass));
    auto file = parts.directory / Kestal::Io::Path(name + "." + parts.extension);
    // Each name is checked against those before it: with shot.exr, three passes called Light
    // become shot_Light.exr, shot_Light1.exr and shot_Light2.exr.
    for (int number = 1; isTaken(file); ++number)
      file = parts.directory / Kestal::Io::Path(name + toStr(number) + "." + parts.extension);
    files.push_back(file);
  }
  return files;
}

::String toHost(Kestal::String const& text) {
  ::String converted;
  Converter::ConvertString(text, converted);
  return converted;
}

// One question for all that are there already.
bool mayReplace(Stack<Kestal::Io::Path> const& files) {
  constexpr int MOST_NAMES = 10;
  Stack<Kestal::String> present;
  for (Kestal::Io::Path const& file : files)
    if (Kestal::Io::fileExists(file)) present.push_back(file.getFileName());
  // With nothing to replace, the user is not asked at all.
  if (present.empty()) return true;
  Kestal::String text = present.size() == 1 ? Kestal::String("Replace this file?\n")
                                            : "Replace these " + toStr(present.size()) + " files?\n";
  for (int i = 0; i < std::min(present.size(), MOST_NAMES); ++i) text << L"\n" << present[i];
  // With 13 files present, ten are named and the last line says "and 3 more".
  if (present.size() > MOST_NAMES) text << L"\nand " << toStr(present.size() - MOST_NAMES) << L" more";
  return QuestionDialog(toHost(text));
}

void showInHost() {
  MultipassBitmap* bitmap = FrameBufferHandler::copyLastSession(nullptr);
  if (bitmap) ShowBitmap(bitmap);
  // The copy belongs to this function and is freed once the host has been given it.
  MultipassBitmap::Free(bitmap);
}

}

// --- to the window ---

WxFrameBuffer::WxFrameBuffer() {
  auto const& session = getNubrixPlugin()->globalSession;
  // Without a user interface or a core the window stays null, and the bridge still exists for its
  // callers.
  if (getNubrixPlugin()->isUiAllowed() && session && session->core) mWindow = WxVfb::of(*session->core);
  fillDisplayCurve();
}

SharedPtr<WxFrameBuffer> WxFrameBuffer::constructInstance() {
  auto bridge = makeSharedPtr<WxFrameBuffer>();
  if (!bridge->mWindow) return bridge;
  // The window needs a shared pointer to the bridge, which the constructor cannot give yet. Hence
  // this separate step.
  bridge->mWindow->setCallbacks(bridge);
  bridge->mWindow->setPickCallback(&answerPick);
  bridge->mWindow->setUndoCallback(&undo);
  bridge->mWindow->setLookCallback(&useLook);
  // While the host and its savers are still there, and the picture.
  auto const finish = [] {
    // The saves come first, while the picture is still there; only then is the window told that it
    // ends.
    getInstance()->finishSaving();
    getInstance()->mWindow->pictureEnds();
  };
  getNubrixPlugin()->registerFinalizer(finish, PluginFinalizerPhase::ActivityEnd);
  return bridge;
}

BaseDocument* WxFrameBuffer::findDocument() {
  auto const& session = getNubrixPlugin()->globalSession;
  Optional<GeMarker> const marker = session ? session->getDocumentMarker() : Optional<GeMarker>();
  // The document may have been closed since the render, or there may be no session. Then the
  // active one takes its place.
  BaseDocument* const shown = marker ? Converter::findDocumentByMarker(*marker) : nullptr;
  return shown ? shown : GetActiveDocument();
}

Kestal::String WxFrameBuffer::describe(BaseDocument const& document) {
  ::String const name = document.GetDocumentName().GetString();
  return name.IsEmpty() ? Kestal::String("an unsaved document") : "\"" + Converter::convertString(name) + "\"";
}

BaseDocument* WxFrameBuffer::findDocumentInFront() {
  BaseDocument* const document = findDocument();
  // Without any document this gives null and no message; the text below is for a picture whose
  // document is not in front.
  if (!document || document == GetActiveDocument()) return document;
  updateStatus("This picture is of " + describe(*document) + ", which is not in front", StatusBarUpdateType::Normal);
  return nullptr;
}

SharedPtr<WxFrameBuffer> WxFrameBuffer::getInstance() { return getNubrixPlugin()->frameBuffer; }

bool WxFrameBuffer::open() {
  constexpr int BRING_TO_FRONT = 2;
  if (!mWindow) return false;
  mWindow->open(BRING_TO_FRONT);
  // Brings the info text up to date and redraws, as the settings may have changed while the window
  // was closed.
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

// Decides whether a text is left out and moves the hold along. After a Hold, Normal texts are
// dropped until a Release or an Override, whose own text is shown.
bool WxFrameBuffer::isDropped(StatusBarUpdateType type) {
  switch (type) {
    case StatusBarUpdateType::Normal:
      return mStatusHeld;
    case StatusBarUpdateType::Hold:
      // The exchange gives the former state: a second Hold is dropped while the first one lasts,
      // and of two threads that try at once only one gets through.
      return mStatusHeld.exchange(true);
    case StatusBarUpdateType::Release:
      // A Release with nothing held is dropped, so it cannot overwrite a newer text.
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
    // A text still waiting means that a call to the main thread is under way. It will show the
    // newer text, so quick updates cost one call, not one each.
    bool const isAwaited = status->has_value();
    *status = text;
    if (isAwaited) return;
  }
  // Outside the block above, because the call takes the same lock and could not get it if it were
  // run at once.
  executeInMainThread([] {
    SharedPtr<WxFrameBuffer> const bridge = getInstance();
    if (!bridge) return;
    auto const status = bridge->mNewStatus.access();
    if (*status) bridge->mWindow->setStatusText(**status);
    // Cleared under the lock, so that the next text asks for a new call.
    status->reset();
  });
}

Pixel WxFrameBuffer::getCanvasSize() const {
  auto const stored = mCanvasSize.access();
  Pixel const size = *stored;
  // A size with a negative side is answered with a default Pixel.
  return size.x < 0 || size.y < 0 ? Pixel() : size;
}

// --- renders ---

void WxFrameBuffer::windowClosed() {
  // Only an interactive render ends with its window; others go on without it.
  if (GlobalRenderInterface::isRunning(GlobalRenderInterface::RenderingCheckFlag::Interactive))
    GlobalRenderInterface::cancelRendering({});
}

void WxFrameBuffer::canvasSizeChanged(Pixel size) {
  auto const stored = mCanvasSize.access();
  *stored = size;
}

void WxFrameBuffer::renderStartClicked(Start start) {
  // Every way to start shares these flags, and Interactive adds one more.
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
  // The host's copy is made only when there is a picture to show.
  if (!getFrame()) return;
  showInHost();
}

// --- files ---

BitmapImpl<Rgb, false> WxFrameBuffer::getImageData(IFrameBuffer const& frame, int channel, bool withEffects) {
  constexpr int WITH_EFFECTS = ReadFlag::Picture | ReadFlag::Alpha | ReadFlag::Linear;
  // Both ways start from the same flags; without effects, only the bits of Effects are taken out.
  return frame.getImage(channel, {{0, 0}, frame.getSize()},
                        withEffects ? WITH_EFFECTS : WITH_EFFECTS & ~ReadFlag::Effects);
}

void WxFrameBuffer::saveClicked(IFrameBuffer const& frame, int channel) {
  if (isEmpty(frame)) return;
  // No info means that the user cancelled, and nothing is saved. The window's channel goes on as
  // it is, -1 being the picture itself.
  if (auto const info = askHowToSave({})) save({{channel, true, *info}});
}

void WxFrameBuffer::saveAllClicked() {
  if (!getFrame()) return;
  constexpr int NEW_NAME = 1, WITHOUT_QUESTION = 2, ONE_ENTRY_PER_FORMAT = 8;
  // The file dialog does not ask about replacing, since it knows only the chosen name. mayReplace
  // asks later, for the passes' files too.
  Kestal::Io::Path const chosen = Wx::filenameSaveDlg(
      getMainC4DWindowHandle(), "Save the picture and all passes",
      getImageFormatsFileDialogFilter(ImageFeature::Save, ONE_ENTRY_PER_FORMAT), NEW_NAME | WITHOUT_QUESTION, {});
  // The picture may have other render passes by now.
  IFrameBuffer const* const frame = chosen.empty() ? nullptr : getFrame();
  if (!frame) return;
  Stack<Kestal::Io::Path> const paths = getPassFiles(*frame, chosen);
  if (!mayReplace(paths)) return;
  // Asked once, and the answer serves all files; each gets its own path below.
  auto const info = askHowToSave(chosen);
  if (!info) return;
  Stack<PictureSaver::File> files;
  for (int i = 0; i < paths.size(); ++i) {
    // Index 0 becomes channel -1, the picture with its effects; index 1 becomes channel 0, the
    // first pass, saved without them.
    files.push_back({i - 1, i == 0, *info});
    files.back().info.path = paths[i];
  }
  save(std::move(files));
}

void WxFrameBuffer::save(Stack<PictureSaver::File> files) {
  SharedPtr<RenderSession> const session = getNubrixPlugin()->globalSession;
  // Checked again, because the render may have gone while the dialogs were open.
  if (!session || !getFrame()) return;
  mSaver.save(session, std::move(files), &showSaving);
}

void WxFrameBuffer::showSaving(Kestal::String const& progress, bool isOver) {
  // Called on the saving thread. The text is captured by value, as the call may run after the
  // caller's string is gone.
  executeInMainThread([progress, isOver] {
    SharedPtr<WxFrameBuffer> const bridge = getInstance();
    if (bridge && bridge->mWindow) bridge->mWindow->showSaving(progress, isOver);
  });
}

void WxFrameBuffer::finishSaving() {
  constexpr int BETWEEN_LOOKS_MS = 50;
  // While this loop keeps the main thread busy, the calls that showSaving leaves for it cannot
  // run. So the progress is fetched from the saver and shown directly.
  while (mSaver.isSaving()) {
    if (mWindow) mWindow->showLastSaving(mSaver.getProgress());
    Kestal::sleep(BETWEEN_LOOKS_MS);
  }
  // Waits for the queue itself, also when the loop had nothing to wait for.
  mSaver.finish();
}

void WxFrameBuffer::dumpVfbClicked() {
  if (!getFrame()) return;
  constexpr int NEW_NAME = 1;
  // A single file, so the dialog may ask about replacing it by itself, unlike in saveAllClicked.
  Kestal::Io::Path const file =
      Wx::filenameSaveDlg(getMainC4DWindowHandle(), "Save as", getNubrixExrFileDialogFilter(), NEW_NAME, {});
  SharedPtr<RenderSession> const session = getNubrixPlugin()->globalSession;
  // An empty path means that the dialog was cancelled. The session is fetched after it, so it is
  // the current one.
  if (!file.nativeStr().empty() && session) mSaver.saveState(session, file, &showSaving);
}

// --- lights and colours ---

bool WxFrameBuffer::bakeLightMixClicked(RenderElementParams::LightSelect const& lights, Rgb const& color,
                                        float intensity) {
  SharedPtr<RenderSession> const session = getNubrixPlugin()->globalSession;
  // Without a session nothing is baked, and the user gets the same answer as for lights that
  // cannot take it.
  bool const isBaked = session && session->lightMix.bake(*session, lights, color, intensity);
  char const* const answer =
      isBaked ? "The lights themselves have it now. With the next render, their mix begins at 1 again"
              : "Nothing was baked: the document has no lights of this pass that could take it";
  updateStatus(Kestal::String::fromAscii(answer), StatusBarUpdateType::Normal);
  return isBaked;
}

void WxFrameBuffer::modifyLightSelectionClicked(ArrayView<OpaqueHandle const> lights, SelectionAction action) {
  constexpr Int32 REPLACE = 0, ADD = 1, REMOVE = 2, OBJECT_MODE = 1, SELECTION_CHANGED = 4;
  SharedPtr<RenderSession> const session = getNubrixPlugin()->globalSession;
  // Selecting in a document that is not in front would go unseen, so this gives null there and
  // tells the user why.
  BaseDocument* const document = findDocumentInFront();
  if (!session || !document) return;
  // Cleared once before the loop, which then adds each light. Replace with an empty list therefore
  // leaves nothing selected.
  if (action == SelectionAction::Replace) document->SetSelection(nullptr, REPLACE);
  for (OpaqueHandle const& light : lights) {
    if (!light.isType<BaseObject>()) continue;
    // The handle points to the object that was rendered; the one to select is its original in the
    // document. Lights without one are passed over.
    if (BaseObject* const object =
            session->findOriginalObject(*document, static_cast<BaseObject const*>(light.pointer)))
      document->SetSelection(object, action == SelectionAction::Remove ? REMOVE : ADD);
  }
  ActiveObjectManager_SetMode(OBJECT_MODE, false);
  // Sent once after all changes, so the host refreshes a single time however many lights there
  // are.
  EventAdd(SELECTION_CHANGED);
}

void WxFrameBuffer::modifyPreviewBitmap(BitmapImpl<Rgb, false>& image, bool convert) {
  // Does nothing unless the caller wants a conversion and the window shows the host's colours.
  if (!convert || !isOn(Preferences::VfbHostColors)) return;
  Rgb* const pixels = image.data();
  // Counted in 64 bits: 50000 by 50000 pixels are 2.5 billion, more than an int holds.
  for (int64_t i = 0, count = int64_t(image.getSize().x) * image.getSize().y; i < count; ++i) {
    pixels[i].r = toDisplay(pixels[i].r);
    pixels[i].g = toDisplay(pixels[i].g);
    pixels[i].b = toDisplay(pixels[i].b);
  }
}
