#include "nubrixcore/src/lights/SkyTable.h"

#include <algorithm>
#include <numeric>

#include "nubrixcore/src/basics/RunOnWorkers.h"
#include "nubrixcore/src/lights/SampleShares.h"
#include "nubrixcore/src/materials/Microfacet.h"

namespace Kestal::Nubrix {
namespace {

using Microfacet::PI;

Vector2 getPlace(Dir const& d) {
  float const u = std::atan2(d.z, d.x) / (2 * PI);
  return {u < 0 ? u + 1 : u, std::atan2(std::sqrt(d.x * d.x + d.z * d.z), d.y) / PI};
}
// Of a cell, beside one at the horizon: many narrow ones meet at the poles.
float getNarrowness(float v) { return std::max(std::sin(PI * v), 1e-6f); }
// Solid angle of the unit square around a place, relative to the square's size.
float getStretch(float v) { return 2 * PI * PI * getNarrowness(v); }

// Cells of a running sum that are looked at together, without a branch for each; a guide has one place for as many.
// Behind each sum there is room for as many again.
constexpr int GROUP = 4;

// Lets a running sum end at 1, and notes where the search begins for each part of the numbers. Cells without a share
// stay without one.
void closeSums(float* sums, int count, uint16_t* guide) {
  float const sum = sums[count - 1];
  for (int i = 0; i < count && sum > 0; ++i) sums[i] /= sum;
  std::fill_n(sums + count - 1, 1 + GROUP, 1.f);
  for (int i = 0, cell = 0; i < count; i += GROUP) {
    while (sums[cell] <= float(i) / float(count)) ++cell;
    guide[i / GROUP] = uint16_t(cell);
  }
}

// Where a number below 1 falls in a running sum; what is left of it places the sample inside the cell.
struct Cell {
  int index;
  float width, part;
};
Cell makeCell(float const* sums, int index, float number) {
  float const start = index ? sums[index - 1] : 0, width = sums[index] - start;
  return {index, width, std::clamp((number - start) / width, 0.f, 0.999999f)};
}
inline Cell findCell(float const* sums, int count, uint16_t const* guide, float number) {
  int cell = guide[int(number * float(count / GROUP))];
  for (int passed = GROUP; passed == GROUP; cell += passed) {
    passed = 0;
    for (int i = 0; i < GROUP; ++i) passed += sums[cell + i] <= number;
  }
  return makeCell(sums, cell, number);
}
template<int COUNT> Cell findCell(float const (&sums)[COUNT], float number) {
  int cell = 0;
  while (cell < COUNT - 1 && sums[cell] <= number) ++cell;
  return makeCell(sums, cell, number);
}

// The share of one cell.
float getShare(float const* sums, int index) { return sums[index] - (index ? sums[index - 1] : 0); }

}

Dir SkyTable::getDirection(float u, float v) {
  float const down = PI * v, across = std::sin(down), angle = 2 * PI * u;
  return {across * std::cos(angle), std::cos(down), across * std::sin(angle)};
}

float SkyTable::Corners::getMean(int column, int row) const {
  return (light[row][column] + light[row][column + 1] + light[row + 1][column] + light[row + 1][column + 1]) / 4;
}
std::array<float, 4> SkyTable::Corners::get(int column, int row) const {
  float const scale = 1 / getMean(column, row);
  return {light[row][column] * scale, light[row][column + 1] * scale, light[row + 1][column] * scale,
          light[row + 1][column + 1] * scale};
}

// ---- building ----

// Looks closer at a cell and at what is bright in it.
class SkyTable::Divider {
 public:
  // `least`: light that every direction keeps; `all` light there is.
  Divider(SkyTable const& table, Look const& look, float least = 0, float all = 0)
      : mTable(table), mLook(look), mLeast(least), mBright(all * BRIGHT), mMuch(all * MUCH) {}

  // What a cell at the horizon must hold to be worth it, and what one must hold to be a sun.
  static constexpr float BRIGHT = 3e-5f, MUCH = 0.003f;

  // Light x stretch, as look() answers, and gave for the cell; the cell's new grid, or -1 when it is even.
  float divide(float column, float row, float size, float seen, Parts& parts, int& made) const {
    constexpr int SIDE = Grid::SIDE;
    constexpr float EVEN = 1.1f;
    std::vector<Grid>& grids = parts.grids;
    // Fine cells are parts of a pixel, whose light changes evenly from corner to corner. Where a single pixel is the
    // sun, they are divided once more.
    float const finest = seen * size * size > mMuch ? FINE / SIDE : FINE;
    size /= SIDE;
    made = int(grids.size());
    grids.emplace_back();
    float least = INFINITY, most = 0, total = 0;
    Grid grid;
    bool const isFine = size <= FINE;
    // At the corners, too, since a pixel may reach into a cell by a corner of its own.
    Corners corners;
    for (int y = 0; y <= SIDE; ++y)
      for (int x = 0; x <= SIDE; ++x)
        corners.light[y][x] = lookAt(column + float(x) * size, row + float(y) * size, isFine ? 0 : size);
    if (isFine) {
      grid.corners = int(parts.corners.size());
      parts.corners.push_back(corners);
    }
    for (int y = 0; y < SIDE; ++y) {
      float sum = 0;
      for (int x = 0; x < SIDE; ++x) {
        float const left = column + float(x) * size, top = row + float(y) * size;
        float light = corners.getMean(x, y);
        least = std::min(least, light);
        most = std::max(most, light);
        grid.finer[y][x] = -1;
        if (size > finest && light * size * size > mBright * getNarrowness((top + size / 2) / float(mTable.mHeight)))
          light = divide(left, top, size, light, parts, grid.finer[y][x]);
        grid.columns[y][x] = sum += light;
      }
      for (float& part : grid.columns[y]) part /= sum;
      grid.rows[y] = total += sum;
    }
    for (float& part : grid.rows) part /= total;
    if (most <= least * EVEN && made == int(grids.size()) - 1) {
      grids.pop_back();
      if (isFine) parts.corners.pop_back();
      made = -1;
    } else {
      grids[made] = grid;
    }
    return total / (SIDE * SIDE);
  }

  // The light of a cell x the solid angle that it stands for. Sizes are in cells of the table. Wider than the cell:
  // nothing falls between two looks, nor does what shines in from a pixel beside it.
  float look(float column, float row, float size) const { return lookAt(column + size / 2, row + size / 2, 2 * size); }

 private:
  float lookAt(float x, float y, float width) const {
    constexpr float BESIDE_POLE = 1e-6f;  // the pole itself has no columns
    float const v = std::clamp(y / float(mTable.mHeight), BESIDE_POLE, 1 - BESIDE_POLE);
    return (mLook(getDirection(x / float(mTable.mWidth), v), width * PI / float(mTable.mHeight)) + mLeast) *
           getStretch(v);
  }

  static constexpr float FINE = 1.f / (Grid::SIDE * Grid::SIDE);
  SkyTable const& mTable;
  Look const& mLook;
  float mLeast, mBright, mMuch;
};

void SkyTable::Cells::clear(int newWidth, int newHeight) {
  width = newWidth;
  height = newHeight;
  columns.assign(size_t(width + GROUP) * height, 0);
  rows.assign(height + GROUP, 0);
  columnGuides.resize(size_t(width / GROUP) * height);
  rowGuide.resize(height / GROUP);
}
inline float const* SkyTable::Cells::getRow(int row) const { return &columns[size_t(row) * (width + GROUP)]; }
float& SkyTable::Cells::getLight(int row, int column) { return columns[size_t(row) * (width + GROUP) + column]; }
double SkyTable::Cells::getAllLight() const { return std::accumulate(columns.begin(), columns.end(), 0.0); }
void SkyTable::Cells::close() {
  double total = 0;
  for (int row = 0; row < height; ++row) {
    float* const line = &getLight(row, 0);
    std::partial_sum(line, line + width, line);
    total += line[width - 1];
    rows[row] = float(total);
    closeSums(line, width, &columnGuides[size_t(row) * (width / GROUP)]);
  }
  closeSums(rows.data(), height, rowGuide.data());
}

void SkyTable::build(int columns, Look const& look, Scheduler& scheduler, std::atomic<bool> const& cancelled) {
  mWidth = columns;
  mHeight = columns / 2;
  mSun.clear(mWidth, mHeight);
  mRest.clear(mWidth, mHeight);
  lookAround(look, scheduler, cancelled);
  if (cancelled) return;
  double const unit = double(mWidth) * mHeight * 4 * PI;
  mMean = float(mRest.getAllLight() / unit);
  if (!std::isfinite(mMean)) return;

  // A little of every direction stays possible, so that no light is ever missed.
  constexpr float LEAST = 0.02f;
  float const least = mMean > 0 ? mMean * LEAST : 1;
  for (int row = 0; row < mHeight; ++row)
    for (int column = 0; column < mWidth; ++column)
      mRest.getLight(row, column) += least * getStretch((float(row) + 0.5f) / float(mHeight));

  // In a black sky there is nothing to find. A single pixel at the poles seems far larger at first: what is worth a
  // closer look is known when it has been seen.
  if (mMean > 0) {
    double expected;
    do {
      expected = mRest.getAllLight();
      lookCloser(look, least, scheduler, cancelled);
      if (cancelled) return;
    } while (mRest.getAllLight() < expected / 2);
    mMean = float(mRest.getAllLight() / unit) - least;
    separateSun();
  }
  mSunMean = float(mSun.getAllLight() / unit);
  mUnevenness = float(getUnevenLight() / unit);
  mSun.close();
  mRest.close();
  divideSamples(false);
}

// A third of a degree apart, so that a sun is seen, whatever draws it.
void SkyTable::lookAround(Look const& look, Scheduler& scheduler, std::atomic<bool> const& cancelled) {
  constexpr int ALL_AROUND = 1024;
  int const side = std::max(ALL_AROUND / mWidth, 1);
  float const size = 1 / float(side);
  Divider const eye(*this, look);
  runOnWorkers(scheduler, mHeight, 1, [&](int row) {
    for (int column = 0; column < mWidth && !cancelled; ++column)
      for (int i = 0; i < side * side; ++i)
        mRest.getLight(row, column) +=
            eye.look(float(column) + size * float(i % side), float(row) + size * float(i / side), size) * size * size;
  });
}

// At the bright cells and around them, where an edge may have fallen between two looks.
void SkyTable::lookCloser(Look const& look, float least, Scheduler& scheduler, std::atomic<bool> const& cancelled) {
  constexpr float EVEN = 2.5f;  // times what a cell of an even sky has
  float const all = float(mRest.getAllLight());
  float const bright = all * std::max(Divider::BRIGHT, EVEN * PI / 2 / float(mWidth * mHeight));
  auto const isBright = [&](int row, int column) {
    for (int y = std::max(row - 1, 0); y <= std::min(row + 1, mHeight - 1); ++y)
      for (int x = column - 1; x <= column + 1; ++x)
        if (mRest.getLight(y, (x + mWidth) % mWidth) > bright * getNarrowness((float(y) + 0.5f) / float(mHeight)))
          return true;
    return false;
  };
  struct Divided {
    int row, column, grid = -1;
    Parts parts;
  };
  std::vector<Divided> divided;
  mFiner.assign(size_t(mWidth) * mHeight, -1);
  for (int row = 0; row < mHeight; ++row)
    for (int column = 0; column < mWidth; ++column)
      if (isBright(row, column)) divided.push_back({row, column});
  Divider const eye(*this, look, least, all);
  runOnWorkers(scheduler, int(divided.size()), 16, [&](int i) {
    if (cancelled) return;
    Divided& cell = divided[i];
    float& light = mRest.getLight(cell.row, cell.column);
    light = eye.divide(float(cell.column), float(cell.row), 1, light, cell.parts, cell.grid);
  });
  if (cancelled) return;

  // The parts of all cells in one place.
  mParts = {};
  for (Divided& cell : divided) {
    int const first = int(mParts.grids.size()), firstCorners = int(mParts.corners.size());
    mFiner[size_t(cell.row) * mWidth + cell.column] = cell.grid < 0 ? -1 : first + cell.grid;
    for (Grid& grid : cell.parts.grids) {
      for (auto& row : grid.finer)
        for (int& finer : row)
          if (finer >= 0) finer += first;
      if (grid.corners >= 0) grid.corners += firstCorners;
      mParts.grids.push_back(grid);
    }
    mParts.corners.insert(mParts.corners.end(), cell.parts.corners.begin(), cell.parts.corners.end());
  }
}

// How many times as bright as the whole cell its brightest part is.
float SkyTable::getPeak(int grid) const {
  if (grid < 0) return 1;
  constexpr int SIDE = Grid::SIDE;
  Grid const& parts = mParts.grids[grid];
  float peak = 0;
  for (int row = 0; row < SIDE; ++row)
    for (int column = 0; column < SIDE; ++column)
      peak = std::max(peak, getShare(parts.rows, row) * getShare(parts.columns[row], column) * (SIDE * SIDE) *
                                getPeak(parts.finer[row][column]));
  return peak;
}

// Takes a sun's cells out of the rest, when there is one. Drawn together with the sky, now more and now fewer samples
// would meet it: that is most of the noise where it shines. Lamps go with it, and cells that only their edges touch:
// no samples may be left for the rest, and what is bright there would sparkle.
void SkyTable::separateSun() {
  constexpr float EDGE = 30;       // times the sky's mean
  constexpr double LEAST = 0.005;  // of all light
  for (int row = 0; row < mHeight; ++row) {
    float const mean = mMean * getStretch((float(row) + 0.5f) / float(mHeight));
    for (int column = 0; column < mWidth; ++column) {
      float const light = mRest.getLight(row, column);
      if (light * getPeak(mFiner[size_t(row) * mWidth + column]) > EDGE * mean) mSun.getLight(row, column) = light;
    }
  }
  if (mSun.getAllLight() < LEAST * mRest.getAllLight()) return mSun.clear(mWidth, mHeight);
  for (size_t cell = 0; cell < mRest.columns.size(); ++cell)
    if (mSun.columns[cell] > 0) mRest.columns[cell] = 0;
}

// Rays of a matt surface rarely meet what samples would meet more often than they do: where that is much of the rest,
// its light comes and goes.
double SkyTable::getUnevenLight() {
  constexpr double RAYS = 0.3;  // their density
  double const total = mRest.getAllLight();
  double excess = 0;
  for (int row = 0; row < mHeight; ++row) {
    double const scale = double(mWidth) * mHeight / (total * getStretch((float(row) + 0.5f) / float(mHeight)));
    for (int column = 0; column < mWidth; ++column) {
      double const light = mRest.getLight(row, column);
      excess += light * std::max(light * scale / RAYS - 1, 0.0);
    }
  }
  return std::sqrt(total * excess);
}

void SkyTable::divideSamples(bool areRaysGood) {
  // By what a surface gets that faces them: of the sun all, of a sky around it a quarter.
  float const sun = 4 * mSunMean, rest = mMean - mSunMean;
  mSunShare = sun > 0 ? getSunShare(sun, rest, areRaysGood ? mUnevenness : INFINITY) : 0;
}

// ---- drawing ----

inline float SkyTable::Cells::getShare(int row, int column) const {
  return Nubrix::getShare(getRow(row), column) * Nubrix::getShare(rows.data(), row);
}

Dir SkyTable::sample(Pos const& numbers, float& density) const {
  bool const isSun = numbers.z < mSunShare;
  Cells const& cells = isSun ? mSun : mRest;
  Cell row = findCell(cells.rows.data(), mHeight, cells.rowGuide.data(), numbers.y);
  Cell column =
      findCell(cells.getRow(row.index), mWidth, &cells.columnGuides[size_t(row.index) * (mWidth / GROUP)], numbers.x);
  density = (isSun ? mSunShare : 1 - mSunShare) * column.width * row.width;
  density *= float(mWidth) * float(mHeight);

  float u = float(column.index), v = float(row.index), size = 1;
  for (int finer = mFiner[size_t(row.index) * mWidth + column.index]; finer >= 0;) {
    Grid const& grid = mParts.grids[finer];
    row = findCell(grid.rows, row.part);
    column = findCell(grid.columns[row.index], column.part);
    size /= Grid::SIDE;
    u += float(column.index) * size;
    v += float(row.index) * size;
    density *= column.width * row.width * (Grid::SIDE * Grid::SIDE);
    finer = grid.finer[row.index][column.index];
    if (finer < 0 && grid.corners >= 0) {
      Vector2 part{column.part, row.part};
      density *= drawBetween(mParts.corners[grid.corners].get(column.index, row.index), part);
      column.part = part.x;
      row.part = part.y;
    }
  }
  u = (u + column.part * size) / float(mWidth);
  v = (v + row.part * size) / float(mHeight);
  density /= getStretch(v);
  return getDirection(u, v);
}

float SkyTable::getDensity(Dir const& direction) const {
  Vector2 const place = getPlace(direction);
  float x = place.x * float(mWidth), y = place.y * float(mHeight);
  int column = std::min(int(x), mWidth - 1), row = std::min(int(y), mHeight - 1);
  float density = (1 - mSunShare) * mRest.getShare(row, column) + mSunShare * mSun.getShare(row, column);
  if (density == 0) return 0;
  density *= float(mWidth) * float(mHeight);
  for (int finer = mFiner[size_t(row) * mWidth + column]; finer >= 0;) {
    Grid const& grid = mParts.grids[finer];
    constexpr int SIDE = Grid::SIDE;
    x = (x - float(column)) * SIDE;
    y = (y - float(row)) * SIDE;
    column = std::clamp(int(x), 0, SIDE - 1);
    row = std::clamp(int(y), 0, SIDE - 1);
    density *= getShare(grid.columns[row], column) * getShare(grid.rows, row) * (SIDE * SIDE);
    finer = grid.finer[row][column];
    if (finer < 0 && grid.corners >= 0) {
      auto const corners = mParts.corners[grid.corners].get(column, row);
      density *= std::lerp(std::lerp(corners[0], corners[1], x - float(column)),
                           std::lerp(corners[2], corners[3], x - float(column)), y - float(row));
    }
  }
  return density / getStretch(place.y);
}

}
