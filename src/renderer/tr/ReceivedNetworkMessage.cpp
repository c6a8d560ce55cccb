/*
 * Splits a received message into metadata and an optional binary part, and builds answers in the
 * same tagged form. The constructor reads tags up to the end tag; the flag behind that tells
 * whether a packet follows, whose trailer is then taken from the last bytes of the buffer. The
 * data of a packet stay in the received buffer, those of a classic message are held by the object
 * itself.
 */
#include "renderer/tr/ReceivedNetworkMessage.h"

#include "renderer/tr/NetworkData.h"
#include "renderer/tr/NetworkMessageData.h"

namespace Kestal::Nubrix::TeamRender {

using namespace ArbitratedProtocol;

namespace {

constexpr Int32 IDENT = FourCC("nbrx"), META_TAG = FourCC("meta"), DATA_TAG = FourCC("data"), END_TAG = FourCC("_end");

// The highest byte first.
template<class T> void writeNumber(uint8_t* at, T value) {
  // Fills from the last byte to the first: 258 as an Int32 becomes 00 00 01 02.
  for (int i = sizeof value; i-- > 0; value >>= 8) at[i] = uint8_t(value);
}
template<class T> T readNumber(uint8_t const* at) {
  // Gathered without a sign, so that high bytes shift up as plain bits; the cast at the end brings
  // negative numbers back: four bytes FF give -1.
  std::make_unsigned_t<T> value = 0;
  for (size_t i = 0; i < sizeof value; ++i) value = value << 8 | at[i];
  return T(value);
}

}

// --- frame of a message ---

void PacketTrailer::write(uint8_t* at) const {
  // Bytes 0 to 3 hold the metadata's size, 4 to 11 the offset and 12 the flag: 13 together, which
  // is SIZE. The read below must keep to the same places.
  writeNumber(at, metadataSize);
  writeNumber(at + 4, offset);
  at[12] = isLast;
}
PacketTrailer PacketTrailer::read(uint8_t const* at) {
  return {readNumber<int32_t>(at), readNumber<int64_t>(at + 4), at[12] != 0};
}

bool serializeMetadata(BaseContainer const& container, bool hasBinary, NetRenderBuffer& out) {
  MemoryFileStruct* block = MemoryFileStruct::Alloc();
  Filename memory;
  memory.SetMemoryWrite(block);
  AutoAlloc<HyperFile> file;
  Int64 size = 0;
  void* data = nullptr;
  // The first step that fails ends the chain, and `out` then stays as it was. The file must be
  // closed before its bytes are taken from the block.
  bool const isDone = file->Open(IDENT, memory, FILEOPEN::Write) && file->WriteInt32(META_TAG) &&
                      file->WriteContainer(container) && file->WriteInt32(END_TAG) && file->WriteBool(hasBinary) &&
                      file->Close() && block->Detach(data, size);
  MemoryFileStruct::Free(block);
  if (!isDone) return false;
  out.data = data;
  out.size = Int32(size);
  return true;
}

// --- what came in ---

ReceivedNetworkMessage::ReceivedNetworkMessage(NetRenderBuffer const& buffer) {
  auto const* const bytes = static_cast<uint8_t const*>(buffer.data);
  Filename memory;
  memory.SetMemoryRead(buffer.data, buffer.size);
  AutoAlloc<HyperFile> file;
  // This and every other early return leave mIsValid false.
  if (!bytes || buffer.size <= 0 || !file->Open(IDENT, memory, FILEOPEN::Read)) return;

  Bool hasBinary = false;
  for (Int32 tag = 0; tag != END_TAG && file->ReadInt32(&tag);) {
    // Metadata and classic data may come in either order; only the end tag stops the loop.
    if (tag == META_TAG && !file->ReadContainer(&mMessage, true)) return;
    if (tag == DATA_TAG && !readClassicData(*file, buffer.size)) return;
    if (tag == END_TAG && !file->ReadBool(&hasBinary)) return;
  }
  mProtocolVersion = mMessage.GetInt32(VERSION);
  mIsValid = !hasBinary || readPacket(bytes, buffer.size);
}

bool ReceivedNetworkMessage::readClassicData(HyperFile& file, int64_t received) {
  if (!readBinaryPart(file, received, mDataBuffer)) return false;
  mBinaryData = mDataBuffer.GetData();
  mBinarySize = mDataBuffer.GetSize();
  return true;
}

bool ReceivedNetworkMessage::readPacket(uint8_t const* bytes, int64_t size) {
  if (size < PacketTrailer::SIZE) return false;
  PacketTrailer const trailer = PacketTrailer::read(bytes + size - PacketTrailer::SIZE);
  mOffset = trailer.offset;
  mIsLast = trailer.isLast;
  // A packet of 1000 bytes with 200 of metadata has 1000 - 200 - 13 = 787 bytes of data, from byte
  // 200 on.
  int64_t const binarySize = size - trailer.metadataSize - PacketTrailer::SIZE;
  // The message stays valid here, but getBinaryData gives null. A binary part of 0 bytes is
  // different: it has a pointer and the size 0.
  if (trailer.metadataSize <= 0 || binarySize < 0) return true;  // without a binary part
  mBinaryData = bytes + trailer.metadataSize;
  mBinarySize = binarySize;
  return true;
}

AckResult ReceivedNetworkMessage::getAckResult() const {
  // An answer without this value counts as a refusal.
  return AckResult(mMessage.GetInt32(ACK, Int32(AckResult::NotAccepted)));
}
SharedPtr<Io::MemoryInputStream> ReceivedNetworkMessage::readBinaryData() const {
  return mBinaryData ? makeSharedPtr<Io::MemoryInputStream>(mBinaryData, mBinarySize) : nullptr;
}
BaseContainer const* ReceivedNetworkMessage::metadata() const { return mMessage.FindContainer(METADATA); }

// Older senders look for the answer's values beside its version.
bool ReceivedNetworkMessage::setResponse(NetRenderBuffer& out, AckResult ack, ConstContainerWrapper answerMetadata,
                                         Optional<int> version) const {
  int const spoken = version ? *version : mProtocolVersion;
  bool const isOld = spoken < PROTOCOL_VERSION;
  BaseContainer answer;
  if (answerMetadata && isOld) answer = *answerMetadata;
  // Set after the copy above, so that version and result win over entries of the same ids in an
  // old sender's metadata. A newer one finds its values in a container of their own, where
  // metadata() looks.
  answer.SetInt32(VERSION, spoken);
  answer.SetInt32(ACK, Int32(ack));
  if (answerMetadata && !isOld) answer.SetContainer(METADATA, *answerMetadata);
  return serializeMetadata(answer, false, out);
}

}
