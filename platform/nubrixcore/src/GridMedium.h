#pragma once

#include "nubrixcore/VolumeGridMediumParams.h"
#include "nubrixcore/src/LoadedGrid.h"
#include "nubrixcore/src/Volumes.h"

namespace Kestal::Nubrix {

// What an artist makes of the values of a grid: how dense, how white or how bright its places are.
class GridMapping {
 public:
  using DataMapping = VolumeGridMediumParams::DataMapping;
  using Interpolation = OpenVdbFile::InterpolationType;

  // Loads the grid from the file, or from the two that blend; throws OpenVdbException. The temperature belongs to the
  // value 1 where values are heat.
  GridMapping(DataMapping const&, SampleInterpolationWithPaths const&, Interpolation, float temperature = 0);

  bool isOn() const { return mIsOn; }              // false: is never asked
  bool isConstant() const { return mIsConstant; }  // the same everywhere
  bool usesMap() const { return mTexture.usesMap(); }
  // At a place in the file's space; the amount is the second file's share. With a random number the values are right
  // on average only.
  Rgb evaluate(Pos const&, float amount, Optional<uint32_t> chance = {}) const;
  Rgb getTexture(MaterialPoint const& point) const { return mTexture.getColor(point); }
  Rgb getConstant() const { return map(1); }
  float getLargest() const { return mapLargest(mLargestValue); }
  // Its largest value is what may come out there. When the values move they may come from anywhere in the box.
  LoadedGrid::Stretch getStretch(Pos const& origin, Dir const& direction, float from,
                                 Optional<BoundingBox<Pos>> const& moving) const;
  ArrayView<SharedPtr<LoadedGrid const> const> getGrids() const { return mGrids; }
  float getCellSize() const;  // of the finest grid; infinite without any

 private:
  enum Modes : int { Direct = 0, CurveAndGradient = 1, Heat = 2 };

  void listColors(DataMapping const&);
  Rgb getValue(LoadedGrid const*, Pos const&, Optional<uint32_t> chance) const;
  Rgb map(float value) const;
  float mapLargest(float value) const;

  SharedPtr<LoadedGrid const> mGrids[2];  // empty: the file has none
  bool mIsOn, mIsConstant, mIsColored = false;
  Interpolation mInterpolation;
  int mMode;
  float mScale, mTemperature, mLargestValue = 1;
  Rgb mFactor;
  CompiledSlot mTexture;
  // For scaled values from 0 to 1
  std::vector<Rgb> mColors;
  std::vector<float> mLargestColors;  // up to each of them
  bool mIsEndHeld = true;             // greater values count as 1
  std::vector<Rgb> mHeatColors;       // of glowing bodies
};

// Null when there is no file for this frame. Throws OpenVdbException.
AutoPtr<CompiledMedium> compileGridMedium(VolumeGridMediumParams::VolumeGridMediumParamsData const&);

}
