// The node editor with a hundred shaders and with a thousand: a table of times and their ratios, in one run.
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <functional>

#include "QuietConsole.h"
#include "cinema/AtomArray.h"
#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "cinema/CommandData.h"
#include "cinema/DocumentFile.h"
#include "cinema/Host.h"
#include "cinema/HostScript.h"
#include "cinema/NodeTypes.h"
#include "materials/NubrixMaterialParameters.h"
#include "materials/nodesystem/MaterialNodesHook.h"
#include "materials/nodesystem/NodeSystemUiNode.h"
#include "materials/nodesystem/PreviewCache.h"
#include "plugin/PluginIds.h"

namespace {

using namespace Kestal::Nubrix;
using namespace Kestal::Nubrix::NodeSystem;

constexpr Int32 WINDOW = 1040908, CANVAS = 1012;
constexpr int WIDTH = 1600, HEIGHT = 1000;

// Milliseconds of wall time on the steady clock, so a change of the system's time can't distort a
// row.
double measure(std::function<void()> const& work) {
  auto const start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

// So many shaders in one material, each an input of another one.
BaseMaterial& makeMaterial(BaseDocument& document, int count) {
  // Shader i hangs in shader (i - 1) / 3 at input (i - 1) % 3, which fills a tree with three
  // branches: shader 5 goes into shader 1 at its second input, shader 0 into the material's
  // diffuse slot. The parent stands earlier in the vector than its children.
  BaseMaterial* const material = BaseMaterial::Alloc(MaterialType::General);
  document.InsertMaterial(material);
  constexpr Int32 INPUTS[] = {1006, 1007, 1008};
  std::vector<BaseShader*> shaders;
  for (int i = 0; i < count; ++i) {
    BaseShader* const shader = BaseShader::Alloc(NodeType::FusionShader);
    BaseList2D& owner = i ? static_cast<BaseList2D&>(*shaders[size_t(i - 1) / 3]) : *material;
    owner.InsertShader(shader);
    owner.GetDataInstance()->SetLink(i ? INPUTS[(i - 1) % 3] : GeneralMaterial::Diffuse.texture, shader);
    shaders.push_back(shader);
  }
  return *material;
}

// Side by side, as small as a thousand of them must be to be seen together. Answers how many there are.
int placeInRows(BaseList2D& view) {
  constexpr int COLUMNS = 40;
  constexpr double STEP = 1.5;
  int place = 0;
  for (BaseList2D* each = view.GetDown(); each; each = each->GetNext(), ++place) {
    // Whole-number division comes before the step: place 41 is column 1, row 1 and lands at 1.5,
    // 1.5.
    each->GetDataInstance()->SetFloat(EditorNode::X, place % COLUMNS * STEP);
    each->GetDataInstance()->SetFloat(EditorNode::Y, place / COLUMNS * STEP);
  }
  // Forty columns of 1.5 units must fill 1600 pixels, so a column takes 40 pixels. The hover in
  // measureGraph relies on that width.
  view.GetDataInstance()->SetFloat(EditorNode::Zoom, WIDTH / (COLUMNS * STEP) / PIXELS_PER_UNIT);
  for (Int32 const pan : {EditorNode::PanX, EditorNode::PanY}) view.GetDataInstance()->SetFloat(pan, 0);
  return place;
}

bool arePreviewsReady(BaseList2D& view) {
  constexpr Kestal::Pixel SMALLEST(1, 1);
  for (BaseList2D* each = view.GetDown(); each; each = each->GetNext()) {
    BaseList2D* const shader = NodeSystemUiNode::cast(each)->getAttachedNode();
    // The first preview that isn't up to date ends the look, so those behind it are asked for in
    // later calls. The caller has to repeat this while the host's loop turns.
    if (PreviewCache::getOrRequestPreview(*shader, SMALLEST, SMALLEST).state != PreviewCache::State::UpToDate)
      return false;
  }
  return true;
}

struct Times {
  // Start values far above a real time, so that the first measurement replaces them
  double shown = 1e9, redrawn = 1e9;  // milliseconds
};

Times measureGraph(Host& host, int count) {
  Times best;
  constexpr int GRAPHS = 3, REDRAWS = 10, LONGEST_MS = 120000;
  DialogDriver user = HostScript::Get().Find(WINDOW);
  auto const draw = [&] {
    BaseBitmap* picture = user.Snapshot(CANVAS);
    BaseBitmap::Free(picture);
  };
  // Each round builds its own document and graph; the best round counts, since other work on the
  // machine only adds time.
  for (int graph = 0; graph < GRAPHS; ++graph) {
    BaseDocument* const document = ParseDocument(R"({ "cinema": 1, "objects": [] })");
    InsertDocument(document);
    SetActiveDocument(document);
    AtomArray dropped;
    dropped.Append(&makeMaterial(*document, count));
    EventAdd();
    // The host takes up the new active document here, outside the measured time.
    for (int i = 0; i < 3; ++i) host.Pump();
    constexpr Int32 ATOMS = 201;
    // Covers the drop of the material, the making of its nodes and the first picture of the
    // canvas.
    best.shown = std::min(best.shown, measure([&] {
                            if (!user.Drop(CANVAS, WIDTH / 2, HEIGHT / 2, ATOMS, &dropped)) std::exit(1);
                            draw();
                          }));

    BaseList2D& view = *static_cast<BaseList2D*>(MaterialNodesHook::getNodeSystemHead(document)->GetFirst());
    // One node for each shader and one for the material itself
    if (placeInRows(view) != count + 1) std::exit(1);
    draw();
    // Previews still being made would count as redrawing, so measuring waits until each one is
    // ready.
    if (!host.PumpUntil([&] { return arePreviewsReady(view); }, LONGEST_MS)) std::exit(1);
    draw();
    // As the pointer moves from node to node
    for (int i = 0; i < REDRAWS; ++i)
      best.redrawn = std::min(best.redrawn, measure([&] {
                                // Pixels 10 and 50 lie one column of 40 pixels apart, so each
                                // hover after the first enters another node than the last.
                                user.Hover(CANVAS, 10 + 40 * (i % 2), 10);
                                host.Pump();
                              }));
  }
  return best;
}

}

int main() {
  // The final 0 keeps a platform that the caller has set.
  setenv("QT_QPA_PLATFORM", "offscreen", 0);
  quietenConsole();
  Host* const host = Host::Start({});
  if (!host->Attach(CinemaPluginEntry, SOURCE_DIR)) return 1;
  host->Launch();
  if (!CallCommand(WINDOW)) return 1;
  host->Pump();
  constexpr Int32 HIDE_PARAMETERS = 1006;
  if (!HostScript::Get().Find(WINDOW).Press(HIDE_PARAMETERS)) return 1;
  HostScript::Get().Find(WINDOW).Resize(WIDTH, HEIGHT);
  host->Pump();
  // The limits in the table are only printed: the exit code doesn't depend on them.
  Times const few = measureGraph(*host, 100), many = measureGraph(*host, 1000);
  std::printf("%-44s %9s %9s %7s\n", "milliseconds, by shaders", "100", "1000", "ratio");
  std::printf("%-44s %9.1f %9.1f %7.1f (at most 15)\n", "made, arranged and drawn first", few.shown, many.shown,
              many.shown / few.shown);
  std::printf("%-44s %9.1f %9.1f %7.1f (at most 12, and 33 ms)\n", "drawn again, all in sight", few.redrawn,
              many.redrawn, many.redrawn / few.redrawn);
  host->Stop();
}
