#pragma once

#include <string>

#include "images/ImageLibrary.h"

namespace Images {

// A file on disk that is read.
class FileContent final : public Content {
 public:
  explicit FileContent(std::string const& name);  // Problem: it cannot be opened
  ~FileContent() override;
  FileContent(FileContent const&) = delete;
  FileContent& operator=(FileContent const&) = delete;

  uint64_t getSize() const override { return mSize; }
  size_t read(void* to, size_t count, uint64_t place) override;

 private:
  int mFile;
  uint64_t mSize = 0;
};

}
