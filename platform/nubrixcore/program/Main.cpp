// Renders a scene file into an image: the core alone, without host and plug-in.
#include <charconv>
#include <cstdio>
#include <cstring>
#include <string_view>

#include "kestal/Image.h"
#include "nubrixcore/MemorySettings.h"
#include "nubrixcore/SceneFile.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

namespace {

constexpr char USAGE[] = "usage: corerender SCENE.nbdo IMAGE [--passes N] [--threads N]\n";

// Warnings and errors, on the error output.
class ConsoleLogger : public BaseLogger<ILogger> {
 public:
  void logMsg(LogMsg const& message) override {
    constexpr int WARNING = 55;
    if (message.kind >= WARNING) std::fprintf(stderr, "%s\n", message.text.toUtf8().c_str());
  }
  // 66 lies above the threshold of logMsg, so no error is held back.
  void logErrorMsg(ErrorMsg const& error) override { logMsg({66, error.message}); }
  void renderPhaseChange(RenderPhase) override {}
};

// The image as it is shown, without alpha: viewers would put white behind skies.
class ShownImage : public IImageIterator {
 public:
  // Fetches the whole picture once; get() then only reads the block, which this object owns and
  // frees.
  explicit ShownImage(IFrameBuffer const& frameBuffer) : mSize(frameBuffer.getSize()) {
    constexpr int BEAUTY = -1, AS_SHOWN = ReadFlag::Picture | ReadFlag::Alpha | ReadFlag::Linear | ReadFlag::Final;
    mBlock = frameBuffer.readRegion(BEAUTY, AS_SHOWN, {{0, 0}, mSize});
  }
  ~ShownImage() override { kestalFree(mBlock.pixels); }
  Pixel getSize() const override { return mSize; }
  Rgb get(Pixel place, float& alpha) const override {
    // Four floats per pixel; rowLength counts pixels, not floats. The product is taken in 64 bits,
    // as large images could overflow an int.
    float const* const pixel = mBlock.pixels + 4 * (int64_t(place.y) * mBlock.rowLength + place.x);
    alpha = 1;
    return {pixel[0], pixel[1], pixel[2]};
  }
  bool hasAlpha() const override { return false; }

 private:
  Pixel mSize;
  PixelBlock mBlock;
};

// The whole text has to be a number above 0: "12x", "-3" and an empty text are refused. Digits
// beyond the range of int leave number as it was, which is 0 if the option was not given before.
bool readNumber(char const* text, int& number) {
  char const* const end = text + std::strlen(text);
  return std::from_chars(text, end, number).ptr == end && number > 0;
}

}

// Returns 0 once the image is saved, 1 for unusable arguments or a scene without limit, 2 when
// there is no core or the import fails, 3 when rendering or saving throws.
int main(int count, char** arguments) {
  int passes = 0, threads = 0;
  // Program name, two paths, then options in pairs: 3, 5 or 7 arguments fit, 4 do not.
  bool isUsable = count >= 3 && count % 2 == 1;
  for (int i = 3; i + 1 < count && isUsable; i += 2) {
    std::string_view const option = arguments[i];
    isUsable = (option == "--passes" && readNumber(arguments[i + 1], passes)) ||
               (option == "--threads" && readNumber(arguments[i + 1], threads));
  }
  if (!isUsable) return std::fputs(USAGE, stderr), 1;

  auto const core = Core::createInstance(makeSharedPtr<MemorySettings>(), makeSharedPtr<ConsoleLogger>(), "corerender");
  if (!core || !importScene(Nubrix::Io::Path(String::fromUtf8(arguments[1])), *core)) return 2;
  ISettings& settings = core->getSettings();
  // Set after the import, so that the command line wins over the scene; 0 means that the option
  // was not given.
  if (passes) settings.set(Setting::PassLimit, passes);
  if (threads) settings.set(Setting::ThreadCount, threads);
  settings.set(Setting::AutosaveOn, false);  // this and the next were its exporter's business
  settings.set(Setting::HoldAtEnd, 0);
  if (settings.get(Setting::PassLimit).toInt() <= 0 && settings.get(Setting::TimeLimit).toInt() <= 0)
    return std::fputs("The scene has no limit: name one by --passes\n", stderr), 1;
  try {
    core->render();
    saveImage(Nubrix::Io::Path(String::fromUtf8(arguments[2])), ShownImage(core->getFrameBuffer()), true, {}, {},
              TaskProgress());
  } catch (std::exception const& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 3;
  }
  // Reached only when the image is saved; the messages above go to the error output instead.
  std::printf("%s\n", arguments[2]);
  return 0;
}
