#include "renderer/tr/NetworkData.h"

#include <algorithm>

#include "cinema/HostInfo.h"
#include "cinema/HyperFile.h"
#include "cinema/Memory.h"
#include "conversion/Converter.h"
#include "kestal/FileUtils.h"
#include "utils/Logging.h"

namespace Kestal::Nubrix::TeamRender {

namespace {

constexpr Int32 IDENT = FourCC("nbrx"), METADATA = FourCC("meta"), DATA = FourCC("data");
constexpr Int32 BYTES = 1;  // kind of an array

struct HostMemory {
  explicit HostMemory(Int64 size) : data(HostAlloc(size)) {}
  ~HostMemory() { HostFree(data); }
  HostMemory(HostMemory const&) = delete;
  void* const data;
};

}

// --- temporary files ---

void TemporaryFile::generate(char const* prefix) {
  clear();
  Io::Path folder;
  Converter::convertPath(GeGetStartupWritePath(), folder);
  Expected<Io::Path> const made = Io::createRandomNamedFile(folder, String::fromAscii(prefix));
  if (!made) {
    reportWarning("The render network cannot exchange results: " + made.error());
    return;
  }
  path = *made;
  Io::removeFile(path);  // the system stores at once what is written over a file, even an empty one
  Converter::convertPath(path, filename);
}

void TemporaryFile::clear() {
  if (!path.empty()) Io::removeFile(path);
  path = {};
  filename = {};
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
    if (tag != DATA) continue;
    Int32 count = 0;
    if (!file->ReadInt32(&count) || count < 0 || count > std::min(buffer.size, LARGEST_BINARY_PART)) continue;
    HostMemory const bytes(count);
    if (!bytes.data || !file->ReadArray(bytes.data, BYTES, 1, count)) continue;
    dataFile.generate("client_fb_");
    if (dataFile.path.empty()) continue;
    try {
      Io::FileOutputStream copy;
      copy.open(dataFile.path, Io::OpenFlag::Write);
      copy.write(bytes.data, count);
      copy.close();
    } catch (Exception const& failure) {
      reportWarning("A result of the render network is lost: " + String::fromAscii(failure.what()));
      dataFile.clear();
    }
  }
}

bool NetworkData::store(NetRenderBuffer& out) const try {
  AutoAlloc<MemoryFileStruct> target;
  Filename memory;
  memory.SetMemoryWrite(target);
  AutoAlloc<HyperFile> file;
  if (!file->Open(IDENT, memory, FILEOPEN::Write) || !file->WriteInt32(METADATA) || !file->WriteContainer(metadata))
    return false;

  auto const writeData = [&](void const* bytes, int64_t count) {
    return count <= LARGEST_BINARY_PART && file->WriteInt32(DATA) && file->WriteInt32(Int32(count)) &&
           file->WriteArray(bytes, BYTES, 1, count);
  };
  if (block.bytes && !writeData(block.bytes, block.size)) return false;
  if (!dataFile.path.empty()) {
    Io::FileInputStream source;
    source.open(dataFile.path);
    int64_t const count = source.getSize();
    if (count > LARGEST_BINARY_PART) return false;
    HostMemory const bytes(count);
    if (!bytes.data || source.read(bytes.data, count) != count || !writeData(bytes.data, count)) return false;
  }

  Int64 size = 0;
  void* data = nullptr;
  if (!file->Close() || !target->Detach(data, size)) return false;
  out.data = data;
  out.size = Int32(size);
  return true;
} catch (Exception const& failure) {
  reportWarning("A result cannot be sent: " + String::fromAscii(failure.what()));
  return false;
}

// --- bands ---

ClassicProtocol::Chunks::Chunks(int width, int height, int elementCount, int packetSize) {
  constexpr int SMALLEST_PACKET = 16 << 10, PIXEL_BYTES = 16;
  int64_t const rowBytes = int64_t(std::max(width, 1)) * (elementCount + 1) * PIXEL_BYTES;
  rowsPerChunk = int(std::max<int64_t>(1, std::max(packetSize, SMALLEST_PACKET) / rowBytes));
  count = (height + rowsPerChunk - 1) / rowsPerChunk;
}

}
