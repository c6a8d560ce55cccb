/*
 * Prepares what all camera paths share, then traces each camera sample with a PathTracer of its
 * own. The constructor builds one State: the element plan comes before the light tables, which ask
 * it for groups, and the media around the camera are found by tracing through the scene. The clamp
 * limits come last, since they are scaled by the display's white.
 */
#include "nubrixcore/src/paths/Integrator.h"

#include "nubrixcore/src/frame/PostProcess.h"
#include "nubrixcore/src/paths/PathTracer.h"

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

  // Without a material that holds a medium, tracing could find nothing more.
  if (!scene.materials->hasMedia()) return media;

  constexpr int MOST = 256;
  std::vector<int> met;
  Ray ray;
  ray.origin = scene.camera.getPosition();
  // Any direction of length one will do, as a closed surface around the camera is crossed
  // whichever way the ray goes.
  ray.direction = {0.5773503f, 0.5773503f, 0.5773503f};
  for (int i = 0; i < MOST && scene.geometry.trace(ray, hit); ++i) {
    if (std::find(met.begin(), met.end(), hit.instance) == met.end()) {
      // Noted whichever side shows, so an object ahead of the camera, met at its front first,
      // isn't taken for a surrounding one when its back follows.
      met.push_back(hit.instance);
      if (hit.backside) addMedium(scene.instances[hit.instance].getMaterial(hit.material), hit, hit.instance);
    }
    // The origin stays put; only the start moves past this hit, or the same surface would be met
    // again.
    ray.minDistance = hit.distance + hit.epsilon;
  }
  return media;
}

}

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
  white = scene.display ? scene.display->unMap({1, 1, 1}, others).getMean() : 1;
  // Zero or less turns a limit off; a clamp of 10 with a white of 2 gives 20.
  auto limit = [this](float clamp) { return clamp > 0 ? clamp * white : Ray::infinity; };
  clampDirect = limit(scene.settings.clampDirect);
  clampIndirect = limit(scene.settings.clampIndirect);
}

Integrator::Integrator(FrozenScene const& scene, ArrayView<RenderElementData const> elements, Scheduler& scheduler,
                       std::atomic<bool> const& cancelled)
    : mState(new State(scene, elements, scheduler, cancelled)) {}
Integrator::~Integrator() = default;

int Integrator::getLightCount() const { return mState->lights.getCount() + mState->scene.lightShaders.size(); }

void Integrator::sample(CameraSample const& camera, Sampler& sampler, SampleResult& result) const {
  PathTracer(*mState, camera, sampler, result).run();
}

}
