#pragma once

#include <memory>

#include "cinema/Filename.h"
#include "cinema/RenderTypes.h"

// The pixels of one image in one colour mode, row after row. Owned by bitmaps; a bitmap and its image layer share one.
// One writer at a time, any number of readers beside each other.
class PixelBuffer {
 public:
  // zero-filled; null for an unknown mode, a size below 1 and when memory is exhausted
  static std::shared_ptr<PixelBuffer> Create(Int32 width, Int32 height, Int32 mode);
  // for who writes every pixel: the memory is not even touched
  static std::shared_ptr<PixelBuffer> CreateUnwritten(Int32 width, Int32 height, Int32 mode);
  ~PixelBuffer();
  PixelBuffer(PixelBuffer const&) = delete;
  PixelBuffer& operator=(PixelBuffer const&) = delete;

  std::shared_ptr<PixelBuffer> Copy(Int32 newMode) const;

  // For pixels that are seldom looked at: the system reads them from a file without a name in the folder, and takes the
  // memory for others when it must. Nobody may use them meanwhile. False: no room there, they stay where they are.
  Bool MoveToDisk(Filename const& folder);
  Int64 GetBytes() const { return Int64(width) * height * pixelBytes; }
  Bool IsOnDisk() const { return mIsOnDisk; }

  // Four floats per pixel, red, green, blue, alpha. Grey pixels answer the same value three times, pixels without alpha
  // answer 1. The pixels must lie inside.
  void ReadRow(Int32 x, Int32 y, Int32 count, Float32* rgba) const;
  void WriteRow(Int32 x, Int32 y, Int32 count, Float32 const* rgba);

  UChar* At(Int32 x, Int32 y) { return mData + (Int64(y) * width + x) * pixelBytes; }
  UChar const* At(Int32 x, Int32 y) const { return mData + (Int64(y) * width + x) * pixelBytes; }

  const Int32 width, height, mode;
  const Int32 components;      // 1, 3 or 4
  const Int32 componentBytes;  // 1, 2 or 4 (float)
  const Int32 pixelBytes;

 private:
  template<class Allocate>
  static std::shared_ptr<PixelBuffer> Create(Int32 width, Int32 height, Int32 mode, Allocate const&);
  PixelBuffer(Int32 width, Int32 height, Int32 mode, UChar* data);
  UChar* mData;
  Bool mIsOnDisk = false;
};
