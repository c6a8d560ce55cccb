// Lights that renders show as the host does, also with a light tag of Tarv's; and those that have no conversion.
#include "conversion/scene/converters/Converters.h"
#include "lights/LightParameters.h"
#include "lights/shaders/LightShaderFactory.h"
#include "nubrixcore/Scene.h"
#include "renderer/utils/EnhancedRayLight.h"
#include "utils/Converter.h"
#include "utils/Logging.h"

namespace Conversion {

using Kestal::Nubrix::ManualRayLight;
using Kestal::Nubrix::MaterialPool;

namespace {

namespace Host = Kestal::Nubrix::HostLightParameter;
constexpr Int32 PARALLEL = 4;  // a kind of the host's light

// Renders show the host's light itself: only the tag goes. One that made the light a parallel one leaves it so.
class PlainLightTask final : public Task {
 public:
  PlainLightTask(Document& document, BaseObject& light, BaseTag& tag, bool isParallel)
      : Task(document), mLight(light), mTag(tag), mIsParallel(isParallel) {}
  // There is nothing to prepare: the light is read and changed in apply().
  void run() override {}
  void apply() override {
    // Read here rather than in the constructor, so that the kind is the one the light has when the
    // change is made.
    Int32 const kind = mLight.GetDataInstance()->GetInt32(Host::Kind);
    // Distant and parallel lights count as parallel already and keep their kind. Any other, such
    // as a spot, is switched, so that it goes on shining in parallel once the tag is gone.
    if (mIsParallel && kind != Host::Distant && kind != PARALLEL) {
      // The undo step must come before the change, or it would record the new kind.
      mDocument.addUndo(UNDOTYPE::CHANGE_SMALL, mLight);
      mLight.SetParameter(DescID(Host::Kind), GeData(PARALLEL));
    } else if (!mIsParallel && kind == Host::Area) {
      Kestal::Nubrix::reportWarning(Converter::convertString(mLight.GetLabel()) +
                                    " shines from its whole area now, as the host's light does without the tag");
    }
    // The tag goes in every case, including those where the light itself needed no change.
    mDocument.remove(mTag);
  }

 private:
  BaseObject& mLight;
  Tag mTag;
  bool const mIsParallel;
};

// Leaves both the light and its tag in the document and just tells the user so.
class AmbientLightTask final : public Task {
 public:
  AmbientLightTask(Document& document, BaseObject& light) : Task(document), mLight(light) {}
  void run() override {}
  void apply() override {
    Kestal::Nubrix::reportWarning("Ambient light is not supported: " + Converter::convertString(mLight.GetLabel()) +
                                  " stays a light of the host, and shines as one");
  }

 private:
  BaseObject& mLight;
};

// Differs from the template of this name in LightShaderTask.h in that it also gives the shader the
// light's object as its source. A file that sees both would find the name ambiguous.
template<class Shader> class LightShaderTask final : public ImplicitTask {
 public:
  LightShaderTask(ManualRayLight const& light, MaterialPool* pool, BaseThread* thread)
      : ImplicitTask(pool, thread), mLight(light) {}

  bool convert(Kestal::Nubrix::IScene& scene) override {
    auto shader = Kestal::makeAutoPtr<Shader>(*mPool, *mLight.getLight());
    shader->setSource(Kestal::OpaqueHandle(mLight.getTopObject()));
    // The light gets a plain pointer, and the scene then takes over the shader. The order matters:
    // after the move, shader.get() no longer gives the shader.
    mLight.setNubrixShader(shader.get());
    scene.addLightShader(std::move(shader));
    return true;
  }

 private:
  // A reference, not a copy: the light has to live until convert() has run.
  ManualRayLight const& mLight;
};

}

TaskPtr convertTarvPointLight(Document& document, BaseObject& light, BaseTag& tag) {
  return Kestal::makeSharedPtr<PlainLightTask>(document, light, tag, false);
}

// The flag says that the tag, not the light's own kind, makes the light parallel, so the task may
// have to change the kind.
TaskPtr convertTarvParallelLight(Document& document, BaseObject& light, BaseTag& tag) {
  return Kestal::makeSharedPtr<PlainLightTask>(document, light, tag, true);
}

TaskPtr convertTarvAmbientLight(Document& document, BaseObject& light, BaseTag&) {
  return Kestal::makeSharedPtr<AmbientLightTask>(document, light);
}

// Also serves omni and spot lights with a tag: renderTarvPointLight() passes them on here and
// drops the tag.
ImplicitTaskPtr renderCinemaLight(ManualRayLight const& light, MaterialPool* pool, BaseThread* thread) {
  return Kestal::makeSharedPtr<LightShaderTask<Kestal::Nubrix::C4DLightShader>>(light, pool, thread);
}

ImplicitTaskPtr renderTarvPointLight(ManualRayLight const& light, BaseTag&, MaterialPool* pool, BaseThread* thread) {
  return renderCinemaLight(light, pool, thread);
}

ImplicitTaskPtr renderTarvParallelLight(ManualRayLight const& light, BaseTag&, MaterialPool* pool, BaseThread* thread) {
  return Kestal::makeSharedPtr<LightShaderTask<Kestal::Nubrix::C4DInfiniteLightShader>>(light, pool, thread);
}

}
