#pragma once

#include <algorithm>

#include "cinema/src/views/ProgramSurfaces.h"
#include "cinema/src/views/ViewSamples.h"

// The surfaces in a view. What stays between two pictures is not drawn again, so that a dragged object follows the
// mouse also in large documents. Main thread.
class ShadedView {
 public:
  // What lies over the background.
  struct Pixel {
    UChar red = 0, green = 0, blue = 0;  // as the screen shows them, times alpha
    UChar alpha = 0;
    UChar selected = 0;     // how much of it belongs to selected objects
    Bool isMoving = false;  // it shows something that moves
  };

  void Update(BaseDraw& view);
  Pixel const* GetRow(Int32 y) const { return &mPixels[std::size_t(y) * mSetting.width]; }
  Float GetDepth(Int32 x, Int32 y) const;  // endless where nothing is
  Bool HasFloor() const { return std::ranges::any_of(mSurfaces, &ViewSurface::IsFloor); }
  std::vector<ViewWire> const& GetWires() const { return mFinder.GetWires(); }
  PixelArea GetSelected() const;  // nothing selected lies beside it

 private:
  struct Setting {
    BaseView::Projection view;
    Int32 width = 0, height = 0;
    Bool isCoarse = false;  // while the user looks around
    Bool operator==(Setting const& other) const;
  };
  PixelArea GetAll() const { return {0, 0, mSetting.width, mSetting.height}; }
  PixelArea GetArea(ViewSurface const& surface) const;
  ViewSamples const& GetSamples() const { return mHasMoving ? mAll : mStill; }
  void DrawAll(std::vector<UChar> moved);
  void DrawMoving(PixelArea const& area);
  // Everything, or only pixels with something that moves or moved.
  void Shade(PixelArea const& area, Bool isOnlyMoved, BaseDraw& view);
  void ShadeTransparent(PixelArea const& area, ProgramSurfaces& programs);
  void DrawOverPixels(ViewSurface const& surface, ProgramSurfaces& programs, PixelArea const& area);
  void DrawPrograms(PixelArea const& area, ProgramSurfaces& programs);
  ShadedPicture& GetPrograms();

  Setting mSetting;
  ViewLights mLights;
  ViewSurfaces mFinder;
  std::vector<ViewSurface> mSurfaces;
  std::vector<UChar> mMoves;  // of each surface: it has moved lately
  Bool mHasMoving = false;
  ViewSamples mStill, mAll;                  // without those that move; with them, if there are some
  ViewSamples mTransparent;                  // of one surface after the other
  std::unique_ptr<ShadedPicture> mPrograms;  // what materials with programs draw; null: nothing yet
  std::vector<Pixel> mPixels;
  std::vector<Float32> mNearness;
};
