#pragma once

#include <memory>

#include "cinema/BaseContainer.h"
#include "cinema/Memory.h"
#include "cinema/NetRender.h"
#include "foundation/Expected.h"
#include "nubrix/Forward.h"

namespace Kestal::Nubrix::TeamRender {

class NetworkTransferInfo;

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
  // Room for the binary part, after the metadata are complete; whoever asks fills it and may read it as long as the
  // message lives. Null: no memory. 0: one packet.
  uint8_t* writeBinaryData(int64_t size, int64_t maxPacketSize);
  // The metadata of the last answer, or what went wrong. Once for each message.
  Expected<BaseContainer> sendToServer(NetworkTransferInfo&, BaseThread*, int minProtocolVersion);
  bool isCutOff() const { return mIsCutOff; }  // the server was not to be reached, but may be later

 private:
  Expected<BaseContainer> sendPackets(NetworkTransferInfo&, BaseThread*, int minProtocolVersion);
  Expected<BaseContainer> exchange(NetRenderBuffer&, BaseThread*, int minProtocolVersion);
  Expected<BaseContainer> readAnswer(NetRenderBuffer const&, int minProtocolVersion);
  void adjustPacketSize(NetworkTransferInfo const&);

  RenderJob* mJob;
  BaseContainer mMessage;
  struct Free {
    void operator()(uint8_t* block) const { HostFree(block); }
  };
  std::unique_ptr<uint8_t[], Free> mBinaryPart;  // behind the metadata, with room for a trailer
  int64_t mMetadataSize = 0, mBinarySize = 0;    // bytes
  int64_t mPacketSize = 0;                       // 0: no limit
  int mProtocolVersion;
  bool mIsCutOff = false;
};

}
