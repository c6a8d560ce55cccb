// Plain lights of Tarv's in renders: the host's lights, shining as their tags say.
#include "conversion/scene/converters/Converters.h"
#include "lights/shaders/LightShaderFactory.h"
#include "nubrixcore/Scene.h"
#include "renderer/RenderFrameData.h"

namespace Conversion {

using Kestal::Nubrix::ManualRayLight;
using Kestal::Nubrix::MaterialPool;

namespace {

// The shader type is all that differs between point and parallel lights. The task keeps a mere
// reference to the light, so the light has to outlive it.
template<class Shader> class LightShaderTask final : public ImplicitTask {
 public:
  LightShaderTask(ManualRayLight const& light, MaterialPool* pool, BaseThread* thread)
      : ImplicitTask(pool, thread), mLight(light) {}

  bool convert(Kestal::Nubrix::IScene& scene) override {
    auto shader = Kestal::makeAutoPtr<Shader>(*mPool, *mLight.getLight());
    // The light gets a plain pointer while the scene becomes the owner. The order matters: after
    // the move below, the local pointer is empty and get() would give null.
    mLight.setNubrixShader(shader.get());
    scene.addLightShader(std::move(shader));
    return true;
  }

 private:
  ManualRayLight const& mLight;
};

}

// The tag isn't read here; the shader is built from the host's light alone.
ImplicitTaskPtr renderTarvPointLight(ManualRayLight const& light, BaseTag&, MaterialPool* pool, BaseThread* thread) {
  return Kestal::makeSharedPtr<LightShaderTask<Kestal::Nubrix::C4DLightShader>>(light, pool, thread);
}

ImplicitTaskPtr renderTarvParallelLight(ManualRayLight const& light, BaseTag&, MaterialPool* pool, BaseThread* thread) {
  return Kestal::makeSharedPtr<LightShaderTask<Kestal::Nubrix::C4DInfiniteLightShader>>(light, pool, thread);
}

}
