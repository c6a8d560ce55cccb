#pragma once

#include <functional>
#include <vector>

#include "foundation/SharedPtr.h"
#include "kestal/Geometry.h"
#include "nubrixcore/OpenVdb.h"

namespace Kestal::Nubrix {

// One grid of a volume file, all that renders and samplers see of it. Positions are in the units of the file's own
// space. Never changes; any thread may read it.
class LoadedGrid : public Polymorphic {
 public:
  // Shared with whoever holds the same grid of the same file, unless the file has changed. Null: the file has no grid
  // of that name. Throws OpenVdbException.
  static SharedPtr<LoadedGrid const> load(Io::Path const&, String const& name);
  // All that somebody holds now: whoever keeps them saves the next ones to want them from reading the files again.
  static std::vector<SharedPtr<LoadedGrid const>> getAll();

  // A value stands at its voxel's centre; outside the grid it is 0. A vector counts by its largest number.
  virtual float getValue(Pos const&, OpenVdbFile::InterpolationType) const = 0;
  // The value of one voxel around the place: over all random numbers the same, for an eighth of the work.
  virtual float pickValue(Pos const&, OpenVdbFile::InterpolationType, uint32_t chance) const = 0;
  virtual Dir getVector(Pos const&, OpenVdbFile::InterpolationType) const = 0;  // of numbers: all three the same
  // The same among those of the eight voxels around the place that are not 0; 0: there is none.
  virtual Dir getVectorOfFilled(Pos const&) const = 0;
  // All that are not 0, one by one or in blocks: from the centre of the first voxel to that of the last.
  virtual void visit(std::function<void(BoundingBox<Pos> const&, Dir const&)> const&) const = 0;

  // A piece of a ray in which no interpolated value is greater: one block of 16 cells, or all the way through nothing.
  struct Stretch {
    float end = 0;  // distance from the ray's origin, in lengths of the direction; beyond `from`
    float largestValue = 0;
  };
  virtual Stretch getStretch(Pos const& origin, Dir const& direction, float from) const = 0;
  // As if no more were known than that all greater values than 0 lie in the box.
  static Stretch crossBox(BoundingBox<Pos> const&, float largestValue, Pos const& origin, Dir const& direction,
                          float from);

  // Where the smoke of a box comes to when the grid's velocities lead it, as long as one of these times or any between.
  BoundingBox<Pos> getReach(BoundingBox<Pos> const&, float earliest, float latest) const;

  virtual bool hasVectors() const = 0;
  virtual float getLargestValue() const = 0;    // at least 0
  virtual BoundingBox<Pos> getBox() const = 0;  // of the active voxels, half a voxel wider on every side
  virtual Dir getCellSize() const = 0;
};

inline LoadedGrid::Stretch LoadedGrid::crossBox(BoundingBox<Pos> const& box, float largestValue, Pos const& origin,
                                                Dir const& direction, float from) {
  constexpr float FAR = std::numeric_limits<float>::infinity();
  if (largestValue == 0) return {FAR, 0};
  float const o[] = {origin.x, origin.y, origin.z}, d[] = {direction.x, direction.y, direction.z};
  float const low[] = {box.min.x, box.min.y, box.min.z}, high[] = {box.max.x, box.max.y, box.max.z};
  float entry = -FAR, exit = FAR;
  for (int i = 0; i < 3; ++i) {
    if (d[i] == 0) {
      if (o[i] < low[i] || o[i] > high[i]) return {FAR, 0};
      continue;
    }
    float const a = (low[i] - o[i]) / d[i], b = (high[i] - o[i]) / d[i];
    entry = std::max(entry, std::min(a, b));
    exit = std::min(exit, std::max(a, b));
  }
  if (!(from < exit) || entry > exit) return {FAR, 0};
  if (from < entry) return {entry, 0};
  return {exit, largestValue};
}

}
