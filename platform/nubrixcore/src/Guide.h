#pragma once

#include <array>
#include <vector>

#include "kestal/Scheduler.h"
#include "nubrixcore/src/Microfacet.h"

namespace Kestal::Nubrix {

// Where light comes from around one place: a table over the two numbers that draw a direction around the normal. More
// rays go where more light comes from, and count less. Small, since every ray needs another one.
class GuideTable {
 public:
  static constexpr int SIDE = 16, CELLS = SIDE * SIDE;

  // From the light that was met in each cell, squared and summed; false: it is even, and the table of no use.
  bool fill(std::array<double, CELLS> const& light, int lessons);
  // Moves two even numbers to where the light is.
  Vector2 warp(Vector2 const& random) const {
    Place const row = find(mRows, random.x);
    return {row.number, find(mColumns[row.cell], random.y).number};
  }
  // How much more often than without the table a direction is drawn; the normal is z.
  float getFactor(Dir const& local) const {
    int const cell = getCell(local), row = cell / SIDE;
    return float(getWidth(mRows, row)) * float(getWidth(mColumns[row], cell % SIDE)) * (float(CELLS) / ONE / ONE);
  }
  // The inverse of Microfacet::sampleCosine: rows by the height, columns by the sixteenth of a turn.
  static int getCell(Dir const& d) {
    static_assert(SIDE == 16);
    constexpr float TANGENT = 0.41421356f;  // of a sixteenth
    int const row = std::clamp(int((1 - d.z * d.z) * SIDE), 0, SIDE - 1);
    int const quarter = d.y >= 0 ? (d.x > 0 ? 0 : 1) : (d.x < 0 ? 2 : 3);
    float across = std::abs(d.x), up = std::abs(d.y);
    if (quarter & 1) std::swap(across, up);
    return row * SIDE + quarter * 4 + (up >= across * TANGENT) + (up >= across) + (up * TANGENT >= across);
  }

 private:
  static constexpr int ONE = 1 << 16;
  using Starts = std::array<uint16_t, SIDE>;  // where the parts of a line of length ONE begin
  struct Place {
    int cell;
    float number;
  };
  static int getWidth(Starts const& starts, int part) {
    return (part == SIDE - 1 ? ONE : starts[part + 1]) - starts[part];
  }
  static Place find(Starts const& starts, float number) {
    // No branches: nobody could foretell them.
    number *= ONE;
    int const place = int(number);
    int cell = -1;
    for (uint16_t start : starts) cell += place >= start;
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
    void grow(Lesson* first, Lesson* last);
  };
  static constexpr int SIDES = 6;
  std::array<Tree, SIDES> mTrees;
};

}
