// The host's hair material becomes the renderer's. Its colour is dye: the hair has no pigments.
#include "conversion/scene/definitions/materials/CinemaHairMaterial.h"

#include <algorithm>

#include "conversion/scene/converters/MaterialTasks.h"
#include "conversion/scene/definitions/materials/NubrixHairMaterial.h"
#include "utils/Converter.h"
#include "utils/Logging.h"

namespace Conversion {

namespace {

using Source = Materials::Cinema::HairMaterial;
using Target = Materials::Nubrix::HairMaterial;

::Vector getMeanColor(Kestal::Stack<GradientKnot> const& knots) {
  ::Vector sum;
  // The positions of the knots do not count: a red knot (1, 0, 0) and a blue one (0, 0, 1) give
  // (0.5, 0, 0.5), wherever they lie.
  for (GradientKnot const& knot : knots) sum += knot.colour;
  // Without knots, the sum is returned as it started, which avoids a division by zero.
  return knots.empty() ? sum : sum / Float(knots.size());
}

// Modes that have no case here become Normal.
MixMode convertMode(Source::BlendMode mode) {
  switch (mode) {
    case Source::BlendMode::Multiply:
      return MixMode::Multiply;
    case Source::BlendMode::Add:
      return MixMode::Add;
    case Source::BlendMode::Subtract:
      return MixMode::Subtract;
    default:
      return MixMode::Normal;
  }
}

// Serves the conversion of documents and the renders alike, so a change here shows in both.
void fill(Target& target, Source const& source) {
  ColorSlot& dye = target.color.dye;
  dye.color = getMeanColor(source.color.gradient.knots());
  dye.level = source.color.brightness;
  dye.texture = source.color.tint;
  dye.mixMode = convertMode(source.color.tintMode);
  dye.mixAmount = source.color.tintStrength;
  // With melanin at zero, the dye alone colours the hair.
  target.color.melanin.value = 0;
  target.coloredReflection.glossiness.value = 0;
}

class HairTask final : public MaterialTask<Target, Source> {
 public:
  HairTask(Document& document, BaseMaterial& material) : MaterialTask(document, material, fill) {}

  void apply() override {
    auto const warn = [&](char const* text) {
      Kestal::Nubrix::reportWarning(Converter::convertString(mSource.getNode()->GetLabel()) +
                                    Kestal::String::fromAscii(text));
    };
    Kestal::Stack<GradientKnot> const knots = mSource.color.gradient.knots();
    // Comparing with the first knot is fine for an empty gradient, too: any_of then calls this for
    // nothing, and knots[0] is not read.
    auto const isOther = [&](GradientKnot const& knot) { return !(knot.colour == knots[0].colour); };
    if (std::ranges::any_of(knots, isOther)) warn(" has one colour from root to tip now, the mean of its gradient");
    if (mSource.color.texture.get()) warn(" has lost the texture of its colour, but for the tint");
    // The warnings need the old material's label and gradient, so they come before the base class
    // replaces that material in the document.
    MaterialTask::apply();
  }
};

}

TaskPtr convertCinemaHair(Document& document, BaseMaterial& material) {
  return Kestal::makeSharedPtr<HairTask>(document, material);
}

ImplicitTaskPtr renderCinemaHair(BaseMaterial& material, Kestal::Nubrix::MaterialPool* pool, BaseThread* thread) {
  return renderMaterial(material, pool, thread, fill);
}

}
