// General materials in the views of an R21 host, with the delivered plug-in.
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <fstream>
#include <memory>
#include <numbers>

#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseShader.h"
#include "cinema/BaseTag.h"
#include "cinema/C4DThread.h"
#include "cinema/Console.h"
#include "cinema/DocumentFile.h"
#include "cinema/GlMaterial.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/NodeTypes.h"
#include "cinema/Registration.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "cinema/ShaderData.h"
#include "cinema/ShaderSampling.h"
#include "cinema/WorldContainer.h"
#include "support/RunningHost.h"

namespace {

// SIZE has to agree with the 128.0 by 128.0 in the render settings that open() writes, as
// compare() goes through view and render pixel by pixel.
constexpr Int32 SIZE = 128, PNG = 9001, RENDERER = 1030480, ENHANCED_VIEW = 1068, VIEWPORT_MATERIALS = 2023;

// Each test starts a host with the plug-in, and open() then builds a scene around one material.
// draw() gives the picture of the view and render() that of the renderer; compare() tells how far
// apart they are. getTextureSize() looks into the material's program instead, to follow the baking
// of textures.
class MaterialPrograms : public testing::Test, protected HostStarter {
 protected:
  void SetUp() override {
    Start({.api = 21000});
    // Set before the plug-in is loaded, so that the preference is already there when it starts.
    WorldPreferences(RENDERER)->SetBool(VIEWPORT_MATERIALS, true);
    PluginModule* const plugin = host->Load(Filename(BINARY_DIR "/plugins/R21/nubrix4dR21_Release.so"));
    ASSERT_TRUE(plugin);
    host->Launch();
    ASSERT_TRUE(plugin->started);
    ClearConsole();
  }
  void TearDown() override { Stop(); }

  // A ball that fills half of the picture, under one parallel light.
  void open(std::string const& material) {
    // The ball's radius is about 0.4 of the picture's side, and pi * 0.4 * 0.4 is about 0.5, hence
    // half of the picture. compare() and getBrightest rely on this size and on the ball being in
    // the middle.
    std::string const json = R"({ "cinema": 1, "settings": {"2101": 0},
      "materials": [ {"id": "shown", "type": 1032100, "name": "shown", )" +
                             material + R"(} ],
      "objects": [ {"type": 5160, "name": "ball", "params": {"1110": 100.0, "1113": true}, "tags": [{"type": 5616, "material": "shown"}]},
                   {"type": 5102, "name": "light", "rot": [0.5, -0.6, 0], "params": {"90002": 3}},
                   {"id": "camera", "type": 5103, "pos": [0, 0, -1000], "params": {"1008": 0.2516}} ],
      "render": [ {"active": true, "params": {"5300": 1030480, "5008": 128.0, "5009": 128.0},
                   "videoPosts": [{"type": 1030480, "params": {"2501": 64}}]} ], "camera": "camera" })";
    // A test may call open() many times. Each call ends the former document, so materials, shaders
    // and view images taken from it must not be used afterwards; what has to last is cloned.
    if (document) KillDocument(document);
    String error;
    document = ParseDocument(json.c_str(), &error);
    ASSERT_TRUE(document) << error.ToUtf8();
    InsertDocument(document);
    SetActiveDocument(document);
    document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0));
    // The view gets the size of the render, as compare() needs it.
    document->GetActiveView()->Resize(SIZE, SIZE);
  }
  BaseMaterial& getMaterial() { return *document->GetFirstMaterial(); }

  // The reference is to the view's own image, which belongs to the document. Callers that compare
  // it with a later picture keep a clone.
  BaseBitmap const& draw() {
    document->GetActiveView()->Redraw();
    return *document->GetActiveView()->GetImage();
  }

  // The caller owns the bitmap. It is returned even if the render fails, as the check only records
  // the failure.
  BaseBitmap* render() {
    MultipassBitmap* const bitmap = MultipassBitmap::Alloc(SIZE, SIZE, ColourMode::Rgb8);
    BaseContainer const settings = document->GetActiveRenderData()->GetData();
    EXPECT_EQ(RenderDocument(document, settings, nullptr, nullptr, bitmap, RENDERFLAGS::ExternalRender, nullptr),
              RenderResult::Ok);
    return bitmap;
  }

  // How two pictures differ, on average over the ball, of 255. Its rim is left out: there the view shows the ground.
  static Float compare(BaseBitmap const& one, BaseBitmap const& other) {
    // 0.4 * 128 is 51.2, the ball's radius in pixels; less the rim of 1.5 that leaves 49.7.
    constexpr Float RADIUS = 0.4 * SIZE - 1.5;
    Int32 sum = 0, count = 0;
    for (Int32 y = 0; y < SIZE; ++y)
      for (Int32 x = 0; x < SIZE; ++x) {
        // The distance is measured from the centre of the pixel, hence the half, to the middle of
        // the picture at 64, 64.
        if (std::hypot(x + 0.5 - SIZE / 2, y + 0.5 - SIZE / 2) > RADIUS) continue;
        Int32 r, g, b, otherR, otherG, otherB;
        one.GetPixel(x, y, r, g, b);
        other.GetPixel(x, y, otherR, otherG, otherB);
        sum += std::abs(r - otherR) + std::abs(g - otherG) + std::abs(b - otherB);
        count += 3;
      }
    return Float(sum) / count;
  }

  // The side of a texture that the next picture shows.
  Int32 getTextureSize(std::string const& uniform = "_NbrDiffTex") {
    // The program is asked for textures of up to 2 to the power of 10, which is the 1024 of SHARP.
    constexpr Int32 EXPONENT = 10;
    GlProgramFactory* const program = GetMaterialProgram(&getMaterial(), document->GetActiveView(), EXPONENT);
    std::vector<String> const& uniforms = program->GetRecord().uniforms;
    // The values are stored under the position of the uniform plus one: the uniform at index 0 has
    // its value at 1. Names are compared by their ends, and the first match wins. Without a match
    // the result is -1, which no test takes for a size.
    for (std::size_t i = 0; i < uniforms.size(); ++i)
      if (uniforms[i].ToUtf8().ends_with(uniform)) return program->GetRecord().values.at(Int64(i) + 1).GetInt32();
    return -1;
  }

  // Draws waves without hard edges, so that differences in filtering between view and render stay
  // small. The file lies in the test's folder, and its path is returned for the material's image
  // shader.
  std::string writeSmoothImage() const {
    constexpr Int32 WIDTH = 256, HEIGHT = 128;
    AutoAlloc<BaseBitmap> image;
    image->Init(WIDTH, HEIGHT);
    // The values stay between 28 and 228, so nothing is clipped. Each channel makes whole turns
    // over the width and height, so the image also continues smoothly where it repeats.
    auto const wave = [](Float turns) { return Int32(128 + 100 * std::sin(2 * std::numbers::pi * turns)); };
    for (Int32 y = 0; y < HEIGHT; ++y)
      for (Int32 x = 0; x < WIDTH; ++x)
        image->SetPixel(x, y, wave(2.0 * x / WIDTH), wave(1.0 * y / HEIGHT), wave(1.0 * x / WIDTH + 2.0 * y / HEIGHT));
    std::string const file = folder / "smooth.png";
    EXPECT_EQ(image->Save(Filename(file.c_str()), PNG, nullptr, SAVEBIT(0)), 1);
    return file;
  }

  // To look at both pictures, name a folder in PICTURE_FOLDER.
  static void save(std::string const& name, BaseBitmap const& view, BaseBitmap const& render) {
    char const* const folder = std::getenv("PICTURE_FOLDER");
    if (!folder) return;
    view.Save(Filename((folder + ("/" + name) + " view.png").c_str()), PNG, nullptr, SAVEBIT(0));
    render.Save(Filename((folder + ("/" + name) + " render.png").c_str()), PNG, nullptr, SAVEBIT(0));
  }

  // Null until the first open(), which replaces it on each further call.
  BaseDocument* document = nullptr;
};

// Plain colours from white to nearly black are tried first, then an image mixed with a colour in
// each of five modes. Every material is rendered once, and that picture is the measure for both
// modes of the view.
TEST_F(MaterialPrograms, ViewsShowWhatIsRendered) {
  std::vector<std::pair<std::string, std::string>> materials;
  for (char const* const color : {"1, 1, 1", "0.8, 0.8, 0.8", "0.5, 0.5, 0.5", "0.05, 0.05, 0.05", "1, 0, 0",
                                  "0, 0.7, 0.1", "0.1, 0.2, 0.9", "0.9, 0.8, 0.1", "0.3, 0.1, 0.4", "0.6, 0.3, 0.15"})
    materials.emplace_back("color " + std::string(color), R"("params": {"4300": [)" + std::string(color) + "]}");
  std::string const image = writeSmoothImage();
  for (char const* const mode : {"0", "1", "2", "3", "4"})
    materials.emplace_back(
        "mode " + std::string(mode),
        R"("params": {"4300": [0.3, 0.5, 0.4], "4302": 0.9, "4303": 0.6, "4304": )" + std::string(mode) +
            R"(, "4301": {"link": "image"}}, "shaders": [{"id": "image", "type": 5833, "params": {"1000": {"file": ")" +
            image + R"("}}}])");
  for (auto const& [name, material] : materials) {
    open(material);
    std::unique_ptr<BaseBitmap> const rendered(render());
    for (Int32 const mode : {0, 1}) {
      document->GetActiveView()->GetDataInstance()->SetInt32(ENHANCED_VIEW, mode);
      BaseBitmap const& view = draw();
      Float const difference = compare(view, *rendered);
      // The limit is an average of 2 steps out of 255 per channel, so a few pixels may differ by
      // more.
      EXPECT_LT(difference, 2) << name << ", mode " << mode;
      RecordProperty(name + ", " + std::to_string(mode), std::to_string(difference));
      save(name + ", " + std::to_string(mode), view, *rendered);
    }
  }
}

constexpr char NOISE[] =
    R"("params": {"500": 10, "4050": 10, "4301": {"link": "noise"}}, "shaders": [{"id": "noise", "type": 1011116}])";
constexpr Int32 NOISE_SEED = 1022, COARSE = 32, SHARP = 1024;

TEST_F(MaterialPrograms, EditedTexturesAreCoarseAtOnceAndSharpLater) {
  open(NOISE);
  BaseShader* const noise = getMaterial().GetFirstShader();
  auto const isSharp = [this] { return getTextureSize() == SHARP; };
  // Nothing has been pumped yet: the first answer must come at once, with the coarse texture in
  // place of the sharp one.
  EXPECT_EQ(getTextureSize(), COARSE);
  EXPECT_TRUE(host->PumpUntil(isSharp, 60000));

  // Also while the thread is still at work on what it showed before.
  for (Int32 seed = 1; seed < 4; ++seed) {
    // The edits follow each other without pumping, so the work on one seed may still be under way
    // when the next arrives. A result for an earlier seed must not be taken for the present one.
    noise->SetParameter(NOISE_SEED, seed);
    EXPECT_EQ(getTextureSize(), COARSE) << seed;
  }
  EXPECT_TRUE(host->PumpUntil(isSharp, 60000));

  // The view takes the sharp texture by itself: nobody else asks for the redraws, which forget the line.
  noise->SetParameter(NOISE_SEED, 9);
  BaseDraw& view = *document->GetActiveView();
  Int32 size = getTextureSize();
  // The number of records before the extra line is drawn. More than that means that the line is
  // still there and the view has not been redrawn since.
  std::size_t const count = view.GetRecords().size();
  // Asking for the texture could itself bring the sharp one, so it is done only after a redraw.
  // The first call finds `count` records, asks, and draws a line; the following calls return false
  // until a redraw has removed that line. Only then is the size asked for again and a new line
  // drawn as the next mark.
  auto const isShownSharp = [&] {
    if (view.GetRecords().size() > count) return false;
    size = getTextureSize();
    view.DrawLine({}, {1, 0, 0}, 0);
    return size == SHARP;
  };
  EXPECT_TRUE(host->PumpUntil(isShownSharp, 60000));

  // Another colour changes no texture.
  getMaterial().SetParameter(4300, Vector(1, 0, 0));
  // The first of these calls comes right after the edit, where a new bake would show as the coarse
  // size.
  for (Int32 i = 0; i < 3; ++i) EXPECT_EQ(getTextureSize(), SHARP);
}

// Swaps the linked shader for one with the same edit count. A texture that is recognised by that
// count alone would stay red; the view has to turn blue.
TEST_F(MaterialPrograms, AnotherTextureTakesThePlaceOfTheFirstThoughBothWereEditedAsOften) {
  open(
      R"("params": {"4301": {"link": "first"}}, "shaders": [{"id": "first", "type": 5832, "params": {"1000": [1, 0, 0]}},
          {"type": 5832, "params": {"1000": [0, 0, 1]}}])");
  // Both shaders belong to the material, but only the first is linked to its colour.
  BaseShader *const first = getMaterial().GetFirstShader(), *const second = first->GetNext();
  // The two loops below raise the lower count step by step until both are equal. At most one of
  // them has anything to do.
  auto const countEdits = [](BaseShader const* shader) {
    return shader->GetDirty(Dirty::Data) + shader->GetHDirty(HDirty::Shaders);
  };
  while (countEdits(first) < countEdits(second)) first->SetDirty(Dirty::Data);
  while (countEdits(second) < countEdits(first)) second->SetDirty(Dirty::Data);
  EXPECT_TRUE(host->PumpUntil([&] { return getTextureSize() > COARSE; }, 60000));
  std::unique_ptr<BaseBitmap> const before(draw().GetClone());
  getMaterial().SetParameter(4301, GeData(second));
  // Red against blue at full brightness would differ by (255 + 0 + 255) / 3 = 170. The shading of
  // the ball lowers this, so 50 is enough to tell the colours apart.
  EXPECT_TRUE(host->PumpUntil([&] { return compare(draw(), *before) > 50; }, 60000));
}

TEST_F(MaterialPrograms, TexturesOfChannelsThatAreOffAreNotBakedAgainAndAgain) {
  constexpr Int32 COUNTING = 1000021;
  // Static, because the member functions of a local struct can't use the automatic variables of
  // the test. Atomic, as textures may be baked in another thread.
  static std::atomic<Int32> uses = 0;
  struct Counting : ShaderData {
    Int32 InitRender(BaseShader*, InitRenderStruct const&) override { return ++uses, InitRenderResult::Ok; }
  };
  // The shader has to be registered before open(), since the scene names its type.
  ASSERT_TRUE(RegisterShaderPlugin(
      COUNTING, "Counting", 0, [] { return static_cast<NodeData*>(new Counting); }, {}, 0));
  open(R"("params": {"4103": false, "4501": {"link": "unused"}, "4109": true, "4751": {"link": "noise"}},
          "shaders": [{"id": "noise", "type": 1011116}, {"id": "unused", "type": 1000021}])");
  document->GetActiveView()->GetDataInstance()->SetInt32(ENHANCED_VIEW, 1);
  // The reflection's comes first.
  EXPECT_TRUE(host->PumpUntil([this] { return getTextureSize("_NbrAlpTex") > COARSE; }, 60000));
  // The wait above ends with the alpha texture. The unused reflection would have had its turn
  // before that, and its shader would have been counted.
  EXPECT_EQ(uses, 0);
}

TEST_F(MaterialPrograms, ShowHighlightsInTheEnhancedModeAndOpacityInBoth) {
  // The same material appears in both modes of the view where the mode matters, so the pictures
  // differ in one thing only.
  struct Shown {
    char const* material;
    Int32 mode;
    std::unique_ptr<BaseBitmap> image = nullptr;
  } pictures[] = {{R"("params": {"4300": [0.3, 0, 0], "4103": true, "4511": 0.7})", 0},
                  {R"("params": {"4300": [0.3, 0, 0], "4103": true, "4511": 0.7})", 1},
                  {R"("params": {"4300": [1, 1, 1]})", 0},
                  {R"("params": {"4300": [1, 1, 1], "4109": true, "4752": 0.3})", 0},
                  {R"("params": {"4300": [1, 1, 1], "4109": true, "4752": 0.3})", 1}};
  for (Shown& picture : pictures) {
    open(picture.material);
    document->GetActiveView()->GetDataInstance()->SetInt32(ENHANCED_VIEW, picture.mode);
    // Cloned, since the next open() ends the document that holds the view and its image.
    picture.image.reset(draw().GetClone());
  }
  // Looks at the square from 32 to 95 in both directions. Its corners are 32 * sqrt(2), about 45
  // pixels, from the middle and so still on the ball with its radius of 51; the ground can't get
  // into the result.
  auto const getBrightest = [](BaseBitmap const& image) {  // green of the ball
    Int32 brightest = 0;
    for (Int32 y = SIZE / 4; y < SIZE * 3 / 4; ++y)
      for (Int32 x = SIZE / 4; x < SIZE * 3 / 4; ++x) {
        Int32 r, g, b;
        image.GetPixel(x, y, r, g, b);
        brightest = std::max(brightest, g);
      }
    return brightest;
  };
  // The colour is pure red, so green can only come from the highlight: almost none in mode 0,
  // clearly some in mode 1.
  EXPECT_LT(getBrightest(*pictures[0].image), 10);
  EXPECT_GT(getBrightest(*pictures[1].image), 60) << "a highlight";
  EXPECT_GT(getBrightest(*pictures[2].image), 200);
  EXPECT_LT(getBrightest(*pictures[3].image), 160) << "the dark ground behind";
  EXPECT_LT(getBrightest(*pictures[4].image), 160);
}

TEST_F(MaterialPrograms, MaterialsMayGoWhileTheirTexturesAreBaked) {
  // The pauses run from 0 to 7 ms, so that the material goes at different moments of the bake.
  // Every third round asks for the texture again after the pause, and every second one frees the
  // material by itself; in the others it goes with its document at the next open().
  for (Int32 i = 0; i < 40; ++i) {
    open(NOISE);
    getTextureSize();
    GeSleep(i % 8);
    if (i % 3 == 0) getTextureSize();
    if (i % 2 == 0) {
      BaseMaterial* material = &getMaterial();
      material->Remove();
      BaseList2D::Free(material);
      // Pumps while the material is already gone, so that whatever the bake has left for the main
      // thread is dealt with without it.
      host->Pump();
    }
  }
}

TEST_F(MaterialPrograms, MistakesInATemplateAreToldInTheConsole) {
  std::filesystem::path const templates = folder / "res/OpenGL";
  std::filesystem::create_directories(templates);
  std::ofstream(templates / "Defaultinit.fs") << "// one\n// two\ncolor = wrong;\n";
  std::ofstream(templates / "DefaultLoop.fs") << "color += light_color;\n";
  // Makes the module find the templates written above. It has to happen before open(), which is
  // followed by the first use of them.
  host->GetModules().front()->folder = Filename(folder.c_str());

  open(R"("params": {"4300": [0.8, 0.3, 0.1]})");
  std::unique_ptr<BaseBitmap> const rendered(render());
  // Each try draws the view again. The limit is 20 instead of 2, as the picture shown in place of
  // the failed program only has to resemble the render.
  auto const isShown = [&] { return compare(draw(), *rendered) < 20; };
  EXPECT_TRUE(host->PumpUntil(isShown, 60000)) << "as in other hosts";
  std::vector<std::string> told;
  for (String const& line : GetConsole())
    if (line.ToUtf8().find("wrong") != std::string::npos) told.push_back(line.ToUtf8());
  // The view was drawn at least once and perhaps many times, yet the mistake is told a single
  // time.
  ASSERT_EQ(told.size(), 1u);
  EXPECT_NE(told[0].find(":3("), std::string::npos) << told[0];
}

// Runs in a process of its own, without a driver: the one of this process stays.
TEST_F(MaterialPrograms, DISABLED_WithoutOpenGL) {
  open(R"("params": {"4300": [0.8, 0.3, 0.1]})");
  std::unique_ptr<BaseBitmap> const rendered(render());
  auto const isShown = [&] { return compare(draw(), *rendered) < 20; };
  EXPECT_TRUE(host->PumpUntil(isShown, 60000));
  // One line only, however often isShown had the view drawn.
  EXPECT_EQ(std::ranges::count_if(GetConsole(),
                                  [](String const& line) { return line.ToUtf8().find("OpenGL") != std::string::npos; }),
            1);
}
// Uses no fixture, so no host is started in this process. The filter has to match the name of the
// disabled test above; rename both together.
TEST(MaterialsWithoutOpenGL, AreShownAsInOtherHosts) {
  // The variable makes the EGL loader look for its drivers in a file that doesn't exist. The other
  // process ends with 0 if its test passes.
  EXPECT_EQ(std::system("__EGL_VENDOR_LIBRARY_FILENAMES=/none " BINARY_DIR "/bin/test_cinema_programs "
                        "--gtest_also_run_disabled_tests --gtest_filter=*DISABLED_WithoutOpenGL"),
            0);
}

}
