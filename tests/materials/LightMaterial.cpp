// Light materials: what the core gets, what it gives back, what older files hold.
#include "cinema/BaseObject.h"
#include "cinema/CustomData.h"
#include "cinema/Description.h"
#include "cinema/NodeTypes.h"
#include "materials/LightMaterialParameters.h"
#include "materials/OldFiles.h"
#include "plugin/MaterialParameters.h"
#include "plugin/MaterialPlugin.h"
#include "plugin/PluginIds.h"
#include "renderer/MaterialPool.h"
#include "tintora/SlotMultiplyMap.h"

using namespace Kestal::Nubrix;
using namespace LightMaterialParameter;

namespace {

// Checks light materials on their way to the core and back, and the reading of their parameters
// from older files. Each test starts with a document that holds one new light material; build()
// turns whatever the member material points to into core data. The tests set parameters, look at
// the built data, import it again with MaterialImporter and compare switches or lit objects with
// the start. The last test goes through files instead, using what OldFiles offers for opening and
// saving at a given level.
class LightMaterialNode : public OldFiles<MaterialType::Light> {
 protected:
  void SetUp() override {
    OldFiles::SetUp();
    document = BaseDocument::Alloc();
    material = BaseMaterial::Alloc(MaterialType::Light);
    document->InsertMaterial(material);
  }
  RawMaterialData build() {
    MaterialPool pool;
    // The pool has to be initialized before the material is built and finalized after it; the
    // result is returned by value and used when the pool is gone.
    pool.initialize(document, MaterialPool::Flag::NoHostShading);
    RawMaterialData const result =
        BaseNubrixMaterial::nubrixMaterialCast(material)->buildMaterial(material, &pool, nullptr);
    pool.finalize();
    return result;
  }

  // Owned by the document. A test may point it at another material for a while to have build()
  // read that one.
  BaseMaterial* material = nullptr;
};

}

TEST_F(LightMaterialNode, GivesLightThatItsOpacityMasks) {
  struct {
    char const* name;
    // Lists only what differs from a new material, so an empty list tests the defaults.
    std::vector<std::pair<Int32, bool>> switches;
    bool isRealLight, isMasked, isOpaque;
  } const CASES[] = {
      {"new", {}, true, false, true},
      {"with opacity", {{OpacityOn, true}}, true, true, true},
      {"without surface", {{SurfaceVisible, false}}, true, false, false},
      {"masked, without surface", {{OpacityOn, true}, {SurfaceVisible, false}}, true, true, false},
      {"glow only", {{GivesLight, false}, {OpacityOn, true}, {SurfaceVisible, false}}, false, false, true},
      {"glow on both sides", {{GivesLight, false}, {OpacityOn, true}, {TwoSided, true}}, false, false, true}};
  material->GetDataInstance()->SetVector(Opacity.color, {0.5, 0.5, 0.5});
  // A copy, not a reference: it is put back before each case, so the switches of one case don't
  // leak into the next.
  BaseContainer const parameters = *material->GetDataInstance();
  for (auto const& test : CASES) {
    SCOPED_TRACE(test.name);
    *material->GetDataInstance() = parameters;
    for (auto const& [id, isOn] : test.switches) material->GetDataInstance()->SetBool(id, isOn);
    RawMaterialData built = build();
    auto const data = built.data.get<NativeMtlData>();
    auto const emission = data.emission.get();
    auto const opacity = data.common.get().opacity.get();
    // A real light is seen by normal rays and isn't marked emissive; a mere glow is the other way
    // round.
    EXPECT_EQ(emission.emissive.get(), !test.isRealLight);
    EXPECT_EQ(built.visibility[Kestal::RayType::normal], test.isRealLight);
    // Opacity reaches a real light as a multiplication in its emission colour. A glow gets none,
    // even with OpacityOn.
    EXPECT_EQ(bool(Kestal::dynamicPointerCast<Kestal::SlotMultiplyMap>(emission.color.get().map)), test.isMasked);
    // Black opacity stands for a missing surface. Hiding the surface counts only while the
    // material gives light: "glow only" switches it off too and still stays opaque.
    EXPECT_EQ(opacity != Kestal::MaterialMapSlot(Kestal::Rgb()), test.isOpaque);
    EXPECT_TRUE(built.emits);

    // Back from the core, it has the same switches. What only glows may as well be a general material.
    built.visibility = {};
    BaseMaterial* imported = MaterialImporter::importMaterial(built.createMaterial(), document, {});
    ASSERT_TRUE(imported);
    BaseContainer const &before = *material->GetDataInstance(), &after = *imported->GetDataInstance();
    // A one-sided glow comes back as a general material, which has no such switches to compare; a
    // two-sided one must come back as a light.
    bool const isLamp = test.isRealLight || before.GetBool(TwoSided);
    EXPECT_EQ(imported->GetType(), isLamp ? MaterialType::Light : MaterialType::General);
    for (Int32 const id : {GivesLight, OpacityOn, SurfaceVisible, TwoSided})
      EXPECT_TRUE(!isLamp || after.GetBool(id) == before.GetBool(id)) << id;
    // The importer doesn't insert the material into the document, so it has to be freed here.
    BaseMaterial::Free(imported);
  }
}

TEST_F(LightMaterialNode, LightsTheSameObjectsBackFromTheCore) {
  BaseObject *const group = BaseObject::Alloc(Onull), *const child = BaseObject::Alloc(Onull),
                    *const other = BaseObject::Alloc(Onull);
  document->InsertObject(group, nullptr, nullptr);
  document->InsertObject(other, nullptr, nullptr);
  // The list names the group alone, so the child shows whether ListWithChildren is respected, and
  // the other object shows what happens outside the list.
  child->InsertUnder(group);
  InExcludeData list;
  list.InsertObject(group, 0);
  material->GetDataInstance()->SetData(List, GeData(1009290, list));
  for (bool const excludes : {false, true})
    for (bool const withChildren : {false, true}) {
      SCOPED_TRACE(testing::Message() << excludes << ", " << withChildren);
      material->GetDataInstance()->SetBool(ListMode, excludes);
      material->GetDataInstance()->SetBool(ListWithChildren, withChildren);
      // Remembered because build() reads the member, which points to the imported material until
      // the end of this round.
      BaseMaterial* const own = material;
      material = MaterialImporter::importMaterial(build().createMaterial(), document, {});
      ASSERT_TRUE(material && material->GetType() == MaterialType::Light);
      // From here on the document owns the imported material, so it isn't freed here.
      document->InsertMaterial(material);
      Kestal::ExcludedNodes const lit = build().data.get<NativeMtlData>().emission.get().excludedNodes.get();
      EXPECT_EQ(lit.accepts(group), !excludes);
      // Including the group lights the child only with children, excluding it lights the child
      // only without them. So the child is lit in exactly the two cases where the switches differ.
      EXPECT_EQ(lit.accepts(child), excludes != withChildren);
      EXPECT_EQ(lit.accepts(other), excludes);
      material = own;
    }
}

TEST_F(LightMaterialNode, IsAsBrightAsItsIntensity) {
  material->GetDataInstance()->SetFloat(Emission.level, 0.5);
  material->GetDataInstance()->SetFloat(Intensity, 6);
  // The level and the intensity are multiplied into one amount: 0.5 * 6 = 3.
  EXPECT_EQ(build().data.get<NativeMtlData>().emission.get().color.get().amount, 3);
}

// Up to level 1, visibility had ids of its own, one of which now says something else.
TEST_F(LightMaterialNode, OfOldFilesIsAsVisibleAsBefore) {
  constexpr Int32 NEWEST = 2;
  for (Int32 level = 0; level <= NEWEST; ++level) {
    SCOPED_TRACE(level);
    // The same numbers are opened at every level, so only the level decides what they mean. True
    // and false alternate, so ids taken for their neighbours would show.
    openFrom(level, R"({"cinema": 1, "materials": [
        {"type": 1035372, "params": {"14301": true, "14302": false, "14303": true, "14304": false, "4901": 5.0}}]})");
    // The second round saves at the newest level and opens again. The values must stay as they
    // were, which fails if the conversion is applied twice.
    for (bool const isSavedAgain : {false, true}) {
      if (isSavedAgain) saveAndOpen(NEWEST);
      BaseContainer const& c = getParameters();
      EXPECT_TRUE(c.GetBool(CommonMaterial::VisibleToCamera));
      EXPECT_EQ(c.GetBool(CommonMaterial::VisibleInReflections), level == NEWEST);
      EXPECT_TRUE(c.GetBool(CommonMaterial::VisibleInRefractions));
      // With true as the default, the newest level passes only if false is really stored; for
      // older levels a missing value is as good as true.
      EXPECT_EQ(c.GetBool(VisibleInAlpha, true), level < NEWEST);
      EXPECT_EQ(c.GetBool(CommonMaterial::OwnPreviewSettings), level == 0);
    }
  }
}
