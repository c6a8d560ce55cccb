#include "../plugin/RunningPlugin.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseShader.h"
#include "cinema/CustomData.h"
#include "cinema/Description.h"
#include "cinema/NodeMessages.h"
#include "materials/NubrixMaterial.h"
#include "materials/NubrixMaterialParameters.h"
#include "materials/utils/MaterialImporter.h"
#include "materials/utils/SubmaterialList.h"
#include "plugin/MaterialParameters.h"

using namespace Kestal::Nubrix;
using namespace GeneralMaterial;

class GeneralMaterialNode : public RunningPlugin {
 protected:
  void SetUp() override {
    RunningPlugin::SetUp();
    document = BaseDocument::Alloc();
  }
  void TearDown() override {
    BaseDocument::Free(document);
    RunningPlugin::TearDown();
  }
  BaseMaterial* insert(char const* name = "Mat") {
    BaseMaterial* const material = BaseMaterial::Alloc(NubrixMaterial::PLUGIN_ID);
    material->SetName(name);
    document->InsertMaterial(material);
    return material;
  }
  BaseDocument* document = nullptr;
};

TEST_F(GeneralMaterialNode, UpgradesStoredParameters) {
  struct Entry {
    Int32 id;
    GeData value;
  };
  struct {
    Int32 level;
    std::vector<Entry> stored, upgraded;
  } const CASES[] = {
      {0, {{Absorption.texture, 0.25}}, {{AbsorptionDistance, 0.25}, {VolumeOn, 1}, {EnergyConserving, 0}}},
      {1, {{BumpStrength, 0.3}}, {{BumpStrength, 3.0}}},
      {2, {{BumpStrength, 0.3}}, {{BumpStrength, 0.3}}},
      {4, {{RefractionOn, 1}, {AbsorptionDistance, 2.0}}, {{VolumeOn, 1}, {EnergyConserving, 1}}},
      {4, {{RefractionOn, 0}, {VolumeOn, 1}, {AbsorptionDistance, 2.0}}, {{VolumeOn, 0}}},
      {10, {{VolumeOn, 1}, {BumpStrength, 0.3}}, {{VolumeOn, 1}, {BumpStrength, 0.3}}}};
  for (auto const& c : CASES) {
    SCOPED_TRACE(c.level);
    BaseMaterial* const material = insert();
    BaseContainer& container = *material->GetDataInstance();
    for (Entry const& entry : c.stored) container.SetData(entry.id, entry.value);
    EXPECT_TRUE(material->GetNodeData<NubrixMaterial>()->Read(material, nullptr, c.level));
    for (Entry const& entry : c.upgraded) EXPECT_NEAR(container.GetFloat(entry.id), entry.value.GetFloat(), 1e-9);
  }
}

TEST_F(GeneralMaterialNode, ShowsTheGroupsThatAreOn) {
  BaseMaterial* const material = insert();
  auto const isHidden = [&](Int32 switchId) {
    Description description;
    EXPECT_TRUE(material->GetDescription(&description));
    BaseContainer const* const entry = description.GetParameterI(switchId);
    auto const* const target = static_cast<DescIDData*>(entry->FindCustomData(DescKey::Switches, 1000486));
    return description.GetParameterI(target->id)->GetBool(DESC_HIDE);
  };
  EXPECT_FALSE(isHidden(DiffuseOn));
  EXPECT_TRUE(isHidden(RefractionOn));
  material->SetParameter(RefractionOn, true);
  EXPECT_FALSE(isHidden(RefractionOn));
  material->SetParameter(VolumeOn, true);
  material->SetParameter(VolumeMode, VolumeIsSubsurface);  // has no use for refraction
  EXPECT_TRUE(isHidden(RefractionOn));
}

TEST_F(GeneralMaterialNode, ChoosesTheViewportTexture) {
  BaseMaterial* const material = insert();
  struct {
    Int32 choice, stored, exponent;
  } const CASES[] = {{-3, 0, 8}, {3, 3, 6}, {11, 11, 11}, {20, 14, 14}};
  for (auto const& c : CASES) {
    material->SetParameter(CommonMaterial::TextureSize, c.choice);
    EXPECT_EQ(material->GetDataInstance()->GetInt32(CommonMaterial::TextureSize), c.stored);
    EXPECT_EQ(material->GetDataInstance()->GetInt32(CommonMaterial::TextureExponent), c.exponent);
  }
}

TEST_F(GeneralMaterialNode, GetsANameOfItsOwn) {
  insert("Mat");
  insert("Mat.1");
  struct {
    char const *name, *unique;
  } const CASES[] = {{"Nubrix Mat", "Mat.2"}, {"Old Nubrix", "Old Nubrix"}};
  for (auto const& c : CASES) {
    BaseMaterial* const material = insert(c.name);
    material->Message(NodeMessage::Created, document);
    EXPECT_EQ(material->GetName(), String(c.unique));
  }
}

// Links to other materials, as layered materials have them.
class LinkingMaterial : public NubrixMaterialPlugin<LinkingMaterial, 1099002> {
 public:
  static constexpr Int32 LINK = 20000;
  void getSubmaterials(SubmaterialList& list, bool) const override {
    list.add(static_cast<BaseMaterial*>(GetNode()), LINK);
  }
  RawMaterialData buildMaterial(BaseMaterial*, MaterialPool*, BaseThread*) const override { return {}; }
  int renderGlPreviewImage(BaseMaterial*, BaseDocument*, BaseThread*, BaseBitmap*, int, bool) override { return 1; }
};

TEST_F(GeneralMaterialNode, RefusesCirclesOfMaterials) {
  LinkingMaterial::registerMaterial("", 0, 0);
  BaseMaterial* chain[3];
  for (BaseMaterial*& material : chain) {
    material = BaseMaterial::Alloc(LinkingMaterial::PLUGIN_ID);
    document->InsertMaterial(material);
  }
  auto const isAllowed = [](BaseMaterial* owner, BaseMaterial* candidate) {
    LinkCheckData check{LinkingMaterial::LINK, nullptr, candidate};
    owner->Message(NodeMessage::LinkCheck, &check);
    return check.result;
  };
  chain[0]->GetDataInstance()->SetLink(LinkingMaterial::LINK, chain[1]);
  chain[1]->GetDataInstance()->SetLink(LinkingMaterial::LINK, chain[2]);
  EXPECT_TRUE(isAllowed(chain[2], insert()));
  EXPECT_FALSE(isAllowed(chain[2], chain[2]));
  EXPECT_FALSE(isAllowed(chain[2], chain[0]));

  // A document may hold a circle all the same.
  chain[2]->GetDataInstance()->SetLink(LinkingMaterial::LINK, chain[0]);
  chain[0]->Message(NodeMessage::MarkMaterials);
  EXPECT_TRUE(chain[2]->HasBits(NodeBit::Marked));

  MarkMaterials marks{chain[1], insert("New")};
  chain[0]->Message(NodeMessage::MarkMaterials, &marks);
  EXPECT_EQ(chain[0]->GetDataInstance()->GetLink(LinkingMaterial::LINK, document), marks.replacement);
}

TEST(HostMaterials, AreGlassWhenLightPasses) {
  EXPECT_TRUE(isGlass(1.5, {0, 0, 0}, {1, 1, 1}));
  EXPECT_FALSE(isGlass(1.5, {0, 0, 0}, {0.04, 0.04, 0.04}));
  EXPECT_FALSE(isGlass(100, {1, 1, 1}, {1, 1, 1}));
}
