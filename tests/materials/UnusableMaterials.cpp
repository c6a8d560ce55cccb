// What a material holds and cannot use is named, with the material.
#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/DocumentFile.h"
#include "materials/NubrixMaterialParameters.h"
#include "renderer/MaterialPool.h"
#include "renderer/materials/MaterialSlot.h"
#include "support/RunningPlugin.h"

using namespace Kestal::Nubrix;

class UnusableMaterials : public RunningPlugin {};

TEST_F(UnusableMaterials, AreNamed) {
  BaseDocument* document = ParseDocument(R"({ "cinema": 1, "materials": [
      {"name": "Sound", "type": 1032100},
      {"name": "Wild", "type": 1032100},
      {"name": "Bare", "type": 1032100, "params": {"4301": {"link": "lost"}},
       "shaders": [ {"id": "lost", "name": "Rust", "type": 1999123} ]} ] })");
  ASSERT_TRUE(document);
  BaseContainer& wild = *document->GetFirstMaterial()->GetNext()->GetDataInstance();
  wild.SetFloat(GeneralMaterial::Reflection.level, NAN);
  wild.SetVector(GeneralMaterial::Emission.color, {1, INFINITY, 1});

  MaterialPool pool;
  pool.initialize(document, {});
  ClearConsole();
  for (BaseMaterial* material = document->GetFirstMaterial(); material; material = material->GetNext())
    EXPECT_TRUE(pool.getOrCreateMaterialSlot(material, nullptr).material);
  std::vector<std::string> const expected{
      "The material \"Wild\" holds numbers that cannot be used: Reflection / Brightness and Emission / Colour",
      "The shader \"Rust\" of \"Bare\" cannot be used: its plug-in is missing"};
  EXPECT_EQ(takeLines(), expected);
  pool.finalize();
  BaseDocument::Free(document);
}
