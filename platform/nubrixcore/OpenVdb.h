#pragma once

#include <limits>

#include "foundation/Array.h"
#include "foundation/Optional.h"
#include "foundation/SharedPtr.h"
#include "foundation/Stack.h"
#include "kestal/Geometry.h"
#include "nubrixcore/Types.h"

namespace Kestal::Nubrix {

class LoadedGrid;

// The text names the file and says what is wrong with it.
class OpenVdbException : public Exception {
  using Exception::Exception;
};

struct OpenVdbGridInfo {
  // document units; empty: cells 0, box +inf/-inf, size +inf
  struct Geometry {
    static constexpr float NONE = std::numeric_limits<float>::infinity();
    int firstCell[4] = {}, endCell[4] = {};
    float boxMin[4] = {NONE, NONE, NONE, NONE}, boxMax[4] = {-NONE, -NONE, -NONE, -NONE};
    float cellSize[4] = {NONE, NONE, NONE, NONE};
    void flipFrameYz();
  };
  String name;
  Optional<int> kind;  // 0 scalar, 1 vector (may be a velocity), 2 neither; empty: unknown
  Geometry geometry;
};
// By name. Reads the values only of grids whose writer stored no extent. Throws OpenVdbException.
Array<OpenVdbGridInfo> getOpenVdbGridsInfo(Io::Path const&);
// union of boxes, smallest cells
OpenVdbGridInfo::Geometry computeCombinedGridGeometry(ArrayView<OpenVdbGridInfo const>);

class OpenVdbFile {
 public:
  enum class InterpolationType : int { Nearest, Linear, Cubic };
  OpenVdbFile(Io::Path const&, ArrayView<String const> gridNames);  // reads their values; throws OpenVdbException
  ~OpenVdbFile();
  float getMaxValue(int gridIndex) const;  // at least 0
  // Where the smoke of a box comes to when the grid's velocities lead it for times between these.
  BoundingBox<Pos> getReach(int gridIndex, BoundingBox<Pos> const&, float earliest, float latest) const;
  static void invalidateCachedGrids(Io::Path const&);  // the file is read again next time

 private:
  Stack<SharedPtr<LoadedGrid const>> mGrids;
};

}
