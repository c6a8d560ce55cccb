/*
 * Links the controls of the post-processing dialog with the settings of the global render session,
 * and refreshes the picture viewer after a change. Values flow both ways: `Command` writes a
 * changed control into the settings, and `updateValues` writes the settings into the controls. The
 * settings' change count tells whether the controls are still up to date. The new picture is made
 * by a thread that gathers quick requests into one, and is handed to the main thread to be shown.
 */
#include "dialogs/ColorMappingDialog.h"

#include "app/Plugin.h"
#include "cinema/MultipassBitmap.h"
#include "gui/GlobalPreferences.h"
#include "kestal/MainThread.h"
#include "renderer/RenderSession.h"
#include "renderer/utils/CameraPostProcessing.h"
#include "renderer/utils/FrameBufferHandler.h"
#include "renderer/utils/RenderSettingSynchronizer.h"
#include "renderer/utils/SynchronizedSettings.h"
#include "utils/Converter.h"
#include "utils/PictureViewer.h"

using namespace Kestal::Nubrix;
using Kestal::SharedPtr;

namespace {

constexpr Int32 LAYOUT = 1911, INFO = 1947, LUT_FILE = 1950, CHOOSE_LUT = 1956;
constexpr Int32 DOCUMENT_CHANGED = 604, NEW_VALUE = FourCC("meva");

bool canEditLastRender() { return GlobalPreferences::getValue(GlobalPreferences::PictureViewerTools).GetBool(); }
::String toHost(Kestal::String const& text) {
  ::String result;
  Converter::ConvertString(text, result);
  return result;
}
SharedPtr<RenderSession> getSession() { return getNubrixPlugin()->globalSession; }

void show(GeDialog& dialog, PostProcessPropertyInfo const& info, Property const& value) {
  // May be null. Numbers are then not shown, as they have no range; switches and texts don't need
  // one.
  PropertyDescriptor const* const descriptor = PropertyDescriptor::get(info.coreId);
  switch (info.type) {
    case PropertyType::Bool:
      dialog.PutSwitch(info.dialogId, value.toBool());
      return;
    case PropertyType::String:
      dialog.PutText(info.dialogId, toHost(value.toString()));
      return;
    case PropertyType::Int:
      if (descriptor)
        dialog.PutInteger(info.dialogId, value.toInt(), descriptor->minimum.toInt(), descriptor->maximum.toInt());
      return;
    case PropertyType::Float:
      if (descriptor) {
        // Sliders end where hardly anybody goes on; the field takes all that the core does.
        constexpr float OFTEN = 10, OPEN_END = 99, LARGEST_OPEN_END = 1000;
        float const smallest = descriptor->minimum.toFloat(), largest = descriptor->maximum.toFloat();
        // A range counts as open if its end lies from 99 to 1000. The rotation is excepted, so its
        // slider covers the full range.
        bool const isOpen =
            largest >= OPEN_END && largest <= LARGEST_OPEN_END && info.coreId != Setting::StreakRotation;
        // A range from -100 to 100 gets a slider from -10 to 10 and steps of 0.1, while the field
        // still takes -100 to 100. A range from 0 to 1 keeps its ends and gets steps of 0.01.
        dialog.PutNumber(info.dialogId, value.toFloat(), isOpen ? std::max(smallest, -OFTEN) : smallest,
                         isOpen ? OFTEN : largest, largest > 1 ? 0.1 : 0.01, FourCC("frea"), false, smallest, largest);
      }
      return;
    default:
      return;
  }
}

}

// --- the picture viewer ---

void ColorMappingUpdateThread::request(bool stays) {
  // Only ever set here, never cleared, so one lasting request in a burst makes the whole burst
  // last.
  if (stays) mStays = true;
  // The old value tells what the thread is doing. Unless it is ENDING, a running thread will still
  // look at the delay and needs no restart. After ENDING it has left its loop and would miss the
  // request, so it is waited for and started anew.
  int const former = mDelay.exchange(BURST_MS);
  if (IsRunning() && former != ENDING) return;
  End(true);
  mDelay = BURST_MS;
  Start();
}

void ColorMappingUpdateThread::Main() {
  int atWork = 0;
  do {
    // Each round takes the delay and leaves 0. With requests at 0 and 60 ms, the first sleep ends
    // at about 100 ms, finds the delay set again and sleeps until about 200 ms; then a single
    // picture is made.
    while (int const delay = mDelay.exchange(0)) {
      if (TestBreak()) return;
      GeSleep(delay);
    }
    int seconds = 0;
    // Taken before the picture is copied, so a lasting request that comes in meanwhile is kept for
    // the next round.
    bool const stays = mStays.exchange(false);
    if (MultipassBitmap* const bitmap = FrameBufferHandler::copyLastSession(this, &seconds))
      Kestal::executeInMainThread([bitmap, seconds, stays] {
        // The task owns the bitmap and has to free it. The captured pointer is constant, and Free
        // wants one it can change, hence the copy.
        MultipassBitmap* shown = bitmap;
        PictureViewerUtils::updateLastRender(*shown, seconds, false, stays);
        MultipassBitmap::Free(shown);
      });
    // A failed exchange overwrites this with the value it found, so it is reset for each round.
    // The exchange checks for new requests and marks the end in one step; a request can't slip in
    // between.
    atWork = 0;
  } while (!mDelay.compare_exchange_strong(atWork, ENDING));
}

// --- the dialog ---

ColorMappingDialog* ColorMappingDialog::sInstance = nullptr;

ColorMappingDialog::ColorMappingDialog() { sInstance = this; }
ColorMappingDialog::~ColorMappingDialog() { sInstance = nullptr; }

// Does nothing before the dialog object exists. With a closed window the controls are left alone,
// but the picture viewer is still refreshed.
void ColorMappingDialog::reloadPostProcessData() {
  if (!sInstance) return;
  sInstance->updateValues(false);
  sInstance->updateGui();
  sInstance->updatePictureViewer();
}

Bool ColorMappingDialog::CreateLayout() { return AddResource(LAYOUT, BFH_SCALEFIT | BFV_SCALEFIT); }

Bool ColorMappingDialog::InitValues() {
  updateValues(true);
  updateGui();
  return true;
}

void ColorMappingDialog::updateValues(bool force) {
  SharedPtr<RenderSession> const session = getSession();
  if (!session || !IsOpen()) return;
  int const version = int(session->settings->getChangeCount());
  // Saves writing all controls again if nothing has changed since they were last filled.
  if (!force && version == mShownVersion) return;
  mShownVersion = version;
  for (PostProcessPropertyInfo const& info : PostProcessPropertyInfo::getProperties())
    if (info.dialogId > 0) show(*this, info, session->settings->get(info.coreId));
}

void ColorMappingDialog::updateGui() {
  if (!IsOpen()) return;
  CameraPostProcessingProperties::InfoText info = CameraPostProcessingProperties::getInfoTextGlobal();
  SharedPtr<RenderSession> const session = getSession();
  // The mask 0 shares no bit with any row, so all controls are disabled while the text explains
  // why.
  if (!canEditLastRender() && session && !session->isRendering())
    info = {"Picture viewer supports post-processing only during rendering.", 0};
  for (PostProcessPropertyInfo const& row : PostProcessPropertyInfo::getProperties()) {
    // One common bit is enough: masks 6 and 2 enable the row, 4 and 2 don't.
    bool const isEnabled = info.controlMask & uint32_t(row.controlMask);
    if (row.dialogId > 0) Enable(row.dialogId, isEnabled);
    if (row.dialogId == LUT_FILE) Enable(CHOOSE_LUT, isEnabled);
  }
  PutText(INFO, toHost(info.text));
}

void ColorMappingDialog::updatePictureViewer() {
  SharedPtr<RenderSession> const session = getSession();
  // Taken and cleared at once, so one edit marks only one update as lasting.
  bool const isEdited = std::exchange(mIsEdited, false);
  // While rendering, or if the film is unchanged, no new picture is needed. Without a session the
  // request is made all the same.
  bool const isAsItIs = session && (session->isRendering() || session->isFilmAsRendered());
  if (canEditLastRender() && !isAsItIs) mThread.request(isEdited);
}

Bool ColorMappingDialog::CoreMessage(Int32 id, BaseContainer const& message) {
  if (id == DOCUMENT_CHANGED) updateGui();
  return GeDialog::CoreMessage(id, message);
}

Bool ColorMappingDialog::Command(Int32 id, BaseContainer const& message) {
  SharedPtr<RenderSession> const session = getSession();
  if (id == CHOOSE_LUT && session) {
    constexpr Int32 ANY_FILE = 0, LOAD = 0;
    Filename file;
    Kestal::Io::Path path;
    // Cancelling the file dialog leaves settings and controls as they were.
    if (!file.FileSelect(ANY_FILE, LOAD, "Open LUT file")) return true;
    Converter::convertPath(file, path);
    mIsEdited = true;
    session->settings->set(Setting::LutFile, path.nativeStr());
    updateValues(false);
    return true;
  }
  for (PostProcessPropertyInfo const& info : PostProcessPropertyInfo::getProperties()) {
    if (info.dialogId <= 0 || info.dialogId != id || !session) continue;
    SynchronizedSettings& settings = *session->settings;
    mIsEdited = true;
    // Has to be asked before the change, which raises the count itself.
    bool const isShown = int(settings.getChangeCount()) == mShownVersion;
    {
      SynchronizedSettings::Batch const batch(settings);
      settings.set(info.coreId, reinterpret<Property>(message.GetData(NEW_VALUE), info.type));
      // If the controls showed count 7 and the change makes it 8, 8 is noted and the next update
      // skips them. If the settings were already at 9, the old number stays, and the next update
      // fills in what the controls have missed.
      if (isShown) mShownVersion = int(settings.getChangeCount());  // the control has the value already
    }
    break;
  }
  return GeDialog::Command(id, message);
}
