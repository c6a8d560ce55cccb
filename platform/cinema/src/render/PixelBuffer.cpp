/*
 * Keeps the pixels of a picture in one block and converts rows between its components of 1, 2 or 4
 * bytes and four floats per pixel. ReadRow and WriteRow choose the conversion by the component
 * size, and Copy changes the mode by passing each row through both. The block starts in the host's
 * memory; MoveToDisk can exchange it for a mapped file, after which the same methods go on working
 * through mData. mIsOnDisk records which of the two it is, and thus how it must be released.
 */
#include "cinema/src/render/PixelBuffer.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <vector>

#include "cinema/Memory.h"

namespace {
// Relies on the order of the mode numbers: one-byte modes lie below Alpha16, two-byte modes from
// there up to AlphaFloat. A new mode has to fit into it.
Int32 ComponentBytes(Int32 mode) { return mode >= ColourMode::AlphaFloat ? 4 : mode >= ColourMode::Alpha16 ? 2 : 1; }

// NaN becomes 0, as every comparison with it fails
template<class T> T Quantise(Float32 value) {
  constexpr Float32 top = T(~T(0));
  // Adding 0.5 rounds to the nearest step: 0.5 in 8 bits is 127.5 + 0.5, thus 128. Values from 1
  // upwards take the top, so the conversion cannot overflow.
  return T(value >= 1 ? top : value > 0 ? value * top + 0.5f : 0);
}
// Floats are not clamped: values above 1 or below 0 pass unchanged.
template<> Float32 Quantise<Float32>(Float32 value) { return value; }
template<class T> Float32 Expand(T value) { return Float32(value) * (1 / Float32(T(~T(0)))); }
template<> Float32 Expand<Float32>(Float32 value) { return value; }

Float32 Luminance(Float32 const* rgb) {
  // Grey is returned as it is, because the weighted sum could differ from it in the last digit.
  if (rgb[0] == rgb[1] && rgb[1] == rgb[2]) return rgb[0];
  return 0.2126f * rgb[0] + 0.7152f * rgb[1] + 0.0722f * rgb[2];
}

template<class T> void ReadPixels(UChar const* bytes, Int32 components, Int32 count, Float32* rgba) {
  const T* source = reinterpret_cast<const T*>(bytes);
  for (Int32 i = 0; i < count; i++, source += components, rgba += 4) {
    rgba[0] = Expand(source[0]);
    // A single component serves as red, green and blue alike; without a fourth one the pixel is
    // opaque.
    rgba[1] = components > 1 ? Expand(source[1]) : rgba[0];
    rgba[2] = components > 1 ? Expand(source[2]) : rgba[0];
    rgba[3] = components > 3 ? Expand(source[3]) : 1;
  }
}

template<class T> void WritePixels(UChar* bytes, Int32 components, Int32 count, Float32 const* rgba) {
  T* target = reinterpret_cast<T*>(bytes);
  for (Int32 i = 0; i < count; i++, target += components, rgba += 4) {
    // One component takes the brightness of the colours, and the alpha is lost, as it is with
    // three components below.
    if (components == 1) {
      target[0] = Quantise<T>(Luminance(rgba));
      continue;
    }
    for (Int32 k = 0; k < components; k++) target[k] = Quantise<T>(rgba[k]);
  }
}
}

template<class Allocate>
std::shared_ptr<PixelBuffer> PixelBuffer::Create(Int32 width, Int32 height, Int32 mode, Allocate const& allocate) {
  const Int32 components = ColourMode::GetComponents(mode);
  // A mode without components is refused like an empty size.
  if (components == 0 || width < 1 || height < 1) return nullptr;
  // Starts with Int64, as the product can exceed 32 bits: 40000 × 20000 pixels of 16 bytes are
  // 12.8 billion bytes.
  void* data = allocate(Int64(width) * height * components * ComponentBytes(mode));
  if (!data) return nullptr;
  return std::shared_ptr<PixelBuffer>(new PixelBuffer(width, height, mode, static_cast<UChar*>(data)));
}

// For callers that fill every pixel themselves, as Copy does.
std::shared_ptr<PixelBuffer> PixelBuffer::CreateUnwritten(Int32 width, Int32 height, Int32 mode) {
  return Create(width, height, mode, [](Int64 bytes) { return HostAlloc(bytes); });
}
std::shared_ptr<PixelBuffer> PixelBuffer::Create(Int32 width, Int32 height, Int32 mode) {
  return Create(width, height, mode, [](Int64 bytes) { return HostAllocClear(bytes); });
}

// Members are initialised in the order of their declaration, so components and componentBytes must
// be declared before pixelBytes.
PixelBuffer::PixelBuffer(Int32 width, Int32 height, Int32 mode, UChar* data)
    : width(width),
      height(height),
      mode(mode),
      components(ColourMode::GetComponents(mode)),
      componentBytes(ComponentBytes(mode)),
      pixelBytes(components * componentBytes),
      mData(data) {}

PixelBuffer::~PixelBuffer() {
  if (mIsOnDisk)
    munmap(mData, std::size_t(GetBytes()));
  else
    HostFree(mData);
}

namespace {
// Has no name any more: whatever happens to the host, it leaves nothing behind.
Int32 OpenNamelessFile(Filename const& folder) {
  std::string name = (folder + "pixels_XXXXXX").GetString().ToUtf8();
  // Replaces the six X in the string itself, which is why it needs a writable one. O_CLOEXEC keeps
  // programs that the host starts from inheriting the file.
  const Int32 file = mkostemp(name.data(), O_CLOEXEC);
  if (file >= 0) unlink(name.c_str());
  return file;
}

Bool WriteAll(Int32 file, UChar const* bytes, Int64 count) {
  while (count > 0) {
    // A single write may take fewer bytes than it was given, so the rest is offered again. Zero
    // counts as a failure, or the loop might not end.
    const Int64 written = write(file, bytes, std::size_t(count));
    if (written <= 0) return false;
    bytes += written;
    count -= written;
  }
  return true;
}
}

Bool PixelBuffer::MoveToDisk(Filename const& folder) {
  if (mIsOnDisk) {  // somebody may have looked at them since
    // Gives the memory back without losing pixels: the mapping is shared, so they are read from
    // the file again when needed.
    madvise(mData, std::size_t(GetBytes()), MADV_DONTNEED);
    return true;
  }
  const Int32 file = OpenNamelessFile(folder);
  if (file < 0) return false;
  // Written before it is mapped, since touching pages beyond the end of a file would stop the
  // process. Until both have succeeded mData is untouched, so a failure leaves the pixels in
  // memory.
  void* const place = WriteAll(file, mData, GetBytes())
                          ? mmap(nullptr, std::size_t(GetBytes()), PROT_READ | PROT_WRITE, MAP_SHARED, file, 0)
                          : MAP_FAILED;
  // The mapping keeps the file alive without its descriptor.
  close(file);
  if (place == MAP_FAILED) return false;
  // Addresses taken from the old block are invalid from here on.
  HostFree(std::exchange(mData, static_cast<UChar*>(place)));
  return mIsOnDisk = true;
}

// The copy lies in memory even if this buffer is on disk. The same mode is copied byte for byte;
// another goes through floats, row by row, and is rounded to the new depth.
std::shared_ptr<PixelBuffer> PixelBuffer::Copy(Int32 newMode) const {
  std::shared_ptr<PixelBuffer> copy = CreateUnwritten(width, height, newMode);
  if (!copy) return nullptr;
  if (newMode == mode) {
    std::memcpy(copy->mData, mData, std::size_t(width) * height * pixelBytes);
    return copy;
  }
  std::vector<Float32> row(std::size_t(width) * 4);
  for (Int32 y = 0; y < height; y++) {
    ReadRow(0, y, width, row.data());
    copy->WriteRow(0, y, width, row.data());
  }
  return copy;
}

// The range must lie within the row, and rgba needs room for 4 × count floats. RgbaFloat already
// has that layout and is copied directly.
void PixelBuffer::ReadRow(Int32 x, Int32 y, Int32 count, Float32* rgba) const {
  if (mode == ColourMode::RgbaFloat) {
    std::memcpy(rgba, At(x, y), std::size_t(count) * pixelBytes);
  } else if (componentBytes == 1) {
    ReadPixels<UChar>(At(x, y), components, count, rgba);
  } else if (componentBytes == 2) {
    ReadPixels<UInt16>(At(x, y), components, count, rgba);
  } else {
    ReadPixels<Float32>(At(x, y), components, count, rgba);
  }
}

void PixelBuffer::WriteRow(Int32 x, Int32 y, Int32 count, Float32 const* rgba) {
  if (mode == ColourMode::RgbaFloat) {
    std::memcpy(At(x, y), rgba, std::size_t(count) * pixelBytes);
  } else if (componentBytes == 1) {
    WritePixels<UChar>(At(x, y), components, count, rgba);
  } else if (componentBytes == 2) {
    WritePixels<UInt16>(At(x, y), components, count, rgba);
  } else {
    WritePixels<Float32>(At(x, y), components, count, rgba);
  }
}
