/*
 * Keeps renders in the host's picture viewer, each as a node below one head. A manual render goes
 * through startManualRender, nextFrame and stopManualRender; updateLastRender later swaps the last
 * rendering for one with new pixels. gShown remembers the head, the last rendering and the scene
 * data needed to open another, gManual the handles of a render in progress. A finished picture
 * that gives way to an update is kept aside in `finished`, and leaveLast puts it back when the
 * next render begins. gShown exists only between registerPlugin and unregisterPlugin.
 */
#include "utils/PictureViewer.h"

#include <limits>

#include "app/Plugin.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseLink.h"
#include "cinema/Console.h"
#include "cinema/HostInfo.h"
#include "cinema/MainLoop.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/PictureViewer.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "gui/GlobalPreferences.h"
#include "kestal/Locks.h"
#include "kestal/MainThread.h"
#include "renderer/RenderSession.h"
#include "utils/RenderSettingsParameters.h"

namespace Kestal::Nubrix {

namespace {

constexpr Int32 RENDERS = -2, IDLE = -1;  // viewers
constexpr Int32 FINISHED = 1, EXTERNAL_RENDER = 3;

struct Shown {
  BaseLink head;                   // the node below which the host keeps renderings
  BaseList2D* last = nullptr;      // rendering; the user may have deleted it
  BaseList2D* finished = nullptr;  // whose place the last one takes until the next render; in no list
  // What it was made of
  ::String name;
  BaseTime time;
  Int32 frame = 0;
  BaseContainer settings;
};
// A manual render is in progress exactly while `rendering` is set. Nothing here is owned or freed.
struct ManualRender {
  BaseList2D *rendering = nullptr, *frame = nullptr;
  MultipassBitmap* bitmap = nullptr;
};

// Recursive, as clearRenders calls initializeHead with the lock held.
RecursiveLock gLock;  // guards what follows
AutoPtr<Shown> gShown;
ManualRender gManual;

bool isOn(int preference) { return GlobalPreferences::getValue(preference).GetBool(); }

::String getName(BaseDocument const& document) {
  Filename name = document.GetDocumentName();
  name.SetSuffix("");
  return name.IsSet() ? name.GetString() : "Untitled";
}

// One less than possible at most: numbers that are shown begin with 1.
Int32 getFrame(BaseDocument const& document) {
  return std::min(document.GetTime().GetFrame(document.GetFps()), std::numeric_limits<Int32>::max() - 1);
}

void describe(BaseDocument& document) {
  gShown->name = getName(document);
  gShown->frame = getFrame(document);
  gShown->time = document.GetTime();
  if (RenderData* const settings = document.GetActiveRenderData()) gShown->settings = settings->GetData();
}

// Null when the user deleted it.
BaseList2D* getLastNode() {
  BaseList2D* const head = gShown && gShown->last ? gShown->head.ForceGetLink() : nullptr;
  // Only the address is compared, from the head downwards: `last` may point to a node already
  // freed, so it is never read through.
  for (BaseList2D* node = head ? head->GetDown() : nullptr; node; node = node->GetNext())
    if (node == gShown->last) return node;
  return nullptr;
}

void remove(BaseList2D* node) {
  node->Remove();
  BaseList2D::Free(node);
}

void freeFinished() {
  if (gShown) BaseList2D::Free(gShown->finished);
}

// The next render begins: what only followed its document's colours makes room for the picture as it was finished.
void leaveLast() {
  if (!gShown) return;
  // The exchange empties `finished` at once, so the lambda alone has the node and must insert or
  // free it.
  if (BaseList2D* const finished = std::exchange(gShown->finished, nullptr)) {
    BaseLink shown;
    shown.SetLink(getLastNode());
    // The viewer's list is changed on the main thread. The lambda locks for itself and holds the
    // place as a link, since the user may delete that node before it runs.
    executeInMainThread([finished, shown] {
      std::lock_guard lock(gLock);
      BaseList2D* unused = finished;
      BaseList2D* const place = shown.ForceGetLink();
      if (!place || !place->GetUp()) return BaseList2D::Free(unused);  // the user has deleted it
      finished->InsertAfter(place);
      remove(place);
    });
  }
  gShown->last = nullptr;
}

// One number for each picture.
struct FrameRange {
  Float rate = 1;
  Int32 first = 0, last = 0;
};
FrameRange getRange(RenderData* settings) {
  using namespace RenderSettingsParameter;
  constexpr Int32 CURRENT_FRAME = 1;
  if (!settings) return {};
  BaseContainer const data = settings->GetData();
  BaseTime const first = data.GetTime(FirstFrame), last = data.GetTime(LastFrame);
  // No span, or the current frame only: the default single picture, 0 to 0.
  if (!(last > first) || data.GetInt32(FrameSequence) == CURRENT_FRAME) return {};
  GeData stored;  // or that of the document
  Float const rate = settings->GetParameter(DescID(FrameRate), stored) ? stored.GetFloat() : 1;
  // Frames 10 to 20 in steps of 5 give start 10 and others 10 / 5 = 2, thus pictures 2 to 4. A
  // step of 0 or less counts as 1, which keeps the division defined.
  Int64 const step = std::max<Int32>(data.GetInt32(FrameStep, 1), 1), start = first.GetFrame(rate),
              others = std::max<Int64>(0, last.GetFrame(rate) - start) / step;
  return {rate, Int32(start / step), Int32(start / step + others)};
}

// "01:02:05"
::String toClock(int seconds) {
  // 3725 seconds give 01:02:05. Hours are not wrapped, so 360000 seconds give 100:00:00.
  auto const twoDigits = [](int number) { return (number < 10 ? "0" : "") + IntToString(number); };
  return twoDigits(seconds / 3600) + ":" + twoDigits(seconds % 3600 / 60) + ":" + twoDigits(seconds % 60);
}

}

bool PictureViewerUtils::registerPlugin() {
  std::lock_guard lock(gLock);
  gShown = makeAutoPtr<Shown>();
  return bool(gShown);
}

void PictureViewerUtils::unregisterPlugin() {
  std::lock_guard lock(gLock);
  // Must precede the reset: `finished` is a bare pointer to a node in no list, which the reset
  // would not free.
  freeFinished();
  gShown.reset();
  gManual = {};
}

void PictureViewerUtils::initializeSystem() {
  CreatePictureViewer(IDLE);
  CreatePictureViewer(RENDERS);
  EventAdd();
}

// Only an entry knows its head: a passing one tells.
void PictureViewerUtils::initializeHead() {
  std::lock_guard lock(gLock);
  if (!gShown || gShown->head.ForceGetLink()) return;
  // The head is read off as the parent of a throwaway rendering of 1 x 1 pixel, which is removed
  // again. This happens on the main thread only; elsewhere the head stays unknown for now.
  PictureViewer* const viewer =
      isOn(GlobalPreferences::PictureViewerTools) && GeIsMainThread() ? CreatePictureViewer(RENDERS) : nullptr;
  MultipassBitmap* bitmap = viewer ? MultipassBitmap::Alloc(1, 1, ColourMode::RgbaFloat) : nullptr;
  if (!bitmap) return;
  BaseList2D* const rendering = viewer->OpenRendering("", 1, 0, 0, {});
  viewer->EndRendering(viewer->BeginRendering(rendering, bitmap, "", {}, 0, {}), FINISHED);
  viewer->CloseRendering(rendering);
  if (rendering) {
    gShown->head.SetLink(rendering->GetUp());
    remove(rendering);
  }
  MultipassBitmap::Free(bitmap);
}

void PictureViewerUtils::open() {
  auto const& session = getNubrixPlugin()->globalSession;
  if (PictureViewer* const viewer = CreatePictureViewer(session && session->isRendering() ? RENDERS : IDLE))
    viewer->Open();
}

bool PictureViewerUtils::clearRenders() {
  std::lock_guard lock(gLock);
  // Removing nodes during a manual render would leave the handles in gManual dangling.
  if (gManual.rendering || CheckIsRunning(EXTERNAL_RENDER)) return false;
  initializeHead();
  BaseList2D* const head = gShown ? gShown->head.ForceGetLink() : nullptr;
  if (!head) return false;
  while (BaseList2D* const node = head->GetDown()) remove(node);
  freeFinished();
  EventAdd();
  GeUpdateUI();
  return true;
}

bool PictureViewerUtils::hasLastRender() {
  std::lock_guard lock(gLock);
  return getLastNode();
}

void PictureViewerUtils::forgetLastRender() {
  std::lock_guard lock(gLock);
  leaveLast();
}

void PictureViewerUtils::storeLastNode(BaseDocument& document) {
  std::lock_guard lock(gLock);
  if (!gShown) return;
  leaveLast();
  // leaveLast has set `last` to null, so with the tools off no rendering counts as the last.
  if (!isOn(GlobalPreferences::PictureViewerTools)) return;
  describe(document);
  BaseList2D* const head = gShown->head.ForceGetLink();
  // Ends on the list's last child, which is taken as the last rendering.
  for (BaseList2D* node = head ? head->GetDown() : nullptr; node; node = node->GetNext()) gShown->last = node;
}

bool PictureViewerUtils::startManualRender(BaseDocument& document, MultipassBitmap& bitmap) {
  std::lock_guard lock(gLock);
  gManual = {};
  leaveLast();
  PictureViewer* const viewer =
      isOn(GlobalPreferences::DuplicateToPictureViewer) ? CreatePictureViewer(RENDERS) : nullptr;
  if (!viewer) return false;

  RenderData* const settings = document.GetActiveRenderData();
  auto const [rate, first, last] = getRange(settings);
  ::String const name = getName(document);
  gManual.rendering = viewer->OpenRendering(name, rate, first, last, settings ? settings->GetData() : BaseContainer());
  if (!gManual.rendering) return false;
  if (gShown) {
    describe(document);
    gShown->last = gManual.rendering;
    gShown->head.SetLink(gManual.rendering->GetUp());
  }
  gManual.frame = viewer->BeginRendering(gManual.rendering, &bitmap, name, document.GetTime(), getFrame(document), {});
  // Kept by address for nextFrame, so the caller's bitmap must outlive the manual render.
  gManual.bitmap = &bitmap;
  return true;
}

void PictureViewerUtils::nextFrame(BaseDocument& document) {
  std::lock_guard lock(gLock);
  if (!gManual.rendering || !gManual.bitmap || !gShown) return;
  Int32 const frame = getFrame(document);
  // A second call for the same frame must not open a new entry.
  if (frame == gShown->frame) return;
  gShown->frame = frame;
  gShown->time = document.GetTime();
  PictureViewer* const viewer = CreatePictureViewer(RENDERS);
  if (!viewer) return;
  // The former frame is closed before the next one opens with the same bitmap.
  viewer->EndRendering(gManual.frame, FINISHED);
  gManual.frame = viewer->BeginRendering(gManual.rendering, gManual.bitmap, "", gShown->time, frame, {});
}

void PictureViewerUtils::stopManualRender() {
  std::lock_guard lock(gLock);
  PictureViewer* const viewer = gManual.rendering ? CreatePictureViewer(RENDERS) : nullptr;
  if (viewer) {
    viewer->EndRendering(gManual.frame, FINISHED);
    viewer->CloseRendering(gManual.rendering);
  }
  gManual = {};
}

bool PictureViewerUtils::isManualRenderRunning() {
  std::lock_guard lock(gLock);
  return gManual.rendering;
}

// Replaces the last rendering by one with the bitmap's pixels. False means that another render is
// running; true also covers the cases where nothing was to be shown. With `stays` the new picture
// is final and leaves nothing to go back to.
bool PictureViewerUtils::updateLastRender(MultipassBitmap& bitmap, int renderSeconds, bool force, bool stays) {
  std::lock_guard lock(gLock);
  if (gManual.rendering || CheckIsRunning(EXTERNAL_RENDER)) return false;
  BaseList2D* const former = getLastNode();
  PictureViewer* const viewer = CreatePictureViewer(RENDERS);
  if (!isOn(GlobalPreferences::PictureViewerTools) || (!former && !force) || !viewer || !gShown) return true;

  ::String const name = gShown->name.IsEmpty() ? "Untitled" : gShown->name;
  BaseList2D* const rendering = viewer->OpenRendering(name, 1, 0, 0, gShown->settings);
  if (!rendering) return true;  // the former one stays
  // An animation stays whole: this is one of its frames.
  bool const hasFrames = former && former->GetDown() && former->GetDown()->GetNext();
  // With `stays`, or without a single former picture to replace, an older one put aside has no
  // place to return to.
  if (stays || !former || hasFrames) freeFinished();
  if (former && !hasFrames) {
    // On the first update the former rendering is the finished picture and is put aside, unlinked.
    // On the next one `finished` is taken, so the former is only an earlier update and goes.
    if (stays || gShown->finished)
      remove(former);
    else
      (gShown->finished = former)->Remove();
  }
  gShown->last = rendering;
  BaseList2D* const frame = viewer->BeginRendering(rendering, &bitmap, name, gShown->time, gShown->frame + 1, {});
  constexpr Int32 START_TIME = 1012, SECONDS = 1015, CLOCK = 1004;  // labels
  // GeGetTimer counts milliseconds: a render of 90 seconds began 90000 before now.
  bitmap.SetData(START_TIME, GeGetTimer() - renderSeconds * 1000);
  bitmap.SetData(SECONDS, Int32(renderSeconds));
  bitmap.SetData(CLOCK, toClock(renderSeconds));
  viewer->EndRendering(frame, FINISHED);
  viewer->CloseRendering(rendering);
  return true;
}

}
