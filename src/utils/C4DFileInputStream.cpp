/*
 * Reads files through the host's BaseFile and turns its error codes into exceptions that name the
 * file. Both constructors go through open, which remembers the path, refuses a plain path where no
 * file exists, and leaves mFile set while the stream is open. Reading, seeking and the position
 * and size queries first check mFile, so using a closed stream throws. The path helpers tell names
 * on disk from those that the host has to resolve.
 */
#include "utils/C4DFileInputStream.h"

#include "kestal/FileUtils.h"
#include "utils/Converter.h"

namespace Kestal::Io {

namespace {

// Searched by throwFromError; a code that is absent here is reported as an unknown error.
constexpr struct {
  FILEERROR code;
  char const* text;
} HOST_FILE_ERRORS[] = {{FILEERROR::Open, "opening failed"},
                        {FILEERROR::Close, "closing failed"},
                        {FILEERROR::Read, "read operation failed"},
                        {FILEERROR::Write, "write operation failed"},
                        {FILEERROR::Seek, "seek failed"},
                        {FILEERROR::Invalid, "invalid operation"},
                        {FILEERROR::Memory, "out of memory"},
                        {FILEERROR::UserBreak, "user break"},
                        {FILEERROR::UnexpectedValue, "unexpected value"},
                        {FILEERROR::ChunkCount, "unexpected number of chunks"},
                        {FILEERROR::ChunkStart, "expected chunk start/stop"},
                        {FILEERROR::EndOfFile, "EOF reached"},
                        {FILEERROR::UnknownValue, "unknown value"}};

Path toFoundationPath(Filename const& file) {
  Path path;
  Converter::convertPath(file, path);
  return path;
}

bool isMemoryFile(Path const& path) { return StringView(path.genericStr()).startsWith(L"mfs://"); }

}

bool isBrowserUrl(Filename const& name) {
  return StringView(toFoundationPath(name).genericStr()).startsWith(L"asset://") || name.IsBrowserUrl();
}

// Memory files and asset addresses answer false, so open does not look for them on disk.
bool C4DFileInputStream::hasAccessibleFilePath(Path const& path) {
  if (isMemoryFile(path)) return false;
  Filename name;
  Converter::convertPath(path, name);
  return !isBrowserUrl(name);
}

C4DFileInputStream::~C4DFileInputStream() {
  if (mFile) mFile->Close();
  BaseFile::Free(mFile);
}

void C4DFileInputStream::open(Filename const& file) {
  Path const path = toFoundationPath(file);
  if (mFile)
    throw Exception("Opening C4DFileInputStream that is already opened. Current file: " + mFilePath.genericStr() +
                    " Requested file: " + path.genericStr());
  // Set before the checks below can fail, since throwFromError puts this path into its message.
  mFilePath = path;
  // A pipe keeps its readers waiting, and a device may never end.
  if (hasAccessibleFilePath(path) && !fileExists(path)) throwFromError(FILEERROR::Open);
  mFile = BaseFile::Alloc();
  if (!mFile || mFile->Open(file)) return;
  // The code is taken before the file object goes away. Freeing the object here matters for the
  // constructors: when one throws, the destructor does not run.
  FILEERROR const error = mFile->GetError();
  BaseFile::Free(mFile);
  throwFromError(error);
}

void C4DFileInputStream::open(Filename const& base, Filename const& file) {
  Path const name = toFoundationPath(file);
  // Only a relative name is joined to the folder; an address, memory file or absolute path stands
  // for itself.
  if (isBrowserUrl(file) || isMemoryFile(name) || name.isAbsolute()) return open(file);
  Path path = (toFoundationPath(base) / name).normalized();
  // Windows network shares come back from the host's folders with this prefix.
  constexpr StringView NETWORK = L"UNC/";
  // For example, UNC/server/share/a.png becomes //server/share/a.png.
  if (StringView const text = path.genericStr(); text.startsWith(NETWORK))
    path = Path("//" + text.substr(NETWORK.size()));
  Filename resolved;
  Converter::convertPath(path, resolved);
  open(resolved);
}

void C4DFileInputStream::close() {
  throwExceptionIfNotOpened();
  bool const isClosed = mFile->Close();
  FILEERROR const error = mFile->GetError();
  BaseFile::Free(mFile);
  if (!isClosed) throwFromError(error);
}

int64_t C4DFileInputStream::getSize() const {
  throwExceptionIfNotOpened();
  return mFile->GetLength();
}

int64_t C4DFileInputStream::readImpl(void* buffer, int64_t count) {
  throwExceptionIfNotOpened();
  int64_t const read = mFile->TryReadBytes(buffer, count);
  // A short read returns its count; only a read that yields zero bytes throws.
  if (read == 0) throwFromError(mFile->GetError());
  return read;
}

bool C4DFileInputStream::eofImpl() const {
  throwExceptionIfNotOpened();
  return mFile->GetPosition() == mFile->GetLength();
}

int64_t C4DFileInputStream::tellg() const {
  throwExceptionIfNotOpened();
  return mFile->GetPosition();
}

void C4DFileInputStream::seekgImpl(int64_t offset, SeekOrigin origin) {
  throwExceptionIfNotOpened();
  // From the end, the offset is added to the length: with 100 bytes, -10 seeks to 90. For Current
  // it is passed on unchanged as a relative move.
  int64_t const start = origin == SeekOrigin::End ? mFile->GetLength() : 0;
  if (!mFile->Seek(start + offset, origin == SeekOrigin::Current)) throwFromError(mFile->GetError());
}

void C4DFileInputStream::throwFromError(FILEERROR error) const {
  char const* text = "unknown error";
  for (auto const& known : HOST_FILE_ERRORS)
    if (known.code == error) text = known.text;
  throw Exception("Failed operation on file " + mFilePath.genericStr() + ": " + String::fromAscii(text));
}

void C4DFileInputStream::throwExceptionIfNotOpened() const {
  if (!mFile) throw Exception("C4DFileInputStream has not been opened.");
}

}
