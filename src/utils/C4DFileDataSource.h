#pragma once

#include "kestal/DataSource.h"

namespace Kestal::Io {

// A file that is read through the host, also from its memory files and asset addresses.
class C4DFileDataSource : public EntityClass<C4DFileDataSource, IDataSource> {
 public:
  struct Data : DataObject<Data> {
    Property<Path> path{"path"};
    Property<String> mimeType{"mimeType"};
  } data;
  C4DFileDataSource() = default;
  C4DFileDataSource(Path const&, Optional<StringView> mimeType);
  String getDescription() const override;
  Optional<String> getMimeType() const override;
  SharedPtr<SeekableBinaryInputStream> openForReading() const override;
  SharedPtr<SeekableBinaryOutputStream> openForWriting() const override;  // throws
  Optional<int64_t> getSize() const override;
  Optional<int64_t> getTimeStamp() const override;
  FileId getCacheKey() const override;
};

}
