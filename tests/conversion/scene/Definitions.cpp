// How definitions read and write host nodes.
#include "conversion/scene/definitions/Definitions.h"

#include <cmath>

#include "cinema/NodeTypes.h"
#include "conversion/scene/ConversionTest.h"

using namespace Conversion;

namespace {

// Some of the host's standard material.
struct Sample : MaterialDefinition<Sample> {
  static constexpr Int32 TYPE = NodeType::StandardMaterial;
  using Definition::Definition;

  // ID is the switch of the section. While it is off, load() leaves brightness at the default
  // given here, so it reads 1 whatever the node holds.
  struct Color : Section<Color> {
    static constexpr Int32 ID = 2000;
    Fields::Color color{this, 2100, 0.7};
    CReal brightness{this, 2101, 1};
    Texture texture{this, 8000};
  } color;
  struct Loose : Section<Loose> {
    CReal number{this, 2000, 3};  // a switch of the node: no real
  } loose;

  static auto sections(auto& d) { return std::tie(d.color, d.loose); }
};

class Definitions : public ConversionTest {
 protected:
  void SetUp() override {
    ConversionTest::SetUp();
    open(R"("materials": [{ "type": 5703, "name": "paint", "params": { "2101": 0.5 } }])");
  }
  BaseContainer& get() { return *findMaterial("paint")->GetDataInstance(); }
};

}

TEST_F(Definitions, WriteWhatHasChangedAndTheSwitchOfItsSection) {
  // With the switch off, the default 1 is loaded though the node holds 0.5. Assigning 1 is then no
  // change, and the node keeps its 0.5 and stays off; assigning 0.25 is written and turns the
  // switch on.
  struct {
    char const* what;
    bool isOn;
    Float brightness;  // assigned
    bool isWritten, staysOn;
  } const CASES[] = {{"nothing", true, 0.5, false, true},
                     {"nothing, off", false, 1, false, false},
                     {"another value", true, 0.25, true, true},
                     {"another value, off", false, 0.25, true, true},
                     {"no number", true, NAN, true, true}};
  for (auto const& test : CASES) {
    SCOPED_TRACE(test.what);
    get().SetBool(2000, test.isOn);
    get().SetFloat(2101, 0.5);
    Sample material(*findMaterial("paint"));
    material.load();
    EXPECT_EQ(material.color.isChanged(), test.isOn);
    EXPECT_EQ(material.color.brightness.get(), test.isOn ? 0.5 : 1);
    material.color.brightness = test.brightness;
    EXPECT_EQ(material.save(), test.isWritten);
    // The first save has settled the values, so a second finds nothing to write. This matters for
    // NAN, which differs from itself: a plain comparison would find a change again.
    EXPECT_FALSE(material.save());
    EXPECT_EQ(get().GetBool(2000), test.staysOn);
    Float const expected = test.isWritten ? test.brightness : 0.5;
    EXPECT_TRUE(get().GetFloat(2101) == expected || std::isnan(expected));
  }
}

// The node's 2000 is a switch, so `number` keeps its default 3. load() still succeeds, and the
// section does not count as changed.
TEST_F(Definitions, LeaveOutValuesOfAnotherKind) {
  Sample material(*findMaterial("paint"));
  EXPECT_TRUE(material.load());
  EXPECT_EQ(material.loose.number.get(), 3);
  EXPECT_FALSE(material.loose.isChanged());
}

TEST_F(Definitions, WithoutANodeReadAndWriteNothing) {
  Sample material;
  material.color.brightness = 0;
  EXPECT_FALSE(material.load());
  EXPECT_FALSE(material.save());
}

TEST_F(Definitions, TexturesMoveWithAllTheirInputs) {
  // A blend of two shaders that lie beside it; one of them shows the blend again.
  open(R"("materials": [{ "type": 5703, "name": "old", "params": { "8000": {"link": "blend"} }, "shaders": [
            { "type": 1011109, "id": "blend", "params": { "1006": {"link": "top"}, "1008": {"link": "below"} } },
            { "type": 5832, "id": "top", "name": "top" },
            { "type": 1011128, "id": "below", "name": "below", "params": { "1001": {"link": "blend"} } }] }])");
  Conversion::Document conversion(*document, false);
  Conversion::Material const old(*findMaterial("old"));
  Sample source(*old.getNode()), target(conversion);
  source.load();
  // Assigning the texture has to bring along the shaders behind it, and these form a ring: the
  // blend links to "below", which links back to the blend.
  target.color.texture = source.color.texture;
  target.save();
  conversion.replace(old, target);

  // The old material is freed before the links are checked, so a link that still led to one of its
  // shaders would find nothing.
  BaseMaterial* former = old.releaseNode();
  BaseMaterial::Free(former);
  auto* const blend = target.getNode()->GetDataInstance()->GetLink(8000, document, NodeType::FusionShader);
  ASSERT_TRUE(blend);
  for (auto const& [id, name] : {std::pair(1006, "top"), std::pair(1008, "below")}) {
    BaseList2D* const input = blend->GetDataInstance()->GetLink(id, document);
    ASSERT_TRUE(input) << name;
    EXPECT_EQ(input->GetName(), String(name));
    // The way back has to end at the moved blend itself, not at a second copy of it.
    if (input->GetType() == NodeType::FilterShader) {
      EXPECT_EQ(input->GetDataInstance()->GetLink(1001, document), blend);
    }
  }
}
