#pragma once

#include <array>
#include <vector>

#include "kestal/Scheduler.h"
#include "nubrixcore/src/materials/Microfacet.h"

namespace Kestal::Nubrix {

// Where light comes from around one place: a table over the two numbers that draw a direction around the normal. More
// rays go where more light comes from, and count less. Small, since every ray needs another one.
class GuideTable {
 public:
  static constexpr int SIDE = 16, CELLS = SIDE * SIDE;

  // From the light that was met in each cell, squared and summed; false: it is even, and the table of no use.
  bool fill(std::array<double, CELLS> const& light, int lessons);
  struct Draw {
    Vector2 random;
    float factor = 1;  // how much more often than without the table it is drawn
  };
  // Moves two even numbers to where the light is.
  Draw draw(Vector2 const& random) const {
    Place const row = find(mRows, random.x), column = find(mColumns[row.cell], random.y);
    return {{row.number, column.number}, getFactor(row.cell, column.cell)};
  }
  // That of a direction; the normal is z.
  float getFactor(Dir const& local) const {
    int const cell = getCell(local);
    return getFactor(cell / SIDE, cell % SIDE);
  }
  // The inverse of Microfacet::sampleCosine: rows by the height, columns by the sixteenth of a turn.
  static int getCell(Dir const& d) {
    static_assert(SIDE == 16);
    constexpr float TANGENT = 0.41421356f;  // of a sixteenth
    int const row = std::clamp(int((1 - d.z * d.z) * SIDE), 0, SIDE - 1);
    // No branches: nobody could foretell them.
    int const isBelow = d.y < 0, isOdd = !((isBelow & (d.x < 0)) | (!isBelow & (d.x > 0)));
    float const x = std::abs(d.x), y = std::abs(d.y);
    int const fromX = (y >= x * TANGENT) + (y >= x) + (y * TANGENT >= x);
    int const fromY = (x >= y * TANGENT) + (x >= y) + (x * TANGENT >= y);
    return row * SIDE + (isBelow * 2 + isOdd) * 4 + fromX + isOdd * (fromY - fromX);
  }

 private:
  static constexpr int ONE = 1 << 16;
  using Starts = std::array<uint16_t, SIDE>;  // where the parts of a line of length ONE begin
  struct Place {
    int cell;
    float number;
  };
  // The first part begins at 0, which is ONE in 16 bits: there the last one ends.
  static int getWidth(Starts const& starts, int part) { return uint16_t(starts[(part + 1) % SIDE] - starts[part]); }
  float getFactor(int row, int column) const {
    return float(getWidth(mRows, row)) * float(getWidth(mColumns[row], column)) * (float(CELLS) / ONE / ONE);
  }
  static Place find(Starts const& starts, float number) {
    number *= ONE;
    int const place = int(number);
    // Among four groups of four
    static_assert(SIDE == 16);
    int cell = ((place >= starts[4]) + (place >= starts[8]) + (place >= starts[12])) * 4;
    cell += (place >= starts[cell + 1]) + (place >= starts[cell + 2]) + (place >= starts[cell + 3]);
    float const part = (number - float(starts[cell])) / float(getWidth(starts, cell));
    return {cell, (float(cell) + std::min(part, 0.9999f)) / SIDE};
  }
  static Starts divide(std::array<float, SIDE> const& parts);

  Starts mRows;
  std::array<Starts, SIDE> mColumns;
};

// What the diffuse surfaces of a scene know of the light around them, learnt from paths: a tree of places for each main
// direction that surfaces face. Read by all workers, never while it learns.
class Guide {
 public:
  // What a path met after it had left a diffuse surface.
  struct Lesson {
    Pos position;
    uint8_t side, cell;
    float squaredLight;  // by how much more often this direction was drawn
  };
  static int getSide(Dir const& normal);

  // All lessons so far, in an order that does not depend on the threads.
  void learn(ArrayView<std::vector<Lesson> const>, Scheduler&);
  GuideTable const* find(Pos const&, Dir const& normal) const;  // null: light comes evenly, or nobody knows

 private:
  struct Node {
    int axis = -1;  // of the cut; -1: a leaf
    float cut = 0;
    int next[2] = {-1, -1};  // the nodes on both sides of the cut; a leaf's table twice, -1: none
  };
  struct Tree {
    std::vector<Node> nodes;
    std::vector<GuideTable> tables;
    // A search begins where the place's cell of a grid lies altogether.
    static constexpr int CELLS = 1 << 14;
    std::array<int, 3> counts{1, 1, 1};  // of cells along the axes
    Pos origin, cellsPerLength;
    std::vector<int> starts;
    void grow(Lesson* first, Lesson* last);
    void findStarts(BoundingBox<Pos> const&);
    int getStart(Pos const& position) const {
      Pos const place = (position - origin) * cellsPerLength;
      // What is no number becomes 0.
      auto const getCell = [](float number, int count) {
        return int(std::min(std::max(0.f, number), float(count - 1)));
      };
      return starts[(getCell(place.z, counts[2]) * counts[1] + getCell(place.y, counts[1])) * counts[0] +
                    getCell(place.x, counts[0])];
    }
  };
  static constexpr int SIDES = 6;
  std::array<Tree, SIDES> mTrees;
};

}
