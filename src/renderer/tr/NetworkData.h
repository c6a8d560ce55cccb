#pragma once

#include "cinema/BaseContainer.h"
#include "cinema/HyperFile.h"
#include "cinema/NetRender.h"
#include "foundation/ExtendedEnum.h"

namespace Kestal::Nubrix::TeamRender {

constexpr int LEGACY_PROTOCOL_VERSION = 1;    // clients send when they choose
constexpr int LARGEST_BINARY_PART = 1 << 30;  // bytes

// What became of a message to the server.
enum class MessageResult : int {
  Success,
  UnknownError,
  ConnectionError,
  CommunicationError,
  MemoryError,
  UnsupportedServer
};
struct MessageResultDefInternal {
  static constexpr GenericEnumItem mData[] = {{0, L"Success"},          {1, L"Unknown Error"},
                                              {2, L"Connection Error"}, {3, L"Communication Error"},
                                              {4, L"Memory Error"},     {5, L"Unsupported Server"}};
};
constexpr ArrayView<GenericEnumItem const> enumItemsOf(MessageResult) { return MessageResultDefInternal::mData; }

// A message of the classic protocol and its answer: a container whose id is the kind, and maybe binary data. Those that
// go out lie elsewhere, which must live as long.
class NetworkData : public Noncopyable {
 public:
  NetworkData() = default;
  explicit NetworkData(NetRenderBuffer const&);  // as far as it can be read
  bool store(NetRenderBuffer&) const;            // bytes for HostFree

  BaseContainer metadata;
  struct Block {
    void const* bytes = nullptr;
    int64_t size = 0;
  } block;

 private:
  ByteBuffer mReceived;
};

// The array behind the tag of binary data; false: there is none that fits into what was received.
bool readBinaryPart(HyperFile&, int64_t received, ByteBuffer& into);

// Keys of the metadata in both directions, by sender.
namespace ClassicProtocol {
constexpr int HELLO = 1, RESULT = 2;  // kinds
// clients
constexpr int IS_FINAL = 1, VERSION = 3, TRANSFER_RATE = 5, CHUNK = 6;
// server
constexpr int IS_FINISHED = 1, STATUS = 2, SERVER_VERSION = 3, SYNC_INTERVAL = 4, NEXT_CHUNK = 6, SEED = 7,
              IS_COMPLETE = 8, IS_AWAITED = 9;  // nothing more is needed of it; the next band is, at once
constexpr int ACCEPTED = 0, NOT_USABLE = 1, UNSUPPORTED_VERSION = 2;  // statuses

// Bands of rows that clients send one at a time; both sides must come to the same ones.
struct Chunks {
  Chunks(int width, int height, int elementCount, int packetSize);
  int rowsPerChunk, count;
};
}

}
