// Tarv's infinite light is a sun as a rule, and then often brings a sky: a sun object and a host sky with a sky tag.
#include "cinema/BaseDocument.h"
#include "cinema/NodeTypes.h"
#include "conversion/scene/converters/Converters.h"
#include "conversion/scene/converters/Suns.h"
#include "conversion/scene/definitions/Animation.h"
#include "conversion/scene/definitions/lights/CinemaSky.h"
#include "conversion/scene/definitions/tags/CinemaTargetTag.h"
#include "conversion/scene/definitions/tags/NubrixCompositingTag.h"

namespace Conversion {

using Tags::Cinema::TargetTag;
using Tags::Nubrix::CompositingTag;
using Tags::Nubrix::SkyTag;
using Tags::Tarv::LightTag;

namespace {

// run() prepares the sun, the sky and the list of targets, and apply() puts them into the document
// and takes the light out. The definitions are members because apply() still reads them.
class InfinityLightTask final : public Task {
 public:
  InfinityLightTask(Document& document, BaseObject& light, BaseTag& tag) : Task(document), mLight(light), mTag(tag) {}

  void run() override {
    // The tag has to be loaded first: the colour, the intensity, the visibility and the choice of
    // a sky are all read from it.
    mTag.load();
    fillSun(mSun, mLight, mTag.sun.color);
    mSun.light.intensity = getIntensity(mTag, mDocument.getHost());
    mSun.light.visibleDirectly = mTag.common.visibleDirectly;
    mSun.light.visibleInReflections = mTag.common.visibleInReflections;
    mSun.save();
    // Light and tag are both sources, since fields of the sun may follow either. They have to be
    // known before makeSky(), which moves curves to the sky tag and asks what is animated.
    mAnimation.addSource(mLight);
    mAnimation.addSource(mTag);
    mAnimation.moveTo(mSun);
    noteTurnsFromAbove(*mLight.getNode(), mAnimation);

    if (mTag.sun.hasSky) makeSky();
    for (BaseTag* tag = mLight.getNode()->GetFirstTag(); tag; tag = tag->GetNext())
      if (tag->GetType() == TargetTag::TYPE) noteTargets(*tag);
  }

  void apply() override {
    // Without a node for the sun nothing is changed, so that the light stays rather than vanishing
    // without a replacement.
    if (!mSun.getNode()) return;
    mAnimation.reportLosses(*mLight.getNode());
    if (mTag.sun.hasSky) {
      mDocument.insertSky(mLight, mSky);
      mDocument.addToLists(mLight, mSky);
    }
    mDocument.insertFor(mLight, mSun);
    // The light serves as the reference for the insertions above, so it goes after them. It goes
    // before its targets are looked at, so that its own tags no longer count as users of them.
    mDocument.remove(mLight);

    // What the light aimed at goes when it was there for that alone.
    for (BaseLink const& target : mTargets)
      if (BaseList2D* const aim = target.GetLink(&mDocument.getHost(), Onull))
        mDocument.removeUnused(static_cast<BaseObject&>(*aim));
  }

 private:
  // The sky object takes the place of the light, and its two tags are saved before they are handed
  // over to it.
  void makeSky() {
    if (!mSky.getNode()) return;
    mSky.basic.position = mLight.basic.position;
    mSky.basic.rotation = mLight.basic.rotation;
    mSky.basic.scale = mLight.basic.scale;
    mSky.save();

    SkyTag sky(mDocument);
    fillSky(sky, mTag);
    sky.save();
    // This has to happen before releaseNode(), as moveTo() writes to the node that the definition
    // still holds.
    mAnimation.moveTo(sky);
    // Only the sky tag receives curves, not the sky object. The sun may have taken over the curve
    // of the switch, which then no longer counts as lost, so the loss for the sky is noted by
    // hand.
    if (mAnimation.isMoving(mLight.basic.isOn)) mAnimation.addLoss("the switch of its sky");
    mSky.getNode()->InsertTag(sky.releaseNode());

    CompositingTag compositing(mDocument);
    compositing.visible.directly = mTag.sun.skySeenDirectly;
    compositing.visible.inReflections = mTag.sun.skySeenInReflections;
    compositing.visible.throughRefractions = mTag.sun.skySeenThroughRefractions;
    compositing.visible.byOthers = mTag.sun.skySeenByOthers;
    // The node is released only after a successful save; otherwise the definition keeps it and the
    // sky goes without this tag.
    if (compositing.save()) mSky.getNode()->InsertTag(compositing.releaseNode());
  }

  // Links are kept instead of pointers because the objects may be gone by the time of apply(),
  // where a link that finds nothing is passed over. Either of the two objects may be missing.
  void noteTargets(BaseTag& tag) {
    TargetTag definition(tag);
    definition.load();
    for (BaseObject* const object : {definition.target.target.get(), definition.target.up.get()})
      if (object) mTargets.emplace_back().SetLink(object);
  }

  Object mLight;
  LightTag mTag;
  Lights::Nubrix::Sun mSun;
  Lights::Cinema::Sky mSky;
  Kestal::Stack<BaseLink> mTargets;
  // It holds pointers to nodes and fields of mLight and mTag, which therefore have to live as long
  // as it does.
  Animation mAnimation;
};

}

TaskPtr convertTarvInfinityLight(Document& document, BaseObject& light, BaseTag& tag) {
  if (!isTarvSun(tag)) return convertTarvParallelLight(document, light, tag);
  return Kestal::makeSharedPtr<InfinityLightTask>(document, light, tag);
}

// Suns come with the environment of a render.
ImplicitTaskPtr renderTarvInfinityLight(Kestal::Nubrix::ManualRayLight const& light, BaseTag& tag,
                                        Kestal::Nubrix::MaterialPool* pool, BaseThread* thread) {
  return isTarvSun(tag) ? ImplicitTaskPtr() : renderTarvParallelLight(light, tag, pool, thread);
}

}
