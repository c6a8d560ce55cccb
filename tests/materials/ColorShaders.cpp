// Shaders that mix and correct colours: what their parameters do, what users hear of damaged input, and older files.
#include <fstream>

#include "cinema/BaseMaterial.h"
#include "cinema/Colour.h"
#include "cinema/CustomData.h"
#include "cinema/DocumentFile.h"
#include "cinema/NodeTypes.h"
#include "cinema/Registration.h"
#include "cinema/ShaderData.h"
#include "cinema/ShaderSampling.h"
#include "kestal/FileUtils.h"
#include "kestal/MainThread.h"
#include "materials/HostSample.h"
#include "materials/NodesInDocument.h"
#include "materials/shaders/ColorMixParameters.h"
#include "materials/shaders/MixtureParameters.h"
#include "materials/shaders/OutputParameters.h"
#include "materials/shaders/TonemapControlParameters.h"
#include "materials/utils/C4DColorMixedMapSlot.h"
#include "materials/utils/MaterialImporter.h"
#include "plugin/PluginIds.h"
#include "renderer/MaterialPool.h"
#include "tintora/ColorCorrectMap.h"
#include "tintora/ColorMathMap.h"
#include "tintora/Lut.h"
#include "tintora/MixMap.h"
#include "tintora/testing/FixedShadeContext.h"
#include "utils/Converter.h"

namespace Kestal::Nubrix {

namespace {

// Shaders are inserted into one material of the document, and evaluate translates them for the
// core and reads a single colour. Tests change a container and call evaluate again to see the
// effect.
class ColorShaders : public NodesInDocument {
 protected:
  void SetUp() override {
    NodesInDocument::SetUp();
    material = BaseMaterial::Alloc(MaterialType::General);
    // The messages about damaged input are searched for this name.
    material->SetName("wall");
    document->InsertMaterial(material);
  }

  // The shader belongs to the material from here on, so tests do not free it, unlike those that
  // MaterialImporter returns.
  BaseShader* insert(Int32 type) {
    BaseShader* const shader = BaseShader::Alloc(type);
    material->InsertShader(shader);
    return shader;
  }
  // A texture of one colour, given as light.
  BaseShader* insertColor(Rgb const& light) {
    BaseShader* const shader = insert(ShaderType::ColorMix);
    ::Vector const shown = TransformColor(Converter::toVector(light), LinearToSrgb);
    // The parameter holds the colour as displayed, and translation turns it back into light. Light
    // of 0.5 is stored as about 0.735 and comes out of evaluate as 0.5.
    shader->GetDataInstance()->SetVector(ColorMixParameter::Color.color, shown);
    return shader;
  }

  // A new pool for each call makes sure that changed parameters are translated again. The colour
  // is computed before the pool is finalized.
  Rgb evaluate(BaseShader* shader, RayType ray = RayType::direct) {
    MaterialPool pool;
    pool.initialize(document, MaterialPool::Flag::NoHostShading);
    FixedShadeContext context;
    context.rayType = ray;
    ColorOrMap::Evaluator const map(ColorOrMap(pool.getShader(shader, nullptr, ShaderFlag::InitializeShader, {})));
    Rgb const color = map.evalColor(context, nullptr).getRgb();
    pool.finalize();
    return color;
  }

  BaseMaterial* material = nullptr;
};

}

TEST_F(ColorShaders, OutputHasEveryCorrection) {
  using namespace OutputParameter;
  constexpr Int32 SPLINE = 1009060;
  // The luminance of the texture's light with the Rec. 709 weights, about 0.294: what remains when
  // saturation is taken away.
  constexpr float GREY = 0.2126f * 0.5f + 0.7152f * 0.25f + 0.0722f * 0.125f;
  std::string const table = (folder / "grey.cube").string();
  // The table halves red and keeps green and blue, so 0.5, 0.25, 0.125 becomes 0.25, 0.25, 0.125.
  // The temporary stream closes the file at the end of the statement, before a shader reads it.
  std::ofstream(table) << "LUT_1D_SIZE 2\n0 0 0\n0.5 1 1\n";
  SplineData low;
  low.FlushKnots();
  // A flat curve at 0.1: any input to the channel it belongs to becomes 0.1.
  for (double x : {0, 1}) low.InsertKnot({.position = {x, 0.1, 0}});
  // Each case starts from light of 0.5, 0.25, 0.125. An exposure of 1 doubles it, a third of the
  // hue circle moves the channels on by one place, and gamma 2 takes the square root. Contrast 2
  // stretches around 0.5, so blue becomes (0.125 - 0.5) * 2 + 0.5 = -0.25, which is not clamped.
  struct {
    Int32 id;
    GeData value;
    Rgb result;
    // Set for the corrections that have a switch of their own. Zero means that the value acts at
    // once.
    Int32 switchId = 0;
  } const CASES[] = {{Exposure, 1.0, {1, 0.5f, 0.25f}},
                     {Multiplier, ::Vector(1, 0, 2), {0.5f, 0, 0.25f}},
                     {GreenTint, 1.0, {0.5f, 0.5f, 0.125f}},
                     {HueShift, 1.0 / 3, {0.125f, 0.5f, 0.25f}},
                     {Saturation, -1.0, {GREY, GREY, GREY}},
                     {Brightness, 0.1, {0.6f, 0.35f, 0.225f}},
                     {Contrast, 2.0, {0.5f, 0, -0.25f}},
                     {Gamma, 2.0, {0.70711f, 0.5f, 0.35355f}},
                     {Invert, true, {0.5f, 0.75f, 0.875f}},
                     {LutFile, Filename(table.c_str()), {0.25f, 0.25f, 0.125f}, LutOn},
                     {Curves[2], GeData(SPLINE, low), {0.5f, 0.1f, 0.125f}, CurvesOn}};
  BaseShader* const texture = insertColor({0.5f, 0.25f, 0.125f});
  for (auto const& test : CASES) {
    SCOPED_TRACE(test.id);
    // A new shader for each case keeps the corrections from adding up.
    BaseShader* const shader = insert(ShaderType::Output);
    BaseContainer& c = *shader->GetDataInstance();
    c.SetLink(Texture, texture);
    c.SetData(test.id, test.value);
    // A table or curve that is entered but not switched on must leave the texture as it is.
    expectNear(evaluate(shader), test.switchId ? Rgb(0.5f, 0.25f, 0.125f) : test.result);
    if (test.switchId) c.SetBool(test.switchId, true);
    expectNear(evaluate(shader), test.result);
  }
}

TEST_F(ColorShaders, MixtureLaysOneColorOverTheOther) {
  using namespace MixtureParameter;
  BaseShader* const shader = insert(ShaderType::Mixture);
  BaseContainer& c = *shader->GetDataInstance();
  c.SetLink(Top.texture, insertColor({0.8f, 0.8f, 0.8f}));
  c.SetLink(Base.texture, insertColor({0.4f, 0.4f, 0.4f}));
  // The steps add up, with 0.8 on top of 0.4. Half the amount gives 0.6. Multiplied, it is (0.4 +
  // 0.8 * 0.4) / 2 = 0.36. Level 0.5 makes the top 0.4, level 2 makes the base 0.8, and so (0.8 +
  // 0.32) / 2 = 0.56. Offsets come after levels: the top is 0.5 and then the base 2.8, which gives
  // (2.8 + 1.4) / 2 = 2.1, clamped to 1 until the last step.
  struct {
    Int32 id;
    GeData value;
    float result;
  } const STEPS[] = {{Amount.value, 0.5, 0.6f}, {Mode, Int32(MixMap::Mode::Multiply), 0.36f},
                     {Top.level, 0.5, 0.28f},   {Base.level, 2.0, 0.56f},
                     {TopOffset, 0.1, 0.6f},    {BaseOffset, 2.0, 1},
                     {Clamp, false, 2.1f}};
  // Before any step the amount is full and the top hides the base.
  expectNear(evaluate(shader), {0.8f, 0.8f, 0.8f});
  for (auto const& step : STEPS) {
    c.SetData(step.id, step.value);
    expectNear(evaluate(shader), {step.result, step.result, step.result});
  }
}

TEST_F(ColorShaders, ColorMixInvertsColoursAndTextures) {
  using namespace ColorMixParameter;
  BaseShader* const shader = insert(ShaderType::ColorMix);
  BaseContainer& c = *shader->GetDataInstance();
  constexpr double DISPLAY = 0.735357;  // of half the light
  c.SetVector(Color.color, {DISPLAY, 0, 1});
  expectNear(evaluate(shader), {0.5f, 0, 1});
  c.SetBool(Invert, true);
  // Inversion works on light: 1 - 0.5 stays 0.5. Inverting the displayed value 0.735 would give a
  // much darker colour.
  expectNear(evaluate(shader), {0.5f, 1, 0});
  c.SetLink(Color.texture, insert(ShaderType::ColorMix));  // white
  c.SetInt32(Color.mode, int(C4DColorMixedMapSlot::MixMode::Multiply));
  // The product with white is the colour itself, and it is inverted afterwards. If the texture
  // were inverted before it is multiplied, white would become black and the result would be black
  // too.
  expectNear(evaluate(shader), {0.5f, 1, 0});
}

// What the shader cannot say must not come back as something near to it.
TEST_F(ColorShaders, ColorMixLeavesArithmeticThatItLacks) {
  auto const math = makeEntity<ColorMathMap>();
  math->data.clamp = true;
  BaseShader* made = MaterialImporter::importMap(math, document, {});
  // Both no shader and a shader of another type are acceptable answers. A ColorMix is not, because
  // it would look like a faithful import.
  EXPECT_TRUE(!made || made->GetType() != ShaderType::ColorMix);
  BaseShader::Free(made);
}

TEST_F(ColorShaders, RaySwitchShowsEachKindOfRayItsOwnTexture) {
  constexpr Int32 ALL = 11411, REFLECTED = 11421, REFRACTED = 11431, DIRECT = 11441;
  BaseShader* const shader = insert(ShaderType::RaySwitch);
  auto const link = [&](Int32 id, double grey) {
    BaseShader* const texture = insert(ShaderType::ColorMix);
    texture->GetDataInstance()->SetVector(ColorMixParameter::Color.color, {grey, grey, grey});
    shader->GetDataInstance()->SetLink(id, texture);
  };
  auto const expectGreys = [&](float normal, float reflected, float refracted, float direct) {
    // The position in the array is the number of the RayType, so the order of the parameters has
    // to follow that enumeration.
    float const GREYS[] = {normal, reflected, refracted, direct};
    for (int ray = 0; ray < 4; ++ray) EXPECT_NEAR(evaluate(shader, RayType(ray)).g, GREYS[ray], 1e-5) << ray;
  };
  link(REFRACTED, 0.3);
  // Kinds of rays without a texture stay black as long as there is no general one to fall back on.
  expectGreys(0, 0, 0.3f, 0);
  link(ALL, 0.1);
  link(REFLECTED, 0.2);
  // Direct rays have no texture of their own yet and take the general one. The next link replaces
  // that for them alone.
  expectGreys(0.1f, 0.2f, 0.3f, 0.1f);
  link(DIRECT, 0.4);
  expectGreys(0.1f, 0.2f, 0.3f, 0.4f);
  EXPECT_EQ(shader->InitRender(InitRenderStruct(document)), InitRenderResult::AssetMissing);
}

// --- Output

TEST_F(ColorShaders, OutputNamesTheTableThatCannotBeUsed) {
  BaseShader* const shader = insert(ShaderType::Output);
  BaseShader* const texture = insert(ShaderType::ColorMix);
  BaseContainer& c = *shader->GetDataInstance();
  c.SetLink(OutputParameter::Texture, texture);
  for (Int32 const id : {OutputParameter::LutOn, OutputParameter::LutLog}) c.SetBool(id, true);
  std::string const file = (folder / "torn.cube").string();
  // The case without content has to come first: nothing has been written yet, so the file does not
  // exist. Two colours are too few for a cube of size 2, which needs 2 * 2 * 2 = 8. The size of
  // two thousand million has to be refused before memory is asked for, as its cube exceeds 64
  // bits.
  struct {
    char const *content, *problem;
  } const CASES[] = {{nullptr, "there is no such file"},
                     {"LUT_3D_SIZE 2\n0 0 0\n1 1 1\n", "colours are missing"},
                     {"LUT_3D_SIZE 2000000000\n", "size is not possible"},
                     {"LUT_1D_SIZE 2\n0 0 0\n1 x 1\n", "a colour is damaged"}};
  for (auto const& test : CASES) {
    if (test.content) std::ofstream(file) << test.content;
    // The name is the same in all cases and just the content changes, so the file has to be read
    // anew to give the right message.
    c.SetFilename(OutputParameter::LutFile, Filename(file.c_str()));
    // Drops earlier messages, so that the lines taken below come from this evaluation.
    takeLines();
    // With a table that cannot be used, the white texture passes through unchanged.
    expectNear(evaluate(shader), {1, 1, 1});
    auto const lines = takeLines();
    ASSERT_EQ(lines.size(), 1u) << test.problem;
    // Users need the material, the file and the reason to find the problem, and a single line has
    // to carry them.
    for (char const* part : {"\"wall\"", "torn.cube", test.problem})
      EXPECT_NE(lines[0].find(part), std::string::npos) << lines[0];
  }
}

TEST_F(ColorShaders, ACircleOfLinksIsNamedOnceAndTheRestShows) {
  BaseShader* const mixture = insert(ShaderType::Mixture);
  BaseShader* const inner = insert(ShaderType::Output);
  mixture->SetName("moss");
  BaseContainer& c = *mixture->GetDataInstance();
  // Both inputs lead to the same inner shader and from there back to the mixture, so the circle is
  // met by two ways but may be reported once.
  c.SetLink(MixtureParameter::Top.texture, inner);
  c.SetLink(MixtureParameter::Base.texture, inner);
  c.SetFloat(MixtureParameter::TopOffset, 0.25);
  inner->GetDataInstance()->SetLink(OutputParameter::Texture, mixture);
  takeLines();
  // The link that closes the circle gives black. The top is then 0 plus its offset of 0.25, and
  // that is what remains to be seen.
  expectNear(evaluate(mixture), {0.25f, 0.25f, 0.25f});
  auto const lines = takeLines();
  ASSERT_EQ(lines.size(), 1u);
  EXPECT_NE(lines[0].find("\"moss\""), std::string::npos) << lines[0];
  // The host's previews end the circle, too.
  EXPECT_EQ(mixture->InitRender(InitRenderStruct(document)), InitRenderResult::Ok);
  // Sampling has to lie between InitRender and FreeRender.
  ChannelData data{};
  EXPECT_NEAR(mixture->Sample(&data).x, 0.25, 1e-4);
  mixture->FreeRender();
}

TEST_F(ColorShaders, OutputTakesTheValuesThatMapsLendEachOther) {
  auto const lender = makeEntity<ColorCorrectMap>(), between = makeEntity<ColorCorrectMap>(),
             map = makeEntity<ColorCorrectMap>();
  // The gammas tell whose value was used: 2 is the lender's, 3 belongs to the maps that should
  // borrow, and 1 means no change.
  lender->data.gamma = 2;
  map->data.gamma = between->data.gamma = 3;
  map->data.settingsSource = between->data.settingsSource = ColorCorrectMap::SettingsSource::Linked;
  auto const importGamma = [&] {
    BaseShader* shader = MaterialImporter::importMap(map, document, {});
    double const gamma = shader->GetDataInstance()->GetFloat(OutputParameter::Gamma);
    EXPECT_TRUE(shader->GetDataInstance()->GetBaseLink(OutputParameter::Texture));
    GeData const curve = shader->GetDataInstance()->GetData(OutputParameter::Curves[0]);
    EXPECT_EQ(static_cast<SplineData const*>(curve.GetCustomData(1009060))->GetKnotCount(), 2) << "a line to edit";
    BaseShader::Free(shader);
    return gamma;
  };
  // The map is set to borrow but has no link. Its own 3 must not come through, so the neutral
  // value is used.
  EXPECT_EQ(importGamma(), 1) << "nobody lends";
  map->data.linked = between;
  between->data.linked = lender;
  // The map borrows from one that borrows itself, so the search goes on to the lender at the end.
  EXPECT_EQ(importGamma(), 2);
  // Now the two borrowing maps point at each other. The search has to end and give the neutral
  // value.
  between->data.linked = map;
  EXPECT_EQ(importGamma(), 1) << "a circle";
  // The two maps hold each other at this point. Dropping one link lets both be released.
  between->data.linked = EntityHolder<ColorCorrectMap>();
}

TEST_F(ColorShaders, OutputThatChangesNothingMayBeLeftOut) {
  ImportSettings settings;
  settings.flags = ImportSettings::SkipTrivial;
  auto const map = makeEntity<ColorCorrectMap>();
  auto const getType = [&] {
    BaseShader* shader = MaterialImporter::importMap(map, document, settings);
    Int32 const type = shader->GetType();
    BaseShader::Free(shader);
    return type;
  };
  // Without corrections the import yields a plain colour shader in place of an Output that does
  // nothing.
  EXPECT_EQ(getType(), NodeType::ColourShader);
  // Switching the curves on counts as a correction, although the curves themselves have not been
  // touched.
  map->data.curvesOn = true;
  EXPECT_EQ(getType(), ShaderType::Output);
  map->data.curvesOn = false;
  map->data.exposure = 0.5f;
  EXPECT_EQ(getType(), ShaderType::Output);
}

TEST_F(ColorShaders, ACurveIsOfOneKind) {
  constexpr Int32 SPLINE = 1009060;
  using Kind = CustomSplineKnotInterpolation;
  BaseShader* const shader = insert(ShaderType::Output);
  // Returns a copy, so that the test can edit it without touching the curve in the shader.
  auto const getCurve = [&] {
    return *static_cast<SplineData*>(shader->GetDataInstance()->FindCustomData(OutputParameter::Curves[0], SPLINE));
  };
  SplineData entered = getCurve();
  SplineKnot knot = entered.GetKnot(1);
  knot.selected = true;
  knot.position.y = 0.5;
  entered.SetKnot(1, knot);
  // The edit goes in through SetParameter, which gives the shader the chance to adapt the other
  // knots.
  shader->SetParameter(OutputParameter::Curves[0], GeData(SPLINE, entered));
  EXPECT_EQ(getCurve().GetKnot(1).position.y, 0.5) << "an edit of another sort";
  // Picks a kind that the knot does not have yet, whatever the default is; otherwise there would
  // be no change to spread.
  knot.interpolation = knot.interpolation == Kind::Cubic ? Kind::Bezier : Kind::Cubic;
  entered.SetKnot(1, knot);
  shader->SetParameter(OutputParameter::Curves[0], GeData(SPLINE, entered));
  // Knot 0 was not edited, yet it has to follow the kind of the selected knot 1.
  for (int i : {0, 1}) EXPECT_EQ(getCurve().GetKnot(i).interpolation, knot.interpolation);
}

TEST_F(ColorShaders, EveryBuiltInTableIsALook) {
  String const extension("cube");
  // This local folder hides the temporary one of the fixture.
  auto const folder = Io::StandardPaths::lutBundle();
  ASSERT_TRUE(folder);
  Stack<Io::Path> const files = Io::getFiles(*folder, 0, ArrayView<String const>(&extension, 1));
  EXPECT_GE(files.size(), 3);
  for (Io::Path const& file : files) {
    Lut const table(file);
    EXPECT_TRUE(table.getWarning().empty()) << table.getWarning().toUtf8();
    // From dark to bright it stays so, and something changes.
    float last = -1, change = 0;
    for (float v = 0; v <= 1; v += 0.05f) {
      // The three channels differ, so tables that treat them differently are covered too. The mean
      // must rise with each step, and no channel may exceed 1.
      Rgb const shown = table({v, v * 0.8f, v * 0.5f});
      EXPECT_GT(shown.getMean(), last) << file.nativeStr().toUtf8() << ' ' << v;
      EXPECT_LE(std::max({shown.r, shown.g, shown.b}), 1);
      last = shown.getMean();
      change += std::abs(shown.r - v);
    }
    // The differences in red are summed over the whole ramp, so a table that leaves colours alone
    // fails.
    EXPECT_GT(change, 0.1f);
  }
  // A new Output shader already names a table, so that switching it on has an effect at once.
  EXPECT_TRUE(insert(ShaderType::Output)->GetDataInstance()->GetFilename(OutputParameter::LutFile).IsSet());
}

// --- Older files

// Files are written by a host whose output shader is of an older level.
class OldOutputShaders : public HostStarter, public testing::Test {};

TEST_F(OldOutputShaders, KeepTheirLook) {
  constexpr Int32 IS_CORRECTION_ONLY = 11620;
  // Below level 2, a shader without a marker at level 1, or with a false one, becomes a
  // TonemapControl. If it also corrects, as contrast 0.5 or hue 0.2 do, an Output stays in front
  // of it; contrast 1 and hue 0 leave nothing to keep. A true marker, or level 0 without one,
  // gives an Output alone, and level 2 is left as it is.
  struct {
    Int32 level;
    int marker;  // -1: none
    double contrast, hue;
    bool isNested;
    std::vector<Int32> chain;  // from the material to the colour at the end
  } const CASES[] = {{0, -1, 1, 0, false, {ShaderType::Output, NodeType::ColourShader}},
                     {0, 0, 1, 0, false, {ShaderType::TonemapControl, NodeType::ColourShader}},
                     {1, -1, 1, 0, false, {ShaderType::TonemapControl, NodeType::ColourShader}},
                     {1, -1, 1, 0, true, {ShaderType::ColorMix, ShaderType::TonemapControl, NodeType::ColourShader}},
                     {1, -1, 0.5, 0, false, {ShaderType::Output, ShaderType::TonemapControl, NodeType::ColourShader}},
                     {1, -1, 1, 0.2, false, {ShaderType::Output, ShaderType::TonemapControl, NodeType::ColourShader}},
                     {1, 1, 1, 0, false, {ShaderType::Output, NodeType::ColourShader}},
                     {2, -1, 1, 0, false, {ShaderType::Output, NodeType::ColourShader}}};
  constexpr Int32 COLOR_CHANNEL = 2100;  // of the host's material: any place for a link
  for (auto const& test : CASES) {
    SCOPED_TRACE(testing::Message() << "level " << test.level << ", marker " << test.marker << ", contrast "
                                    << test.contrast << ", hue " << test.hue << ", nested " << test.isNested);
    Filename const file((folder / "old.c4d").c_str());
    // Plain shader data adds no parameters and no conversion of its own, so the file holds what is
    // set here.
    auto const allocate = []() -> NodeData* { return new ShaderData; };
    // This host runs without the plugin, which leaves its shader ids free to be registered with an
    // older level.
    Start({});
    host->Launch();
    RegisterShaderPlugin(ShaderType::Output, "Nubrix Output", 0, allocate, "", test.level);
    RegisterShaderPlugin(ShaderType::ColorMix, "Mix", 0, allocate, "", 1);
    BaseDocument* document = BaseDocument::Alloc();
    BaseMaterial* const material = BaseMaterial::Alloc(NodeType::StandardMaterial);
    document->InsertMaterial(material);
    BaseShader* const shader = BaseShader::Alloc(ShaderType::Output);
    // The name that is expected to be changed below for levels under 2.
    shader->SetName("Nubrix Output");
    BaseShader* const mix = test.isNested ? BaseShader::Alloc(ShaderType::ColorMix) : nullptr;
    if (mix) {
      material->InsertShader(mix);
      mix->InsertShader(shader);
      mix->GetDataInstance()->SetLink(ColorMixParameter::Color.texture, shader);
    } else {
      material->InsertShader(shader);
    }
    material->GetDataInstance()->SetLink(COLOR_CHANNEL, mix ? mix : shader);
    BaseShader* const color = BaseShader::Alloc(NodeType::ColourShader);
    shader->InsertShader(color);
    BaseContainer& c = *shader->GetDataInstance();
    c.SetFloat(OutputParameter::Contrast, test.contrast);
    if (test.hue) c.SetFloat(OutputParameter::HueShift, test.hue);
    // A marker that is absent and one that is false mean different things, as the first two cases
    // show, so -1 must not write anything.
    if (test.marker >= 0) c.SetBool(IS_CORRECTION_ONLY, test.marker);
    c.SetLink(OutputParameter::Texture, color);
    ASSERT_TRUE(SaveDocument(document, file, 0, DocumentFormat::Binary));
    BaseDocument::Free(document);

    // Opened, saved and opened again
    Restart({});
    host->Attach(CinemaPluginEntry, SOURCE_DIR);
    host->Launch();
    // The second round reads what the first one saved. The conversion must not happen again, or
    // the chain would grow.
    for (bool const isFirst : {true, false}) {
      document = LoadDocument(file, SCENEFILTER(0));
      ASSERT_TRUE(document);
      // Runs the work that loading has put off to the main thread, before the chain is read.
      processMainThreadTasks();
      std::vector<Int32> chain;
      BaseList2D* node = document->GetFirstMaterial();
      // Follows the links from the material downwards. The parameter that leads on depends on the
      // type of the node just found, and 0 or an empty link ends the walk.
      for (Int32 link = COLOR_CHANNEL; link;) {
        node = node->GetDataInstance()->GetLink(link, document, NodeType::Shader);
        if (!node) break;
        chain.push_back(node->GetType());
        link = node->GetType() == ShaderType::ColorMix         ? ColorMixParameter::Color.texture
               : node->GetType() == ShaderType::Output         ? OutputParameter::Texture
               : node->GetType() == ShaderType::TonemapControl ? TonemapControlParameter::Texture
                                                               : 0;
        // The checks below are for Output shaders; other nodes just lead on to the next link.
        if (node->GetType() != ShaderType::Output) continue;
        EXPECT_EQ(node->GetName(), ::String(test.level < 2 ? "Nubrix Color Correct" : "Nubrix Output"));
        // The marker has served its purpose after the conversion and must be gone.
        EXPECT_EQ(node->GetDataInstance()->GetType(IS_CORRECTION_ONLY), DataType::None);
        // No multiplier was written to the file. Conversion has to fill in 1 for older levels, as
        // 0 would turn the colour black; at level 2 the container stays without one and reads as
        // 0.
        EXPECT_EQ(node->GetDataInstance()->GetVector(OutputParameter::Multiplier).x, test.level < 2);
      }
      EXPECT_EQ(chain, test.chain) << (isFirst ? "opened" : "saved and opened");
      EXPECT_TRUE(SaveDocument(document, file, 0, DocumentFormat::Binary));
      BaseDocument::Free(document);
    }
    Stop();
  }
}

}
