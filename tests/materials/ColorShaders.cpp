// Shaders that mix and correct colours: the same for core and host, there and back, and from older files.
#include <fstream>
#include <random>

#include "cinema/BaseMaterial.h"
#include "cinema/DocumentFile.h"
#include "cinema/NodeTypes.h"
#include "cinema/Registration.h"
#include "cinema/ShaderData.h"
#include "cinema/ShaderSampling.h"
#include "conversion/SplineConverter.h"
#include "foundation/ImageIterators.h"
#include "kestal/FileUtils.h"
#include "kestal/Image.h"
#include "kestal/MainThread.h"
#include "materials/NodesInDocument.h"
#include "materials/shaders/BitmapParameters.h"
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

namespace Kestal::Nubrix {

namespace {

class ColorShaders : public NodesInDocument {
 protected:
  void SetUp() override {
    NodesInDocument::SetUp();
    material = BaseMaterial::Alloc(MaterialType::General);
    material->SetName("wall");
    document->InsertMaterial(material);
  }

  BaseShader* insert(Int32 type) {
    BaseShader* const shader = BaseShader::Alloc(type);
    material->InsertShader(shader);
    return shader;
  }
  // A picture whose colours change from pixel to pixel.
  BaseShader* insertPicture() {
    BitmapImpl<Rgb, false> image(16, 16);
    for (int i = 0; i < 256; ++i)
      image.data()[i] = Rgb(float(i % 16) / 15, float(i / 16) / 15, float(i * 7 % 16) / 15, 1);
    std::string const file = (folder / "colours.png").string();
    saveImage(Io::Path(String::fromUtf8(file)), RgbImageIterator(image), false, {}, {}, TaskProgress());
    BaseShader* const shader = insert(ShaderType::Bitmap);
    shader->SetParameter(BitmapParameter::File, Filename(file.c_str()));
    return shader;
  }

  // Any values for one of the shaders, and textures half of the time.
  void randomise(BaseShader& shader, BaseShader* texture) {
    auto const any = [this](double low, double high) {
      return std::uniform_real_distribution<double>(low, high)(random);
    };
    auto const choose = [this](Int32 count) { return Int32(random() % count); };
    BaseContainer& c = *shader.GetDataInstance();
    auto const setColor = [&](ColorChannel const& channel) {
      c.SetVector(channel.color, {any(0, 1), any(0, 1), any(0, 1)});
      c.SetLink(channel.texture, choose(3) ? texture : nullptr);
      c.SetFloat(channel.level, any(0, 2));
      c.SetFloat(channel.amount, any(0, 1));
      c.SetInt32(channel.mode, choose(5));
    };
    switch (shader.GetType()) {
      case ShaderType::ColorMix:
        setColor(ColorMixParameter::Color);
        c.SetFloat(ColorMixParameter::ColorLevel, any(0, 3));
        c.SetBool(ColorMixParameter::Invert, choose(2));
        break;
      case ShaderType::Mixture:
        setColor(MixtureParameter::Top);
        setColor(MixtureParameter::Base);
        c.SetInt32(MixtureParameter::Mode, choose(10));
        c.SetFloat(MixtureParameter::Amount.value, any(0, 1));
        c.SetLink(MixtureParameter::Amount.texture, choose(2) ? texture : nullptr);
        c.SetBool(MixtureParameter::Clamp, choose(2));
        c.SetFloat(MixtureParameter::TopOffset, any(-0.5, 0.5));
        c.SetFloat(MixtureParameter::BaseOffset, any(-0.5, 0.5));
        break;
      case ShaderType::Output: {
        c.SetLink(OutputParameter::Texture, texture);
        struct {
          Int32 id;
          double low, high;
        } const VALUES[] = {{OutputParameter::Brightness, -0.2, 0.2}, {OutputParameter::Saturation, -1, 1},
                            {OutputParameter::Contrast, 0.5, 2},      {OutputParameter::HueShift, -0.5, 0.5},
                            {OutputParameter::Gamma, 0.5, 2},         {OutputParameter::GreenTint, -0.5, 0.5},
                            {OutputParameter::LutStrength, 0, 1},     {OutputParameter::Temperature, 3000, 9000},
                            {OutputParameter::Exposure, -1, 1}};
        for (auto const& value : VALUES) c.SetFloat(value.id, any(value.low, value.high));
        c.SetVector(OutputParameter::Multiplier, {any(0, 1), any(0, 1), any(0, 1)});
        for (Int32 const id : {OutputParameter::Invert, OutputParameter::LutOn, OutputParameter::CurvesOn})
          c.SetBool(id, choose(2));
        Vector2 const bend[] = {{0, 0}, {0.5f, float(any(0.2, 0.8))}, {1, 1}};
        c.SetData(OutputParameter::Curves[choose(4)], curveToSpline(Curve(bend, Curve::Interpolation::Linear)));
        break;
      }
      default:
        c.SetLink(TonemapControlParameter::Texture, texture);
    }
  }

  // The shader's map, while its pool stands.
  template<class Look> void buildMap(BaseShader* from, Look look) {
    MaterialPool pool;
    pool.initialize(document, Flags(MaterialPool::Flag::NoHostShading) | MaterialPool::Flag::ExportShaders);
    look(pool.getShader(from, nullptr, ShaderFlag::InitializeShader, {}));
    pool.finalize();
  }
  Rgb evaluate(BaseShader* shader, RayType ray = RayType::direct) {
    Rgb color;
    buildMap(shader, [&](EntityHolder<IMap> const& map) {
      FixedShadeContext context;
      context.rayType = ray;
      color = ColorOrMap::Evaluator(ColorOrMap(map)).evalColor(context, nullptr).getRgb();
    });
    return color;
  }
  Pos anyPoint() {
    std::uniform_real_distribution<float> place(0, 1);
    return {place(random), place(random), 0};
  }
  static void expectNear(Rgb const& a, Rgb const& b, float tolerance = 1e-4f) {
    EXPECT_NEAR(a.r, b.r, tolerance);
    EXPECT_NEAR(a.g, b.g, tolerance);
    EXPECT_NEAR(a.b, b.b, tolerance);
  }
  static bool isNear(Rgb const& a, Rgb const& b, float tolerance) {
    auto const isClose = [&](float x, float y) { return std::abs(x - y) <= tolerance * (1 + std::abs(x)); };
    return isClose(a.r, b.r) && isClose(a.g, b.g) && isClose(a.b, b.b);
  }

  std::mt19937 random;
  BaseMaterial* material = nullptr;
};

}

TEST_F(ColorShaders, ShowTheSameToCoreAndHost) {
  BaseShader* const picture = insertPicture();
  for (Int32 const type : {ShaderType::ColorMix, ShaderType::Mixture, ShaderType::Output, ShaderType::TonemapControl}) {
    BaseShader* const shader = insert(type);
    int different = 0;
    for (int round = 0; round < 50; ++round) {
      randomise(*shader, picture);
      ASSERT_EQ(shader->InitRender(InitRenderStruct(document)), InitRenderResult::Ok);
      buildMap(shader, [&](EntityHolder<IMap> const& map) {
        ColorOrMap::Evaluator const core{ColorOrMap(map)};
        for (int i = 0; i < 20; ++i) {
          FixedShadeContext context;
          context.uvw = anyPoint();
          ChannelData data{};
          data.position = {context.uvw.x, context.uvw.y, 0};
          ::Vector const host = shader->Sample(&data);
          Rgb const seen(float(host.x), float(host.y), float(host.z));
          different += !isNear(core.evalColor(context, nullptr).getRgb(), seen, 2e-3f);
        }
      });
      shader->FreeRender();
    }
    EXPECT_EQ(different, 0) << type;
  }
}

TEST_F(ColorShaders, ComeBackFromTheCoreAsTheyWere) {
  BaseShader* const picture = insertPicture();
  for (Int32 const type : {ShaderType::ColorMix, ShaderType::Mixture, ShaderType::Output}) {
    BaseShader* const shader = insert(type);
    int different = 0;
    for (int round = 0; round < 100; ++round) {
      randomise(*shader, picture);
      // A mere colour comes back as the host's colour shader.
      if (type == ShaderType::ColorMix) shader->GetDataInstance()->SetLink(ColorMixParameter::Color.texture, picture);
      buildMap(shader, [&](EntityHolder<IMap> const& map) {
        BaseShader* back = MaterialImporter::importMap(map, document, {});
        ASSERT_TRUE(back);
        EXPECT_EQ(back->GetType(), type);
        material->InsertShader(back);
        buildMap(back, [&](EntityHolder<IMap> const& again) {
          ColorOrMap::Evaluator const first{ColorOrMap(map)}, second{ColorOrMap(again)};
          for (int i = 0; i < 100; ++i) {
            FixedShadeContext context;
            context.uvw = anyPoint();
            Rgb const a = first.evalColor(context, nullptr).getRgb(), b = second.evalColor(context, nullptr).getRgb();
            different += !isNear(a, b, 2e-3f);
          }
        });
        back->Remove();
        BaseShader::Free(back);
      });
    }
    EXPECT_EQ(different, 0) << type;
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
  expectNear(evaluate(shader), {0.5f, 1, 0});
  c.SetLink(Color.texture, insert(ShaderType::ColorMix));  // white
  c.SetInt32(Color.mode, int(C4DColorMixedMapSlot::MixMode::Multiply));
  expectNear(evaluate(shader), {0.5f, 1, 0});
}

// What the shader cannot say must not come back as something near to it.
TEST_F(ColorShaders, ColorMixLeavesArithmeticThatItLacks) {
  auto const math = makeEntity<ColorMathMap>();
  math->data.clamp = true;
  BaseShader* made = MaterialImporter::importMap(math, document, {});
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
    float const GREYS[] = {normal, reflected, refracted, direct};
    for (int ray = 0; ray < 4; ++ray) EXPECT_NEAR(evaluate(shader, RayType(ray)).g, GREYS[ray], 1e-5) << ray;
  };
  link(REFRACTED, 0.3);
  expectGreys(0, 0, 0.3f, 0);
  link(ALL, 0.1);
  link(REFLECTED, 0.2);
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
  c.SetBool(OutputParameter::LutOn, true);
  std::string const file = (folder / "torn.cube").string();
  struct {
    char const *content, *problem;
  } const CASES[] = {{nullptr, "there is no such file"},
                     {"LUT_3D_SIZE 2\n0 0 0\n1 1 1\n", "colours are missing"},
                     {"LUT_3D_SIZE 2000000000\n", "size is not possible"},
                     {"LUT_1D_SIZE 2\n0 0 0\n1 x 1\n", "a colour is damaged"}};
  for (auto const& test : CASES) {
    if (test.content) std::ofstream(file) << test.content;
    c.SetFilename(OutputParameter::LutFile, Filename(file.c_str()));
    takeLines();
    expectNear(evaluate(shader), {1, 1, 1});
    auto const lines = takeLines();
    ASSERT_EQ(lines.size(), 1u) << test.problem;
    for (char const* part : {"\"wall\"", "torn.cube", test.problem})
      EXPECT_NE(lines[0].find(part), std::string::npos) << lines[0];
  }
}

TEST_F(ColorShaders, ACircleOfLinksIsNamedOnceAndTheRestShows) {
  BaseShader* const mixture = insert(ShaderType::Mixture);
  BaseShader* const inner = insert(ShaderType::Output);
  mixture->SetName("moss");
  BaseContainer& c = *mixture->GetDataInstance();
  c.SetLink(MixtureParameter::Top.texture, inner);
  c.SetLink(MixtureParameter::Base.texture, inner);
  c.SetFloat(MixtureParameter::TopOffset, 0.25);
  inner->GetDataInstance()->SetLink(OutputParameter::Texture, mixture);
  takeLines();
  expectNear(evaluate(mixture), {0.25f, 0.25f, 0.25f});
  auto const lines = takeLines();
  ASSERT_EQ(lines.size(), 1u);
  EXPECT_NE(lines[0].find("\"moss\""), std::string::npos) << lines[0];
  EXPECT_NE(mixture->InitRender(InitRenderStruct(document)), InitRenderResult::Ok);
}

TEST_F(ColorShaders, OutputTakesTheValuesThatMapsLendEachOther) {
  auto const lender = makeEntity<ColorCorrectMap>(), between = makeEntity<ColorCorrectMap>(),
             map = makeEntity<ColorCorrectMap>();
  lender->data.gamma = 2;
  map->data.gamma = between->data.gamma = 3;
  map->data.settingsSource = between->data.settingsSource = ColorCorrectMap::SettingsSource::Linked;
  auto const importGamma = [&] {
    BaseShader* shader = MaterialImporter::importMap(map, document, {});
    double const gamma = shader->GetDataInstance()->GetFloat(OutputParameter::Gamma);
    EXPECT_TRUE(shader->GetDataInstance()->GetBaseLink(OutputParameter::Texture));
    BaseShader::Free(shader);
    return gamma;
  };
  EXPECT_EQ(importGamma(), 1) << "nobody lends";
  map->data.linked = between;
  between->data.linked = lender;
  EXPECT_EQ(importGamma(), 2);
  between->data.linked = map;
  EXPECT_EQ(importGamma(), 1) << "a circle";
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
  EXPECT_EQ(getType(), NodeType::ColourShader);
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
  auto const getCurve = [&] {
    return *static_cast<SplineData*>(shader->GetDataInstance()->FindCustomData(OutputParameter::Curves[0], SPLINE));
  };
  SplineData entered = getCurve();
  SplineKnot knot = entered.GetKnot(1);
  knot.selected = true;
  knot.position.y = 0.5;
  entered.SetKnot(1, knot);
  shader->SetParameter(OutputParameter::Curves[0], GeData(SPLINE, entered));
  EXPECT_EQ(getCurve().GetKnot(1).position.y, 0.5) << "an edit of another sort";
  knot.interpolation = knot.interpolation == Kind::Cubic ? Kind::Bezier : Kind::Cubic;
  entered.SetKnot(1, knot);
  shader->SetParameter(OutputParameter::Curves[0], GeData(SPLINE, entered));
  for (int i : {0, 1}) EXPECT_EQ(getCurve().GetKnot(i).interpolation, knot.interpolation);
}

TEST_F(ColorShaders, EveryBuiltInTableIsALook) {
  String const extension("cube");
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
      Rgb const shown = table({v, v * 0.8f, v * 0.5f});
      EXPECT_GT(shown.getMean(), last) << file.nativeStr().toUtf8() << ' ' << v;
      EXPECT_LE(std::max({shown.r, shown.g, shown.b}), 1);
      last = shown.getMean();
      change += std::abs(shown.r - v);
    }
    EXPECT_GT(change, 0.1f);
  }
  EXPECT_TRUE(insert(ShaderType::Output)->GetDataInstance()->GetFilename(OutputParameter::LutFile).IsSet());
}

// --- Older files

// Files are written by a host whose output shader is of an older level.
class OldOutputShaders : public HostStarter, public testing::Test {};

TEST_F(OldOutputShaders, KeepTheirLook) {
  constexpr Int32 IS_CORRECTION_ONLY = 11620;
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
    auto const allocate = []() -> NodeData* { return new ShaderData; };
    Start({});
    host->Launch();
    RegisterShaderPlugin(ShaderType::Output, "Nubrix Output", 0, allocate, "", test.level);
    RegisterShaderPlugin(ShaderType::ColorMix, "Mix", 0, allocate, "", 1);
    BaseDocument* document = BaseDocument::Alloc();
    BaseMaterial* const material = BaseMaterial::Alloc(NodeType::StandardMaterial);
    document->InsertMaterial(material);
    BaseShader* const shader = BaseShader::Alloc(ShaderType::Output);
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
    if (test.marker >= 0) c.SetBool(IS_CORRECTION_ONLY, test.marker);
    c.SetLink(OutputParameter::Texture, color);
    ASSERT_TRUE(SaveDocument(document, file, 0, 1001026));
    BaseDocument::Free(document);

    // Opened, saved and opened again
    Restart({});
    host->Attach(CinemaPluginEntry, SOURCE_DIR);
    host->Launch();
    for (bool const isFirst : {true, false}) {
      document = LoadDocument(file, SCENEFILTER(0));
      ASSERT_TRUE(document);
      processMainThreadTasks();
      std::vector<Int32> chain;
      BaseList2D* node = document->GetFirstMaterial();
      for (Int32 link = COLOR_CHANNEL; link;) {
        node = node->GetDataInstance()->GetLink(link, document, NodeType::Shader);
        if (!node) break;
        chain.push_back(node->GetType());
        link = node->GetType() == ShaderType::ColorMix         ? ColorMixParameter::Color.texture
               : node->GetType() == ShaderType::Output         ? OutputParameter::Texture
               : node->GetType() == ShaderType::TonemapControl ? TonemapControlParameter::Texture
                                                               : 0;
        if (node->GetType() != ShaderType::Output) continue;
        EXPECT_EQ(node->GetName(), ::String(test.level < 2 ? "Nubrix Color Correct" : "Nubrix Output"));
        EXPECT_EQ(node->GetDataInstance()->GetType(IS_CORRECTION_ONLY), DataType::None);
        EXPECT_EQ(node->GetDataInstance()->GetVector(OutputParameter::Multiplier).x, test.level < 2);
      }
      EXPECT_EQ(chain, test.chain) << (isFirst ? "opened" : "saved and opened");
      EXPECT_TRUE(SaveDocument(document, file, 0, 1001026));
      BaseDocument::Free(document);
    }
    Stop();
  }
}

}
