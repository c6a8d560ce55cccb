// The light material is complete enough for the core, not yet for documents: only tests register it.
#include "cinema/BaseDocument.h"
#include "cinema/Description.h"
#include "materials/LightMaterialParameters.h"
#include "plugin/MaterialPlugin.h"
#include "plugin/Plugin.h"
#include "plugin/PluginIds.h"
#include "renderer/MaterialPool.h"
#include "support/RunningPlugin.h"
#include "tintora/SlotMultiplyMap.h"

using namespace Kestal::Nubrix;
using namespace LightMaterialParameter;

namespace {

class LightMaterialNode : public RunningPlugin {
 protected:
  void SetUp() override {
    RunningPlugin::SetUp();
    registerNode<MaterialType::Light>();
    document = BaseDocument::Alloc();
    material = BaseMaterial::Alloc(MaterialType::Light);
    document->InsertMaterial(material);
  }
  void TearDown() override {
    BaseDocument::Free(document);
    RunningPlugin::TearDown();
  }
  RawMaterialData build() {
    MaterialPool pool;
    pool.initialize(document, MaterialPool::Flag::NoHostShading);
    RawMaterialData const result =
        BaseNubrixMaterial::nubrixMaterialCast(material)->buildMaterial(material, &pool, nullptr);
    pool.finalize();
    return result;
  }

  BaseDocument* document = nullptr;
  BaseMaterial* material = nullptr;
};

}

TEST_F(LightMaterialNode, GivesLightThatItsOpacityMasks) {
  struct {
    char const* name;
    std::vector<std::pair<Int32, bool>> switches;
    bool isRealLight, isMasked, isOpaque;
  } const CASES[] = {
      {"new", {}, true, false, true},
      {"with opacity", {{OpacityOn, true}}, true, true, true},
      {"without surface", {{SurfaceVisible, false}}, true, false, false},
      {"masked, without surface", {{OpacityOn, true}, {SurfaceVisible, false}}, true, true, false},
      {"glow only", {{GivesLight, false}, {OpacityOn, true}, {SurfaceVisible, false}}, false, false, true}};
  BaseContainer const parameters = *material->GetDataInstance();
  for (auto const& test : CASES) {
    SCOPED_TRACE(test.name);
    *material->GetDataInstance() = parameters;
    for (auto const& [id, isOn] : test.switches) material->GetDataInstance()->SetBool(id, isOn);
    RawMaterialData const built = build();
    auto const data = built.data.get<NativeMtlData>();
    auto const emission = data.emission.get();
    auto const opacity = data.common.get().opacity.get();
    EXPECT_EQ(emission.emissive.get(), !test.isRealLight);
    EXPECT_EQ(built.visibility[Kestal::RayType::normal], test.isRealLight);
    EXPECT_EQ(bool(Kestal::dynamicPointerCast<Kestal::SlotMultiplyMap>(emission.color.get().map)), test.isMasked);
    EXPECT_EQ(opacity != Kestal::MaterialMapSlot(Kestal::Rgb()), test.isOpaque);
    EXPECT_TRUE(built.emits);
  }
}

TEST_F(LightMaterialNode, IsAsBrightAsItsIntensity) {
  material->GetDataInstance()->SetFloat(Emission.level, 0.5);
  material->GetDataInstance()->SetFloat(Intensity, 6);
  EXPECT_EQ(build().data.get<NativeMtlData>().emission.get().color.get().amount, 3);
}
