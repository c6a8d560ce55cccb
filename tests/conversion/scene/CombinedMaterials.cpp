// Materials that consist of others: Tarv's two-sided ones, and the renderer's own that conversions write.
#include "cinema/NodeTypes.h"
#include "conversion/scene/ConversionTest.h"
#include "conversion/scene/converters/Converters.h"
#include "conversion/scene/definitions/materials/NubrixLayeredMaterial.h"
#include "conversion/scene/definitions/materials/NubrixMaterial.h"
#include "conversion/scene/definitions/materials/NubrixRaySwitchMaterial.h"
#include "materials/LayeredMaterialParameters.h"
#include "plugin/MaterialPlugin.h"
#include "renderer/materials/MaterialSlot.h"
#include "support/SameLook.h"

using namespace Kestal;
using namespace Kestal::Nubrix;
using Conversion::Materials::Nubrix::LayeredMaterial;
using Conversion::Materials::Nubrix::RaySwitchMaterial;
namespace Layers = Kestal::Nubrix::LayeredMaterialParameter;

namespace {

// Checks materials built from other materials on two roads: written directly for a render, and
// converted to nodes that the renderer then builds. The results of both are compared by their
// submaterials, which are slots of a material pool, so both have to be built with the same pool,
// and before it is finalized. Further tests cover a material that links to itself, translucency
// handed to the sides, and a stack with more layers than its node has room for.
class CombinedMaterials : public ConversionTest {
 protected:
  // The node must be one of the renderer's own, since the result of the cast is used unchecked.
  static RawMaterialData build(BaseMaterial* node, MaterialPool& pool) {
    return BaseNubrixMaterial::nubrixMaterialCast(node)->buildMaterial(node, &pool, nullptr);
  }
  // How much of a layer shows on the front and on the back.
  static std::pair<float, float> getAmounts(LayeredMtlData::MtlEntry const& layer) {
    // The two contexts differ only in the side that is hit, so an amount that depends on the side
    // comes down to two comparable numbers.
    FixedShadeContext front, back;
    back.backsideHit = true;
    MaterialMapSlot::Evaluator const amount(layer.amount);
    return {amount.evalMono(front, nullptr), amount.evalMono(back, nullptr)};
  }
  static void expectSame(RawMaterialData const& a, RawMaterialData const& b) {
    EXPECT_EQ(std::vector(a.submaterials.begin(), a.submaterials.end()),
              std::vector(b.submaterials.begin(), b.submaterials.end()));
    EXPECT_EQ(a.visibility, b.visibility);
    // Asserted before the data is read as layers below, which only fits that kind.
    ASSERT_EQ(a.getKind(), b.getKind());
    if (a.getKind() != RawMaterialData::Layered) return;
    auto const &first = a.data.get<LayeredMtlData>(), &second = b.data.get<LayeredMtlData>();
    EXPECT_EQ(first.baseMaterial.get(), second.baseMaterial.get());
    auto const layers = first.layers.get(), expected = second.layers.get();
    // Stops here when the counts differ, as the loop reads both lists by the same index.
    ASSERT_EQ(layers.size(), expected.size());
    for (int i = 0; i < layers.size(); ++i) {
      EXPECT_EQ(layers[i].material, expected[i].material);
      EXPECT_EQ(getAmounts(layers[i]), getAmounts(expected[i]));
    }
  }
};

// Front and back, a red and a green one, each of which may be missing.
std::string describe(bool hasFront, bool hasBack) {
  // Each side brings its own comma, which is valid because 2102 always follows. The leaf stands
  // between its sides in the document, so one of them comes before it and one after.
  std::string const front = hasFront ? R"("2100": {"link": "red"},)" : "",
                    back = hasBack ? R"("2101": {"link": "green"},)" : "";
  return R"("settings": { "2101": 1 }, "materials": [
    { "type": 1032100, "id": "red", "name": "red",
      "params": { "4300": [1, 0, 0], "4106": 1, "4802": {"link": "waves"} },
      "shaders": [{ "type": 1011107, "id": "waves" }] },
    { "type": 1022115, "id": "leaf", "name": "leaf", "params": { )" +
         front + back + R"( "2102": [0.2, 0.4, 0.6] } },
    { "type": 1032100, "id": "green", "name": "green", "params": { "4300": [0, 1, 0], "4201": 0 } }],
    "objects": [{ "type": 5168, "name": "card", "tags": [{ "type": 5616, "material": "leaf" }] }])";
}

}

TEST_F(CombinedMaterials, WithTwoSidesShowEachOnBothRoads) {
  for (bool const hasFront : {true, false})
    for (bool const hasBack : {true, false}) {
      SCOPED_TRACE(testing::Message() << "front " << hasFront << ", back " << hasBack);
      open(describe(hasFront, hasBack));
      RawMaterialData rendered;
      MaterialPool pool;
      pool.initialize(document, MaterialPool::Flag::NoHostShading);
      DisplacementMaterialData displacement;
      // Leaves the document as it is, so the same leaf can be converted afterwards.
      Conversion::renderTarvTwoSided(*findMaterial("leaf"), &pool, nullptr)->convert(rendered, displacement);
      if (hasFront && hasBack) {
        auto const layers = rendered.data.get<LayeredMtlData>().layers.get();
        ASSERT_EQ(layers.size(), 1);
        // The front is the base, and the back is a single layer over it that shows nothing on the
        // front and everything on the back.
        EXPECT_EQ(getAmounts(layers[0]), std::pair(0.f, 1.f));
      }

      convert();
      // Looked up again, because the conversion put a new node of another type in the old one's
      // place.
      BaseMaterial* const leaf = findMaterial("leaf");
      ASSERT_EQ(leaf->GetType(), MaterialType::Layered);
      // The object's tag has to follow to the new node, or the card would lose its material.
      EXPECT_EQ(static_cast<TextureTag*>(findObject("card")->GetTag(NodeType::TextureTag))->GetMaterial(), leaf);
      // The pool is the one from before the conversion, so red and green have the same slots in
      // both results.
      expectSame(rendered, build(leaf, pool));
      // Only red has displacement, and it is the front. So the leaf is displaced exactly when it
      // has a front.
      EXPECT_EQ(displacement.enabled.get(), hasFront);
      SameLook().expect(
          asGeneric(displacement),
          asGeneric(BaseNubrixMaterial::nubrixMaterialCast(leaf)->buildDisplacement(leaf, &pool, nullptr)));
      pool.finalize();
    }
}

TEST_F(CombinedMaterials, OfThemselvesAreReportedOnce) {
  open(R"("render": [{ "params": { "5300": 1030480 }, "videoPosts": [{ "type": 1030480 }] }],
          "materials": [{ "type": 1022115, "id": "leaf", "name": "leaf",
            "params": { "2100": {"link": "leaf"}, "2101": {"link": "leaf"} } }])");
  // Leaves only the lines of the pool's work to be counted below.
  ClearConsole();
  MaterialPool pool;
  pool.initialize(document, {});
  // A loop must still yield a material for the slot.
  EXPECT_TRUE(pool.getOrCreateMaterialSlot(findMaterial("leaf"), nullptr).material);
  pool.finalize();
  auto const lines = takeLines();
  // Both sides link back to the leaf, yet one line is expected rather than two. The assertion also
  // guards the access to the first line.
  ASSERT_EQ(lines.size(), 1u);
  EXPECT_NE(lines[0].find("contains itself"), std::string::npos) << lines[0];
  convert();
  // The loop survives the conversion: the new material's base is the new material itself.
  EXPECT_EQ(findMaterial("leaf")->GetDataInstance()->GetLink(Layers::Base, document), findMaterial("leaf"));
}

// Sides that the same conversion made.
TEST_F(CombinedMaterials, WithTwoSidesGiveTheirTranslucencyToConvertedSides) {
  // The amount is the mean of the colour: (0.2 + 0.4 + 0.6) / 3 = 0.4. Black turns translucency
  // off and leaves the level at 1.
  struct {
    char const* color;
    bool isOn;
    Float amount;
  } const CASES[] = {{"[0.2, 0.4, 0.6]", true, 0.4}, {"[1, 1, 1]", true, 1}, {"[0, 0, 0]", false, 1}};
  for (auto const& test : CASES) {
    SCOPED_TRACE(test.color);
    open(std::string(R"("materials": [
        { "type": 1032100, "id": "red", "name": "red", "params": { "4300": [1, 0, 0], "4301": {"link": "veins"} },
          "shaders": [{ "type": 5832, "id": "veins", "name": "veins" }] },
        { "type": 1022115, "name": "leaf", "params": {
            "2100": {"link": "red"}, "2101": {"link": "red"}, "2104": {"link": "thin"}, "2102": )") +
         test.color + R"( }, "shaders": [{ "type": 5832, "id": "thin", "name": "thin" }] }])");
    Conversion::Document conversion(*document, false);
    BaseMaterial* const red = findMaterial("red");
    // Makes red count as a material of this conversion although the document already had it.
    conversion.registerMaterial(*red);
    auto const task = Conversion::convertTarvTwoSided(conversion, *findMaterial("leaf"));
    // The task is run, then applied, then come the conversion's jobs; red is read only after all
    // three.
    task->run();
    task->apply();
    conversion.runJobs();

    BaseContainer const& c = *red->GetDataInstance();
    using namespace GeneralMaterial;
    EXPECT_EQ(c.GetBool(TranslucencyOn), test.isOn);
    EXPECT_NEAR(c.GetFloat(Translucency.level), test.amount, 1e-9);
    // With translucency off, its colour and textures are not compared.
    if (!test.isOn) continue;
    EXPECT_NEAR(c.GetFloat(TranslucencyFraction.value), test.amount, 1e-9);
    // Colour and texture are those of red itself, while the leaf gives the amount and the texture
    // "thin" for the fraction.
    EXPECT_EQ(c.GetVector(Translucency.color), ::Vector(1, 0, 0));
    for (auto const& [id, name] :
         {std::pair(Translucency.texture, "veins"), std::pair(TranslucencyFraction.texture, "thin")}) {
      BaseList2D const* const texture = c.GetLink(id, document);
      ASSERT_TRUE(texture) << name;
      // Compared by name, so a copy of the shader passes as well as the original.
      EXPECT_EQ(texture->GetName(), ::String(name));
    }
  }
}

TEST_F(CombinedMaterials, WithLayersHaveRoomForTenInDocuments) {
  open(describe(true, true));
  Conversion::Document conversion(*document, false);
  LayeredMaterial stack(conversion);
  BaseMaterial *const red = findMaterial("red"), *const green = findMaterial("green");
  for (int i = 0; i < 13; ++i) stack.add(i % 2 ? *green : *red);
  // A copy rather than a reference, so that it keeps the state before saving.
  BaseContainer const before = *stack.getNode()->GetDataInstance();
  // Three layers too many are no failure: the first ten are kept in order.
  EXPECT_TRUE(stack.save());
  BaseContainer const& c = *stack.getNode()->GetDataInstance();
  for (int layer = 0; layer < 10; ++layer) {
    EXPECT_EQ(c.GetLink(Layers::Material.getId(layer), document), layer % 2 ? red : green);
    EXPECT_EQ(c.GetFloat(Layers::Amount.getId(layer)), 1);
  }
  for (auto const& column : {Layers::Material, Layers::Amount}) {
    // The id that an eleventh layer would have, one stride past the last. Its type must not
    // change, which shows that nothing was written beyond the end.
    Int32 const eleventh = column.firstId + Layers::LAYERS * column.stride;
    EXPECT_EQ(c.GetData(eleventh).GetType(), before.GetData(eleventh).GetType());
  }
}

TEST_F(CombinedMaterials, ForTypesOfRaysLookTheSameOnBothRoads) {
  open(R"("materials": [{ "type": 1032100, "id": "red", "name": "red" }, { "type": 1032100, "id": "green" },
    { "type": 1036210, "name": "switch", "params": { "16111": {"link": "red"}, "16131": {"link": "green"} } }])");
  RaySwitchMaterial material(*findMaterial("switch"));
  material.load();
  // The definition is read from the node and written for a render, then compared with what the
  // renderer builds from that same node.
  renderAs([&](Conversion::Keeper& keeper) { material.save(keeper); },
           [&](Conversion::Keeper& keeper) {
             expectSame(keeper.raw, build(findMaterial("switch"), keeper.pool));
             // Writing the switch must also have brought its submaterial into the pool.
             EXPECT_TRUE(keeper.pool.getMaterialSlot(findMaterial("red")));
           });
}
