#pragma once

#include "cinema/BaseContainer.h"
#include "cinema/HyperFile.h"
#include "cinema/NetRender.h"
#include "foundation/Optional.h"
#include "foundation/SharedPtr.h"
#include "kestal/Streams.h"
#include "utils/ContainerWrapper.h"

namespace Kestal::Nubrix::TeamRender {

// Behind the binary part of a packet: where it begins, and which part of the whole it is.
struct PacketTrailer {
  static constexpr int SIZE = 13;
  int32_t metadataSize = 0;
  int64_t offset = 0;
  bool isLast = true;

  void write(uint8_t*) const;
  static PacketTrailer read(uint8_t const*);
};
// The start of every message and all of an answer: bytes for HostFree.
bool serializeMetadata(BaseContainer const&, bool hasBinary, NetRenderBuffer& out);

enum class AckResult : int { Accepted = 0, NotAccepted = 1, UnsupportedProtocol = 2 };

// A message of the protocol in which the server asks for results, or the answer to one; classic messages are read too,
// to refuse them. Reads packets where they lie: the buffer must live as long.
class ReceivedNetworkMessage {
 public:
  explicit ReceivedNetworkMessage(NetRenderBuffer const&);
  bool isValid() const { return mIsValid; }
  int getProtocolVersion() const { return mProtocolVersion; }
  AckResult getAckResult() const;                            // of an answer
  BaseContainer const* metadata() const;                     // its id is the kind of the message
  void const* getBinaryData() const { return mBinaryData; }  // null: there are none
  SharedPtr<Io::MemoryInputStream> readBinaryData() const;   // the same from their beginning
  int64_t getOffset() const { return mOffset; }              // of this packet in the whole binary part
  int64_t getBinarySize() const { return mBinarySize; }      // of this packet
  bool isLast() const { return mIsLast; }

  // The answer, in the form that the sender's version reads; bytes for HostFree. No version: the message's own.
  bool setResponse(NetRenderBuffer& out, AckResult, ConstContainerWrapper answerMetadata, Optional<int> version) const;

 private:
  bool readClassicData(HyperFile&, int64_t received);
  bool readPacket(uint8_t const* bytes, int64_t size);

  BaseContainer mMessage;
  ByteBuffer mDataBuffer;  // of a classic message
  void const* mBinaryData = nullptr;
  int mProtocolVersion = 2;
  int64_t mOffset = 0, mBinarySize = 0;
  bool mIsLast = true, mIsValid = false;
};

}
