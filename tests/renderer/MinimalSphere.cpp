/*
 * Checks the smallest sphere around a set of points in two ways. Small sets are compared with
 * centres and radii known beforehand; large or degenerate ones have no such answer, so there the
 * farthest point must lie nearly on the sphere. Distances are taken in double and the scattered
 * points come from a fixed seed, so that measuring adds little error and a failure can be
 * repeated.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <random>

#include "renderer/utils/WelzlCalculator.h"

using namespace Kestal;
using Nubrix::GeometryUtils::getMinimalSphere;
using Nubrix::GeometryUtils::Sphere;

namespace {

double getDistance(Sphere const& sphere, Pos const& p) {
  return std::hypot(double(p.x) - sphere.centre.x, double(p.y) - sphere.centre.y, double(p.z) - sphere.centre.z);
}

Stack<Pos> scatter(int count, float offset, float size) {
  std::mt19937 random(7);
  std::uniform_real_distribution<float> place(offset - size, offset + size);
  Stack<Pos> points;
  for (int i = 0; i < count; ++i) points.push_back(Pos(place(random), place(random), place(random)));
  return points;
}

}

TEST(MinimalSphere, IsTheSmallest) {
  // The radius comes out this much larger than the exact one, except for the empty set, whose
  // radius is 0.
  constexpr float MARGIN = 1e-4f;
  struct {
    Stack<Pos> points;
    Pos centre;
    float radius;
  } cases[] = {
      {{}, {0, 0, 0}, 0},
      {{{3, 4, 5}}, {3, 4, 5}, MARGIN},
      {{{-1, 0, 0}, {1, 0, 0}}, {0, 0, 0}, 1 + MARGIN},
      {{{0, 0, 0}, {1, 0, 0}, {3, 0, 0}}, {1.5f, 0, 0}, 1.5f + MARGIN},
      {{{0, 0, 0}, {4, 0, 0}, {2, 1, 0}}, {2, 0, 0}, 2 + MARGIN},
      {{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}, {0, 0, 1}, {1, 0, 1}, {0, 1, 1}, {1, 1, 1}},
       {0.5f, 0.5f, 0.5f},
       std::sqrt(0.75f) + MARGIN},
  };
  for (auto& [points, centre, radius] : cases) {
    Sphere const sphere = getMinimalSphere(points);
    EXPECT_NEAR(getDistance(sphere, centre), 0, 2e-4) << points.size() << " points";
    EXPECT_NEAR(sphere.radius, radius, 2e-4) << points.size() << " points";
  }
}

TEST(MinimalSphere, EndsAndEnclosesWhateverItGets) {
  constexpr float NOT_A_NUMBER = std::numeric_limits<float>::quiet_NaN(),
                  INFINITE = std::numeric_limits<float>::infinity();
  Stack<Pos> equal, ring, odd = scatter(100, 0, 1);
  for (int i = 0; i < 1000; ++i) {
    equal.push_back(Pos(1e7f, 1e7f, 1e7f));
    // Near 1e6 floats are 0.0625 apart, so these points lie on a common circle only roughly. Near
    // 1e7, where the equal points are, the distance is 1.
    ring.push_back(Pos(1e6f + 100 * std::cos(float(i)), 1e6f + 100 * std::sin(float(i)), 1e6f));
  }
  odd.push_back(Pos(NOT_A_NUMBER, 0, 0));
  odd.push_back(Pos(0, INFINITE, 0));
  for (Stack<Pos> points :
       {equal, ring, odd, scatter(100000, 0, 50), scatter(1000, 1e7f, 30), scatter(1000, 0, 1e18f)}) {
    Sphere const sphere = getMinimalSphere(points);
    ASSERT_TRUE(std::isfinite(sphere.radius));
    double farthest = 0;
    // A distance that is not a number leaves `farthest` as it was, since std::max then returns its
    // first argument.
    for (Pos const& point : points) farthest = std::max(farthest, getDistance(sphere, point));
    EXPECT_LE(farthest, sphere.radius * (1 + 1e-6));
    // The fixed part is for tiny spheres: for equal points `farthest` can be 0, and a radius of up
    // to about 2e-4 still passes.
    EXPECT_GE(farthest, sphere.radius * (1 - 1e-3) - 2e-4);
  }
}
