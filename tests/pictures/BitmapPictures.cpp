// The renderer's bitmap shader beside the host's own: an image lies where the host puts it.
#include <array>

#include "TexturePictures.h"
#include "foundation/ImageIterators.h"
#include "kestal/Image.h"
#include "support/RunningPlugin.h"

namespace Kestal::Nubrix {

using BitmapPictures = TexturePictures;

// Each case renders one object twice with the same image, once by shader 1036473 and once by 5833,
// then counts in both directions what has moved between the two pictures. Both counts must be
// zero, so the result does not depend on which picture is taken as the reference.
TEST_F(BitmapPictures, AnImageLiesWhereTheHostPutsIt) {
  // The text stops right after the key for the parameters, so each case appends just its own
  // object. The cases by coordinates, where 1004 is 6, leave the matrix out.
  std::string const size = R"("matrix": [[0, 0, 0], [90, 0, 0], [0, 80, 0], [0, 0, 70]], "params": )";
  struct {
    char const* name;
    std::string object;
  } const CASES[] = {
      {"spherical", makeScreen(size + R"({"1004": 0, "1002": 0.5, "1003": 0.5})")},
      {"cylindrical", makeScreen(size + R"({"1004": 1, "1002": 0.3})")},
      {"flat", makeScreen(size + R"({"1004": 2})")},
      {"cubic", makeScreen(size + R"({"1004": 3})")},
      {"frontal", makeScreen(size + R"({"1004": 4})")},
      {"spatial", makeScreen(size + R"({"1004": 5})")},
      {"by coordinates", makeScreen(R"("params": {"1004": 6})")},
      {"shrink wrapping", makeScreen(size + R"({"1004": 7, "1002": 0.3, "1003": 0.3})")},
      {"through a camera", makeScreen(R"("params": {"1004": 8, "1017": {"link": "projector"}})")},
      {"tiled", makeScreen(R"("params": {"1004": 6, "1002": 0.6, "1003": 0.4})")},
      {"shifted", makeScreen(R"("params": {"1004": 6, "1000": 0.3, "1001": -0.2})")},
      {"once",
       makeScreen(R"("params": {"1004": 6, "1007": false, "1000": 0.3, "1001": 0.2, "1002": 0.5, "1003": 0.5})")},
      {"mirrored", makeScreen(R"("params": {"1004": 6, "1000": 1, "1002": -1})")},
      {"mirrored tiles", makeScreen(R"("params": {"1004": 6, "1008": true, "1002": 0.4, "1003": 0.5})")},
      {"second set", makeScreen(R"("params": {"1004": 6})", true)},
      {"sky",
       R"({"type": 5105, "rot": [0.4, 0.2, 0], "tags": [{"type": 5616, "material": "m", "params": {"1002": 0.3, "1003": 0.4}}]})"}};
  // The two closing braces end the file's object and also the parameters that each caller opens,
  // so the file has to be the last parameter in the text.
  std::string const file = R"({"file": ")" FIXTURES R"(/fields.png"}})";
  for (auto const& test : CASES) {
    // The host's shader smooths only what is far smaller than a pixel.
    Picture const own = renderShader(R"("type": 1036473, "params": {"1001069": -1.0, "11520": )" + file, test.object);
    Picture const hosts = renderShader(R"("type": 5833, "params": {"1000": )" + file, test.object);
    // Two empty pictures would agree perfectly. The host's picture must therefore hold more than
    // 12 colours before the counts below mean anything.
    EXPECT_GT(countColors(hosts), 12) << test.name;
    EXPECT_EQ(countMoved(own, hosts), 0) << test.name;
    EXPECT_EQ(countMoved(hosts, own), 0) << test.name;
    // The comma joins both saves into the one statement that the condition governs; with a
    // semicolon the second would run without the variable set.
    if (std::getenv("PICTURE_FOLDER"))
      save(own, std::string(test.name) + ".own"), save(hosts, std::string(test.name) + ".host");
  }
}

// The two blurs need not be equal, only closer to each other than the unblurred image is. That is
// why the test sums differences instead of counting moved pixels.
TEST_F(BitmapPictures, TheHostsShaderBlursAsTheRenderersDoes) {
  std::string const file = R"({"file": ")" FIXTURES R"(/fields.png"}})",
                    object = makeScreen(R"("params": {"1004": 6})");
  // Adds up the absolute difference of the green channel over the whole picture, so the result
  // grows with the picture's size and has a meaning only as a ratio to another such sum.
  auto const getDifference = [](Picture const& a, Picture const& b) {
    float sum = 0;
    for (int y = 0; y < HEIGHT; ++y)
      for (int x = 0; x < WIDTH; ++x) sum += std::abs(a.at(x, y)[1] - b.at(x, y)[1]);
    return sum;
  };
  // The two blur parameters are tried one at a time. Each text ends with a comma because the file
  // follows it.
  for (char const* const blur : {R"("1001069": 15.0, )", R"("1001068": 1.0, )"}) {
    // The inner parentheses make a std::string first. Without them the pointer in blur would be
    // added to a literal, which does not compile.
    Picture const own = renderShader(R"("type": 1036473, "params": {)" + (blur + (R"("11520": )" + file)), object);
    Picture const hosts = renderShader(R"("type": 5833, "params": {)" + (blur + (R"("1000": )" + file)), object);
    Picture const sharp = renderShader(R"("type": 5833, "params": {"1000": )" + file, object);
    // If the sharp picture differs from the renderer's by 100, the blurred one must stay below 70.
    // A host shader that ignored the blur would give a ratio of 1 and fail; if the renderer's did
    // not blur, the right side would shrink towards 0 and fail as well.
    EXPECT_LT(getDifference(hosts, own), 0.7f * getDifference(sharp, own)) << blur;
  }
}

// The shader counts its tiles from below, the tag from above: halves look the same.
TEST_F(BitmapPictures, AnImageIsPlacedByItsShaderAsByItsTag) {
  // Here the text closes just the file's object; the callers add the brace that ends the
  // parameters.
  std::string const file = R"({"file": ")" FIXTURES R"(/fields.png"})";
  Picture const own = renderShader(
      R"("type": 1036473, "params": {"1001069": -1.0, "11571": 0.3, "11572": -0.2, "11573": 0.6, "11574": 0.5, "11520": )" +
          file + "}",
      makeScreen(R"("params": {"1004": 6})"));
  // The same four numbers as above, now on the tag. A height of 0.5 puts exactly two tiles into
  // one unit, so counting from either end meets the same tile borders; 0.4 would give 2.5 tiles
  // and shift them by half a tile.
  Picture const hosts =
      renderShader(R"("type": 5833, "params": {"1000": )" + file + "}",
                   makeScreen(R"("params": {"1004": 6, "1000": 0.3, "1001": -0.2, "1002": 0.6, "1003": 0.5})"));
  EXPECT_GT(countColors(hosts), 12);
  EXPECT_EQ(countMoved(own, hosts), 0);
}

// Checks much smaller than a pixel are grey in every projection and with both bitmaps, also where a texture closes
// around the object.
TEST_F(BitmapPictures, FineDetailIsSmoothInTheFirstPass) {
  BitmapImpl<Rgb, false> checks(64, 64);
  // The parity of column plus row decides the colour: i = 1 gives 1, white; i = 64, the start of
  // the second row, gives 64 + 1 = 65, white; i = 65 gives 66, black. Half of the pixels are
  // white, so the mean is 0.5.
  for (int i = 0; i < 64 * 64; ++i) checks.data()[i] = (i + i / 64) % 2 ? Rgb(1, 1, 1) : Rgb();
  std::string const file = (folder / "checks.png").string();
  saveImage(Io::Path(String::fromUtf8(file)), RgbImageIterator(checks), true, {}, {}, TaskProgress());
  // Ten renders cover five projections with two shaders: i / 2 picks the projection and the parity
  // of i the shader. For i = 7 that is index 3, projection 3, with the host's shader.
  for (int i = 0; i < 10; ++i) {
    int const projection = std::array{0, 1, 2, 3, 6}[size_t(i / 2)];
    std::string const shader =
        i % 2 ? R"("type": 5833, "params": {"1000": )" : R"("type": 1036473, "params": {"11520": )";
    // The tiles are shrunk to 0.04, which packs 64 / 0.04 = 1600 checks into one length of the
    // projection. With a single pass no later samples can average them, so the smoothness has to
    // come from the shader's own filtering.
    Picture const picture = renderShader(
        shader + R"({"file": ")" + file + "\"}}",
        makeScreen(
            R"("matrix": [[0, 0, 0], [90, 0, 0], [0, 80, 0], [0, 0, 70]], "params": {"1002": 0.04, "1003": 0.04, "1004": )" +
            std::to_string(projection) + "}"),
        1);
    int rough = 0;
    // The margins keep the border of the picture out of the count. A pixel is rough when its red
    // is outside 0.45 to 0.55; red stands for the other channels because the checks are grey.
    for (int y = 12; y < HEIGHT - 12; ++y)
      for (int x = 14; x < WIDTH - 14; ++x) rough += std::abs(picture.at(x, y)[0] - 0.5f) > 0.05f;
    EXPECT_EQ(rough, 0) << projection << shader;
  }
}

// A glass ball shows a few of the checks, which are far smaller than a pixel beside it.
TEST_F(BitmapPictures, WhatALensEnlargesStaysSharp) {
  BitmapImpl<Rgb, false> checks(64, 64);
  for (int i = 0; i < 64 * 64; ++i) checks.data()[i] = (i + i / 64) % 2 ? Rgb(1, 1, 1) : Rgb();
  std::string const file = (folder / "checks.png").string();
  saveImage(Io::Path(String::fromUtf8(file)), RgbImageIterator(checks), true, {}, {}, TaskProgress());
  for (char const* shader : {R"("type": 5833, "params": {"1000": )", R"("type": 1036473, "params": {"11520": )"}) {
    SCOPED_TRACE(shader);
    // The card is 240 by 160 units and carries 5 by 3.3 tiles of 64 checks, so a check is 240 /
    // 320 = 0.75 units wide and about 0.76 high. The ball stands between the camera and the card.
    Picture const picture = render(
        R"({"id": "checks", "type": 1032100, "params": {"4101": false, "4105": true, "4702": {"link": "image"}},
            "shaders": [{"id": "image", )" +
            std::string(shader) + R"({"file": ")" + file + R"("}}}]},
           {"id": "glass", "type": 1032100, "params": {"4101": false, "4103": true, "4104": true}})",
        R"({"id": "camera", "type": 5103, "pos": [0, 0, -300]},
           {"type": 5160, "params": {"1110": 60.0, "1113": true}, "tags": [{"type": 5616, "material": "glass"}]},
           {"type": 5100, "points": [[-120, -80, 120], [-120, 80, 120], [120, 80, 120], [120, -80, 120]],
            "polygons": [[0, 1, 2, 3]], "tags": [{"type": 5616, "material": "checks", "params": {"1004": 6}},
            {"type": 5671, "uvw": [[[0, 3.3, 0], [0, 0, 0], [5, 0, 0], [5, 3.3, 0]]]}]})",
        16);
    // Returns the range of red in a window of 11 by 11 pixels. The centre must lie at least AROUND
    // pixels inside the picture: a centreX of 10 reads columns 5 to 15.
    auto const getContrast = [&](int centreX, int centreY) {
      constexpr int AROUND = 5;
      float darkest = 1, brightest = 0;
      for (int y = centreY - AROUND; y <= centreY + AROUND; ++y)
        for (int x = centreX - AROUND; x <= centreX + AROUND; ++x) {
          darkest = std::min(darkest, picture.at(x, y)[0]);
          brightest = std::max(brightest, picture.at(x, y)[0]);
        }
      return brightest - darkest;
    };
    // Beside the ball the checks must blend to grey, while through its middle they must remain
    // apart. A filter that ignored the refraction would smooth both and fail the second check.
    EXPECT_LT(getContrast(10, HEIGHT / 2), 0.2f);
    EXPECT_GT(getContrast(WIDTH / 2, HEIGHT / 2), 0.3f);
  }
}

// A grey ramp as relief tilts the surface as far as through the host's shader.
TEST_F(BitmapPictures, ReliefIsAsHighAsThroughTheHost) {
  // Begins with a comma because it is appended to the screen's object in the same list.
  std::string const light = R"(, {"type": 1032104, "pos": [-300, 200, -200], "rot": [-0.98, -0.5, 0],
      "params": {"6032": 100.0, "6033": 100.0, "6125": 9.0}})";
  std::string const relief = R"("4108": true, "4850": 40.0, "4851": )",
                    file = R"({"file": ")" FIXTURES R"(/ramp.png"}})";
  for (int projection : {2, 6}) {
    std::string const objects =
        makeScreen(R"("matrix": [[0, 0, 0], [90, 0, 0], [0, 80, 0], [0, 0, 70]], "params": {"1004": )" +
                   std::to_string(projection) + "}") +
        light;
    // Fixes the objects, the 64 passes and the relief, so that the three pictures differ by their
    // shader alone.
    auto const render = [&](std::string const& shader) { return renderShader(shader, objects, 64, relief); };
    // An even grey has no slope, so the third picture shows the lit screen without any tilt.
    Picture const own = render(R"("type": 1036473, "params": {"11520": )" + file),
                  hosts = render(R"("type": 5833, "params": {"1000": )" + file),
                  flat = render(R"("type": 5832, "params": {"1000": [0.5, 0.5, 0.5]})");
    for (int row : {2, 3, 4, 5}) {  // on the lit side of the screen
      float const tilted = hosts.getBlock(4, row).g;
      // First the relief must show at all, then both shaders must agree. For a tilted value of 0.5
      // the flat one has to differ by more than 0.05 and the renderer's by at most 0.01.
      EXPECT_GT(std::abs(tilted - flat.getBlock(4, row).g), 0.1f * tilted) << projection;
      EXPECT_NEAR(own.getBlock(4, row).g, tilted, 0.02f * tilted) << projection;
    }
  }
}

// Six tiles of plain colours in three columns; one file is missing, and the user hears of it once.
TEST_F(BitmapPictures, AMissingTileLeavesOnlyItsOwnPlaceBlack) {
  // Red is 0.2, 0.5 or 0.8 by column and green 0.3 or 0.8 by row, so these two channels identify a
  // tile. Blue is the same in each and is not compared.
  auto const getColor = [](int u, int v) { return Rgb(0.2f + 0.3f * float(u), 0.3f + 0.5f * float(v), 0.6f); };
  for (int v = 0; v < 2; ++v)
    for (int u = 0; u < 3; ++u) {
      if (u == 1 && v == 1) continue;
      BitmapImpl<Rgb, false> tile(8, 8);
      std::fill_n(tile.data(), 64, getColor(u, v));
      // UDIM numbers start at 1001 and grow by 1 per column and 10 per row: u = 2, v = 1 becomes
      // 1013. The tile skipped above is 1012.
      std::string const name = (folder / ("wall." + std::to_string(1001 + u + 10 * v) + ".png")).string();
      saveImage(Io::Path(String::fromUtf8(name)), RgbImageIterator(tile), true, {}, {}, TaskProgress());
    }

  // The tiles cover the screen; in the host's coordinates the upper row lies above 0.
  std::string const screen = R"({"type": 5100, "points": [[-120, -80, 0], [-120, 80, 0], [120, 80, 0], [120, -80, 0]],
      "polygons": [[0, 1, 2, 3]], "tags": [{"type": 5616, "material": "m", "params": {"1004": 6}},
      {"type": 5671, "uvw": [[[0, 1, 0], [0, -1, 0], [3, -1, 0], [3, 1, 0]]]}]})";
  // The console is emptied before the render, so that the count at the end takes in no earlier
  // messages.
  ClearConsole();
  Picture const picture =
      renderShader(R"("type": 1036473, "params": {"11520": {"file": ")" + (folder / "wall.1001.png").string() +
                       R"("}, "11562": 2, "11563": "wall.<udim>.png"})",
                   screen);
  for (int v = 0; v < 2; ++v)
    for (int u = 0; u < 3; ++u) {
      // Steps of 25 pixels choose the column and 12 pixels the row. Picture rows grow downwards,
      // so the upper tiles with v = 1 are read above the middle.
      float const* const seen = picture.at(WIDTH / 2 + (u - 1) * 25, HEIGHT / 2 + (v ? -12 : 12));
      Rgb const expected = u == 1 && v == 1 ? Rgb() : getColor(u, v);
      EXPECT_NEAR(seen[0], expected.r, 0.01f) << u << ", " << v;
      EXPECT_NEAR(seen[1], expected.g, 0.01f) << u << ", " << v;
    }
  int count = 0;
  // Both texts must stand in the same line for it to count, and the second one names the very tile
  // that was left out.
  for (::String const& line : GetConsole())
    count += line.Find("of \"wall\" shows only 5 of 6 tiles", nullptr) && line.Find("wall.1012.png", nullptr);
  EXPECT_EQ(count, 1);
}

// All that a document holds of the shader reaches the next one, and its copies.
TEST_F(BitmapPictures, ASavedDocumentShowsTheSame) {
  std::string const parameters =
      R"({"file": ")" FIXTURES R"(/fields.png"}, "11510": 1, "11521": 3, "11532": 1.5, "11531": 0.5,
      "11541": 1, "11542": 1, "11543": 16.0, "11544": 8.0, "11545": 64.0, "11546": 48.0, "11553": 2, "11571": 0.2, "11573": 0.5, "1001069": 2.0})";
  // This render uses the document as it was built, before any saving, and is the reference for the
  // loaded one.
  Picture const before =
      renderShader(R"("type": 1036473, "params": {"11520": )" + parameters, makeScreen(R"("params": {"1004": 6})"));
  Filename const file((folder / "saved.c4d").string().c_str());
  constexpr Int32 BINARY = DocumentFormat::Binary;
  ASSERT_TRUE(SaveDocument(document, file, 0, BINARY));
  // A failed save ends the test above with the document still in place. Freeing it before the load
  // matters, because the assignment overwrites the pointer to it.
  BaseList2D::Free(document);
  document = LoadDocument(file, SCENEFILTER(0));
  ASSERT_TRUE(document);
  EXPECT_GT(countColors(before), 6);
  // The light is compared exactly, without a tolerance, so two renders of equal documents have to
  // give identical values.
  EXPECT_EQ(renderDocument().light, before.light);
}

}
