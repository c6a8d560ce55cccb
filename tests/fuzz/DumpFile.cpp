// Any bytes are the samples of a render or are refused with a reason; a frame buffer that goes on from them can show
// and store them. Findings inside the image library are its own.
#include "nubrixcore/src/frame/DumpFile.h"

#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <new>

// The image library asks for as much memory as a damaged header names; it has to live with getting none.
void* operator new(std::size_t size) {
  void* memory = size < (64 << 20) ? std::malloc(size) : nullptr;
  return memory ? memory : throw std::bad_alloc();
}
void* operator new[](std::size_t size) { return operator new(size); }
extern "C" char const* __asan_default_options() { return "alloc_dealloc_mismatch=0"; }

extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size) {
  using namespace Kestal;
  Io::MemoryInputStream bytes(data, int64_t(size));
  auto header = Nubrix::DumpFile::readHeader(bytes);
  if (!header) {
    if (header.error().empty()) std::abort();
    return 0;
  }
  if (header->size.x > 128 || header->size.y > 128) return 0;

  // From another machine: all of it or nothing.
  Nubrix::Stats serverStats;
  Nubrix::FrameStore server("fuzz", serverStats);
  server.setSizeAndRegion(header->size, {{0, 0}, header->size});
  Io::MemoryInputStream sent(data, int64_t(size));
  bool const isMerged = bool(server.merge(sent));
  auto const gathered = server.getLayout();
  for (int64_t pixel = 0; pixel < gathered->getPixelCount() && !isMerged; ++pixel)
    if ((*gathered->sums)[pixel].count != 0) std::abort();

  static std::string const name =
      (std::filesystem::temp_directory_path() / ("dump_fuzz_" + std::to_string(getpid()))).string();
  std::ofstream(name, std::ios::binary).write(reinterpret_cast<char const*>(data), std::streamsize(size));
  Io::Path const file(String::fromUtf8(name));
  Nubrix::Stats stats;
  Nubrix::FrameStore store("fuzz", stats);
  if (!store.sizeToImage(file) || store.getElementCount() != header->elements.size()) std::abort();
  bool isLoaded = store.loadImage(file);
  std::filesystem::remove(name);
  if (!isLoaded) return 0;

  // The renderer counts on from these numbers.
  auto layout = store.getLayout();
  auto isCount = [](float number) { return number >= 0 && number <= 1e9f; };
  for (int64_t pixel = 0; pixel < layout->getPixelCount(); ++pixel)
    if (!isCount((*layout->sums)[pixel].count)) std::abort();
  for (Nubrix::TilePlan const& plan : layout->tiles->plans)
    if (!isCount(plan.target) || !isCount(plan.rate) || plan.passes < 0) std::abort();

  for (int channel = -2; channel < store.getElementCount(); ++channel) store.getImage(channel, header->region, 0);
  Io::MemoryOutputStream copy;
  if (!store.dump(header->region, copy)) std::abort();
  Io::MemoryInputStream again(copy.getData(), copy.getWrittenLength());
  if (!store.merge(again)) std::abort();
  return 0;
}
