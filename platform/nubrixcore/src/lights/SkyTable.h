#pragma once

#include <array>
#include <atomic>
#include <vector>

#include "foundation/Function.h"
#include "kestal/Scheduler.h"
#include "tintora/ShadingTypes.h"

namespace Kestal::Nubrix {

// Where the light of an environment comes from, in cells of longitude and latitude, to draw directions by. Cells with
// much of the light are divided until they are even, and a sun in it has samples of its own: one of a single pixel is
// found as surely as a lamp of its size.
class SkyTable {
 public:
  // The light from a direction, averaged over so many radians. Asked on the scheduler's workers.
  using Look = Function<float(Dir const&, float width)>;
  void build(int columns, Look const&, Scheduler&, std::atomic<bool> const& cancelled);  // unusable when cancelled
  int getColumnCount() const { return mWidth; }
  float getMean() const { return mMean; }
  // How uneven the sky is to rays, as light that now comes and now does not: 0 for one that changes softly.
  float getUnevenness() const { return mSunMean + mUnevenness; }
  // Whether rays that go on from surfaces find the sky, too.
  void divideSamples(bool areRaysGood);

  // By a place and a choice between the sun and the rest. The density is per solid angle.
  Dir sample(Pos const& numbers, float& density) const;
  float getDensity(Dir const&) const;

  static Dir getDirection(float u, float v);

 private:
  // The parts of a divided cell: their shares as running sums, in each row and of the rows.
  struct Grid {
    static constexpr int SIDE = 8;
    float rows[SIDE], columns[SIDE][SIDE];
    int finer[SIDE][SIDE];  // the grid of a part that is divided itself, or -1
    int corners = -1;       // of fine parts, between which the light changes evenly
  };
  struct Corners {
    float light[Grid::SIDE + 1][Grid::SIDE + 1];
    std::array<float, 4> get(int column, int row) const;  // of a part, 1 on average
    float getMean(int column, int row) const;
  };
  struct Parts {
    std::vector<Grid> grids;
    std::vector<Corners> corners;
  };
  class Divider;
  // The light of each cell, and when that is complete, which cells to draw.
  struct Cells {
    int width = 0, height = 0;
    std::vector<float> columns, rows;              // running sums, each row and the whole from 0 to 1
    std::vector<uint16_t> columnGuides, rowGuide;  // where to begin the search in them

    void clear(int newWidth, int newHeight);
    float& getLight(int row, int column);
    double getAllLight() const;
    void close();
    float const* getRow(int row) const;
    float getShare(int row, int column) const;
  };

  void lookAround(Look const&, Scheduler&, std::atomic<bool> const& cancelled);
  void lookCloser(Look const&, float least, Scheduler&, std::atomic<bool> const& cancelled);
  void separateSun();
  float getPeak(int grid) const;
  double getUnevenLight();

  int mWidth = 0, mHeight = 0;
  Cells mSun, mRest;        // no cell has a share in both
  std::vector<int> mFiner;  // by cell: its grid, or -1
  Parts mParts;
  float mSunShare = 0;                             // of all samples
  float mMean = 0, mSunMean = 0, mUnevenness = 0;  // of the sky, of its sun, and of the rest
};

}
