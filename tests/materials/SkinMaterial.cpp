/*
 * Checks how skin materials reach the core and how files of different levels are read. The first
 * test turns two switches of one material on and off, has a pool translate it each time and
 * compares the result with default data of the core. The second opens the same small scene at two
 * levels and looks at numbers with and without a texture beside them.
 */
#include "cinema/BaseDocument.h"
#include "dataobjects/MaterialHandles.h"
#include "materials/NodesInDocument.h"
#include "materials/OldFiles.h"
#include "materials/SkinMaterialParameters.h"
#include "plugin/PluginIds.h"
#include "renderer/MaterialPool.h"
#include "renderer/materials/MaterialSlot.h"

using namespace Kestal;
using namespace Kestal::Nubrix;
using namespace SkinMaterialParameter;

using SkinMaterials = NodesInDocument;

// The core's skin also with everything switched off but the colour: nothing is scattered, nothing reflected.
TEST_F(SkinMaterials, ShowWhatIsSwitchedOn) {
  BaseMaterial* const material = BaseMaterial::Alloc(MaterialType::Skin);
  document->InsertMaterial(material);
  BaseContainer& c = *material->GetDataInstance();
  for (bool const isOn : {true, false}) {
    SCOPED_TRACE(isOn);
    for (Int32 const id : {SubsurfaceOn, ReflectionOn}) c.SetBool(id, isOn);
    // A new pool for each pass, so that no slot made under the former switches can be handed out
    // again.
    MaterialPool pool;
    pool.initialize(document, MaterialPool::Flag::NoHostShading);
    // A copy of the slot's data, next to untouched defaults that the colour has to match in both
    // passes.
    SkinMtlData const skin = pool.getOrCreateMaterialSlot(material, nullptr).data.data.get<SkinMtlData>(), usual;
    auto const getNumber = [](MaterialMapSlot const& slot) { return MaterialMapSlot::Evaluator(slot).constantMono; };
    EXPECT_NEAR(getNumber(skin.skinColor.get()), getNumber(usual.skinColor.get()), 1e-4f);
    EXPECT_EQ(getNumber(skin.sssAmount.get()) > 0, isOn);
    for (auto const& layer : skin.reflectionLayers.get()) EXPECT_EQ(getNumber(layer.amount) > 0, isOn);
    pool.finalize();
  }
}

using OldSkinMaterials = OldFiles<MaterialType::Skin>;

TEST_F(OldSkinMaterials, KeepTheirTextures) {
  for (Int32 const level : {0, 1}) {
    SCOPED_TRACE(level);
    openFrom(level, R"({ "cinema": 1, "materials": [ { "type": 1040777,
      "params": { "15030": 0.01, "15031": {"link": "a"}, "15068": 0.01, "15069": {"link": "b"},
                  "15076": 0.01, "15077": {"link": "c"}, "15086": 0.01 },
      "shaders": [ { "id": "a", "type": 5832 }, { "id": "b", "type": 5832 }, { "id": "c", "type": 5832 } ] } ] })");
    // Where a texture is linked, 0.01 turns into 1 at level 0 and stays 0.01 at level 1.
    for (ValueChannel const& channel : {SubsurfaceAmount, SubsurfaceLayers[2].radius, ReflectionLayers[0].glossiness})
      EXPECT_NEAR(getParameters().GetFloat(channel.value), level ? 0.01 : 1, 1e-9) << channel.value;
    // Without a texture the number stays at both levels, so the conversion has to ask for the link
    // too.
    EXPECT_EQ(getParameters().GetFloat(ReflectionLayers[1].glossiness.value), 0.01) << "has no texture";
  }
}
