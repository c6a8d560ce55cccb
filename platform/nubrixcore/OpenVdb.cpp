/*
 * Answers questions about volume grids by passing them on to VolumeLibrary and LoadedGrid; only
 * the sums over boxes and cells are done here. An OpenVdbFile keeps its grids in the order of the
 * names given, so a grid index is a position in that list.
 */
#include "nubrixcore/OpenVdb.h"

#include "nubrixcore/src/media/VolumeLibrary.h"

namespace Kestal::Nubrix {

void OpenVdbGridInfo::Geometry::flipFrameYz() {
  std::swap(firstCell[1], firstCell[2]);
  std::swap(endCell[1], endCell[2]);
  for (float* triple : {boxMin, boxMax, cellSize}) std::swap(triple[1], triple[2]);
}

Array<OpenVdbGridInfo> getOpenVdbGridsInfo(Io::Path const& path) { return VolumeLibrary::get().getGridsInfo(path); }

OpenVdbGridInfo::Geometry computeCombinedGridGeometry(ArrayView<OpenVdbGridInfo const> infos) {
  OpenVdbGridInfo::Geometry sum;
  for (OpenVdbGridInfo const& info : infos)
    for (int i = 0; i < 3; ++i) {
      sum.boxMin[i] = std::min(sum.boxMin[i], info.geometry.boxMin[i]);
      sum.boxMax[i] = std::max(sum.boxMax[i], info.geometry.boxMax[i]);
      sum.cellSize[i] = std::min(sum.cellSize[i], info.geometry.cellSize[i]);
    }
  for (int i = 0; i < 3; ++i) {
    // The 0.01 absorbs rounding: 10.004 cells give 10, while 10.3 give 11. Without grids the
    // result is not a number, fails the next test and leaves endCell at 0.
    float const cells = std::ceil((sum.boxMax[i] - sum.boxMin[i]) / sum.cellSize[i] - 0.01f);
    // The limit keeps the conversion within an int.
    if (cells > 0) sum.endCell[i] = int(std::min(cells, 1e9f));
  }
  return sum;
}

OpenVdbFile::OpenVdbFile(Io::Path const& path, ArrayView<String const> gridNames) {
  for (String const& name : gridNames) {
    mGrids.push_back(LoadedGrid::load(path, name));
    if (!mGrids.back()) throw OpenVdbException(path.getFileName() + L": there is no grid \"" + name + L"\"");
  }
}
OpenVdbFile::~OpenVdbFile() = default;
float OpenVdbFile::getMaxValue(int gridIndex) const { return mGrids[gridIndex]->getLargestValue(); }
BoundingBox<Pos> OpenVdbFile::getReach(int gridIndex, BoundingBox<Pos> const& box, float earliest, float latest) const {
  return mGrids[gridIndex]->getReach(box, earliest, latest);
}

}
