// A colour mixed with a texture on its ways into the core and back.
#include <gtest/gtest.h>

#include "materials/utils/C4DColorMixedMapSlot.h"
#include "tintora/ConstantColorMap.h"
#include "tintora/testing/FixedShadeContext.h"

using namespace Kestal;
using namespace Kestal::Nubrix;
using Slot = C4DColorMixedMapSlot;

namespace {

// Two overloads, because the core has an evaluator for either form, and the loop below compares
// them under one name.
Rgb evaluate(ColorOrMap const& value) {
  return ColorOrMap::Evaluator(value).evalColor(FixedShadeContext(), nullptr).getRgb();
}
Rgb evaluate(MaterialMapSlot const& slot) {
  return MaterialMapSlot::Evaluator(slot).evalColor(FixedShadeContext(), nullptr);
}

}

TEST(ColorSlots, MixTheSameWayInEveryForm) {
  using Mix = Rgb (*)(Rgb const& c, Rgb const& t, float m);
  // The position is the number of the mix mode. The colour is c, the texture t and the amount m;
  // the last mode fades from the colour to its product with the texture.
  Mix const MODES[] = {[](Rgb const& c, Rgb const& t, float m) { return c * (1 - m) + t * m; },
                       [](Rgb const& c, Rgb const& t, float m) { return c + t * m; },
                       [](Rgb const& c, Rgb const& t, float m) { return t + c * -m; },
                       [](Rgb const& c, Rgb const& t, float m) { return c * t * m; },
                       [](Rgb const& c, Rgb const& t, float m) { return c * (1 - m) + c * t * m; }};
  Rgb const texture{0.9f, 0.5f, 0.4f};
  auto map = makeEntity<ConstantColorMap>();
  map->data.color = texture;

  Slot slot;
  slot.mColor = {0.1f, 0.2f, 0.3f};
  slot.mMap = map;
  // A map that is switched off must survive in the slot although the colour alone shows.
  ColorOrMap off(slot.mMap);
  off.useMap = false;
  off.color = slot.mColor;
  EXPECT_EQ(Slot(off).mMap, slot.mMap);
  EXPECT_EQ(evaluate(Slot(off).toColorOrMap({})), slot.mColor);

  for (slot.mMixMode = 0; slot.mMixMode < int(std::size(MODES)); ++slot.mMixMode)
    for (float const amount : {0.f, 0.25f, 0.75f, 1.f})
      for (float const multiplier : {1.f, 0.5f}) {
        SCOPED_TRACE(testing::Message() << "mode " << slot.mMixMode << ", " << amount << " x " << multiplier);
        slot.mMixAmount = amount;
        slot.mMultiplier = multiplier;
        // The multiplier acts on the finished mix. For red in mode 0 with amount 0.25 and
        // multiplier 0.5 that is (0.1 * 0.75 + 0.9 * 0.25) * 0.5 = 0.15.
        Rgb const expected = MODES[slot.mMixMode](slot.mColor, texture, amount) * multiplier;
        ColorOrMap const whole = slot.toColorOrMap({});
        MaterialMapSlot const core = slot;
        // The five forms are the full and the simplified conversion, the way back from the full
        // one, the slot of the core, and the way back from that.
        for (Rgb const& result :
             {evaluate(whole), evaluate(slot.toColorOrMap(Slot::ConversionFlag::Simplify)),
              evaluate(Slot(whole).toColorOrMap({})), evaluate(core), evaluate(Slot(core).toColorOrMap({}))}) {
          EXPECT_NEAR(result.r, expected.r, 1e-5);
          EXPECT_NEAR(result.g, expected.g, 1e-5);
          EXPECT_NEAR(result.b, expected.b, 1e-5);
        }
      }
}
