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
struct SentBuffer;

constexpr int PROTOCOL_VERSION = 2;  // the server asks for results

// Keys of the metadata in both directions.
namespace ArbitratedProtocol {
constexpr int HELLO = 1, RESULT = 2, PING = 3;  // kinds
constexpr int SEED = 1001, IS_FINISHED = 1002, PASSES = 1003, SENDS_DATA = 1004, SESSION = 1005, REQUEST = 1006;
constexpr int RESULT_NUMBER = 1007;                   // of the client, from 1: it may have to send a packet twice
constexpr int DATA_WANTED = 0, NOTHING_WANTED = 2;    // values of REQUEST
constexpr int ACK = 2, VERSION = 3, METADATA = 1000;  // of the container around the metadata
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
  Expected<BaseContainer> sendPackets(SentBuffer&, NetworkTransferInfo&, BaseThread*, int minProtocolVersion);
  Expected<BaseContainer> exchange(SentBuffer&, BaseThread*, int minProtocolVersion);
  Expected<BaseContainer> readAnswer(NetRenderBuffer const&, int minProtocolVersion);
  void adjustPacketSize(NetworkTransferInfo const&);

  RenderJob* mJob;
  BaseContainer mMessage;
  int mMetadataSize = 0;    // bytes before the binary part
  int64_t mPacketSize = 0;  // 0: no limit
  SharedPtr<C4DMemoryOutputStream> mBinaryStream;
  int mProtocolVersion;
};

}
