#pragma once

#include "dataobjects/DataObject.h"
#include "kestal/Streams.h"

namespace Kestal {

// after the entity's operations, in this order
class IDataSource : public Entity {
 public:
  static String const& CLASS_NAME;
  virtual String getDescription() const = 0;
  virtual Optional<String> getMimeType() const = 0;
  virtual SharedPtr<Io::SeekableBinaryInputStream> openForReading() const = 0;
  virtual SharedPtr<Io::SeekableBinaryOutputStream> openForWriting() const = 0;
  virtual Optional<int64_t> getSize() const = 0;
  virtual Optional<int64_t> getTimeStamp() const = 0;
  virtual Io::FileId getCacheKey() const = 0;
};

// the plug-in's source over host files has the same group
class FileDataSource : public EntityClass<FileDataSource, IDataSource> {
 public:
  struct Data : DataObject<Data> {
    Property<Io::Path> path{"path"};
    Property<String> mimeType{"mimeType"};
  } data;
  FileDataSource();
  FileDataSource(Io::Path const&, Optional<StringView> mimeType);
  String getDescription() const override;
  Optional<String> getMimeType() const override;
  SharedPtr<Io::SeekableBinaryInputStream> openForReading() const override;
  SharedPtr<Io::SeekableBinaryOutputStream> openForWriting() const override;
  Optional<int64_t> getSize() const override;
  Optional<int64_t> getTimeStamp() const override;
  Io::FileId getCacheKey() const override;
};

// bytes are saved as external data
class MemoryDataSource : public EntityClass<MemoryDataSource, IDataSource> {
 public:
  MemoryDataSource();
  MemoryDataSource(Stack<uint8_t>, Optional<StringView> mimeType);
  String getDescription() const override;
  Optional<String> getMimeType() const override;
  SharedPtr<Io::SeekableBinaryInputStream> openForReading() const override;
  SharedPtr<Io::SeekableBinaryOutputStream> openForWriting() const override;
  Optional<int64_t> getSize() const override;
  Optional<int64_t> getTimeStamp() const override;
  Io::FileId getCacheKey() const override;
  void copyStateFrom(Entity const&) override;
  void saveExternalData(ISerializer const&) const override;
  void loadExternalData(IDeserializer const&) override;

 private:
  struct Content;
  SharedPtr<Content const> mContent;
};

}
