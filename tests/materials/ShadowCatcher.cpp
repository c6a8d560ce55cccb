/*
 * Checks how a shadow catcher material reads its backdrop, which links it accepts and how it
 * treats values from files of an earlier level. The first test parses a small document per case,
 * lets a MaterialPool translate the catcher and looks at the projection in the resulting data. The
 * second asks the material node directly about candidates that belong to no document. The third
 * opens the same parameters at two levels and compares what arrives.
 */
#include "cinema/BaseDocument.h"
#include "cinema/BaseTag.h"
#include "cinema/DocumentFile.h"
#include "cinema/NodeTypes.h"
#include "dataobjects/MaterialHandles.h"
#include "materials/OldFiles.h"
#include "materials/ShadowCatcherParameters.h"
#include "plugin/MaterialPlugin.h"
#include "plugin/PluginIds.h"
#include "renderer/MaterialPool.h"
#include "renderer/materials/MaterialSlot.h"

using namespace Kestal;
using namespace Kestal::Nubrix;
using namespace ShadowCatcherParameter;

using ShadowCatchers = OldFiles<MaterialType::ShadowCatcher>;

// Pictures that fill the screen lie on it, others are seen around the scene.
TEST_F(ShadowCatchers, SeeTheirBackdropAsItIsMapped) {
  using Mode = ShadowCatcherMtlData::ProjectMode;
  // With 18131 at 0 the screen is used whatever 18120 says. With 18131 at 1 and no link it is the
  // environment. A linked material is seen as 18102 tells, 4 for the screen and 0 for the
  // environment. A linked object is seen as its tag tells, so the frontal one fills the screen and
  // the bare one does not. In the last case 18120 at 2 wins over that tag.
  struct {
    char const* parameters;
    Mode mode;
  } const CASES[] = {
      {R"("18131": 0, "18120": 2)", Mode::Screen},
      {R"("18131": 1)", Mode::Environment},
      {R"("18131": 1, "18100": {"link": "material"}, "18102": 4)", Mode::Screen},
      {R"("18131": 1, "18100": {"link": "material"}, "18102": 0)", Mode::Environment},
      {R"("18131": 1, "18100": {"link": "frontal"})", Mode::Screen},
      {R"("18131": 1, "18100": {"link": "bare"})", Mode::Environment},
      {R"("18131": 1, "18100": {"link": "frontal"}, "18120": 2)", Mode::Surface},
  };
  for (auto const& c : CASES) {
    SCOPED_TRACE(c.parameters);
    // The catcher comes first in the list of materials, because GetFirstMaterial() below has to
    // find it and not the linked material.
    std::string const json = std::string(R"({ "cinema": 1, "materials": [ { "type": 1039477, "params": { )") +
                             c.parameters + R"( } }, { "id": "material", "type": 1032100 } ],
      "objects": [ { "id": "bare", "type": 5105 },
                   { "id": "frontal", "type": 5105, "tags": [ { "type": 5616, "params": { "1004": 4 } } ] } ] })";
    // The fixture has a single document, so the one of the previous case is freed before its
    // pointer is overwritten.
    BaseDocument::Free(document);
    document = ParseDocument(json.c_str());
    MaterialPool pool;
    pool.initialize(document, MaterialPool::Flag::NoHostShading);
    // A reference into the pool's slot, so it is read before finalize().
    RawMaterialData const& built = pool.getOrCreateMaterialSlot(document->GetFirstMaterial(), nullptr).data;
    EXPECT_EQ(built.data.get<ShadowCatcherMtlData>().projectMode.get(), c.mode);
    pool.finalize();
  }
}

TEST_F(ShadowCatchers, TakeSkiesAndMostMaterialsForABackdrop) {
  AutoAlloc<BaseMaterial> const catcher(MaterialType::ShadowCatcher);
  auto const* const node = BaseNubrixMaterial::nubrixMaterialCast(catcher);
  // The first entry names std::pair so that the braces after it take the same type.
  for (auto const& [type, isTaken] : {std::pair(MaterialType::General, true),
                                      {MaterialType::Volume, false},
                                      {MaterialType::ShadowCatcher, false},
                                      {Osky, true},
                                      {Onull, false}}) {
    BaseList2D* candidate = BaseList2D::Alloc(type);
    ASSERT_TRUE(candidate) << type;
    EXPECT_EQ(node->isLinkAllowed(BackdropLink, *candidate), isTaken) << type;
    // The candidates are never inserted into a document, so nothing else would free them.
    BaseList2D::Free(candidate);
  }
  BaseList2D* texture = BaseList2D::Alloc(ShaderType::Bitmap);
  EXPECT_TRUE(node->isLinkAllowed(BackdropShader, *texture));
  BaseList2D::Free(texture);
}

TEST_F(ShadowCatchers, KeepTheTexturesOfOldFiles) {
  for (Int32 const level : {0, 1}) {
    openFrom(level, R"({ "cinema": 1, "materials": [ { "type": 1039477, "shaders": [ { "id": "a", "type": 5832 } ],
      "params": { "18221": 0.01, "18222": {"link": "a"} } } ] })");
    // With a texture linked, a glossiness of 0.01 from level 0 arrives as 1, while at level 1 the
    // same number stays as it is.
    EXPECT_NEAR(getParameters().GetFloat(ReflectionGlossiness.value), level ? 0.01 : 1, 1e-9) << level;
  }
}
