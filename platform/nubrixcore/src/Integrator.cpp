/*
 * Runs path tracing for camera samples and keeps the state that the paths share: lights, render
 * elements, brightness limits, the media around the camera and a guide. The constructor builds
 * this state. learn() can then trace trial paths over the whole picture and hand their lessons to
 * the guide, while sample() traces one path and leaves its outcome in the result.
 */
#include "nubrixcore/src/Integrator.h"

#include "nubrixcore/src/PathTracer.h"
#include "nubrixcore/src/PostProcess.h"
#include "nubrixcore/src/RunOnWorkers.h"

namespace Kestal::Nubrix {
namespace {

// The media that the camera is inside of: objects whose first surface on the way out shows its back.
MediumStack findCameraMedia(FrozenScene const& scene) {
  MediumStack media;
  auto addMedium = [&](CompiledMaterial const& material, Hit const& hit, int instance) {
    if (material.medium) media.enter(instance, *material.medium, {hit, {}, {}});
  };
  Hit hit;
  if (scene.globalMedium) addMedium(*scene.globalMedium, hit, -1);

  if (!scene.materials->hasMedia()) return media;

  constexpr int MOST = 256;
  std::vector<int> met;
  Ray ray;
  ray.origin = scene.camera.getPosition();
  ray.direction = {0.5773503f, 0.5773503f, 0.5773503f};
  for (int i = 0; i < MOST && scene.geometry.trace(ray, hit); ++i) {
    // Only an object's first surface counts. A ray that starts inside a closed object meets its
    // back first; one that starts outside meets the front first, and the back it meets later must
    // not enter the medium.
    if (std::find(met.begin(), met.end(), hit.instance) == met.end()) {
      met.push_back(hit.instance);
      if (hit.backside) addMedium(scene.instances[hit.instance].getMaterial(hit.material), hit, hit.instance);
    }
    ray.minDistance = hit.distance + hit.epsilon;
  }
  return media;
}

}

// The lambda reads elements while the lights are being built, so that member has to be initialised
// before them.
Integrator::State::State(FrozenScene const& scene, ArrayView<RenderElementData const> elementData, Scheduler& scheduler,
                         std::atomic<bool> const& isStopped)
    : scene(scene),
      elements(scene, elementData),
      lights(
          scene,
          [this](OpaqueHandle const& source, bool isEnvironment) { return elements.getGroups(source, isEnvironment); },
          scheduler, isStopped),
      cameraMedia(findCameraMedia(scene)),
      branches(!scene.camera.drawsTimeOrLens()),
      isStopped(isStopped) {
  // The limits are meant for the picture as it is exposed.
  Flags<ColorUnMap> others = Flags(ColorUnMap::Lut) | ColorUnMap::ToneMapping;
  float white = scene.display ? scene.display->unMap({1, 1, 1}, others).getMean() : 1;
  // A clamp of 0 or less means no limit. With white at 4, a clamp of 10 gives 40.
  auto limit = [white](float clamp) { return clamp > 0 ? clamp * white : Ray::infinity; };
  clampDirect = limit(scene.settings.clampDirect);
  clampIndirect = limit(scene.settings.clampIndirect);
}

Integrator::Integrator(FrozenScene const& scene, ArrayView<RenderElementData const> elements, Scheduler& scheduler,
                       std::atomic<bool> const& cancelled)
    : mState(new State(scene, elements, scheduler, cancelled)) {}
Integrator::~Integrator() = default;

int Integrator::getLightCount() const { return mState->lights.getCount() + mState->scene.lightShaders.size(); }

int64_t Integrator::learn(int64_t passes, Scheduler& scheduler, std::atomic<bool> const& cancelled) {
  FrozenScene const& scene = mState->scene;
  if (!scene.settings.indirectLight || !scene.settings.lightCalculation) return 0;

  // Three rounds, each guided by the ones before and twice as long. Each part of the work begins in a place of its own
  // in the picture, where paths meet the same things.
  constexpr int SIDE = 16, PARTS = SIDE * SIDE, LEAST = 5000, MOST = 60000, ALL_ROUNDS = 7;
  Pixel const size = scene.camera.getImageSize();
  // The rounds take 1 + 2 + 4 = 7 shares, in all about a tenth of the picture's samples: 1920 by
  // 1080 with one pass gives 29622 paths for the first round.
  int const paths = int(std::min<int64_t>(MOST, int64_t(size.x) * size.y * passes / (10 * ALL_ROUNDS)));
  // A repeated call learns again only if more passes raise the share above that of the last time.
  if (paths < LEAST || paths <= mLearntPaths) return 0;
  mLearntPaths = paths;
  std::vector<Guide::Lesson> lessons[PARTS];
  std::atomic<int64_t> rays{0};
  for (int factor = 1; factor < ALL_ROUNDS; factor *= 2) {
    runOnWorkers(scheduler, PARTS, 1, [&](int part) {
      std::vector<Float4> elements(mState->elements.getCount());
      SampleResult result;
      result.elements = elements.data();
      int64_t taken = 0;
      for (int i = 0; i < paths * factor / PARTS && !cancelled; ++i) {
        Sampler sampler(1, uint32_t(factor), {part, -1}, uint32_t(i));
        Vector2 const random = sampler.next2();
        // Part 17 is column 1, row 1 of the grid: in a picture 1600 wide its x runs from 100 to
        // 200.
        Vector2 const place{(float(part % SIDE) + random.x) / SIDE * float(size.x),
                            (float(part / SIDE) + random.y) / SIDE * float(size.y)};
        CameraSample camera;
        camera.pixel = {std::min(int(place.x), size.x - 1), std::min(int(place.y), size.y - 1)};
        if (!scene.camera.createSample(place, sampler, camera)) continue;
        PathTracer path(*mState, camera, sampler, result);
        // Each part writes to its own list, so the workers need no lock.
        path.noteLessons(lessons[part]);
        path.run();
        taken += result.rays;
      }
      rays += taken;
    });
    // A cancelled round is incomplete, so its lessons are not handed on.
    if (cancelled) break;
    mState->guide.learn(lessons, scheduler);
  }
  return rays;
}

void Integrator::sample(CameraSample const& camera, Sampler& sampler, SampleResult& result) const {
  PathTracer(*mState, camera, sampler, result).run();
}

}
