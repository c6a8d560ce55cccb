#include "renderer/tr/NetworkData.h"

#include <algorithm>

#include "cinema/Memory.h"

namespace Kestal::Nubrix::TeamRender {

namespace {

constexpr Int32 IDENT = FourCC("nbrx"), METADATA = FourCC("meta"), DATA = FourCC("data");
constexpr Int32 BYTES = 1;  // kind of an array

}

// --- messages ---

// Values that cannot be read are left out; whoever looks for them finds the message not usable.
NetworkData::NetworkData(NetRenderBuffer const& buffer) {
  Filename memory;
  memory.SetMemoryRead(buffer.data, buffer.size);
  AutoAlloc<HyperFile> file;
  if (!file->Open(IDENT, memory, FILEOPEN::Read)) return;

  for (Int32 tag = 0; file->ReadInt32(&tag);) {
    if (tag == METADATA) file->ReadContainer(&metadata, true);
    if (tag == DATA)
      block = readBinaryPart(*file, buffer.size, mReceived) ? Block{mReceived.GetData(), mReceived.GetSize()} : Block();
  }
}

bool readBinaryPart(HyperFile& file, int64_t received, ByteBuffer& into) {
  Int32 count = 0;
  return file.ReadInt32(&count) && count >= 0 && count <= std::min<int64_t>(received, LARGEST_BINARY_PART) &&
         into.Resize(count) && file.ReadArray(into.GetData(), BYTES, 1, count);
}

bool NetworkData::store(NetRenderBuffer& out) const {
  AutoAlloc<MemoryFileStruct> target;
  Filename memory;
  memory.SetMemoryWrite(target);
  AutoAlloc<HyperFile> file;
  if (!file->Open(IDENT, memory, FILEOPEN::Write) || !file->WriteInt32(METADATA) || !file->WriteContainer(metadata))
    return false;

  if (block.bytes && (block.size > LARGEST_BINARY_PART || !file->WriteInt32(DATA) ||
                      !file->WriteInt32(Int32(block.size)) || !file->WriteArray(block.bytes, BYTES, 1, block.size)))
    return false;

  Int64 size = 0;
  void* data = nullptr;
  if (!file->Close() || !target->Detach(data, size)) return false;
  out.data = data;
  out.size = Int32(size);
  return true;
}

// --- bands ---

ClassicProtocol::Chunks::Chunks(int width, int height, int elementCount, int packetSize) {
  // The samples of a band take up to four times what its pixels do, and must fit into a message.
  constexpr int SMALLEST_PACKET = 16 << 10, LARGEST_PACKET = LARGEST_BINARY_PART / 5, PIXEL_BYTES = 16;
  int64_t const rowBytes = int64_t(std::max(width, 1)) * (elementCount + 1) * PIXEL_BYTES;
  rowsPerChunk = int(std::max<int64_t>(1, std::clamp(packetSize, SMALLEST_PACKET, LARGEST_PACKET) / rowBytes));
  count = (height + rowsPerChunk - 1) / rowsPerChunk;
}

}
