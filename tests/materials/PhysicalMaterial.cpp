// The physical material as its user meets it: presets, modes, panels, old files.
#include "materials/PhysicalMaterial.h"

#include "cinema/BaseShader.h"
#include "cinema/Colour.h"
#include "cinema/Description.h"
#include "cinema/DocumentFile.h"
#include "cinema/HostScript.h"
#include "cinema/NodeTypes.h"
#include "cinema/WorldContainer.h"
#include "gui/GlobalPreferences.h"
#include "materials/LightMaterialParameters.h"
#include "materials/NodesInDocument.h"
#include "materials/OldFiles.h"
#include "materials/PhysicalMaterialParameters.h"
#include "materials/PhysicalPresets.h"
#include "nubrixcore/PhysicalPresets.h"
#include "renderer/RenderVP.h"
#include "utils/Converter.h"

using namespace Kestal::Nubrix;
using namespace PhysicalMaterialParameter;

namespace {

// The Preset parameter holds the number of the preset shifted by FirstPreset, so comparisons with
// it go through this function.
constexpr Int32 toChoice(PhysicalMtlPreset preset) { return FirstPreset + Int32(preset); }

class PhysicalMaterialNode : public NodesInDocument {
 protected:
  // The document owns the material from here on, so the tests never free what they insert, and
  // materials of earlier cases stay beside the new one.
  BaseMaterial& insert() {
    BaseMaterial* const material = BaseMaterial::Alloc(MaterialType::Physical);
    document->InsertMaterial(material);
    return *material;
  }
  // The preset is set after insertion, because its colours and distances depend on the profile and
  // unit of the document the material is in.
  BaseMaterial& insert(PhysicalMtlPreset preset) {
    BaseMaterial& material = insert();
    material.SetParameter(Preset, toChoice(preset));
    return material;
  }
  // Changes preferences of the whole program. They count for materials made afterwards, so call
  // this before insert().
  void prefer(RoughnessModeChoice roughness, IorModeChoice ior) {
    BaseContainer& preferences = *WorldPreferences(RenderVP::PLUGIN_ID);
    preferences.SetInt32(GlobalPreferences::NewRoughnessMode, roughness);
    preferences.SetInt32(GlobalPreferences::NewIorMode, ior);
  }
  // Reads the stored value, not what a panel shows. Choices are read through it as well; such
  // small integers are exact as double, so they can be compared with EXPECT_EQ.
  static double getNumber(BaseMaterial& material, Int32 id) { return material.GetDataInstance()->GetFloat(id); }
};

}

TEST_F(PhysicalMaterialNode, HoldsItsNumbersInThePreferredModes) {
  // Both rows describe the same surfaces. Glossiness is 1 - roughness, so 0.45 becomes 0.55.
  // Specular is ((n - 1) / (n + 1))^2 / 0.08, so an index of 1.5 gives 0.04 / 0.08 = 0.5 and 1.52
  // gives about 0.5322.
  struct {
    RoughnessModeChoice roughnessMode;
    IorModeChoice iorMode;
    double newRoughness, newIor, frosted, frostedIor;
  } const CASES[] = {{AsRoughness, AsIor, 0.75, 1.5, 0.45, 1.52}, {AsGlossiness, AsSpecular, 0.25, 0.5, 0.55, 0.5322}};
  for (auto const& c : CASES) {
    SCOPED_TRACE(c.iorMode);
    prefer(c.roughnessMode, c.iorMode);
    BaseMaterial& material = insert();
    EXPECT_NEAR(getNumber(material, BaseRoughness.value), c.newRoughness, 1e-6);
    EXPECT_NEAR(getNumber(material, BaseIor.value), c.newIor, 1e-6);
    // A preset has to convert its numbers to the modes the material is in and leave the modes
    // themselves alone.
    material.SetParameter(Preset, toChoice(PhysicalMtlPreset::GlassFrosted));
    EXPECT_NEAR(getNumber(material, BaseRoughness.value), c.frosted, 1e-6);
    EXPECT_NEAR(getNumber(material, BaseIor.value), c.frostedIor, 1e-4);
  }
}

TEST_F(PhysicalMaterialNode, ConvertsItsIndicesWithTheirMode) {
  BaseMaterial& material = insert();
  // An index of 3 gives 0.25 / 0.08 = 3.125. An index of 20 still converts to 10.2324, but the way
  // back ends at 3, the largest index the parameter offers.
  struct {
    double ior, specular, back;
  } const CASES[] = {{1, 0, 1}, {1.5, 0.5, 1.5}, {3, 3.125, 3}, {20, 10.2324, 3}};
  for (auto const& c : CASES) {
    SCOPED_TRACE(c.ior);
    for (Int32 const id : {BaseIor.value, CoatingIor.value}) material.SetParameter(id, c.ior);
    // The specular mode is set twice on purpose: choosing the mode that is already active must not
    // convert the number again. Each round ends in AsIor, so the next one can enter a plain index.
    for (auto const& [mode, expected] :
         {std::pair(AsSpecular, c.specular), {AsSpecular, c.specular}, {AsIor, c.back}}) {
      material.SetParameter(IorMode, Int32(mode));
      for (Int32 const id : {BaseIor.value, CoatingIor.value}) EXPECT_NEAR(getNumber(material, id), expected, 1e-4);
    }
  }
}

// Whatever was chosen before.
TEST_F(PhysicalMaterialNode, PresetsMakeTheSameEveryTime) {
  // This one material goes through all the presets, so whatever a preset fails to reset is still
  // there when the next one is compared.
  BaseMaterial& used = insert();
  for (Kestal::GenericEnumItem const& earlier : Kestal::enumItems<PhysicalMtlPreset>()) {
    // 12 and 35 have no common factor, so 35 consecutive values lead to 35 different presets in a
    // mixed order: 0 gives 5, 1 gives 17, 2 gives 29, 3 gives 6.
    auto const next = PhysicalMtlPreset((earlier.value * 12 + 5) % 35);  // reaches all
    SCOPED_TRACE(int(next));
    used.SetParameter(Preset, toChoice(next));
    // The preset writes many parameters that would make the material custom if a user edited them;
    // its own writes must not.
    EXPECT_EQ(getNumber(used, Preset), toChoice(next));
    BaseContainer const &again = *used.GetDataInstance(), &fresh = *insert(next).GetDataInstance();
    // IdAt() turns negative behind the last entry, which ends the loop. Entries outside the range
    // of the layers are skipped, as presets are not compared on them.
    for (Int32 i = 0; fresh.IdAt(i) >= 0; ++i)
      if (Int32 const id = fresh.IdAt(i); id > FirstLayer && id < End) {
        EXPECT_EQ(again.GetData(id), fresh.GetData(id)) << id;
      }
    // The loop above visits the entries of the fresh material. The switches are compared by id as
    // well, so that a layer left on by an earlier preset shows even where the fresh material has
    // no entry for it.
    for (Int32 const id : {RefractionOn, CoatingOn, SheenOn, VolumeOn, SubsurfaceOn, TranslucencyOn, RefractionColorOn})
      EXPECT_EQ(again.GetBool(id), fresh.GetBool(id)) << id;
  }
}

// Readable documents hold what a preset has set; one that names nothing but the preset has to enter it.
TEST_F(PhysicalMaterialNode, APresetAloneIsNoSubstanceInAReadableDocument) {
  constexpr Int32 JSON = DocumentFormat::Json;
  auto const isReported = [&] {
    std::vector<std::string> const lines = takeLines();
    return std::ranges::any_of(lines, [](auto& line) { return line.find("\"gold\": a preset") != line.npos; });
  };
  // The same preset is written under either key. "params" merely stores the number, while "set"
  // enters it as a parameter and so brings in the numbers of the substance.
  auto const open = [&](char const* key) {
    BaseDocument::Free(document);
    document = ParseDocument((R"({"cinema": 1, "materials": [{"id": "gold", "type": 1056306, ")" + std::string(key) +
                              R"(": {"20104": 19}}]})")
                                 .c_str());
  };
  open("params");
  EXPECT_TRUE(isReported());
  open("set");
  Filename const file((folder / "gold.json").c_str());
  EXPECT_TRUE(SaveDocument(document, file, 0, JSON));
  BaseDocument::Free(document);
  // The saved document has to contain the numbers themselves: loading it raises no complaint, and
  // the metal mode is there without the preset being entered again.
  document = LoadDocument(file, SCENEFILTER(0));
  EXPECT_FALSE(isReported());
  EXPECT_EQ(getNumber(*document->GetFirstMaterial(), MetalMode), IsMetal);
}

TEST_F(PhysicalMaterialNode, PresetsFitTheDocument) {
  constexpr Int32 PROFILE = 2101;
  enum { Srgb = 0, Linear = 1 };
  enum Property { Color = 0, AbsorptionColor = 19, Distance = 21, BlueN = 35, RedK = 36 };  // the core's numbers
  // Yields the value of the first entry for the property, or that of an empty entry if the preset
  // has none.
  auto const find = [](PhysicalMtlPreset preset, Property property) {
    for (PhysicalMtlPresetEntry const& entry : getPhysicalMtlPresetData(int(preset)))
      if (entry.property == property) return entry.value;
    return PhysicalMtlPresetEntry().value;
  };
  // Compares in linear light: the shown colour is converted back and may differ from the core's by
  // less than 0.001 in length.
  auto const isDisplayOf = [](::Vector const& shown, Kestal::Rgb const& linear) {
    return (TransformColor(shown, SrgbToLinear) - Converter::toVector(linear)).GetLength() < 1e-3;
  };

  Kestal::Rgb const yellow = find(PhysicalMtlPreset::GoldYellow, Color).get<Kestal::Rgb>();
  // In a linear document the colour of the preset is stored unchanged, which allows the exact
  // comparison below. The profile has to be set before the preset is.
  document->SetParameter(PROFILE, Int32(Linear));
  BaseMaterial& gold = insert(PhysicalMtlPreset::GoldYellow);
  BaseContainer const& c = *gold.GetDataInstance();
  EXPECT_EQ(c.GetInt32(MetalMode), IsMetal);
  EXPECT_TRUE(c.GetBool(ComplexIorOn));
  EXPECT_EQ(c.GetVector(ComplexIorN).z, find(PhysicalMtlPreset::GoldYellow, BlueN).get<float>());
  EXPECT_EQ(c.GetVector(ComplexIorK).x, find(PhysicalMtlPreset::GoldYellow, RedK).get<float>());
  EXPECT_EQ(c.GetVector(BaseColor.color), Converter::toVector(yellow));

  document->SetParameter(PROFILE, Int32(Srgb));
  // The preset is chosen again because the colour is converted at that moment, with the profile
  // the document has then.
  gold.SetParameter(Preset, toChoice(PhysicalMtlPreset::GoldYellow));
  EXPECT_TRUE(isDisplayOf(c.GetVector(BaseColor.color), yellow));

  // The core gives distances in millimetres and the document here counts in centimetres, so 50
  // from the core would be stored as 5.
  constexpr float MILLIMETRES = 10;  // in a unit of the document
  BaseMaterial& glass = insert(PhysicalMtlPreset::GlassTinted);
  EXPECT_FLOAT_EQ(getNumber(glass, AbsorptionDistance) * MILLIMETRES,
                  find(PhysicalMtlPreset::GlassTinted, Distance).get<float>());
  // Unlike the base colour, the absorption colour is expected unconverted, although the document
  // is in sRGB by now.
  EXPECT_EQ(glass.GetDataInstance()->GetVector(Absorption.color),
            Converter::toVector(find(PhysicalMtlPreset::GlassTinted, AbsorptionColor).get<Kestal::Rgb>()));
}

TEST_F(PhysicalMaterialNode, BecomesCustomWhenItsSubstanceIsEdited) {
  // What belongs to the substance makes the preset custom. Opacity, emission, displacement, bump
  // strength and the parameters common to all materials can be edited while the preset stays.
  struct {
    char const* name;
    Int32 id;
    bool makesCustom;
  } const CASES[] = {{"colour", BaseColor.color, true},
                     {"IOR mode", IorMode, true},
                     {"a layer", CoatingOn, true},
                     {"opacity", Opacity.level, false},
                     {"emission", EmissionOn, false},
                     {"displacement", DisplacementMaximum, false},
                     {"bump strength", BaseBumpStrength, false},
                     {"of every material", CommonMaterial::MaterialId, false}};
  for (auto const& c : CASES) {
    SCOPED_TRACE(c.name);
    // A new material for each case, since one that has become custom would stay so and spoil the
    // cases after it.
    BaseMaterial& material = insert(PhysicalMtlPreset::Iron);
    // The same 1.0 goes to colours, switches and modes alike; what counts is that the parameter
    // was set, not its value.
    material.SetParameter(c.id, 1.0);
    EXPECT_EQ(material.GetDataInstance()->GetInt32(Preset) == CustomPreset, c.makesCustom);
  }
}

TEST_F(PhysicalMaterialNode, ShowsTheFirstTextureOfANumberAsItIs) {
  BaseMaterial& material = insert();
  // Puts the texture into the channel, or empties it for null, and returns the number the channel
  // has afterwards.
  auto const link = [&](ValueChannel const& channel, BaseShader* texture) {
    material.SetParameter(channel.texture, texture ? GeData(texture) : GeData());
    return getNumber(material, channel.value);
  };
  BaseShader* const texture = insertShader(NodeType::ColourShader);
  // Roughness goes to 1 with its first texture, so that the texture is not dimmed by the number.
  // The index below keeps its 1.5.
  EXPECT_EQ(link(SheenRoughness, texture), 1);
  EXPECT_EQ(link(BaseIor, texture), 1.5);

  // Another one in its place leaves what was set since.
  material.SetParameter(SheenRoughness.value, 0.4);
  link(SheenRoughness, nullptr);
  // Emptying the slot and filling it again must not bring the 1 back over the 0.4 that was
  // entered.
  EXPECT_EQ(link(SheenRoughness, texture), 0.4);
}

TEST_F(PhysicalMaterialNode, AsksBeforeItReplacesEdits) {
  BaseMaterial& material = insert(PhysicalMtlPreset::Iron);
  // The flag marks the change as made by the user, which is what brings up the question; presets
  // set by insert() lack it. Returns the choice that is in force afterwards.
  auto const choose = [&](PhysicalMtlPreset preset) {
    material.SetParameter(Preset, toChoice(preset), DESCFLAGS_SET::UserInteraction);
    return Int32(getNumber(material, Preset));
  };
  EXPECT_EQ(choose(PhysicalMtlPreset::Water), toChoice(PhysicalMtlPreset::Water)) << "nothing to ask";
  material.SetParameter(BaseIor.value, 1.4);
  // The answer has to be ready before the choice is made, as the question comes up within
  // SetParameter(). Declining keeps both the custom state and the edited index of 1.4.
  HostScript::Get().Answer(Ask::Question, false, "preset");
  EXPECT_EQ(choose(PhysicalMtlPreset::Diamond), CustomPreset);
  EXPECT_EQ(getNumber(material, BaseIor.value), 1.4);
  HostScript::Get().Answer(Ask::Question, true, "preset");
  EXPECT_EQ(choose(PhysicalMtlPreset::Diamond), toChoice(PhysicalMtlPreset::Diamond));
  EXPECT_NEAR(getNumber(material, BaseIor.value), 2.42, 1e-6);
}

TEST_F(PhysicalMaterialNode, NamesItsNumbersByTheirModes) {
  BaseMaterial& material = insert();
  // The upper limit follows the mode too: the largest index 3 corresponds to a specular value of
  // 0.25 / 0.08 = 3.125.
  struct {
    Int32 roughnessMode, iorMode;
    char const *roughness, *ior, *texture;
    double largest;
  } const CASES[] = {{AsRoughness, AsIor, "Roughness", "IOR", "IOR texture", 3},
                     {AsGlossiness, AsSpecular, "Glossiness", "Specular", "Specular texture", 3.125}};
  for (auto const& c : CASES) {
    SCOPED_TRACE(c.ior);
    material.SetParameter(RoughnessMode, c.roughnessMode);
    material.SetParameter(IorMode, c.iorMode);
    // A new description for each case, so that no names from the previous modes remain in it.
    Description description;
    ASSERT_TRUE(material.GetDescription(&description));
    auto const getEntry = [&](Int32 id) -> BaseContainer const& { return *description.GetParameterI(id); };
    for (Int32 const id : {BaseRoughness.value, CoatingRoughness.value, SheenRoughness.value, SheenRoughnessLabel})
      EXPECT_EQ(getEntry(id).GetString(DescKey::Name), ::String(c.roughness));
    for (Int32 const id : {BaseIor.value, CoatingIor.value})
      EXPECT_EQ(getEntry(id).GetString(DescKey::Name), ::String(c.ior));
    EXPECT_EQ(getEntry(BaseIor.texture).GetString(DescKey::Name), ::String(c.texture));
    EXPECT_NEAR(getEntry(CoatingIor.value).GetFloat(DescKey::Maximum), c.largest, 1e-4);

    BaseContainer const& presets = *getEntry(Preset).FindContainer(DescKey::Choices);
    // The position checks the order of the menu, and the text below checks that the name of a
    // preset is split into words.
    EXPECT_EQ(presets.IdAt(2), toChoice(PhysicalMtlPreset::AluminiumBrushed));
    EXPECT_EQ(presets.GetString(toChoice(PhysicalMtlPreset::GoldOldRough)), ::String("Gold Old Rough"));
  }
}

TEST_F(PhysicalMaterialNode, OffersWhatItsSurfaceCanHave) {
  auto const isEnabled = [](BaseMaterial& material, Int32 id) {
    return bool(material.GetEnabling(id, {}, {}, nullptr));
  };
  // One of each kind: a metal, solid glass, a thin pane and an opaque plastic. The columns of the
  // table follow this order.
  BaseMaterial &gold = insert(PhysicalMtlPreset::GoldYellow), &glass = insert(PhysicalMtlPreset::Glass),
               &pane = insert(PhysicalMtlPreset::GlassArchitectural),
               &plastic = insert(PhysicalMtlPreset::PlasticPvcOpaque);
  // The edge colour is off for all four: three are no metals, and gold takes its colour from
  // complex indices. Glass and pane differ in dispersion, tint and translucency.
  struct {
    char const* name;
    Int32 id;
    bool gold, glass, pane, plastic;
  } const CASES[] = {{"colour", BaseColor.color, false, true, true, true},  // gold has exact indices instead
                     {"edge colour", EdgeColor.color, false, false, false, false},
                     {"complex IOR", ComplexIorN, true, false, false, false},
                     {"refraction", RefractionOn, false, true, true, true},
                     {"dispersion", DispersionOn, false, true, false, true},
                     {"tint", RefractionColorOn, false, false, true, false},
                     {"translucency", TranslucencyOn, false, false, true, false},
                     {"subsurface scattering", SubsurfaceOn, false, false, false, true},
                     {"volume", VolumeOn, false, true, true, false}};
  for (auto const& c : CASES) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(isEnabled(gold, c.id), c.gold);
    EXPECT_EQ(isEnabled(glass, c.id), c.glass);
    EXPECT_EQ(isEnabled(pane, c.id), c.pane);
    EXPECT_EQ(isEnabled(plastic, c.id), c.plastic);
  }

  // A texture may make it a metal here and something else there.
  BaseShader* const rust = BaseShader::Alloc(NodeType::ColourShader);
  // The shader is inserted into the material before it is linked, so that the material owns it.
  gold.InsertShader(rust);
  gold.SetParameter(MetalnessTexture, rust);
  // With a texture for metalness, both the parameters of metals and those of other substances are
  // in use. The fixed choice of the metal mode then has no say and is disabled.
  for (Int32 const id : {BaseColor.color, RefractionOn, ComplexIorN}) EXPECT_TRUE(isEnabled(gold, id)) << id;
  EXPECT_FALSE(isEnabled(gold, MetalMode));
}

TEST_F(PhysicalMaterialNode, KnowsWhetherItIsGlass) {
  // The edits are applied in order on top of the preset. A white sheen hides the water just while
  // its layer is on, and switching on refraction does not turn gold into glass, since it remains a
  // metal.
  struct {
    char const* name;
    PhysicalMtlPreset preset;
    std::vector<std::pair<Int32, GeData>> edits;
    bool isGlass;
  } const CASES[] = {
      {"water", PhysicalMtlPreset::Water, {}, true},
      {"without refraction", PhysicalMtlPreset::Water, {{RefractionAmount.value, 0.0}}, false},
      {"switched off", PhysicalMtlPreset::Water, {{RefractionOn, false}}, false},
      {"below cloth", PhysicalMtlPreset::Water, {{SheenOn, true}, {SheenColor.color, ::Vector(1, 1, 1)}}, false},
      {"without its cloth", PhysicalMtlPreset::Water, {{SheenOn, false}, {SheenColor.color, ::Vector(1, 1, 1)}}, true},
      {"gold", PhysicalMtlPreset::GoldYellow, {{RefractionOn, true}}, false},
      {"plastic", PhysicalMtlPreset::PlasticPvcOpaque, {}, false}};
  for (auto const& c : CASES) {
    SCOPED_TRACE(c.name);
    BaseMaterial& material = insert(c.preset);
    for (auto const& [id, value] : c.edits) material.SetParameter(id, value);
    EXPECT_EQ(material.GetNodeData<PhysicalMaterial>()->isGlassMaterial(), c.isGlass);
  }
}

TEST_F(PhysicalMaterialNode, BecomesALightOfItsGlowAndOpacity) {
  namespace Light = LightMaterialParameter;
  BaseMaterial& material = insert();
  BaseShader* const holes = BaseShader::Alloc(NodeType::ColourShader);
  material.InsertShader(holes);
  material.SetParameter(Emission.color, ::Vector(1, 0.5, 0.25));
  material.SetParameter(Emission.amount, 0.75);
  // Set to something other than the default so that the check below can tell that the conversion
  // drops it.
  material.SetParameter(EmissionDirectionality, 0.5);
  material.SetParameter(OpacityOn, true);
  material.SetParameter(Opacity.texture, holes);
  BaseNubrixMaterial& data = *material.GetNodeData<PhysicalMaterial>();
  auto const options = data.getConversionOptions();
  // The conversion to a light is expected as the last option; another one added behind it would
  // break this index.
  BaseMaterial* const light = options[options.size() - 1].convert(data);
  ASSERT_TRUE(light && light->GetType() == MaterialType::Light);
  // The converted material is not yet in a document. Inserting it hands over the ownership and
  // lets the link to its texture be resolved below.
  document->InsertMaterial(light);
  BaseContainer const& c = *light->GetDataInstance();
  EXPECT_EQ(c.GetVector(Light::Emission.color), ::Vector(1, 0.5, 0.25));
  EXPECT_EQ(c.GetFloat(Light::Emission.amount), 0.75);
  EXPECT_EQ(c.GetFloat(Light::Directionality), 0) << "shines to all sides";
  EXPECT_TRUE(c.GetBool(Light::OpacityOn));
  BaseList2D* const texture = c.GetLink(Light::Opacity.texture, document);
  // The light needs a copy of its own, because the original shader still belongs to the material
  // that was converted.
  EXPECT_TRUE(texture && texture != holes);
}

using OldPhysicalMaterials = OldFiles<MaterialType::Physical>;

TEST_F(OldPhysicalMaterials, KeepTheirBumpsTintAndTranslucency) {
  // The same numbers are saved at each level. Old levels have to move them, so 0.4 becomes the
  // translucency fraction and the tint goes to the refraction colour, while the newest level must
  // leave them unused.
  constexpr char JSON[] = R"({ "cinema": 1, "materials": [ { "type": 1056306,
    "shaders": [ { "id": "grain", "type": 5832 }, { "id": "veins", "type": 5832 } ],
    "unset": [21302, 21303, 21304, 21305, 21306], "params": { "20104": 12, "20217": 0.5, "20201": [0.2, 0.7, 0.1], "20202": {"link": "veins"}, "20214": 0.4,
                "20215": {"link": "veins"}, "20305": [1.0, 0.5, 0.5], "20306": {"link": "grain"}, "20308": 0.25,
                "20309": 3 } } ] })";
  for (Int32 const level : {0, 1, 2}) {
    SCOPED_TRACE(level);
    openFrom(level, JSON);
    for (bool const isSavedAgain : {false, true}) {
      if (isSavedAgain) saveAndOpen(2);
      BaseContainer const& c = getParameters();
      // Conversion changes the substance, so documents below level 2 end up custom and level 2
      // keeps preset 12. Bump and tint are converted from level 0 alone, translucency from levels
      // 0 and 1.
      EXPECT_EQ(c.GetInt32(Preset), level < 2 ? CustomPreset : 12);
      EXPECT_EQ(c.GetBool(BaseBumpOn), level < 1);
      EXPECT_EQ(c.GetBool(RefractionColorOn), level < 1);
      EXPECT_EQ(c.GetBool(TranslucencyOn), level < 2);
      if (level < 2) { EXPECT_EQ(c.GetFloat(TranslucencyFraction.value), 0.4); }
      EXPECT_EQ(c.GetLink(TranslucencyFraction.texture, document) != nullptr, level < 2);
      // The translucency colour has to receive the texture linked to the base colour.
      EXPECT_EQ(c.GetLink(TranslucencyColor.texture, document) != nullptr, level < 2) << "it had the base colour";
      // The tint is taken over from level 0 alone, so the remaining checks do not hold for the
      // others.
      if (level > 0) continue;
      EXPECT_EQ(c.GetVector(RefractionColor.color), ::Vector(1, 0.5, 0.5));
      EXPECT_TRUE(c.GetLink(RefractionColor.texture, document));
      EXPECT_EQ(c.GetFloat(RefractionColor.amount), 0.25);
      EXPECT_EQ(c.GetInt32(RefractionColor.mode), 3);
    }
  }
}
