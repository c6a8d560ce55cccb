// Any bytes from the render network are a message of the classic protocol as far as they can be read; what was read can
// be sent on.
#include <cstdlib>
#include <cstring>

#include "cinema/Memory.h"
#include "renderer/tr/NetworkData.cpp"

extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size) {
  using namespace Kestal::Nubrix::TeamRender;
  NetRenderBuffer received, again;
  received.size = Int32(size);
  received.data = const_cast<unsigned char*>(data);
  NetworkData const message(received);
  if (!message.store(again)) std::abort();
  NetworkData const copy(again);
  if (copy.block.size != message.block.size ||
      (message.block.size > 0 && std::memcmp(copy.block.bytes, message.block.bytes, size_t(copy.block.size)) != 0))
    std::abort();
  HostFree(again.data);
  return 0;
}
