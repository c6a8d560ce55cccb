// Pairs every way for an object or lamp to come about (generators, instances of every kind, of groups, of each other)
// with all that can name it: masks, the override, lists of lamps and shaders, light passes, tags. The final and the
// interactive picture must be those of the same scene with plain copies; the pairs that differ are listed.
// `bench_Pairs mask` looks only at those whose name contains that word.
#include <array>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <map>

#include "PairScenes.h"
#include "QuietConsole.h"
#include "cinema/BaseDocument.h"
#include "cinema/DocumentFile.h"
#include "cinema/Host.h"
#include "cinema/MainLoop.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "kestal/Memory.h"
#include "renderer/GlobalRenderInterface.h"
#include "renderer/RenderFrameData.h"
#include "renderer/RenderSession.h"
#include "renderer/RenderVP.h"
#include "renderer/newir/InteractiveHandler.h"

using Kestal::Nubrix::GlobalRenderInterface;
using Kestal::Nubrix::RenderSession;

namespace {

// The block size divides both sides, so a picture has 6 x 4 blocks. The sides are those that
// writeDocument puts into the scene.
constexpr int WIDTH = 48, HEIGHT = 32, BLOCK = 8;

using Picture = std::vector<float>;  // means of blocks, red, green and blue
Picture readPicture(RenderSession const& session, int layer) {
  constexpr int AS_RENDERED = Kestal::Nubrix::ReadFlag::Weighted | Kestal::Nubrix::ReadFlag::Alpha;
  auto const pixels = session.core->getFrameBuffer().readRegion(layer, AS_RENDERED, {{0, 0}, {WIDTH, HEIGHT}});
  Picture picture(3 * (WIDTH / BLOCK) * (HEIGHT / BLOCK));
  // Pixels come as four floats with rowLength pixels to a row; alpha is passed over. Pixel 17, 9
  // lies in block 8 and adds to entries 24 to 26. Without pixels the picture stays black.
  for (int y = 0; pixels.pixels && y < HEIGHT; ++y)
    for (int x = 0; x < WIDTH; ++x)
      for (int c = 0; c < 3; ++c)
        picture[3 * (y / BLOCK * (WIDTH / BLOCK) + x / BLOCK) + c] +=
            pixels.pixels[4 * (y * pixels.rowLength + x) + c] / (BLOCK * BLOCK);
  Kestal::kestalFree(pixels.pixels);
  return picture;
}

BaseDocument* open(std::string const& json) {
  ::String error;
  BaseDocument* const document = ParseDocument(json.c_str(), &error);
  if (document) return document;
  std::fprintf(stderr, "%s\n%s\n", error.ToUtf8().c_str(), json.c_str());
  std::exit(1);
}

Picture render(std::string const& json, int layer) {
  BaseDocument* document = open(json);
  document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0));
  // Filled when the frame is done, while the session still exists. If that never happens it stays
  // empty, which areAlike counts as different.
  Picture picture;
  auto const callback = RenderVP::find(document)->GetNodeData<RenderVP>()->getSession()->addRenderCallback(
      [&](RenderSession& session, float, RenderSession::RenderCallbackPhase phase) {
        if (phase == RenderSession::RenderCallbackPhase::FrameDone) picture = readPicture(session, layer);
      });
  AutoAlloc<MultipassBitmap> bitmap(WIDTH, HEIGHT, ColourMode::RgbaFloat);
  // The document isn't cloned, so the session that got the callback is the one that renders.
  RenderDocument(document, document->GetActiveRenderData()->GetData(), nullptr, nullptr, bitmap,
                 RENDERFLAGS::ExternalRender | RENDERFLAGS::NoDocumentClone, nullptr);
  BaseDocument::Free(document);
  return picture;
}

Picture renderInteractively(Host& host, std::string const& json, int layer) {
  constexpr int LONGEST_WAIT_MS = 60000;
  BaseDocument* document = open(json);
  InsertDocument(document);
  SetActiveDocument(document);
  Picture picture;
  // If the render can't start, the picture stays empty and the pair counts as different.
  if (GlobalRenderInterface::startRendering(GlobalRenderInterface::StartFlag::Interactive)) {
    auto const session = GlobalRenderInterface::getSession();
    // Up to date alone doesn't do: a frame may still be in work.
    host.PumpUntil([&] { return session->interactiveHandler.isUpToDate() && !session->frameData.rendering; },
                   LONGEST_WAIT_MS);
    picture = readPicture(*session, layer);
  }
  // Waits for the render's end before the document it reads goes away
  GlobalRenderInterface::cancelRendering(GlobalRenderInterface::StopFlag::Wait);
  KillDocument(document);
  return picture;
}

// By more than noise, which so many passes leave.
bool areAlike(Picture const& a, Picture const& b) {
  // Relative to the brighter value plus a share of the brightest one, so dark blocks aren't judged
  // too strictly. With a brightest value of 1, 0.5 and 0.46 are alike: they differ by 0.04, and
  // 0.044 is allowed.
  constexpr double TOLERANCE = 0.08;
  if (a.empty() || a.size() != b.size()) return false;
  double brightest = 0;
  for (float const value : b) brightest = std::max(brightest, double(value));
  // Written as a negation so that a value that is no number counts as a difference.
  for (size_t i = 0; i < a.size(); ++i)
    if (!(std::abs(a[i] - b[i]) <= TOLERANCE * (std::max(a[i], b[i]) + 0.05 * brightest) + 1e-7)) return false;
  return true;
}

// Few passes first: most pairs are alike, and more passes tell noise from a fault.
class Comparison {
 public:
  explicit Comparison(Host& host) : mHost(host) {}

  // What differs: "", "final", "interactive" or both.
  std::string compare(Objects const& objects, Namer const& namer, bool hasKeyLamp) {
    std::string different;
    for (int const kind : {FINAL, INTERACTIVE}) {
      bool isAlike = false;
      for (int const passes : {8, 256}) {
        std::string const made = writeDocument(objects.made, namer, passes, hasKeyLamp),
                          plain = writeDocument(objects.plain, namer, passes, hasKeyLamp);
        // The text of the document is the key, so passes and namer are part of it. The final
        // render with plain copies is what both kinds are held against, and a picture once made is
        // used again.
        Picture& expected = mPlain[plain];
        if (expected.empty()) expected = render(plain, namer.layer);
        Picture const shown = kind == FINAL ? render(made, namer.layer) : renderInteractively(mHost, made, namer.layer);
        isAlike = areAlike(shown, expected);
        if (isAlike) break;
      }
      if (!isAlike) different += kind == FINAL ? " final" : " interactive";
    }
    return different;
  }

 private:
  enum { FINAL, INTERACTIVE };
  Host& mHost;
  std::map<std::string, Picture> mPlain;  // by the document
};

// Those of two steps are enough for one thing of its kind.
std::vector<Way> makeWays(bool hasTwoSteps) {
  // Starts with a way without steps, the thing as it is. One step gives 8 ways and 6 more for
  // instances; two steps add 59, as 5 of the 64 can't be: 74 in all.
  std::vector<Way> ways{{}};
  for (int first = 0; first < STEP_COUNT; ++first) {
    Step const step{first};
    ways.push_back({{step}});
    if (isInstance(step)) {
      ways.push_back({{step}, true});
      ways.push_back({{step}, false, true});
    }
    for (int second = 0; hasTwoSteps && second < STEP_COUNT; ++second)
      if (isPossible({step, Step(second)})) ways.push_back({{step, Step(second)}});
  }
  return ways;
}

}

int main(int argc, char** argv) {
  std::string const wanted = argc > 1 ? argv[1] : "";
  setenv("QT_QPA_PLATFORM", "offscreen", 0);
  quietenConsole();
  Host* const host = Host::Start({});
  if (!host->Attach(CinemaPluginEntry, SOURCE_DIR)) return 1;
  host->Launch();

  Comparison comparison(*host);
  int count = 0, differentCount = 0;
  auto const comparePairs = [&](std::vector<Body> const& bodies, std::vector<Namer> const& namers, bool areLamps) {
    for (Namer const& namer : namers)
      for (Body const& body : bodies)
        for (Way const& way : makeWays(&body == &bodies.front())) {
          // Reads like "mask pass: array of cube", and the word from the command line is looked up
          // in the whole of it.
          std::string const name = namer.name + ": " + way.getName() + (way.steps.empty() ? "" : " of ") + body.name;
          if (name.find(wanted) == std::string::npos || !canShow(way.steps, body)) continue;
          Objects objects = ObjectWriter(way, body).write(namer.tags, namer.isSelected);
          // Objects need the key lamp to be seen, while lamps under test have to light the scene
          // themselves.
          std::string const different = comparison.compare(objects, namer, !areLamps);
          ++count;
          if (different.empty()) continue;
          ++differentCount;
          // compare puts a blank before each word, hence none after the dash.
          std::printf("%s -%s\n", name.c_str(), different.c_str());
          // So a pair is on record even if a later one ends the program
          std::fflush(stdout);
        }
  };
  comparePairs(OBJECTS, makeObjectNamers(), false);
  comparePairs(LAMPS, makeLampNamers(), true);
  std::printf("%d pairs, %d of them differ from plain copies\n", count, differentCount);
  std::fflush(stdout);
  // Ends without destructors, so the output has to be flushed first. Differences don't change the
  // exit code.
  std::_Exit(0);
}
