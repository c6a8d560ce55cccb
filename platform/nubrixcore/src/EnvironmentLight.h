#pragma once

#include <vector>

#include "nubrixcore/src/SceneStore.h"

namespace Kestal::Nubrix {

// One environment entry: a colour or a map around the scene, and a table that finds its bright places.
class EnvironmentLight {
 public:
  EnvironmentLight(FrozenScene const&, ColorOrMap const&);
  // A finished table is good for the same colour or map under the same camera: maps may look at it.
  bool shows(ColorOrMap const&) const;
  bool isBlack() const { return !mColor.map && mColor.constantColor.getRgb() == Rgb(); }

  // The table is filled row by row, on any thread that may evaluate maps, and then closed.
  int getRowCount() const { return mHeight; }
  void fillRow(int row);
  void finishTable();

  float getMeanRadiance() const { return mMean; }
  Rgb getRadiance(CameraSample const&, Ray const&, RayType, int depth, Sampler&) const;
  Dir sample(Vector2 const& random, float& density) const;  // per solid angle
  float getDensity(Dir const&) const;

 private:
  FrozenScene const& mScene;
  ColorOrMap mSource;
  CameraModel mCamera;
  ColorOrMap::Evaluator mColor;
  int mWidth = 0, mHeight = 0;                     // 0: even light, no table
  std::vector<float> mColumns, mRows;              // running sums, each row and the whole from 0 to 1
  std::vector<uint16_t> mColumnGuides, mRowGuide;  // where to begin the search in them
  std::vector<float> mRowSums;
  float mMean = 0;
};

}
