#include <gtest/gtest.h>

#include "kestal/Geometry.h"
#include "nubrixcore/src/basics/Sampler.h"
#include "nubrixcore/src/lights/SkyTable.h"

namespace Kestal::Nubrix {
namespace {

// The light of a spot whose whole gives 1. Looks are averages, as images give them.
float getSpot(float aside, float radius, float width) {
  float const reach = std::max(radius, width);
  return std::max(1 - aside / reach, 0.f) * 3 / (float(M_PI) * reach * reach);
}

// A sky of 1 with a sun that gives so many times its light.
struct SunnySky {
  Dir toSun;
  float radius, light = 9;
  float getLight(Dir const& direction, float width) const {
    return 1 + light * 4 * float(M_PI) * getSpot(getLength(direction - toSun), radius, width);
  }
};

TEST(SkyTableTest, FindsEverySun) {
  constexpr float HALF_DEGREE = 0.0044f, PIXEL = 0.0008f;  // of 8192 columns
  struct Case {
    char const* name;
    SunnySky sky;
    int columns = 512;
  } const cases[] = {{"sun", {{0.48f, 0.64f, 0.6f}, HALF_DEGREE}},
                     {"one pixel", {{0.48f, 0.64f, -0.6f}, PIXEL}},
                     {"as bright as its sky", {{0.48f, 0.64f, 0.6f}, HALF_DEGREE, 1}},
                     {"overhead", {{0, 1, 0}, HALF_DEGREE}},
                     {"overhead in a coarse table", {{0, 1, 0}, HALF_DEGREE}, 256},
                     {"where the columns begin", {{0.8f, 0.6f, 0}, PIXEL}}};
  Scheduler scheduler(2);
  std::atomic<bool> cancelled = false;
  for (auto const& [name, sky, columns] : cases) {
    SkyTable table;
    table.build(
        columns, [&sky](Dir const& d, float width) { return sky.getLight(d, width); }, scheduler, cancelled);
    constexpr int PIXELS = 1000, SAMPLES = 16, COUNT = PIXELS * SAMPLES;
    double sum = 0, squares = 0;  // of the pixels, which see the sun alone
    int disagreements = 0;
    for (int i = 0; i < PIXELS; ++i) {
      double pixel = 0;
      for (int sample = 0; sample < SAMPLES; ++sample) {
        Sampler sampler(1, 1, {i, 0}, uint32_t(sample));
        float density;
        Dir const direction = table.sample(sampler.next3(), density);
        disagreements += std::abs(table.getDensity(direction) / density - 1) > 0.01;
        pixel += (sky.getLight(direction, 0) - 1) / density / (4 * M_PI) / SAMPLES;
      }
      sum += pixel / PIXELS;
      squares += pixel * pixel / PIXELS;
    }
    EXPECT_LT(disagreements, COUNT / 100) << name << ": only where rounding takes a direction to the next cell";
    EXPECT_NEAR(sum / sky.light, 1, 0.02) << name;
    EXPECT_LT(std::sqrt(squares / (sum * sum) - 1), 0.04) << name << ", noise";
  }
}

// Nearly all samples are for what is brightest then. What rays meet of a lamp must not count for much.
TEST(SkyTableTest, LampsDoNotSparkleBesideTheMoon) {
  constexpr float STEP = float(M_PI) / 20, HEIGHT = 0.06f, RADIUS = 0.004f, BRIGHTNESS = 400, RAYS = 0.3f;
  SunnySky const moonlight{{0.48f, 0.64f, 0.6f}, 0.0044f};
  auto const getLight = [&](Dir const& d, float width) {
    float const angle = std::round(std::atan2(d.z, d.x) / STEP) * STEP;
    float const aside = getLength(d - Dir(std::cos(angle), HEIGHT, std::sin(angle)));
    return 0.01f * moonlight.getLight(d, width) + BRIGHTNESS * RADIUS * RADIUS * getSpot(aside, RADIUS, width);
  };
  Scheduler scheduler(2);
  std::atomic<bool> cancelled = false;
  SkyTable table;
  table.build(512, getLight, scheduler, cancelled);
  table.divideSamples(true);
  double light = 0, sparkling = 0;
  constexpr int COLUMNS = 10000, ROWS = 20;
  for (int i = 0; i < COLUMNS * ROWS; ++i) {
    float const up = HEIGHT + RADIUS * (2 * float(i / COLUMNS) / ROWS - 1);
    Dir const d = SkyTable::getDirection(float(i % COLUMNS) / COLUMNS, std::acos(up) / float(M_PI));
    float const seen = getLight(d, 0), counted = seen / (table.getDensity(d) + RAYS);
    light += seen;
    if (counted > 10) sparkling += seen;
  }
  EXPECT_LT(sparkling / light, 0.04);
}

// Rays that go on from surfaces find an even sky, but rarely a window in it.
TEST(SkyTableTest, WindowsBesideSunsAreNotLeftToRays) {
  SunnySky const sunlight{{0.48f, 0.64f, 0.6f}, 0.0044f, 0.2f};
  Dir const toWindow(0.48f, 0.64f, -0.6f);
  Scheduler scheduler(2);
  std::atomic<bool> cancelled = false;
  for (bool const hasWindow : {false, true}) {
    SkyTable table;
    table.build(
        512,
        [&](Dir const& d, float width) {
          return sunlight.getLight(d, width) + (hasWindow && getLength(d - toWindow) < 0.1f ? 24 : 0);
        },
        scheduler, cancelled);
    table.divideSamples(true);
    EXPECT_EQ(table.getDensity(toWindow) > 0.3f, hasWindow);
  }
}

// A pixel of a coarse panorama that was tilted: its faint corners reach into cells that see nothing of it elsewhere.
TEST(SkyTableTest, CornersOfPixelsDoNotSparkle) {
  constexpr float PIXEL = 0.0123f, RAYS = 0.3f;
  Dir const toSun(0.48f, 0.64f, 0.6f), right(0.8f, 0, -0.6f - 0.04f), up(-0.6f, 0.76f, -0.25f);
  auto const getLight = [&](Dir const& d, float) {
    float const x = std::abs(dot(d - toSun, right)) / PIXEL, y = std::abs(dot(d - toSun, up)) / PIXEL;
    bool const isThere = dot(d, toSun) > 0;
    return 0.2f + (isThere ? std::max(1 - x, 0.f) * std::max(1 - y, 0.f) * float(M_PI) / (PIXEL * PIXEL) : 0);
  };
  Scheduler scheduler(2);
  std::atomic<bool> cancelled = false;
  SkyTable table;
  table.build(256, getLight, scheduler, cancelled);
  table.divideSamples(true);
  double light = 0, sparkling = 0;
  constexpr int STEPS = 400;
  for (int i = 0; i < STEPS * STEPS; ++i) {
    float const x = float(i % STEPS) / STEPS * 4 - 2, y = float(i / STEPS) / STEPS * 4 - 2;
    Dir const place = toSun + right * (x * PIXEL) + up * (y * PIXEL), d = place * (1 / getLength(place));
    float const seen = getLight(d, 0);
    light += seen;
    if (seen / (table.getDensity(d) + RAYS) > 10) sparkling += seen;
  }
  EXPECT_LT(sparkling / light, 1e-4);
}

// Computed skies answer for a point, not for what is around it.
TEST(SkyTableTest, FindsComputedSunsOfHalfADegree) {
  constexpr float RADIUS = 0.0044f;
  Scheduler scheduler(2);
  std::atomic<bool> cancelled = false;
  for (int i = 0; i < 20; ++i) {
    Dir const toSun = SkyTable::getDirection(float(i) * 0.123f, 0.1f + float(i) * 0.0173f);
    SkyTable table;
    table.build(
        256, [&](Dir const& d, float) { return getLength(d - toSun) < RADIUS ? 4 / (RADIUS * RADIUS) : 1; }, scheduler,
        cancelled);
    EXPECT_NEAR(table.getMean(), 2, 0.02) << i;
  }
}

TEST(SkyTableTest, LooksForNothingInEvenSkies) {
  // The rest of the sky shows the second light. What is left of a glow that fades out counts as black.
  constexpr std::pair<float, float> cases[] = {{0, 0}, {1e-42f, 0}, {1, 1}};
  Scheduler scheduler(2);
  std::atomic<bool> cancelled = false;
  for (auto const& [overhead, elsewhere] : cases)
    for (int const columns : {256, 512}) {
      std::atomic<int> looks = 0;
      SkyTable table;
      table.build(
          columns, [&](Dir const& d, float) { return ++looks, d.y > 0.999f ? overhead : elsewhere; }, scheduler,
          cancelled);
      EXPECT_LE(looks, 512 * 256 * 4) << overhead << " in " << columns;
    }
}

}
}
