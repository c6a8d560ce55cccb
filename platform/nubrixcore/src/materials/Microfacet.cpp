/*
 * Works out by numeric integration how much light glossy and fabric surfaces of each roughness
 * send on, and answers lookups from the resulting tables. The first lookup fills one shared
 * object, and threads that arrive meanwhile join in, one roughness at a time; later lookups only
 * read it. A lookup turns its arguments into places between table points and blends the
 * neighbours. Spacing when filling and mapping when looking up are inverse to each other, so both
 * must change together.
 */
#include "nubrixcore/src/materials/Microfacet.h"

#include <atomic>

namespace Kestal::Nubrix::Microfacet {
namespace {

constexpr int COSINES = 32, ALPHAS = 16, ETAS = 34, SAMPLES = 64;
constexpr float FIRST_ETA = -0.65f, LAST_ETA = 1;  // as (eta - 1) / (eta + 1); 0, which reflects nothing, has a place

// Steps of t are 1.65 / 33 = 0.05, so i = 13 falls on t = 0 with eta 1, and i = 17 on t = 0.2 with
// eta 1.5. The last point, t = 1, would divide by zero and becomes 100, which fresnel() takes for
// a full mirror.
float getEta(int i) {
  float t = FIRST_ETA + (LAST_ETA - FIRST_ETA) * float(i) / (ETAS - 1);
  return t >= 0.98f ? 100 : (1 + t) / (1 - t);
}
float cosineAt(int i) { return std::max(float(i) / (COSINES - 1), 0.004f); }
// Even steps in sqrt(alpha), which is why lookups pass that root.
float alphaAt(int i) { return std::max(float(i * i) / ((ALPHAS - 1) * (ALPHAS - 1)), 1e-4f); }

// A value between table points.
struct Place {
  int low;
  float part;
  // The last point belongs to the interval before it: x = 1 with 32 points gives low 30 and part
  // 1, so low + 1 stays inside the table.
  Place(float x, int count) {
    x = std::clamp(x, 0.f, 1.f) * float(count - 1);
    low = std::min(int(x), count - 2);
    part = x - float(low);
  }
};

class Tables {
 public:
  // The threads of a render fill them together when they first come here: a small picture would wait longer for one
  // than it takes itself.
  static Tables const& get() {
    if (!sTables.mAreFilled.load(std::memory_order_acquire)) sTables.fill();
    return sTables;
  }

  float ggx[COSINES * ALPHAS] = {}, ggxMeans[ALPHAS] = {}, sheen[COSINES * ALPHAS] = {};
  float fresnel[COSINES * ALPHAS * ETAS] = {}, facets[COSINES * ALPHAS * ETAS] = {};

 private:
  void fill() {
    // Each thread draws a roughness that no other has, so no two write the same entries, ggxMeans
    // included. Whoever finishes the last one publishes the tables; the others sleep in wait()
    // until then.
    for (int a = mBegun++; a < ALPHAS; a = mBegun++) {
      for (int c = 0; c < COSINES; ++c) {
        fillGlossy(c, a);
        fillSheen(c, a);
      }
      if (++mDone < ALPHAS) continue;
      mAreFilled = true;
      mAreFilled.notify_all();
    }
    mAreFilled.wait(false);
  }

  void fillGlossy(int c, int a) {
    constexpr int COUNT = SAMPLES * SAMPLES / 16;
    float cosine = cosineAt(c), alpha = alphaAt(a), sum = 0, sums[ETAS] = {}, all[ETAS] = {};
    Dir out(std::sqrt(1 - cosine * cosine), 0, cosine);
    for (int i = 0; i < COUNT; ++i) {
      // a rank-1 lattice
      Vector2 random((float(i) + 0.5f) / COUNT, float(i) * 0.61803399f - std::floor(float(i) * 0.61803399f));
      Dir half = sampleVisibleNormal(out, alpha, alpha, random), in = reflected(out, half);
      float weight = in.z > 0 ? getMaskingWeight(out, in, alpha, alpha) : 0;
      sum += weight;
      for (int e = 0; e < ETAS; ++e) {
        // The qualifier is needed: the table of the same name hides the function here.
        float mirrored = Microfacet::fresnel(dot(out, half), getEta(e));
        sums[e] += weight * mirrored;
        all[e] += mirrored;
      }
    }
    ggx[c * ALPHAS + a] = sum / COUNT;
    float const width = c == 0 || c == COSINES - 1 ? 0.5f : 1;
    // Trapezoid rule for the integral of 2 x cosine x albedo; an albedo of 1 throughout would add
    // up to 1.
    ggxMeans[a] += sum / COUNT * 2 * float(c) * width / ((COSINES - 1) * (COSINES - 1));
    for (int e = 0; e < ETAS; ++e) {
      fresnel[(c * ALPHAS + a) * ETAS + e] = sum > 0 ? sums[e] / sum : 1;
      facets[(c * ALPHAS + a) * ETAS + e] = all[e] / COUNT;
    }
  }

  // Most of the sheen lies near the edge, and so do the points.
  void fillSheen(int c, int a) {
    float edge = cosineAt(c), cosine = edge * edge, sum = 0;
    float roughness = std::pow(LEAST_SHEEN_ROUGHNESS, 1 - float(a) / (ALPHAS - 1));
    Dir out(std::sqrt(1 - cosine * cosine), 0, cosine);
    for (int i = 0; i < 16; ++i)
      for (int j = 0; j < 16; ++j) {
        // Samples are even in t = sqrt(z), which brings in the factor 2t. The angle covers half
        // the circle, and the factor 2 after the loops makes it whole.
        float t = (i + 0.5f) / 16, z = t * t, r = std::sqrt(1 - z * z), angle = PI * (j + 0.5f) / 16;
        Dir in(r * std::cos(angle), r * std::sin(angle), z);
        sum += getSheenValue(cosine, z, normalized(in + out).z, roughness) * z * 2 * t;
      }
    sheen[c * ALPHAS + a] = sum * 2 * PI / 256;
  }

  std::atomic<int> mBegun = 0, mDone = 0;
  std::atomic<bool> mAreFilled = false;
  static Tables sTables;
};
constinit Tables Tables::sTables;

float interpolate(float const* table, Place const& c, Place const& a, int stride = 1, int offset = 0) {
  auto at = [&](int i, int j) { return table[((c.low + i) * ALPHAS + a.low + j) * stride + offset]; };
  float low = at(0, 0) * (1 - a.part) + at(0, 1) * a.part, high = at(1, 0) * (1 - a.part) + at(1, 1) * a.part;
  return low * (1 - c.part) + high * c.part;
}

}

float getGgxAlbedo(float cosine, float alpha) {
  return interpolate(Tables::get().ggx, {cosine, COSINES}, {std::sqrt(alpha), ALPHAS});
}

float getMeanGgxAlbedo(float alpha) {
  Place const a(std::sqrt(alpha), ALPHAS);
  float const* const means = Tables::get().ggxMeans;
  return means[a.low] * (1 - a.part) + means[a.low + 1] * a.part;
}

namespace {

float findFresnel(float const* table, float cosine, float alpha, float eta) {
  if (eta >= 100) return 1;
  if (alpha < 1e-3f) return fresnel(cosine, eta);
  Place c(cosine, COSINES), a(std::sqrt(alpha), ALPHAS);
  Place e(((eta - 1) / (eta + 1) - FIRST_ETA) / (LAST_ETA - FIRST_ETA), ETAS);
  return interpolate(table, c, a, ETAS, e.low) * (1 - e.part) + interpolate(table, c, a, ETAS, e.low + 1) * e.part;
}

}

float getMeanFresnel(float cosine, float alpha, float eta) {
  return findFresnel(Tables::get().fresnel, cosine, alpha, eta);
}
float getFacetFresnel(float cosine, float alpha, float eta) {
  return findFresnel(Tables::get().facets, cosine, alpha, eta);
}

float getSheenAlbedo(float cosine, float roughness) {
  static float const range = std::log(LEAST_SHEEN_ROUGHNESS);
  // Inverts the spacing of fillSheen: roughness 0.05 gives place 0, about 0.22 gives 0.5, and 1
  // gives 1.
  float place = 1 - std::log(std::max(roughness, LEAST_SHEEN_ROUGHNESS)) / range;
  return interpolate(Tables::get().sheen, {std::sqrt(cosine), COSINES}, {place, ALPHAS});
}

}
