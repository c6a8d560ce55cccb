// Any document is converted and comes back. NUBRIX_STORM=1000 tries so many, NUBRIX_SEED=7 begins with the seventh.
#include <cstdlib>

#include "cinema/NodeTypes.h"
#include "conversion/scene/ConversionTest.h"
#include "fuzz/storm/Documents.h"

TEST_F(ConversionTest, RandomScenesComeBack) {
  auto const read = [](char const* variable, int preset) {
    char const* const text = std::getenv(variable);
    return text ? std::atoi(text) : preset;
  };
  int const first = read("NUBRIX_SEED", 1), count = read("NUBRIX_STORM", 50);
  std::vector<Filename> const files = {SOURCE_DIR "/tests/fuzz/seeds/ImageFile/png"};
  for (int seed = first; seed < first + count && !HasFailure(); ++seed) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    Dice dice(seed);
    BaseDocument* made = makeDocument(dice, files, true);
    document = made->GetClone(COPYFLAGS::Document);  // leaves out the tags that undo does not keep
    BaseDocument::Free(made);
    document->InsertMaterial(BaseMaterial::Alloc(NodeType::StandardMaterial));  // there is always one to convert
    catchUp();
    Kestal::Flags const types = Kestal::Flags(Type::Objects) | Type::Materials;
    convert(dice.chance(0.3) ? types | Type::LegacyMaterials : types);
    EXPECT_TRUE(document->Undo());
    SceneConverter::convertScene(*document, types, {}, false);
    BaseDocument::Free(document);
  }
}
