#pragma once

#include <atomic>
#include <mutex>
#include <string>
#include <vector>

#include "cinema/ColorProfile.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/src/render/PixelBuffer.h"

// What a bitmap holds. Layers, parameters and the temporary profile exist in multipass bitmaps only.
struct BitmapContent {
  std::shared_ptr<PixelBuffer> pixels;                // null until the first Init
  std::vector<std::unique_ptr<BaseBitmap>> channels;  // alpha channels, the internal one first
  Bool hasInternalAlpha = false;
  BaseContainer labels;
  std::unique_ptr<ColorProfile> profile;
  std::atomic<Int32> changes = 0;

  std::vector<std::unique_ptr<MultipassBitmap>> layers;  // front to back
  MultipassBitmap* selectedLayer = nullptr;
  BaseContainer parameters;
  std::unique_ptr<ColorProfile> tempProfile;
  // Every line written into a render buffer is passed on to the bitmap that the caller wants filled.
  BaseBitmap* mirror = nullptr;

  // The grey copy of the fourth component that GetAlphaChannel hands out when there is no alpha channel.
  std::mutex alphaCopyLock;
  std::unique_ptr<BaseBitmap> alphaCopy;
};

BitmapContent& ContentOf(BaseBitmap const& bitmap);

// The layers that files take, in the order in which they were made. No two have the same name, also not after signs
// that a file cannot hold have been replaced.
struct SavedLayer {
  MultipassBitmap const* bitmap;
  std::string name;
};
std::vector<SavedLayer> GetSavedLayers(BaseBitmap const& bitmap);
