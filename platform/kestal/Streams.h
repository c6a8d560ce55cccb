/*
 * Declares byte streams over files and over memory. Callers use the plain functions read, write,
 * seekg and seekp of the two base classes, which pass the work to the virtual Impl functions of
 * each stream; calling readImpl directly would miss bytes that were put back. File streams also
 * inherit the owner of the C file, which closes it on destruction. Memory streams work on a
 * borrowed block or, for output, on one of their own that grows.
 */
#pragma once

#include <cstdio>

#include "foundation/Array.h"
#include "kestal/Path.h"

namespace Kestal::Io {

// What a position is relative to: with End, −4 means four bytes before the end.
enum class SeekOrigin : int { Begin = 0, Current = 1, End = 2 };

// virtual operations in this order
class SeekableBinaryInputStream : public Noncopyable {
 public:
  virtual ~SeekableBinaryInputStream();
  virtual void putBack(void const*, int64_t count);  // read first; seeking drops them
  // May deliver fewer bytes than asked; 0 means the end, and failures are thrown.
  virtual int64_t readImpl(void*, int64_t count) = 0;
  virtual bool eofImpl() const = 0;
  virtual int64_t tellg() const = 0;
  virtual void seekgImpl(int64_t, SeekOrigin) = 0;
  int64_t read(void*, int64_t count);  // fewer than count only at the end
  bool eof() const;                    // the position is at the end
  void seekg(int64_t, SeekOrigin = SeekOrigin::Begin);

 private:
  Stack<uint8_t> mPutBack;  // the next byte last
};
class SeekableBinaryOutputStream : public Noncopyable {
 public:
  virtual ~SeekableBinaryOutputStream();
  virtual void flush() = 0;
  // Writes all bytes or throws; there is no result for a part.
  virtual void writeImpl(void const*, int64_t count) = 0;
  virtual int64_t tellp() const = 0;
  virtual void seekpImpl(int64_t, SeekOrigin) = 0;
  void write(void const*, int64_t count);
  void seekp(int64_t, SeekOrigin = SeekOrigin::Begin);
};

// Separate bits, to be combined in Flags. Append wins over Write: the file is then not emptied.
enum class OpenFlag : int { Read = 1, Append = 2, Write = 4 };  // 4: new or emptied file

// A copy would close the same file twice; the streams below are protected by Noncopyable from
// their other base.
class FileStreamBase {
 public:
  virtual ~FileStreamBase();
  bool isOpen() const { return mFile != nullptr; }
  // Still names the last file after closing.
  Path const& getFilePath() const { return mPath; }

 protected:
  void openFile(Path const&, char const* mode);
  void closeFile();
  void check(bool done) const;  // throws with the path and the system's reason
  int64_t getPosition() const;
  void setPosition(int64_t, SeekOrigin);

  std::FILE* mFile = nullptr;

 private:
  Path mPath;
};
class FileInputStream : public SeekableBinaryInputStream, public FileStreamBase {
 public:
  ~FileInputStream() override;
  void open(Path const&);
  void close();
  int64_t getSize() const;
  int64_t readImpl(void*, int64_t) override;
  bool eofImpl() const override;
  int64_t tellg() const override;
  void seekgImpl(int64_t, SeekOrigin) override;
};
class FileOutputStream : public SeekableBinaryOutputStream, public FileStreamBase, public KestalAllocated {
 public:
  ~FileOutputStream() override;  // closes silently
  void open(Path const&, Flags<OpenFlag>);
  void close();  // reports a failed last write
  void flush() override;
  void writeImpl(void const*, int64_t) override;
  int64_t tellp() const override;
  void seekpImpl(int64_t, SeekOrigin) override;
};

class MemoryInputStream : public SeekableBinaryInputStream {
 public:
  MemoryInputStream(void const* borrowed, int64_t length);
  int64_t readImpl(void*, int64_t) override;
  bool eofImpl() const override;
  int64_t tellg() const override;
  void seekgImpl(int64_t, SeekOrigin) override;

 private:
  // Not copied: the block must outlive the stream.
  char const* mData;
  int64_t mLength, mPosition = 0;
};
class MemoryOutputStream : public SeekableBinaryOutputStream {
 public:
  MemoryOutputStream();                              // grows
  MemoryOutputStream(void* borrowed, int64_t size);  // Exception when full
  // Valid until the next write, which may move the data when the stream grows.
  void const* getData() const;
  int64_t getWrittenLength() const;
  void flush() override;
  void writeImpl(void const*, int64_t) override;
  int64_t tellp() const override;
  void seekpImpl(int64_t, SeekOrigin) override;

 private:
  void reserve(int64_t size);

  Array<uint8_t> mOwn;
  // Points into mOwn or to the borrowed block, so that writing need not tell them apart.
  uint8_t* mData = nullptr;
  // 0 ≤ mPosition ≤ mWritten ≤ mSize: the size is the room available, the written length the
  // furthest end of any write.
  int64_t mSize = 0, mWritten = 0, mPosition = 0;
  bool mCanGrow;
};

}
