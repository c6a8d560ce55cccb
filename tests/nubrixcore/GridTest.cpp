#include <filesystem>

#include "CoreFixture.h"
#include "nubrixcore/VolumeGridMediumParams.h"
#include "nubrixcore/src/LoadedGrid.h"

// fixtures/write-grids.py writes the files.
namespace Kestal::Nubrix {

static Kestal::Io::Path getFile(char const* name) {
  return Kestal::Io::Path(String::fromUtf8(std::string(FIXTURES) + "/" + name));
}

TEST(VolumeFileTest, ListsGridsWithTheirExtent) {
  Array<OpenVdbGridInfo> const grids = getOpenVdbGridsInfo(getFile("smoke.vdb"));
  ASSERT_EQ(grids.size(), 3);
  EXPECT_EQ(grids[0].name, L"density");
  EXPECT_EQ(grids[0].kind, 0);
  EXPECT_EQ(grids[2].name, L"vel");
  EXPECT_EQ(grids[2].kind, 1);

  OpenVdbGridInfo::Geometry geometry = getOpenVdbGridsInfo(getFile("even.vdb"))[0].geometry;
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(geometry.endCell[i] - geometry.firstCell[i], 16);
    EXPECT_NEAR(geometry.boxMin[i], -1, 1e-5f);
    EXPECT_NEAR(geometry.boxMax[i], 1, 1e-5f);
    EXPECT_NEAR(geometry.cellSize[i], 0.125f, 1e-5f);
  }
  EXPECT_NEAR(OpenVdbFile(getFile("ramp.vdb"), {String(L"density")}).getMaxValue(0), 1.9375f, 1e-4f);
}

TEST(VolumeFileTest, InterpolatesBetweenVoxels) {
  auto const grid = LoadedGrid::load(getFile("ramp.vdb"), String(L"density"));
  using Type = OpenVdbFile::InterpolationType;
  EXPECT_NEAR(grid->getValue({0.3f, 0.1f, -0.4f}, Type::Linear), 1.3f, 1e-5f);
  EXPECT_NEAR(grid->getValue({0.3f, 0.1f, -0.4f}, Type::Cubic), 1.3f, 1e-5f);
  EXPECT_NEAR(grid->getValue({0.3f, 0.1f, -0.4f}, Type::Nearest), 1.3125f, 1e-5f);
  EXPECT_EQ(grid->getValue({1.01f, 0, 0}, Type::Nearest), 0);
}

}
