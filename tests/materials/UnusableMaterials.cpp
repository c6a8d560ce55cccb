// What a material holds and cannot use is named, with the material.
#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "cinema/DocumentFile.h"
#include "cinema/ShaderSampling.h"
#include "materials/NubrixMaterialParameters.h"
#include "plugin/PluginIds.h"
#include "renderer/MaterialPool.h"
#include "renderer/materials/MaterialSlot.h"
#include "support/RunningPlugin.h"

using namespace Kestal::Nubrix;

class UnusableMaterials : public RunningPlugin {};

TEST_F(UnusableMaterials, AreNamed) {
  // Sound has nothing to complain about and must not appear in the output. Bare links to a shader
  // of a type that no plug-in provides.
  BaseDocument* document = ParseDocument(R"({ "cinema": 1, "materials": [
      {"name": "Sound", "type": 1032100},
      {"name": "Wild", "type": 1032100},
      {"name": "Bare", "type": 1032100, "params": {"4301": {"link": "lost"}},
       "shaders": [ {"id": "lost", "name": "Rust", "type": 1999123} ]} ] })");
  ASSERT_TRUE(document);
  BaseContainer& wild = *document->GetFirstMaterial()->GetNext()->GetDataInstance();
  // Set by hand, because JSON has no way to write NaN or infinity.
  wild.SetFloat(GeneralMaterial::Reflection.level, NAN);
  wild.SetVector(GeneralMaterial::Emission.color, {1, INFINITY, 1});

  MaterialPool pool;
  pool.initialize(document, {});
  // Whatever was printed up to here is dropped, so that the comparison sees only the lines from
  // the translation.
  ClearConsole();
  for (BaseMaterial* material = document->GetFirstMaterial(); material; material = material->GetNext())
    EXPECT_TRUE(pool.getOrCreateMaterialSlot(material, nullptr).material);
  // Two bad numbers of one material share a line, and each line names its material. The materials
  // themselves still have to be usable, as the loop above checks.
  std::vector<std::string> const expected{
      "The material \"Wild\" holds numbers that cannot be used: Reflection / Brightness and Emission / Colour",
      "The shader \"Rust\" of \"Bare\" cannot be used: its plug-in is missing"};
  EXPECT_EQ(takeLines(), expected);
  pool.finalize();
  BaseDocument::Free(document);
}

// Longer than the stack, were they followed to their end.
TEST_F(UnusableMaterials, ChainsAreCut) {
  constexpr Int32 LENGTH = 20000, OUTPUT_TEXTURE = 11601, SELECTED = 23101;
  BaseDocument* document = BaseDocument::Alloc();
  BaseMaterial *first = BaseMaterial::Alloc(MaterialType::General), *const textured = first;
  document->InsertMaterial(textured);
  BaseShader* texture = nullptr;
  // Builds two chains at once: each output shader has the former one as its texture, and each
  // select material points to the former material. The second chain ends at textured.
  for (Int32 i = 0; i < LENGTH; ++i) {
    BaseShader* const shader = BaseShader::Alloc(ShaderType::Output);
    shader->GetDataInstance()->SetLink(OUTPUT_TEXTURE, texture);
    textured->InsertShader(shader);
    texture = shader;

    BaseMaterial* const material = BaseMaterial::Alloc(MaterialType::Select);
    material->GetDataInstance()->SetLink(SELECTED, first);
    document->InsertMaterial(material);
    first = material;
  }
  // The last shader made is the head of its chain, so this link has to wait until the loop is
  // done.
  textured->GetDataInstance()->SetLink(GeneralMaterial::Diffuse.texture, texture);

  MaterialPool pool;
  pool.initialize(document, {});
  for (BaseMaterial* const material : {textured, first}) {
    ClearConsole();
    EXPECT_TRUE(pool.getOrCreateMaterialSlot(material, nullptr).material);
    std::vector<std::string> const said = takeLines();
    // One line for a whole chain, not one for each link that is left out.
    ASSERT_EQ(said.size(), 1u);
    EXPECT_NE(said[0].find("is left out: too many"), std::string::npos) << said[0];
  }
  // Goes past the pool, so the shaders have to limit the depth here by themselves.
  texture->InitRender(InitRenderStruct(document));  // by the host, for its own pictures
  texture->FreeRender();
  pool.finalize();
  BaseDocument::Free(document);
}
