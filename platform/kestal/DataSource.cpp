#include "kestal/DataSource.h"

#include <sys/stat.h>

#include "kestal/FileUtils.h"
#include "kestal/Image.h"

namespace Kestal {

String const& IDataSource::CLASS_NAME = Entity::registerAbstractClass(EntityClassInfo::make<IDataSource>());

// Files

FileDataSource::FileDataSource() = default;
FileDataSource::FileDataSource(Io::Path const& path, Optional<StringView> mimeType) {
  data.path = path;
  if (mimeType) data.mimeType = String(*mimeType);
}

static Optional<struct stat> getFileStatus(Io::Path const& path) {
  struct stat status;
  bool isFile = stat(path.nativeStr().toUtf8().c_str(), &status) == 0 && S_ISREG(status.st_mode);
  return isFile ? Optional<struct stat>(status) : Optional<struct stat>();
}

String FileDataSource::getDescription() const { return data.path.get().nativeStr(); }

Optional<String> FileDataSource::getMimeType() const {
  String type = data.mimeType.get();
  return type.empty() ? getImageMimeTypeFromFileName(data.path.get()) : Optional<String>(type);
}

SharedPtr<Io::SeekableBinaryInputStream> FileDataSource::openForReading() const {
  auto stream = makeSharedPtr<Io::FileInputStream>();
  stream->open(data.path.get());
  return stream;
}

SharedPtr<Io::SeekableBinaryOutputStream> FileDataSource::openForWriting() const {
  auto stream = makeSharedPtr<Io::FileOutputStream>();
  stream->open(data.path.get(), Io::OpenFlag::Write);
  return stream;
}

Optional<int64_t> FileDataSource::getSize() const {
  Optional<struct stat> status = getFileStatus(data.path.get());
  return status ? Optional<int64_t>(status->st_size) : Optional<int64_t>();
}

Optional<int64_t> FileDataSource::getTimeStamp() const {
  Optional<struct stat> status = getFileStatus(data.path.get());
  return status ? Optional<int64_t>(status->st_mtim.tv_sec * 1000000000 + status->st_mtim.tv_nsec)
                : Optional<int64_t>();
}

Io::FileId FileDataSource::getCacheKey() const {
  return Io::FileId::createPseudoId(std::hash<Io::Path>()(data.path.get()));
}

// Memory

struct MemoryDataSource::Content {
  Stack<uint8_t> bytes;
  String mimeType;
};

MemoryDataSource::MemoryDataSource() : MemoryDataSource({}, {}) {}
MemoryDataSource::MemoryDataSource(Stack<uint8_t> bytes, Optional<StringView> mimeType)
    : mContent(makeSharedPtr<Content>(Content{std::move(bytes), String(mimeType.value_or(StringView()))})) {}

String MemoryDataSource::getDescription() const { return "Data in memory"; }

Optional<String> MemoryDataSource::getMimeType() const {
  return mContent->mimeType.empty() ? Optional<String>() : Optional<String>(mContent->mimeType);
}

SharedPtr<Io::SeekableBinaryInputStream> MemoryDataSource::openForReading() const {
  struct Stream : Io::MemoryInputStream {
    SharedPtr<Content const> content;
    explicit Stream(SharedPtr<Content const> const& content)
        : MemoryInputStream(content->bytes.data(), content->bytes.size()), content(content) {}
  };
  return makeSharedPtr<Stream>(mContent);
}

SharedPtr<Io::SeekableBinaryOutputStream> MemoryDataSource::openForWriting() const {
  throw Exception("Data in memory cannot be written");
}

Optional<int64_t> MemoryDataSource::getSize() const { return mContent->bytes.size(); }
Optional<int64_t> MemoryDataSource::getTimeStamp() const { return {}; }

Io::FileId MemoryDataSource::getCacheKey() const {
  return Io::FileId::createPseudoId(HashBuilder().addBytes(mContent->bytes.data(), mContent->bytes.size()).value);
}

void MemoryDataSource::copyStateFrom(Entity const& other) {
  if (auto* source = dynamic_cast<MemoryDataSource const*>(&other)) mContent = source->mContent;
}

void MemoryDataSource::saveExternalData(ISerializer const& serializer) const {
  auto& writer = const_cast<ISerializer&>(serializer);
  writer.open(L"memory");
  writer.writeText(mContent->mimeType);
  writer.writeBytes(mContent->bytes.data(), mContent->bytes.size());
  writer.close();
}

void MemoryDataSource::loadExternalData(IDeserializer const& deserializer) {
  auto& reader = const_cast<IDeserializer&>(deserializer);
  if (!reader.open(L"memory")) return;
  String mimeType = reader.readText();
  mContent = makeSharedPtr<Content>(Content{reader.readBytes(), std::move(mimeType)});
  reader.close();
}

}
