/*
 * Sends one message to the server and turns the reply into metadata or an error text. Metadata
 * alone go out in a single exchange. With binary data, writeBinaryData lays serialised metadata
 * and data in one block, which sendPackets cuts into packets of metadata, a piece and a trailer. A
 * caller therefore completes the metadata, asks for the room, fills it and sends last. The time
 * that each packet takes can change the size of the next.
 */
#include "renderer/tr/NetworkMessageData.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <vector>

#include "cinema/C4DThread.h"
#include "cinema/Memory.h"
#include "kestal/Str.h"
#include "kestal/Timer.h"
#include "renderer/tr/NetworkTransferInfo.h"
#include "renderer/tr/ReceivedNetworkMessage.h"
#include "renderer/tr/ServerCall.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix::TeamRender {

using namespace ArbitratedProtocol;

namespace {

// Bytes in the place of others, which return at the end.
class Overlay : Noncopyable {
 public:
  // The covered bytes are saved while the members are initialised, before the body writes over
  // them.
  Overlay(uint8_t* at, std::vector<uint8_t> const& bytes) : mAt(at), mCovered(at, at + bytes.size()) {
    std::ranges::copy(bytes, at);
  }
  ~Overlay() { std::ranges::copy(mCovered, mAt); }

 private:
  uint8_t* const mAt;
  std::vector<uint8_t> const mCovered;
};

}

NetworkMessageData::NetworkMessageData(RenderJob& job, int protocolVersion)
    : mJob(&job), mProtocolVersion(protocolVersion) {
  mMessage.SetInt32(VERSION, protocolVersion);
}

BaseContainer* NetworkMessageData::metadata() {
  // The inner container is created on first use; the pointer leads into the message itself, so
  // changes through it are sent.
  if (!mMessage.FindContainer(METADATA)) mMessage.SetContainer(METADATA, {});
  return mMessage.FindContainer(METADATA);
}
BaseContainer const* NetworkMessageData::metadata() const { return mMessage.FindContainer(METADATA); }

uint8_t* NetworkMessageData::writeBinaryData(int64_t size, int64_t maxPacketSize) {
  SentBuffer start(*mJob);
  // Serialising comes first because the size of the metadata decides where the data begin.
  // Metadata changed after this no longer reach the packets.
  if (!serializeMetadata(mMessage, true, start)) return nullptr;
  // The room at the end is for the trailer of the last packet, which has no further data to lie
  // over.
  auto* const bytes = static_cast<uint8_t*>(HostAlloc(start.size + size + PacketTrailer::SIZE));
  if (!bytes) return nullptr;
  std::memcpy(bytes, start.data, size_t(start.size));
  mBinaryPart.reset(bytes);
  mMetadataSize = start.size;
  mBinarySize = size;
  mPacketSize = std::max<int64_t>(maxPacketSize, 0);
  return bytes + mMetadataSize;
}

Expected<BaseContainer> NetworkMessageData::sendToServer(NetworkTransferInfo& info, BaseThread* thread,
                                                         int minProtocolVersion) {
  // Binary data of size 0 still have a block and go out as one packet with an empty piece.
  if (mBinaryPart) return sendPackets(info, thread, minProtocolVersion);
  SentBuffer out(*mJob);
  if (!serializeMetadata(mMessage, false, out)) return String("Memory Error");
  return exchange(out, thread, minProtocolVersion);
}

// Packets are sent from where the binary part lies, with metadata and trailer over what stands around them.
Expected<BaseContainer> NetworkMessageData::sendPackets(NetworkTransferInfo& info, BaseThread* thread,
                                                        int minProtocolVersion) {
  constexpr int64_t LARGEST = std::numeric_limits<Int32>::max(), SMALLEST_PIECE = 4096;
  std::vector<uint8_t> const metadata(mBinaryPart.get(), mBinaryPart.get() + mMetadataSize);
  std::vector<uint8_t> trailer(PacketTrailer::SIZE);
  int64_t const frame = mMetadataSize + PacketTrailer::SIZE;
  for (int64_t offset = 0;;) {
    // At least 4096 bytes of data fit into each packet, however small the limit, so the loop moves
    // on. Without a limit the Int32 size of a buffer still bounds it: 3 GB take two packets.
    int64_t const largest = mPacketSize > 0 ? std::max(mPacketSize, frame + SMALLEST_PIECE) : LARGEST;
    int64_t const piece = std::min(mBinarySize - offset, largest - frame);
    bool const isLast = offset + piece == mBinarySize;
    PacketTrailer{int32_t(mMetadataSize), offset, isLast}.write(trailer.data());
    uint8_t* const packet = mBinaryPart.get() + offset;
    // With 100 bytes of metadata and pieces of 4096, the second packet starts at byte 4096: its
    // metadata cover the last 100 bytes of the first piece, and its data follow at 4196. Both
    // overlays end with the loop pass, so the next packet and the caller find the data intact.
    Overlay const start(packet, metadata), end(packet + mMetadataSize + piece, trailer);
    NetRenderBuffer out{VideoPostType::Renderer, mJob->GetUuid(), Int32(frame + piece), packet};
    Timer const timer;
    Expected<BaseContainer> answer = exchange(out, thread, minProtocolVersion);
    if (!answer) return answer;
    info.add(uint64_t(out.size), timer.getElapsed());
    if (mPacketSize > 0) adjustPacketSize(info);
    if (isLast) return answer;
    offset += piece;
  }
}

void NetworkMessageData::adjustPacketSize(NetworkTransferInfo const& info) {
  int const size = info.adjustPacketSize(int(mPacketSize));
  if (size <= 0 || size == mPacketSize) return;
  mPacketSize = size;
  logInfo("[TR] Re-balancing maximum packet size to " + Str::getFormattedMemorySize(size));
}

// The server recognises a packet that it has already: one whose answer was lost may be sent again.
Expected<BaseContainer> NetworkMessageData::exchange(NetRenderBuffer& out, BaseThread* thread, int minProtocolVersion) {
  constexpr int TRIES = 4, PAUSE_MS = 100;
  Int32 sent = NetResult::NetworkFailure;
  for (int i = 0; i < TRIES; ++i) {
    SentBuffer answer(*mJob);
    sent = NetSendData(mJob->GetNetRenderService(), mJob->GetServerUuid(), &out, &answer, thread);
    if (sent == NetResult::Delivered) return readAnswer(answer, minProtocolVersion);
    if (sent == NetResult::OutOfMemory || (thread && thread->TestBreak())) break;
    GeSleep(PAUSE_MS);
  }
  // Only a network failure on the last try counts as cut off; an answer that arrives but is
  // refused has returned above.
  mIsCutOff = sent == NetResult::NetworkFailure;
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
  // Comes before the checks below, so the caller learns the lower version even when the answer is
  // refused: 2 here, 1 there and a minimum of 1 give 1.
  if (version >= minProtocolVersion) mProtocolVersion = std::min(mProtocolVersion, version);
  if (version > PROTOCOL_VERSION) return String("Unsupported protocol - please update plugin on client");
  if (version < PROTOCOL_VERSION) return String("Unsupported protocol - please update plugin on server");
  if (response.getAckResult() != AckResult::Accepted) return String("Message not accepted by server");
  BaseContainer const* const metadata = response.metadata();
  return metadata ? *metadata : BaseContainer();
}

}
