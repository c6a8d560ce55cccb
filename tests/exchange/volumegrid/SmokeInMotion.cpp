// Smoke that moves and grows, between its files and while the shutter is open: compared with what its values make of
// a white sky.
#include <atomic>
#include <filesystem>

#include "../../renderer/InteractiveTest.h"
#include "cinema/NetRender.h"
#include "cinema/NodeMessages.h"
#include "exchange/volumegrid/VolumeGridParameters.h"
#include "kestal/FileDialogs.h"
#include "nubrixcore/testing/VolumeFile.h"

using namespace Kestal::Nubrix;
using namespace Kestal::Nubrix::VolumeGridParameter;

namespace {

// SIDE is half the edge of the grid in voxels. Indices run from -32 to 31, so a file reaches about
// 3.2 units from the middle in each direction, well beyond the largest ball at its outermost place
// (0.8 + 0.9).
constexpr int FILES = 5, SIDE = 32;
constexpr double VOXEL = 0.1, DENSITY = 3;
constexpr double VELOCITY = 0.4;  // to the right, from one file to the next

// A ball that fades towards its surface.
struct Ball {
  // The centre lies on the x axis, so x is all that is needed to place it.
  double x, radius;
  double getDensity(Vector const& at) const {
    double const distance = std::hypot(at.x - x, at.y, at.z);
    // The density is full up to half the radius and then falls in a straight line: at three
    // quarters of the radius it is 3 * 2 * 0.25 = 1.5, and from the radius on it is 0.
    return DENSITY * std::clamp(2 * (1 - distance / radius), 0.0, 1.0);
  }
};
Ball getBall(int file) { return {VELOCITY * (file - 2), 0.5 + 0.1 * file}; }

// The main comparison has two sides. expectPicture() sets the volume up and renders it, and
// describes the same moments as layers of files, which blend() turns into a picture without the
// renderer. Both are reduced to blocks, so that the noise of single pixels averages out.
class SmokeInMotion : public InteractiveTest {
 protected:
  static constexpr int FPS = 30;

  void SetUp() override {
    InteractiveTest::SetUp();
    openAsUser(R"({ "id": "cam", "type": 5103, "pos": [0, 0, -6] }, { "name": "smoke", "type": 1055637 },
                  { "type": 1053478, "params": { "21001": 0 } })");
    volume = document->FindObject("smoke");
    for (int file = 0; file < FILES; ++file)
      Testing::writeVolume(getFile(file), float(VOXEL), SIDE - 1, [ball = getBall(file)](Kestal::Pos const& at) {
        // Empty voxels carry the velocity too, so it is the same wherever the ball is sampled,
        // also at its faded edge.
        return Testing::VolumeVoxel{float(ball.getDensity(Vector(at.x, at.y, at.z))), {float(VELOCITY), 0, 0}};
      });
    // Just file 0 is chosen. The tests count on the others being found by their numbers. The
    // answer must be there before the command is sent, as the command opens the dialog.
    Kestal::Wx::FileDialogScript::get().answer({getFile(0)});
    DescriptionCommand command{DescID(ChooseFiles)};
    volume->Message(NodeMessage::Command, &command);
    // Loading goes on in the background; a radius above 0 shows that the extent of the smoke has
    // arrived.
    ASSERT_TRUE(host->PumpUntil([&] { return volume->GetBoxRadius().x > 0; }, LONGEST_WAIT_MS));
    set(Emission, GeData(false));
    set(Scattering, GeData(false));
    setForRender(RenderParameters::ObjectBlur, GeData(true));
    setForRender(RenderParameters::Shutter, GeData(double(FPS)));  // open from frame to frame
    setForRender(RenderParameters::PassLimit, GeData(PASSES));
  }
  Kestal::Io::Path getFile(int number) const {
    return Kestal::Io::Path(Kestal::String::fromUtf8((folder / ("smoke" + std::to_string(number) + ".vdb")).string()));
  }
  void set(Int32 id, GeData const& value) { volume->SetParameter(DescID(id), value); }
  void setForRender(Int32 id, GeData const& value) { RenderVP::find(document)->SetParameter(DescID(id), value); }
  // Also ends the edits made by set() and setForRender(), which don't do so themselves. Several
  // parameters can therefore be changed as one edit.
  void scrub(int frame) {
    document->SetTime(BaseTime(frame, FPS));
    finishEdit();
  }

  // Means of blocks of the picture, from the top
  static constexpr int BLOCK = 4, COLUMNS = WIDTH / BLOCK, ROWS = HEIGHT / BLOCK;
  using Blocks = std::vector<double>;
  // Reads just the red channel, which is enough for absorbing smoke before white. Pixel (5, 9)
  // belongs to column 1 of row 2. Width and height must be multiples of BLOCK, or the last pixels
  // would land in a wrong block or past the end.
  static Blocks getBlocks(Picture const& picture) {
    Blocks blocks(COLUMNS * ROWS);
    for (int y = 0; y < HEIGHT; ++y)
      for (int x = 0; x < WIDTH; ++x)
        blocks[size_t(y / BLOCK * COLUMNS + x / BLOCK)] += picture[size_t(3 * (y * WIDTH + x))] / (BLOCK * BLOCK);
    return blocks;
  }

  // The same by hand. A moment says how much of which file is where.
  struct Layer {
    // Densities of the layers of one moment are added, weighted by share. The content of the file
    // is moved to the right by shift.
    int file;
    double share, shift;
  };
  // Follows a ray through the smoke for each pixel and moment, sums up density times length, and
  // takes exp(-depth) as the light that is left of a sky of brightness 1. This holds because
  // SetUp() has turned emission and scattering off.
  static Blocks blend(std::vector<std::vector<Layer>> const& moments) {
    constexpr int STEPS = 50;
    // DISTANCE matches the camera at z = -6. DEPTH is half the thickness that is searched, enough
    // for the largest radius of 0.9. HALF_VIEW is half the width of the view at distance 1.
    constexpr double DISTANCE = 6, DEPTH = 1.5, HALF_VIEW = 0.5;
    Blocks blocks(COLUMNS * ROWS);
    for (int y = 0; y < HEIGHT; ++y)
      for (int x = 0; x < WIDTH; ++x)
        for (auto const& layers : moments) {
          // The direction of the ray at distance 1, through the middle of the pixel. Both parts
          // are divided by WIDTH, since pixels are square, and up is turned around because rows
          // count downwards.
          double const right = (2 * (x + 0.5) / WIDTH - 1) * HALF_VIEW,
                       up = (HEIGHT - 2 * (y + 0.5)) / WIDTH * HALF_VIEW;
          double depth = 0;
          // Slanted rays cover more smoke in a step: the step of 2 * 1.5 / 50 = 0.06 along z is
          // stretched by the length of the direction.
          double const length = std::hypot(right, up, 1) * 2 * DEPTH / STEPS;
          for (int step = 0; step < STEPS; ++step) {
            // Samples sit in the middle of their steps, from -1.47 to 1.47.
            double const z = (2 * (step + 0.5) / STEPS - 1) * DEPTH;
            // Moving smoke to the right by shift is the same as looking it up that much further
            // left, hence the minus.
            for (auto const& [file, share, shift] : layers)
              depth += share * length * getValue(file, {right * (DISTANCE + z) - shift, up * (DISTANCE + z), z});
          }
          // The exponential is taken before the average over moments. An open shutter collects
          // light, and the mean of the densities would give a darker picture than the mean of the
          // light.
          blocks[size_t(y / BLOCK * COLUMNS + x / BLOCK)] +=
              std::exp(-depth) / (BLOCK * BLOCK * double(moments.size()));
        }
    return blocks;
  }
  // Between the voxels of the file
  static double getValue(int file, Vector const& at) {
    // Filled once and shared by later calls: 5 files of 64 * 64 * 64 values. The file changes
    // slowest and z fastest, an order that the index in the sum below depends on.
    static std::vector<float> const values = [] {
      std::vector<float> all;
      for (int ball = 0; ball < FILES; ++ball)
        for (int x = -SIDE; x < SIDE; ++x)
          for (int y = -SIDE; y < SIDE; ++y)
            for (int z = -SIDE; z < SIDE; ++z) all.push_back(float(getBall(ball).getDensity(Vector(x, y, z) * VOXEL)));
      return all;
    }();
    // Turns a place into voxel units counted from the corner of the grid: 0 becomes 32, and 0.05
    // becomes 32.5.
    Vector const cell = at * (1 / VOXEL) + Vector(SIDE, SIDE, SIDE);
    int const x = int(cell.x), y = int(cell.y), z = int(cell.z);
    // The sum also reads the neighbour one voxel further on, so the last allowed start is 62 of
    // the indices 0 to 63.
    if (std::min({x, y, z}) < 0 || std::max({x, y, z}) > 2 * SIDE - 2) return 0;
    double sum = 0;
    // The three bits of i choose a corner of the cell: 5 is binary 101, which means x + 1, y and z
    // + 1. A corner weighs more the closer it is, and the eight weights add up to 1.
    for (int i = 0; i < 8; ++i) {
      int const a = x + (i >> 2), b = y + (i >> 1 & 1), c = z + (i & 1);
      double const weight = (1 - std::abs(cell.x - a)) * (1 - std::abs(cell.y - b)) * (1 - std::abs(cell.z - c));
      sum += weight * values[size_t(((file * 2 * SIDE + a) * 2 * SIDE + b) * 2 * SIDE + c)];
    }
    return sum;
  }

  // The shown file follows from (frame - offset) * speed. The last argument moves the time during
  // which the shutter is open to an earlier frame.
  void expectPicture(int frame, double offset, double speed, MotionBlurModes mode, int framesEarlier = 0) {
    constexpr int MOMENTS = 16;
    SCOPED_TRACE("frame " + std::to_string(frame - offset) + ", speed " + std::to_string(speed) + ", motion blur " +
                 std::to_string(mode));
    std::vector<std::vector<Layer>> moments;
    for (int i = 0; i < MOMENTS; ++i) {
      // Time in frames, relative to the current one: from -0.469 to 0.469, or one less with
      // framesEarlier = 1. In the mode Simple it changes which files are shown; in VelocityBased
      // the files stay and their content is shifted.
      double const time = (i + 0.5) / MOMENTS - 0.5 - framesEarlier,
                   shown = frame - offset + (mode == Simple ? time : 0);
      // With frame 1, offset 0.5 and speed 3 this gives 1.5, so files 1 and 2 count by half each.
      double const file = std::clamp(shown * speed, 0.0, FILES - 1.0), share = file - std::floor(file);
      // Frame 6 at speed 1 asks for file 6, which the clamp turns into 4. The animation stands
      // still there, so its smoke must not be blurred either.
      bool const isHeld = file != shown * speed;
      // VELOCITY is a distance per file, and speed is files per frame. At speed 3 and a quarter of
      // a frame that makes 0.4 * 3 * 0.25 = 0.3.
      double const shift = mode == VelocityBased && !isHeld ? VELOCITY * speed * time : 0;
      moments.push_back({{int(file), 1 - share, shift}});
      // When the share is 0 the next file must be left out, not just weighted with 0: after file 4
      // there is none, and reading its values would run past the array.
      if (share > 0) moments.back().push_back({int(file) + 1, share, shift});
      // Without blur the sixteen moments would be equal, so one does.
      if (mode == Disabled) break;
    }
    set(AnimationOffset, GeData(offset));
    set(AnimationSpeed, GeData(speed));
    set(MotionBlur, GeData(Int32(mode)));
    setForRender(RenderParameters::FrameOffset, GeData(Int32(framesEarlier)));
    scrub(frame);
    Blocks const shown = getBlocks(renderAnew()[0]), expected = blend(moments);
    double largest = 0;
    // The first block lies in the corner, where sky is all there is to see. Dividing by it makes
    // the brightness of the sky 1, as blend() assumes.
    for (size_t i = 0; i < shown.size(); ++i) largest = std::max(largest, std::abs(shown[i] / shown[0] - expected[i]));
    EXPECT_LT(largest, 0.03);
  }

  BaseObject* volume = nullptr;
};

}

TEST_F(SmokeInMotion, LooksLikeItsValues) {
  for (MotionBlurModes const mode : {Disabled, Simple, VelocityBased}) {
    // These five stand for a moment exactly at a file, halfway between files 0 and 1, at file 1.5
    // with an offset and a high speed, after the last file, and with the shutter open one frame
    // earlier.
    expectPicture(2, 0, 1, mode);
    expectPicture(1, 0, 0.5, mode);
    expectPicture(1, 0.5, 3, mode);
    expectPicture(6, 0, 1, mode);
    expectPicture(3, 0, 1, mode, 1);
  }
}

// Smoke beside it moves; and where files say up by their z axis, it rises.
TEST_F(SmokeInMotion, GoesWhereItsOwnVelocityLeads) {
  constexpr float FAST = 1.5f;
  auto const render = [&](bool flipYz, MotionBlurModes mode, Kestal::Dir const& velocity) {
    // Replaces file 2 by two equal balls: the left one rests and the right one has the given
    // velocity.
    Testing::writeVolume(getFile(2), float(VOXEL), SIDE - 1, [&](Kestal::Pos const& at) {
      bool const isLeft = at.x < 0;
      double const density = Ball{isLeft ? -0.8 : 0.8, 0.5}.getDensity(Vector(at.x, at.y, at.z));
      return Testing::VolumeVoxel{float(density), isLeft ? Kestal::Dir() : velocity};
    });
    // The name of the file stays the same while its content is new, so the volume has to be told
    // to read it again.
    DescriptionCommand reload{DescID(Reload)};
    volume->Message(NodeMessage::Command, &reload);
    set(FlipYz, GeData(flipYz));
    set(MotionBlur, GeData(Int32(mode)));
    scrub(2);
    return getBlocks(renderAnew()[0]);
  };
  // Velocity along y, and velocity along z with the axes exchanged, must give the same picture.
  // The balls have their centres at y = z = 0, so exchanging the axes doesn't change where they
  // are.
  Blocks const still = render(false, Disabled, {}), upright = render(false, VelocityBased, {0, FAST, 0}),
               flipped = render(true, VelocityBased, {0, 0, FAST});
  double moved = 0;
  for (size_t i = 0; i < still.size(); ++i) {
    EXPECT_NEAR(flipped[i], upright[i], 0.03 * still[0]) << i;
    // The left half holds the resting ball and must look as it does without blur, which shows that
    // velocities are taken from where the smoke is and not from the volume as a whole.
    if (i % COLUMNS < COLUMNS / 2)
      EXPECT_NEAR(upright[i], still[i], 0.03 * still[0]) << i;
    else
      moved = std::max(moved, std::abs(upright[i] - still[i]));
  }
  // The comparisons above would also pass if nothing moved at all. At least one block must
  // therefore change by 30% of the sky.
  EXPECT_GT(moved, 0.3 * still[0]);
}

// It may still be on its way, or its simulation has ended there.
TEST_F(SmokeInMotion, StaysWhenTheNextFileIsMissingOrDamaged) {
  set(MotionBlur, GeData(Int32(Simple)));
  // The damaged file comes first, since the second round deletes it.
  for (bool const isDamaged : {true, false}) {
    std::filesystem::path const next = getFile(3).nativeStr().toUtf8();
    // Both branches of the conditional must have the same type; the cast drops the bool that
    // remove() returns.
    isDamaged ? std::filesystem::resize_file(next, 100) : void(std::filesystem::remove(next));
    scrub(2);
    Blocks const shown = getBlocks(renderAnew()[0]);
    // The block in the middle lies behind the ball of file 2, which has to stay visible although
    // the shutter also reaches towards file 3.
    EXPECT_LT(shown[ROWS / 2 * COLUMNS + COLUMNS / 2], 0.5 * shown[0]) << isDamaged;
  }
}

// File 2 becomes empty, so at frame 2 any smoke in the picture must come from its neighbours,
// which Simple blends in while the shutter is open.
TEST_F(SmokeInMotion, ShowsWhileTheShutterIsOpenWhatOnlyTheNextFileHas) {
  Testing::writeVolume(getFile(2), float(VOXEL), 0, [](auto const&) { return Testing::VolumeVoxel{}; });
  DescriptionCommand reload{DescID(Reload)};
  volume->Message(NodeMessage::Command, &reload);
  set(MotionBlur, GeData(Int32(Simple)));
  scrub(2);
  Blocks const shown = getBlocks(renderAnew()[0]);
  // Some block has to be at least 5% darker than the sky in the corner.
  EXPECT_LT(*std::ranges::min_element(shown), 0.95 * shown[0]);
}

// Also how far the smoke goes, which only the files that pass by can tell.
TEST_F(SmokeInMotion, LooksTheSameOnClientsWhoseServerHasTheFiles) {
  class Server : public NetRenderService {
   public:
    RenderJob* GetActive() override { return &mJob; }
    Bool GetFile(Filename const& name, BaseThread*, Filename& localCopy) override {
      std::filesystem::path const file = name.GetString().ToUtf8();
      // Around frame 2 the shutter shows files 1 to 3. A request for file 4 would mean that the
      // whole sequence is being fetched.
      if (file.filename() == "smoke4.vdb") isAskedForAll = true;
      // Answers with the place that the files are moved to below. At the original path there is
      // nothing left by then.
      localCopy = Filename((file.parent_path() / "served" / file.filename()).c_str());
      return true;
    }
    // Atomic, because files may be requested from other threads than the one that runs the test.
    std::atomic<bool> isAskedForAll = false;

   private:
    RenderJob mJob{C4DUuid::Create(), C4DUuid::Create(), this, true};
  } server;
  set(MotionBlur, GeData(Int32(Simple)));
  scrub(2);
  // The picture to compare with has to be taken while the files are still in their place.
  Blocks const expected = getBlocks(renderAnew()[0]);
  std::filesystem::create_directory(folder / "served");
  for (int file = 0; file < FILES; ++file) {
    std::filesystem::path const path = getFile(file).nativeStr().toUtf8();
    std::filesystem::rename(path, folder / "served" / path.filename());
  }
  GeData files;
  // Putting the same sequence back after the service is installed makes the volume take its files
  // from the server.
  volume->GetParameter(DescID(Sequence), files);
  SetGlobalNetRenderService(&server);
  set(Sequence, files);
  finishEdit();
  Blocks const shown = getBlocks(renderAnew()[0]);
  // The server is a local variable, so the global pointer to it must be cleared before the test
  // ends.
  SetGlobalNetRenderService(nullptr);
  for (size_t i = 0; i < shown.size(); ++i) EXPECT_NEAR(shown[i], expected[i], 0.03 * expected[0]) << i;
  EXPECT_FALSE(server.isAskedForAll) << "sequences are large";
}

TEST_F(SmokeInMotion, IsBlurredInInteractiveRendersAsInOthers) {
  // SetUp() has turned this on. The interactive render starts without it, so that switching it on
  // later is a change that the running render has to notice.
  setForRender(RenderParameters::ObjectBlur, GeData(false));
  set(MotionBlur, GeData(Int32(VelocityBased)));
  set(VelocityScale, GeData(3.));
  scrub(2);
  ASSERT_TRUE(Interface::startRendering(Interface::StartFlag::Interactive));
  // Asked again after each edit, so that a change which the running render misses is caught at the
  // step that made it.
  expectLikeFreshRender();
  setForRender(RenderParameters::ObjectBlur, GeData(true));
  finishEdit();
  expectLikeFreshRender();
  setForRender(RenderParameters::Shutter, GeData(FPS / 2.));
  finishEdit();
  expectLikeFreshRender();
  set(MotionBlur, GeData(Int32(Simple)));
  finishEdit();
  expectLikeFreshRender();
}
