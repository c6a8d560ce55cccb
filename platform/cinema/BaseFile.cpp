// Plain files: on disk, in the memory file system "mfs://", and in blocks of memory.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <filesystem>
#include <unordered_map>

#include "cinema/HyperFile.h"
#include "cinema/Memory.h"

namespace fs = std::filesystem;

namespace {

// Reads and writes bytes in files on disk, in named memory files and in blocks that the caller
// keeps. BaseFile::Open chooses one of these, and the later calls look at mDisk first, then
// mMemory, then the block. FileReplacement instead fills a fresh file beside its target and
// renames it over the target in Commit, so the former content stays until the new one is complete.
// WriteWholeFile chooses between the two ways. The table's lock guards the names, while each
// memory file has a lock of its own for its bytes.
struct MemoryFiles {
  std::mutex lock;
  std::unordered_map<std::string, std::shared_ptr<MemoryFileStruct>> byName;
};

MemoryFiles& GetMemoryFiles() {
  // Built at the first call, so it is ready even for code that runs during static initialisation.
  static MemoryFiles files;
  return files;
}

Bool IsInMemory(std::string const& path) { return path.starts_with("mfs://"); }

// Links stay, and what they lead to is written, even when it does not exist yet.
fs::path BehindLinks(fs::path file) {
  // Links that lead to each other in a circle would otherwise never end the loop.
  constexpr Int32 MostLinks = 40;
  std::error_code error;
  // A relative target counts from the link's own folder: /a/x leading to b gives /a/b. An absolute
  // target replaces the whole path.
  for (Int32 i = 0; i < MostLinks && fs::is_symlink(file, error); ++i)
    file = file.parent_path() / fs::read_symlink(file, error);
  return file;
}

Bool WriteAll(int file, void const* bytes, Int64 count) {
  auto const* next = static_cast<char const*>(bytes);
  while (count > 0) {
    // The system may take fewer bytes than offered: of 10 it may take 6, and the next round offers
    // the other 4. A signal before the first byte is no failure, so that round is repeated.
    ssize_t const written = ::write(file, next, std::size_t(count));
    if (written < 0 && errno == EINTR) continue;
    if (written <= 0) return false;
    next += written;
    count -= written;
  }
  return true;
}

}  // namespace

// --- bytes ---

ByteBuffer::ByteBuffer(ByteBuffer&& other) noexcept
    : mData(std::exchange(other.mData, nullptr)),
      mSize(std::exchange(other.mSize, 0)),
      mRoom(std::exchange(other.mRoom, 0)) {}

ByteBuffer& ByteBuffer::operator=(ByteBuffer&& other) noexcept {
  // Takes over the former block and frees it on return. This buffer is then empty, so the swaps
  // leave other empty as well.
  ByteBuffer former(std::move(*this));
  std::swap(mData, other.mData);
  std::swap(mSize, other.mSize);
  std::swap(mRoom, other.mRoom);
  return *this;
}

ByteBuffer::~ByteBuffer() { HostFree(mData); }

Bool ByteBuffer::Resize(Int64 size) {
  if (size > mRoom) {
    // Room at least doubles, so many small appends move the block rarely: with room for 100,
    // asking for 101 gives 200 and asking for 500 gives 500. If no block is had, data, size and
    // room stay as they were. Shrinking keeps the room.
    Int64 const room = std::max(size, 2 * mRoom);
    void* const block = HostRealloc(mData, room);
    if (!block) return false;
    mData = static_cast<UChar*>(block);
    mRoom = room;
  }
  mSize = size;
  return true;
}

Bool ByteBuffer::Append(void const* bytes, Int64 count) {
  Int64 const former = mSize;
  if (count <= 0) return true;
  if (!Resize(former + count)) return false;
  std::memcpy(mData + former, bytes, std::size_t(count));
  return true;
}

UChar* ByteBuffer::Release() {
  // Room must become 0 as well, or the next Resize would find enough of it and leave mData null.
  // The block now belongs to the caller.
  mSize = mRoom = 0;
  return std::exchange(mData, nullptr);
}

// --- memory files ---

MemoryFileStruct* MemoryFileStruct::Alloc() { return new MemoryFileStruct; }

void MemoryFileStruct::Free(MemoryFileStruct*& file) {
  delete file;
  file = nullptr;
}

Bool MemoryFileStruct::Detach(void*& data, Int64& size) {
  std::lock_guard const guard(mLock);
  Int64 const count = mBytes.GetSize();
  // An empty file hands over a block too, so success comes with a block in either case. The file
  // is empty afterwards and can be used further.
  void* const block = count > 0 ? mBytes.Release() : HostAlloc(0);
  if (!block) return false;
  data = block;
  size = count;
  return true;
}

Bool RemoveMemoryFile(Filename const& name) {
  MemoryFiles& files = GetMemoryFiles();
  std::lock_guard const guard(files.lock);
  // Only the name goes. A BaseFile that has the file open shares its ownership and keeps the bytes
  // until it closes.
  return files.byName.erase(name.GetString().ToUtf8()) > 0;
}

// --- plain files ---

BaseFile* BaseFile::Alloc() { return new BaseFile; }

void BaseFile::Free(BaseFile*& file) {
  delete file;
  file = nullptr;
}

// The result of Close is lost here, so a writer who must know whether the last bytes arrived calls
// Close itself.
BaseFile::~BaseFile() { Close(); }

Bool BaseFile::Fail(FILEERROR error) {
  mError = error;
  return false;
}

Bool BaseFile::Open(Filename const& name, FILEOPEN mode, Int32, Int32, Int32) {
  Close();
  mError = FILEERROR::None;
  mWriting = mode != FILEOPEN::Read;

  // a block or a memory file that the caller keeps
  if (auto const memory = name.mMemory) {
    // Shares ownership of the name's memory entry but points to the file in it, so the entry lives
    // as long as this is open and closing does not delete the file.
    if (memory->file) mMemory = std::shared_ptr<MemoryFileStruct>(memory, memory->file);
    if (memory->file && mode == FILEOPEN::Write) memory->file->mBytes = {};
    mBlock = static_cast<UChar const*>(memory->data);
    mBlockSize = mBlock ? std::max<Int64>(memory->size, 0) : 0;
    // A memory file opens in every mode, a bare block only for reading.
    return memory->file || (mBlock && !mWriting) || Fail(FILEERROR::Open);
  }

  std::string const path = name.GetString().ToUtf8();
  if (IsInMemory(path)) {
    MemoryFiles& files = GetMemoryFiles();
    std::lock_guard const guard(files.lock);
    auto const found = files.byName.find(path);
    // Only reading needs an existing file. ReadWrite creates a missing one and keeps the bytes of
    // one that is there.
    if (found == files.byName.end() && !mWriting) return Fail(FILEERROR::Open);
    if (found == files.byName.end() || mode == FILEOPEN::Write)  // readers of the former content keep it
      mMemory = files.byName[path] = std::make_shared<MemoryFileStruct>();
    else
      mMemory = found->second;
    return true;
  }

  std::error_code error;
  // On some systems fopen opens a folder for reading and only the reads fail, so folders are
  // refused here.
  if (path.empty() || fs::is_directory(path, error)) return Fail(FILEERROR::Open);
  mDisk = std::fopen(path.c_str(), mode == FILEOPEN::Read ? "rbe" : mode == FILEOPEN::Write ? "wbe" : "r+be");
  // The mode r+ keeps the content but needs an existing file, so a missing one is created with w+.
  if (!mDisk && mode == FILEOPEN::ReadWrite) mDisk = std::fopen(path.c_str(), "w+be");
  return mDisk || Fail(FILEERROR::Open);
}

Bool BaseFile::Close() {
  // Closing writes out what is still buffered, so a full disk may show only here. The pointer is
  // cleared first, which makes a second Close harmless.
  Bool const closed = !mDisk || std::fclose(std::exchange(mDisk, nullptr)) == 0;
  mMemory.reset();
  mBlock = nullptr;
  mBlockSize = mPosition = 0;
  return closed || Fail(FILEERROR::Close);
}

Int64 BaseFile::TryReadBytes(void* data, Int64 count) {
  if (!data || count <= 0) return 0;
  if (mDisk) {
    auto const read = Int64(std::fread(data, 1, std::size_t(count), mDisk));
    // Fewer bytes than asked for may just mean the end of the file; only a real failure sets the
    // error.
    if (read < count && std::ferror(mDisk)) mError = FILEERROR::Read;
    return read;
  }
  std::unique_lock<std::mutex> guard;
  if (mMemory) guard = std::unique_lock(mMemory->mLock);
  UChar const* const bytes = mMemory ? mMemory->mBytes.GetData() : mBlock;
  Int64 const size = mMemory ? mMemory->mBytes.GetSize() : mBlockSize;
  // With 10 bytes and position 8, asking for 5 gives 2. A position beyond the end gives 0, not a
  // negative count.
  Int64 const read = std::clamp<Int64>(size - mPosition, 0, count);
  if (read > 0) std::memcpy(data, bytes + mPosition, std::size_t(read));
  mPosition += read;
  return read;
}

Bool BaseFile::WriteBytes(void const* data, Int64 count) {
  if (!mWriting || count < 0 || (count > 0 && !data)) return Fail(FILEERROR::Write);
  if (count == 0) return true;
  if (mDisk) return std::fwrite(data, 1, std::size_t(count), mDisk) == std::size_t(count) || Fail(FILEERROR::Write);
  if (!mMemory) return Fail(FILEERROR::Write);
  std::lock_guard const guard(mMemory->mLock);
  ByteBuffer& bytes = mMemory->mBytes;
  Int64 const former = bytes.GetSize();
  // Grows only when the write passes the end; overwriting inside keeps the length.
  if (former < mPosition + count && !bytes.Resize(mPosition + count)) return Fail(FILEERROR::Memory);
  // A Seek may have gone beyond the end, and the gap must read as zeros. With 10 bytes, position
  // 15 and 5 bytes to write, the size becomes 20, bytes 10 to 14 are zeroed and 15 to 19 are
  // written.
  if (former < mPosition) std::memset(bytes.GetData() + former, 0, std::size_t(mPosition - former));
  std::memcpy(bytes.GetData() + mPosition, data, std::size_t(count));
  mPosition += count;
  return true;
}

Bool BaseFile::Seek(Int64 offset, Bool relative) {
  Int64 const target = relative ? GetPosition() + offset : offset;
  // A reader may go as far as the end, a writer beyond it. Nothing grows until something is
  // written there.
  if (target < 0 || (!mWriting && target > GetLength())) return Fail(FILEERROR::Seek);
  if (mDisk) return fseeko(mDisk, off_t(target), SEEK_SET) == 0 || Fail(FILEERROR::Seek);
  mPosition = target;
  return true;
}

Int64 BaseFile::GetPosition() const { return mDisk ? Int64(ftello(mDisk)) : mPosition; }

Int64 BaseFile::GetLength() const {
  if (!mDisk) {
    if (!mMemory) return mBlockSize;
    std::lock_guard const guard(mMemory->mLock);
    return mMemory->mBytes.GetSize();
  }
  // Bytes still in the stream's buffer are unknown to fstat, so they are written out first.
  std::fflush(mDisk);
  struct stat status;
  return fstat(fileno(mDisk), &status) == 0 ? Int64(status.st_size) : 0;
}

FILEERROR BaseFile::GetError() const { return mError; }

// --- whole files ---

Bool ReadWholeFile(Filename const& name, std::vector<UChar>& bytes) {
  BaseFile file;
  if (!file.Open(name)) return false;
  // Filled apart from the result, so that bytes stays untouched when reading fails.
  std::vector<UChar> content;
  // in pieces: pipes and devices do not know their length
  for (Int64 read = 1; read > 0;) {
    std::size_t const before = content.size();
    // Room for what the length promises plus 4096: a file of 10000 bytes gets 14096 and is read at
    // once, and a second round reads 0 and ends the loop. A pipe that reports length 0 is read in
    // steps of up to 4096.
    content.resize(before + std::size_t(std::max<Int64>(file.GetLength() - Int64(before), 0)) + 4096);
    read = file.TryReadBytes(content.data() + before, Int64(content.size() - before));
    content.resize(before + std::size_t(read));
  }
  // The loop ends in the same way at the end of the file and at a failure, so the error decides.
  if (file.GetError() != FILEERROR::None) return false;
  bytes = std::move(content);
  return true;
}

Bool IsWrittenInPlace(Filename const& name) {
  if (name.mMemory) return true;  // as for every node of a document that is saved: no disk is asked
  std::string const path = name.GetString().ToUtf8();
  if (IsInMemory(path)) return true;
  std::error_code error;
  fs::file_status const status = fs::status(path, error);
  // Pipes and devices must be written themselves, since a rename would put a plain file in their
  // place. A missing file counts as replaceable, and so does a folder, which FileReplacement::Open
  // then refuses.
  return fs::exists(status) && !fs::is_regular_file(status) && !fs::is_directory(status);
}

Bool WriteWholeFile(Filename const& name, void const* bytes, Int64 count) {
  if (IsWrittenInPlace(name)) {
    BaseFile plain;
    // Close belongs to the condition because buffered bytes may fail only there.
    return plain.Open(name, FILEOPEN::Write) && plain.WriteBytes(bytes, count) && plain.Close();
  }
  FileReplacement file;
  return file.Open(name) && file.Write(bytes, count) && file.Commit();
}

Bool FileReplacement::Open(Filename const& name) {
  Discard();
  mTarget = BehindLinks(name.GetString().ToUtf8());
  struct stat former;
  Bool const exists = ::stat(mTarget.c_str(), &former) == 0;
  Bool const isFolder = mTarget.empty() || (exists && S_ISDIR(former.st_mode));
  // The stat call succeeded for a folder, so errno is set by hand for callers who ask for the
  // reason.
  if (isFolder) errno = EISDIR;
  // A rename needs rights to the folder only, so without this test a write-protected file would be
  // replaced.
  if (isFolder || (exists && ::access(mTarget.c_str(), W_OK) != 0)) return false;

  // Its name is short, since the file's own may have the greatest length already. A process that was killed may have
  // left one with the same number.
  static std::atomic<UInt32> sFiles{0};
  // The fresh file lies in the target's folder because a rename cannot cross file systems.
  fs::path const folder = fs::path(mTarget).parent_path();
  do {
    mFresh = folder / ("unfinished-" + std::to_string(getpid()) + "-" + std::to_string(++sFiles));
    mFile = ::open(mFresh.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
  } while (!IsOpen() && errno == EEXIST);
  // The fresh file takes over the permissions of the one it replaces; the mask drops the file
  // type, so 0100644 becomes 0644. Failing to do so does not stop the writing.
  if (IsOpen() && exists) (void)!::fchmod(mFile, former.st_mode & 07777);
  return IsOpen();
}

Bool FileReplacement::Write(void const* bytes, Int64 count) {
  if (!IsOpen() || !WriteAll(mFile, bytes, count)) return false;
  mSize += count;
  return true;
}

Bool FileReplacement::Change(Int64 position, void const* bytes, Int64 count) {
  // Writes at the given place without moving the file's own position, so a later Write continues
  // where the last one ended. The size is not counted up, and a partial write counts as failure.
  return IsOpen() && ::pwrite(mFile, bytes, std::size_t(count), off_t(position)) == count;
}

Bool FileReplacement::Commit() {
  // The bytes must be on disk before the rename, or a crash could leave the target's name on an
  // incomplete file.
  Bool done = IsOpen() && ::fsync(mFile) == 0;
  // The file is closed even when fsync failed, which is why close stands before done in the
  // condition.
  if (IsOpen()) done = ::close(std::exchange(mFile, -1)) == 0 && done;
  done = done && ::rename(mFresh.c_str(), mTarget.c_str()) == 0;
  // With the name cleared, Discard has nothing to delete. After a failure it removes the fresh
  // file, and the target keeps its former content.
  if (done) mFresh.clear();
  Discard();
  return done;
}

void FileReplacement::Discard() {
  if (IsOpen()) ::close(std::exchange(mFile, -1));
  if (!mFresh.empty()) ::unlink(mFresh.c_str());
  mFresh.clear();
  mSize = 0;
}
