#pragma once

#include <atomic>
#include <vector>

#include "foundation/Function.h"
#include "kestal/Scheduler.h"
#include "tintora/ShadingTypes.h"

namespace Kestal::Nubrix {

// Where the light of an environment comes from, in cells of longitude and latitude, to draw directions by. Cells with
// much of the light are divided until they are even: a sun of one pixel is found as surely as a lamp of its size.
class SkyTable {
 public:
  // The light from a direction, averaged over so many radians. Asked on the scheduler's workers.
  using Look = Function<float(Dir const&, float width)>;
  void build(int columns, Look const&, Scheduler&, std::atomic<bool> const& cancelled);  // unusable when cancelled
  int getColumnCount() const { return mWidth; }
  float getMean() const { return mMean; }

  Dir sample(Vector2 const& random, float& density) const;  // per solid angle
  float getDensity(Dir const&) const;

  static Dir getDirection(float u, float v);

 private:
  // The parts of a divided cell: their shares as running sums, in each row and of the rows.
  struct Grid {
    static constexpr int SIDE = 8;
    float rows[SIDE], columns[SIDE][SIDE];
    int finer[SIDE][SIDE];  // the grid of a part that is divided itself, or -1
  };
  class Divider;

  int mWidth = 0, mHeight = 0;
  std::vector<float> mColumns, mRows;              // running sums, each row and the whole from 0 to 1
  std::vector<uint16_t> mColumnGuides, mRowGuide;  // where to begin the search in them
  std::vector<int> mFiner;                         // by cell: its grid, or -1
  std::vector<Grid> mGrids;
  float mMean = 0;
};

}
