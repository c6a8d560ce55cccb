#pragma once

#include "cinema/HyperFile.h"
#include "kestal/Streams.h"

namespace Kestal::Io {

bool isBrowserUrl(Filename const&);  // an address that only the host can read

// Reads a file through the host, which also knows its memory files and asset addresses. Throws Exception.
class C4DFileInputStream : public SeekableBinaryInputStream, public KestalAllocated {
 public:
  explicit C4DFileInputStream(Filename const& file) { open(file); }
  C4DFileInputStream(Filename const& base, Filename const& file) { open(base, file); }
  ~C4DFileInputStream() override;
  void open(Filename const& file);
  void open(Filename const& base, Filename const& file);  // a relative name lies in the folder `base`
  void close();
  bool isOpen() const { return mFile != nullptr; }
  Path const& getFilePath() const { return mFilePath; }  // asked for last
  int64_t getSize() const;

  int64_t readImpl(void*, int64_t count) override;
  bool eofImpl() const override;
  int64_t tellg() const override;
  void seekgImpl(int64_t, SeekOrigin) override;

  static bool hasAccessibleFilePath(Path const&);  // a plain file

 private:
  [[noreturn]] void throwFromError(FILEERROR) const;
  void throwExceptionIfNotOpened() const;

  Path mFilePath;
  BaseFile* mFile = nullptr;  // owned
};

}
