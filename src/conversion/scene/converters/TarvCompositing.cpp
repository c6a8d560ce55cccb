// Tarv's compositing tag becomes the host's.
#include "conversion/scene/converters/Converters.h"
#include "conversion/scene/definitions/Animation.h"
#include "conversion/scene/definitions/tags/CinemaCompositingTag.h"
#include "conversion/scene/definitions/tags/TarvCompositingTag.h"

namespace Conversion {

namespace {

// run() fills and saves the new tag while the old one is still in place, and apply() then
// exchanges them. Both tags are members because apply() needs them again, and mAnimation keeps
// pointers to the node and the fields of mSource.
class CompositingTask final : public Task {
 public:
  CompositingTask(Document& document, BaseTag& tag) : Task(document), mSource(tag), mTarget(document) {}

  void run() override {
    mSource.load();
    auto const& source = mSource.visible;
    auto& target = mTarget.visible;
    target.toCamera = source.toCamera;
    target.castsShadows = source.castsShadows;
    target.receivesShadows = source.receivesShadows;
    target.toOthers = source.toOthers;
    target.inReflections = source.inReflections;
    target.throughRefractions = source.throughRefractions;
    target.hasColor = mSource.matte.hasColor;
    target.color = mSource.matte.color;
    mTarget.save();
    // The curves come last because moveTo() writes them to the node of the target, after save()
    // has put the plain values there.
    mAnimation.addSource(mSource);
    mAnimation.moveTo(mTarget);
  }

  void apply() override {
    // The report reads its parameter names from the old tag and the insertion is given that tag
    // too, so the removal has to be last.
    if (BaseObject const* const object = mSource.getNode()->GetObject()) mAnimation.reportLosses(*object);
    mDocument.insert(mTarget, mSource);
    mDocument.remove(mSource);
  }

 private:
  Tags::Tarv::CompositingTag mSource;
  Tags::Cinema::CompositingTag mTarget;
  Animation mAnimation;
};

}

TaskPtr convertTarvCompositing(Document& document, BaseObject&, BaseTag& tag) {
  return Kestal::makeSharedPtr<CompositingTask>(document, tag);
}

}
