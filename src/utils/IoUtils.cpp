/*
 * Collects written bytes in a block of host memory and goes on in a swap file once the data
 * reaches its limit. writeImpl splits each write at mLimit, and writeToSwapFile creates the file
 * when it is first needed. releaseMemory hands over the block and, if there is a swap file, a
 * reader for the rest; the file is deleted when its last shared owner lets go.
 */
#include "utils/IoUtils.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "cinema/HostInfo.h"
#include "cinema/Memory.h"
#include "kestal/FileUtils.h"
#include "utils/Converter.h"

namespace Kestal::Nubrix {

Expected<Io::Path> createTemporaryC4DFile() {
  Io::Path folder;
  Converter::convertPath(GeGetStartupWritePath(), folder);
  folder = folder / Io::Path("nubrix") / Io::Path("temp");
  Io::createDirs(folder);
  return Io::createRandomNamedFile(folder, "tmp");
}

// Deleted when neither stream nor reader needs it.
struct C4DMemoryOutputStream::SwapFile : Noncopyable {
  explicit SwapFile(Io::Path path) : path(std::move(path)) {}
  ~SwapFile() { Io::removeFile(path); }
  Io::Path const path;
};

// A limit of 100 with 8 spare bytes leaves 92 for data. Taking over a block of 95 raises that to
// 95, so what it holds stays in memory.
C4DMemoryOutputStream::C4DMemoryOutputStream(void* data, int64_t length, int64_t start, int64_t limit, int32_t spare)
    : mData(static_cast<uint8_t*>(data)),
      mRoom(length),
      mSize(length),
      mPosition(start),
      mBase(start),
      mLimit(limit > 0 ? std::max(limit - spare, length) : std::numeric_limits<int64_t>::max()),
      mSpare(spare) {}

C4DMemoryOutputStream::~C4DMemoryOutputStream() { HostFree(mData); }

void C4DMemoryOutputStream::reserve(int64_t count) {
  int64_t const room = std::min(count, mLimit) + mSpare;
  if (room <= mRoom) return;
  void* const larger = HostRealloc(mData, room);
  if (!larger) throw Exception("Could not write to memory stream - not enough memory");
  mData = static_cast<uint8_t*>(larger);
  mRoom = room;
}

void C4DMemoryOutputStream::writeImpl(void const* data, int64_t count) {
  if (count <= 0) return;
  // Make room for the part before the limit; growing by half keeps copies rare.
  int64_t const memoryEnd = std::min(mPosition + count, mLimit);
  // With a room of 100, 8 spare bytes and data up to 110, 150 is asked for and reserve makes it
  // 158, or less if the limit is nearer.
  if (memoryEnd + mSpare > mRoom) reserve(std::max(memoryEnd, mRoom + mRoom / 2));

  // Seeking beyond the end leaves a gap.
  if (int64_t const gap = std::min(mPosition, memoryEnd) - mSize; gap > 0) std::memset(mData + mSize, 0, gap);

  // A position beyond the limit makes the difference negative, and then all bytes go to the swap
  // file. With a limit of 100, 25 bytes written at 90 split into 10 and 15.
  int64_t const memoryCount = std::max<int64_t>(memoryEnd - mPosition, 0);
  if (memoryCount > 0) std::memcpy(mData + mPosition, data, memoryCount);
  mPosition += memoryCount;
  mSize = std::max(mSize, mPosition);
  if (memoryCount < count) writeToSwapFile(static_cast<uint8_t const*>(data) + memoryCount, count - memoryCount);
}

void C4DMemoryOutputStream::writeToSwapFile(void const* data, int64_t count) {
  if (!mSwapFile) {
    Expected<Io::Path> const path = createTemporaryC4DFile();
    if (!path) throw Exception(path.error());
    auto file = makeSharedPtr<SwapFile>(*path);
    mSwapStream.open(file->path, Io::OpenFlag::Write);
    mSwapStream.seekp(mPosition - mLimit);
    mSwapFile = std::move(file);
  }
  mSwapStream.write(data, count);
  mPosition += count;
  mSize = std::max(mSize, mPosition);
}

// With a base of 16, offset 10 from Begin is position 26, and no seek gets before 16.
void C4DMemoryOutputStream::seekpImpl(int64_t offset, Io::SeekOrigin origin) {
  int64_t const start = origin == Io::SeekOrigin::Begin ? mBase : origin == Io::SeekOrigin::End ? mSize : mPosition;
  mPosition = std::max(start + offset, mBase);
  // Offset 0 of the file is the limit. A position in memory puts the file at its start, where a
  // later write that crosses the limit goes on.
  if (mSwapFile) mSwapStream.seekp(std::max<int64_t>(mPosition - mLimit, 0));
}

C4DMemoryOutputStream::Released C4DMemoryOutputStream::releaseMemory() try {
  // What can fail comes first: another try then finds everything in place.
  int64_t const size = std::min(mSize, mLimit);
  reserve(size);  // a block that was taken over may lack the spare bytes
  AutoPtr<SwapDataReader> reader;
  if (mSwapFile) {
    mSwapStream.flush();
    // The reader becomes an owner of the file, which therefore survives the reset below.
    reader = makeAutoPtr<SwapDataReader>(mSwapFile);
    mSwapStream.close();
  }

  mSwapFile.reset();
  mRoom = mSize = mPosition = mBase = 0;
  return {std::exchange(mData, nullptr), size, std::move(reader)};
} catch (Exception const&) { return {}; }

C4DMemoryOutputStream::SwapDataReader::SwapDataReader(SharedPtr<SwapFile> file) : mFile(std::move(file)) {
  mStream.open(mFile->path);
}

int64_t C4DMemoryOutputStream::SwapDataReader::read(void* buffer, int64_t count) {
  if (!isOpen()) return 0;
  int64_t const done = mStream.read(buffer, count);
  // The read that reaches the end closes the stream and may still return bytes.
  if (mStream.eof()) close();
  return done;
}

void C4DMemoryOutputStream::SwapDataReader::close() {
  try {
    mStream.close();
  } catch (Exception const&) {}  // a file that was only read loses nothing
  mFile.reset();
}

}
