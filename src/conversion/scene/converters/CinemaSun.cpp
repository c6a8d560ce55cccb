// A host light with the host's sun tag becomes a sun object.
#include "cinema/BaseDocument.h"
#include "conversion/scene/converters/Converters.h"
#include "conversion/scene/converters/Suns.h"
#include "lights/LightParameters.h"

namespace Conversion {

namespace {

class SunTask final : public Task {
 public:
  SunTask(Document& document, BaseObject& light, BaseTag& tag) : Task(document), mLight(light), mTag(tag) {}

  void run() override {
    namespace Host = Kestal::Nubrix::HostLightParameter;
    BaseObject& light = *mLight.getNode();
    BaseContainer const& container = *light.GetDataInstance();
    fillSun(mSun, mLight, container.GetVector(Host::Colour));
    mSun.light.intensity = container.GetFloat(Host::Brightness);
    mSun.basic.position = light.GetMg().offset;
    mSun.save();
    // The tag may turn its object by place and time, which the sun follows.
    if (mSun.getNode()) mSun.getNode()->InsertTag(mTag.GetClone(COPYFLAGS(0)));
  }

  void apply() override {
    if (!mSun.getNode()) return;
    mDocument.insert(mSun);
    mDocument.remove(mLight);
  }

 private:
  Object mLight;
  BaseTag const& mTag;
  Lights::Nubrix::Sun mSun;
};

}

TaskPtr convertCinemaSun(Document& document, BaseObject& light, BaseTag& tag) {
  return Kestal::makeSharedPtr<SunTask>(document, light, tag);
}

}
