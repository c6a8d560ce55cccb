// The renderer's bitmap shader: its parameters, its files, and its way to the core and back.
#include <fstream>
#include <random>

#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "cinema/Files.h"
#include "cinema/NodeData.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "cinema/Render.h"
#include "cinema/ShaderSampling.h"
#include "foundation/ImageIterators.h"
#include "kestal/Image.h"
#include "kestal/MainThread.h"
#include "materials/shaders/BitmapParameters.h"
#include "materials/utils/FilePatternParser.h"
#include "materials/utils/MaterialImporter.h"
#include "plugin/PluginIds.h"
#include "renderer/MaterialPool.h"
#include "renderer/materials/AwaitedImages.h"
#include "support/RunningPlugin.h"
#include "tintora/testing/FixedShadeContext.h"

namespace Kestal::Nubrix {

using namespace BitmapParameter;

namespace {

// The document owns the material, and the material owns the shader, so freeing the document frees
// all three.
class BitmapShader : public RunningPlugin {
 protected:
  void SetUp() override {
    RunningPlugin::SetUp();
    document = BaseDocument::Alloc();
    material = BaseMaterial::Alloc(MaterialType::General);
    // The messages about files that can't be shown must contain this name.
    material->SetName("wall");
    document->InsertMaterial(material);
    shader = BaseShader::Alloc(ShaderType::Bitmap);
    material->InsertShader(shader);
  }
  void TearDown() override {
    BaseDocument::Free(document);
    RunningPlugin::TearDown();
  }

  // 8 x 4 pixels, all different, half of them half transparent.
  Filename saveImageFile(std::string const& name) {
    BitmapImpl<Rgb, false> image(8, 4);
    // Red tells the column, green the row, blue is the same everywhere, and the even columns are
    // half transparent. Pixel 18 lies in column 2 of row 2, so it has red 0.25, green 0.5 and
    // alpha 0.5.
    for (int i = 0; i < 32; ++i) image.data()[i] = Rgb(float(i % 8) / 8, float(i / 8) / 4, 0.25f, i % 2 ? 1.f : 0.5f);
    std::string const path = (folder / name).string();
    saveImage(Io::Path(String::fromUtf8(path)), RgbaImageIterator(image), false, {}, {}, TaskProgress());
    return path.c_str();
  }
  // Goes past the shader, which neither checks nor adapts what is written here. The two methods
  // below go through the shader and let it react.
  BaseContainer& parameters() { return *shader->GetDataInstance(); }
  void set(Int32 id, GeData const& value) { EXPECT_TRUE(shader->SetParameter(id, value)); }
  GeData get(Int32 id) {
    GeData value;
    EXPECT_TRUE(shader->GetParameter(id, value));
    return value;
  }

  // The shader's map for a pool of such flags, while the pool stands.
  template<class Look> void buildMap(BaseShader* from, Flags<MaterialPool::Flag> flags, Look look) {
    // The map belongs to this pool, so look must do all its work before it returns. The images are
    // waited for only after look and before the pool is finalized.
    MaterialPool pool;
    pool.initialize(document, flags);
    look(pool.getShader(from, nullptr, ShaderFlag::InitializeShader, {}));
    EXPECT_TRUE(pool.getImages().waitForAll(nullptr));
    pool.finalize();
  }
  ::Vector sampleForHost(double u, double v, Int32 flags = 0) {
    // Each InitRender is paired with a FreeRender, so the next call sees the parameters as they
    // are then.
    EXPECT_EQ(shader->InitRender(InitRenderStruct(document)), InitRenderResult::Ok);
    ChannelData data{};
    data.position = {u, v, 0};
    data.textureFlags = flags;
    ::Vector const result = shader->Sample(&data);
    shader->FreeRender();
    return result;
  }

  static constexpr MaterialPool::Flag HERE = MaterialPool::Flag::NoHostShading;
  BaseDocument* document = nullptr;
  BaseMaterial* material = nullptr;
  BaseShader* shader = nullptr;
};

}

TEST_F(BitmapShader, ShowsTheSameToCoreAndHost) {
  constexpr double U = 0.3, V = 0.6;  // red 2/8, green 2/4, blue 1/4, half transparent
  set(File, saveImageFile("a.png"));
  set(Gamma, Linear);
  set(Filtering, 2);
  // The mono sources are checked against the weighted grey, the plain average and the alpha. In
  // the second case the average of 0.25, 0.5 and 0.25 is 1/3, and an exposure of 1 doubles it to
  // 2/3, as it doubles the red to 0.5.
  struct {
    Int32 color, mono;
    double exposure, red, number;
  } const CASES[] = {{0, 3, 0, 0.25, 0.299 * 0.25 + 0.587 * 0.5 + 0.114 * 0.25},
                     {0, 2, 1, 0.5, 2 * 1.0 / 3},
                     {1, 1, 0, 0.5, 0.5},
                     {2, 0, 0, 1.0 / 3, 0}};
  for (auto const& test : CASES) {
    SCOPED_TRACE(test.color);
    set(ColorSource, test.color);
    set(MonoSource, test.mono);
    set(Exposure, test.exposure);
    EXPECT_NEAR(sampleForHost(U, V).x, test.red, 0.01);
    // The same place and the same expected colour as for the host, now evaluated by the core's
    // map.
    buildMap(shader, HERE, [&](EntityHolder<IMap> const& map) {
      FixedShadeContext context;
      context.uvw = Pos(U, V, 0);
      EXPECT_NEAR(map->evalColorImpl(context, nullptr).r, test.red, 0.01);
      EXPECT_NEAR(map->evalMonoImpl(context, nullptr).value, test.number, 0.01);
    });
  }
  constexpr Int32 ALPHA = 4;
  // Without a source for it the alpha is 0. With AlphaSource 1 it is the pixel's own 0.5.
  EXPECT_EQ(sampleForHost(U, V, ALPHA).x, 0);
  set(AlphaSource, 1);
  set(Exposure, 0.0);
  EXPECT_NEAR(sampleForHost(U, V, ALPHA).x, 0.5, 0.01);
}

// To a texture that stands without the host, to a new shader, and to a texture again.
TEST_F(BitmapShader, ComesBackFromTheCoreAsItWas) {
  std::string const file = saveImageFile("a.png").GetString().ToUtf8();
  // The changes add up and are not taken back, so their order matters: the custom gamma is chosen
  // before its value is set, and the region's width and place change while it crops.
  struct {
    Int32 id;
    double value;
  } const CHANGES[] = {{File, 0},        {SizeU, 0.5},        {SizeV, 2},       {OffsetU, 0.2},     {OffsetV, 0.3},
                       {Gamma, Display}, {Gamma, Custom},     {CustomGamma, 3}, {RegionMode, Crop}, {RegionWidth, 0.5},
                       {RegionV, 0.25},  {RegionMode, Place}, {ColorSource, 1}, {MonoSource, 2},    {Blur, 3}};
  auto const flags = Flags(MaterialPool::Flag::NoHostShading) | MaterialPool::Flag::ExportShaders;
  // Without a seed the generator yields the same numbers in every run, so a failure can be
  // repeated.
  std::mt19937 random;
  // Reaches beyond the image on all sides, so that its repetition and the borders of a region are
  // compared too.
  std::uniform_real_distribution<float> anywhere(-2, 2);
  for (auto const& change : CHANGES) {
    SCOPED_TRACE(change.id);
    // The table holds plain numbers, but a choice has to arrive as an integer and the file as a
    // name. The file's 0 is not used.
    if (change.id == File)
      set(File, Filename(file.c_str()));
    else if (DescID(change.id) == DescID(Gamma) || change.id == RegionMode || change.id == ColorSource ||
             change.id == MonoSource)
      set(change.id, Int32(change.value));
    else
      set(change.id, change.value);
    buildMap(shader, flags, [&](EntityHolder<IMap> const& map) {
      // The imported shader belongs to nobody yet; inserting it below hands it to the document.
      BaseShader* back = MaterialImporter::importMap(map, document, {});
      ASSERT_TRUE(back);
      ASSERT_EQ(back->GetType(), ShaderType::Bitmap);
      EXPECT_EQ(back->GetDataInstance()->GetFilename(File).GetString().ToUtf8(), file);
      EXPECT_EQ(back->GetDataInstance()->GetFloat(Blur), parameters().GetFloat(Blur));
      document->InsertShader(back);
      // The second pool is built inside the first one's callback, because both maps have to be
      // alive for the comparison.
      buildMap(back, flags, [&](EntityHolder<IMap> const& again) {
        ColorOrMap::Evaluator const first{ColorOrMap(map)}, second{ColorOrMap(again)};
        int different = 0;
        for (int i = 0; i < 10000; ++i) {
          FixedShadeContext context;
          context.uvw = Pos(anywhere(random), anywhere(random), 0);
          RgbAlpha const a = first.evalColor(context, nullptr), b = second.evalColor(context, nullptr);
          // Blue isn't compared, as it is the same in every pixel of the image.
          different += std::abs(a.r - b.r) > 1e-3f || std::abs(a.g - b.g) > 1e-3f;
        }
        EXPECT_LE(different, 5);  // at the edge of a region
      });
    });
  }
}

TEST_F(BitmapShader, NamesTheFileThatItCannotShow) {
  Filename const whole = saveImageFile("whole.bmp");
  std::ifstream source(whole.GetString().ToUtf8(), std::ios::binary);
  std::string const bytes(std::istreambuf_iterator<char>(source), {});
  auto const write = [&](char const* name, std::string const& content) {
    std::ofstream((folder / name).string(), std::ios::binary) << content;
  };
  // Half the bytes keep a header that promises more pixels than follow.
  write("cut.bmp", bytes.substr(0, bytes.size() / 2));
  write("text.png", "no image");
  // Only a header, with no pixels behind it. It promises 45000 x 45000, or 2,025,000,000 pixels: a
  // count that still fits into a signed 32-bit integer, while four bytes for each pixel do not.
  std::string huge = "#?RADIANCE\nFORMAT=32-bit_rle_rgbe\n\n-Y 45000 +X 45000\n";
  write("huge.hdr", huge);

  for (std::string const name : {"gone.png", "cut.bmp", "text.png", "huge.hdr", "whole.bmp", ""}) {
    SCOPED_TRACE(name);
    set(File, name.empty() ? Filename() : Filename((folder / name).string().c_str()));
    // Throws away the lines that came before, so only those from building the map are counted.
    takeLines();
    // A file that can't be read still yields a map, and an opaque one.
    buildMap(shader, HERE,
             [](EntityHolder<IMap> const& map) { EXPECT_EQ(map->evalColorImpl(FixedShadeContext(), nullptr).a, 1); });
    std::vector<std::string> const lines = takeLines();
    if (name == "whole.bmp") {
      EXPECT_TRUE(lines.empty());
      continue;
    }
    // One line for each failure, naming shader, material and file, however often the map is asked.
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_NE(lines[0].find("The shader Nubrix Bitmap"), std::string::npos) << lines[0];
    EXPECT_NE(lines[0].find(R"(of "wall")"), std::string::npos) << lines[0];
    EXPECT_EQ(lines[0].find('\n'), std::string::npos) << lines[0];
    EXPECT_NE(lines[0].find(name), std::string::npos) << lines[0];
  }
}

TEST_F(BitmapShader, KnowsTheSizeThatARenderOfItsCopyFoundOut) {
  set(File, saveImageFile("a.png"));
  // The format is known from the name, but the size only once the image has been read.
  EXPECT_EQ(get(Summary).GetString(), "PNG");
  auto* copy = static_cast<BaseShader*>(shader->GetClone(COPYFLAGS::None));
  document->InsertShader(copy);
  // Nothing needs to be evaluated, since buildMap waits for the images, and reading them finds the
  // size. The original has never been built itself.
  buildMap(copy, HERE, [](auto const&) {});
  EXPECT_EQ(get(Summary).GetString(), "PNG 8x4");

  // The region keeps its place when its unit changes, and stays inside the image.
  set(RegionU, 0.75);
  // The region was as wide as the image. From 0.75 on only 0.25 is left, so the width gives way to
  // the place that was set last.
  EXPECT_EQ(get(RegionWidth).GetFloat(), 0.25);
  set(RegionUnit, Pixels);
  // 0.75 of 8 pixels.
  EXPECT_EQ(get(RegionU).GetFloat(), 6);
  set(RegionWidth, 4.0);
  // From 6 on, 4 pixels would end at 10 of 8, so this time the place gives way to the width.
  EXPECT_EQ(get(RegionU).GetFloat(), 4);
  set(RegionMode, Place);  // which knows no pixels
  // Pixel 4 of 8, turned back into a fraction.
  EXPECT_EQ(get(RegionU).GetFloat(), 0.5);
}

TEST_F(BitmapShader, FindsTheTilesOfTheChosenFile) {
  // Two naming schemes side by side. In the first, 1002 is the next tile in u and 1011 the next in
  // v.
  for (char const* name : {"wood.1001.png", "wood.1002.png", "wood.1011.png", "stone_u1_v1.png", "stone_u2_v1.png"})
    saveImageFile(name);
  auto const inFolder = [&](char const* name) { return Filename((folder / name).string().c_str()); };
  set(File, inFolder("wood.1002.png"));
  set(TileMode, FilePatternParser::Udim);
  EXPECT_EQ(get(Pattern).GetString(), "wood.<udim>.png");
  // Whichever tile was chosen, the parameter ends up with the first tile of the set.
  EXPECT_EQ(get(File).GetFilename().GetFileString(), "wood.1001.png");
  set(File, inFolder("stone_u2_v1.png"));
  // The name of the new file decides the scheme, so the tile mode changes without being set.
  EXPECT_EQ(get(TileMode).GetInt32(), FilePatternParser::UvFrom1);
  EXPECT_EQ(get(File).GetFilename().GetFileString(), "stone_u1_v1.png");

  std::vector<Filename> files;
  CollectAssets(document, 0, files);
  // Both tiles of the stone, though only one is named, and none of the wood any more.
  EXPECT_EQ(files.size(), 2u);
}

TEST_F(BitmapShader, TilesMeetWithoutASeam) {
  for (char const* name : {"wood.1001.png", "wood.1002.png"}) saveImageFile(name);
  set(File, Filename((folder / "wood.1001.png").string().c_str()));
  set(TileMode, FilePatternParser::Udim);
  set(Gamma, Linear);
  buildMap(shader, HERE, [](EntityHolder<IMap> const& map) {
    // On either side of the border lie the last column of the first tile, red 7/8, and the first
    // column of the second, red 0. Filtering that wrapped around within one tile would mix the
    // two.
    for (auto const& [u, red] : {std::pair(0.999, 7 / 8.), std::pair(1.001, 0.)}) {
      FixedShadeContext context;
      context.uvw = Pos(u, 0.5, 0);
      EXPECT_NEAR(map->evalColorImpl(context, nullptr).r, red, 0.01) << u;
    }
  });
}

// A name without a folder may stand for a file in the document's folder of textures.
TEST_F(BitmapShader, TellsTheHostWhereItsImageLies) {
  // The folder has to exist before the image is saved into it.
  std::filesystem::create_directory(folder / "tex");
  Filename const image = saveImageFile("tex/a.png");
  document->SetDocumentPath(folder.string().c_str());
  set(File, Filename("a.png"));
  std::vector<Filename> files;
  CollectAssets(document, 0, files);
  // The shader holds the bare name, but the host gets the full path under which the file was
  // found.
  EXPECT_EQ(files, std::vector<Filename>{image});
  // The asset is named by its found path, not by what the parameter holds. The result counts the
  // renamed places, and no file of the new name has to exist.
  EXPECT_EQ(RenameAsset(document, image, "b.png"), 1);
  EXPECT_EQ(get(File).GetFilename(), Filename("b.png"));
}

TEST_F(BitmapShader, OldFilesAndFormerShadersAreTakenOver) {
  // Tiles were numbered otherwise in old files; a single image stays one.
  EXPECT_TRUE(shader->GetNodeData()->Read(shader, nullptr, 0));
  EXPECT_EQ(get(TileMode).GetInt32(), 0);
  parameters().SetInt32(TileMode, 1);
  EXPECT_TRUE(shader->GetNodeData()->Read(shader, nullptr, 0));
  EXPECT_EQ(get(TileMode).GetInt32(), FilePatternParser::Udim);
  // From level 1 on the number is already the new one and must not be converted again.
  EXPECT_TRUE(shader->GetNodeData()->Read(shader, nullptr, 1));
  EXPECT_EQ(get(TileMode).GetInt32(), FilePatternParser::Udim);

  BaseShader* const former = BaseShader::Alloc(NodeType::BitmapShader);
  material->InsertShader(former);
  former->GetDataInstance()->SetFilename(1000, "cloth.png");
  former->GetDataInstance()->SetFloat(2010, 1.5);
  // The message hands over the shader that stood here before, and its file and exposure are taken
  // from it.
  InitialChannelData data{former};
  EXPECT_TRUE(shader->Message(NodeMessage::InitialChannel, &data));
  EXPECT_EQ(get(File).GetFilename(), Filename("cloth.png"));
  EXPECT_EQ(get(Exposure).GetFloat(), 1.5);
  // The tasks have to run before the check that the former shader is gone from this shader and
  // from the head of the material's list.
  processMainThreadTasks();
  EXPECT_FALSE(shader->GetFirstShader());
  EXPECT_EQ(material->GetFirstShader(), shader);
}

}
