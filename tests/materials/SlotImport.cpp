// Slots of the core on their way back into the parameters of nodes.
#include "materials/utils/SlotImport.h"

#include <limits>

#include "cinema/BaseDocument.h"
#include "cinema/NodeTypes.h"
#include "materials/HostSample.h"
#include "materials/shaders/ImportedShader.h"
#include "nubrixcore/MaterialData.h"
#include "support/RunningPlugin.h"
#include "tintora/ColorMathMap.h"
#include "tintora/ConstantColorMap.h"
#include "tintora/NoiseMap.h"
#include "tintora/NormalMap.h"
#include "tintora/testing/FixedShadeContext.h"

using namespace Kestal;
using namespace Kestal::Nubrix;
using Slot = C4DColorMixedMapSlot;

namespace {

// Gives each test a document with one colour shader, into whose container the slots are imported.
// The shader belongs to the document once it is inserted, and parameters points into the shader,
// so neither may be used after the document is freed.
class SlotImport : public RunningPlugin {
 protected:
  void SetUp() override {
    RunningPlugin::SetUp();
    document = BaseDocument::Alloc();
    node = BaseShader::Alloc(NodeType::ColourShader);
    document->InsertShader(node);
    parameters = node->GetDataInstance();
  }
  // The reverse of SetUp: the document and its shader go while the base fixture is still up.
  void TearDown() override {
    BaseDocument::Free(document);
    RunningPlugin::TearDown();
  }

  // The filter lets only shaders through, which is what makes the cast valid. Null means that
  // nothing is linked, and callers test for that.
  BaseShader* getTexture(Int32 id) {
    return static_cast<BaseShader*>(parameters->GetLink(id, document, NodeType::Shader));
  }
  // As a render reads the parameters.
  Rgb readBack(ColorMapIdSet const& ids, bool isDisplay) {
    // Rebuilds a slot from the node's parameters. The linked texture is sampled once by way of the
    // host and put in as a constant map, so that the whole slot comes down to one colour that can
    // be compared with the slot before the import.
    Slot slot(*parameters, ids, isDisplay);
    if (BaseShader* const texture = getTexture(ids.shaderId))
      slot.mMap = makeConstant(HostSample(texture, document, !isDisplay).at({}));
    slot.switchSlotType(ids.slotType);
    return evaluate(slot);
  }
  static EntityHolder<IMap> makeConstant(Rgb const& color) {
    auto const map = makeEntity<ConstantColorMap>();
    map->data.color = color;
    return map;
  }
  // Goes through the same conversion for slots before and after the import, so two slots count as
  // equal when they look equal, even if they spread the value differently over colour, texture and
  // multiplier.
  static Rgb evaluate(Slot const& slot) {
    ColorOrMap const whole = slot.toColorOrMap(Slot::ConversionFlag::Simplify);
    return ColorOrMap::Evaluator(whole).evalColor(FixedShadeContext(), nullptr).getRgb();
  }

  BaseDocument* document = nullptr;
  BaseShader* node = nullptr;
  BaseContainer* parameters = nullptr;
};

// Lies outside the ids from 9001 on that the tests give to the slots, so that the switch and a
// value never share an entry.
constexpr Int32 ENABLE = 9000;

}

// Whatever a node has no parameter for moves into its texture.
TEST_F(SlotImport, EveryNodeKeepsTheValue) {
  using Import = MixedMapSlotImportFlag;
  // Goes with a false isDisplay in readBack: numbers are written and read without the treatment
  // that display colours get.
  Flags<Import> const number = Flags(Import::Linear) | Import::Scalar;
  // An id of 0, or one left out, means that the node has no such parameter. With only 9001 and
  // 9002, for example, there is no place for mode, amount or multiplier, and the import has to
  // work their effect into what it can store.
  struct {
    char const* name;
    ColorMapIdSet ids;
    Flags<Import> flags;
  } const NODES[] = {
      {"all parameters", {9001, 9002, 9003, 9004, 9005}, {}},
      {"no brightness", {9001, 9002, 0, 9004, 9005}, {}},
      {"no mode", {9001, 9002, 9003, 0, 9005}, {}},
      {"colour and texture", {9001, 9002}, {}},
      {"colour times texture", {.colorId = 9001, .shaderId = 9002, .slotType = MapSlotType::TextureTimesColor}, {}},
      {"number", {9001, 9002}, number},
      {"number under white", {.colorId = 9001, .shaderId = 9002, .slotType = MapSlotType::WhiteToValue}, number}};
  // Without a texture there is nothing to mix, so one mode is enough. That makes 7 nodes x 6 pairs
  // of texture and mode x 6 pairs of numbers, 252 imports into the same shader. Whatever an import
  // fails to overwrite therefore shows up in the comparison of the next one.
  for (auto const& kind : NODES)
    for (bool const hasTexture : {false, true})
      for (int mode = 0; mode < (hasTexture ? 5 : 1); ++mode)
        for (float const amount : {0.f, 0.3f, 1.f})
          for (float const multiplier : {1.f, 0.5f}) {
            SCOPED_TRACE(testing::Message() << kind.name << ", texture " << hasTexture << ", mode " << mode << ", "
                                            << amount << " x " << multiplier);
            bool const isNumber = kind.flags.has(Import::Scalar);
            Slot slot;
            slot.mColor = isNumber ? Rgb(0.4f, 0.4f, 0.4f) : Rgb(0.2f, 0.4f, 0.8f);
            if (hasTexture) slot.mMap = makeConstant(isNumber ? Rgb(0.7f, 0.7f, 0.7f) : Rgb(0.9f, 0.5f, 0.6f));
            slot.mMixMode = mode;
            slot.mMixAmount = amount;
            slot.mMultiplier = multiplier;
            importMixedMapSlot(*node, document, {}, slot, kind.ids, kind.flags);
            // The expected colour is worked out from the slot itself, so new modes or amounts need
            // no table of results.
            expectNear(readBack(kind.ids, !isNumber), evaluate(slot));
          }
}

TEST_F(SlotImport, SwitchesOnlyWhatDiffersFromTheDefault) {
  constexpr ColorMapIdSet IDS{9001, 9002, 9003, 9004, 9005};
  Slot white, grey, textured;
  white.mColor = {1, 1, 1};
  // Colour and texture have the same 0.5, so textured differs from grey by its texture alone. It
  // still has to switch on against grey, but not against itself.
  grey.mColor = textured.mColor = {0.5f, 0.5f, 0.5f};
  textured.mMap = makeConstant({0.5f, 0.5f, 0.5f});
  Slot doubled = grey;
  // 0.5 x 2 gives the 1 of white, so this one must stay off: the product counts, not its factors.
  doubled.mMultiplier = 2;
  Slot onBlack = textured;
  onBlack.mColor = {};
  Slot negative;
  // Below zero a number leaves the switch alone, whereas the same slot taken as a colour turns it
  // on.
  negative.mColor = {-1, -1, -1};
  struct {
    // References, since the cases share their slots. The Slot() temporaries among them live as
    // long as CASES, because brace initialisation of an aggregate extends their lifetime.
    Slot const &slot, &preset;
    MixedMapSlotImportFlag flag;
    bool isOn;
  } const CASES[] = {{white, white, {}, false},       {grey, white, {}, true},
                     {doubled, white, {}, false},     {textured, grey, {}, true},
                     {textured, textured, {}, false}, {negative, Slot(), MixedMapSlotImportFlag::Scalar, false},
                     {negative, Slot(), {}, true},    {onBlack, Slot(), MixedMapSlotImportFlag::Scalar, true}};
  for (auto const& test : CASES) {
    // Takes away what the former case wrote. A missing entry also reads as false, so only the type
    // checked below tells an untouched switch from one written as off.
    parameters->Remove(ENABLE);
    importMixedMapSlot(*node, document, {}, test.slot, IDS, test.flag, ENABLE, test.preset);
    EXPECT_EQ(parameters->GetBool(ENABLE), test.isOn) << &test - CASES;
    EXPECT_EQ(parameters->GetType(ENABLE) != DataType::None, test.isOn);  // never written off
  }
}

TEST_F(SlotImport, BumpsKeepTheirStrength) {
  constexpr Int32 TEXTURE = 9001, STRENGTH = 9002;
  auto const normals = makeEntity<NormalMap>();
  // Doubles the intensity of 0.5, hence the strength of 1 among the cases. The multiplier has to
  // move into the strength parameter without a change to this shared map.
  normals->data.finalMultiplier = 2.f;
  normals->data.flipR = true;
  auto const bumpyNormals = makeEntity<ColorMathMap>();
  auto const around = makeEntity<ColorMathMap>();
  around->data.input = ColorOrMap(makeEntity<NoiseMap>());
  bumpyNormals->data.input = ColorOrMap(makeEntity<NormalMap>());
  struct {
    char const* name;
    EntityHolder<IMap> map;
    // All start from an intensity of 0.5. A plain colour keeps it, while noise needs four times as
    // much, 2, also when it is the input of another map.
    double strength;
  } const CASES[] = {{"colour", makeConstant({}), 0.5},
                     {"noise", makeEntity<NoiseMap>(), 2},
                     {"noise inside", around, 2},
                     {"normals", normals, 1},
                     {"normals inside", bumpyNormals, 0.5}};
  for (auto const& test : CASES) {
    BumpData bump;
    bump.map = ColorOrMap(test.map);
    bump.intensity = 0.5f;
    importBumpSlot(*node, document, {}, bump, ENABLE, TEXTURE, STRENGTH);
    EXPECT_TRUE(parameters->GetBool(ENABLE)) << test.name;
    EXPECT_NEAR(parameters->GetFloat(STRENGTH), test.strength, 1e-6) << test.name;
    EXPECT_TRUE(getTexture(TEXTURE)) << test.name;
  }
  EXPECT_EQ(normals->data.finalMultiplier.get(), 2);  // others may hold it

  importBumpSlot(*node, document, {}, BumpData(), ENABLE, TEXTURE, STRENGTH);
  EXPECT_FALSE(parameters->GetBool(ENABLE));
  // The empty bump only turned the switch off. The texture of the last case above is still linked.
  EXPECT_TRUE(getTexture(TEXTURE));

  // A texture that is switched off stays so, which a node without a switch can only do without it.
  BumpData unused;
  ColorOrMap off(makeConstant({}));
  off.useMap = false;
  unused.map = off;
  for (Int32 const enable : {ENABLE, 0}) {
    // Cleared for each pass, so that a texture found below can only come from this import. In the
    // second pass the switch id is 0, so the off state cannot be stored and the link has to stay
    // empty.
    parameters->SetLink(TEXTURE, nullptr);
    importBumpSlot(*node, document, {}, unused, enable, TEXTURE, STRENGTH);
    EXPECT_FALSE(parameters->GetBool(ENABLE));
    EXPECT_EQ(getTexture(TEXTURE) != nullptr, enable != 0);
  }
}

TEST_F(SlotImport, DisplacementsKeepHeightsAndState) {
  constexpr DisplacementIdSet IDS(9001);
  DisplacementMaterialData data;
  data.minLevel = -1.f;
  data.maxLevel = 3.f;
  data.waterLevel = 0.5f;
  data.waterLevelEnabled = true;
  struct {
    bool isEnabled, hasMap;
    int flags;
    bool isOn;
  } const CASES[] = {{true, false, 0, true},
                     {true, false, ImportSettings::SkipTrivial, false},
                     {true, true, ImportSettings::SkipTrivial, true},
                     {false, true, 0, false}};
  // SkipTrivial leaves a displacement off that has nothing but a plain colour. A map is enough to
  // turn it on, even if it is constant, and a disabled slot stays off in spite of its map.
  for (auto const& test : CASES) {
    data.enabled = test.isEnabled;
    data.map = MaterialMapSlot(Rgb(1, 1, 1), test.hasMap ? makeConstant({1, 1, 1}) : EntityHolder<IMap>());
    importDisplacementSlot(*node, document, {1, test.flags}, data, 10, ENABLE, IDS);
    EXPECT_EQ(parameters->GetBool(ENABLE), test.isOn) << &test - CASES;
  }
  // Read after the last case, which is switched off: heights and texture have to be there all the
  // same. The factor of 10 turns -1 and 3 into -10 and 30, and the water level of 0.5 lands half
  // way between them, at -10 + 0.5 x 40 = 10.
  EXPECT_EQ(parameters->GetFloat(IDS.minHeightId), -10);
  EXPECT_EQ(parameters->GetFloat(IDS.maxHeightId), 30);
  EXPECT_EQ(parameters->GetFloat(IDS.waterLevelId), 10);
  EXPECT_TRUE(getTexture(IDS.shaderId));

  data.waterLevel = -std::numeric_limits<float>::infinity();  // the core's way to say that there is none
  importDisplacementSlot(*node, document, {}, data, 10, ENABLE, IDS);
  // The number from the earlier imports stays, as infinity must not get into the parameter.
  EXPECT_EQ(parameters->GetFloat(IDS.waterLevelId), 10);
}
