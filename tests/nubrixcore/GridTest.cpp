/*
 * Checks how volume grids from OpenVDB files are read, looked up and rendered. The first tests go
 * straight to the reader and compare extents, interpolated values, upper bounds along rays and the
 * answer to cut or damaged bytes. The tests on GridTest go through a whole render: files and
 * mappings are set on a shared medium, a see-through box carries it into the scene, and the
 * picture's mean brightness is compared with a value worked out separately. The last tests walk
 * through a made-up medium and count the places visited.
 */
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>

#include "CoreFixture.h"
#include "nubrixcore/VolumeGridPreviewPointSampler.h"
#include "nubrixcore/src/media/LoadedGrid.h"
#include "nubrixcore/src/media/MediumWalk.h"
#include "nubrixcore/src/scene/SceneStore.h"

// fixtures/write-grids.py writes the files.
namespace Kestal::Nubrix {

static Kestal::Io::Path getFile(char const* name) {
  return Kestal::Io::Path(String::fromUtf8(std::string(FIXTURES) + "/" + name));
}

TEST(VolumeFileTest, ListsGridsWithTheirExtent) {
  Array<OpenVdbGridInfo> const grids = getOpenVdbGridsInfo(getFile("smoke.vdb"));
  // ASSERT and not EXPECT, because grids[2] is read below and would lie outside a shorter list.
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
  // The ramp holds x + 1 at the voxel centres. The last centre is at 1 - 0.0625 = 0.9375, so the
  // largest value is 1.9375 and not the 2 of the box's face.
  EXPECT_NEAR(OpenVdbFile(getFile("ramp.vdb"), {String(L"density")}).getMaxValue(0), 1.9375f, 1e-4f);
}

TEST(VolumeFileTest, InterpolatesBetweenVoxels) {
  auto const grid = LoadedGrid::load(getFile("ramp.vdb"), String(L"density"));
  using Type = OpenVdbFile::InterpolationType;
  EXPECT_NEAR(grid->getValue({0.3f, 0.1f, -0.4f}, Type::Linear), 1.3f, 1e-5f);
  EXPECT_NEAR(grid->getValue({0.3f, 0.1f, -0.4f}, Type::Cubic), 1.3f, 1e-5f);
  // (0.3 + 1) / 0.125 = 10.4, so the point lies in cell 10, whose centre is at -1 + 10.5 * 0.125 =
  // 0.3125.
  EXPECT_NEAR(grid->getValue({0.3f, 0.1f, -0.4f}, Type::Nearest), 1.3125f, 1e-5f);
  EXPECT_EQ(grid->getValue({1.01f, 0, 0}, Type::Nearest), 0);
}

TEST(VolumeFileTest, ReadsFilesThatHaveChanged) {
  namespace fs = std::filesystem;
  fs::path const name = fs::temp_directory_path() / ("changed_" + std::to_string(getpid()) + ".vdb");
  auto const open = [&](char const* content) {
    fs::copy_file(std::string(FIXTURES) + "/" + content, name, fs::copy_options::overwrite_existing);
    return OpenVdbFile(Kestal::Io::Path(String::fromUtf8(name.string())), {String(L"density")});
  };
  // Initialised from left to right: the even file is opened first, then overwritten by the ramp
  // under the same path. A reader that told files apart by path alone would give latter the values
  // of former.
  OpenVdbFile const former = open("even.vdb"), latter = open("ramp.vdb");
  fs::remove(name);
  EXPECT_NEAR(former.getMaxValue(0), 1, 1e-4f);
  EXPECT_NEAR(latter.getMaxValue(0), 1.9375f, 1e-4f);
}

// No way through the blocks misses a value.
TEST(VolumeFileTest, NamesTheLargestValueAlongRays) {
  auto const grid = LoadedGrid::load(getFile("smoke.vdb"), String(L"density"));
  Sampler random(0, 1, {}, 0);
  for (int ray = 0; ray < 200; ++ray) {
    Pos const numbers = random.next3(), others = random.next3();
    Pos const origin(numbers.x * 4 - 2, numbers.y * 4 - 2, numbers.z * 4 - 2);
    // Aims at a point between -0.5 and 0.5, so that the rays meet the grid. The direction is not
    // normalised: at = 1 is that point, and at = 2 lies as far behind it as the origin lies before
    // it.
    Dir const direction = vectorCast<Dir>(Pos(others.x - 0.5f, others.y - 0.5f, others.z - 0.5f) - origin);
    LoadedGrid::Stretch stretch;
    for (float at = 0; at < 2; at += 0.01f) {
      while (stretch.end <= at) {
        float const from = stretch.end;
        stretch = grid->getStretch(origin, direction, from);
        // A stretch that ended where it began would keep this loop from ever finishing.
        ASSERT_GT(stretch.end, from);
      }
      for (auto type : {OpenVdbFile::InterpolationType::Linear, OpenVdbFile::InterpolationType::Cubic})
        ASSERT_LE(grid->getValue(origin + vectorCast<Pos>(direction) * at, type), stretch.largestValue + 1e-5f);
    }
  }
}

TEST(VolumeFileTest, RefusesFilesCutAnywhere) {
  std::ifstream file(std::string(FIXTURES) + "/smoke.vdb", std::ios::binary);
  std::string const whole((std::istreambuf_iterator<char>(file)), {});
  std::string const name = testing::TempDir() + "cut.vdb";
  // Lengths go 0, 7, 14 and so on up to 1001, then on by 997: dense at the beginning, sparse after
  // it. The full length is never tried, since that file is valid.
  for (size_t length = 0; length < whole.size(); length += length < 1000 ? 7 : 997) {
    // The temporary stream is destroyed at the end of the statement, which flushes and closes the
    // file before it is read.
    std::ofstream(name, std::ios::binary).write(whole.data(), std::streamsize(length));
    EXPECT_THROW(getOpenVdbGridsInfo(Kestal::Io::Path(String::fromUtf8(name))), OpenVdbException) << length;
  }
  std::filesystem::remove(name);
}

// Numbers that may be the length of a block of values say that it is not packed and goes on to the file's end.
TEST(VolumeFileTest, SurvivesWrongLengths) {
  std::ifstream file(std::string(FIXTURES) + "/ramp.vdb", std::ios::binary);
  std::string const whole((std::istreambuf_iterator<char>(file)), {});
  std::string const name = testing::TempDir() + "damaged.vdb";
  auto const mayBeLength = [&](size_t place) {
    int64_t length = 0;
    std::memcpy(&length, &whole[place], sizeof(length));
    return length >= 1 && length <= 8192;
  };
  int refused = 0;
  // Strictly less, because the look at place + 1 below reads one byte more than the one at place.
  for (size_t place = 0; place + sizeof(int64_t) < whole.size(); ++place) {
    // One that reaches into the next would make that endless: the library then asks for more memory than there can be,
    // which sanitizers take for the program's end.
    if (!mayBeLength(place) || mayBeLength(place + 1)) continue;
    // Negative, and as large as the number of bytes behind the field: in a file of 1000 bytes, a
    // field at 200 gets 208 - 1000 = -792.
    int64_t const length = int64_t(place + sizeof(length)) - int64_t(whole.size());
    std::string damaged = whole;
    std::memcpy(&damaged[place], &length, sizeof(length));
    std::ofstream(name, std::ios::binary).write(damaged.data(), std::streamsize(damaged.size()));
    try {
      OpenVdbFile(Kestal::Io::Path(String::fromUtf8(name)), {String(L"density")});
    } catch (OpenVdbException const&) { ++refused; }
  }
  EXPECT_GE(refused, 8);  // one for each part of the ramp
  std::filesystem::remove(name);
}

TEST(VolumeFileTest, SamplesPointsWhereItIsDense) {
  auto const medium = makeEntity<VolumeGridMediumParams>();
  VolumeGridMediumParams::DataMapping density, white;
  density.enabled = white.enabled = true;
  density.grid = {1, String(L"density")};
  SampleInterpolationWithPaths files;
  files.firstSamplePath = getFile("ramp.vdb");
  BoundingBox<Pos> const box{{-1, -1, -1}, {1, 1, 1}};
  Stack<VolumeGridPreviewPointSampler::Point> points;
  VolumeGridPreviewPointSampler().samplePoints(medium, density, white, files, box, 0.25f, 7911, points);
  ASSERT_EQ(points.size(), 10000);
  // Of a density x + 1 the right half holds 1.5 of 2, three quarters. Independent points would
  // scatter by sqrt(10000 * 0.75 * 0.25) = 43, so the tolerance of 150 is about three and a half
  // deviations.
  int const right = int(std::ranges::count_if(points, [](auto const& point) { return point.position.x > 0; }));
  EXPECT_NEAR(right, 7500, 150);  // the density rises from 0 to 2
  EXPECT_EQ(points[0].color, Rgb(1, 1, 1));
}

// A box from -1 to 1 that holds a grid, before a white or a black sky.
class GridTest : public CoreTest {
 protected:
  using Params = VolumeGridMediumParams;

  GridTest() {
    medium = makeEntity<Params>();
    Params::DataMapping density;
    density.enabled = true;
    density.grid = {1, String(L"density")};
    medium->data.absorption = density;
  }
  // Replaces the whole setting, so a second file from an earlier call does not linger. The amount
  // is the share of the second file: 0.25 mixes three quarters of the first with one quarter of
  // the second.
  void setFiles(char const* first, char const* second = nullptr, float amount = 0) {
    SampleInterpolationWithPaths files;
    files.firstSamplePath = getFile(first);
    if (second) {
      files.secondSamplePath = getFile(second);
      files.value = SampleInterpolation::calculate(amount, 2, 0);
    }
    medium->data.sampleInterpolation = files;
  }
  // Led by its velocities from the picture's moment on.
  void letMove(float framesPerShutter = 1) {
    medium->data.motionBlurMode = Params::MotionBlurMode::VelocityBased;
    medium->data.velocityGrid = String(L"vel");
    Params::MotionBlurInterval interval;
    interval.end = framesPerShutter;
    medium->data.motionBlurInterval = interval;
  }
  void addBox(float half = 1) {
    auto box = makeEntity<TriangleObject>();
    TriangleObject::MbSnapshot snapshot;
    // Bits 0, 1 and 2 of the index choose the side in x, y and z, a set bit the negative one:
    // corner 6 is (half, -half, -half).
    for (int i = 0; i < 8; ++i)
      snapshot.vertices.appendItem({i & 1 ? -half : half, i & 2 ? -half : half, i & 4 ? -half : half});
    box->data.mbSnapshots.appendItem(snapshot);
    Stack<TriangleObject::Triangle> triangles;
    // Each row goes around one side in such a direction that its normals, by the right-hand rule,
    // point out of the box. The first row, for example, is the side at z = half.
    int const sides[6][4] = {{0, 1, 3, 2}, {4, 6, 7, 5}, {1, 5, 7, 3}, {0, 2, 6, 4}, {0, 4, 5, 1}, {2, 3, 7, 6}};
    for (auto const& side : sides) {
      triangles.push_back({{side[0], side[1], side[2]}});
      triangles.push_back({{side[0], side[2], side[3]}});
    }
    box->data.triangles.setItems(triangles);
    auto material = makeEntity<NativeMtlHandle>();
    // Black and fully transparent, so that the surface neither reflects nor blocks and the medium
    // alone changes the light.
    material->data.diffuse = MaterialMapSlot(Rgb());
    material->data.common.edit()->opacity = MaterialMapSlot(0.f);
    material->data.medium = EntityHolder<IMediumParams>(medium);
    add(*core, box, material);
  }
  // What a narrow view from there towards the centre shows.
  float look(Pos const& from, float sky, int passes = 64) {
    core->getSettings().set(Setting::PassLimit, passes);
    core->getScene().setEnvironment(ColorOrMap(Rgb(sky, sky, sky)), OpaqueHandle());
    // With so small an angle the picture covers practically one line through the centre, so its
    // mean can be compared with a value computed for a single ray.
    core->getScene().getCameraData().createPerspective(from, {}, Dir(0, 1, 0), 0.0005f, Handedness::Left);
    core->render();
    return getMean(read(*core)).g;
  }
  EntityHolder<Params> medium;
};

TEST_F(GridTest, WeakensLightByTheInterpolatedDensity) {
  // The optical depth of the interpolated values: at the faces they have fallen to a half.
  auto const integrate = [](Pos const& from, auto const& density) {
    float const distance = std::sqrt(dot(from, from));
    double sum = 0;
    // The midpoints of 40000 steps run from -2 to 2 along the line, farther than the half diagonal
    // sqrt(3) = 1.73 of the grid's box, so no part of it is missed.
    for (int i = -20000; i < 20000; ++i) {
      Pos const at = from * ((float(i) + 0.5f) * 1e-4f / distance);
      sum += density(at) * 1e-4;
    }
    return std::exp(-sum);
  };
  // Interpolation towards the empty neighbours: 1 up to the last centre at 0.9375, (1.0625 - 1) *
  // 8 = 0.5 at the face, and 0 beyond the box.
  auto const fade = [](float x) { return std::clamp((1.0625f - std::abs(x)) * 8, 0.f, 1.f) * (std::abs(x) <= 1); };
  auto const even = [&](Pos const& p) { return fade(p.x) * fade(p.y) * fade(p.z); };
  auto const ramp = [&](Pos const& p) { return even(p) * (std::clamp(p.x, -0.9375f, 0.9375f) + 1); };
  auto const turned = [&](Pos const& p) {
    // Cosine and sine of 30 degrees. The point is turned back about z into the grid's own axes.
    float const c = std::sqrt(0.75f), s = 0.5f;
    return ramp(Pos(c * p.x + s * p.y, c * p.y - s * p.x, p.z));
  };
  struct {
    char const* file;
    Pos from;
    std::function<float(Pos const&)> density;
  } const cases[] = {{"even.vdb", {0, 0, -5}, even},     {"even.vdb", {5, 5, -5}, even},
                     {"ramp.vdb", {5, 0, 0}, ramp},      {"ramp.vdb", {-5, 1, 2}, ramp},
                     {"turned.vdb", {4, 1, -5}, turned}, {"turned.vdb", {-3, 5, 1}, turned}};
  for (auto const& c : cases) {
    core->getScene().clear();
    setFiles(c.file);
    // The turned grid reaches 0.866 + 0.5 = 1.366 in x and y, so a box of half size 1 would cut
    // off its corners.
    addBox(1.5f);
    double const expected = integrate(c.from, c.density);
    EXPECT_NEAR(look(c.from, 1) / expected, 1, 0.01) << c.file << ' ' << c.from.x;
  }

  core->getScene().clear();
  setFiles("even.vdb", "ramp.vdb", 0.25f);
  addBox();
  Pos const from(5, 3, -5);
  // Densities are mixed before the exponential is taken; the mean of the two files' transmittances
  // would be larger.
  double const expected = integrate(from, [&](Pos const& p) { return 0.75f * even(p) + 0.25f * ramp(p); });
  EXPECT_NEAR(look(from, 1) / expected, 1, 0.01);
}

TEST_F(GridTest, GlowAddsUp) {
  setFiles("ramp.vdb");
  // Emission takes the mapping over before absorption is switched off; the other way round it
  // would get a disabled one.
  medium->data.emission = medium->data.absorption.get();
  medium->data.absorption.edit()->enabled = false;
  addBox();
  // Along x = 0 the ramp is 1. Between 0.9375 and 1 it averages 0.75 and so loses 0.0625 * 0.25 at
  // each end: 2 - 0.03125 = 1.96875.
  EXPECT_NEAR(look({0, 0, -5}, 0) / 1.96875f, 1, 0.01);  // less half of the outermost half voxels
}

TEST_F(GridTest, RendersWithoutUnreadableFiles) {
  setFiles("write-grids.py");
  addBox();
  EXPECT_NEAR(look({0, 0, -5}, 1, 1), 1, 0.01);
  Stack<LogMsg> const& messages = static_cast<TestLogger&>(*core->getLogger()).messages;
  EXPECT_EQ(std::ranges::count_if(messages,
                                  [](LogMsg const& message) {
                                    return message.kind == 55 && bool(StringView(message.text).find(L"write-grids.py"));
                                  }),
            1);
}

// The ball has moved halfway out of the view when the shutter closes: light is the mean over that time.
TEST_F(GridTest, VelocityBlursWhatMoves) {
  setFiles("smoke.vdb");
  addBox();
  // Shifting the camera and its target by x shows the still ball as if it had moved by -x.
  auto const getDepth = [&](float x) {
    core->getScene().getCameraData().createPerspective(Pos(x, 0, -5), Pos(x, 0, 0), Dir(0, 1, 0), 0.0005f,
                                                       Handedness::Left);
    core->render();
    return getMean(read(*core)).g;
  };
  core->getSettings().set(Setting::PassLimit, 64);
  core->getScene().setEnvironment(ColorOrMap(Rgb(1, 1, 1)), OpaqueHandle());
  float mean = 0;
  // The trapezoidal rule over five evenly spaced places: the ends count 0.125 and the three
  // between them 0.25, together 1.
  for (float x : {0.f, -0.1f, -0.2f, -0.3f, -0.4f}) mean += getDepth(x) * (x == 0 || x == -0.4f ? 0.125f : 0.25f);
  letMove(0.4f);
  core->getScene().clear();
  core->getScene().setEnvironment(ColorOrMap(Rgb(1, 1, 1)), OpaqueHandle());
  addBox();
  EXPECT_NEAR(getDepth(0) / mean, 1, 0.01);
}

TEST_F(GridTest, WhiteCloudsVanishInWhite) {
  setFiles("even.vdb");
  medium->data.scattering.edit()->enabled = true;
  // Scattering without loss amid uniform brightness changes nothing, so 1 is expected whether
  // light scatters rarely or very often.
  for (float density : {1.f, 10.f, 100.f}) {
    core->getScene().clear();
    medium->data.absorption.edit()->multiplier = density;
    addBox();
    EXPECT_NEAR(look({1, 2, -5}, 1), 1, 0.01) << density;
  }
}

TEST_F(GridTest, AVoxelFarAwayChangesNothingHere) {
  setFiles("even.vdb");
  // The same huge box both times, so that the grid file is the sole difference between the
  // pictures.
  addBox(3000);
  float const alone = look({5, 5, -5}, 1);
  core->getScene().clear();
  setFiles("far.vdb");
  addBox(3000);
  EXPECT_NEAR(look({5, 5, -5}, 1) / alone, 1, 0.01);
}

// It may come from anywhere, and some rays leave its box exactly through an edge, which nobody sees.
TEST_F(GridTest, MovingSmokeThatScattersLetsEveryRayOut) {
  setFiles("smoke.vdb");
  medium->data.scattering.edit()->enabled = true;
  letMove();
  addBox();
  core->getScene().setEnvironment(ColorOrMap(Rgb(1, 1, 1)), OpaqueHandle());
  core->getSettings().set(Setting::PassLimit, 60);
  // A larger picture and a wide view, unlike in look(): rays at many different angles are needed
  // to come upon the rare ones through an edge.
  core->getFrameBuffer().setSizeAndRegion({120, 90}, {{0, 0}, {120, 90}});
  core->getScene().getCameraData().createPerspective(Pos(0, 0, -6), {}, Dir(0, 1, 0), 0.9f, Handedness::Left);
  core->render();
  EXPECT_NEAR(getMean(read(*core)).g, 1, 0.01) << "white smoke in white surroundings";
}

TEST_F(GridTest, DenseSmokeGlowsAsBrightAsItsPlaces) {
  setFiles("even.vdb");
  medium->data.scattering.edit()->enabled = true;
  medium->data.scattering.edit()->multiplier = 0.01f;
  medium->data.emission.edit()->enabled = true;
  // The sky is black, so the light comes from the smoke itself, and it must stay at 1 while the
  // density grows ten thousand times.
  for (float density : {100.f, 1e4f, 1e6f}) {
    core->getScene().clear();
    medium->data.absorption.edit()->multiplier = density;
    addBox();
    EXPECT_NEAR(look({1, 2, -5}, 0), 1, 0.02) << density;
  }
}

// The places that a ray looks at on a way of 2 through a medium that could be denser than anything, as one whose
// texture leaves nothing of it.
static int countPlaces(float stepSize, bool isStopped) {
  struct Clear final : CompiledMedium {
    explicit Clear(float step) : stepSize(step) {}
    bool canScatter() const override { return true; }
    bool usesMaps() const override { return false; }
    bool hasDetails() const override { return true; }
    MediumValues evaluate(MaterialPoint const&) const override { return {}; }
    // Steps drawn from this bound alone would average 1e-12, which makes about 2e12 of them on a
    // way of 2.
    Stretch getStretch(Pos const&, Dir const&, float) const override { return {.largestExtinction = 1e12f}; }
    float getStepSize(Dir const&) const override { return stepSize; }
    float stepSize;
  } const medium(stepSize);
  FrozenScene const scene;
  CameraSample const camera;
  Sampler sampler(0, 1, {}, 0);
  MediumStack media;
  media.enter(-1, medium, {Hit(), {}, {}});
  std::atomic<bool> const stops{isStopped};
  MediumVisitor const visitor{scene, camera, RayType::normal, 0, sampler, true, false, stops};
  MediumWalk walk(visitor, media, {Pos(), 0, Dir(0, 0, 1)}, 0, 2);
  // Keeps an endless walk from hanging the test: counting stops here, and the upper limits in the
  // tests then fail.
  constexpr int TOO_MANY = 1000000;
  int places = 0;
  while (places < TOO_MANY && walk.next()) ++places;
  return places;
}

TEST(MediumWalkTest, ClearPlacesOfDenseMediaTakeNoMillionLooks) {
  int const places = countPlaces(0.1f, false);
  EXPECT_GT(places, 100) << "dense ones could hide between them";
  EXPECT_LT(places, 10000);
}

TEST(MediumWalkTest, LongWaysEndWithTheRender) {
  // 2 / 1e-4 = 20000 steps make this way long; with the flag set, the same way has to end within
  // 1000 places.
  EXPECT_GT(countPlaces(1e-4f, false), 10000);
  EXPECT_LT(countPlaces(1e-4f, true), 1001);
}

}
