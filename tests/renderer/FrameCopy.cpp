// The core's picture in the host's buffers.
#include "RenderTest.h"
#include "renderer/RenderFrameData.h"
#include "renderer/utils/FrameBufferHandler.h"
#include "renderer/utils/FrameChannelCopier.h"

using namespace Kestal::Nubrix;
using CopyFlags = Kestal::Flags<FrameBufferHandler::CopyFlag>;

namespace {

// Renders a ball and, while the session still holds the finished frame, has FrameBufferHandler
// copy it into bitmaps of the host, which are compared with a direct read of the core's buffer.
// withPicture supplies the session, CorePicture the expected numbers and Row a line of what has
// arrived. Targets are filled with -1 beforehand, so a pixel that was not written can be told from
// a black one. A handler has to be initialized before it copies, and it writes nothing while its
// nothingRendered is set.
constexpr char BALL[] = R"({ "type": 5103, "id": "cam", "pos": [0, 0, -500] },
                            { "type": 5160, "pos": [-120, 60, 0], "params": { "1110": 60 } },
                            { "type": 1032104, "pos": [-200, 100, -400], "params": { "6125": 30 } })";
constexpr int WIDTH = 70, HEIGHT = 40;
constexpr float UNTOUCHED = -1;
// The two differ in the lowest bit alone, which asks for the previewed picture.
constexpr CopyFlags EVERYTHING(30), EVERYTHING_PREVIEWED(31);

// The core's own answer, rows from the top.
class CorePicture {
 public:
  // Linear values, since the targets are given a linear profile as well and the numbers can then
  // be compared directly.
  static constexpr int FLAGS = ReadFlag::Picture | ReadFlag::Alpha | ReadFlag::Linear;
  explicit CorePicture(RenderSession& session)
      : mBlock(session.core->getFrameBuffer().readRegion(-1, FLAGS, {{0, 0}, {WIDTH, HEIGHT}})) {}
  // The pixels read in the constructor belong to this object and go back to the core's own
  // allocator.
  ~CorePicture() { Kestal::kestalFree(mBlock.pixels); }
  // Rows are rowLength pixels apart, which need not be WIDTH. With a rowLength of 70, the pixel
  // (18, 12) starts at float 4 * (12 * 70 + 18) = 3432.
  float const* at(int x, int y) const { return mBlock.pixels + 4 * (y * mBlock.rowLength + x); }

 private:
  PixelBlock mBlock;
};

struct Row {
  std::vector<Float32> values;
  int components;
  // There is room for four components, but GetLine packs as many as the bitmap has: pixel 18
  // starts at 18 in an alpha bitmap, at 54 with RGB and at 72 with RGBA.
  Row(MultipassBitmap const& bitmap, int y) : values(4 * WIDTH), components(bitmap.GetInfo(3)) {
    bitmap.GetLine(0, y, WIDTH, values.data());
  }
  float const* at(int x) const { return &values[x * components]; }
};

void clear(MultipassBitmap& bitmap) {
  std::vector<Float32> const row(4 * WIDTH, UNTOUCHED);
  for (int y = 0; y < HEIGHT; ++y) bitmap.SetLine(0, y, WIDTH, row.data(), 32, false);
}

// A linear target takes the core's numbers as they are.
AutoAlloc<MultipassBitmap> makeTarget(int mode) {
  AutoAlloc<MultipassBitmap> bitmap(WIDTH, HEIGHT, mode);
  bitmap->SetProfile(ColorProfile::GetDefaultLinearRGB());
  clear(*bitmap);
  return bitmap;
}

class FrameCopy : public RenderTest {
 protected:
  // Renders a ball in the upper left of the picture and calls `watch` as soon as it is done.
  template<class Watch> void withPicture(Watch watch) {
    open(BALL, 4);
    AutoAlloc<MultipassBitmap> bitmap = makeTarget(ColourMode::RgbaFloat);
    // The session is valid only inside the callback, so whatever a test does with it has to happen
    // there. The bitmap passed along is the one being rendered into.
    EXPECT_EQ(renderWatched(bitmap, Phase::FrameDone, [&](RenderSession& session) { watch(session, *bitmap); }), 0);
  }
};

}

TEST_F(FrameCopy, FillsEveryKindOfBuffer) {
  withPicture([&](RenderSession& session, MultipassBitmap&) {
    CorePicture const core(session);
    // One pixel on the lit ball and one beside it: without this check an empty picture would agree
    // with an empty copy.
    ASSERT_GT(core.at(18, 12)[0], 0.01f);
    ASSERT_LT(core.at(60, 35)[3], 0.01f);
    for (int mode : {ColourMode::AlphaFloat, ColourMode::RgbFloat, ColourMode::RgbaFloat}) {
      SCOPED_TRACE(mode);
      AutoAlloc<MultipassBitmap> target = makeTarget(mode);
      FrameBufferHandler handler(session);
      handler.initialize(*target, *document);
      // A new handler starts with nothingRendered set. Copying then reports success but must leave
      // the target alone.
      EXPECT_EQ(handler.copy(nullptr, EVERYTHING), 0);
      EXPECT_EQ(Row(*target, 12).at(18)[0], UNTOUCHED) << "copied although nothing was rendered";

      handler.nothingRendered = false;
      EXPECT_EQ(handler.copy(nullptr, EVERYTHING), 0);
      for (int y = 0; y < HEIGHT; ++y) {
        Row const row(*target, y);
        for (int x = 0; x < WIDTH; ++x) {
          float const *is = row.at(x), *expected = core.at(x, y);
          // A single component holds some mix of the three colours. Its weights are not fixed
          // here, so it only has to lie between the smallest and the largest of them.
          if (row.components == 1) {
            ASSERT_GE(is[0], std::min({expected[0], expected[1], expected[2]}) - 1e-5f) << x << ", " << y;
            ASSERT_LE(is[0], std::max({expected[0], expected[1], expected[2]}) + 1e-5f) << x << ", " << y;
            continue;
          }
          for (int c = 0; c < row.components; ++c) ASSERT_NEAR(is[c], expected[c], 1e-5) << x << ", " << y << ": " << c;
        }
      }
    }
  });
}

TEST_F(FrameCopy, WritesOnlyTheRegion) {
  struct {
    // The edges are inclusive: the whole picture, a part of it, the single pixel (18, 12), the
    // last row and the last column. The narrow ones would reveal a size that is off by one.
    int top, left, bottom, right;
  } constexpr REGIONS[] = {{0, 0, 39, 69}, {5, 10, 24, 49}, {12, 18, 12, 18}, {39, 0, 39, 69}, {0, 69, 39, 69}};
  withPicture([&](RenderSession& session, MultipassBitmap& bitmap) {
    CorePicture const core(session);
    VideoPostStruct& call = *session.frameData.videoPostStruct;
    for (auto const& [top, left, bottom, right] : REGIONS)
      for (CopyFlags flags : {EVERYTHING, EVERYTHING_PREVIEWED}) {
        SCOPED_TRACE(testing::Message() << top << " " << left << " " << bottom << " " << right);
        clear(bitmap);
        RenderRegionDescription region(call);
        region.top = top, region.left = left, region.bottom = bottom, region.right = right;
        FrameBufferHandler handler(session);
        // With a region the handler writes into the bitmap of the render call, so its buffers are
        // allocated from the call's settings before it is initialized.
        handler.allocateBuffers(*document, call.render);
        handler.initialize(call, region);
        handler.nothingRendered = false;
        EXPECT_EQ(handler.copy(nullptr, flags), 0);
        for (int y = 0; y < HEIGHT; ++y) {
          Row const row(bitmap, y);
          for (int x = 0; x < WIDTH; ++x) {
            bool const inside = y >= top && y <= bottom && x >= left && x <= right;
            if (!inside)
              ASSERT_EQ(row.at(x)[0], UNTOUCHED) << x << ", " << y;
            else if (flags == EVERYTHING)
              ASSERT_NEAR(row.at(x)[0], core.at(x, y)[0], 1e-5) << x << ", " << y;
            else  // a preview is rougher and shows no more than white
              ASSERT_NEAR(row.at(x)[0], std::min(core.at(x, y)[0], 1.f), 0.05) << x << ", " << y;
          }
        }
      }
  });
}

// The region of an interactive render may change while its size stays.
TEST_F(FrameCopy, InteractiveUpdatesFollowTheRegion) {
  withPicture([&](RenderSession& session, MultipassBitmap& bitmap) {
    CorePicture const core(session);
    VideoPostStruct& call = *session.frameData.videoPostStruct;
    FrameBufferHandler handler(session);
    handler.allocateBuffers(*document, call.render);
    RenderRegionDescription region(call);
    // At first only columns 10 to 15 belong to the region. Later its right edge moves to 49, while
    // the picture keeps its size.
    region.left = 10, region.right = 15;
    handler.initialize(call, region);
    handler.nothingRendered = false;

    // The flags are put back at the end, because the render goes on after this callback.
    auto const flags = session.flags.load();
    session.flags = RenderSessionFlag::Interactive;
    // The session counts as an interactive update only with the flag set and a further epoch
    // begun; the assertion makes sure that this path is the one tested.
    session.frameData.nextEpoch();
    ASSERT_TRUE(session.isInteractiveUpdate());
    region.right = 49;
    handler.initialize(call, region);
    clear(bitmap);
    EXPECT_EQ(handler.copy(nullptr, EVERYTHING), 0);
    Row const row(bitmap, 12);
    EXPECT_EQ(row.at(9)[0], UNTOUCHED);
    // Columns 18 and 49 lay outside the first region, so they are filled only if the new edges
    // were taken over. Columns 9 and 50 are the first ones beyond them.
    for (int x : {10, 18, 49}) EXPECT_NEAR(row.at(x)[0], core.at(x, 12)[0], 1e-5) << x;
    EXPECT_EQ(row.at(50)[0], UNTOUCHED);
    session.flags = flags;
  });
}

TEST_F(FrameCopy, TheLastRenderCanBeCopiedAgain) {
  // Has to stand before the render below, which gives the static function a session to return to.
  EXPECT_FALSE(FrameBufferHandler::initializeFromLastSession().second) << "nothing was rendered yet";
  open(BALL);
  AutoAlloc<MultipassBitmap> bitmap = makeTarget(ColourMode::RgbaFloat);
  ASSERT_EQ(render(bitmap, nullptr, RENDERFLAGS::PictureViewer), RenderResult::Ok);
  auto [handler, copy] = FrameBufferHandler::initializeFromLastSession();
  ASSERT_TRUE(copy);
  EXPECT_EQ(handler->copy(nullptr, EVERYTHING), 0);
  for (int y = 0; y < HEIGHT; ++y) EXPECT_EQ(Row(*copy, y).values, Row(*bitmap, y).values) << y;
  // The handler goes first, as it refers to the bitmap that is freed next. That bitmap belongs to
  // the caller.
  handler.reset();
  MultipassBitmap::Free(copy);
}

TEST_F(FrameCopy, LayersFindTheirChannel) {
  withPicture([&](RenderSession& session, MultipassBitmap&) {
    CorePicture const core(session);
    AutoAlloc<MultipassBitmap> target = makeTarget(ColourMode::RgbaFloat);
    FrameBufferHandler handler(session);
    handler.initialize(*target, *document);
    auto shared = Kestal::makeSharedPtr<FrameChannelCopier::SharedData>(target, handler);
    constexpr int POST_EFFECT = 111;
    int counter = 1;
    FrameChannelCopier copiers[] = {{"First", POST_EFFECT, true}, {"Second", POST_EFFECT, false}, {"Odd", 5, true}};
    // Two layers of the same type are told apart by their number, which is why the counter is
    // handed from copier to copier. Type 5 gets no buffer here and cannot be initialized.
    for (int i = 0; i < 3; ++i) EXPECT_EQ(copiers[i].allocBuffer(target, counter), i < 2);
    for (int i = 0; i < 3; ++i) EXPECT_EQ(copiers[i].initialize(shared), i < 2);
    // Only the second copier runs, so its picture must reach the second layer without help from
    // the first.
    EXPECT_EQ(copiers[1].copy(nullptr, false), 0);
    MultipassBitmap const* second = target->FindLayer(POST_EFFECT, 2);
    ASSERT_TRUE(second);
    EXPECT_EQ(second->GetParameter(1006).GetString(), "Second");
    EXPECT_NEAR(Row(*second, 12).at(18)[0], core.at(18, 12)[0], 1e-5);
    // A copier without a buffer has nothing to do, which is not an error.
    EXPECT_EQ(copiers[2].copy(nullptr, false), 0);
  });
}

// The frame-buffer window and the render network copy and rebuild from threads of their own.
TEST_F(FrameCopy, CopiesEndBeforeAnotherThreadTakesTheirBuffers) {
  withPicture([&](RenderSession& session, MultipassBitmap&) {
    CorePicture const core(session);
    AutoAlloc<MultipassBitmap> target = makeTarget(ColourMode::RgbaFloat);
    FrameBufferHandler handler(session), other(session);
    handler.nothingRendered = false;
    std::atomic<bool> isDone{false};
    // The action is copied into the thread but still refers to the locals of this callback, so the
    // threads must be joined before it returns.
    auto repeat = [&](auto action) {
      return std::thread([&isDone, action] {
        while (!isDone) action();
      });
    };
    std::thread threads[] = {repeat([&] { handler.copy(nullptr, EVERYTHING); }),
                             repeat([&] { handler.copy(nullptr, EVERYTHING_PREVIEWED); }),
                             repeat([&] { handler.updateDisplay(); }), repeat([&] { handler.finalize(true); })};
    // Buffers are built, given away in odd rounds and taken down while four threads copy, display
    // and finalize. What those threads get back is ignored, since they may find no buffers at that
    // moment; the point is that none of them uses a buffer that is gone. The size must survive a
    // transfer.
    for (int i = 0; i < 600; ++i) {
      handler.initialize(*target, *document);
      if (i % 2) handler.transferBuffers(other);
      EXPECT_EQ(handler.getSize(), Kestal::Pixel(WIDTH, HEIGHT));
      handler.deallocateCopiers();
    }
    // Set before joining, or the loops would not end.
    isDone = true;
    for (std::thread& thread : threads) thread.join();

    // The last round took the copiers down, so the handler is initialized again to show that it
    // still works after the contest.
    handler.initialize(*target, *document);
    EXPECT_EQ(handler.copy(nullptr, EVERYTHING), 0);
    EXPECT_NEAR(Row(*target, 12).at(18)[0], core.at(18, 12)[0], 1e-5);
  });
}
