// Any bytes from the render network are a message of the classic protocol as far as they can be read; what was read can
// be sent on.
#include <cstdlib>

#include "cinema/Memory.h"
#include "renderer/tr/NetworkData.cpp"

// What the reader uses of the rest of the plug-in.
namespace Kestal::Nubrix {
void reportWarning(String const&, ReportDetails const&) {}
}
namespace Converter {
void convertPath(Filename const& source, Kestal::Io::Path& target) {
  target = Kestal::Io::Path(Kestal::String::fromUtf8(source.GetString().ToUtf8()));
}
void convertPath(Kestal::Io::Path const&, Filename&) {}
}

extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size) {
  using namespace Kestal::Nubrix::TeamRender;
  NetRenderBuffer received, again;
  received.size = Int32(size);
  received.data = const_cast<unsigned char*>(data);
  NetworkData const message(received);
  if (!message.store(again)) std::abort();
  NetworkData const copy(again);
  if (copy.dataFile.path.empty() != message.dataFile.path.empty()) std::abort();
  HostFree(again.data);
  return 0;
}
