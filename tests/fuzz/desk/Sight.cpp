/*
 * Checks the active document in two ways: look() compares the view with one painted from nothing,
 * and lookAtCopy() compares the document with a copy that was saved and loaded. For the copy,
 * takePicture() waits until previews have settled, then keeps the image of the view and the
 * brightness sums that readRender() takes from a running interactive render. A view that shows a
 * render is left out of the image comparison and judged by those sums alone. Differences end in
 * fail(), which saves the evidence before it reports.
 */
#include "Sight.h"

#include <QApplication>
#include <QPixmap>
#include <QWidget>
#include <QWindow>

#include "cinema/BaseDraw.h"
#include "cinema/BitmapFilters.h"
#include "cinema/DocumentFile.h"
#include "cinema/MainLoop.h"
#include "cinema/MaterialPreview.h"
#include "cinema/RenderData.h"
#include "cinema/src/views/ShadedView.h"
#include "cinema/src/views/ViewScene.h"
#include "fuzz/storm/Documents.h"
#include "fuzz/storm/Seeds.h"
#include "renderer/GlobalRenderInterface.h"
#include "renderer/RenderParameters.h"
#include "renderer/RenderSession.h"
#include "renderer/RenderVP.h"
#include "renderer/newir/InteractiveHandler.h"

using namespace Kestal::Nubrix;
using Interface = GlobalRenderInterface;

namespace {

constexpr Int32 BINARY = DocumentFormat::Binary, JSON = DocumentFormat::Json, LONGEST_WAIT = 100000;

// Rendered pixels change with each pass, so such a view cannot be held against a fresh painting. A
// single texture among its draw records is enough to count.
bool showsRender(BaseDraw& view) {
  return view.ShowsRendered() || std::ranges::any_of(view.GetRecords(), [](DrawRecord const& record) {
           return record.kind == DrawKind::Texture;
         });
}

// But for rounding.
bool looksLike(BaseBitmap const& one, BaseBitmap const& other) {
  // On a scale from 0 to 1 this is about 5 of 255 steps. One channel of one pixel beyond it makes
  // the pictures differ.
  constexpr Float32 TOLERANCE = 0.02f;
  Int32 const width = one.GetWidth(), height = one.GetHeight();
  if (width != other.GetWidth() || height != other.GetHeight()) return false;
  std::vector<Float32> a(std::size_t(width) * 4), b = a;
  for (Int32 y = 0; y < height; ++y) {
    one.ReadRow(0, y, width, a.data());
    other.ReadRow(0, y, width, b.data());
    if (!std::ranges::equal(a, b, [](Float32 x, Float32 z) { return std::abs(x - z) <= TOLERANCE; })) return false;
  }
  return true;
}

std::unique_ptr<BaseBitmap> paintAnew(BaseDraw& view) {
  // A new ShadedView holds nothing from earlier paintings, so whatever the shown view failed to
  // update stands out against it.
  ShadedView fresh;
  return std::unique_ptr<BaseBitmap>(PaintView(view, fresh));
}

// But for the noise, which is large where little light comes.
bool renderLike(std::vector<Float32> const& one, std::vector<Float32> const& other) {
  // DARK keeps the allowance from vanishing near black. Sums of 0 and 4 pass, as 4 is below 0.2 *
  // (20 + 4) = 4.8; 0 and 6 do not, as 6 is above 5.2. Lists of different length are never alike.
  constexpr Float32 TOLERANCE = 0.2f, DARK = 20;  // sums of a part
  return std::ranges::equal(one, other, [](Float32 a, Float32 b) {
    return !(std::abs(a - b) > TOLERANCE * (DARK + std::max(std::abs(a), std::abs(b))));
  });
}

// What was seen stays in the working folder, with the document.
[[noreturn]] void fail(BaseBitmap const* shown, BaseBitmap const* expected, std::string const& finding) {
  for (auto const& [picture, name] : {std::pair(shown, "shown.png"), std::pair(expected, "expected.png")})
    if (picture) picture->Save(Filename(name), FindFormatOf(Filename(name)), nullptr, {});
  SaveDocument(GetActiveDocument(), "found.json", 0, JSON);
  report(finding + ": see " + std::filesystem::current_path().string());
}

}

void Sight::look() {
  constexpr Int32 LOOKS_AT_WINDOWS = 16;  // once in so many
  if (++mLooks % LOOKS_AT_WINDOWS == 0)
    for (QWidget* const window : QApplication::topLevelWidgets())
      if (window->isVisible() && window->windowHandle()) window->grab();

  BaseDraw& view = *GetActiveDocument()->GetActiveView();
  BaseBitmap const* shown = view.GetImage();
  if (!shown || showsRender(view) || looksLike(*shown, *paintAnew(view))) return;
  // Perhaps the preview of a material has come in between.
  WaitForPreviews(LONGEST_WAIT);
  mHost.Pump();
  // Fetched again, because the pumping may have replaced the image.
  shown = view.GetImage();
  auto const fresh = paintAnew(view);
  if (!showsRender(view) && !looksLike(*shown, *fresh))
    fail(shown, fresh.get(), "the view differs from one that is drawn anew");
}

// Once nothing is on its way any more.
Sight::Picture Sight::takePicture() {
  EventAdd();
  mHost.Pump();
  BaseDraw& view = *GetActiveDocument()->GetActiveView();
  for (Int32 i = 0; i < 2; ++i) {  // the first look asks for previews
    view.GetImage();
    if (!WaitForPreviews(LONGEST_WAIT)) report("the previews do not end");
    mHost.Pump();
  }
  Picture picture;
  // The clone outlasts the view's own image, which lookAtCopy() needs once another document is
  // active.
  if (BaseBitmap const* const shown = view.GetImage(); shown && !showsRender(view))
    picture.view.reset(shown->GetClone());
  picture.rendered = readRender();
  return picture;
}

// Of the render in the window, with enough passes for little noise. Nothing when that takes long, as in dense smoke.
std::vector<Float32> Sight::readRender() {
  constexpr Int32 PATIENCE = 8000, PASSES = 300, PARTS = 4, PART = STORM_WIDTH / PARTS, BEAUTY = -1,
                  AS_RENDERED = 49 | 8;
  BaseVideoPost* const renderer = RenderVP::find(GetActiveDocument());
  auto const session = Interface::getInteractiveSession();
  if (!renderer || !session || !Interface::isRunning(Interface::RenderingCheckFlag::Interactive)) return {};
  GeData former;
  DescID const limit(RenderParameters::InteractivePassLimit);
  renderer->GetParameter(limit, former);
  renderer->SetParameter(limit, PASSES);
  EventAdd();
  // Both are needed: the handler has taken in the latest changes, and the passes up to the limit
  // are done.
  auto const isThere = [&] { return session->interactiveHandler.isUpToDate() && !session->frameData.rendering; };
  bool const isQuick = mHost.PumpUntil(isThere, PATIENCE);
  auto const block =
      session->core->getFrameBuffer().readRegion(BEAUTY, AS_RENDERED, {{0, 0}, {STORM_WIDTH, STORM_HEIGHT}});
  // The image is summed in squares, PARTS to a row. With a PART of 40, the pixel at x 50, y 90
  // goes to 90 / 40 * 4 + 50 / 40 = 9.
  std::vector<Float32> parts(std::size_t(PARTS) * STORM_HEIGHT / PART);
  for (Int32 y = 0; block.pixels && y < STORM_HEIGHT; ++y)
    for (Int32 x = 0; x < STORM_WIDTH; ++x)
      for (Int32 c = 0; c < 3; ++c)
        parts[std::size_t(y / PART * PARTS + x / PART)] += block.pixels[4 * (y * block.rowLength + x) + c];
  Kestal::kestalFree(block.pixels);
  // The former limit comes back even when time ran out, which is why the result is dropped only
  // after this. Otherwise the check itself would alter the document.
  renderer->SetParameter(limit, former);
  return isQuick ? parts : std::vector<Float32>();
}

void Sight::lookAtCopy(bool isBinary) {
  BaseDocument* const document = GetActiveDocument();
  Filename const file(std::filesystem::absolute(isBinary ? "desk.c4d" : "desk.json").c_str());
  // Without a selection, no highlight or handle can make the original differ from the copy.
  document->SetSelection(nullptr, 0);
  Picture const original = takePicture();
  if (!SaveDocument(document, file, 0, isBinary ? BINARY : JSON)) report("the document cannot be saved");
  String error;
  BaseDocument* copy = LoadDocument(file, SCENEFILTER(0), nullptr, &error);
  if (!copy) report("the saved document cannot be read: " + error.ToUtf8());
  InsertDocument(copy);
  SetActiveDocument(copy);
  if (!original.rendered.empty()) {
    // The running session was started for the original, so it is restarted now that the copy is
    // active.
    Interface::startRendering(Kestal::Flags(Interface::StartFlag::Interactive) | Interface::StartFlag::Restart);
    if (!mHost.PumpUntil([] { return bool(Interface::getInteractiveSession()); }, LONGEST_WAIT))
      report("the saved document does not render");
  }
  Picture const opened = takePicture();
  if (original.view && opened.view && !looksLike(*opened.view, *original.view))
    fail(opened.view.get(), original.view.get(), "the saved document looks different");
  if (!opened.rendered.empty() && !renderLike(opened.rendered, original.rendered))
    fail(opened.view.get(), original.view.get(), "the saved document renders differently");
  KillDocument(copy);
  SetActiveDocument(document);
}
