// What paths tell those that come after them.
#include "nubrixcore/src/basics/RunOnWorkers.h"
#include "nubrixcore/src/paths/PathTracer.h"

namespace Kestal::Nubrix {
namespace {

// Samples bring more light to a pixel than the screen can show, as long as their mean can be shown. So much more
// counts.
constexpr float BEYOND_WHITE = 4;

// Why pixels are noisy, from pairs of paths through the same one.
class NoiseCauses {
 public:
  void add(PathNotes const& a, PathNotes const& b, float white) {
    auto const compare = [](float a, float b, float most) {
      double const difference = std::min(a, most) - std::min(b, most);
      return difference * difference / 2;
    };
    if (!std::isfinite(a.light + b.light)) return;
    float const restOfA = a.light - a.lightBefore, restOfB = b.light - b.lightBefore;
    mAll += compare(a.light, b.light, white);
    mAllOfSamples += compare(a.light, b.light, white * BEYOND_WHITE);
    mBefore += compare(a.light, b.lightBefore + restOfA, white) + compare(b.light, a.lightBefore + restOfB, white);
    mAfter += compare(a.light, a.lightBefore + restOfB, white) + compare(b.light, b.lightBefore + restOfA, white);
    mSavedByGuide += (a.savedByGuide + b.savedByGuide) / 2;
    mRaysBefore += a.raysBefore + b.raysBefore;
    mRaysAfter += a.rays - a.raysBefore + b.rays - b.raysBefore;
  }
  void add(NoiseCauses const& other) {
    for (double NoiseCauses::*sum :
         {&NoiseCauses::mAll, &NoiseCauses::mAllOfSamples, &NoiseCauses::mBefore, &NoiseCauses::mAfter,
          &NoiseCauses::mSavedByGuide, &NoiseCauses::mRaysBefore, &NoiseCauses::mRaysAfter})
      this->*sum += other.*sum;
  }

  // How many ways on from the first rough surface leave the least noise for the same number of rays: the root of the
  // noise after it, divided by that before it, times the rays before it, divided by those after it. Even samples want a
  // power of two: n to 2 n ways pay where the square is above 2 n². It is a quarter more than it seems, since a pixel's
  // samples are more even before that surface than these pairs.
  int getBestWays() const {
    double const square = 1.25 * mAfter * mRaysBefore / std::max(mBefore * mRaysAfter, 1e-30);
    return square > 8 ? 4 : square > 2 ? 2 : 1;
  }
  // Asking the guide takes time, too. It promises most for rare bright paths, which few pixels see: its promise counts
  // by how much of the noise comes from other surfaces at all.
  bool isGuideUseful() const {
    constexpr double LEAST = 0.03;
    return mSavedByGuide * mAfter / 2 > LEAST * mAllOfSamples * mAll;
  }

 private:
  double mAll = 0, mAllOfSamples = 0;  // squared differences, with light up to white and beyond it
  double mBefore = 0, mAfter = 0;      // those due to the path up to its first rough surface, and to the rest; twice
  double mSavedByGuide = 0, mRaysBefore = 0, mRaysAfter = 0;
};

}

// ---- what a path tells ----

void PathTracer::beginLesson(Path const& path, Surface const& surface, Dir const& direction) {
  Pos const& place = surface.hit.position;
  Dir const &normal = surface.point.normal, local = Microfacet::Frame(normal).toLocal(direction);
  GuideTable const* const guide = mState.guide.find(place, normal);
  mOpenLessons.push_back({{place, uint8_t(Guide::getSide(normal)), uint8_t(GuideTable::getCell(local)), 0},
                          guide ? guide->getFactor(local) : 1,
                          MapMath::luminance(path.throughput),
                          MapMath::luminance(mResult.radiance)});
}

void PathTracer::finishNotes() {
  constexpr float MOST = 1e6f;
  PathNotes& notes = *mNotes;
  notes.light = MapMath::luminance(mResult.radiance);
  notes.rays = mResult.rays;
  if (notes.raysBefore == 0) {  // it met no rough surface
    notes.lightBefore = notes.light;
    notes.raysBefore = notes.rays;
  }
  for (auto& [lesson, frequency, throughput, lightBefore] : mOpenLessons) {
    float const seen = notes.light - lightBefore, light = seen / throughput;
    if (!std::isfinite(light)) continue;
    lesson.squaredLight = std::min(light * light / frequency, MOST);
    notes.lessons.push_back(lesson);
    // Drawn less often, it would have counted for more.
    float const most = mState.white * BEYOND_WHITE, guided = std::min(seen, most),
                unguided = std::min(seen * frequency, most);
    notes.savedByGuide += unguided * unguided / frequency - guided * guided;
  }
}

// ---- what is made of it ----

int64_t Integrator::learn(int64_t passes, Scheduler& scheduler, std::atomic<bool> const& cancelled) {
  FrozenScene const& scene = mState->scene;
  if (!scene.settings.indirectLight || !scene.settings.lightCalculation) return 0;

  // Three rounds, each guided by the ones before; the last one is the longest, and left out where guides are of no use.
  // Each part of the work begins in a place of its own in the picture, where paths meet the same things.
  constexpr int ROUNDS[] = {1, 1, 10}, ALL_ROUNDS = 12;
  constexpr int SIDE = 16, PARTS = SIDE * SIDE, LEAST = 2900, MOST = 35000;
  Pixel const size = scene.camera.getImageSize();
  int const paths = int(std::min<int64_t>(MOST, int64_t(size.x) * size.y * passes / (10 * ALL_ROUNDS)));
  if (paths < LEAST || paths <= mLearntPaths) return 0;
  mLearntPaths = paths;
  std::vector<Guide::Lesson> lessons[PARTS];
  std::atomic<int64_t> rays{0};
  for (int round = 0; round < int(std::size(ROUNDS)); ++round) {
    NoiseCauses causes[PARTS];
    runOnWorkers(scheduler, PARTS, 1, [&](int part) {
      std::vector<Float4> elements(mState->elements.getCount());
      SampleResult result;
      result.elements = elements.data();
      int64_t taken = 0;
      auto const follow = [&](Vector2 const& pixel, Sampler sampler, PathNotes& notes) {
        Vector2 const offset = sampler.next2();
        Vector2 const place{pixel.x + offset.x - 0.5f, pixel.y + offset.y - 0.5f};
        CameraSample camera;
        camera.pixel = {std::clamp(int(place.x), 0, size.x - 1), std::clamp(int(place.y), 0, size.y - 1)};
        if (!scene.camera.createSample(place, sampler, camera)) return false;
        PathTracer path(*mState, camera, sampler, result);
        path.take(notes);
        path.run();
        taken += result.rays;
        return true;
      };
      for (int i = 0; i < paths * ROUNDS[round] / PARTS / 2 && !cancelled; ++i) {
        Vector2 const random = Sampler(1, uint32_t(round), {part, -1}, uint32_t(i)).next2();
        Vector2 const pixel{(float(part % SIDE) + random.x) / SIDE * float(size.x),
                            (float(part / SIDE) + random.y) / SIDE * float(size.y)};
        PathNotes first{lessons[part]}, second{lessons[part]};
        if (follow(pixel, Sampler(0, uint32_t(round), {part, -2}, uint32_t(i)), first) &&
            follow(pixel, Sampler(0, uint32_t(round), {part, -3}, uint32_t(i)), second))
          causes[part].add(first, second, mState->white);
      }
      rays += taken;
    });
    if (cancelled) break;
    for (int part = 1; part < PARTS; ++part) causes[0].add(causes[part]);
    mState->roughWays = causes[0].getBestWays();
    if (round == 1 && !causes[0].isGuideUseful()) {
      mState->guide = {};
      break;
    }
    mState->guide.learn(lessons, scheduler);
  }
  return rays;
}

}
