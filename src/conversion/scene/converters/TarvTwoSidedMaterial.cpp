// Tarv's two-sided material becomes a layered one: the front, and over it the back where a surface is seen from behind.
#include "conversion/scene/definitions/materials/TarvTwoSidedMaterial.h"

#include "conversion/scene/converters/MaterialTasks.h"
#include "conversion/scene/definitions/materials/NubrixLayeredMaterial.h"
#include "conversion/scene/definitions/materials/NubrixMaterial.h"
#include "conversion/scene/definitions/shaders/CinemaShaders.h"

namespace Conversion {

using Materials::Nubrix::LayeredMaterial;
using Materials::Nubrix::NubrixMaterial;
using Materials::Tarv::TwoSidedMaterial;

namespace {

void addSides(LayeredMaterial& target, TwoSidedMaterial const& source) {
  BaseMaterial *const front = source.sides.front.get(), *const back = source.sides.back.get();
  if (front) target.add(*front);
  if (!back) return;
  if (!front) return target.add(*back);
  auto const mask = Kestal::makeSharedPtr<Shaders::Cinema::NormalDirectionShader>();
  mask->colors.front = ::Vector();
  mask->colors.back = ::Vector(1, 1, 1);
  target.add(*back, mask);
}

class TwoSidedTask final : public MaterialTask<LayeredMaterial, TwoSidedMaterial> {
 public:
  TwoSidedTask(Document& document, BaseMaterial& material) : MaterialTask(document, material, addSides) {}

  void run() override {
    MaterialTask::run();

    // The sides have tasks of their own, which know nothing of the light that passes.
    ::Vector const color = mSource.sides.translucency;
    mTranslucency = (color.x + color.y + color.z) / 3;
    if (!(mTranslucency > 0)) return;
    BaseMaterial *const front = mSource.sides.front.get(), *const back = mSource.sides.back.get();
    addTranslucencyLater(front);
    if (back != front) addTranslucencyLater(back);
  }

 private:
  void addTranslucencyLater(BaseMaterial* side) {
    if (int const id = mDocument.getMaterialId(side)) mDocument.addJob([this, id] { addTranslucency(id); });
  }

  // Sides that became no general material stay as they are.
  void addTranslucency(int id) const {
    BaseMaterial* const material = mDocument.getMaterial(id);
    if (!material || material->GetType() != NubrixMaterial::TYPE) return;
    NubrixMaterial side(*material);
    side.load();
    side.translucency.fraction.value = mTranslucency;
    side.translucency.fraction.texture = mSource.sides.translucencyTexture;
    side.translucency.slot.color = side.diffuse.slot.color;
    side.translucency.slot.texture = side.diffuse.slot.texture;
    side.translucency.slot.level = mTranslucency;
    side.save();
  }

  Float mTranslucency = 0;
};

}

TaskPtr convertTarvTwoSided(Document& document, BaseMaterial& material) {
  return Kestal::makeSharedPtr<TwoSidedTask>(document, material);
}

// Without the translucency: the sides are shared with objects that show them alone.
ImplicitTaskPtr renderTarvTwoSided(BaseMaterial& material, Kestal::Nubrix::MaterialPool* pool, BaseThread* thread) {
  return renderMaterial(material, pool, thread, addSides);
}

}
