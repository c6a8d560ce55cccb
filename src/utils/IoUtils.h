#pragma once

#include "foundation/AutoPtr.h"
#include "foundation/Expected.h"
#include "kestal/Streams.h"

namespace Kestal::Nubrix {

// A new empty file in the plug-in's folder for temporary files, or what went wrong. The caller deletes it.
Expected<Io::Path> createTemporaryC4DFile();

// Collects data that the host takes over: in one block of host memory up to a limit, the rest in a swap file. Position
// and seeking count both parts as one, from behind the header that the block may begin with. Belongs to one thread;
// throws Exception.
class C4DMemoryOutputStream : public Io::SeekableBinaryOutputStream, public KestalAllocated {
  struct SwapFile;

 public:
  // Reads the swap file once, from its beginning; the file is deleted at its end, at the latest with the reader.
  class SwapDataReader : public Noncopyable, public KestalAllocated {
   public:
    explicit SwapDataReader(SharedPtr<SwapFile> file);
    int64_t read(void* buffer, int64_t count);  // 0 when closed
    void close();
    bool isOpen() const { return mStream.isOpen(); }  // there is more to read

   private:
    SharedPtr<SwapFile> mFile;  // outlives the stream
    Io::FileInputStream mStream;
  };
  struct Released {
    void* data = nullptr;  // for HostFree
    int64_t size = 0;
    AutoPtr<SwapDataReader> reader;  // null when all data is in the block
  };

  // Takes over a block of host memory, may be null, and writes on from `start`. At release `spare` bytes follow the
  // data, for a trailer of the caller's; the limit includes them. A limit of 0 or less stands for none.
  C4DMemoryOutputStream(void* data, int64_t length, int64_t start, int64_t limit, int32_t spare);
  ~C4DMemoryOutputStream() override;  // with everything that was not released
  void reserve(int64_t count);        // room in memory, within the limit
  Released releaseMemory();           // empties the stream; when that fails, nothing is released and the stream stays

  void flush() override {}
  void writeImpl(void const*, int64_t count) override;
  int64_t tellp() const override { return mPosition - mBase; }
  void seekpImpl(int64_t, Io::SeekOrigin) override;

 private:
  void writeToSwapFile(void const*, int64_t count);

  uint8_t* mData;
  int64_t mRoom;             // of the block, spare bytes included
  int64_t mSize;             // of the data, in memory and swap file
  int64_t mPosition, mBase;  // base: where seeking counts from
  int64_t const mLimit;      // from here on data lies in the swap file
  int64_t const mSpare;
  SharedPtr<SwapFile> mSwapFile;  // outlives its stream
  Io::FileOutputStream mSwapStream;
};

}
