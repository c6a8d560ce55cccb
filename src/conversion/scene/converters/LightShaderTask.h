#pragma once

#include "conversion/scene/Conversion.h"
#include "lights/shaders/LightShaderFactory.h"
#include "nubrixcore/Scene.h"
#include "renderer/utils/EnhancedRayLight.h"

namespace Conversion {

// A light that shines in a render as the host says: through a shader of this type.
template<class Shader> class LightShaderTask final : public ImplicitTask {
 public:
  LightShaderTask(Kestal::Nubrix::ManualRayLight const& light, Kestal::Nubrix::MaterialPool* pool, BaseThread* thread)
      : ImplicitTask(pool, thread), mLight(light) {}

  bool convert(Kestal::Nubrix::IScene& scene) override {
    auto shader = Kestal::makeAutoPtr<Shader>(*mPool, *mLight.getLight());
    mLight.setNubrixShader(shader.get());
    scene.addLightShader(std::move(shader));
    return true;
  }

 private:
  Kestal::Nubrix::ManualRayLight const& mLight;
};

}
