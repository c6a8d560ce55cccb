/*
 * Follows smoke back along its velocities. The constructor joins the boxes of all grids, lays
 * coarse cells over them, then lets measure() average the voxels into the cells and spread() fill
 * the rest from their neighbours; that order matters, as spread() starts from what measure()
 * found. getOrigin() asks getVelocity(), which prefers the fine grid and falls back on a blend of
 * the cells. Without velocities no cells are built, and the public methods test the pointer first.
 */
#include "nubrixcore/src/media/SmokeMotion.h"

namespace Kestal::Nubrix {

using Interpolation = OpenVdbFile::InterpolationType;

static void extend(BoundingBox<Pos>& box, BoundingBox<Pos> const& other) {
  if (!other.isFinite()) return;
  box.extend(other.min);
  box.extend(other.max);
}

SmokeMotion::SmokeMotion(SharedPtr<LoadedGrid const> velocities, Grids smoke)
    : mVelocities(std::move(velocities)), mSmoke(std::move(smoke)) {
  for (auto const& grid : mSmoke) extend(mBox, grid->getBox());
  if (!mVelocities) return;
  // A copy, because mBox must stay that of the smoke alone for getReach().
  BoundingBox<Pos> all = mBox;
  extend(all, mVelocities->getBox());
  mCells = Cells(all, mVelocities->getCellSize());
  measure();
  spread();
}

SmokeMotion::Cells::Cells(BoundingBox<Pos> const& box, Dir const& voxel) {
  constexpr float ACROSS = 64, LEAST_VOXELS = 2;  // no cell between two voxels
  if (!box.isFinite()) return;
  Pos const sides = box.max - box.min;
  float const longest = std::max({sides.x, sides.y, sides.z});
  start = box.min;
  if (!(longest > 0)) return;
  // Sides of 128, 64 and 10 with voxels of 1 give cells of 2 and counts of 64, 32 and 5.
  size = std::max({longest / ACROSS, voxel.x * LEAST_VOXELS, voxel.y * LEAST_VOXELS, voxel.z * LEAST_VOXELS});
  for (int i = 0; i < 3; ++i) count[i] = std::max(int(std::ceil((&sides.x)[i] / size)), 1);
}

Pos SmokeMotion::Cells::getCentre(int place) const {
  // Undoes getPlace(): with counts 4, 3, 5 the place 38 is x 2, y 1, z 3.
  int const z = place % count[2], y = place / count[2] % count[1], x = place / count[2] / count[1];
  return start + Pos(float(x) + 0.5f, float(y) + 0.5f, float(z) + 0.5f) * size;
}

template<class Visitor> void SmokeMotion::Cells::visitNeighbours(int place, Visitor const& visit) const {
  int const steps[] = {count[1] * count[2], count[2], 1};
  for (int i = 0; i < 3; ++i) {
    int const at = place / steps[i] % count[i];
    if (at > 0) visit(place - steps[i]);
    if (at < count[i] - 1) visit(place + steps[i]);
  }
}

void SmokeMotion::measure() {
  mMeans.resize(size_t(mCells.count[0]) * size_t(mCells.count[1]) * size_t(mCells.count[2]));
  mCounts.resize(mMeans.size());
  auto const getCell = [&](float place, int axis) {
    float const cell = (place - (&mCells.start.x)[axis]) / mCells.size;
    // Limited before the conversion, so that a far place cannot overflow the int; NaN fails the
    // test and gives 0.
    return cell > 0 ? int(std::min(cell, float(mCells.count[axis] - 1))) : 0;
  };
  mVelocities->visit([&](BoundingBox<Pos> const& box, Dir const& velocity) {
    // One such value would stay in the running mean and spread to other cells.
    if (!std::isfinite(velocity.x + velocity.y + velocity.z)) return;
    for (int x = getCell(box.min.x, 0); x <= getCell(box.max.x, 0); ++x)
      for (int y = getCell(box.min.y, 1); y <= getCell(box.max.y, 1); ++y)
        for (int z = getCell(box.min.z, 2); z <= getCell(box.max.z, 2); ++z) {
          size_t const place = size_t(mCells.getPlace(x, y, z));
          // Running mean: 2, 4 and 9 give 2, then 3, then 5.
          mMeans[place] = mMeans[place] + (velocity - mMeans[place]) * (1 / float(++mCounts[place]));
        }
  });

  // Smoke without a velocity rests, whatever moves beside it.
  for (size_t i = 0; i < mCounts.size(); ++i) {
    auto const isSmoke = [&](auto const& grid) {
      return grid->getValue(mCells.getCentre(int(i)), Interpolation::Nearest) > 0;
    };
    if (mCounts[i] == 0 && std::ranges::any_of(mSmoke, isSmoke)) mCounts[i] = 1;
  }
}

// Cell by cell outwards, until all have a velocity.
void SmokeMotion::spread() {
  std::vector<int> edge, next;
  for (int i = 0; i < int(mCounts.size()); ++i)
    if (mCounts[size_t(i)] > 0) edge.push_back(i);
  while (!edge.empty()) {
    next.clear();
    for (int const place : edge)
      mCells.visitNeighbours(place, [&](int neighbour) {
        if (mCounts[size_t(neighbour)] != 0) return;
        // Queues a cell once, and keeps its unfinished mean out of the sums below, so the order
        // within a ring does not matter.
        mCounts[size_t(neighbour)] = -1;  // its turn has come
        next.push_back(neighbour);
      });
    for (int const place : next) {
      Dir sum;
      int count = 0;
      mCells.visitNeighbours(place, [&](int neighbour) {
        if (mCounts[size_t(neighbour)] <= 0) return;
        sum = sum + mMeans[size_t(neighbour)];
        ++count;
      });
      // The count is at least 1: a known neighbour brought the cell here.
      mMeans[size_t(place)] = sum * (1 / float(count));
    }
    for (int const place : next) mCounts[size_t(place)] = 1;
    edge.swap(next);
  }
}

Pos SmokeMotion::getOrigin(Pos const& at, float time) const {
  return mVelocities ? at - vectorCast<Pos>(getVelocity(at)) * time : at;
}

BoundingBox<Pos> SmokeMotion::getReach(float earliest, float latest) const {
  return mVelocities ? mVelocities->getReach(mBox, earliest, latest) : mBox;
}

Dir SmokeMotion::getVelocity(Pos const& at) const {
  Dir const known = mVelocities->getVectorOfFilled(at);
  if (!(known == Dir())) return known;

  int first[3], last[3];
  float share[3];
  for (int i = 0; i < 3; ++i) {
    // Means belong to cell centres, hence the half: 3.2 cells from the start lies between cells 2
    // and 3, with a share of 0.7 for the latter. Outside, the border cell holds.
    float const place = ((&at.x)[i] - (&mCells.start.x)[i]) / mCells.size - 0.5f, end = float(mCells.count[i] - 1);
    float const inside = place > 0 ? std::min(place, end) : 0;  // NaN gives 0
    first[i] = int(inside);
    last[i] = std::min(first[i] + 1, mCells.count[i] - 1);
    share[i] = inside - float(first[i]);
  }
  Dir sum;
  for (int i = 0; i < 8; ++i) {
    bool const isLast[] = {(i & 4) != 0, (i & 2) != 0, (i & 1) != 0};
    int cell[3];
    float weight = 1;
    for (int axis = 0; axis < 3; ++axis) {
      cell[axis] = isLast[axis] ? last[axis] : first[axis];
      weight *= isLast[axis] ? share[axis] : 1 - share[axis];
    }
    sum = sum + mMeans[size_t(mCells.getPlace(cell[0], cell[1], cell[2]))] * weight;
  }
  return sum;
}

}
