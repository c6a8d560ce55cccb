#pragma once

#include "cinema/BaseContainer.h"
#include "cinema/NetRender.h"
#include "foundation/Array.h"
#include "foundation/Optional.h"
#include "foundation/SharedPtr.h"
#include "kestal/Streams.h"
#include "utils/ContainerWrapper.h"

namespace Kestal::Nubrix::TeamRender {

enum class AckResult : int { Accepted = 0, NotAccepted = 1, UnsupportedProtocol = 2 };

// A message of the protocol in which the server asks for results, or the answer to one; classic messages are read too,
// to refuse them. Reads packets where they lie: the buffer must live as long.
class ReceivedNetworkMessage {
 public:
  explicit ReceivedNetworkMessage(NetRenderBuffer const&);
  bool isValid() const { return mIsValid; }
  int getProtocolVersion() const { return mProtocolVersion; }
  AckResult getAckResult() const;                                                   // of an answer
  BaseContainer const* metadata() const;                                            // its id is the kind of the message
  SharedPtr<Io::MemoryInputStream> readBinaryData() const { return mBinaryInput; }  // empty: there is none
  int64_t getOffset() const { return mOffset; }          // of this packet in the whole binary part
  int64_t getBinarySize() const { return mBinarySize; }  // of this packet
  bool isLast() const { return mIsLast; }

  // The answer, in the form that the sender's version reads; bytes for HostFree. No version: the message's own.
  bool setResponse(NetRenderBuffer& out, AckResult, ConstContainerWrapper answerMetadata, Optional<int> version) const;

 private:
  BaseContainer mMessage;
  Array<uint8_t> mDataBuffer;  // of a classic message
  SharedPtr<Io::MemoryInputStream> mBinaryInput;
  int mProtocolVersion = 2;
  int64_t mOffset = 0, mBinarySize = 0;
  bool mIsLast = true, mIsValid = false;
};

}
