/*
 * Describes a file by its path and an optional MIME type, opening it for reading through Cinema
 * 4D's Filename on request and keeping no stream between calls.
 */
#include "utils/C4DFileDataSource.h"

#include <algorithm>

#include "utils/C4DFileInputStream.h"
#include "utils/Converter.h"

namespace Kestal {

template class DataObject<Io::C4DFileDataSource::Data>;

namespace Io {

C4DFileDataSource::C4DFileDataSource(Path const& path, Optional<StringView> mimeType) {
  data.path = path;
  if (mimeType) data.mimeType = String(*mimeType);
}

String C4DFileDataSource::getDescription() const { return "C4D file \"" + data.path.get().genericStr() + "\""; }

Optional<String> C4DFileDataSource::getMimeType() const { return data.mimeType.get(); }

SharedPtr<SeekableBinaryInputStream> C4DFileDataSource::openForReading() const {
  Filename name;
  Converter::convertPath(data.path.get(), name);
  return makeSharedPtr<C4DFileInputStream>(name);
}

SharedPtr<SeekableBinaryOutputStream> C4DFileDataSource::openForWriting() const {
  throw Exception("Writing to c4d virtual file system is not supported.");
}

// Opens a stream just to ask its size; an Exception on the way yields an empty result instead of
// reaching the caller.
Optional<int64_t> C4DFileDataSource::getSize() const {
  try {
    Filename name;
    Converter::convertPath(data.path.get(), name);
    return C4DFileInputStream(name).getSize();
  } catch (Exception const&) { return {}; }
}

Optional<int64_t> C4DFileDataSource::getTimeStamp() const { return {}; }

// Hashes the path text up to its first null character, byte by byte, so the key depends on
// wchar_t's size and stays the same when the file's content changes.
FileId C4DFileDataSource::getCacheKey() const {
  String const text = data.path.get().genericStr();
  wchar_t const* const end = std::find(text.data(), text.data() + text.size(), L'\0');
  uint64_t hash = HashBuilder().value;
  for (auto const* byte = reinterpret_cast<uint8_t const*>(text.data()); byte != reinterpret_cast<uint8_t const*>(end);
       ++byte) {
    // The first factor copies the byte into both 32-bit halves: 0x41 becomes 0x4100000041.
    hash = (*byte * uint64_t(0x100000001) ^ hash) * 0x100000001b3;
    // Multiplication carries only upwards; the right shifts bring high bits back down.
    hash ^= hash >> 12;
    hash ^= hash << 25;
    hash ^= hash >> 27;
  }
  return FileId::createPseudoId(hash);
}

}
}
