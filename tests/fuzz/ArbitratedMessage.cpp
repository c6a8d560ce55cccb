// Any bytes from the render network are a message of the protocol in which the server asks, or are refused; what was
// read can be answered.
#include <cstdlib>

#include "cinema/Memory.h"
#include "renderer/tr/ReceivedNetworkMessage.cpp"

extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size) {
  using namespace Kestal::Nubrix::TeamRender;
  NetRenderBuffer received, answer;
  received.size = Int32(size);
  received.data = const_cast<unsigned char*>(data);
  ReceivedNetworkMessage const message(received);
  if (!message.isValid()) return 0;
  if (auto const binary = message.readBinaryData()) {
    unsigned char piece[100];
    Int64 count = 0;
    while (Int64 const read = binary->read(piece, sizeof piece)) count += read;
    if (count != message.getBinarySize()) std::abort();
  }
  if (!message.setResponse(answer, AckResult::Accepted, message.metadata(), {})) std::abort();
  if (!ReceivedNetworkMessage(answer).isValid()) std::abort();
  HostFree(answer.data);
  return 0;
}
