#pragma once

#include "nubrixcore/VolumeGridMediumParams.h"
#include "nubrixcore/src/media/LoadedGrid.h"
#include "nubrixcore/src/media/Volumes.h"

namespace Kestal::Nubrix {

// What an artist makes of the values of a grid: how dense, how white or how bright its places are.
class GridMapping {
 public:
  using DataMapping = VolumeGridMediumParams::DataMapping;
  using Interpolation = OpenVdbFile::InterpolationType;

  // Loads the grid from each of the files; throws OpenVdbException. The temperature belongs to the value 1 where values
  // are heat.
  GridMapping(DataMapping const&, std::vector<Io::Path> const& files, Interpolation, float temperature = 0);

  bool isOn() const { return mIsOn; }              // false: is never asked
  bool isConstant() const { return mIsConstant; }  // the same everywhere
  bool usesMap() const { return mTexture.usesMap(); }
  // In the files' space. The moment is the number of a file, from 0; between two of them they blend, and each is read
  // at a place of its own. With a random number the values are right on average only.
  struct Place {
    float moment;
    Pos inFirst, inSecond;
  };
  Rgb evaluate(Place const&, Optional<uint32_t> chance = {}) const;
  Rgb getTexture(MaterialPoint const& point) const { return mTexture.getColor(point); }
  Rgb getConstant() const { return map(1); }
  float getLargest() const { return mapLargest(mLargestValue); }
  // Its largest value is what may come out there. When the values move they may come from anywhere in the box.
  LoadedGrid::Stretch getStretch(Pos const& origin, Dir const& direction, float from,
                                 Optional<BoundingBox<Pos>> const& moving) const;
  std::vector<SharedPtr<LoadedGrid const>> const& getGrids() const { return mGrids; }  // null: the file has none
  float getCellSize() const;  // of the finest grid; infinite without any

 private:
  enum Modes : int { Direct = 0, CurveAndGradient = 1, Heat = 2 };

  void listColors(DataMapping const&);
  Rgb getValue(LoadedGrid const*, Pos const&, Optional<uint32_t> chance) const;
  Rgb map(float value) const;
  float mapLargest(float value) const;

  std::vector<SharedPtr<LoadedGrid const>> mGrids;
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

// The one or two files of a moment.
std::vector<Io::Path> listFiles(SampleInterpolationWithPaths const&);

// Null when there is no file for this frame. Throws OpenVdbException.
AutoPtr<CompiledMedium> compileGridMedium(VolumeGridMediumParams::VolumeGridMediumParamsData const&);

}
