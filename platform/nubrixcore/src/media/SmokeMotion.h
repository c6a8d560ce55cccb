#pragma once

#include "nubrixcore/src/media/LoadedGrid.h"

namespace Kestal::Nubrix {

// The way of a file's smoke that its velocities lead. Files mostly say those only for where the smoke is: here also the
// places know them that it comes to.
class SmokeMotion {
 public:
  using Grids = std::vector<SharedPtr<LoadedGrid const>>;

  SmokeMotion(SharedPtr<LoadedGrid const> velocities, Grids smoke);  // without velocities it rests
  // Of the smoke that is at the place after this time, or will have been before it.
  Pos getOrigin(Pos const&, float time) const;
  BoundingBox<Pos> getReach(float earliest, float latest) const;  // of all the smoke, between these times

 private:
  // The whole space of the grids in coarse cells, each with the velocity of the smoke in it or next to it.
  struct Cells {
    Cells() = default;
    Cells(BoundingBox<Pos> const&, Dir const& voxel);
    int getPlace(int x, int y, int z) const { return (x * count[1] + y) * count[2] + z; }
    Pos getCentre(int place) const;
    template<class Visitor> void visitNeighbours(int place, Visitor const&) const;
    Pos start;
    float size = 1;
    int count[3] = {1, 1, 1};
  };
  void measure();
  void spread();
  Dir getVelocity(Pos const&) const;

  SharedPtr<LoadedGrid const> mVelocities;
  Grids mSmoke;
  BoundingBox<Pos> mBox;  // of the smoke
  Cells mCells;
  std::vector<Dir> mMeans;
  std::vector<int> mCounts;  // of the voxels that a mean is of; 0: nobody knows it yet
};

}
