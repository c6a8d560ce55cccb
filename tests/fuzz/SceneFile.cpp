// Any bytes behind a sound head are a scene or are refused with a reason; a scene can be written again and read back.
#include "nubrixcore/SceneFile.h"

#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <new>

#include "nubrixcore/MemorySettings.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

// Images may be larger than what a search can spend.
void* operator new(std::size_t size) {
  void* memory = size < (64 << 20) ? std::malloc(size) : nullptr;
  return memory ? memory : throw std::bad_alloc();
}
void* operator new[](std::size_t size) { return operator new(size); }
extern "C" char const* __asan_default_options() { return "alloc_dealloc_mismatch=0"; }

namespace {

struct Logger : BaseLogger<ILogger> {
  void logMsg(LogMsg const& message) override { hasError |= message.kind == 66 && !message.text.empty(); }
  void logErrorMsg(ErrorMsg const&) override {}
  void renderPhaseChange(RenderPhase) override {}
  bool hasError = false;
};
struct Config : ISceneExportConfig {
  int getInternalAxisConvention() const override { return 1; }
  OpaqueHandle getTrueSourceNode(IInstance const&) const override { return NO_SOURCE; }
  Optional<String> getSourceNodeName(OpaqueHandle const&) const override { return {}; }
};

}

extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size) {
  // The hash would keep all changes out
  constexpr std::size_t HASH = 16, HEAD = 24;
  std::string bytes(reinterpret_cast<char const*>(data), size);
  if (size >= HEAD) {
    uint64_t const hash = HashBuilder().addBytes(data + HEAD, int64_t(size - HEAD)).value;
    std::memcpy(bytes.data() + HASH, &hash, sizeof hash);
  }
  static std::string const name =
      (std::filesystem::temp_directory_path() / ("scene_fuzz_" + std::to_string(getpid()))).string();
  std::ofstream(name, std::ios::binary) << bytes;

  auto const logger = makeSharedPtr<Logger>();
  auto const core = Core::createInstance(makeSharedPtr<MemorySettings>(), logger, "fuzz");
  Nubrix::Io::Path const path(String::fromUtf8(name));
  if (!importScene(path, *core)) {
    if (!logger->hasError) std::abort();
    return 0;
  }
  core->exportScene(path, Config());
  if (!importScene(path, *core)) std::abort();
  return 0;
}
