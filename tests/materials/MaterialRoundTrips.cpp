// Materials after their way into the core and back.
#include "cinema/BaseDocument.h"
#include "materials/LightMaterialParameters.h"
#include "materials/RandomNodes.h"
#include "materials/utils/MaterialImporter.h"
#include "renderer/MaterialPool.h"
#include "renderer/materials/MaterialSlot.h"
#include "support/SameLook.h"
#include "utils/Converter.h"
#include "utils/DocumentUtils.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

namespace {

// Gives each random node a document to live in, and compares looks at points that the random
// source picks. The document is made after the base class is set up and freed before it is torn
// down.
class MaterialRoundTrips : public RandomNodes {
 protected:
  void SetUp() override {
    RandomNodes::SetUp();
    document = BaseDocument::Alloc();
  }
  void TearDown() override {
    BaseDocument::Free(document);
    RandomNodes::TearDown();
  }

  BaseDocument* document = nullptr;
  SameLook const look{[this] { return pickPoint(); }};
};

}

TEST_F(MaterialRoundTrips, KeepTheirLook) {
  using Flag = MaterialPool::Flag;
  MaterialPool pool;
  pool.initialize(document, Flags(Flag::NoHostShading) | Flag::ExportShaders);
  // Works on a copy of the slot's data, so clearing the visibility leaves the pool's own slot as
  // it was. Without that step, a material hidden from some rays could differ for reasons other
  // than its look.
  auto const build = [&](BaseMaterial* material) {
    document->InsertMaterial(material);
    RawMaterialData look = pool.getOrCreateMaterialSlot(material, nullptr).data;
    look.visibility = {};
    return look.createMaterial();
  };
  textureShare = 0.3;
  for (Int32 const type : {MaterialType::General, MaterialType::Hair, MaterialType::Skin, MaterialType::Physical,
                           MaterialType::Volume, MaterialType::Light})
    for (int i = 0; i < 40; ++i) {
      SCOPED_TRACE(testing::Message() << type << ", " << i);
      auto* const node = makeNode<BaseMaterial>(type);
      auto const former = build(node);
      BaseMaterial* const imported =
          MaterialImporter::importMaterial(former, document, {float(getDocumentToMmUnitScale(document))});
      ASSERT_TRUE(imported);
      // A light material that gives no light may come back as another type, so only its look is
      // compared. For the other five types the type itself must survive.
      bool const onlyGlows =
          type == MaterialType::Light && !node->GetDataInstance()->GetBool(LightMaterialParameter::GivesLight);
      EXPECT_TRUE(imported->GetType() == type || onlyGlows);
      look.expect(*former->getDataObject(), *build(imported)->getDataObject());
    }
  pool.finalize();
}
