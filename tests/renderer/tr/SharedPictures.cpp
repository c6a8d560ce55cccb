// A client in this process, whose documents lie in another folder, renders for the server.
#include <filesystem>

#include "cinema/AtomArray.h"
#include "cinema/ColorProfile.h"
#include "exchange/proxy/MeshExporter.h"
#include "renderer/RenderParameters.h"
#include "renderer/tr/JobTest.h"

using namespace Kestal::Nubrix;

namespace {

// This gives 4 x 4 blocks. `SIZE` has to be a multiple of `BLOCK`, or the last pixels of a row
// would be counted into a wrong block.
constexpr int SIZE = 64, BLOCK = 16;

class SharedPictures : public JobTest {
 protected:
  SharedPictures() : JobTest(SIZE) {}

  void writeMesh(char const* place, char const* size) {
    // `size` is pasted in as JSON, such as "[100, 20, 100]". The cube is then found through
    // `document`, so this little scene takes the place of the one before.
    open(R"({ "type": 5103, "id": "cam" }, { "type": 5159, "id": "cube", "params": { "1100": )" + std::string(size) +
         " } }");
    AtomArray cube;
    cube.Append(document->FindObject("cube"));
    std::filesystem::path const path = folder / "scene" / place;
    // The two blocks lie in folders of their own, which have to exist before the file is written.
    std::filesystem::create_directories(path.parent_path());
    auto const file = Io::IMeshFile::create(Io::Path(Kestal::String::fromUtf8(path.string())));
    ASSERT_TRUE(file->write(MeshExporter(*document, cube, {}, {})));
  }

  // Two blocks that only files beside the document have, in different folders with one name, between two lamps that
  // the light mix changes.
  void openScene() {
    writeMesh("flat/block.nbgeo", "[100, 20, 100]");
    writeMesh("high/block.nbgeo", "[20, 150, 20]");
    // After the two calls `document` is still the scene of the last cube.
    BaseDocument::Free(document);
    ::String error;
    document = ParseDocument(R"({ "cinema": 1, "camera": "cam", "objects": [
        { "type": 5103, "id": "cam", "pos": [0, 0, -300] },
        { "type": 1035544, "pos": [-60, 0, 0], "params": { "17001": { "file": "flat/block.nbgeo" } } },
        { "type": 1035544, "pos": [60, 0, 0], "params": { "17001": { "file": "high/block.nbgeo" } } },
        { "type": 5168, "pos": [0, -80, 0], "params": { "1230": 800, "1231": 800 } },
        { "type": 1032104, "id": "left", "pos": [-300, 300, -300], "params": { "6125": 1500 } },
        { "type": 1032104, "id": "right", "pos": [300, 300, -300], "params": { "6125": 1500 } }],
      "hooks": [{ "type": 1037467, "params": { "10000": true }, "lists": { "CMultipass": [
        { "type": 1033780, "params": { "10101": 23 } }, { "type": 1033780, "params": { "10101": 12, "10402": 700 } },
        { "type": 1033780, "params": { "10101": 24, "10910": { "custom": 1009290, "data": [["left", 0]] }, "10912": 4.0 } },
        { "type": 1033780, "params": { "10101": 24, "10910": { "custom": 1009290, "data": [["right", 0]] }, "10911": false } }
      ] } }],
      "render": [{ "params": { "5300": 1030480 }, "multipass": [{ "params": { "1000": 1 } }, { "params": { "1000": 12 } }],
                   "videoPosts": [{ "type": 1030480, "params": { "2501": 100 } }] }] })",
                             &error);
    ASSERT_TRUE(document) << error.ToUtf8();
    // The scene comes from a string and so has no folder; the relative names of the two blocks are
    // meant from this one.
    document->SetDocumentPath(Filename((folder / "scene").c_str()));
    document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0));
  }

  // The means of 16 x 16 pixels, of the picture and of all its layers.
  static std::vector<float> getBlocks(MultipassBitmap const& picture) {
    std::vector<float> blocks;
    auto const add = [&](MultipassBitmap const& layer) {
      size_t const first = blocks.size();
      // Each layer appends 4 * 4 * 3 = 48 floats, red, green and blue for each block. They start
      // at zero, since the loop below adds to them.
      blocks.resize(first + SIZE / BLOCK * (SIZE / BLOCK) * 3);
      std::vector<Float32> row(4 * SIZE);
      for (int y = 0; y < SIZE; ++y) {
        layer.ReadRow(0, y, SIZE, row.data());
        // Pixel x = 20, y = 40 goes to block 2 * 4 + 1 = 9, whose red lies at 27 from `first`.
        // Alpha, the fourth float of a pixel, is passed over.
        for (int x = 0; x < SIZE; ++x)
          for (int c = 0; c < 3; ++c)
            blocks[first + size_t((y / BLOCK * (SIZE / BLOCK) + x / BLOCK) * 3 + c)] +=
                row[size_t(4 * x + c)] / (BLOCK * BLOCK);
      }
    };
    add(picture);
    // The place of a layer in the list follows from its index, so two pictures compare well when
    // their layers come in the same order.
    for (Int32 i = 0; MultipassBitmap const* layer = picture.GetLayer(i); ++i) add(*layer);
    return blocks;
  }

  // With a file, passes and a light mix, in many small pieces, of which some get lost.
  void expectThePictureOfOneMachine(int mode) {
    using namespace RenderParameters;
    openScene();
    AutoAlloc<MultipassBitmap> alone(SIZE, SIZE, ColourMode::RgbaFloat);
    alone->SetProfile(ColorProfile::GetDefaultLinearRGB());  // the server's choice for passes
    ASSERT_EQ(render(alone), RenderResult::Ok);

    // Opened anew, the scene carries nothing over from the first render into the second.
    openScene();
    getVideoPost()->SetParameter(DescID(TeamRenderMode), GeData(mode));
    getVideoPost()->SetParameter(DescID(TeamRenderInterval), GeData(0));
    getVideoPost()->SetParameter(DescID(TeamRenderPacketSize), GeData(0.));  // the smallest
    NetLoopback::Get().AddLocal("Here")->FailSends(NetResult::NetworkFailure, -1, 5);
    job.Start();
    // The job runs on its own thread, so this one keeps the host going meanwhile instead of
    // blocking.
    ASSERT_TRUE(host->PumpUntil([&] { return !job.IsRunning(); }, 60000));
    EXPECT_EQ(job.result, RenderResult::Ok);
    std::vector<float> const blocks = getBlocks(*bitmap), expected = getBlocks(*alone);
    // A missing layer stops the test here, before the loop reads `expected[i]`.
    ASSERT_EQ(blocks.size(), expected.size());
    // Means over 256 pixels let single pixels differ, while each block must agree within 0.01.
    for (size_t i = 0; i < blocks.size(); ++i) EXPECT_NEAR(blocks[i], expected[i], 0.01f) << i;
  }
};

}

TEST_F(SharedPictures, LookLikeThoseOfOneMachineWhenClientsChoose) { expectThePictureOfOneMachine(0); }
TEST_F(SharedPictures, LookLikeThoseOfOneMachineWhenTheServerAsks) { expectThePictureOfOneMachine(2); }
