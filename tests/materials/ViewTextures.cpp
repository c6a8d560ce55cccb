// What the host's viewport shows of a material.
#include <sys/resource.h>
#include <unistd.h>

#include <fstream>

#include "cinema/BaseMaterial.h"
#include "cinema/DocumentFile.h"
#include "materials/NodesInDocument.h"
#include "materials/ViewedColor.h"
#include "plugin/MaterialParameters.h"

namespace {

class ViewTextures : public NodesInDocument {
 protected:
  // Replaces the document by one with a single material, made from a piece of JSON. The five
  // shaders are present each time, but play a part only if the parameters link to them. A failed
  // ASSERT_TRUE leaves just this function, so a caller that goes on to use the document has to
  // check for it.
  void open(std::string const& parameters) {
    BaseDocument::Free(document);
    String error;
    document = ParseDocument((R"({ "cinema": 1, "materials": [ {"type": 1032100, "params": { )" + parameters +
                              R"( },
      "shaders": [ {"id": "color", "type": 5832, "params": {"1000": [1, 0.5, 0]}},
                   {"id": "alpha", "type": 5832, "params": {"1000": [0.2, 0.4, 0.6]}},
                   {"id": "image", "type": 5833, "params": {"1000": {"file": ")" SOURCE_DIR
                              R"(/examples/textures/labels.png"}}},
                   {"id": "bitmap", "type": 1036473, "params": {"11520": {"file": ")" SOURCE_DIR
                              R"(/examples/textures/labels.png"}}},
                   {"id": "broken", "type": 5833, "params": {"1000": {"file": "missing.png"}}} ]} ] })")
                                 .c_str(),
                             &error);
    ASSERT_TRUE(document) << error.ToUtf8();
  }
};

}

TEST_F(ViewTextures, MixColoursWithTheirTextures) {
  // These pieces end with a comma and need something after them, so the last piece of each case
  // comes without one.
  std::string const color = R"("4300": [0.2, 0.4, 0.8], )", texture = color + R"("4301": {"link": "color"}, )";
  std::string const opacity = R"("4109": true, "4751": {"link": "alpha"}, )";
  struct {
    std::string parameters;
    // The colour is 51, 102, 204 and the texture 255, 127.5, 0. Mode 0 mixes: 51 + 0.25 x 204 =
    // 102. Mode 1 adds half the texture: 51 + 127.5, rounded to 179. Mode 2 takes half the colour
    // from the texture: 255 - 25.5 gives 230, and blue stops at 0. Mode 3 multiplies both and
    // halves: 0.5 x 0.2 x 255 gives 26. Mode 4 multiplies by a half-strength texture: green is 102
    // x 0.75, rounded to 77. A texture without its file leaves the plain colour.
    ViewedColor expected;
  } const CASES[] = {{color + R"("4302": 0.5)", {26, 51, 102, 255}},
                     {color + R"("4101": false)", {0, 0, 0, 255}},
                     {texture + R"("4303": 0.25, "4304": 0)", {102, 108, 153, 255}},
                     {texture + R"("4303": 0.5, "4304": 1)", {179, 166, 204, 255}},
                     {texture + R"("4303": 0.5, "4304": 2)", {230, 77, 0, 255}},
                     {texture + R"("4303": 0.5, "4304": 3)", {26, 26, 0, 255}},
                     {texture + R"("4303": 0.5, "4304": 4)", {51, 77, 102, 255}},
                     {texture + opacity + R"("4753": 1.0, "4754": 3)", {255, 128, 0, 102}},
                     {R"("4101": false, "4104": true, "4600": [1, 1, 1])", {0, 0, 0, 102}},  // glass
                     {color + R"("4301": {"link": "broken"})", {51, 102, 204, 255}}};
  for (auto const& c : CASES) {
    SCOPED_TRACE(c.parameters);
    ASSERT_NO_FATAL_FAILURE(open(c.parameters));
    expectViewed(document->GetFirstMaterial(), c.expected);
  }
}

TEST_F(ViewTextures, AreAsLargeAsTheImageAndTheUserWant) {
  struct {
    char const* texture;
    // Choice 1 follows the image, here to 2048, and falls back to 256 for a texture without one.
    // Choice 0 gives 256 even with an image. Larger choices are powers of two: 7 stands for 128.
    Int32 choice, size;
  } const CASES[] = {{"color", 1, 256}, {"image", 0, 256}, {"image", 1, 2048}, {"image", 7, 128}, {"bitmap", 1, 2048}};
  for (auto const& c : CASES) {
    SCOPED_TRACE(testing::Message() << c.texture << c.choice);
    open(R"("4301": {"link": ")" + std::string(c.texture) + "\"}");
    document->GetFirstMaterial()->SetParameter(CommonMaterial::ViewportTexture, c.choice);
    BaseBitmap* bitmap = GetViewportTexture(document->GetFirstMaterial());
    ASSERT_TRUE(bitmap);
    EXPECT_EQ(bitmap->GetWidth(), c.size);
    // The caller owns the bitmap and has to free it.
    BaseBitmap::Free(bitmap);
  }
}

// Beside the picture itself, that is: the largest would take gigabytes.
TEST_F(ViewTextures, NeedLittleMemory) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "sanitizers have a heap of their own";
#endif
  constexpr Int32 EXPONENT = 12, SIZE = 1 << EXPONENT;
  // At four bytes a pixel the picture takes 64 MiB, and 32 MiB more are allowed for the work on
  // it. A second full copy would not fit.
  constexpr rlim_t PICTURE = rlim_t(4) * SIZE * SIZE, BESIDE = PICTURE / 2;
  // Opened before the memory is measured, so that the document does not count against the
  // allowance.
  open(R"("4300": [0.2, 0.4, 0.8])");
  document->GetFirstMaterial()->SetParameter(CommonMaterial::ViewportTexture, EXPONENT);

  rlim_t pages = 0;  // of data
  std::ifstream statistics("/proc/self/statm");
  // Each round overwrites the number, which leaves the sixth field of the line: data and stack, in
  // pages.
  for (int field = 0; field < 6; ++field) statistics >> pages;
  rlimit former;
  getrlimit(RLIMIT_DATA, &former);
  // Only the soft limit is lowered. A process without privileges could not raise the hard one
  // again.
  rlimit const little{pages * rlim_t(sysconf(_SC_PAGESIZE)) + PICTURE + BESIDE, former.rlim_max};
  setrlimit(RLIMIT_DATA, &little);
  BaseBitmap* bitmap = GetViewportTexture(document->GetFirstMaterial());
  // Restored before any check, since reporting a failure needs memory too, and so do the tests
  // that follow.
  setrlimit(RLIMIT_DATA, &former);
  ASSERT_TRUE(bitmap);
  EXPECT_EQ(bitmap->GetWidth(), SIZE);
  BaseBitmap::Free(bitmap);
}
