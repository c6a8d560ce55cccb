/*
 * Reads and writes bytes at a movable position, in files through C stdio and in blocks of memory.
 * On input, read first hands out the bytes that were put back and then calls readImpl until the
 * count is reached or the source ends. Output goes straight to writeImpl. File operations report
 * failures through check, which takes the reason from errno, while memory streams keep their
 * position between 0 and the length of their data.
 */
#include "kestal/Streams.h"

#include <sys/stat.h>

#include <cerrno>
#include <cstring>
#include <limits>

namespace Kestal::Io {

SeekableBinaryInputStream::~SeekableBinaryInputStream() = default;
SeekableBinaryOutputStream::~SeekableBinaryOutputStream() = default;

void SeekableBinaryInputStream::putBack(void const* data, int64_t count) {
  auto* bytes = static_cast<uint8_t const*>(data);
  // Pushed from last to first because read takes from the back: "abc" is stored as c, b, a. A
  // later call puts its bytes in front of these.
  for (int64_t i = count - 1; i >= 0; --i) mPutBack.push_back(bytes[i]);
}

int64_t SeekableBinaryInputStream::read(void* data, int64_t count) {
  auto* bytes = static_cast<uint8_t*>(data);
  int64_t done = 0;
  for (; done < count && !mPutBack.empty(); ++done) {
    bytes[done] = mPutBack.back();
    mPutBack.pop_back();
  }
  while (done < count) {
    // A source may deliver less than asked before its end, so each round asks for the rest.
    int64_t got = readImpl(bytes + done, count - done);
    if (got <= 0) break;
    done += got;
  }
  return done;
}

bool SeekableBinaryInputStream::eof() const { return mPutBack.empty() && eofImpl(); }

void SeekableBinaryInputStream::seekg(int64_t position, SeekOrigin origin) {
  // Bytes put back count as unread, so the source is ahead of the caller by their number. With 3
  // of them left, seeking 10 onward moves the source by 7.
  if (origin == SeekOrigin::Current) position -= mPutBack.size();
  mPutBack.clear();
  seekgImpl(position, origin);
}

void SeekableBinaryOutputStream::write(void const* data, int64_t count) { writeImpl(data, count); }
void SeekableBinaryOutputStream::seekp(int64_t position, SeekOrigin origin) { seekpImpl(position, origin); }

// Files

FileStreamBase::~FileStreamBase() {
  // A destructor must not throw, so the result is dropped here; closeFile reports it.
  if (mFile) std::fclose(mFile);
}

void FileStreamBase::check(bool done) const {
  if (done) return;
  // Takes errno as the failed call left it, so nothing that may change it belongs between that
  // call and check. After a failed fopen there is no file, but errno still holds the reason.
  String reason = String::fromUtf8(mFile || errno ? std::strerror(errno) : "the file is not open");
  throw Exception(mPath.nativeStr() + StringView(L": ") + reason);
}

void FileStreamBase::openFile(Path const& path, char const* mode) {
  if (mFile) closeFile();
  // Set before opening, so that a failure names the new file.
  mPath = path;
  mFile = std::fopen(path.nativeStr().toUtf8().c_str(), mode);
  check(mFile);
}

void FileStreamBase::closeFile() {
  // mFile is cleared before the result is checked: even when fclose fails, the stream counts as
  // closed and the destructor does not close it again.
  if (mFile) check(std::fclose(std::exchange(mFile, nullptr)) == 0);
}

int64_t FileStreamBase::getPosition() const {
  int64_t position = mFile ? ftello(mFile) : -1;
  check(position >= 0);
  return position;
}

void FileStreamBase::setPosition(int64_t position, SeekOrigin origin) {
  // Indexed by the value of SeekOrigin, so the order must match that enumeration.
  constexpr int whence[] = {SEEK_SET, SEEK_CUR, SEEK_END};
  check(mFile && fseeko(mFile, position, whence[int(origin)]) == 0);
}

FileInputStream::~FileInputStream() = default;
void FileInputStream::open(Path const& path) {
  // A folder opens like a file, a pipe keeps its readers waiting, and a device may never end.
  struct stat status;
  // When stat fails, as for a missing file, openFile goes ahead and reports the reason.
  bool exists = ::stat(path.nativeStr().toUtf8().c_str(), &status) == 0;
  if (exists && !S_ISREG(status.st_mode)) throw Exception(path.nativeStr() + StringView(L": it is not a file"));
  // The e keeps the descriptor from passing to programs started with exec.
  openFile(path, "rbe");
}
void FileInputStream::close() { closeFile(); }

// Seeks to the end and back, so that reading goes on where it was.
int64_t FileInputStream::getSize() const {
  int64_t position = getPosition();
  check(fseeko(mFile, 0, SEEK_END) == 0);
  int64_t size = getPosition();
  check(fseeko(mFile, position, SEEK_SET) == 0);
  return size;
}

int64_t FileInputStream::readImpl(void* data, int64_t count) {
  check(mFile);
  size_t got = std::fread(data, 1, count, mFile);
  // Fewer bytes are normal at the end of the file; ferror tells that from a failed read.
  check(got == size_t(count) || !std::ferror(mFile));
  return int64_t(got);
}

bool FileInputStream::eofImpl() const {
  check(mFile);
  // C reports the end only after a read has hit it, so one byte is fetched and pushed back.
  int next = std::fgetc(mFile);
  if (next != EOF) std::ungetc(next, mFile);
  return next == EOF;
}

int64_t FileInputStream::tellg() const { return getPosition(); }
void FileInputStream::seekgImpl(int64_t position, SeekOrigin origin) { setPosition(position, origin); }

FileOutputStream::~FileOutputStream() = default;
void FileOutputStream::open(Path const& path, Flags<OpenFlag> flags) {
  // In append mode every write goes to the end of the file, wherever seekp has moved.
  openFile(path, flags.has(OpenFlag::Append) ? "abe" : "wbe");
}
void FileOutputStream::close() { closeFile(); }
void FileOutputStream::flush() { check(mFile && std::fflush(mFile) == 0); }
void FileOutputStream::writeImpl(void const* data, int64_t count) {
  bool const isEmpty = count == 0;  // then there may be no data
  // fwrite may only fill a buffer, so a full disk can show up as late as flush or close.
  check(mFile && (isEmpty || std::fwrite(data, 1, count, mFile) == size_t(count)));
}
int64_t FileOutputStream::tellp() const { return getPosition(); }
void FileOutputStream::seekpImpl(int64_t position, SeekOrigin origin) { setPosition(position, origin); }

// Memory

static int64_t getTarget(int64_t position, SeekOrigin origin, int64_t current, int64_t length) {
  // With length 100 and current 40, −10 leads to 30 from Current and to 90 from End. Position 100
  // is allowed, 101 is not.
  int64_t target = position + (origin == SeekOrigin::Current ? current : origin == SeekOrigin::End ? length : 0);
  if (target < 0 || target > length) throw Exception("The position lies outside the data");
  return target;
}

MemoryInputStream::MemoryInputStream(void const* borrowed, int64_t length)
    : mData(static_cast<char const*>(borrowed)), mLength(length) {}

int64_t MemoryInputStream::readImpl(void* data, int64_t count) {
  // At the end this gives 0, which tells read to stop.
  count = std::min(count, mLength - mPosition);
  if (count > 0) std::memcpy(data, mData + mPosition, count);
  mPosition += count;
  return count;
}

bool MemoryInputStream::eofImpl() const { return mPosition == mLength; }
int64_t MemoryInputStream::tellg() const { return mPosition; }
void MemoryInputStream::seekgImpl(int64_t position, SeekOrigin origin) {
  mPosition = getTarget(position, origin, mPosition, mLength);
}

MemoryOutputStream::MemoryOutputStream() : mCanGrow(true) {}
MemoryOutputStream::MemoryOutputStream(void* borrowed, int64_t size)
    : mData(static_cast<uint8_t*>(borrowed)), mSize(size), mCanGrow(false) {}

void const* MemoryOutputStream::getData() const { return mData; }
int64_t MemoryOutputStream::getWrittenLength() const { return mWritten; }
void MemoryOutputStream::flush() {}

void MemoryOutputStream::reserve(int64_t size) {
  if (size <= mSize) return;
  if (!mCanGrow) throw Exception("The memory block is full");
  // Doubling keeps reallocations rare over many small writes: 256, 512, 1024. A write that needs
  // 3000 bytes at size 512 gets exactly 3000.
  int64_t larger = std::max<int64_t>({size, mSize * 2, 256});
  if (larger > std::numeric_limits<int>::max()) throw Exception("The data is too large for a memory stream");
  mOwn.resize(int(larger), true);
  mData = mOwn.data();
  mSize = larger;
}

void MemoryOutputStream::writeImpl(void const* data, int64_t count) {
  // Data may be null here, and so is mData before the first growth; memcpy accepts neither.
  if (count == 0) return;
  reserve(mPosition + count);
  std::memcpy(mData + mPosition, data, count);
  mPosition += count;
  // Overwriting does not shorten the data: with 10 bytes written, 3 more at position 4 lead to
  // position 7, and the length stays 10.
  mWritten = std::max(mWritten, mPosition);
}

int64_t MemoryOutputStream::tellp() const { return mPosition; }
void MemoryOutputStream::seekpImpl(int64_t position, SeekOrigin origin) {
  // Bounded by what was written, not by the size of the block, so no gap of unwritten bytes can
  // arise.
  mPosition = getTarget(position, origin, mPosition, mWritten);
}

}
