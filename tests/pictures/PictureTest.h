/*
 * Fixture for tests that check what the host draws against a reference scene. SetUp launches the
 * host with the plug-in; then open or render fills the shared document, and renderDocument turns
 * it into a Picture of linear light. expectSame takes that Picture and renders the hand-built
 * scene twice itself, with different seeds, so that the gap between those two tells how much noise
 * to allow. The static helpers below build such scenes in the host's terms: left-handed axes, and
 * angles in radians.
 */
#pragma once

#include <cmath>
#include <filesystem>
#include <fstream>
#include <numbers>

#include "../nubrixcore/CoreFixture.h"
#include "cinema/BaseDocument.h"
#include "cinema/ColorProfile.h"
#include "cinema/DocumentFile.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "support/RunningHost.h"

namespace Kestal::Nubrix {

// Renders a document through the host and the plug-in, and the same scene as a test builds it with the core's own
// interfaces, and compares the light of both pictures block by block.
class PictureTest : public CoreTest, protected HostStarter {
 protected:
  // Both sizes must be multiples of BLOCK, or expectSame would skip pixels at the right and lower
  // edges. Here they give 12 by 8 blocks of 64 pixels.
  static constexpr int WIDTH = 96, HEIGHT = 64, BLOCK = 8;
  using Scene = std::function<void(IRenderingCore&)>;
  struct Picture {
    std::vector<float> light = std::vector<float>(4 * WIDTH * HEIGHT);  // linear, rows from the top
    // Four floats per pixel: (1, 2) starts at 4 * (2 * 96 + 1) = 772. Coordinates are not checked.
    float const* at(int x, int y) const { return &light[4 * (y * WIDTH + x)]; }
    // Mean colour of a block, without the fourth channel. Block (1, 0) covers x 8 to 15 and y 0 to
    // 7; averaging 64 pixels evens out much of the noise of single ones.
    Rgb getBlock(int column, int row) const {
      Rgb sum;
      for (int y = row * BLOCK; y < (row + 1) * BLOCK; ++y)
        for (int x = column * BLOCK; x < (column + 1) * BLOCK; ++x)
          sum = sum + Rgb(at(x, y)[0], at(x, y)[1], at(x, y)[2]) * (1.f / (BLOCK * BLOCK));
      return sum;
    }
  };

  void SetUp() override {
    Start({});
    host->Attach(CinemaPluginEntry, SOURCE_DIR);
    host->Launch();
    // A failure here ends SetUp, and the test body is then not run.
    ASSERT_TRUE(host->GetModules().at(0)->started);
  }
  void TearDown() override { BaseList2D::Free(document); }

  void open(std::string const& name) {
    ::String error;
    document = LoadDocument(Filename((std::string(FIXTURES "/") + name).c_str()), SCENEFILTER(0), nullptr, &error);
    ASSERT_TRUE(document) << error.ToUtf8();
  }

  // The picture that the document's user gets, as light.
  Picture renderDocument(ColorProfile const* profile = ColorProfile::GetDefaultLinearRGB()) {
    Picture picture;
    AutoAlloc<MultipassBitmap> bitmap(WIDTH, HEIGHT, ColourMode::RgbaFloat);
    bitmap->SetProfile(profile);
    BaseContainer const settings = document->GetActiveRenderData()->GetData();
    // ASSERT_EQ would not compile in a function that returns a value, so a failed render is
    // recorded and the method goes on.
    EXPECT_EQ(RenderDocument(document, settings, nullptr, nullptr, bitmap, RENDERFLAGS::ExternalRender, nullptr),
              RenderResult::Ok);
    // Each row is written straight into its place, 384 floats after the one before. A profile that
    // isn't linear is then undone with the sRGB curve, so such a profile must use that curve; the
    // fourth channel stays as it is.
    for (int y = 0; y < HEIGHT; ++y) bitmap->GetLine(0, y, WIDTH, &picture.light[4 * WIDTH * y]);
    if (!profile->IsLinear())
      for (size_t i = 0; i < picture.light.size(); ++i)
        if (i % 4 != 3) picture.light[i] = toLinear(picture.light[i]);
    return picture;
  }

  // A camera with the id "camera" takes it; "white" is the renderer's material as it is when new.
  Picture render(std::string const& materials, std::string const& objects, int passes) {
    // Both strings are pasted in as JSON entries separated by commas, without the brackets around
    // them.
    std::string const json = R"({ "cinema": 1, "materials": [ {"id": "white", "type": 1032100}, )" + materials +
                             "], \"objects\": [" + objects + R"(],
      "render": [ {"active": true, "params": {"5300": 1030480},
                   "videoPosts": [{"type": 1030480, "params": {"2501": )" +
                             std::to_string(passes) + R"(}}]} ], "camera": "camera" })";
    // Lets a test call render repeatedly; pointers into the previous document are invalid
    // afterwards.
    BaseList2D::Free(document);
    ::String error;
    document = ParseDocument(json.c_str(), &error);
    EXPECT_TRUE(document) << error.ToUtf8();
    // After a parse error the picture is all zeros, and the failure is already recorded.
    return document ? renderDocument() : Picture();
  }

  Picture renderScene(Scene const& build, int passes, int seed) {
    SharedPtr<IRenderingCore> core = createCore(WIDTH, HEIGHT);
    core->getSettings().set(Setting::PassLimit, passes);
    core->getSettings().set(Setting::RandomSeed, seed);
    core->getSettings().set(Setting::MaxSampleIntensity, 20.f);
    build(*core);
    core->render();
    auto const image = read(*core);
    Picture picture;
    // Copies four floats from r onwards, so the channels of a pixel must lie side by side in
    // memory.
    for (int i = 0; i < WIDTH * HEIGHT; ++i) std::copy_n(&image.data()[i].r, 4, &picture.light[4 * i]);
    return picture;
  }

  // Blocks may differ by a little, and by the noise that two pictures of the scene built by hand show.
  void expectSame(Picture const& shown, Scene const& scene, int passes) {
    constexpr int COLUMNS = WIDTH / BLOCK, ROWS = HEIGHT / BLOCK;
    // Only the seed differs, so whatever separates these two is sampling noise.
    Picture const expected = renderScene(scene, passes, 1), other = renderScene(scene, passes, 2);
    auto getLargest = [](Rgb const& c) { return std::max({std::abs(c.r), std::abs(c.g), std::abs(c.b)}); };
    auto getDifference = [&](Picture const& a, Picture const& b, int column, int row) {
      return getLargest(a.getBlock(column, row) + b.getBlock(column, row) * -1);
    };
    float mean = 0, squares = 0, largest = 0;
    for (int row = 0; row < ROWS; ++row)
      for (int column = 0; column < COLUMNS; ++column) {
        mean += getLargest(expected.getBlock(column, row)) / (COLUMNS * ROWS);
        float const difference = getDifference(expected, other, column, row);
        squares += difference * difference / (COLUMNS * ROWS);
      }
    // Root mean square over the blocks of the gap between the two seeds.
    float const noise = std::sqrt(squares);
    // Too much noise would widen the tolerance below until real errors pass. A wholly black scene
    // fails as well, since 0 is not less than 0.
    EXPECT_LT(noise, 0.02f * mean) << "too noisy to tell anything";

    for (int row = 0; row < ROWS; ++row)
      for (int column = 0; column < COLUMNS; ++column) {
        Rgb const a = shown.getBlock(column, row), b = expected.getBlock(column, row);
        float const difference = getDifference(shown, expected, column, row);
        largest = std::max(largest, difference);
        // With a brightest channel of 0.5 and noise of 0.002 the limit is 0.015 + 0.008 = 0.023.
        // The noise term keeps dark blocks from failing, where 3 percent is next to nothing.
        EXPECT_LE(difference, 0.03f * getLargest(b) + 4 * noise)
            << "block " << column << ", " << row << " shows " << a.r << " " << a.g << " " << a.b << ", not " << b.r
            << " " << b.g << " " << b.b;
      }
    // Both values are relative to the mean brightness, and are recorded even when blocks differ.
    RecordProperty("noise", std::to_string(noise / mean));
    RecordProperty("difference", std::to_string(largest / mean));
    if (std::getenv("PICTURE_FOLDER")) save(shown, "shown"), save(expected, "expected");
  }

  // To look at both pictures, name a folder in PICTURE_FOLDER.
  static void save(Picture const& picture, std::string const& kind) {
    // The variable must be set, which expectSame checks first. Files are named by test alone, so a
    // second expectSame in one test overwrites the first one's pictures.
    std::string const test = testing::UnitTest::GetInstance()->current_test_info()->name();
    std::ofstream file(std::string(std::getenv("PICTURE_FOLDER")) + "/" + test + "." + kind + ".ppm", std::ios::binary);
    // Three bytes per pixel follow, rows from the top. Light is clipped to 0 to 1 and encoded with
    // gamma 2.2, so 0.5 becomes 186 and anything above 1 looks like 1.
    file << "P6 " << WIDTH << " " << HEIGHT << " 255\n";
    for (size_t i = 0; i < picture.light.size(); ++i)
      if (i % 4 != 3) file << char(std::lround(255 * std::pow(std::clamp(picture.light[i], 0.f, 1.f), 1 / 2.2f)));
  }

  // The sRGB decoding curve: 0.5 becomes about 0.214. Negative values take the straight part, so
  // pow never gets a negative base.
  static float toLinear(float v) { return v <= 0.04045f ? v / 12.92f : std::pow((v + 0.055f) / 1.055f, 2.4f); }
  static Rgb toLinear(Rgb const& c) { return {toLinear(c.r), toLinear(c.g), toLinear(c.b)}; }

  // Placement of an object: scaled, then turned by bank, pitch and heading, then moved.
  static AffineTm place(Pos const& at, Pos const& hpb = {}, Pos const& scale = {1, 1, 1}) {
    // Turns the axis "from" towards the axis "to". A pitch of -PI / 2 has sine -1, so it takes +z
    // to -y, which is straight down.
    auto turn = [](float angle, int from, int to) {
      AffineTm t;
      t.m[from][from] = t.m[to][to] = std::cos(angle);
      t.m[to][from] = std::sin(angle);
      t.m[from][to] = -std::sin(angle);
      return t;
    };
    AffineTm move, size;
    move.m[0][3] = at.x, move.m[1][3] = at.y, move.m[2][3] = at.z;
    size.m[0][0] = scale.x, size.m[1][1] = scale.y, size.m[2][2] = scale.z;
    return move * turn(hpb.x, 0, 2) * turn(hpb.y, 2, 1) * turn(hpb.z, 1, 0) * size;
  }
  static void look(IRenderingCore& core, AffineTm const& camera, float fieldOfView) {
    // The camera sits at the transform's origin, looks along its z axis and has its y axis up. The
    // up vector is a direction, so the translation must not touch it.
    Pos const position = camera.transformPoint({});
    core.getScene().getCameraData().createPerspective(position, camera.transformPoint({0, 0, 1}),
                                                      camera.transformDir({0, 1, 0}), fieldOfView, Handedness::Left);
  }

  // What only shows its colour, and lights nothing.
  static EntityHolder<IMaterialHandle> makeGlow(Rgb const& color) {
    auto material = makeEntity<NativeMtlHandle>();
    EmissionData emission;
    emission.color = MaterialMapSlot(color);
    emission.emissive = true;
    material->data.emission = emission;
    return material;
  }
  // The six sides of a box around the origin, fronts outwards.
  static void addBox(IRenderingCore& core, Pos const& size, EntityHolder<IMaterialHandle> const& material,
                     AffineTm const& transform) {
    // The front of a quad is where the cross product of its two half edges points. Flipping one
    // edge along with the side keeps that outwards on opposite faces.
    float const x = size.x / 2, y = size.y / 2, z = size.z / 2;
    for (float side : {-1.f, 1.f}) {
      add(core, makeQuad({side * x, 0, 0}, {0, y, 0}, {0, 0, side * z}), material, transform);
      add(core, makeQuad({0, side * y, 0}, {0, 0, z}, {side * x, 0, 0}), material, transform);
      add(core, makeQuad({0, 0, side * z}, {x, 0, 0}, {0, side * y, 0}), material, transform);
    }
  }
  // A flat shape facing the camera of these tests, which looks along +z.
  static void addPanel(IRenderingCore& core, Pos const& centre, float halfWidth, float halfHeight,
                       EntityHolder<IMaterialHandle> const& material, AffineTm const& transform = AffineTm()) {
    // Up cross right gives -z, towards the camera. Swapping the two edges would turn the panel's
    // back to it.
    add(core, makeQuad(centre, {0, halfHeight, 0}, {halfWidth, 0, 0}), material, transform);
  }

  // Owned by the fixture. open does not free an earlier document, so it expects this to be null
  // still.
  BaseDocument* document = nullptr;
};

}
