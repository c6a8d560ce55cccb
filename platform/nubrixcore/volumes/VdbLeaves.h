/*
 * Lists a pointer to the values of each leaf that a box of voxels touches, so that a lookup takes
 * two index computations instead of a descent through the tree. The constructor fills the list
 * once; where the tree has no leaf, the pointer leads to a shared block filled with the one value
 * found there. The pointers reach into the tree and into this object's own blocks, so the tree
 * must outlive it and keep its leaves. If the list would grow too long it stays empty, and single
 * and corner lookups ask the tree.
 */
#pragma once

#include <openvdb/openvdb.h>

#include <algorithm>
#include <limits>
#include <list>
#include <vector>

namespace Kestal::Nubrix {

inline float getLargest(float value) { return value; }
inline float getLargest(openvdb::Vec3s const& value) { return std::max({value.x(), value.y(), value.z()}); }

// The leaves of a tree side by side, so that rays find a value without climbing down to it.
template<class Tree> class Leaves {
 public:
  using Value = typename Tree::ValueType;
  using Coord = openvdb::Coord;

  // Holds what lies in the box and a little around it, as interpolation asks for it.
  Leaves(Tree const& tree, openvdb::CoordBBox const& box) : mTree(tree) {
    constexpr int MARGIN = 2;
    // 2^25 pointers, which is 256 MB at 8 bytes each.
    constexpr int64_t MOST = int64_t(1) << 25;
    mFirst = getPlace(box.min() - Coord(MARGIN));
    mSize = getPlace(box.max() + Coord(MARGIN)) - mFirst + Coord(1);
    // Multiplied as doubles, since the product of three large sizes can overflow an int.
    double const count = double(mSize.x()) * mSize.y() * mSize.z();
    if (count > double(MOST)) return;  // a few voxels far apart: they are looked for in the tree

    mLeaves.reserve(size_t(count));
    openvdb::tree::ValueAccessor<Tree const, false> accessor(tree);
    // z runs fastest, as the index in getLeaf expects.
    for (int x = 0; x < mSize.x(); ++x)
      for (int y = 0; y < mSize.y(); ++y)
        for (int z = 0; z < mSize.z(); ++z) {
          Coord const place((mFirst.x() + x) * SIDE, (mFirst.y() + y) * SIDE, (mFirst.z() + z) * SIDE);
          auto const* const leaf = accessor.probeConstLeaf(place);
          mLeaves.push_back(leaf ? leaf->buffer().data() : getEvenLeaf(accessor.getValue(place)));
        }
  }

  bool areListed() const { return !mLeaves.empty(); }
  Value get(int x, int y, int z) const {
    if (mLeaves.empty()) return mTree.getValue(Coord(x, y, z));
    return getLeaf(x, y, z)[getOffset(x, y, z)];
  }
  // Eight neighbours from this one on, z the fastest
  void getCorners(int x, int y, int z, Value (&out)[8]) const {
    if (mLeaves.empty()) {
      for (int i = 0; i < 8; ++i) out[i] = get(x + (i >> 2), y + (i >> 1 & 1), z + (i & 1));
      return;
    }
    // Each axis gives its part of both indices once per step, so a corner costs sums alone. With 8
    // voxels a side, x = 7 has offset 448 in its leaf, and x + 1 = 8 has offset 0 in the next.
    size_t leaf[3][2];
    int offset[3][2];
    for (int i = 0; i < 2; ++i) {
      leaf[0][i] = size_t(((x + i) >> BITS) - mFirst.x()) * size_t(mSize.y()) * size_t(mSize.z());
      leaf[1][i] = size_t(((y + i) >> BITS) - mFirst.y()) * size_t(mSize.z());
      leaf[2][i] = size_t(((z + i) >> BITS) - mFirst.z());
      offset[0][i] = getOffset(x + i, 0, 0);
      offset[1][i] = getOffset(0, y + i, 0);
      offset[2][i] = getOffset(0, 0, z + i);
    }
    for (int i = 0; i < 8; ++i) {
      int const j = i >> 2, k = i >> 1 & 1, l = i & 1;
      out[i] = mLeaves[leaf[0][j] + leaf[1][k] + leaf[2][l]][offset[0][j] + offset[1][k] + offset[2][l]];
    }
  }
  // The largest number among the values from `first` to `last`.
  float getLargestIn(Coord const& first, Coord const& last) const {
    // Needs areListed(): unlike get, getLeaf does not check for an empty list.
    Value const* const leaf = getLeaf(first.x(), first.y(), first.z());
    if (isEven(leaf) && isFilledWith(leaf, first, last)) return getLargest(*leaf);
    float largest = -std::numeric_limits<float>::infinity();
    for (int x = first.x(); x <= last.x(); ++x)
      for (int y = first.y(); y <= last.y(); ++y)
        for (int z = first.z(); z <= last.z(); ++z) largest = std::max(largest, getLargest(get(x, y, z)));
    return largest;
  }

 private:
  static constexpr int SIDE = Tree::LeafNodeType::DIM, BITS = Tree::LeafNodeType::LOG2DIM;

  static Coord getPlace(Coord const& voxel) { return {voxel.x() >> BITS, voxel.y() >> BITS, voxel.z() >> BITS}; }
  // With 8 voxels a side, (9, 2, 5) gives 64 + 16 + 5 = 85. The mask also suits negative numbers:
  // -1 becomes 7.
  static int getOffset(int x, int y, int z) {
    return ((x & (SIDE - 1)) << 2 * BITS) + ((y & (SIDE - 1)) << BITS) + (z & (SIDE - 1));
  }
  // The voxel must lie in the box or its margin; nothing is checked here.
  Value const* getLeaf(int x, int y, int z) const {
    int const i = (x >> BITS) - mFirst.x(), j = (y >> BITS) - mFirst.y(), k = (z >> BITS) - mFirst.z();
    return mLeaves[(size_t(i) * size_t(mSize.y()) + size_t(j)) * size_t(mSize.z()) + size_t(k)];
  }
  // Space with the same value everywhere has no leaves of its own.
  Value const* getEvenLeaf(Value const& value) {
    for (auto const& leaf : mEvenLeaves)
      if (leaf.front() == value) return leaf.data();
    return mEvenLeaves.emplace_back(SIDE * SIDE * SIDE, value).data();
  }
  bool isEven(Value const* leaf) const {
    return std::ranges::any_of(mEvenLeaves, [leaf](auto const& even) { return even.data() == leaf; });
  }
  // Steps from leaf to leaf, starting at the first one's corner: from 13 to 16 it visits 8 and 16,
  // while steps of 8 from 13 itself would miss the second leaf.
  bool isFilledWith(Value const* leaf, Coord const& first, Coord const& last) const {
    for (int x = first.x() & -SIDE; x <= last.x(); x += SIDE)
      for (int y = first.y() & -SIDE; y <= last.y(); y += SIDE)
        for (int z = first.z() & -SIDE; z <= last.z(); z += SIDE)
          if (getLeaf(x, y, z) != leaf) return false;
    return true;
  }

  Tree const& mTree;
  Coord mFirst, mSize;  // in leaves
  std::vector<Value const*> mLeaves;
  // A list, so that adding a block leaves the others, and the pointers to them, in place.
  std::list<std::vector<Value>> mEvenLeaves;
};

}
