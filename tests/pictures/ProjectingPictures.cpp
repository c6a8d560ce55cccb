// Shaders that lay their textures in another way, on objects.
#include "TexturePictures.h"
#include "cinema/BaseObject.h"
#include "cinema/NodeTypes.h"
#include "support/RunningPlugin.h"

namespace Kestal::Nubrix {

namespace {

// The text closes two braces, that of the file's object and that of the params around it, so the
// file name has to be the last parameter of a shader that uses it.
std::string const FILE_NAME = R"({"file": ")" FIXTURES R"(/fields.png"}})";
std::string const OWN_IMAGE = R"("type": 1036473, "params": {"1001069": -1.0, "11520": )" + FILE_NAME;
std::string const HOST_IMAGE = R"("type": 5833, "params": {"1000": )" + FILE_NAME;
std::string const LIGHT =
    R"(, {"type": 1032104, "pos": [-300, 200, -200], "rot": [-0.98, -0.5, 0], "params": {"6032": 100.0, "6033": 100.0, "6125": 9.0}})";

// Another shader around one.
std::string wrap(std::string const& parameters, std::string const& image) {
  // The parameters have to stop right after a key. The link becomes the value of that key, the
  // params are closed, and the image goes among the shaders under the id "inner": PLAIN turns into
  // "params": {"12302": {"link": "inner"}}, "shaders": [...]. The outermost braces are left out,
  // as in the image texts, so that other fields can still be put in front.
  return parameters + R"( {"link": "inner"}}, "shaders": [{"id": "inner", )" + image + "}]";
}
std::string const TRIPLANAR = R"("type": 1040739, "params": {"11853": 60.0, "11812": )";
std::string const TILES =
    R"("type": 1041091, "params": {"12307": true, "12308": 0.5, "12309": 0.0, "12315": 1.0, "12322": 270.0, "12323": 90.0, "12302": )";
std::string const PLAIN = R"("type": 1041091, "params": {"12302": )";

// The centres are 80 apart and even about x = 0: two cubes stand at -40 and 40, three at -80, 0
// and 80.
std::string makeCubes(int count) {
  std::string cubes;
  for (int i = 0; i < count; ++i)
    cubes += std::string(i ? ", " : "") +
             R"({"type": 5159, "rot": [0.6, 0.4, 0.1], "params": {"1100": [60, 60, 60]}, "pos": [)" +
             std::to_string(i * 80 - (count - 1) * 40) +
             R"(, 0, 0], "tags": [{"type": 5616, "material": "m", "params": {"1004": 6}}]})";
  return cubes;
}

}

using ProjectingPictures = TexturePictures;

TEST_F(ProjectingPictures, ShadersOfTheHostFollowToo) {
  constexpr int FEW = 10;  // pixels: either image leaves out other details
  for (std::string const& around : {TRIPLANAR, TILES}) {
    std::string const cubes = makeCubes(2);
    Picture const own = renderShader(wrap(around, OWN_IMAGE), cubes),
                  hosts = renderShader(wrap(around, HOST_IMAGE), cubes);
    Picture const alone = renderShader(OWN_IMAGE, cubes);
    // Two empty pictures would agree as well, so the picture first has to hold a fair number of
    // colours.
    EXPECT_GT(countColors(own), 12);
    // Asked in both directions, so the test does not rely on countMoved giving the same for
    // swapped pictures.
    EXPECT_LE(countMoved(own, hosts), FEW);
    EXPECT_LE(countMoved(hosts, own), FEW);
    // Were the outer shader passed over, the two wrapped pictures would still agree; this shows
    // that it does change the image.
    EXPECT_GT(countMoved(own, alone), 200);
    if (std::getenv("PICTURE_FOLDER")) save(own, around == TILES ? "tiles" : "sides");
  }
}

// On a card that the host projects in the same way, colours and dents are those of the image alone.
TEST_F(ProjectingPictures, ACardLooksAsWithTheImageAlone) {
  std::string const bump = R"("4108": true, "4850": 1.0, "4851": )";
  std::string const sides = R"("type": 1040739, "params": {"11853": 60.0, "11854": [-30, 30, 0], "11812": )";
  // Each case meets both images and both uses, which makes 3 x 2 x 2 = 12 rounds of three
  // pictures. The projection becomes the value of "1004" in the texture tag.
  struct {
    std::string around;
    int projection;
  } const CASES[] = {{sides, 2}, {PLAIN, 2}, {PLAIN, 6}};
  for (auto const& test : CASES)
    for (std::string const& image : {OWN_IMAGE, HOST_IMAGE})
      for (std::string const& use : {std::string(GLOWING), bump}) {
        std::string const card =
            R"({"type": 5100, "points": [[-100, -70, 0], [-100, 70, 0], [100, 70, 0], [100, -70, 0]],
            "polygons": [[0, 1, 2, 3]], "tags": [{"type": 5671, "uvw": [[[0, 1, 0], [0, 0, 0], [1, 0, 0], [1, 1, 0]]]},
            {"type": 5616, "material": "m", "matrix": [[0, 0, 0], [30, 0, 0], [0, 30, 0], [0, 0, 30]], "params": {"1004": )" +
            std::to_string(test.projection) + "}}]}" + LIGHT;
        // The flat grey picture is the yardstick: its distance from that of the image alone tells
        // how much the image contributes in this use.
        Picture const alone = renderShader(image, card, 16, use),
                      inside = renderShader(wrap(test.around, image), card, 16, use),
                      plain = renderShader(R"("type": 5832, "params": {"1000": [0.5, 0.5, 0.5]})", card, 16, use);
        double difference = 0, detail = 0;
        for (size_t i = 0; i < plain.light.size(); ++i) {
          difference += std::abs(alone.light[i] - inside.light[i]);
          detail += std::abs(alone.light[i] - plain.light[i]);
        }
        EXPECT_GT(detail, 5);
        // The bound grows with the detail. At a detail of 5, the least that passes above, the
        // pictures may differ by 0.25 in sum.
        EXPECT_LT(difference, 0.05 * detail) << test.around << test.projection << image << use;
        if (std::getenv("PICTURE_FOLDER")) save(alone, "alone"), save(inside, "inside");
      }
}

// Nothing depends on where the objects lie in memory, or on when the document was made.
TEST_F(ProjectingPictures, ADocumentLooksTheSameWheneverItIsOpened) {
  std::string const shader =
      wrap(R"("type": 1041091, "params": {"12315": 1.0, "12318": 1.0, "12322": 360.0, "12302": )", OWN_IMAGE);
  std::string const cubes = makeCubes(3);
  Picture const first = renderShader(shader, cubes, 4);
  // It lives until the end of the test, so its memory stays taken during the renderings that
  // follow.
  AutoAlloc<BaseObject> const elsewhere(Onull);  // the next ones get other addresses
  EXPECT_EQ(renderShader(shader, cubes, 4).light, first.light);

  Filename const file((folder / "saved.c4d").string().c_str());
  constexpr Int32 BINARY = DocumentFormat::Binary;
  ASSERT_TRUE(SaveDocument(document, file, 0, BINARY));
  // The copy is made before the original is freed, and the file was written earlier still, so both
  // later pictures descend from the same document.
  auto* const copy = static_cast<BaseDocument*>(document->GetClone(COPYFLAGS::Document));
  BaseList2D::Free(document);
  document = copy;
  EXPECT_EQ(renderDocument().light, first.light);
  BaseList2D::Free(document);
  // The member dangles after the call to Free until this line sets it again; if loading fails, the
  // assertion stops the test before anything is rendered.
  document = LoadDocument(file, SCENEFILTER(0));
  ASSERT_TRUE(document);
  EXPECT_EQ(renderDocument().light, first.light);
}

}
