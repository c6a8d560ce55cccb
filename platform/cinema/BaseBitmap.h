#pragma once

#include <memory>

#include "cinema/BaseContainer.h"
#include "cinema/RenderTypes.h"

struct BitmapContent;

// An image with its alpha channels, labels and colour profile. Pixels are bytes, or what the loaded file holds. Made by
// Alloc, owned by the caller; one writer at a time.
class BaseBitmap {
 public:
  virtual ~BaseBitmap();
  static BaseBitmap* Alloc();
  static void Free(BaseBitmap*& bitmap);
  virtual BaseBitmap* GetClone() const;  // channels, layers, labels and profile included
  BaseBitmap* GetClonePart(Int32 x, Int32 y, Int32 w, Int32 h) const;
  Bool CopyTo(BaseBitmap* target) const;  // re-initialises the target

  Int32 Init(Int32 w, Int32 h, Int32 depth = 24, Int32 flags = 0);  // 24 RGB, 32 RGB + internal alpha; 1 = done
  Int32 Init(Filename const& file, Int32 frame = -1, Bool* movie = nullptr);  // 1 = done; *movie = false
  Int32 GetWidth() const;
  Int32 GetHeight() const;
  Int32 GetDepth() const;

  void GetPixel(Int32 x, Int32 y, Int32& r, Int32& g, Int32& b) const;  // 0..255
  Bool SetPixel(Int32 x, Int32 y, Int32 r, Int32 g, Int32 b);           // false outside
  Bool WriteRow(Int32 x, Int32 y, Int32 count, void const* pixels, Int32 byteStep, Int32 mode);
  // red, green, blue, alpha of each pixel, not clamped; pixels outside are black and opaque
  void ReadRow(Int32 x, Int32 y, Int32 count, Float32* rgba) const;

  BaseBitmap* GetInternalAlpha() const;                  // null = none
  BaseBitmap* GetAlphaChannel(Int32 index) const;        // 0 = first, the internal one included; null = none
  BaseBitmap* AddChannel(Bool internal, Bool straight);  // the new channel, owned by the bitmap
  Int32 GetAlpha(BaseBitmap const* channel, Int32 x, Int32 y) const;
  Bool SetAlpha(BaseBitmap* channel, Int32 x, Int32 y, Int32 value);

  // 256 = full; alpha is scaled too
  void ScaleIt(BaseBitmap* target, Int32 intensity, Bool sample, Bool proportional) const;
  void ScaleBicubic(BaseBitmap* target, Int32 sx1, Int32 sy1, Int32 sx2, Int32 sy2, Int32 tx1, Int32 ty1, Int32 tx2,
                    Int32 ty2) const;  // inclusive rectangles

  Bool SetData(Int32 id, GeData const& value);   // labels, table below
  GeData GetData(Int32 id) const;                // read back
  ColorProfile const* GetProfile() const;        // null = none
  Bool SetProfile(ColorProfile const* profile);  // copied; null removes it
  void Changed();                                // tells viewers and the viewport to take the new content
  Int32 GetChangeCount() const;                  // read back

  Int32 Save(Filename const& name, Int32 format, BaseContainer const* settings, SAVEBIT flags) const;  // 1 = done

 protected:
  BaseBitmap();
  friend BitmapContent& ContentOf(BaseBitmap const& bitmap);  // for the host's own image code
  std::unique_ptr<BitmapContent> mContent;
};

// the icon registered under an id; freed with this object
class AutoBitmap {
 public:
  explicit AutoBitmap(Int32 iconId);
  operator BaseBitmap*() const;  // null when the id has no icon

 private:
  std::unique_ptr<BaseBitmap> mBitmap;
};
