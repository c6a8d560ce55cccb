/*
 * Checks the hair material's defaults, its reaction to a newly linked texture and its upgrade of
 * old documents. The defaults are compared by evaluating the maps of a built material and of a
 * fresh core material at the same shading point. The other tests share one rule: a value beside a
 * texture scales it, so it has to be at its full amount for the texture to show unchanged. A new
 * link sets it so at once, an old file when it is read.
 */
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "dataobjects/MaterialHandles.h"
#include "dataobjects/PropertyAccess.h"
#include "materials/HairMaterialParameters.h"
#include "materials/NodesInDocument.h"
#include "materials/OldFiles.h"
#include "plugin/PluginIds.h"
#include "renderer/MaterialPool.h"
#include "renderer/materials/MaterialSlot.h"
#include "tintora/testing/FixedShadeContext.h"

using namespace Kestal;
using namespace Kestal::Nubrix;
using namespace HairParameter;

namespace {

// In radians, 5 * pi / 180; the full amount for the highlight shift, as 1 is for the melanin.
constexpr Float FIVE_DEGREES = 0.0872664626;

class HairMaterials : public NodesInDocument {
 protected:
  void SetUp() override {
    NodesInDocument::SetUp();
    document->InsertMaterial(BaseMaterial::Alloc(MaterialType::Hair));
  }
  BaseMaterial* getMaterial() { return document->GetFirstMaterial(); }
  Float getValue(ValueChannel const& channel) { return getMaterial()->GetDataInstance()->GetFloat(channel.value); }
};

}

TEST_F(HairMaterials, AreAtFirstWhatTheCoreTakesForHair) {
  MaterialPool pool;
  pool.initialize(document, MaterialPool::Flag::NoHostShading);
  auto const built = pool.getOrCreateMaterialSlot(getMaterial(), nullptr).data.createMaterial();
  auto const standard = makeEntity<HairMtlHandle>();
  auto const getLook = [](GenericDataObject const& data, Kestal::String const& slot) {
    return MaterialMapSlot::Evaluator(*data.getValue<MaterialMapSlot>(slot)).evalColor(FixedShadeContext(), nullptr);
  };
  // Going through the core's own layout covers its map slots without a list of names that would
  // have to be kept up to date.
  for (auto const& property : standard->getDataObject()->getTypeDefinition()->getLayout().properties)
    if (standard->getDataObject()->getValue<MaterialMapSlot>(property->name)) {
      Rgb const a = getLook(*built->getDataObject(), property->name),
                b = getLook(*standard->getDataObject(), property->name);
      EXPECT_LT(std::abs(a.r - b.r) + std::abs(a.g - b.g) + std::abs(a.b - b.b), 1e-6) << property->name.toUtf8();
    }
  pool.finalize();
}

TEST_F(HairMaterials, ShowATextureAsItIsWhenTheUserLinksIt) {
  for (auto const& [channel, full] : {std::pair(Melanin, 1.0), std::pair(HighlightShift, FIVE_DEGREES)})
    for (int time = 0; time < 2; ++time) {  // also in place of one that was removed
      // Starts each round with a weak value, so the second round can't pass on what the first one
      // left behind.
      getMaterial()->SetParameter(channel.value, 0.01);
      for (BaseShader* const texture : {insertShader(NodeType::ColourShader), (BaseShader*)nullptr}) {
        getMaterial()->SetParameter(channel.texture, GeData(texture));
        // The node learns from this message which parameter was changed, so it has to follow
        // SetParameter. Unlinking sends it too and must leave the full value alone.
        DescriptionCheck check{document, channel.texture};
        getMaterial()->Message(NodeMessage::CheckUpdate, &check);
      }
      EXPECT_NEAR(getValue(channel), full, 1e-9);
    }
}

using OldHairMaterials = OldFiles<MaterialType::Hair>;

// A file of level 0 has its textured values raised from 0.01 to the full amount; at level 1 the
// 0.01 counts as the user's choice and stays.
TEST_F(OldHairMaterials, KeepTheirTextures) {
  for (Int32 const level : {0, 1}) {
    SCOPED_TRACE(level);
    openFrom(level, R"({ "cinema": 1, "materials": [ { "type": 1039479,
      "params": { "22050": 0.01, "22051": {"link": "a"}, "22053": 0.01, "22056": 0.01, "22057": {"link": "b"} },
      "shaders": [ { "id": "a", "type": 5832 }, { "id": "b", "type": 5832 } ] } ] })");
    BaseContainer const& c = getParameters();
    EXPECT_NEAR(c.GetFloat(Softness.value), level ? 0.01 : 1, 1e-9);
    EXPECT_NEAR(c.GetFloat(HighlightShift.value), level ? 0.01 : FIVE_DEGREES, 1e-9);
    EXPECT_EQ(c.GetFloat(Glint.value), 0.01) << "has no texture";
  }
}
