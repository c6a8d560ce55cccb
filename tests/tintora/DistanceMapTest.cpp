/*
 * Checks the distances that `DistanceMap` shows against ones worked out by hand or by formula: for
 * single triangles, segments and points, for a closed box, and for the blend between the near and
 * the far distance. The fixture keeps one map and one context. A test changes the map's data,
 * calls `invalidatePreparation` and then evaluates, which prepares the map again; without that
 * call the map could still answer from its former data.
 */
#include <gtest/gtest.h>

#include <random>

#include "tintora/DistanceMap.h"
#include "tintora/testing/FixedShadeContext.h"

namespace Kestal {
namespace {

// Shows the distance to a geometry as the colour's brightness.
class DistanceMapTest : public testing::Test {
 protected:
  static constexpr float FAR = 100;
  DistanceMapTest() { map->data.farDistance = FAR; }
  float evaluate(WorldPos const& point) {
    context.worldPosition = point;
    map->ensurePrepared();
    return map->evalMonoImpl(context, nullptr).value;
  }
  // Turns the shown value back into a distance: 0.07 is 7. This holds while the map blends from 0
  // to `FAR`; a test with other distances has to use `evaluate`.
  float measure(WorldPos const& point) { return evaluate(point) * FAR; }

  // Of many small triangles that show their fronts to the world.
  void addBox(Pos const& centre, float half) {
    constexpr int PARTS = 8;
    Stack<TriangleGeometry> triangles;
    for (float side : {-1.f, 1.f})
      for (int axis = 0; axis < 3; ++axis)
        for (int part = 0; part < PARTS * PARTS; ++part) {
          auto const getCorner = [&](int i, int j) {
            // `side` also mirrors this direction. Without it the triangles on one of two opposite
            // faces would be wound the wrong way and show their backs.
            float const a = side * (2.f * float(part % PARTS + i) / PARTS - 1);
            float const v[] = {side * half, a * half, (2.f * float(part / PARTS + j) / PARTS - 1) * half};
            // Shifts the axes round: for axis 1, v[2], v[0] and v[1] become x, y and z. A cyclic
            // shift keeps the winding, which swapping two axes would turn over.
            return centre + Pos(v[(3 - axis) % 3], v[(4 - axis) % 3], v[(5 - axis) % 3]);
          };
          Pos const a = getCorner(0, 0), b = getCorner(1, 0), c = getCorner(1, 1), d = getCorner(0, 1);
          // Two triangles for each square make 6 * 64 * 2 = 768 for the box.
          triangles.push_back({a, b - a, c - a});
          triangles.push_back({c, d - c, a - c});
        }
    map->data.geometry.setItems(ArrayView<TriangleGeometry const>(triangles));
  }

  EntityHolder<DistanceMap> const map = makeEntity<DistanceMap>();
  FixedShadeContext context;
};

TEST_F(DistanceMapTest, MeasuresTrianglesSegmentsAndPoints) {
  struct {
    char const* name;
    // A corner and two edges from it. With one edge of zero length it is a segment, with two a
    // point.
    TriangleGeometry item;
    WorldPos point;
    double distance;
  } const CASES[] = {
      {"over a triangle", {{0, 0, 0}, {10, 0, 0}, {0, 10, 0}}, {2, 2, 7}, 7},
      {"beside its edge", {{0, 0, 0}, {10, 0, 0}, {0, 10, 0}}, {10, 10, 0}, std::sqrt(50)},
      {"beyond its corner", {{0, 0, 0}, {10, 0, 0}, {0, 10, 0}}, {-3, -4, 0}, 5},
      {"beside a segment", {{0, 0, 0}, {0, 0, 0}, {10, 0, 0}}, {5, 0, 3}, 3},
      {"beyond its end", {{0, 0, 0}, {0, 0, 0}, {10, 0, 0}}, {13, 4, 0}, 5},
      {"from a point", {{1, 1, 1}, {0, 0, 0}, {0, 0, 0}}, {1, 1, 21}, 20},
      {"from a triangle without area", {{0, 0, 0}, {10, 0, 0}, {20, 0, 0}}, {15, 0, 6}, 6},
      {"out of reach", {{0, 0, 0}, {0, 0, 0}, {0, 0, 0}}, {0, 500, 0}, FAR},
  };
  for (auto const& test : CASES) {
    map->data.geometry.setItems(ArrayView<TriangleGeometry const>(&test.item, 1));
    map->invalidatePreparation();
    EXPECT_NEAR(measure(test.point), test.distance, 0.0001 * test.distance) << test.name;
  }
}

// Against the formulas for a box, far from the origin and with points near its edges.
TEST_F(DistanceMapTest, KnowsDistanceAndSideOfABox) {
  constexpr float HALF = 10;
  Pos const centre(300, -200, 500);
  addBox(centre, HALF);
  // Shown at full weight this reads as -1 * `FAR` = -100, which no real distance can be mistaken
  // for.
  map->data.insideColor = ColorOrMap(Rgb(-1, -1, -1));
  std::mt19937 random(1);
  std::uniform_real_distribution<float> place(-2 * HALF, 2 * HALF);
  for (bool useInside : {false, true})
    for (auto mode : {DistanceMap::InsideDetectionMode::NearestFacing, DistanceMap::InsideDetectionMode::RayParity}) {
      map->data.useInside = useInside;
      map->data.insideMode = mode;
      map->invalidatePreparation();
      int wrong = 0, inside = 0;
      for (int i = 0; i < 20000; ++i) {
        Pos const p(place(random), place(random), place(random));
        // For p = (13, 14, 0) this is (3, 4, -10), so `depth` is -4 and `outside` is 5. For p =
        // (7, 0, 0) it is (-3, -10, -10), so `depth` is 3, positive inside the box.
        Pos const over(std::abs(p.x) - HALF, std::abs(p.y) - HALF, std::abs(p.z) - HALF);
        float const depth = -std::max({over.x, over.y, over.z});
        float const outside = getLength(Pos(std::max(over.x, 0.f), std::max(over.y, 0.f), std::max(over.z, 0.f)));
        // So close to the surface, rounding at coordinates of some hundreds may decide the side.
        if (std::abs(depth) < 0.01f) continue;
        float const shown = measure(vectorCast<WorldPos>(centre + p));
        inside += depth > 0;
        float const expected = depth < 0 ? outside : useInside ? -FAR : depth;
        // Written as a negated comparison, so that NaN counts as wrong too.
        wrong += !(std::abs(shown - expected) <= 0.001f * std::abs(expected) + 0.0001f);
      }
      EXPECT_EQ(wrong, 0) << useInside << int(mode);
      // An eighth of the places, about 2500, lies inside. The bound makes sure that the inside was
      // tested at all.
      EXPECT_GT(inside, 1000);
    }
}

TEST_F(DistanceMapTest, BlendsBetweenItsDistances) {
  // It lies at the origin, so the z of the evaluated point is its distance.
  TriangleGeometry const point;
  map->data.geometry.setItems(ArrayView<TriangleGeometry const>(&point, 1));
  struct {
    char const* name;
    // `scale` acts on both distances: 20 and 60 become 10 and 30, so at 20 the value is (20 - 10)
    // / (30 - 10) = 0.5. The other way round, 30 gives (30 - 60) / (20 - 60) = 0.75.
    float from, to, scale, distance, value;
  } const CASES[] = {{"between", 20, 60, 1, 30, 0.25f},
                     {"nearer", 20, 60, 1, 10, 0},
                     {"farther", 20, 60, 1, 70, 1},
                     {"scaled", 20, 60, 0.5f, 20, 0.5f},
                     {"the other way round", 60, 20, 1, 30, 0.75f},
                     {"before a border", 50, 50, 1, 49, 0},
                     {"after a border", 50, 50, 1, 51, 1},
                     {"no distances", 0, 0, 1, 0, 1}};
  for (auto const& test : CASES) {
    map->data.nearDistance = test.from;
    map->data.farDistance = test.to;
    map->data.modulation = ColorOrMap(Rgb(test.scale, test.scale, test.scale));
    map->invalidatePreparation();
    EXPECT_NEAR(evaluate({0, 0, test.distance}), test.value, 1e-5) << test.name;
  }
  // Where there is nothing to measure, everything is far away.
  context.isolatedMapRenderStrict = true;
  EXPECT_EQ(evaluate({}), 1);
  context.isolatedMapRenderStrict = false;
  map->data.geometry.setItems({});
  map->invalidatePreparation();
  EXPECT_EQ(evaluate({}), 1);
}

}
}
