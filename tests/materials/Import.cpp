// Maps of the core that become shaders of a host document.
#include "cinema/BaseShader.h"
#include "cinema/NodeTypes.h"
#include "materials/shaders/ImportedShader.h"
#include "materials/utils/MaterialImporter.h"
#include "support/RunningPlugin.h"
#include "tintora/ColorMathMap.h"
#include "tintora/ConstantColorMap.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

using MapImport = RunningPlugin;

TEST_F(MapImport, TheFirstImporterThatAnswersMakesTheShader) {
  auto const importer = [](float highestAlpha, Int32 type) {
    return [=](EntityHolder<ConstantColorMap> const& map, BaseDocument*, ImportSettings const&) -> BaseShader* {
      return map->data.alpha.get() <= highestAlpha ? BaseShader::Alloc(type) : nullptr;
    };
  };
  MaterialImporter::registerImporter<ConstantColorMap>(importer(1, NodeType::FresnelShader));
  MaterialImporter::registerImporter<ConstantColorMap>(importer(2, NodeType::NoiseShader));

  auto const constant = makeEntity<ConstantColorMap>();
  auto expectType = [&](EntityHolder<IMap> const& map, int flags, Int32 type) {
    BaseShader* shader = MaterialImporter::importMap(map, nullptr, {1, flags});
    EXPECT_EQ(shader ? shader->GetType() : 0, type);
    BaseShader::Free(shader);
  };
  expectType({}, 0, 0);
  expectType(constant, 0, NodeType::FresnelShader);
  expectType(constant, ImportSettings::OptimizeMaps, NodeType::ColourShader);
  constant->data.alpha = 0.5f;  // a colour shader has none
  expectType(constant, ImportSettings::OptimizeMaps, NodeType::FresnelShader);
  constant->data.alpha = 2;
  expectType(constant, 0, NodeType::NoiseShader);

  // What nobody knows is kept whole.
  ASSERT_TRUE(RegisterShaderPlugin(
      ImportedShader::PLUGIN_ID, "Keeper", 0, []() -> NodeData* { return new ImportedShader; }, "", 0));
  auto const math = makeEntity<ColorMathMap>();
  BaseShader* keeper = MaterialImporter::importMap(math, nullptr, {});
  ASSERT_TRUE(keeper);
  EXPECT_EQ(keeper->GetNodeData<ImportedShader>()->buildMap({}), EntityHolder<IMap>(math));
  BaseShader::Free(keeper);
}
