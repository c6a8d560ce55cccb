// Another maker's plug-in: all that it knows of the renderer is its table. Its command starts renders of every kind,
// watches and ends them, and tells the console what it saw.
#include <algorithm>
#include <atomic>
#include <cmath>
#include <functional>
#include <vector>

#include "api/NubrixPluginInterface.h"
#include "cinema/BaseDocument.h"
#include "cinema/CommandData.h"
#include "cinema/Console.h"
#include "cinema/Host.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/PluginEntry.h"
#include "cinema/Registration.h"
#include "cinema/RenderData.h"

namespace {

using Target = NubrixPluginInterface::TargetWindow;
using Mode = NubrixPluginInterface::ColorMode;
using Mapping = NubrixPluginInterface::ColorMappingMode;
using NubrixPluginApi::RenderPhase;

constexpr Int32 WATCH = 1000101, IMAGE_FILE = 5041;
constexpr Int32 LONGEST_WAIT_MS = 60000;

void say(String const& text) { GePrint("watcher: " + text); }

// The phases that a render went through; written by its threads.
struct Course {
  std::atomic<int> seen[5] = {};
  static void note(float, RenderPhase phase, NubrixPluginApi::ImageInfo&, Int32, void* course) {
    ++static_cast<Course*>(course)->seen[int(phase)];
  }
  bool isWhole() const {
    return seen[0] == 1 && seen[1] == 1 && seen[3] == 1 && seen[4] == 1;  // the one in between comes with the time
  }
};

bool waitUntil(std::function<Bool()> const& done) { return Host::Get()->PumpUntil(done, LONGEST_WAIT_MS); }

// The renderer's picture against the one that the host has saved.
String compare(NubrixPluginInterface const& renderer, BaseDocument& document) {
  AutoAlloc<BaseBitmap> saved;
  if (saved->Init(document.GetActiveRenderData()->GetDataInstance()->GetFilename(IMAGE_FILE)) != 1) return "not saved";
  auto const info = renderer.getRenderOutputInfo();
  if (info.width != saved->GetWidth() || info.height != saved->GetHeight()) return "of another size";

  // Three floats and a gap for a pixel, like the rows of the host's bitmap with their alpha.
  std::vector<float> pixels(std::size_t(info.width) * info.height * 4, 1), row(std::size_t(info.width) * 4);
  if (!renderer.getBeautyData(pixels.data(), Mode::Rgb, Mapping::Saved, info.renderId, {0, 0, info.width, info.height},
                              sizeof(float)))
    return "not to be had";
  // The host keeps the picture in another colour profile, which costs the last digit.
  auto const isSame = [](float a, float b) { return std::abs(a - b) <= 1e-5f * std::abs(a); };
  for (Int32 y = 0; y < info.height; ++y) {
    saved->ReadRow(0, y, info.width, row.data());
    if (!std::equal(row.begin(), row.end(), pixels.begin() + std::ptrdiff_t(y) * info.width * 4, isSame))
      return "not as saved";
  }
  return std::count(pixels.begin(), pixels.end(), 0.f) < std::ptrdiff_t(3) * info.width * info.height ? "as saved"
                                                                                                      : "black";
}

void watchFinal(char const* name, NubrixPluginInterface& renderer, BaseDocument& document, Target target) {
  Course course;
  renderer.addRenderCallback(Course::note, &course);
  bool const isStarted = renderer.startRendering(target), isRunning = renderer.isRendering(),
             again = renderer.startRendering(target);
  bool const isOver = waitUntil([&] { return !renderer.isRendering(); });
  renderer.removeRenderCallback(Course::note, &course);
  say(String(name) + (isStarted && isRunning && !again && isOver ? " rendered" : " failed") +
      (course.isWhole() ? ", followed, " : ", not followed, ") + compare(renderer, document));
}

// Interactive renders have no end of their own.
void watchInteractive(NubrixPluginInterface& renderer) {
  Int32 const former = renderer.getRenderOutputInfo().renderId;
  bool const isStarted = renderer.startInteractiveRendering() && renderer.isRendering();
  bool const isShown = waitUntil([&] {
    auto const info = renderer.getRenderOutputInfo();
    float middle = 0;
    return info.renderId != former &&
           renderer.getBeautyData(&middle, Mode::Grey, Mapping::Rendered, info.renderId,
                                  {info.width / 2, info.height / 2, 1, 1}) &&
           middle > 0;
  });
  renderer.stopRendering();
  bool const isOver = waitUntil([&] { return !renderer.isRendering(); });
  say(isStarted && isShown && isOver ? "interactive rendered and stopped" : "interactive failed");
}

void watchView(NubrixPluginInterface& renderer) {
  constexpr Int32 SOME_TIME_MS = 300;
  bool const isStarted = renderer.startInteractiveViewport();
  Host::Get()->PumpUntil([] { return false; }, SOME_TIME_MS);
  bool const isRunning = renderer.isRendering();
  renderer.cancelRendering();
  say(isStarted && isRunning && !renderer.isRendering() ? "view rendered and cancelled" : "view failed");
}

class Watch final : public CommandData {
  Bool Execute(BaseDocument* document, GeDialog*) override {
    NubrixPluginInterface renderer;
    say(renderer.isInterfaceAvailable() ? renderer.getVersionString() : "no renderer");
    watchFinal("window", renderer, *document, Target::FrameBufferWindow);
    watchFinal("picture viewer", renderer, *document, Target::PictureViewer);
    watchInteractive(renderer);
    watchView(renderer);
    return true;
  }
};

}

Bool PluginStart() { return RegisterCommandPlugin(WATCH, "Watch the renderer", 0, nullptr, {}, new Watch); }
void PluginEnd() {}
Bool PluginMessage(Int32, void*) { return false; }
void PluginIdle() {}
