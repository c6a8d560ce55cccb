// Documents saved as scenes for the core alone.
#include <filesystem>
#include <fstream>

#include "../renderer/RenderTest.h"
#include "exchange/SaverTypes.h"
#include "nubrixcore/MemorySettings.h"
#include "nubrixcore/SceneFile.h"
#include "utils/RenderSettingsParameters.h"

using namespace Kestal::Nubrix;

namespace {

// The same 64 and 36 stand as numbers in the render parameters that open() writes. They must
// change together, because read() fetches exactly this region from both cores and the results are
// compared value by value.
constexpr int WIDTH = 64, HEIGHT = 36;

// A test calls open() to replace the document and save() to write it to the path in name. read()
// takes the pixels of whichever core it is given, so the picture rendered in the host and the one
// rendered from the file come out in the same layout.
class SceneExport : public RenderTest {
 protected:
  void open(std::string const& materials, std::string const& objects, std::string const& renderer) {
    // The document that is there goes first, since the pointer is overwritten below and nothing
    // else would free it.
    BaseDocument::Free(document);
    String error;
    // The arguments are JSON fragments, spliced in between brackets and commas. Materials and
    // renderer may be empty, which leaves an empty list; objects may not, because a comma stands
    // on both sides of it. Several entries in one argument bring their own commas.
    std::string const json = R"({ "cinema": 1, "materials": [)" + materials + R"(], "objects": [ { "type": 5168 }, )" +
                             objects +
                             R"(, { "type": 5103, "id": "cam", "pos": [0, 150, -400], "rot": [0, -0.25, 0] } ],
        "camera": "cam", "render": [{ "active": true, "params": { "5008": 64, "5009": 36 }, "videoPosts": [)" +
                             renderer + "] }] }";
    // A parse error gives a null document and its reason in error; the assertion then leaves
    // open() before the passes would use the pointer.
    document = ParseDocument(json.c_str(), &error);
    ASSERT_TRUE(document) << error.ToUtf8();
    // Animation, expressions and caches are evaluated here once, so that a test which saves
    // without rendering first also finds built objects.
    document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0));
  }
  bool save(bool showsProgress = false) const {
    return SaveDocument(document, Filename(name.c_str()), showsProgress, SaverType::Standalone);
  }

  // Returns four floats for each pixel, row after row without gaps: 64 * 36 * 4 = 9216 values.
  static std::vector<float> read(IRenderingCore& core) {
    constexpr int FLAGS = ReadFlag::Picture | ReadFlag::Alpha | ReadFlag::Linear;
    PixelBlock const block = core.getFrameBuffer().readRegion(-1, FLAGS, {{0, 0}, {WIDTH, HEIGHT}});
    std::vector<float> pixels;
    // The length of a row counts pixels, hence the factor 4, and may exceed WIDTH. Row y therefore
    // begins at float 4 * y * rowLength and only its first 256 floats are copied; one copy of the
    // whole block could take in the padding.
    for (int y = 0; y < HEIGHT; ++y)
      pixels.insert(pixels.end(), block.pixels + 4 * y * block.rowLength,
                    block.pixels + 4 * (y * block.rowLength + WIDTH));
    // The caller owns the pixels of the block, so they are released as soon as they are copied.
    Kestal::kestalFree(block.pixels);
    return pixels;
  }

  // Initialised while the fixture is constructed, before SetUp() runs, so folder must have its
  // value by then.
  std::string const name = (folder / "scene.nbdo").string();
};

constexpr char RENDERER[] = R"({ "type": 1030480, "params": { "2501": 2 } })";
// It stands 500 above the origin and 424 away from it on the ground (300 on each axis), and looks
// at it: the heading is 45 degrees, and the pitch is close to atan(500 / 424) = 0.867.
constexpr char LAMP[] = R"({ "type": 1032104, "pos": [-300, 500, -300], "rot": [-0.785, -0.86, 0],
                             "params": { "6032": 200.0, "6033": 200.0 } })";

}

TEST_F(SceneExport, TheCoreAloneGivesThePicture) {
  // The image lies next to the scene file, so that renaming the folder later takes both along.
  std::filesystem::copy_file(SOURCE_DIR "/examples/cloth.png", folder / "cloth.png");
  std::string const file = R"({ "file": ")" + (folder / "cloth.png").string() + R"(" })";
  std::string const cloth = R"({ "type": 1032100, "id": "cloth", "params": { "4301": { "link": "image" } }, "shaders": [
      { "type": 1036473, "id": "image", "params": { "11520": )" +
                            file + "} } ] }";
  // Its colour and relief are images of the host, its gloss is a coloured one, and normals bend it.
  std::string const relief = R"({ "type": 1032100, "id": "relief",
      "params": { "4301": { "link": "of host" }, "4103": true, "4512": { "link": "image" }, "4108": true,
                  "4851": { "link": "normals" } },
      "shaders": [ { "type": 5833, "id": "of host", "params": { "2010": 0.5, "1000": )" +
                             file + R"( } }, { "type": 1036473, "id": "image", "params": { "11520": )" + file +
                             R"( } }, { "type": 1035405, "id": "normals",
          "params": { "11321": { "link": "texture" }, "11332": { "link": "bump" }, "11331": 0.5 },
          "shaders": [ { "type": 1036473, "id": "texture", "params": { "11521": 1, "11520": )" +
                             file + R"( } }, { "type": 5833, "id": "bump", "params": { "1000": )" + file +
                             " } } ] } ] }";
  std::string const green = R"({ "type": 1032100, "id": "green", "params": { "4300": [0.2, 0.7, 0.1] } })";
  // Each case is a pair of fragments for open(). One case covers several features, and its text
  // tells them apart in a failure message.
  struct {
    char const* what;
    std::string materials, objects;
  } const CASES[] = {
      {"images on chosen coordinates, and a selection", cloth + "," + green, std::string(LAMP) + R"(,
          { "type": 5100, "pos": [0, 60, 0], "points": [[-90,-50,0],[90,-50,0],[90,50,0],[-90,50,0],[0,50,0],[0,-50,0]],
            "polygons": [[0,5,4,3],[5,1,2,4]], "tags": [
              { "type": 5671, "uvw": [[[0,0,0],[0,0,0],[0,0,0],[0,0,0]],[[0,0,0],[0,0,0],[0,0,0],[0,0,0]]] },
              { "type": 5673, "name": "half", "selection": [[1, 1]] },
              { "type": 5616, "material": "cloth", "params": { "1004": 6 } },
              { "type": 5616, "material": "green", "params": { "1004": 6, "1006": "half" } },
              { "type": 5671, "uvw": [[[0,0,0],[0.5,0,0],[0.5,1,0],[0,1,0]],[[0.5,0,0],[1,0,0],[1,1,0],[0.5,1,0]]] } ] })"},
      {"sun, sky, a moving ball and its instance", green, R"(
          { "type": 1032153, "rot": [0.6, -0.7, 0] }, { "type": 1053478 },
          { "type": 5160, "id": "ball", "pos": [60, 60, 0], "params": { "1110": 40 },
            "keys": { "903": [[0, [40, 60, 0]], [1, [90, 60, 0]]] },
            "tags": [{ "type": 5616, "material": "green" }] },
          { "type": 5126, "pos": [-80, 60, 0], "params": { "1001": { "link": "ball" } } })"},
      {"equal cubes with an image in two sizes", cloth, std::string(LAMP) + R"(,
          { "type": 5159, "pos": [-60, 60, 0], "params": { "1100": [90, 90, 90] },
            "tags": [{ "type": 5616, "material": "cloth", "params": { "1004": 6 } }] },
          { "type": 5159, "pos": [60, 60, 0], "params": { "1100": [90, 90, 90] },
            "tags": [{ "type": 5616, "material": "cloth", "params": { "1004": 6, "1002": 0.3 } }] })"},
      {"images as numbers, relief and normals", relief, std::string(LAMP) + R"(,
          { "type": 5160, "pos": [0, 60, 0], "tags": [{ "type": 5616, "material": "relief", "params": { "1004": 6 } }] })"},
      {"a material of another renderer",
       R"({ "type": 1038954, "id": "metal", "params": { "2091": [0, 0, 0], "2106": [0.95, 0.7, 0.3], "2109": false } })",
       std::string(LAMP) +
           R"(, { "type": 5160, "pos": [0, 60, 0], "tags": [{ "type": 5616, "material": "metal" }] })"}};
  for (auto const& test : CASES) {
    SCOPED_TRACE(test.what);
    open(test.materials, test.objects, R"({ "type": 1030480, "params": { "2501": 2, "2323": 1 } })");
    // The fragment only puts the renderer in the list of video posts; which engine renders is a
    // setting of its own.
    document->GetActiveRenderData()->GetDataInstance()->SetInt32(RDATA_RENDERENGINE, VideoPostType::Renderer);
    std::vector<float> expected;
    AutoAlloc<MultipassBitmap> bitmap(WIDTH, HEIGHT, ColourMode::RgbaFloat);
    // The pixels are copied inside the callback, while the session and its core exist; expected
    // outlives both.
    renderWatched(bitmap, Phase::FrameDone, [&](RenderSession& session) { expected = read(*session.core); });
    // Drops what the render has printed, so that the count below covers the lines of the save
    // alone.
    ClearConsole();
    ASSERT_TRUE(save());
    EXPECT_EQ(takeLines().size(), 2);  // that it is an experiment, and the end of the render

    // It has moved together with its images.
    std::filesystem::path const moved = folder.string() + "_moved";
    // From here on the old path leads nowhere. An image that the scene named by its full path
    // would be missing in the picture.
    std::filesystem::rename(folder, moved);
    auto const core = Core::createInstance(Kestal::makeSharedPtr<MemorySettings>(), {}, "alone");
    // This only expects, where an assertion would leave the test with the folder still renamed.
    EXPECT_TRUE(importScene(Io::Path(Kestal::String::fromUtf8((moved / "scene.nbdo").string())), *core));
    core->render();
    // The folder returns after the render, which may still read images, and before the next case,
    // which uses the old paths again.
    std::filesystem::rename(moved, folder);
    // Two pictures full of zeros would agree as well.
    EXPECT_GT(*std::max_element(expected.begin(), expected.end()), 0.1f);
    // The host counts in longer numbers; relief magnifies the difference.
    std::vector<float> const shown = read(*core);
    // The largest difference counts, not the mean, so a single wrong pixel fails the case. 4e-3 is
    // about one step of 255.
    float largest = 0;
    for (size_t i = 0; i < shown.size(); ++i) largest = std::max(largest, std::abs(shown[i] - expected[i]));
    EXPECT_LT(largest, 4e-3);
  }
}

TEST_F(SceneExport, LeavesTheRenderSettingsAndNamesWhatIsMissing) {
  // Without the renderer among the settings, which would save an image
  open(R"({ "type": 1032100, "id": "stone", "name": "Stone", "params": { "4301": { "link": "veins" } },
            "shaders": [{ "type": 1011116, "id": "veins", "name": "Veins" }] })",
       R"({ "type": 5102 }, { "type": 5159, "tags": [{ "type": 5616, "material": "stone" }] })", "");
  BaseContainer& settings = *document->GetActiveRenderData()->GetDataInstance();
  settings.SetBool(RenderSettingsParameter::SavesImage, true);
  settings.SetFilename(RenderSettingsParameter::ImageFile, Filename((folder / "image").c_str()));
  // A copy, taken after the two changes, while settings stays a reference to the live container:
  // the comparison after the save thus covers the changed entries too.
  BaseContainer const before = settings;
  ASSERT_TRUE(save(true));
  EXPECT_TRUE(settings == before);
  // Only the beginning of the name is compared, since the host may append a frame number or an
  // extension.
  for (auto const& entry : std::filesystem::directory_iterator(folder))
    EXPECT_FALSE(entry.path().filename().string().starts_with("image")) << entry.path();
  // Joined to one text, so that neither the order nor the number of the messages matters.
  std::string text;
  for (std::string const& line : takeLines()) text += line + "\n";
  EXPECT_NE(text.find("\"Veins\" of \"Stone\" cannot be exported"), std::string::npos) << text;
  EXPECT_NE(text.find("lamps that need the host: 1"), std::string::npos) << text;
}

TEST_F(SceneExport, FailuresAreNoSuccess) {
  open("", LAMP, RENDERER);
  // Armed after open(), so that the fault meets the save.
  Kestal::Nubrix::Testing::failNext(Kestal::Nubrix::Testing::Fault::ExportOutOfMemory);
  // The stream is a temporary: it is flushed and closed at the end of this statement, before the
  // save touches the file. A failed export has to leave this content as it is.
  std::ofstream(name) << "former";
  EXPECT_FALSE(save());
  std::string content;
  std::ifstream(name) >> content;
  EXPECT_EQ(content, "former");
  // The file has to go first, because no directory can be created under a name that a file has.
  std::filesystem::remove(name);
  std::filesystem::create_directory(name);  // nothing can take its place
  EXPECT_FALSE(save());
}
