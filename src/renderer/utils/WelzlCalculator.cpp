/*
 * Computes a tight enclosing sphere by keeping a support set of up to four points that define the
 * current sphere. getMinimalSphere drops unusable points and shuffles the rest, then run scans
 * them from the back. A point found outside joins the support, the sphere is computed anew and the
 * scan restarts; a scan that reaches the front ends the search. Vectors are in double, while the
 * spheres are stored in float, so a small margin on the radius and a limit on the work guard
 * against rounding.
 */
#include "renderer/utils/WelzlCalculator.h"

#include <bit>
#include <cmath>
#include <utility>

namespace Kestal::Nubrix::GeometryUtils {

namespace {

// Added to each radius so that the points defining a sphere still pass `contains` after rounding
// to float.
constexpr double MARGIN = 1e-4;
// Cosine of about 0.81 degrees; three points that form a narrower angle are treated as lying on a
// line.
constexpr double COLLINEAR = 0.9999;

struct Vec {
  double x, y, z;
  Vec(double x, double y, double z) : x(x), y(y), z(z) {}
  Vec(Pos const& p) : x(p.x), y(p.y), z(p.z) {}
  Vec operator+(Vec const& o) const { return {x + o.x, y + o.y, z + o.z}; }
  Vec operator-(Vec const& o) const { return {x - o.x, y - o.y, z - o.z}; }
  Vec operator*(double f) const { return {x * f, y * f, z * f}; }
};
double dot(Vec const& a, Vec const& b) { return a.x * b.x + a.y * b.y + a.z * b.z; }
Vec cross(Vec const& a, Vec const& b) { return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x}; }
double length(Vec const& v) { return std::sqrt(dot(v, v)); }

Sphere makeSphere(Vec const& centre, Vec const& onSurface) {
  return {{float(centre.x), float(centre.y), float(centre.z)}, float(length(onSurface - centre) + MARGIN)};
}
bool contains(Sphere const& sphere, Vec const& p) {
  Vec const offset = p - sphere.centre;
  return dot(offset, offset) <= double(sphere.radius) * sphere.radius;
}

Sphere getSphere(Vec const& a, Vec const& b) { return makeSphere((a + b) * 0.5, a); }

// Works from the angle at b. Coinciding points get a cosine of 1 and so count as collinear, which
// avoids a division by zero.
Sphere getSphere(Vec const& a, Vec const& b, Vec const& c) {
  Vec const ab = a - b, cb = c - b;
  double const abLength = length(ab), cbLength = length(cb);
  double const cosine = abLength && cbLength ? dot(ab, cb) / (abLength * cbLength) : 1;
  if (std::abs(cosine) >= COLLINEAR) {
    // A negative cosine puts b between the others, so a and c span the sphere: for 0, 1 and 3 on
    // an axis the centre is 1.5. Otherwise b is an end, and the farther of a and c is its partner.
    if (cosine <= 0) return getSphere(a, c);
    return abLength <= cbLength ? getSphere(b, c) : getSphere(b, a);
  }
  Vec const normal = cross(ab, cb);
  // Circumcentre relative to b. With b at the origin, a = (2, 0, 0) and c = (0, 2, 0), the normal
  // is (0, 0, 4) and the result (1, 1, 0).
  Vec const fromB = (cross(normal, ab) * dot(cb, cb) + cross(cb, normal) * dot(ab, ab)) * (0.5 / dot(normal, normal));
  return makeSphere(b + fromB, b);
}

// Deterministic, so that the same points always give the same sphere.
void shuffle(Stack<Pos>& points) {
  uint64_t state = 1;
  for (int i = 0; i < points.size(); ++i) {
    state = state * 0x5851f42d4c957f2d + 1;
    // Folds upper bits of the state into 32 and rotates them by its top five bits, a count of 0 to
    // 31.
    uint32_t const random = std::rotr(uint32_t((state >> 45) ^ (state >> 27)), int(state >> 59));
    std::swap(points[i], points[int(random % uint32_t(points.size()))]);
  }
}

}

Sphere getMinimalSphere(Stack<Pos>& points) {
  // The caller's stack loses its NaN and infinite points too. Such a point would fail every
  // containment test.
  Stack<Pos> finite;
  for (Pos const& p : points)
    if (std::isfinite(p.x) && std::isfinite(p.y) && std::isfinite(p.z)) finite.push_back(p);
  points = std::move(finite);
  shuffle(points);
  Optional<Sphere> const sphere = Detail::WelzlCalculator(points).run();
  // Without a single finite point there is no sphere, and the default one of radius 0 is returned.
  return sphere ? *sphere : Sphere();
}

namespace Detail {

Optional<Sphere> WelzlCalculator::run() {
  // Counted in tests of a point. Shuffled points need some sixty each, a few many more; a search that goes on far
  // beyond that runs in circles.
  constexpr int SPHERE_WORK = 20;
  // For 100 points the budget is 100000; a scan that stops at index 90 has tested 10 points and
  // costs 10 + 20 = 30.
  int64_t workLeft = 500 * (int64_t(mPoints.size()) + 100);
  while (true) {
    calculateCurrentSphere();
    int i = mPoints.size() - 1;
    for (; i >= 0; --i) {
      // The scan has reached the newest support point, which leaves the set. mSphere stays as it
      // is, so earlier points are still tested against the sphere this point helped to define.
      if (!mSupport.empty() && mSupport.back() == i) {
        mSupport.pop_back();
        continue;
      }
      // Without a sphere, as on the first scan, the point counts as outside and becomes the first
      // support.
      if (!mSphere || !contains(*mSphere, mPoints[i])) break;
    }
    if (i < 0) break;
    workLeft -= mPoints.size() - i + SPHERE_WORK;
    if (workLeft < 0) {
      encloseAll();
      break;
    }
    // Four points already determine a sphere, so the newest one gives way to the point just found.
    if (mSupport.size() == 4) mSupport.pop_back();
    mSupport.push_back(i);
  }
  return mSphere;
}

// Rounding can keep a point outside for ever: the sphere reached grows around what it misses.
void WelzlCalculator::encloseAll() {
  // The centre stays and the radius only grows. A sphere exists here: only the first scan lacks
  // one, and a single scan cannot use up the budget.
  for (Pos const& point : mPoints)
    if (!contains(*mSphere, point)) mSphere = makeSphere(mSphere->centre, point);
}

void WelzlCalculator::calculateCurrentSphere() {
  auto point = [&](int i) -> Pos const& { return mPoints[mSupport[i]]; };
  switch (mSupport.size()) {
    case 0:
      mSphere.reset();
      break;
    case 1:
      mSphere = Sphere{point(0), float(MARGIN)};
      break;
    case 2:
      mSphere = getSphere(point(0), point(1));
      break;
    case 3:
      mSphere = getSphere(point(0), point(1), point(2));
      break;
    default:
      mSphere = calculateCircumsphere(point(0), point(1), point(2), point(3));
  }
}

Sphere WelzlCalculator::calculateCircumsphere(Pos const& a, Pos const& b, Pos const& c, Pos const& d) {
  // The smaller sphere through three of the points is enough when it holds the fourth.
  Sphere const triples[] = {getSphere(a, b, c), getSphere(a, b, d), getSphere(a, c, d), getSphere(b, c, d)};
  // others[i] is the point left out of triples[i].
  Pos const* const others[] = {&d, &c, &b, &a};
  Vec const ab = Vec(b) - a, ac = Vec(c) - a, ad = Vec(d) - a;
  double const volume = 2 * dot(ab, cross(ac, ad));
  double const scale = length(ab) * length(ac) * length(ad);
  // Compared with the product of the edge lengths, so the test for flatness does not depend on
  // size. Duplicate points give 0 > 0 and take the path below.
  if (std::abs(volume) > 1e-6 * scale) {
    Vec const fromA =
        (cross(ac, ad) * dot(ab, ab) + cross(ad, ab) * dot(ac, ac) + cross(ab, ac) * dot(ad, ad)) * (1 / volume);
    return makeSphere(Vec(a) + fromA, a);
  }
  Sphere const* smallest = nullptr;
  for (int i = 0; i < 4; ++i)
    if (contains(triples[i], *others[i]) && (!smallest || triples[i].radius < smallest->radius)) smallest = &triples[i];
  // If no triple holds its fourth point, the first is returned, and the scan in run finds whatever
  // lies outside.
  return smallest ? *smallest : triples[0];
}

}

}
