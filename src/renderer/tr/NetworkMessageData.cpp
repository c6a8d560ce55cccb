#include "renderer/tr/NetworkMessageData.h"

#include <algorithm>
#include <limits>

#include "cinema/C4DThread.h"
#include "cinema/Memory.h"
#include "kestal/Str.h"
#include "kestal/Timer.h"
#include "renderer/tr/NetworkTransferInfo.h"
#include "renderer/tr/ReceivedNetworkMessage.h"
#include "renderer/tr/ServerCall.h"
#include "utils/IoUtils.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix::TeamRender {

using namespace ArbitratedProtocol;

NetworkMessageData::NetworkMessageData(RenderJob& job, int protocolVersion)
    : mJob(&job), mProtocolVersion(protocolVersion) {
  mMessage.SetInt32(VERSION, protocolVersion);
}

BaseContainer* NetworkMessageData::metadata() {
  if (!mMessage.FindContainer(METADATA)) mMessage.SetContainer(METADATA, {});
  return mMessage.FindContainer(METADATA);
}
BaseContainer const* NetworkMessageData::metadata() const { return mMessage.FindContainer(METADATA); }

SharedPtr<C4DMemoryOutputStream> NetworkMessageData::writeBinaryData(int64_t maxPacketSize) {
  if (mBinaryStream) return mBinaryStream;
  SentBuffer start(*mJob);
  if (!serializeMetadata(mMessage, true, start)) return {};
  mMetadataSize = start.size;
  mPacketSize = std::max<int64_t>(maxPacketSize, 0);
  mBinaryStream = makeSharedPtr<C4DMemoryOutputStream>(std::exchange(start.data, nullptr), mMetadataSize, mMetadataSize,
                                                       mPacketSize, PacketTrailer::SIZE);
  return mBinaryStream;
}

Expected<BaseContainer> NetworkMessageData::sendToServer(NetworkTransferInfo& info, BaseThread* thread,
                                                         int minProtocolVersion) {
  SentBuffer out(*mJob);
  if (mBinaryStream) return sendPackets(out, info, thread, minProtocolVersion);
  if (!serializeMetadata(mMessage, false, out)) return String("Memory Error");
  return exchange(out, thread, minProtocolVersion);
}

// Every packet begins with the same metadata; they stay where they are in the buffer.
Expected<BaseContainer> NetworkMessageData::sendPackets(SentBuffer& out, NetworkTransferInfo& info, BaseThread* thread,
                                                        int minProtocolVersion) try {
  constexpr int64_t LARGEST = std::numeric_limits<Int32>::max(), SMALLEST_PIECE = 4096;
  C4DMemoryOutputStream::Released const binary = mBinaryStream->releaseMemory();
  mBinaryStream.reset();
  out.data = binary.data;
  if (!out.data || binary.size + PacketTrailer::SIZE > LARGEST) return String("Memory Error");

  int64_t const frame = mMetadataSize + PacketTrailer::SIZE;
  int64_t room = binary.size + PacketTrailer::SIZE, piece = binary.size - mMetadataSize, offset = 0;
  while (true) {
    bool const isLast = !binary.reader || !binary.reader->isOpen();
    out.size = Int32(frame + piece);
    PacketTrailer{mMetadataSize, offset, isLast}.write(static_cast<uint8_t*>(out.data) + mMetadataSize + piece);
    Timer const timer;
    Expected<BaseContainer> answer = exchange(out, thread, minProtocolVersion);
    if (!answer) return answer;
    info.add(uint64_t(out.size), timer.getElapsed());
    if (mPacketSize > 0) adjustPacketSize(info);
    if (isLast) return answer;

    offset += piece;
    int64_t const next = std::max(mPacketSize, frame + SMALLEST_PIECE);
    if (next > room) {
      void* const larger = HostRealloc(out.data, next);
      if (!larger) return String("Memory Error in buffer reallocation");
      out.data = larger;
      room = next;
    }
    piece = binary.reader->read(static_cast<uint8_t*>(out.data) + mMetadataSize, next - frame);
  }
} catch (Exception const& failure) { return String::fromUtf8(failure.what()); }  // of the swap file

void NetworkMessageData::adjustPacketSize(NetworkTransferInfo const& info) {
  int const size = info.adjustPacketSize(int(mPacketSize));
  if (size <= 0 || size == mPacketSize) return;
  mPacketSize = size;
  logInfo("[TR] Re-balancing maximum packet size to " + Str::getFormattedMemorySize(size));
}

// The server recognises a packet that it has already: one whose answer was lost may be sent again.
Expected<BaseContainer> NetworkMessageData::exchange(SentBuffer& out, BaseThread* thread, int minProtocolVersion) {
  constexpr int TRIES = 4, PAUSE_MS = 100;
  Int32 sent = NetResult::NetworkFailure;
  for (int i = 0; i < TRIES; ++i) {
    SentBuffer answer(*mJob);
    sent = NetSendData(mJob->GetNetRenderService(), mJob->GetServerUuid(), &out, &answer, thread);
    if (sent == NetResult::Delivered) return readAnswer(answer, minProtocolVersion);
    if (sent == NetResult::OutOfMemory || (thread && thread->TestBreak())) break;
    GeSleep(PAUSE_MS);
  }
  switch (sent) {
    case NetResult::NetworkFailure:
      return String("Network Error");
    case NetResult::CommunicationFailure:
      return String("Communication Error");
    case NetResult::OutOfMemory:
      return String("Memory Error");
    default:
      return String("Unknown Error");
  }
}

Expected<BaseContainer> NetworkMessageData::readAnswer(NetRenderBuffer const& answer, int minProtocolVersion) {
  ReceivedNetworkMessage const response(answer);
  if (!response.isValid()) return String("Invalid message data");
  int const version = response.getProtocolVersion();
  if (version >= minProtocolVersion) mProtocolVersion = std::min(mProtocolVersion, version);
  if (version > PROTOCOL_VERSION) return String("Unsupported protocol - please update plugin on client");
  if (version < PROTOCOL_VERSION) return String("Unsupported protocol - please update plugin on server");
  if (response.getAckResult() != AckResult::Accepted) return String("Message not accepted by server");
  BaseContainer const* const metadata = response.metadata();
  return metadata ? *metadata : BaseContainer();
}

}
