/*
 * Drives the general material as the host would and checks what comes out: core data, upgraded
 * parameters, descriptions, names and links. The materials go into the fixture's document, which
 * then holds them. Values written straight into the data container pass the node by, which suits
 * stored states, while SetParameter and Message let the node react, so a test has to pick the way
 * that fits what it checks. Where core data are built, a MaterialPool is initialized first and
 * finalized at the end. A small linking material plays the layered ones in the tests of conversion
 * and circles.
 */
#include "cinema/BaseDocument.h"
#include "cinema/BaseShader.h"
#include "cinema/CustomData.h"
#include "cinema/Description.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "kestal/MainThread.h"
#include "materials/NodesInDocument.h"
#include "materials/NubrixMaterial.h"
#include "materials/NubrixMaterialParameters.h"
#include "materials/utils/MaterialImporter.h"
#include "materials/utils/MaterialTraits.h"
#include "materials/utils/SubmaterialList.h"
#include "plugin/MaterialParameters.h"
#include "plugin/PluginIds.h"
#include "renderer/MaterialPool.h"

using namespace Kestal::Nubrix;
using namespace GeneralMaterial;

class GeneralMaterialNode : public NodesInDocument {
 protected:
  // One parameter with its value; GeData takes integers, floats and vectors alike, so tests can
  // write lists such as {{RefractionOn, 1}, {AbbeNumber, 250.0}}.
  struct Entry {
    Int32 id;
    GeData value;
  };

  BaseMaterial* insert(char const* name = "Mat") {
    BaseMaterial* const material = BaseMaterial::Alloc(NubrixMaterial::PLUGIN_ID);
    material->SetName(name);
    document->InsertMaterial(material);
    return material;
  }
  // Writes the values without telling the node, which leaves the material as if it had just been
  // loaded with them.
  BaseMaterial* insert(std::vector<Entry> const& parameters) {
    BaseMaterial* const material = insert();
    for (Entry const& entry : parameters) material->GetDataInstance()->SetData(entry.id, entry.value);
    return material;
  }
  // Gives the first material with this name, or null if the document has none.
  BaseMaterial* find(char const* name) const {
    BaseMaterial* material = document->GetFirstMaterial();
    while (material && material->GetName() != String(name)) material = material->GetNext();
    return material;
  }
};

TEST_F(GeneralMaterialNode, BecomesCoreData) {
  MaterialPool pool;
  pool.initialize(document, MaterialPool::Flag::NoHostShading);
  // The data are returned as a copy, so they stay valid when the result of buildMaterial is gone.
  auto const build = [&](std::vector<Entry> const& parameters) {
    BaseMaterial* const material = insert(parameters);
    return material->GetNodeData<NubrixMaterial>()->buildMaterial(material, &pool, nullptr).data.get<NativeMtlData>();
  };

  NativeMtlData const glass = build({{RefractionOn, 1},
                                     {GlassTraced, 1},
                                     {GlassThin, 1},
                                     {DispersionOn, 1},
                                     {AbbeNumber, 250.0},
                                     {ReflectionOn, 1},
                                     {AnisotropyRotation.value, 90.0},
                                     {OpacityOn, 1},
                                     {OpacityClip, 1}});
  // Traced glass wins although thin glass is switched on as well.
  EXPECT_EQ(glass.glassMode.get(), GlassMode::Traced);
  // 250 is more than the core is given: the number is cut to 100.
  EXPECT_EQ(*glass.abbeNumber.get(), 100);
  // The angle becomes a share of a full turn: 90 / 360 = 0.25.
  EXPECT_FLOAT_EQ(glass.anisotropyRotation.get().value.get<Kestal::Rgb>().r, 0.25f);
  EXPECT_FALSE(glass.common.get().opacityClip.get());  // only textures are clipped

  // Subsurface scattering takes the place of refraction: although refraction is switched on, its
  // slot keeps the default, the diffuse colour also serves below the surface, and no medium is
  // built.
  NativeMtlData const skin = build({{VolumeOn, 1}, {VolumeMode, VolumeIsSubsurface}, {RefractionOn, 1}});
  EXPECT_EQ(skin.refract.get(), NativeMtlData().refract.get());
  EXPECT_EQ(skin.sssDiffuse.get(), skin.diffuse.get());
  EXPECT_FALSE(skin.medium.get());

  BaseMaterial* const waves =
      insert({{DisplacementOn, 1}, {DisplacementMinimum, 2.0}, {WaterLevelOn, 1}, {WaterLevel, 4.0}});
  BaseShader* const shader = BaseShader::Alloc(NodeType::ColourShader);
  // The material owns the shader from here on; the link that follows merely refers to it.
  waves->InsertShader(shader);
  waves->GetDataInstance()->SetLink(DisplacementShader, shader);
  auto const displacement = waves->GetNodeData<NubrixMaterial>()->buildDisplacement(waves, &pool, nullptr);
  // The level of 4.0 reaches the core relative to the displacement's range, which starts at 2.0
  // here, and not in the units of the parameter.
  EXPECT_FLOAT_EQ(displacement.waterLevel.get(), 0.25f);
  EXPECT_TRUE(displacement.map.get().map);
  pool.finalize();
}

// One stored colour of 0.1 is glass or not, depending on how the document reads it. Taken as
// linear it lets enough light pass; decoded from sRGB it would be about 0.01, which is too dark.
// The first and third cases differ in the profile alone and the last two in the workflow alone, so
// neither setting may be ignored.
TEST_F(GeneralMaterialNode, IsGlassInTheColoursOfItsDocument) {
  constexpr Int32 PROFILE = 2101, LINEAR_WORKFLOW = 2102;
  BaseMaterial* const material = insert({{RefractionOn, 1}, {Refraction.color, ::Vector(0.1, 0.1, 0.1)}});
  struct {
    Int32 profile;
    bool linearWorkflow, isGlass;
  } const CASES[] = {{0, true, false}, {1, false, true}, {2, true, true}, {2, false, false}};
  for (auto const& c : CASES) {
    SCOPED_TRACE(c.profile);
    document->GetDataInstance()->SetInt32(PROFILE, c.profile);
    document->GetDataInstance()->SetBool(LINEAR_WORKFLOW, c.linearWorkflow);
    EXPECT_EQ(material->GetNodeData<NubrixMaterial>()->isGlassMaterial(), c.isGlass);
  }
}

// Read gets no file here, just the level that the parameters were saved with. Level 0 kept the
// absorption distance in the texture's place, and level 1 a bump strength that is now ten times as
// large, 0.3 becoming 3.0. At level 4 refraction decides whether the volume is on, while level 10
// is left as it is. An upgrade that ran at too high a level would change newer documents each time
// they are opened.
TEST_F(GeneralMaterialNode, UpgradesStoredParameters) {
  struct {
    Int32 level;
    std::vector<Entry> stored, upgraded;
  } const CASES[] = {
      {0, {{Absorption.texture, 0.25}}, {{AbsorptionDistance, 0.25}, {VolumeOn, 1}, {ConserveEnergy, 0}}},
      {1, {{BumpStrength, 0.3}}, {{BumpStrength, 3.0}}},
      {2, {{BumpStrength, 0.3}}, {{BumpStrength, 0.3}}},
      {4, {{RefractionOn, 1}, {AbsorptionDistance, 2.0}}, {{VolumeOn, 1}, {ConserveEnergy, 1}}},
      {4, {{RefractionOn, 0}, {VolumeOn, 1}, {AbsorptionDistance, 2.0}}, {{VolumeOn, 0}}},
      {10, {{VolumeOn, 1}, {BumpStrength, 0.3}}, {{VolumeOn, 1}, {BumpStrength, 0.3}}}};
  for (auto const& c : CASES) {
    SCOPED_TRACE(c.level);
    BaseMaterial* const material = insert(c.stored);
    // Refers to the material's own container, so what Read changes there is seen in the comparison
    // below.
    BaseContainer& container = *material->GetDataInstance();
    EXPECT_TRUE(material->GetNodeData<NubrixMaterial>()->Read(material, nullptr, c.level));
    // Switches are compared as floats too, which lets one loop serve both kinds of value. Ids that
    // a case doesn't list go unchecked.
    for (Entry const& entry : c.upgraded) EXPECT_NEAR(container.GetFloat(entry.id), entry.value.GetFloat(), 1e-9);
  }
}

TEST_F(GeneralMaterialNode, MovesRoundEdgesAroundItsBump) {
  BaseMaterial* const material = insert({{RoundEdges, 0.5}, {BumpOn, 1}, {BumpStrength, 0.3}});
  BaseShader* const bump = BaseShader::Alloc(NodeType::ColourShader);
  material->InsertShader(bump);
  material->GetDataInstance()->SetLink(BumpShader, bump);
  // Level 2 is past the step that multiplies the bump strength by ten, so the 0.3 reaches the new
  // shader unscaled.
  EXPECT_TRUE(material->GetNodeData<NubrixMaterial>()->Read(material, nullptr, 2));
  BaseContainer const& container = *material->GetDataInstance();
  BaseList2D* const edges = container.GetLink(BumpShader, document);
  ASSERT_TRUE(edges && edges->GetType() == ShaderType::RoundEdges);
  // The strength has moved into the round edges shader along with the bump. If the material kept
  // its 0.3 as well, the bump would be weakened twice, to 0.3 * 0.3 = 0.09.
  EXPECT_EQ(container.GetFloat(BumpStrength), 1);
  constexpr Int32 STRENGTH = 11221, TEXTURE = 11222;
  EXPECT_EQ(edges->GetDataInstance()->GetFloat(STRENGTH), 0.3);
  EXPECT_EQ(edges->GetDataInstance()->GetLink(TEXTURE, document), bump);
}

TEST_F(GeneralMaterialNode, ShowsTheGroupsThatAreOn) {
  BaseMaterial* const material = insert();
  // A switch names the group it controls in its custom data; the answer is that group's hide flag.
  // The description is fetched anew at each call because it depends on the current parameters.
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

// The choice is limited to 0 to 14, so -3 is stored as 0 and 20 as 14. The exponent follows it but
// stays at 6 for the small choices, 0 and 3.
TEST_F(GeneralMaterialNode, ChoosesTheViewportTexture) {
  BaseMaterial* const material = insert();
  struct {
    Int32 choice, stored, exponent;
  } const CASES[] = {{-3, 0, 6}, {3, 3, 6}, {11, 11, 11}, {20, 14, 14}};
  for (auto const& c : CASES) {
    material->SetParameter(CommonMaterial::ViewportTexture, c.choice);
    EXPECT_EQ(material->GetDataInstance()->GetInt32(CommonMaterial::ViewportTexture), c.stored);
    EXPECT_EQ(material->GetDataInstance()->GetInt32(CommonMaterial::TextureExponent), c.exponent);
  }
}

// The product's name is dropped from the front, which leaves "Mat"; as "Mat" and "Mat.1" are
// taken, the next free number gives "Mat.2". The same word at the end of a name is left alone.
TEST_F(GeneralMaterialNode, GetsANameOfItsOwn) {
  insert("Mat");
  insert("Mat.1");
  struct {
    char const *name, *unique;
  } const CASES[] = {{"Nubrix Mat", "Mat.2"}, {"Old Nubrix", "Old Nubrix"}};
  for (auto const& c : CASES) {
    BaseMaterial* const material = insert(c.name);
    // The message works on the name that the material has at this moment, so the name has to be
    // set and the material inserted before it.
    material->Message(NodeMessage::Created, document);
    EXPECT_EQ(material->GetName(), String(c.unique));
  }
}

// Links to other materials, as layered materials have them.
class LinkingMaterial : public NubrixMaterialPlugin<LinkingMaterial, 1099002> {
 public:
  static constexpr Int32 LINK = 20000, SECOND_LINK = 20001;
  // Tells the base class which links lead to other materials. The conversion, the check for
  // circles and the marking are tested through these two.
  void getSubmaterials(SubmaterialList& list, bool) const override {
    for (Int32 const id : {LINK, SECOND_LINK}) list.addLink(getMaterial(), id);
  }
  RawMaterialData buildMaterial(BaseMaterial*, MaterialPool*, BaseThread*) const override { return {}; }
  int renderGlPreviewImage(BaseMaterial*, BaseDocument*, BaseThread*, BaseBitmap*, int, bool) override { return 1; }
  // The new material comes back without a document or a name of its own; whoever calls the option
  // inserts and names it.
  Kestal::Stack<ConversionOption> getConversionOptions() override {
    return {{"General", [](BaseNubrixMaterial&) { return BaseMaterial::Alloc(NubrixMaterial::PLUGIN_ID); }}};
  }
};

TEST_F(GeneralMaterialNode, ConvertsAtAButton) {
  // The type has to be registered before Alloc can create materials with its id.
  LinkingMaterial::registerMaterial("", 0, 0);
  BaseMaterial* const old = BaseMaterial::Alloc(LinkingMaterial::PLUGIN_ID);
  BaseMaterial* const user = BaseMaterial::Alloc(LinkingMaterial::PLUGIN_ID);
  for (BaseMaterial* const material : {old, user}) document->InsertMaterial(material);
  old->SetName("Old");
  user->GetDataInstance()->SetLink(LinkingMaterial::LINK, old);
  auto const getLinked = [&] { return user->GetDataInstance()->GetLink(LinkingMaterial::LINK, document); };
  // Presses a button of the old material and gives the first material of the document, which is
  // where a conversion puts its result.
  auto const press = [&](Int32 button) {
    DescriptionCommand command{DescID(button)};
    old->Message(NodeMessage::Command, &command);
    return document->GetFirstMaterial();
  };

  BaseMaterial* const copy = press(CommonMaterial::Convert);
  EXPECT_EQ(copy->GetType(), NubrixMaterial::PLUGIN_ID);
  EXPECT_EQ(copy->GetName().SubStr(0, 10), String("Converted "));
  EXPECT_EQ(document->GetActiveMaterial(), copy);
  EXPECT_EQ(getLinked(), old);

  // A link notices when its target is freed, so the test can ask about the old material without
  // touching a pointer that may dangle.
  BaseLink former;
  former.SetLink(old);
  BaseMaterial* const replacement = press(CommonMaterial::ConvertAndReplace);
  EXPECT_NE(replacement, copy);
  EXPECT_EQ(getLinked(), replacement);
  EXPECT_TRUE(former.ForceGetLink());  // the host's threads may still read it
  // The old material is freed here, as a task of the main thread, and its pointer must not be
  // followed afterwards.
  Kestal::processMainThreadTasks();
  EXPECT_FALSE(former.ForceGetLink());

  // One step of undo brings back both the material and the link to it. The restored material is
  // looked up by name, since the old pointer no longer counts.
  EXPECT_TRUE(document->Undo());
  BaseList2D* const restored = find("Old");
  ASSERT_TRUE(restored);
  EXPECT_EQ(getLinked(), restored);
}

TEST_F(GeneralMaterialNode, RefusesCirclesOfMaterials) {
  LinkingMaterial::registerMaterial("", 0, 0);
  BaseMaterial* chain[3];
  for (BaseMaterial*& material : chain) {
    material = BaseMaterial::Alloc(LinkingMaterial::PLUGIN_ID);
    document->InsertMaterial(material);
  }
  // Asks the owner whether it would accept the candidate in its link; nothing is linked by asking.
  auto const isAllowed = [](BaseMaterial* owner, BaseMaterial* candidate) {
    LinkCheckData check{LinkingMaterial::LINK, nullptr, candidate};
    owner->Message(NodeMessage::LinkCheck, &check);
    return check.result;
  };
  chain[0]->GetDataInstance()->SetLink(LinkingMaterial::LINK, chain[1]);
  chain[1]->GetDataInstance()->SetLink(LinkingMaterial::LINK, chain[2]);
  // The chain runs 0 to 1 to 2. A new material may follow its end, but the end itself or material
  // 0 would close a circle, the latter across two links.
  EXPECT_TRUE(isAllowed(chain[2], insert()));
  EXPECT_FALSE(isAllowed(chain[2], chain[2]));
  EXPECT_FALSE(isAllowed(chain[2], chain[0]));

  // A document may hold a circle all the same.
  chain[2]->GetDataInstance()->SetLink(LinkingMaterial::LINK, chain[0]);
  // The walk has to stop at materials it has already been to, or it would run round this circle
  // for ever.
  chain[0]->Message(NodeMessage::MarkMaterials);
  EXPECT_TRUE(chain[2]->HasBits(NodeBit::Marked));

  // Many ways may lead to one material.
  BaseMaterial* first = chain[0];
  // Both links of a new material lead to the one before, so the number of ways doubles with each
  // round, up to 2^60. The marking finishes only if it enters a material once instead of once per
  // way.
  for (int i = 0; i < 60; ++i) {
    BaseMaterial* const next = BaseMaterial::Alloc(LinkingMaterial::PLUGIN_ID);
    document->InsertMaterial(next);
    for (Int32 const id : {LinkingMaterial::LINK, LinkingMaterial::SECOND_LINK})
      next->GetDataInstance()->SetLink(id, first);
    first = next;
  }
  first->Message(NodeMessage::MarkMaterials);

  // With data, the message also exchanges links: those to chain[1] are turned to the new material.
  MarkMaterials marks{chain[1], insert("New")};
  chain[0]->Message(NodeMessage::MarkMaterials, &marks);
  EXPECT_EQ(chain[0]->GetDataInstance()->GetLink(LinkingMaterial::LINK, document), marks.replacement);
}

// The first two cases differ in the last colour alone: white lets light pass, 0.04 is too little.
// With a first value of 100 even white doesn't make glass.
TEST(HostMaterials, AreGlassWhenLightPasses) {
  EXPECT_TRUE(isGlass(1.5, {0, 0, 0}, {1, 1, 1}));
  EXPECT_FALSE(isGlass(1.5, {0, 0, 0}, {0.04, 0.04, 0.04}));
  EXPECT_FALSE(isGlass(100, {1, 1, 1}, {1, 1, 1}));
}
