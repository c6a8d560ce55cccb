#pragma once

#include <span>
#include <vector>

#include "cinema/src/views/ViewSurface.h"

// Pixels of a view; the last column and row are outside.
struct PixelArea {
  Int32 left = 0, top = 0, right = 0, bottom = 0;
  Bool IsEmpty() const { return left >= right || top >= bottom; }
  Int32 GetHeight() const { return bottom - top; }
  Int64 GetSize() const { return IsEmpty() ? 0 : Int64(right - left) * (bottom - top); }
  PixelArea CutTo(PixelArea const& other) const;
  PixelArea Join(PixelArea const& other) const;
};
PixelArea GetPixels(ScreenBox const& box, PixelArea const& all);  // that it may touch
// For work on pixels and polygons. Little work is done sooner than a thread begins, above all on a busy machine.
Int32 CountThreads(Int64 pixels, Int64 polygons = 0);

// What is nearest at four places in each pixel, or in its middle only.
class ViewSamples {
 public:
  using Place = std::pair<Float, Float>;
  static constexpr Int32 PerPixel = 4;
  static constexpr Place Places[PerPixel] = {{0.375, 0.125}, {0.875, 0.375}, {0.125, 0.625}, {0.625, 0.875}},
                         Middle{0.5, 0.5};
  static constexpr UInt32 Nothing = ~UInt32(0);

  void Resize(Int32 width, Int32 height, Bool isCoarse);  // and empties all
  Int32 CountPlaces() const { return mIsCoarse ? 1 : PerPixel; }
  Place const& GetPlace(Int32 i) const { return mIsCoarse ? Middle : Places[i]; }
  Bool IsLike(ViewSamples const& other) const {
    return mWidth == other.mWidth && mHeight == other.mHeight && mIsCoarse == other.mIsCoarse;
  }
  void ForgetFaces(PixelArea const& area);  // how near they were stays
  void Copy(ViewSamples const& from, PixelArea const& area);
  // Where the surfaces are nearer than what is there.
  void Draw(std::span<ViewSurface const* const> surfaces, BaseView::Projection const& view, PixelArea const& area);

  // Nearness grows towards the viewer: one by the depth, or minus the depth in parallel views.
  Float32* GetNearness(Int32 place, Int32 y) { return &mNearness[GetRow(place, y)]; }
  UInt32* GetFaces(Int32 place, Int32 y) { return &mFaces[GetRow(place, y)]; }
  Float32 const* GetNearness(Int32 place, Int32 y) const { return &mNearness[GetRow(place, y)]; }
  UInt32 const* GetFaces(Int32 place, Int32 y) const { return &mFaces[GetRow(place, y)]; }

 private:
  // In coarse pictures all four are one.
  std::size_t GetRow(Int32 place, Int32 y) const { return (std::size_t(mIsCoarse ? 0 : place) * mHeight + y) * mWidth; }
  Int32 mWidth = 0, mHeight = 0;
  Bool mIsCoarse = false;
  std::vector<Float32> mNearness;
  std::vector<UInt32> mFaces;
};
