#include "nubrixcore/src/SkyTable.h"

#include "nubrixcore/src/Microfacet.h"
#include "nubrixcore/src/RunOnWorkers.h"

namespace Kestal::Nubrix {
namespace {

using Microfacet::PI;

Vector2 getPlace(Dir const& d) {
  float const u = std::atan2(d.z, d.x) / (2 * PI);
  return {u < 0 ? u + 1 : u, std::atan2(std::sqrt(d.x * d.x + d.z * d.z), d.y) / PI};
}
// Solid angle of the unit square around a place, relative to the square's size.
float getStretch(float v) { return 2 * PI * PI * std::max(std::sin(PI * v), 1e-4f); }

// Cells of a running sum that are looked at together, without a branch for each; a guide has one place for as many.
// Behind each sum there is room for as many again.
constexpr int GROUP = 4;

// Lets a running sum end at 1, and notes where the search begins for each part of the numbers.
void closeSums(float* sums, int count, uint16_t* guide) {
  float const scale = 1 / sums[count - 1];
  for (int i = 0; i < count; ++i) sums[i] *= scale;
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

// ---- building ----

// Looks closer at a cell and at what is bright in it.
class SkyTable::Divider {
 public:
  // `least`: light that every direction keeps; `bright`: what a cell must hold to be worth it.
  Divider(SkyTable const& table, Look const& look, float least, float bright)
      : mTable(table), mLook(look), mLeast(least), mBright(bright) {}

  // Light x stretch, as look() answers; the cell's new grid, or -1 when it is even.
  float divide(float column, float row, float size, std::vector<Grid>& grids, int& made) const {
    constexpr int SIDE = Grid::SIDE;
    constexpr float EVEN = 1.1f;
    size /= SIDE;
    made = int(grids.size());
    grids.emplace_back();
    float least = INFINITY, most = 0, total = 0;
    Grid grid;
    for (int y = 0; y < SIDE; ++y) {
      float sum = 0;
      for (int x = 0; x < SIDE; ++x) {
        float const left = column + float(x) * size, top = row + float(y) * size;
        float light = look(left, top, size);
        least = std::min(least, light);
        most = std::max(most, light);
        grid.finer[y][x] = -1;
        if (size > FINEST && light * size * size > mBright) light = divide(left, top, size, grids, grid.finer[y][x]);
        grid.columns[y][x] = sum += light;
      }
      for (float& part : grid.columns[y]) part /= sum;
      grid.rows[y] = total += sum;
    }
    for (float& part : grid.rows) part /= total;
    if (most <= least * EVEN && made == int(grids.size()) - 1) {
      grids.pop_back();
      made = -1;
    } else {
      grids[made] = grid;
    }
    return total / (SIDE * SIDE);
  }

  // The light of a cell x the solid angle that it stands for. Sizes are in cells of the table.
  float look(float column, float row, float size) const {
    auto const ask = [&](float x, float y, float width) {
      return mLook(getDirection(x / float(mTable.mWidth), y / float(mTable.mHeight)),
                   width * PI / float(mTable.mHeight));
    };
    // Wider than the cell: nothing falls between two looks, nor does what shines in from a pixel beside it. The finest
    // cells are parts of a pixel, whose light changes evenly from corner to corner.
    float const light = size > FINEST ? ask(column + size / 2, row + size / 2, 2 * size)
                                      : (ask(column, row, 0) + ask(column + size, row, 0) + ask(column, row + size, 0) +
                                         ask(column + size, row + size, 0)) /
                                            4;
    return (light + mLeast) * getStretch((row + size / 2) / float(mTable.mHeight));
  }

 private:
  static constexpr float FINEST = 1.f / (Grid::SIDE * Grid::SIDE);
  SkyTable const& mTable;
  Look const& mLook;
  float mLeast, mBright;
};

void SkyTable::build(int columns, Look const& look, Scheduler& scheduler, std::atomic<bool> const& cancelled) {
  mWidth = columns;
  mHeight = columns / 2;
  mColumns.assign(size_t(mWidth + GROUP) * mHeight, 0);
  mRows.assign(mHeight + GROUP, 0);
  mColumnGuides.resize(size_t(mWidth / GROUP) * mHeight);
  mRowGuide.resize(mHeight / GROUP);
  mFiner.assign(size_t(mWidth) * mHeight, -1);
  mGrids.clear();
  auto const getCell = [this](int row, int column) -> float& {
    return mColumns[size_t(row) * (mWidth + GROUP) + column];
  };

  // Four looks for each cell.
  runOnWorkers(scheduler, mHeight, 1, [&](int row) {
    Divider const eye(*this, look, 0, 0);
    for (int column = 0; column < mWidth && !cancelled; ++column)
      for (int i = 0; i < 4; ++i)
        getCell(row, column) +=
            eye.look(float(column) + 0.5f * float(i & 1), float(row) + 0.5f * float(i >> 1), 0.5f) / 4;
  });
  if (cancelled) return;

  // A little of every direction stays possible, so that no light is ever missed.
  constexpr float LEAST = 0.02f;
  double total = 0;
  for (float const cell : mColumns) total += cell;
  double const cellCount = double(mWidth) * mHeight;
  mMean = float(total / (cellCount * 4 * PI));
  if (!std::isfinite(mMean)) return;
  float const least = mMean > 0 ? mMean * LEAST : 1;
  for (int row = 0; row < mHeight; ++row)
    for (int column = 0; column < mWidth; ++column)
      getCell(row, column) += least * getStretch((float(row) + 0.5f) / float(mHeight));

  // Look closer at the bright ones.
  constexpr float BRIGHT = 3e-5f;                                     // of all light
  float const bright = mMean > 0 ? float(total * BRIGHT) : INFINITY;  // in a black sky there is nothing to find
  struct Divided {
    int row, column, grid = -1;
    std::vector<Grid> grids;
  };
  std::vector<Divided> divided;
  for (int row = 0; row < mHeight; ++row)
    for (int column = 0; column < mWidth; ++column)
      if (getCell(row, column) > bright) divided.push_back({row, column});
  Divider const eye(*this, look, least, bright);
  runOnWorkers(scheduler, int(divided.size()), 16, [&](int i) {
    if (cancelled) return;
    Divided& cell = divided[i];
    getCell(cell.row, cell.column) = eye.divide(float(cell.column), float(cell.row), 1, cell.grids, cell.grid);
  });
  if (cancelled) return;
  for (Divided& cell : divided) {
    if (cell.grid < 0) continue;
    int const first = int(mGrids.size());
    mFiner[size_t(cell.row) * mWidth + cell.column] = first + cell.grid;
    for (Grid& grid : cell.grids) {
      for (auto& row : grid.finer)
        for (int& finer : row)
          if (finer >= 0) finer += first;
      mGrids.push_back(grid);
    }
  }

  // The sums that samples are drawn by.
  total = 0;
  for (int row = 0; row < mHeight; ++row) {
    float* const columns = &getCell(row, 0);
    for (int column = 1; column < mWidth; ++column) columns[column] += columns[column - 1];
    total += columns[mWidth - 1];
    mRows[row] = float(total);
    closeSums(columns, mWidth, &mColumnGuides[size_t(row) * (mWidth / GROUP)]);
  }
  closeSums(mRows.data(), mHeight, mRowGuide.data());
  if (mMean > 0) mMean = float(total / (cellCount * 4 * PI)) - least;
}

// ---- drawing ----

Dir SkyTable::sample(Vector2 const& random, float& density) const {
  Cell row = findCell(mRows.data(), mHeight, mRowGuide.data(), random.y);
  Cell column = findCell(&mColumns[size_t(row.index) * (mWidth + GROUP)], mWidth,
                         &mColumnGuides[size_t(row.index) * (mWidth / GROUP)], random.x);
  float u = float(column.index), v = float(row.index), size = 1;
  density = column.width * row.width * float(mWidth) * float(mHeight);
  for (int finer = mFiner[size_t(row.index) * mWidth + column.index]; finer >= 0;) {
    Grid const& grid = mGrids[finer];
    row = findCell(grid.rows, row.part);
    column = findCell(grid.columns[row.index], column.part);
    size /= Grid::SIDE;
    u += float(column.index) * size;
    v += float(row.index) * size;
    density *= column.width * row.width * (Grid::SIDE * Grid::SIDE);
    finer = grid.finer[row.index][column.index];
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
  float density = getShare(&mColumns[size_t(row) * (mWidth + GROUP)], column) * getShare(mRows.data(), row) *
                  float(mWidth) * float(mHeight);
  for (int finer = mFiner[size_t(row) * mWidth + column]; finer >= 0;) {
    Grid const& grid = mGrids[finer];
    constexpr int SIDE = Grid::SIDE;
    x = (x - float(column)) * SIDE;
    y = (y - float(row)) * SIDE;
    column = std::clamp(int(x), 0, SIDE - 1);
    row = std::clamp(int(y), 0, SIDE - 1);
    density *= getShare(grid.columns[row], column) * getShare(grid.rows, row) * (SIDE * SIDE);
    finer = grid.finer[row][column];
  }
  return density / getStretch(place.y);
}

}
