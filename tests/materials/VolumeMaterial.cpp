// Volume materials: what the core gets, what it gives back, what older files hold.
#include "cinema/BaseShader.h"
#include "dataobjects/MaterialHandles.h"
#include "materials/OldFiles.h"
#include "materials/utils/MaterialImporter.h"
#include "plugin/MaterialParameters.h"
#include "plugin/MaterialPlugin.h"
#include "plugin/PluginIds.h"
#include "renderer/MaterialPool.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

using VolumeMaterials = OldFiles<MaterialType::Volume>;

// The volume material is built through the same calls each time: the pool is initialised,
// buildMaterial fills the core data, the pool is finalised, and then the medium is compared.
TEST_F(VolumeMaterials, KeepWithinWhatTheCoreTakes) {
  using Mode = SimpleMediumParams::TextureMappingMode;
  // Mapping3D and a step size from the file appear where "15410" is 1; with 2 or without it the
  // step is 1. Values beyond the limits are pulled in: "15220" of 1.5 gives 0.999, -2.0 gives
  // -0.999, and a step of 0.0 becomes 1e-6.
  struct {
    char const* parameters;
    float meanCosine;
    Mode mode;
    float stepSize;
  } const CASES[] = {{R"("15420": 7.0)", 0, Mode::Mapping2D, 1},
                     {R"("15410": 1, "15420": 7.0, "15220": 0.5)", 0.5f, Mode::Mapping3D, 7},
                     {R"("15410": 1, "15420": 0.0, "15220": 1.5)", 0.999f, Mode::Mapping3D, 1e-6f},
                     {R"("15410": 2, "15220": -2.0)", -0.999f, Mode::Mapping2D, 1}};
  for (auto const& c : CASES) {
    SCOPED_TRACE(c.parameters);
    document = ParseDocument(
        (std::string(R"({"cinema": 1, "materials": [{"type": 1035373, "params": {)") + c.parameters + "}}]}").c_str());
    MaterialPool pool;
    pool.initialize(document, MaterialPool::Flag::NoHostShading);
    BaseMaterial* const material = document->GetFirstMaterial();
    RawMaterialData const built =
        BaseNubrixMaterial::nubrixMaterialCast(material)->buildMaterial(material, &pool, nullptr);
    pool.finalize();
    // Exact comparison is meant here, since a limit has to be met as the very float in the table.
    EXPECT_EQ(built.medium.meanCosine.get(), c.meanCosine);
    EXPECT_EQ(built.medium.mappingMode.get(), c.mode);
    EXPECT_EQ(built.medium.stepSize.get(), c.stepSize);
    BaseDocument::Free(document);
  }
}

// Every kind of core material without colour comes back as what it was.
TEST_F(VolumeMaterials, AreMadeOfMediaWithoutSurfaceOnly) {
  MaterialMapSlot const black(Rgb{}), white(Rgb(1, 1, 1));
  // The first row is the one volume; each other row changes a single thing in it, and that alone
  // makes the result a general material.
  struct {
    char const* name;
    MaterialMapSlot diffuse, opacity;
    bool hasMedium;
    Int32 type;
  } const CASES[] = {{"fog", black, black, true, MaterialType::Volume},
                     {"coloured surface", white, black, true, MaterialType::General},
                     {"visible surface", black, white, true, MaterialType::General},
                     {"nothing inside", black, black, false, MaterialType::General}};
  document = BaseDocument::Alloc();
  for (auto const& c : CASES) {
    auto const core = makeEntity<NativeMtlHandle>();
    core->data.diffuse = c.diffuse;
    // Full refraction in every row, so it does not decide between the two types.
    core->data.refract = 1.f;
    core->data.common.edit()->opacity = c.opacity;
    if (c.hasMedium) core->data.medium = EntityHolder<IMediumParams>(makeEntity<SimpleMediumParams>());
    BaseMaterial* material = MaterialImporter::importMaterial(core, document, {});
    ASSERT_TRUE(material) << c.name;
    EXPECT_EQ(material->GetType(), c.type) << c.name;
    BaseMaterial::Free(material);
  }
}

TEST_F(VolumeMaterials, OfOldFilesShowAsBefore) {
  constexpr Int32 NEWEST = 2;
  for (Int32 level = 0; level <= NEWEST; ++level) {
    SCOPED_TRACE(level);
    openFrom(
        level,
        R"({"cinema": 1, "materials": [{"type": 1035373, "params": {"4221": false, "15120": 7.0, "4901": 5.0}}]})");
    // The second round reads the same values after saving at the newest level. A file of level 1
    // must still show ThisSurfaceOnly then, although its level is now 2 and a file that began
    // there has Behind.
    for (bool const isSavedAgain : {false, true}) {
      if (isSavedAgain) saveAndOpen(NEWEST);
      BaseContainer const& c = getParameters();
      EXPECT_EQ(c.GetFloat(15120), 7);
      EXPECT_EQ(c.GetBool(CommonMaterial::OwnPreviewSettings), level == 0);
      EXPECT_EQ(c.GetInt32(CommonMaterial::RenderElementsShow),
                level < NEWEST ? CommonMaterial::ThisSurfaceOnly : CommonMaterial::Behind);
    }
  }
}
