// Grids of volume files, laid out for rays. With VdbFile all that knows the library of these files.
#include <optional>

#include "nubrixcore/src/media/VolumeLibrary.h"
#include "nubrixcore/volumes/VdbFile.h"
#include "nubrixcore/volumes/VdbLeaves.h"

namespace Kestal::Nubrix {
namespace {

using Interpolation = OpenVdbFile::InterpolationType;
using openvdb::Coord, openvdb::CoordBBox, openvdb::Vec3d, openvdb::Vec3s;

// The library's own exceptions end here.
template<class Work> auto readSafely(Io::Path const& path, Work const& work) {
  // Puts the file's name before the reason, as what VdbFile throws, such as "it is damaged", does
  // not say which file it means.
  auto const fail = [&](char const* reason) {
    throw OpenVdbException(path.getFileName() + L": " + String::fromUtf8(reason));
  };
  try {
    openvdb::initialize();
    VdbFile file(path.nativeStr().toUtf8());
    return work(file);
  } catch (std::bad_alloc const&) { fail("there is not enough memory for it"); } catch (std::exception const& error) {
    fail(error.what());
  } catch (...) { fail("it cannot be read"); }
  // Not reached, since fail always throws. The compiler cannot see that from the lambda and would
  // miss a return value here.
  std::abort();
}

// Values stand in the middle of their voxels, so the box is half a voxel wider than their places.
BoundingBox<Pos> getBox(openvdb::math::Transform const& transform, CoordBBox const& cells) {
  BoundingBox<Pos> box;
  if (cells.empty()) return box;
  openvdb::BBoxd const around(cells.min().asVec3d() - Vec3d(0.5), cells.max().asVec3d() + Vec3d(0.5));
  // The library returns the upright box around the transformed one, so a rotated grid gets a box
  // larger than itself.
  openvdb::BBoxd const inSpace = transform.indexToWorld(around);
  box.min = vectorCast<Pos>(Dir(float(inSpace.min().x()), float(inSpace.min().y()), float(inSpace.min().z())));
  box.max = vectorCast<Pos>(Dir(float(inSpace.max().x()), float(inSpace.max().y()), float(inSpace.max().z())));
  return box;
}

// 0 for single numbers, 1 for vectors, 2 for all else. Kinds 0 and 1 must be the ones that
// readGrid can load.
int getKind(openvdb::GridBase const& grid) {
  if (grid.isType<openvdb::FloatGrid>() || grid.isType<openvdb::DoubleGrid>()) return 0;
  return grid.isType<openvdb::Vec3SGrid>() || grid.isType<openvdb::Vec3DGrid>() ? 1 : 2;
}

// A single number fills all three parts, so that getVector and visit compile for both kinds of
// grids.
Dir toDir(float value) { return {value, value, value}; }
Dir toDir(Vec3s const& value) { return {value.x(), value.y(), value.z()}; }

// One axis' part of a random number, from 0 to 1.
float getPart(uint32_t chance, int axis) { return float(chance >> 10 * axis & 1023) / 1024; }

// What the four voxels around a place count: a cubic spline, which never leaves the range of the values.
struct SplineWeights {
  // The lowest of the four voxels. Place 2.25 gives 1, so voxels 1 to 4 count, with weights of
  // about 0.070, 0.612, 0.315 and 0.003.
  int first;
  float weight[4];
  explicit SplineWeights(float place) : first(int(std::floor(place)) - 1) {
    float const t = place - std::floor(place), s = 1 - t;
    weight[0] = s * s * s / 6;
    weight[1] = (4 - 6 * t * t + 3 * t * t * t) / 6;
    weight[2] = (4 - 6 * s * s + 3 * s * s * s) / 6;
    weight[3] = t * t * t / 6;
  }
  // Takes each voxel as often as its weight says. At place 2.25 a chance of 0.5 loses 0.070 to the
  // first voxel, and the remaining 0.43 is below 0.612, so voxel 2 is taken. The fourth weight is
  // not compared: what rounding leaves over ends there.
  int pick(float chance) const {
    int i = 0;
    while (i < 3 && chance >= weight[i]) chance -= weight[i++];
    return first + i;
  }
};

// A loaded grid of floats or float vectors. Places are turned into cells, where whole numbers are
// the middles of voxels, and then looked up in mLeaves. For rays the cells are also grouped into
// blocks, each with an upper bound of its values. All of this is set in the constructor, and the
// methods after it only read.
template<class Grid> class VdbGrid final : public LoadedGrid {
 public:
  using Value = typename Grid::ValueType;

  explicit VdbGrid(typename Grid::Ptr grid) : mGrid(std::move(grid)) {
    CoordBBox cells;
    if (!mGrid->tree().evalActiveVoxelBoundingBox(cells)) return;  // no values, no box
    constexpr int FARTHEST = 1 << 30;
    // True as soon as one axis is beyond the limit. It leaves room in an int for the few cells
    // that are added around the box later.
    if (Coord::lessThan(cells.min(), Coord(-FARTHEST)) || Coord::lessThan(Coord(FARTHEST), cells.max()))
      throw std::runtime_error("the cells of a grid lie too far away");
    openvdb::math::Transform const& transform = mGrid->transform();
    mBox = Nubrix::getBox(transform, cells);
    Vec3d const cellSize = transform.voxelSize();
    mCellSize = {float(cellSize.x()), float(cellSize.y()), float(cellSize.z())};
    mLow = {float(cells.min().x()) - 0.5f, float(cells.min().y()) - 0.5f, float(cells.min().z()) - 0.5f};
    mHigh = {float(cells.max().x()) + 0.5f, float(cells.max().y()) + 0.5f, float(cells.max().z()) + 0.5f};
    mIsStraight = transform.isLinear();
    if (mIsStraight) setFrame(transform);
    // Must come before the blocks are listed: the choice between the two ways and listBlocks
    // itself ask the leaves.
    mLeaves.emplace(mGrid->tree(), cells);
    if (mLeaves->areListed())
      listBlocks(cells);
    else
      listFarBlocks(cells);
    // Either way makes at least one block, so there is an element to point to.
    mLargest = *std::ranges::max_element(mBlocks);
  }

  // Blends first and reduces the result to one number afterwards, so vectors are mixed part by
  // part.
  float getValue(Pos const& at, Interpolation interpolation) const override {
    return getLargest(interpolate(at, interpolation));
  }
  float pickValue(Pos const& at, Interpolation interpolation, uint32_t chance) const override {
    return getLargest(pick(at, interpolation, chance));
  }
  Dir getVector(Pos const& at, Interpolation interpolation) const override {
    return toDir(interpolate(at, interpolation));
  }
  Dir getVectorOfFilled(Pos const&) const override;
  void visit(std::function<void(BoundingBox<Pos> const&, Dir const&)> const&) const override;
  Stretch getStretch(Pos const& origin, Dir const& direction, float from) const override;
  // Grids of doubles are converted before they get here, so there is no other vector type to ask
  // for.
  bool hasVectors() const override { return std::same_as<Value, Vec3s>; }
  float getLargestValue() const override { return mLargest; }
  BoundingBox<Pos> getBox() const override { return mBox; }
  Dir getCellSize() const override { return mCellSize; }

 private:
  // Has to be a power of two, because listBlocks rounds cells down by masking their bits.
  static constexpr int BLOCK = 16;  // cells; more where a few voxels lie far apart

  // Finds the matrix by sending the origin and the three unit axes through the library: each
  // column is an axis' image less that of the origin, the last column is the image of the origin.
  // Voxels of size 0.5 without offset give 2 on the diagonal. This holds for linear transforms
  // only.
  void setFrame(openvdb::math::Transform const& transform) {
    Vec3d const zero = transform.worldToIndex(Vec3d(0));
    for (int column = 0; column < 3; ++column) {
      Vec3d axis(0);
      axis[column] = 1;
      Vec3d const step = transform.worldToIndex(axis) - zero;
      for (int row = 0; row < 3; ++row) mToCells.m[row][column] = float(step[row]);
    }
    for (int row = 0; row < 3; ++row) mToCells.m[row][3] = float(zero[row]);
  }
  // The matrix spares the library's call for each lookup. Other transforms, such as a camera's
  // frustum, cannot be put into one and take the slow way.
  Pos toCells(Pos const& at) const {
    if (mIsStraight) return mToCells.transformPoint(at);
    Vec3d const place = mGrid->transform().worldToIndex({at.x, at.y, at.z});
    return {float(place.x()), float(place.y()), float(place.z())};
  }

  // Both ends belong to the box. A NaN fails the comparisons and so counts as outside.
  bool contains(Pos const& p) const {
    return p.x >= mLow.x && p.y >= mLow.y && p.z >= mLow.z && p.x <= mHigh.x && p.y <= mHigh.y && p.z <= mHigh.z;
  }
  Value interpolate(Pos const& at, Interpolation) const;
  Value pick(Pos const& at, Interpolation, uint32_t chance) const;
  Value interpolateSmoothly(Pos const&) const;
  void listBlocks(CoordBBox const& cells);
  void listFarBlocks(CoordBBox const& cells);

  typename Grid::Ptr mGrid;
  BoundingBox<Pos> mBox;
  Dir mCellSize;
  // Low starts above high, so a grid without active voxels contains no place and its lookups end
  // before they touch mLeaves.
  Pos mLow{1, 1, 1}, mHigh{0, 0, 0};  // the box in cells
  AffineTm mToCells;
  bool mIsStraight = true;  // rays are straight among the cells, too
  // Empty for a grid without active voxels. Whoever looks up a place has to ask contains first.
  std::optional<Leaves<typename Grid::TreeType>> mLeaves;

  // The largest value that may come out in each block.
  int mBlockSize = BLOCK;
  // The reciprocal of mBlockSize; both must change together.
  float mBlocksPerCell = 1.f / BLOCK;
  // mFirstBlock is the lowest cell of the first block, counted in cells; mBlockCount is counted in
  // blocks.
  Coord mFirstBlock, mBlockCount;
  std::vector<float> mBlocks;
  float mLargest = 0;
};

// Fills mBlocks for grids whose leaves are listed, with blocks of fixed size that start at
// multiples of BLOCK.
template<class Grid> void VdbGrid<Grid>::listBlocks(CoordBBox const& cells) {
  // The mask rounds down for negative cells, too: 20 becomes 16 and -3 becomes -16, where a
  // division would bring -3 to 0.
  auto const getBlock = [](Coord const& cell) {
    return Coord(cell.x() & -BLOCK, cell.y() & -BLOCK, cell.z() & -BLOCK);
  };
  // A place between two voxels belongs to the lower one.
  mFirstBlock = getBlock(cells.min() - Coord(1));
  // With cells 0 to 40 the first block starts at -16 and the last at 32. They are 48 cells apart,
  // which makes 4 blocks.
  Coord const last = getBlock(cells.max()) - mFirstBlock;
  mBlockCount = {last.x() / BLOCK + 1, last.y() / BLOCK + 1, last.z() / BLOCK + 1};
  mBlocks.resize(size_t(mBlockCount.x()) * size_t(mBlockCount.y()) * size_t(mBlockCount.z()));
  // No lookup inside the box goes beyond this: at half a voxel outside the last cell, the cubic
  // spline still ends two cells behind it.
  CoordBBox const reach(cells.min() - Coord(2), cells.max() + Coord(2));
  // Each x writes its own part of mBlocks, so the tasks need no lock.
  tbb::parallel_for(0, mBlockCount.x(), [&](int x) {
    for (int y = 0; y < mBlockCount.y(); ++y)
      for (int z = 0; z < mBlockCount.z(); ++z) {
        // Smooth interpolation asks for one voxel before and two behind.
        Coord const first = mFirstBlock + Coord(x * BLOCK, y * BLOCK, z * BLOCK);
        // For the block at 0, places from 0 to just below 16 ask for voxels -1 to 17. A smaller
        // margin would give a bound that interpolated values can exceed.
        CoordBBox around(first - Coord(1), first + Coord(BLOCK + 1));
        around.intersect(reach);
        float const largest = mLeaves->getLargestIn(around.min(), around.max());
        // Negative numbers and NaN become 0, which getStretch takes for empty.
        mBlocks[(size_t(x) * size_t(mBlockCount.y()) + size_t(y)) * size_t(mBlockCount.z()) + size_t(z)] =
            largest > 0 ? largest : 0;
      }
  });
}

// Simulations leave single voxels far from their cloud. Rays pass the nothing between them in a few steps.
template<class Grid> void VdbGrid<Grid>::listFarBlocks(CoordBBox const& cells) {
  // The most blocks that are kept. Their size doubles until they are no more than that.
  constexpr double MOST = 1 << 20;
  // One block is added for the rest of the division and one for the start a cell early. Cells 0 to
  // 99 in blocks of 16 give 100 / 16 + 2 = 8. In 64 bits, as the width of the box may not fit an
  // int.
  auto const getCount = [&](int axis) { return (int64_t(cells.max()[axis]) - cells.min()[axis] + 1) / mBlockSize + 2; };
  while (double(getCount(0)) * double(getCount(1)) * double(getCount(2)) > MOST) mBlockSize *= 2;
  mBlocksPerCell = 1 / float(mBlockSize);
  mFirstBlock = cells.min() - Coord(1);
  mBlockCount = {int(getCount(0)), int(getCount(1)), int(getCount(2))};
  // Cells that the tree does not store have the background value, so no block may claim less than
  // that.
  mBlocks.assign(size_t(mBlockCount.x()) * size_t(mBlockCount.y()) * size_t(mBlockCount.z()),
                 std::max(0.f, getLargest(mGrid->background())));

  // Smooth interpolation takes a voxel to two cells before it and one behind.
  for (auto value = mGrid->tree().cbeginValueAll(); value; ++value) {
    // The walk includes inactive values and tiles, where one value stands for a whole box of
    // cells.
    float const largest = getLargest(*value);
    // Written this way round to skip NaN as well.
    if (!(largest > 0)) continue;
    CoordBBox const box = value.getBoundingBox();
    int first[3], last[3];
    for (int i = 0; i < 3; ++i) {
      auto const getBlock = [&](int64_t cell) {
        // Tiles can reach beyond the listed blocks; the clamp cuts them off at the first and the
        // last.
        return int(std::clamp<int64_t>((cell - mFirstBlock[i]) / mBlockSize, 0, mBlockCount[i] - 1));
      };
      // With blocks of 16 from cell -1, voxel 20 touches block 1 only: (18 + 1) / 16 and (21 + 1)
      // / 16 are both 1. Voxel 16 touches 0 and 1, as the spline at cell 14 already asks for it.
      first[i] = getBlock(int64_t(box.min()[i]) - 2);
      last[i] = getBlock(int64_t(box.max()[i]) + 1);
    }
    for (int x = first[0]; x <= last[0]; ++x)
      for (int y = first[1]; y <= last[1]; ++y)
        for (int z = first[2]; z <= last[2]; ++z) {
          float& block =
              mBlocks[(size_t(x) * size_t(mBlockCount.y()) + size_t(y)) * size_t(mBlockCount.z()) + size_t(z)];
          block = std::max(block, largest);
        }
  }
}

// Outside the box the result is 0, whatever the background of the grid is. Without cubic or
// nearest interpolation the eight voxels around the place are blended linearly.
template<class Grid> auto VdbGrid<Grid>::interpolate(Pos const& at, Interpolation interpolation) const -> Value {
  Pos const p = toCells(at);
  if (!contains(p)) return Value(0);
  if (interpolation == Interpolation::Cubic) return interpolateSmoothly(p);
  if (interpolation == Interpolation::Nearest)
    return mLeaves->get(int(std::floor(p.x + 0.5f)), int(std::floor(p.y + 0.5f)), int(std::floor(p.z + 0.5f)));

  float const x = std::floor(p.x), y = std::floor(p.y), z = std::floor(p.z);
  Value c[8];
  // The bits of an index say which corner it is: 4 is one further in x, 2 in y, 1 in z. So c[5]
  // lies at x + 1, y, z + 1.
  mLeaves->getCorners(int(x), int(y), int(z), c);
  auto const mix = [](Value const& a, Value const& b, float share) { return a + (b - a) * share; };
  float const u = p.x - x, v = p.y - y, w = p.z - z;
  return mix(mix(mix(c[0], c[1], w), mix(c[2], c[3], w), v), mix(mix(c[4], c[5], w), mix(c[6], c[7], w), v), u);
}

// Blends like linear interpolation, but leaves out corners that are zero and divides by the weight
// of the others. So vectors do not fade at the edge of the filled voxels: if a single corner holds
// 4 with a share of 0.25, the result is 4, not 1.
template<class Grid> Dir VdbGrid<Grid>::getVectorOfFilled(Pos const& at) const {
  Pos const p = toCells(at);
  if (!contains(p)) return {};
  float const x = std::floor(p.x), y = std::floor(p.y), z = std::floor(p.z);
  Value corners[8];
  mLeaves->getCorners(int(x), int(y), int(z), corners);
  Value sum(0);
  float weight = 0;
  for (int i = 0; i < 8; ++i) {
    if (corners[i] == Value(0)) continue;
    float const share =
        (i & 4 ? p.x - x : 1 - p.x + x) * (i & 2 ? p.y - y : 1 - p.y + y) * (i & 1 ? p.z - z : 1 - p.z + z);
    sum += corners[i] * share;
    weight += share;
  }
  // The weight stays 0 if all corners are zero, or if the place lies exactly on ones that are.
  return weight > 0 ? toDir(sum) * (1 / weight) : Dir();
}

// Calls take once for each active value other than zero, so a tile comes as one box. The boxes run
// between the middles of the outermost voxels: that of a single voxel is a point.
template<class Grid>
void VdbGrid<Grid>::visit(std::function<void(BoundingBox<Pos> const&, Dir const&)> const& take) const {
  openvdb::math::Transform const& transform = mGrid->transform();
  for (auto value = mGrid->tree().cbeginValueOn(); value; ++value) {
    if (*value == Value(0)) continue;
    CoordBBox const cells = value.getBoundingBox();
    BoundingBox<Pos> box;
    // Extending by both ends keeps the box in order where the transform mirrors an axis.
    for (Coord const& cell : {cells.min(), cells.max()}) {
      Vec3d const place = transform.indexToWorld(cell);
      box.extend({float(place.x()), float(place.y()), float(place.z())});
    }
    take(box, toDir(*value));
  }
}

// Reads one voxel instead of 8 or 64. Each axis chooses by its own ten bits of chance, so a voxel
// comes up about as often as its weight in the interpolation, and many picks average to the
// blended value.
template<class Grid>
auto VdbGrid<Grid>::pick(Pos const& at, Interpolation interpolation, uint32_t chance) const -> Value {
  Pos const p = toCells(at);
  if (!contains(p)) return Value(0);
  int cell[3];
  for (int i = 0; i < 3; ++i) {
    // Upper voxels are taken in proportion to share: at 0.25, 256 of the 1024 possible parts lie
    // below it. Nearest interpolation ignores chance.
    float const place = (&p.x)[i], low = std::floor(place), share = place - low;
    if (interpolation == Interpolation::Cubic)
      cell[i] = SplineWeights(place).pick(getPart(chance, i));
    else if (interpolation == Interpolation::Nearest)
      cell[i] = int(low) + (share >= 0.5f);
    else
      cell[i] = int(low) + (getPart(chance, i) < share);
  }
  return mLeaves->get(cell[0], cell[1], cell[2]);
}

// Sums 64 voxels. The weights of x and y are the same along a row in z, so they are applied once
// per row.
template<class Grid> auto VdbGrid<Grid>::interpolateSmoothly(Pos const& p) const -> Value {
  SplineWeights const x(p.x), y(p.y), z(p.z);
  Value sum(0);
  for (int i = 0; i < 4; ++i)
    for (int j = 0; j < 4; ++j) {
      Value row(0);
      for (int k = 0; k < 4; ++k) row += mLeaves->get(x.first + i, y.first + j, z.first + k) * z.weight[k];
      sum += row * (x.weight[i] * y.weight[j]);
    }
  return sum;
}

// Returns where the next stretch of the ray ends and a bound for the values on it: either a run of
// empty blocks or one filled block. With an empty block before a filled one, the first call
// returns the empty part with 0, and a call from its end returns the filled one.
template<class Grid>
LoadedGrid::Stretch VdbGrid<Grid>::getStretch(Pos const& origin, Dir const& direction, float from) const {
  // The ray would be a curve among the cells, so the whole box becomes one stretch with the
  // largest value of the grid.
  if (!mIsStraight) return crossBox(mBox, mLargest, origin, direction, from);
  Pos const start = mToCells.transformPoint(origin);
  Dir const way = mToCells.transformDir(direction);
  Stretch const whole = crossBox({mLow, mHigh}, mLargest, start, way, from);
  if (whole.largestValue == 0) return whole;
  float const o[] = {start.x, start.y, start.z}, d[] = {way.x, way.y, way.z}, exit = whole.end;

  // The block a little further on, so that none is met twice, also far away, where a little changes no number
  constexpr float ROUNDED = 1 + 0x1p-22f;
  float const fastest = std::max({std::abs(d[0]), std::abs(d[1]), std::abs(d[2])}), nudge = 0.01f / fastest;
  int const first[] = {mFirstBlock.x(), mFirstBlock.y(), mFirstBlock.z()};
  int const count[] = {mBlockCount.x(), mBlockCount.y(), mBlockCount.z()};
  // The loop only goes on while the stretch so far is empty. It starts with no length, so the
  // first block is never mistaken for one behind an empty run.
  for (Stretch stretch{from, 0};;) {
    // At 100000 with a fastest axis of 100 cells, the nudge of 0.0001 is lost in a float, while
    // the factor adds about 0.024.
    float const at = std::max(stretch.end + nudge, stretch.end * ROUNDED);
    float end = exit;
    size_t place = 0;
    for (int i = 0; i < 3; ++i) {
      float const reached = (o[i] + d[i] * at - float(first[i])) * mBlocksPerCell;
      // Limited before the conversion, as a float beyond the range of int must not be converted.
      // Places that rounding puts just outside fall into the outermost block.
      int const block = reached > 0 ? int(std::min(reached, float(count[i] - 1))) : 0;  // NaN gives 0
      // Gives the same order as the lists were filled in: x outermost, z innermost.
      place = place * size_t(count[i]) + size_t(block);
      // The distance to the wall where the ray leaves the block, the upper one if it goes up.
      // Block 1 of 16 cells from 0, with o = 4 and d = 2, is left at (32 - 4) / 2 = 14.
      if (d[i] != 0)
        end = std::min(end, (float(first[i]) + float(block + (d[i] > 0)) * float(mBlockSize) - o[i]) / d[i]);
    }
    // Empty ones are passed together.
    if (stretch.end > from && mBlocks[place] > 0) return stretch;
    // Rounding can put the wall behind the place that was looked at; taking the larger one keeps
    // the ray moving forward.
    stretch = {std::max(end, at), mBlocks[place]};
    if (stretch.largestValue > 0 || stretch.end >= exit) return stretch;
  }
}

// Returns null if the file has no grid of this name, and throws if it has one of an unfit kind.
SharedPtr<LoadedGrid const> readGrid(VdbFile& file, std::string const& name) {
  if (!std::ranges::count(file.getNames(), name)) return {};
  std::runtime_error const isUnfit("the grid \"" + name + "\" holds no numbers that can be rendered");
  // Asks for the kind first, so that a file with grid offsets does not have its values read in
  // vain.
  if (getKind(*file.readMetadata(name)) == 2) throw isUnfit;
  openvdb::GridBase::Ptr const grid = file.readGrid(name);
  // The two pointers only carry types, Kept for the grid to hold and Read for the one in the file;
  // they are always null.
  auto const load = [&]<class Kept, class Read>(Kept*, Read*) -> SharedPtr<LoadedGrid const> {
    auto found = openvdb::gridPtrCast<Read>(grid);
    if (!found) return {};
    if constexpr (std::same_as<Kept, Read>) {
      return makeSharedPtr<VdbGrid<Kept>>(found);
    } else {
      // Copies the tree with its values narrowed to float. The new grid would have voxels of size
      // 1, so it takes over the transform, too.
      auto const converted = std::make_shared<Kept>(std::make_shared<typename Kept::TreeType>(found->tree()));
      converted->setTransform(found->transformPtr());
      return makeSharedPtr<VdbGrid<Kept>>(converted);
    }
  };
  using openvdb::FloatGrid, openvdb::Vec3SGrid;
  if (auto loaded = load((FloatGrid*)nullptr, (FloatGrid*)nullptr)) return loaded;
  if (auto loaded = load((FloatGrid*)nullptr, (openvdb::DoubleGrid*)nullptr)) return loaded;
  if (auto loaded = load((Vec3SGrid*)nullptr, (Vec3SGrid*)nullptr)) return loaded;
  if (auto loaded = load((Vec3SGrid*)nullptr, (openvdb::Vec3DGrid*)nullptr)) return loaded;
  // The four lines above cover kinds 0 and 1. A type that is added to getKind needs a line there,
  // or it ends here.
  throw isUnfit;
}

OpenVdbGridInfo::Geometry makeGeometry(openvdb::math::Transform const& transform, CoordBBox const& cells) {
  OpenVdbGridInfo::Geometry geometry;
  if (cells.empty()) return geometry;
  BoundingBox<Pos> const box = getBox(transform, cells);
  Vec3d const size = transform.voxelSize();
  for (int i = 0; i < 3; ++i) {
    geometry.firstCell[i] = cells.min()[i];
    // The end is one past the last cell, so 9 becomes 10. The largest int is lowered first, as
    // adding to it would overflow.
    geometry.endCell[i] = std::min(cells.max()[i], std::numeric_limits<int>::max() - 1) + 1;
    geometry.boxMin[i] = (&box.min.x)[i];
    geometry.boxMax[i] = (&box.max.x)[i];
    geometry.cellSize[i] = float(size[i]);
  }
  return geometry;
}

// Opens the file anew in each reading call and adds no fields of its own, so calls share no state
// here.
class OpenVdb final : public VolumeLibrary {
  SharedPtr<LoadedGrid const> readGrid(Io::Path const&, String const& name) override;
  Array<OpenVdbGridInfo> getGridsInfo(Io::Path const&) override;
  void write(Io::Path const&, float voxelSize, int reach,
             std::function<Testing::VolumeVoxel(Pos const&)> const&) override;
};

SharedPtr<LoadedGrid const> OpenVdb::readGrid(Io::Path const& path, String const& name) {
  return readSafely(path, [&](VdbFile& file) { return Nubrix::readGrid(file, name.toUtf8()); });
}

Array<OpenVdbGridInfo> OpenVdb::getGridsInfo(Io::Path const& path) {
  return readSafely(path, [](VdbFile& file) {
    Stack<OpenVdbGridInfo> infos;
    for (std::string const& name : file.getNames()) {
      OpenVdbGridInfo info;
      info.name = String::fromUtf8(name);
      // Stands if the grid cannot be created: it is then still listed by its name, without
      // geometry.
      info.kind = 2;
      try {
        openvdb::GridBase::Ptr grid = file.readMetadata(name);
        info.kind = getKind(*grid);
        // Bounds that the library notes in the file when it saves a grid. Only without them are
        // the values read, which takes far longer.
        auto const low = grid->getMetadata<openvdb::Vec3IMetadata>(openvdb::GridBase::META_FILE_BBOX_MIN);
        auto const high = grid->getMetadata<openvdb::Vec3IMetadata>(openvdb::GridBase::META_FILE_BBOX_MAX);
        CoordBBox cells;
        if (low && high)
          cells = CoordBBox(Coord(low->value()), Coord(high->value()));
        else if (info.kind != 2)
          cells = file.readGrid(name)->evalActiveVoxelBoundingBox();
        // Cells stay empty for unfit kinds without noted bounds, and makeGeometry then returns its
        // defaults.
        info.geometry = makeGeometry(grid->transform(), cells);
      } catch (openvdb::LookupError const&) {}  // of a kind that only its writer knows
      infos.push_back(std::move(info));
    }
    return Array<OpenVdbGridInfo>(infos);
  });
}

// Calls getVoxel for (2 * reach + 1)³ places, 9261 for a reach of 10, and fills both grids from
// the same answers.
void OpenVdb::write(Io::Path const& path, float voxelSize, int reach,
                    std::function<Testing::VolumeVoxel(Pos const&)> const& getVoxel) {
  openvdb::initialize();
  auto const density = openvdb::FloatGrid::create();
  auto const velocity = openvdb::Vec3SGrid::create();
  density->setName("density");
  velocity->setName("vel");
  density->setTransform(openvdb::math::Transform::createLinearTransform(voxelSize));
  velocity->setTransform(openvdb::math::Transform::createLinearTransform(voxelSize));
  for (int x = -reach; x <= reach; ++x)
    for (int y = -reach; y <= reach; ++y)
      for (int z = -reach; z <= reach; ++z) {
        // Index times voxel size is just what the transform above does, so the function is asked
        // at the middle of the voxel.
        Testing::VolumeVoxel const voxel = getVoxel(Pos(float(x), float(y), float(z)) * voxelSize);
        if (voxel.density == 0) continue;
        density->tree().setValue({x, y, z}, voxel.density);
        velocity->tree().setValue({x, y, z}, {voxel.velocity.x, voxel.velocity.y, voxel.velocity.z});
      }
  openvdb::io::File(path.nativeStr().toUtf8()).write({density, velocity});
}

}

}

// C linkage keeps the name plain and the visibility exports it, so that it can be looked up by
// name in a shared library.
extern "C" __attribute__((visibility("default"))) Kestal::Nubrix::VolumeLibrary* getVolumeLibrary() {
  static auto* const library = new Kestal::Nubrix::OpenVdb;  // other threads may use it until the very end
  return library;
}
