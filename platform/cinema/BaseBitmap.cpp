/*
 * Holds an image as one pixel buffer and a list of bitmaps for its alpha channels, both in the
 * BitmapContent that the bitmap owns. Pixel access goes by rows: ReadRow always yields four floats
 * a pixel, WriteRow converts through the same floats unless bytes go into bytes, and the single
 * pixel methods are rows of length one. If hasInternalAlpha is set, the internal alpha is the
 * front channel, and reading, writing and copying rely on that. A bitmap without pixels is valid
 * and has size zero.
 */
#include "cinema/BaseBitmap.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <mutex>

#include "cinema/Icons.h"
#include "cinema/src/render/BitmapContent.h"
#include "cinema/src/render/ImageFile.h"
#include "cinema/src/render/Resample.h"

// A const bitmap still gives writable content, since constness does not pass through the
// unique_ptr.
BitmapContent& ContentOf(BaseBitmap const& bitmap) { return *bitmap.mContent; }

namespace {
std::mutex gLabelsLock;  // the picture viewer shows a picture while its render goes on

BaseContainer CopyLabels(BitmapContent const& content) {
  std::lock_guard const guard(gLabelsLock);
  return content.labels;
}

// The grey mode with the depth of another mode.
Int32 GreyMode(Int32 mode) {
  // The comparisons rely on the mode constants rising with the depth of their components.
  if (mode >= ColourMode::AlphaFloat) return ColourMode::AlphaFloat;
  return mode >= ColourMode::Alpha16 ? ColourMode::Alpha16 : ColourMode::Alpha8;
}

// Cuts a run of pixels at the borders; false when nothing is left.
Bool CutRow(PixelBuffer const* pixels, Int32& x, Int32 y, Int32& count, Int32& skipped) {
  if (!pixels || y < 0 || y >= pixels->height || count <= 0 || x >= pixels->width) return false;
  // For x = -2, count = 5 and width = 10, skipped is 2, x becomes 0 and count 3. The caller has to
  // move its own buffer on by skipped pixels. For x = 8 the count is cut to 2 at the right border.
  skipped = std::max(0, -x);
  if (skipped >= count) return false;
  x += skipped;
  count = std::min(count - skipped, pixels->width - x);
  return true;
}

// Rounds to the nearest step: 0.5 gives 127.5 + 0.5 = 128. NaN fails both comparisons and ends as
// 0.
Int32 ToByte(Float32 value) { return value >= 1 ? 255 : value > 0 ? Int32(value * 255 + 0.5f) : 0; }
}

BaseBitmap::BaseBitmap() : mContent(std::make_unique<BitmapContent>()) {}
BaseBitmap::~BaseBitmap() = default;

BaseBitmap* BaseBitmap::Alloc() { return new BaseBitmap; }

void BaseBitmap::Free(BaseBitmap*& bitmap) {
  delete bitmap;
  bitmap = nullptr;
}

BaseBitmap* BaseBitmap::GetClone() const {
  BaseBitmap* copy = Alloc();
  // Free also nulls the pointer, so a failed copy is returned as null.
  if (!CopyTo(copy)) Free(copy);
  return copy;
}

BaseBitmap* BaseBitmap::GetClonePart(Int32 x, Int32 y, Int32 w, Int32 h) const {
  PixelBuffer const* source = mContent->pixels.get();
  // The part must lie wholly inside; it is not cut as rows are. Subtracting x from the width,
  // rather than adding w to x, cannot overflow, since x is known not to be negative here.
  if (!source || x < 0 || y < 0 || w < 1 || h < 1 || w > source->width - x || h > source->height - y) return nullptr;

  std::unique_ptr<BaseBitmap> part(Alloc());
  BitmapContent& content = *part->mContent;
  content.pixels = PixelBuffer::Create(w, h, source->mode);
  if (!content.pixels) return nullptr;
  for (Int32 row = 0; row < h; row++) {
    std::memcpy(content.pixels->At(0, row), source->At(x, y + row), std::size_t(w) * source->pixelBytes);
  }

  for (auto const& channel : mContent->channels) {
    // The same rectangle is cut from the channels, so a channel too small for it makes the whole
    // call fail; the unique_ptr then frees the unfinished part.
    content.channels.emplace_back(channel->GetClonePart(x, y, w, h));
    if (!content.channels.back()) return nullptr;
  }
  content.hasInternalAlpha = mContent->hasInternalAlpha;
  content.labels = CopyLabels(*mContent);
  part->SetProfile(GetProfile());
  return part.release();
}

Bool BaseBitmap::CopyTo(BaseBitmap* target) const {
  // Copying onto itself counts as done, a null target as failure.
  if (!target || target == this) return target != nullptr;
  std::shared_ptr<PixelBuffer> pixels;
  if (mContent->pixels && !(pixels = mContent->pixels->Copy(mContent->pixels->mode))) return false;
  std::vector<std::unique_ptr<BaseBitmap>> channels;
  for (auto const& channel : mContent->channels) {
    channels.emplace_back(channel->GetClone());
    if (!channels.back()) return false;
  }

  // The copies that can fail are finished by now, so a false result leaves the target as it was.
  BitmapContent& content = *target->mContent;
  content.pixels = std::move(pixels);
  content.channels = std::move(channels);
  content.hasInternalAlpha = mContent->hasInternalAlpha;
  // The layers belonged to the target's former picture, so they go, and the selection is reset
  // with them.
  content.layers.clear();
  content.selectedLayer = nullptr;
  content.labels = CopyLabels(*mContent);
  target->SetProfile(GetProfile());
  return true;
}

Int32 BaseBitmap::Init(Int32 w, Int32 h, Int32 depth, Int32) {
  // Made before the old content is dropped, so a size that cannot be created leaves the former
  // picture in place. Labels outlive a new Init, the profile does not.
  std::shared_ptr<PixelBuffer> pixels = PixelBuffer::Create(w, h, ColourMode::Rgb8);
  if (!pixels) return 0;
  mContent->pixels = std::move(pixels);
  mContent->channels.clear();
  mContent->layers.clear();
  mContent->selectedLayer = nullptr;
  mContent->hasInternalAlpha = false;
  mContent->profile.reset();
  // Only a depth of 32 adds an alpha, and the result then hangs on that channel; other depths give
  // plain RGB.
  return depth != 32 || AddChannel(true, false) ? 1 : 0;
}

Int32 BaseBitmap::Init(Filename const& file, Int32 frame, Bool* movie) {
  if (movie) *movie = false;
  return LoadBitmap(file, *this, frame);
}

Int32 BaseBitmap::GetWidth() const { return mContent->pixels ? mContent->pixels->width : 0; }
Int32 BaseBitmap::GetHeight() const { return mContent->pixels ? mContent->pixels->height : 0; }

Int32 BaseBitmap::GetDepth() const {
  if (!mContent->pixels) return 0;
  // The internal alpha is a separate bitmap but counts as one more component: 3 bytes give 24,
  // with the alpha 24 + 8 = 32.
  return mContent->pixels->pixelBytes * 8 + (mContent->hasInternalAlpha ? mContent->pixels->componentBytes * 8 : 0);
}

void BaseBitmap::GetPixel(Int32 x, Int32 y, Int32& r, Int32& g, Int32& b) const {
  Float32 rgba[4];
  ReadRow(x, y, 1, rgba);
  r = ToByte(rgba[0]);
  g = ToByte(rgba[1]);
  b = ToByte(rgba[2]);
}

Bool BaseBitmap::SetPixel(Int32 x, Int32 y, Int32 r, Int32 g, Int32 b) {
  const UChar pixel[3] = {UChar(std::clamp(r, 0, 255)), UChar(std::clamp(g, 0, 255)), UChar(std::clamp(b, 0, 255))};
  return WriteRow(x, y, 1, pixel, 3, ColourMode::Rgb8);
}

Bool BaseBitmap::WriteRow(Int32 x, Int32 y, Int32 count, void const* source, Int32 byteStep, Int32 mode) {
  PixelBuffer* pixels = mContent->pixels.get();
  Int32 skipped = 0;
  if (!source || !CutRow(pixels, x, y, count, skipped)) return false;
  // byteStep is the distance from one source pixel to the next. The product is taken in 64 bits so
  // that long rows cannot overflow it.
  UChar const* from = static_cast<UChar const*>(source) + Int64(skipped) * byteStep;

  // Bytes into bytes need no conversion.
  if (mode == ColourMode::Rgb8 && pixels->mode == ColourMode::Rgb8) {
    UChar* to = pixels->At(x, y);
    // The source step may be larger than 3, for instance 4 where each pixel carries a spare byte;
    // the target is packed.
    for (Int32 i = 0; i < count; i++, from += byteStep, to += 3) std::memcpy(to, from, 3);
    return true;
  }

  std::vector<Float32> row(std::size_t(count) * 4);
  pixels->ReadRow(x, y, count, row.data());  // keeps the alpha that the source does not have
  for (Int32 i = 0; i < count; i++, from += byteStep) {
    Float32* to = &row[std::size_t(i) * 4];
    if (mode == ColourMode::Rgb8) {
      for (Int32 k = 0; k < 3; k++) to[k] = Float32(from[k]) / 255;
    } else if (mode == ColourMode::AlphaFloat) {
      // Copied bytewise, because byteStep need not keep the floats aligned.
      std::memcpy(to, from, sizeof(Float32));
      to[1] = to[2] = to[0];
    } else if (mode == ColourMode::RgbaFloat) {
      Float32 argb[4];
      std::memcpy(argb, from, sizeof argb);
      // The source has alpha first, the row has it last: 0.5, 1, 0, 0 becomes 1, 0, 0, 0.5.
      to[0] = argb[1], to[1] = argb[2], to[2] = argb[3], to[3] = argb[0];
    } else {
      // Reached at the first pixel of an unsupported mode, before anything has been written to the
      // image.
      return false;
    }
  }
  pixels->WriteRow(x, y, count, row.data());

  // Alpha of the source goes into the internal channel.
  if (mode == ColourMode::RgbaFloat && mContent->hasInternalAlpha) {
    // Packs the alphas to the front of the same row. The read position 4 * i + 3 is always ahead
    // of the write position i, so no alpha is overwritten before it is read.
    for (Int32 i = 0; i < count; i++) row[i] = row[std::size_t(i) * 4 + 3];
    // x and count are already cut to the image here, and the row starts at the first pixel that
    // was kept.
    mContent->channels.front()->WriteRow(x, y, count, row.data(), sizeof(Float32), ColourMode::AlphaFloat);
  }
  return true;
}

void BaseBitmap::ReadRow(Int32 x, Int32 y, Int32 count, Float32* rgba) const {
  // Fills the full requested length first, because the cut below may leave pixels at either end,
  // or the whole row, without a source.
  for (Int32 i = 0; i < count; i++) {
    rgba[4 * i] = rgba[4 * i + 1] = rgba[4 * i + 2] = 0;
    rgba[4 * i + 3] = 1;
  }
  PixelBuffer const* pixels = mContent->pixels.get();
  Int32 skipped = 0;
  if (!CutRow(pixels, x, y, count, skipped)) return;
  rgba += std::size_t(skipped) * 4;
  pixels->ReadRow(x, y, count, rgba);

  // The first alpha channel stands above the fourth component.
  if (mContent->channels.empty()) return;
  PixelBuffer const* alpha = mContent->channels.front()->mContent->pixels.get();
  // A channel of another size cannot be matched pixel by pixel, so the alpha from the pixels
  // stays.
  if (!alpha || alpha->width != pixels->width || alpha->height != pixels->height) return;
  std::vector<Float32> row(std::size_t(count) * 4);
  alpha->ReadRow(x, y, count, row.data());
  // The grey value of the channel is taken from the first of its four components.
  for (Int32 i = 0; i < count; i++) rgba[4 * i + 3] = row[std::size_t(i) * 4];
}

BaseBitmap* BaseBitmap::GetInternalAlpha() const {
  return mContent->hasInternalAlpha ? mContent->channels.front().get() : nullptr;
}

BaseBitmap* BaseBitmap::GetAlphaChannel(Int32 index) const {
  // Real channels come first; only index 0 of an image without channels falls back to the fourth
  // component of the pixels.
  if (index >= 0 && index < Int32(mContent->channels.size())) return mContent->channels[index].get();
  PixelBuffer const* pixels = mContent->pixels.get();
  if (index != 0 || !pixels || pixels->components != 4) return nullptr;

  // This const method writes to a copy shared by its callers, so making and filling it are
  // guarded.
  std::lock_guard lock(mContent->alphaCopyLock);
  std::unique_ptr<BaseBitmap>& copy = mContent->alphaCopy;
  if (!copy || copy->GetWidth() != pixels->width || copy->GetHeight() != pixels->height) {
    copy.reset(Alloc());
    copy->mContent->pixels = PixelBuffer::Create(pixels->width, pixels->height, GreyMode(pixels->mode));
    if (!copy->mContent->pixels) copy.reset();
  }
  if (!copy) return nullptr;
  // Filled anew on each call to follow the pixels. The bitmap keeps the copy, so callers must not
  // free it.
  for (Int32 y = 0; y < pixels->height; y++) {
    // The alpha follows three components: with 2 bytes each it starts at byte 6, and the next one
    // lies 8 bytes further on.
    UChar const* from = pixels->At(0, y) + 3 * pixels->componentBytes;
    UChar* to = copy->mContent->pixels->At(0, y);
    for (Int32 x = 0; x < pixels->width; x++, from += pixels->pixelBytes, to += pixels->componentBytes) {
      std::memcpy(to, from, pixels->componentBytes);
    }
  }
  return copy.get();
}

BaseBitmap* BaseBitmap::AddChannel(Bool internal, Bool) {
  PixelBuffer const* pixels = mContent->pixels.get();
  if (!pixels) return nullptr;
  // There is at most one internal alpha; asking again returns the existing one.
  if (internal && mContent->hasInternalAlpha) return mContent->channels.front().get();
  // A multipass bitmap makes its alpha as a layer instead of a plain channel, internal or not.
  if (auto* multipass = dynamic_cast<MultipassBitmap*>(this)) {
    return multipass->AddAlphaLayer(GreyMode(pixels->mode));
  }

  std::unique_ptr<BaseBitmap> channel(Alloc());
  channel->mContent->pixels = PixelBuffer::Create(pixels->width, pixels->height, GreyMode(pixels->mode));
  if (!channel->mContent->pixels) return nullptr;
  BaseBitmap* result = channel.get();
  auto& channels = mContent->channels;
  // The internal alpha must stand in front, where GetInternalAlpha and WriteRow look for it.
  // Further channels go to the end, so their order is that of adding.
  channels.insert(internal ? channels.begin() : channels.end(), std::move(channel));
  mContent->hasInternalAlpha |= internal;
  return result;
}

Int32 BaseBitmap::GetAlpha(BaseBitmap const* channel, Int32 x, Int32 y) const {
  // No channel means fully opaque.
  if (!channel) return 255;
  Int32 r, g, b;
  channel->GetPixel(x, y, r, g, b);
  // One component is enough, since SetAlpha writes the same value to all three.
  return r;
}

Bool BaseBitmap::SetAlpha(BaseBitmap* channel, Int32 x, Int32 y, Int32 value) {
  return channel && channel->SetPixel(x, y, value, value, value);
}

void BaseBitmap::ScaleIt(BaseBitmap* target, Int32 intensity, Bool sample, Bool proportional) const {
  if (!target || target == this) return;
  PixelRect from{0, 0, GetWidth(), GetHeight()}, to{0, 0, target->GetWidth(), target->GetHeight()};
  if (from.IsEmpty() || to.IsEmpty()) return;

  if (proportional) {
    PixelBuffer const& pixels = *target->mContent->pixels;
    for (Int32 y = 0; y < pixels.height; y++) {
      // The fitted picture may leave borders that Resample does not cover, so old pixels are
      // zeroed first.
      std::memset(target->mContent->pixels->At(0, y), 0, std::size_t(pixels.width) * pixels.pixelBytes);
    }
    // The smaller ratio makes both sides fit. 200 x 100 into 100 x 100 gives min(0.5, 1) = 0.5, so
    // 100 x 50, placed at y = (100 - 50) / 2 = 25. The lower limit of 1 keeps very thin pictures
    // from vanishing.
    const Float scale = std::min(Float(to.width) / from.width, Float(to.height) / from.height);
    const Int32 width = std::max(1, Int32(std::lround(from.width * scale)));
    const Int32 height = std::max(1, Int32(std::lround(from.height * scale)));
    to = {(to.width - width) / 2, (to.height - height) / 2, width, height};
  }
  Resample(*this, from, *target, to, sample ? ResampleFilter::Linear : ResampleFilter::Nearest, intensity / 256.0f);
}

void BaseBitmap::ScaleBicubic(BaseBitmap* target, Int32 sx1, Int32 sy1, Int32 sx2, Int32 sy2, Int32 tx1, Int32 ty1,
                              Int32 tx2, Int32 ty2) const {
  if (!target || target == this) return;
  // The corners are inclusive while PixelRect takes sizes, hence + 1: columns 0 to 99 are 100
  // wide.
  Resample(*this, {sx1, sy1, sx2 - sx1 + 1, sy2 - sy1 + 1}, *target, {tx1, ty1, tx2 - tx1 + 1, ty2 - ty1 + 1},
           ResampleFilter::Cubic, 1);
}

Bool BaseBitmap::SetData(Int32 id, GeData const& value) {
  std::lock_guard const guard(gLabelsLock);
  mContent->labels.SetData(id, value);
  return true;
}
GeData BaseBitmap::GetData(Int32 id) const {
  std::lock_guard const guard(gLabelsLock);
  // Returned by value, so the caller's result does not depend on the lock after it is released.
  return mContent->labels.GetData(id);
}

ColorProfile const* BaseBitmap::GetProfile() const { return mContent->profile.get(); }

Bool BaseBitmap::SetProfile(ColorProfile const* profile) {
  // The copy is complete before the old profile is freed, so a bitmap may be given its own
  // profile.
  mContent->profile = profile ? std::make_unique<ColorProfile>(*profile) : nullptr;
  return true;
}

void BaseBitmap::Changed() { mContent->changes++; }
Int32 BaseBitmap::GetChangeCount() const { return mContent->changes; }

Int32 BaseBitmap::Save(Filename const& name, Int32 format, BaseContainer const* settings, SAVEBIT flags) const {
  return SaveBitmap(*this, name, format, settings, flags);
}

AutoBitmap::AutoBitmap(Int32 iconId) {
  NodeIcon icon;
  if (!FindIcon(iconId, icon) || !icon.bmp) return;
  // Icons can be parts of a larger picture. The part is copied, so this object does not depend on
  // that picture afterwards.
  mBitmap.reset(icon.bmp->GetClonePart(icon.x, icon.y, icon.w, icon.h));
}
AutoBitmap::operator BaseBitmap*() const { return mBitmap.get(); }
