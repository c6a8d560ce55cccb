/*
 * Keeps an image as one contiguous run of pixels with its size, and passes it through a visitor as
 * the size and then the raw bytes. Reading builds a new bitmap and assigns it once the size agrees
 * with the bytes, so a refused image leaves the old one as it was.
 */
#pragma once

#include <cstring>

#include "foundation/Array.h"
#include "kestal/Color.h"
#include "kestal/Exception.h"

namespace Kestal {

// row by row: (x, y) = y·width + x
template<class PixelType, bool isShared> class BitmapImpl {
 public:
  BitmapImpl() = default;
  BitmapImpl(int width, int height) : mPixels(width * height), mSize{width, height} {}
  Pixel getSize() const { return mSize; }
  PixelType& operator()(int x, int y) { return mPixels[y * mSize.x + x]; }
  PixelType const& operator()(int x, int y) const { return mPixels[y * mSize.x + x]; }
  PixelType* data() { return mPixels.data(); }
  PixelType const* data() const { return mPixels.data(); }
  bool operator==(BitmapImpl const&) const = default;

 private:
  Array<PixelType> mPixels;
  Pixel mSize;
};
template<class Visitor, class P, bool S> void serializeValue(Visitor& visitor, BitmapImpl<P, S>& bitmap) {
  Pixel size = bitmap.getSize();
  visitor.value(L"size", size);
  if (!visitor.getDeserializer()) return serializeBytes(visitor, bitmap.data(), int64_t(size.x) * size.y * sizeof(P));

  // A damaged size must fit the bytes before it asks for memory.
  auto bytes = visitor.getDeserializer()->readBytes();
  // The product is taken in 64 bits, since two large int sides would overflow. The division rounds
  // down: a 2 × 2 image of 4-byte pixels accepts 16 to 19 bytes, and the copy below leaves the
  // excess out.
  if (size.x < 0 || size.y < 0 || int64_t(size.x) * size.y != int64_t(bytes.size() / sizeof(P)))
    throw Exception("The stored image is damaged");
  bitmap = BitmapImpl<P, S>(size.x, size.y);
  if (!bytes.empty())
    std::memcpy(static_cast<void*>(bitmap.data()), bytes.data(), bytes.size() / sizeof(P) * sizeof(P));
}

}
