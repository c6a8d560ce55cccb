#pragma once

#include "cinema/BaseContainer.h"
#include "cinema/NetRender.h"
#include "foundation/Expected.h"
#include "foundation/SharedPtr.h"
#include "nubrix/Forward.h"

namespace Kestal::Nubrix {
class C4DMemoryOutputStream;
}

namespace Kestal::Nubrix::TeamRender {

class NetworkTransferInfo;

constexpr int PROTOCOL_VERSION = 2;  // the server asks for results

// Keys of the metadata in both directions.
namespace ArbitratedProtocol {
constexpr int HELLO = 1, RESULT = 2, PING = 3;  // kinds
constexpr int SEED = 1001, IS_FINISHED = 1002, PASSES = 1003, SENDS_DATA = 1004, SESSION = 1005, REQUEST = 1006;
constexpr int DATA_WANTED = 0, NOTHING_WANTED = 2;  // values of REQUEST
}

// A message to the server that asks for results. Its binary part goes in packets, each answered before the next.
class NetworkMessageData {
 public:
  NetworkMessageData(RenderJob&, int protocolVersion);
  BaseContainer* metadata();  // its id is the kind of the message
  BaseContainer const* metadata() const;
  int getProtocolVersion() const { return mProtocolVersion; }
  // Where the binary part is written to, after the metadata are complete; empty: no memory. 0: one packet.
  SharedPtr<C4DMemoryOutputStream> writeBinaryData(int64_t maxPacketSize);
  // The metadata of the last answer, or what went wrong. Once for each message.
  Expected<BaseContainer> sendToServer(NetworkTransferInfo&, BaseThread*, int minProtocolVersion);

 private:
  RenderJob* mJob;
  BaseContainer mMessage;
  int mMetadataSize = 0;  // bytes before the binary part
  SharedPtr<C4DMemoryOutputStream> mBinaryStream;
  int mProtocolVersion;
};

}
