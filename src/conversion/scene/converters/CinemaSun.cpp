// A host light with the host's sun tag becomes a sun object.
#include "cinema/BaseDocument.h"
#include "conversion/scene/converters/Converters.h"
#include "conversion/scene/converters/Suns.h"
#include "conversion/scene/definitions/Animation.h"
#include "conversion/scene/definitions/lights/CinemaLight.h"

namespace Conversion {

namespace {

class SunTask final : public Task {
 public:
  SunTask(Document& document, BaseObject& light, BaseTag& tag) : Task(document), mLight(light), mTag(tag) {}

  // Builds the sun with its keys and tag outside the document; apply() then swaps it in. The tag
  // is copied, as the original belongs to the light, which is going to be removed.
  void run() override {
    mLight.load();
    fillSun(mSun, mLight, mLight.general.color);
    mSun.light.intensity = mLight.general.intensity;
    mSun.save();
    mAnimation.addSource(mLight);
    mAnimation.moveTo(mSun);
    noteTurnsFromAbove(*mLight.getNode(), mAnimation);
    // The tag may turn its object by place and time, which the sun follows.
    BaseTag* const tag = mSun.getNode() ? mTag.GetClone(COPYFLAGS(0)) : nullptr;
    // Either the sun has no node or the host could not make the copy. In the second case the sun
    // still goes into the document, but without the tag.
    if (!tag) return;
    mDocument.registerNew(tag);
    mSun.getNode()->InsertTag(tag);
  }

  // Without a sun, the light stays. Otherwise the light comes out last: its node is needed for the
  // report, and it marks the place for the sun.
  void apply() override {
    if (!mSun.getNode()) return;
    mAnimation.reportLosses(*mLight.getNode());
    mDocument.insertFor(mLight, mSun);
    mDocument.remove(mLight);
  }

 private:
  Lights::Cinema::Light mLight;
  BaseTag const& mTag;
  Lights::Nubrix::Sun mSun;
  Animation mAnimation;
};

}

TaskPtr convertCinemaSun(Document& document, BaseObject& light, BaseTag& tag) {
  return Kestal::makeSharedPtr<SunTask>(document, light, tag);
}

}
