/*
 * Renders a glowing square that moves, turns or grows while the shutter is open, and compares the
 * picture with one integrated in plain code. A Motion yields both the keys written into the scene
 * and the numbers for the integration, so the two describe the same way. A test first calls
 * openFrame(), which replaces the document, then changes settings if it needs to, and then lets
 * expectBlurred() render and compare. Hair is judged by how much of the time it covers a column of
 * pixels, and a scene at rest by being equal with and without motion blur.
 */
#include "PictureTest.h"
#include "renderer/RenderParameters.h"

namespace Kestal::Nubrix {

namespace {

// The number of straight pieces that integrate() makes of the time the shutter is open.
constexpr int SEGMENTS = 4;

// Of the square, from frame 0 to frame 2.
struct Motion {
  char const* name;
  // Over the two frames the square goes from -way to way, so it covers `way` units in one frame.
  // It turns by `turn` about z, and its size rises from 1 to 1 + growth.
  float way = 0, turn = 0, growth = 0;

  // For a node; a camera moves the other way instead.
  std::string getKeys(float direction = 1, float z = 0) const {
    // Writes one curve with a key at frame 0 and one at frame 2.
    auto curve = [](int parameter, Pos const& from, Pos const& to) {
      auto write = [](Pos const& p) {
        return "[" + std::to_string(p.x) + ", " + std::to_string(p.y) + ", " + std::to_string(p.z) + "]";
      };
      return "\"" + std::to_string(parameter) + "\": [[0, " + write(from) + "], [2, " + write(to) + "]]";
    };
    // All three curves are written even where nothing changes. The position curve sets the whole
    // vector, so a camera has to pass its distance as `z`. `direction` turns round the way and the
    // turn, but not the growth.
    return "\"keys\": { " + curve(903, {-way * direction, 0, z}, {way * direction, 0, z}) + ", " +
           curve(904, {}, {0, 0, turn * direction}) + ", " + curve(905, {1, 1, 1}, {1 + growth, 1 + growth, 1}) + " }";
  }
};
constexpr Motion MOTIONS[] = {{"moves", 24}, {"turns", 0, 1.5f}, {"grows", 0, 0, 2}};

class MotionPictureTest : public PictureTest {
 protected:
  // Seen straight on, one unit for each pixel, while the shutter is open for one frame.
  void openFrame(std::string const& objects, std::string const& cameraKeys = R"("pos": [0, 0, -500])") {
    ::String error;
    // Tests open several scenes in a row, so the former document is freed first.
    BaseList2D::Free(document);
    document = ParseDocument((R"({ "cinema": 1, "fps": 30, "range": [0, 2], "frame": 1, "settings": { "2101": 1 },
      "materials": [ { "id": "glow", "type": 1032100, "params": { "4101": false, "4105": true, "4701": [1, 1, 1] } },
                     { "id": "fur", "type": 1017730, "params": { "3009": 8.0, "3010": 8.0 } } ],
      "objects": [ { "type": 5103, "id": "camera", "params": { "1001": 1, "1000": 10.6666666667 }, )" +
                              cameraKeys + " }, " + objects + R"( ],
      "render": [ { "active": true, "params": { "5300": 1030480 }, "videoPosts": [ { "type": 1030480, "params": {
                    "2501": 64, "2123": 0, "2303": 30.0, "2322": true, "2323": true, "2324": 4 } } ] } ],
      "camera": "camera" })")
                                 .c_str(),
                             &error);
    ASSERT_TRUE(document) << error.ToUtf8();
  }
  // Belongs to the present document, so it has to be asked for again after openFrame().
  BaseContainer& getSettings() { return *document->GetActiveRenderData()->GetFirstVideoPost()->GetDataInstance(); }

  // How long each pixel lies in the square, whose corners move in straight lines from one instant to the next.
  static Picture integrate(Motion const& motion, float frame) {
    // 64 times and 4 by 4 points in each pixel.
    constexpr int TIMES = 64, POINTS = 4;
    AffineTm instants[SEGMENTS + 2];
    for (int i = 0; i <= SEGMENTS; ++i) {
      // `done` is the share of the two frames that has passed; the shutter opens half a frame
      // before `frame` and closes half a frame after it. For frame 1 it runs from 0.25 to 0.75:
      // the moving square goes from -12 to 12, and the growing one from 1.5 to 2.5 times its size.
      float const done = (frame - 0.5f + float(i) / SEGMENTS) / 2, size = 1 + motion.growth * done;
      instants[i] = place({motion.way * (2 * done - 1), 0, 0}, {0, 0, motion.turn * done}, {size, size, 1});
    }
    Picture picture;
    for (int time = 0; time < TIMES; ++time) {
      // The piece in which this time lies, and below how far into it: time 20 gives 20 * 4 / 64 =
      // 1 and a share of 20.5 * 4 / 64 - 1 = 0.28.
      int const first = time * SEGMENTS / TIMES;
      float const share = (float(time) + 0.5f) * SEGMENTS / TIMES - float(first);
      AffineTm now = instants[first];
      // Mixing the entries of the matrices moves the corners in straight lines. Mixing angles
      // would move them along arcs and give another picture for the turning square.
      for (int i = 0; i < 12; ++i)
        now.m[i / 4][i % 4] += (instants[first + 1].m[i / 4][i % 4] - now.m[i / 4][i % 4]) * share;
      // Brings points of the picture into the square's own space, where it reaches from -10 to 10
      // however it is moved, turned or scaled.
      AffineTm const toSquare = now.inverse();
      for (int y = 0; y < HEIGHT * POINTS; ++y)
        for (int x = 0; x < WIDTH * POINTS; ++x) {
          Pos const point((float(x) + 0.5f) / POINTS - WIDTH / 2, HEIGHT / 2 - (float(y) + 0.5f) / POINTS, 0);
          Pos const inside = toSquare.transformPoint(point);
          if (std::max(std::abs(inside.x), std::abs(inside.y)) > 10) continue;
          // One hit adds 1 / (64 * 4 * 4), so a pixel that is covered at all times reaches 1. The
          // fourth channel is left alone, since the comparison looks at light.
          for (int channel = 0; channel < 3; ++channel)
            picture.light[size_t(4 * (y / POINTS * WIDTH + x / POINTS) + channel)] += 1.f / (TIMES * POINTS * POINTS);
        }
    }
    return picture;
  }

  // `frame` is the middle of the time the shutter is open, and has to agree with the settings of
  // the document.
  void expectBlurred(Motion const& motion, float frame = 1) {
    Picture const shown = renderDocument(), expected = integrate(motion, frame);
    float peak = 0, largest = 0;
    for (int row = 0; row < HEIGHT / BLOCK; ++row)
      for (int column = 0; column < WIDTH / BLOCK; ++column) {
        // The glow is white, so red stands for the other channels.
        float const wanted = expected.getBlock(column, row).r;
        peak = std::max(peak, wanted);
        largest = std::max(largest, std::abs(shown.getBlock(column, row).r - wanted));
      }
    // The limit below is a share of the peak, so the peak has to be a real one. The moving square
    // can cover a point for 20 / 24 of the time.
    EXPECT_GT(peak, 0.3f);
    EXPECT_LT(largest, 0.01f * peak);
    if (std::getenv("PICTURE_FOLDER")) save(shown, "shown"), save(expected, "expected");
  }
};

// `more` follows a comma and so must not be empty; it gives the place or the keys.
std::string makeSquare(std::string const& more) {
  return R"({ "type": 5159, "params": { "1100": [20, 20, 20] }, "tags": [ { "type": 5616, "material": "glow" } ], )" +
         more + " }";
}

}

// The same motion reaches the square in five ways, and the expected picture is the same for all of
// them. The original of the first instance stands 500 units up, outside the picture.
TEST_F(MotionPictureTest, WhatMovesIsSpreadOverItsWay) {
  std::string const still = R"("pos": [0, 0, 0])";
  for (Motion const& motion : MOTIONS) {
    std::string const keys = motion.getKeys();
    std::pair<char const*, std::string> const cases[] = {
        {"object", makeSquare(keys)},
        {"instance", makeSquare(R"("id": "far", "pos": [0, 500, 0])") +
                         R"(, { "type": 5126, "params": { "1001": { "link": "far" }, "1002": 1 }, )" + keys + " }"},
        {"child", R"({ "type": 5140, "children": [ )" + makeSquare(still) + " ], " + keys + " }"},
        {"in a cache", R"({ "type": 5150, "params": { "990001": 1 }, "children": [ )" + makeSquare(keys) + " ] }"},
        {"instance in a cache", R"({ "type": 1018544, "params": { "1025": 1, "990001": 1 }, "children": [ )" +
                                    makeSquare(still) + " ], " + keys + " }"}};
    for (auto const& [name, objects] : cases) {
      SCOPED_TRACE(std::string(name) + " " + motion.name);
      openFrame(objects);
      expectBlurred(motion);
    }
    // A camera has no counterpart to growth: getKeys() does not turn it round.
    if (motion.growth) continue;
    SCOPED_TRACE(std::string("camera ") + motion.name);
    // The square rests and the camera moves the opposite way, which has to look like a moving
    // square.
    openFrame(makeSquare(still), motion.getKeys(-1, -500));
    expectBlurred(motion);
  }
}

// A strand of 8 units moves 24 to the side, if it moves.
TEST_F(MotionPictureTest, HairGoesWithWhatItGrowsOn) {
  std::string const keys = MOTIONS[0].getKeys(), still = R"("pos": [0, 0, 0])";
  auto const makeHair = [](std::string const& more) {
    return R"({ "type": 1017305, "id": "hair", "params": { "990001": 1, "990003": 40.0, "990004": { "link": "skin" } },
                "tags": [ { "type": 1017729, "params": { "1000": { "link": "fur" } } } ], )" +
           more + " }";
  };
  // Ends with a comma, so the hair has to follow it in the list of objects.
  auto const makeSkin = [](std::string const& more) {
    return R"({ "id": "skin", "type": 5100, "renderMode": 1, "polygons": [[0, 1, 2, 3]],
                "points": [[-5, 0, -5], [-5, 0, 5], [5, 0, 5], [5, 0, -5]], )" +
           more + " }, ";
  };
  struct {
    char const* name;
    std::string objects;
    // The share of the time for which the strand covers the middle column: 8 units wide and moving
    // 24, it is there for 8 / 24 of it. What counts is the motion of the skin; the hair object's
    // own keys change nothing, hence 1 for the resting skin.
    float covered;
  } const cases[] = {
      {"moving", makeSkin(keys) + makeHair(still), 1.f / 3},
      {"both moving", makeSkin(keys) + makeHair(R"("scale": [2, 2, 2], )" + keys), 1.f / 3},
      {"resting", makeSkin(still) + makeHair(keys), 1},
      {"moving, shown by an instance",
       makeSkin(keys) + R"({ "type": 5140, "renderMode": 1, "children": [ )" + makeHair(R"("pos": [0, 50, 0])") +
           R"( ] }, { "type": 5126, "params": { "1001": { "link": "hair" }, "1002": 1 }, "pos": [0, 50, 0] })",
       1.f / 3}};
  for (auto const& [name, objects, covered] : cases) {
    SCOPED_TRACE(name);
    openFrame(objects);
    Picture const picture = renderDocument();
    // From 10 to 29 pixels up a strand of 40, which keeps away from both round ends.
    constexpr int FIRST = 10, ROWS = 20;  // above the root
    float sum = 0;
    for (int row = FIRST; row < FIRST + ROWS; ++row) sum += picture.at(WIDTH / 2, HEIGHT / 2 - row)[3];
    EXPECT_NEAR(sum / ROWS, covered, 0.03);
  }
}

// Half a frame earlier, and with more instants than the core takes and simulations need.
TEST_F(MotionPictureTest, TheShutterCanOpenEarlier) {
  openFrame(makeSquare(MOTIONS[0].getKeys()));
  // The shutter is then open from frame 0 to frame 1, so the square goes from -24 to 0 and the
  // expectation is built around 0.5.
  getSettings().SetFloat(RenderParameters::FrameOffset, 0.5);
  // The way is straight and even, so the four pieces of integrate() still describe it.
  getSettings().SetInt32(RenderParameters::MotionSegments, 200);
  getSettings().SetInt32(RenderParameters::GeometrySegments, 7);
  expectBlurred(MOTIONS[0], 0.5f);
}

// The copy then has to catch up, or to go back.
TEST_F(MotionPictureTest, AnotherFrameThanThePresentOneCanBeRendered) {
  constexpr Int32 RANGE = 5016, MANUAL = 0, FIRST = 5017, LAST = 5018;
  // One time before the rendered frame 1 and one after it.
  for (int present : {-4, 9}) {
    SCOPED_TRACE(present);
    openFrame(makeSquare(MOTIONS[0].getKeys()));
    document->SetTime(BaseTime(present, 30));
    BaseContainer& range = *document->GetActiveRenderData()->GetDataInstance();
    range.SetInt32(RANGE, MANUAL);
    // The first and the last frame are the same, so just frame 1 is rendered, whatever the
    // document's present time.
    for (Int32 id : {FIRST, LAST}) range.SetTime(id, BaseTime(1, 30));
    expectBlurred(MOTIONS[0]);
  }
}

TEST_F(MotionPictureTest, WhatRestsLooksAsWithoutMotionBlur) {
  // Nothing here has keys. The crooked turns and scales make rounding visible if a resting matrix
  // is not passed on unchanged.
  openFrame(R"({ "type": 1032104, "pos": [-30, 50, -130], "rot": [-0.3, -0.4, 0.1], "params": { "6032": 200.0 } },
      { "type": 5140, "pos": [7, 3, 1], "rot": [0.3, 0.7, 1.1], "scale": [1.3, 0.7, 1.1], "children": [
        { "type": 5150, "params": { "990001": 2, "990002": [13, 5, 1] }, "children": [
          { "id": "ball", "type": 5160, "params": { "1110": 8.0 }, "rot": [0.1, 0.2, 0.3] } ] } ] },
      { "type": 5126, "params": { "1001": { "link": "ball" }, "1002": 1 }, "pos": [-31, -11, 3], "rot": [1, 2, 3] },
      { "type": 1018544, "params": { "1025": 1 }, "pos": [-13, 2, 5], "rot": [0.2, 0.1, 0.5], "children": [
        { "type": 5159, "params": { "1100": [7, 9, 11] }, "rot": [0.6, 0.5, 0.4] } ] })",
            R"("pos": [-11, 17, -300], "rot": [0.05, 0.03, 0.2])");
  getSettings().SetInt32(RenderParameters::PassLimit, 2);
  Picture const blurred = renderDocument();
  // The same document is rendered again, so the two switches are the one difference between the
  // pictures.
  getSettings().SetBool(RenderParameters::CameraBlur, false);
  getSettings().SetBool(RenderParameters::ObjectBlur, false);
  Picture const sharp = renderDocument();
  // Two black pictures would be equal as well.
  EXPECT_GT(*std::max_element(sharp.light.begin(), sharp.light.end()), 0.1f);
  // Compared value by value without tolerance: at rest, blur must not change even the last digit.
  EXPECT_TRUE(blurred.light == sharp.light);
}

}
