/*
 * Turns one material into another through a fill function, either for good in a document or for
 * the time of a render. MaterialTask loads the source and builds the target in run(), then moves
 * the animation and swaps the materials in apply(). MaterialRenderTask does the same filling in
 * one step, but saves into the render's keeper and makes no material for the document. The two
 * function templates at the end deduce both definitions from the type of the fill function.
 */
#pragma once

#include "conversion/scene/converters/Converters.h"
#include "conversion/scene/definitions/ConvertedKeys.h"
#include "conversion/scene/definitions/Keeper.h"

// Tasks for materials that become one other. `fill` gives the new definition what it takes from the old one, beside the
// name: `return convertMaterial(document, material, fill);`
namespace Conversion {

template<class Target, class Source> class MaterialTask : public Task {
 public:
  using Fill = void (*)(Target&, Source const&);
  MaterialTask(Document& document, BaseMaterial& material, Fill fill)
      : Task(document), mSource(material), mTarget(document), mFill(fill) {}

  // Has to come before apply(), which finds no target node otherwise and leaves the source in
  // place.
  void run() override {
    mSource.load();
    make(mTarget, mSource);
  }
  void apply() override {
    BaseMaterial *const source = mSource.getNode(), *const target = mTarget.getNode();
    if (!target) return;
    Animation animation;
    // The callback turns a copy of the source into a complete target, so animated values go
    // through the same fill function as the still ones.
    convertKeys(
        *source, KeySources::NodeAndShaders, *target, [this](BaseList2D& copy) { return remake(copy); }, animation);
    // The report names the source, so it comes before the replacement.
    animation.reportLosses(*source);
    mDocument.replace(mSource, mTarget);
  }

 protected:
  Source mSource;

 private:
  void make(Target& target, Source const& source) const {
    target.basic.name = getConvertedName(source.basic.name);
    mFill(target, source);
    target.save();
  }
  // The copy must be a material of the source's type, as the cast does not check it. The caller
  // takes over the node that is returned.
  BaseMaterial* remake(BaseList2D& copy) const {
    Source source(static_cast<BaseMaterial&>(copy));
    Target target(mDocument);
    source.load();
    make(target, source);
    return target.releaseNode();
  }

  Target mTarget;
  Fill const mFill;
};

template<class Target, class Source> class MaterialRenderTask final : public ImplicitTask {
 public:
  using Fill = void (*)(Target&, Source const&);
  MaterialRenderTask(BaseMaterial& material, Kestal::Nubrix::MaterialPool* pool, BaseThread* thread, Fill fill)
      : ImplicitTask(pool, thread), mSource(material), mFill(fill) {}

  bool convert(Keeper& keeper) override {
    mSource.load();
    keeper.material = mSource.getNode();
    // This target is made without a document: it holds the values just until they are saved into
    // the keeper.
    Target target;
    mFill(target, mSource);
    target.save(keeper);
    return true;
  }

 private:
  Source mSource;
  Fill const mFill;
};

template<class Target, class Source>
TaskPtr convertMaterial(Document& document, BaseMaterial& material, void (*fill)(Target&, Source const&)) {
  return Kestal::makeSharedPtr<MaterialTask<Target, Source>>(document, material, fill);
}

template<class Target, class Source>
ImplicitTaskPtr renderMaterial(BaseMaterial& material, Kestal::Nubrix::MaterialPool* pool, BaseThread* thread,
                               void (*fill)(Target&, Source const&)) {
  return Kestal::makeSharedPtr<MaterialRenderTask<Target, Source>>(material, pool, thread, fill);
}

}
