/*
 * Checks that samples add up to the same picture however they were gathered: by one thread or
 * many, with interruptions, after storing and loading, or on several machines. Samples leave a
 * frame buffer by dump, which copies them, or by take, which removes them, and enter another by
 * merge or loadImage. The first tests render a small scene with whole cores; the DumpFile tests
 * fill the sums of a FrameStore by hand, so that single wrong values can be sent and exact results
 * expected. A merge that is refused must leave the receiver as it was.
 */
#include <unistd.h>

#include <filesystem>
#include <thread>

#include "CoreFixture.h"
#include "kestal/Thread.h"
#include "nubrixcore/src/frame/DumpFile.h"

namespace Kestal::Nubrix {

namespace {

// Compares bits, not values: a NaN equals the same NaN, while 0 and -0 differ. The sizes must be
// compared first, because memcmp reads as many bytes from b as a has.
bool areEqual(BitmapImpl<Rgb, false> const& a, BitmapImpl<Rgb, false> const& b) {
  if (a.getSize() != b.getSize()) return false;
  return std::memcmp(a.data(), b.data(), size_t(a.getSize().x) * a.getSize().y * sizeof(Rgb)) == 0;
}

RenderElementData makeElement(RenderElementType type, char const* name) {
  RenderElementData data;
  data.elementType = Variant<RenderElementType, int>(type);
  data.name = String::fromAscii(name);
  return data;
}

// A dump of the samples, which leave the frame buffer; empty: they are still there.
std::vector<uint8_t> take(IFrameBuffer& frame, FrameRegion const& region) {
  std::vector<uint8_t> dump;
  // Called with the size of the dump before the bytes are written. The pointer stays good as long
  // as the vector is not resized again.
  auto const getRoom = [&](int64_t size) {
    dump.resize(size_t(size));
    return dump.data();
  };
  return frame.take(region, getRoom) ? dump : std::vector<uint8_t>();
}

}

TEST_F(CoreTest, ThreadsDoNotChangeTheImage) {
  auto other = createCore();
  // The same scene with 1 and with 8 threads; the order in which threads finish must not reach
  // even the last bit of a sum.
  for (auto const& [target, threads] : {std::pair(core, 1), std::pair(other, 8)}) {
    target->getSettings().set(Setting::ThreadCount, threads);
    target->getSettings().set(Setting::PassLimit, 25);  // beyond the passes where sampling is steered
    addFloorAndLight(*target);
    target->render();
  }
  EXPECT_TRUE(areEqual(read(*core), read(*other)));
}

// Neither a coarse first image nor interruptions at any moment change what the passes add up to.
TEST_F(CoreTest, InterruptionsDoNotChangeTheImage) {
  auto interactive = createCore(), interrupted = createCore();
  for (auto const& target : {core, interactive, interrupted}) {
    addFloorAndLight(*target);
    target->getSettings().set(Setting::PassLimit, 25);
  }
  core->render();
  interactive->getSettings().set(Setting::Interactive, true);
  interactive->render();
  EXPECT_TRUE(areEqual(read(*core), read(*interactive)));

  for (int delay = 1; delay <= 12; ++delay) {
    // render returns only when it has ended or was cancelled, so it needs a thread of its own for
    // cancel to meet it at work.
    std::thread renderer([&] { interrupted->render(); });
    sleep(delay);
    interrupted->cancel();
    renderer.join();
    // Without this the next render would start from an empty image and the interrupted passes
    // would be lost. It is set after the join, when no render runs.
    interrupted->setClearImage(false);
  }
  // The last run is left alone, so it reaches the pass limit whatever the interrupted ones had
  // done.
  interrupted->render();
  EXPECT_EQ(interrupted->getStats().getPassCount(), 25u);
  EXPECT_TRUE(areEqual(read(*core), read(*interrupted)));
}

// A render that is stopped, stored, loaded elsewhere and continued ends with the same sums.
TEST_F(CoreTest, ResumedRenderEqualsOneNeverStopped) {
  std::string file =
      (std::filesystem::temp_directory_path() / ("nubrix-core-resume-" + std::to_string(getpid()) + ".exr")).string();
  auto stopped = createCore(), resumed = createCore();
  for (auto const& target : {core, stopped, resumed}) {
    addFloorAndLight(*target);
    target->getSettings().set(Setting::PassLimit, 25);
    target->getSettings().set(Setting::DenoiseMode, 1);
    target->getSettings().set(Setting::DenoiseAmount, 1.f);
  }
  // Reads the filtered picture, which also depends on the data kept for the denoiser; equal plain
  // pictures would not show that those survived the file.
  auto readDenoised = [](IRenderingCore& target) {
    return target.getFrameBuffer().getImage(-1, {{0, 0}, target.getFrameBuffer().getSize()},
                                            ReadFlag::Weighted | ReadFlag::Denoised | ReadFlag::Linear);
  };
  auto albedo = makeElement(RenderElementType::Albedo, "Albedo");
  core->getFrameBuffer().addElement(albedo);
  core->render();

  stopped->getFrameBuffer().addElement(albedo);
  // Replaces the 25 set above, so 12 passes are left for the core that loads the file.
  stopped->getSettings().set(Setting::PassLimit, 13);
  stopped->render();
  Pixel size = stopped->getFrameBuffer().getSize();
  ASSERT_TRUE(stopped->getFrameBuffer().dump({{0, 0}, size}, Io::Path(String::fromUtf8(file))));

  // The frame takes its size from the file before the samples are loaded into it. The albedo
  // element is not added here either: its name below has to come from the file.
  ASSERT_TRUE(resumed->getFrameBuffer().sizeToImage(Io::Path(String::fromUtf8(file))));
  ASSERT_TRUE(resumed->getFrameBuffer().loadImage(Io::Path(String::fromUtf8(file))));
  EXPECT_EQ(resumed->getFrameBuffer().getElementName(0), "Albedo");
  // The loaded samples count as an image that render would otherwise clear.
  resumed->setClearImage(false);
  resumed->render();
  std::filesystem::remove(file);

  EXPECT_EQ(resumed->getStats().getPassCount(), 25u);
  EXPECT_TRUE(areEqual(read(*core), read(*resumed)));
  EXPECT_TRUE(areEqual(read(*core, 0), read(*resumed, 0)));
  EXPECT_TRUE(areEqual(readDenoised(*core), readDenoised(*resumed)));
  // If denoising did nothing, the comparison above it would prove nothing.
  EXPECT_FALSE(areEqual(readDenoised(*core), read(*core)));
}

// Samples of several machines add up; damaged files say so and harm nothing.
TEST_F(CoreTest, MergesFilesAndRefusesDamagedOnes) {
  auto other = createCore();
  // Another seed gives other samples, so the merged picture can be told from either of the two.
  other->getSettings().set(Setting::RandomSeed, 77);
  FrameRegion all{{0, 0}, core->getFrameBuffer().getSize()};
  for (auto const& target : {core, other}) {
    addFloorAndLight(*target);
    target->render();
  }
  Io::MemoryOutputStream file;
  ASSERT_TRUE(other->getFrameBuffer().dump(all, file));
  auto* bytes = static_cast<uint8_t const*>(file.getData());
  int64_t length = file.getWrittenLength();

  // Both cores made the same number of passes, so their samples weigh the same and the merged
  // pixel is the plain mean.
  float mean = (read(*core)(24, 16).g + read(*other)(24, 16).g) / 2;
  Io::MemoryInputStream whole(bytes, length);
  auto result = core->getFrameBuffer().merge(whole);
  ASSERT_TRUE(result);
  EXPECT_FALSE(result->incomplete);
  // The passes of the file alone, not the sum with those that were there.
  EXPECT_EQ(result->stats.passes, 4u);
  EXPECT_NEAR(read(*core)(24, 16).g, mean, 1e-3f);

  auto smaller = createCore(32, 32);
  // A stream is used up by reading, so each attempt gets a new one over the same bytes.
  Io::MemoryInputStream again(bytes, length);
  EXPECT_FALSE(smaller->getFrameBuffer().merge(again));
  auto const before = read(*other);
  // Nothing at all, a part of the beginning, half of the file, and all but the last ten bytes.
  for (int64_t cut : {int64_t(0), int64_t(100), length / 2, length - 10}) {
    Io::MemoryInputStream truncated(bytes, cut);
    EXPECT_FALSE(other->getFrameBuffer().merge(truncated)) << cut;
  }
  EXPECT_TRUE(areEqual(before, read(*other)));
}

// While passes go on, bands leave for another frame buffer: it gets every sample once, and all passes are told.
TEST_F(CoreTest, TakesSamplesFromARunningRender) {
  constexpr int PASSES = 300, HEIGHT = 32;
  auto const prepare = [](IRenderingCore& target) {
    target.getSettings().set(Setting::PassLimit, PASSES);
    target.getSettings().set(Setting::AdaptiveSampling, false);  // it depends on what is there
    addFloorAndLight(target);
  };
  prepare(*core);
  core->render();
  auto const whole = read(*core);
  // First the whole picture at once, then bands of 12 rows. These start at 0, 12 and 24, and the
  // last one reaches to 36, past the lower edge at 32.
  for (int rows : {HEIGHT, 12}) {
    auto running = createCore(), gathering = createCore();
    prepare(*running);
    // Written by the render thread and read here, hence atomic. It is set after render has
    // returned, so no pass can end after the loop below has seen it.
    std::atomic<bool> isDone = false;
    std::thread renderer([&] {
      running->render();
      isDone = true;
    });
    uint64_t passes = 0;
    auto const move = [&](int first) {
      std::vector<uint8_t> const dump = take(running->getFrameBuffer(), {{0, first}, {48, first + rows}});
      Io::MemoryInputStream stream(dump.data(), int64_t(dump.size()));
      auto const merged = rows == HEIGHT ? gathering->getFrameBuffer().merge(stream)
                                         : gathering->getFrameBuffer().merge(dump.data(), int64_t(dump.size()));
      EXPECT_TRUE(merged);
      if (merged) passes += merged->stats.passes;
    };
    // Goes round the bands: with 12 rows first runs 0, 12, 24 and then 0 again, as 36 is not below
    // 32. Before there is an image nothing can be taken.
    for (int first = 0; !isDone; first = first + rows < HEIGHT ? first + rows : 0)
      if (running->getFrameBuffer().hasImage()) move(first);
    renderer.join();
    // Samples that came after the last visit of a band are still there; one more round fetches
    // them.
    for (int first = 0; first < HEIGHT; first += rows) move(first);

    // Each dump tells only passes not told before; if bands of one pass told it separately, the
    // sum would be above 300.
    EXPECT_EQ(passes, uint64_t(PASSES)) << rows;
    auto const gathered = read(*gathering);
    // Not bit for bit: the sums were split and added in another order, and light is rounded when
    // it is taken.
    for (int y = 0; y < HEIGHT; ++y)
      for (int x = 0; x < 48; ++x) ASSERT_NEAR(whole(x, y).g, gathered(x, y).g, 1e-4f) << x << ' ' << y;
  }
}

// The picture of a server ends when all of it is clean enough, not when its first band is.
TEST_F(CoreTest, ServersWaitForTheLastBandToBeClean) {
  core->getSettings().set(Setting::PassLimit, 60);
  addFloorAndLight(*core);
  core->render();

  auto server = createCore();
  for (auto const& [id, value] : std::map<int, Property>{{Setting::HoldAtEnd, 1},
                                                         {Setting::PassLimit, 0},
                                                         {Setting::NoiseLimit, 50.f},
                                                         {Setting::NoiseStopAllowed, true}})
    server->getSettings().set(id, value);
  std::thread renderer([&] { server->render(); });
  auto const getPhase = [&] {
    auto const progress = server->getStats().getProgress();
    // There is no progress before the render has begun; any phase but the awaited ones does, so
    // that the waiting goes on.
    return progress ? progress->phase : RenderPhase::Parsing;
  };
  auto const merge = [&](FrameRegion const& band) {
    Io::MemoryOutputStream file;
    EXPECT_TRUE(core->getFrameBuffer().dump(band, file));
    Io::MemoryInputStream stream(file.getData(), file.getWrittenLength());
    auto const merged = server->getFrameBuffer().merge(stream);
    EXPECT_TRUE(merged);
    // Merging into the frame buffer only returns the statistics of the file; the caller adds them
    // to those of the server.
    if (merged) server->getStats().add(merged->stats);
  };
  constexpr auto RENDERING = RenderPhase::Rendering, HOLDING = RenderPhase::Holding;
  while (getPhase() != RENDERING) sleep(1);
  merge({{0, 0}, {48, 20}});
  // Time for the server to stop too early. The upper 20 of 32 rows are there, and the lower 12
  // have no samples yet.
  sleep(50);
  EXPECT_EQ(getPhase(), RENDERING);
  merge({{0, 20}, {48, 32}});
  // The number of rounds is limited, so a server that never holds fails the test instead of
  // blocking it.
  for (int i = 0; i < 60000 && getPhase() != HOLDING; ++i) sleep(1);
  EXPECT_EQ(getPhase(), HOLDING);
  EXPECT_GT(server->getStats().getValue(StatId::Noise), 0);
  // A holding server stays in render until it is told to finish; without this the join would wait
  // for ever.
  server->finish();
  renderer.join();
}

TEST_F(CoreTest, KeepsSamplesThatCannotBeWritten) {
  addFloorAndLight(*core);
  core->render();
  auto const before = read(*core);
  // No room is given for the dump, so take must fail and put nothing aside: the picture is
  // compared bit by bit.
  EXPECT_FALSE(core->getFrameBuffer().take({{0, 0}, {48, 32}}, [](int64_t) -> uint8_t* { return nullptr; }));
  EXPECT_TRUE(areEqual(before, read(*core)));
  EXPECT_FALSE(take(core->getFrameBuffer(), {{0, 0}, {48, 32}}).empty());
  // The counterpart: once a take has succeeded, the samples are gone from the frame.
  EXPECT_EQ(getMean(read(*core)).g, 0);
}

// They have other numbers where the odd samples are now.
TEST(DumpFile, OfFormerVersionsKeepsWhatTheDenoiserKnows) {
  for (char const* name : {"/former.exr", "/former2.exr"}) {
    Io::FileInputStream file;
    file.open(Io::Path(String::fromAscii(FIXTURES) + String::fromAscii(name)));
    FrameStore::Layout layout({12, 8});
    // Twice as many entries as pixels; the albedo of pixel i is read at index i, in the first
    // half.
    layout.guides = makeSharedPtr<PixelPlane<Float4>>(2 * layout.getPixelCount());
    Expected<MergeResult> const result = DumpFile::merge(file, layout, true);
    ASSERT_TRUE(result);
    EXPECT_FALSE(result->incomplete);
    for (int i = 0; i < layout.getPixelCount(); ++i) {
      SampleSums const& sums = (*layout.sums)[i];
      Float4 const& albedo = (*layout.guides)[i];
      EXPECT_GT(albedo[0], 0.05f * sums.weight);
      // The fourth number holds the mixed albedo of the odd samples alone. With a weight of 4, of
      // which 2 is odd, half of the mix is expected. Pixel 30 of a picture 12 wide is at x = 6, y
      // = 2.
      float const mix = SampleSums::mix({albedo[0], albedo[1], albedo[2]}, {i % layout.size.x, i / layout.size.x});
      EXPECT_NEAR(albedo[3], mix * sums.oddWeight / sums.weight, 1e-4f);
    }
  }
}

// One lie would stay in the picture for ever.
TEST(DumpFile, OfOthersIsMergedWholeOrNotAtAll) {
  constexpr float INF = std::numeric_limits<float>::infinity(), NONE = std::numeric_limits<float>::quiet_NaN();
  struct Lie {
    char const* what;
    Float4 color;
    SampleSums sums;
    // The passes that the server should report after the merge. In the case with 1000 passes, the
    // pixels count 4 samples, and only 40 passes are believed.
    uint64_t passes, merged;  // none: refused
    bool isTaken = false;     // as machines send them, who tell no more passes then than a server believes
  };
  for (Lie const& lie : {Lie{"nothing", {{2, 2, 2, 4}}, {4, 4, 4, 2}, 4, 4},
                         {"no number", {{2, NONE, 2, 4}}, {4, 4, 4, 2}, 4, 0},
                         {"too bright", {{2, 2, 1e30f, 4}}, {4, 4, 4, 2}, 4, 0},
                         {"infinite weight", {{2, 2, 2, 4}}, {INF, 4, 4, 2}, 4, 0},
                         {"negative count", {{2, 2, 2, 4}}, {4, -4, 4, 2}, 4, 0},
                         {"noise", {{2, 2, 2, 4}}, {4, 4, NONE, 2}, 4, 0},
                         {"endless passes", {{2, 2, 2, 4}}, {4, 4, 4, 2}, 1'000'000'000'000'000'000, 0},
                         {"more passes than samples", {{2, 2, 2, 4}}, {4, 4, 4, 2}, 1000, 40},
                         {"nothing, taken", {{2, 2, 2, 4}}, {4, 4, 4, 2}, 4, 4, true},
                         {"no number, taken", {{2, NONE, 2, 4}}, {4, 4, 4, 2}, 4, 0, true},
                         {"noise, taken", {{2, 2, 2, 4}}, {4, 4, NONE, 2}, 4, 0, true}}) {
    Stats stats;
    FrameStore liar("", stats), server("", stats);
    FrameRegion const all{{0, 0}, {70, 100}};
    for (FrameStore* store : {&liar, &server}) {
      store->setSizeAndRegion(all.max, all);
      auto const layout = store->getLayout();
      for (int64_t pixel = 0; pixel < layout->getPixelCount(); ++pixel) {
        (*layout->beauty)[pixel] = {{2, 2, 2, 4}};
        (*layout->sums)[pixel] = {4, 4, 4, 2};
      }
    }
    auto const layout = liar.getLayout();
    (*layout->beauty)[0] = lie.color;  // the last pixel of the file
    (*layout->sums)[0] = lie.sums;
    // Must come before the dump is made, which carries the number of passes along.
    stats.setValue(StatId::Passes, int64_t(lie.passes));
    std::vector<uint8_t> dump;
    if (lie.isTaken) {
      dump = take(liar, all);
    } else {
      Io::MemoryOutputStream file;
      ASSERT_TRUE(liar.dump(all, file));
      auto const* const bytes = static_cast<uint8_t const*>(file.getData());
      dump.assign(bytes, bytes + file.getWrittenLength());
    }
    // Ten bytes are missing, so even an honest dump is refused. If a part of it were added all the
    // same, the count checked below would be too high.
    EXPECT_FALSE(server.merge(dump.data(), int64_t(dump.size()) - 10)) << lie.what;
    auto const merged = server.merge(dump.data(), int64_t(dump.size()));
    EXPECT_EQ(merged ? merged->stats.passes : 0, lie.merged) << lie.what;
    // The first pixel of the last row, far from the lie in pixel 0. It has 4 samples and gets 4
    // more only if the dump is accepted, so a dump that is refused halfway shows here.
    EXPECT_EQ((*server.getLayout()->sums)[99 * 70].count, lie.merged ? 8 : 4) << lie.what;
  }
}

// Light loses digits that are noise on its way to another machine. A depth or an identity would be another one.
TEST(DumpFile, KeepsDataExactWhenTheyAreTaken) {
  Stats stats;
  FrameStore client("", stats), server("", stats);
  FrameRegion const all{{0, 0}, {12, 8}};
  // The next float above 4321, larger by 2^-11. It needs the last bit of the mantissa, so any
  // rounding on the way would change it.
  float const exact = std::nextafter(4321.f, 5000.f);
  for (FrameStore* store : {&client, &server}) {
    store->setSizeAndRegion(all.max, all);
    for (auto const type : {RenderElementType::ZDepth, RenderElementType::Id, RenderElementType::WorldPosition})
      store->addElement(makeElement(type, std::to_string(int(type)).c_str()));
    for (int i = 0; i < 12 * 8; ++i) (*store->getLayout()->sums)[i] = {1, 1, 1, 1};
  }
  for (auto const& element : client.getLayout()->elements) (*element.plane)[0] = {{exact, exact, exact, 1}};
  std::vector<uint8_t> const dump = take(client, all);
  ASSERT_TRUE(server.merge(dump.data(), int64_t(dump.size())));
  for (auto const& element : server.getLayout()->elements) EXPECT_EQ((*element.plane)[0][0], exact);
}

// Of pictures whose sides fill no tile, from several machines at once.
TEST(DumpFile, OfABandAddsEverySampleInItsPlace) {
  constexpr int MACHINES = 4, TIMES = 10, ALL = MACHINES * TIMES;
  // At most 4092, and 40 times that is 163680, far below 2^24: floats hold such whole numbers
  // exactly, so the order of the additions does not matter.
  auto const getColor = [](int64_t pixel) { return float(pixel % 4093); };  // no digit of it is lost
  Stats stats;
  FrameRegion const all{{0, 0}, {150, 131}};
  auto const prepare = [&](FrameStore& store, std::initializer_list<char const*> elements) {
    store.setSizeAndRegion(all.max, all);
    for (char const* name : elements) store.addElement(makeElement(RenderElementType::Albedo, name));
    return store.getLayout();
  };
  FrameStore server("", stats);
  // The elements are in another order than at the clients, so they have to be matched by name and
  // not by index.
  auto const gathered = prepare(server, {"second", "first"});
  // The bands meet at row 70, which is no multiple of the tile height of 64, so a row of tiles is
  // shared by both.
  for (FrameRegion const& band : {FrameRegion{{0, 0}, {150, 70}}, {{0, 70}, {150, 131}}}) {
    FrameStore client("", stats);
    auto const layout = prepare(client, {"first", "second"});
    for (int64_t pixel = 0; pixel < layout->getPixelCount(); ++pixel) {
      (*layout->beauty)[pixel] = {{getColor(pixel), 2, 2, 4}};
      (*layout->sums)[pixel] = {4, 4, 4, 2};
      for (int element : {0, 1}) (*layout->elements[element].plane)[pixel] = {{getColor(pixel), float(element), 0, 4}};
    }
    std::vector<uint8_t> const dump = take(client, band);
    ASSERT_FALSE(dump.empty());
    // Declared after the dump and therefore destroyed before it: the threads are joined at the end
    // of this round, while the bytes they read still exist.
    std::vector<std::jthread> machines;
    for (int i = 0; i < MACHINES; ++i)
      machines.emplace_back([&] {
        for (int time = 0; time < TIMES; ++time) EXPECT_TRUE(server.merge(dump.data(), int64_t(dump.size())));
      });
  }
  for (int64_t pixel = 0; pixel < gathered->getPixelCount(); ++pixel) {
    // A pixel lies in just one of the two bands, which is merged 4 x 10 times.
    float const expected = ALL * getColor(pixel);
    ASSERT_EQ((*gathered->beauty)[pixel][0], expected) << pixel;
    ASSERT_EQ((*gathered->sums)[pixel].count, 4 * ALL) << pixel;
    for (int element : {0, 1}) {
      Float4 const& sum = (*gathered->elements[element].plane)[pixel];
      ASSERT_EQ(sum[0], expected) << pixel;
      // The clients' "second" carries 1 and their "first" 0. Here "second" is element 0, so that
      // one sums up to 40 and the other stays 0.
      ASSERT_EQ(sum[1], element ? 0 : ALL) << pixel;
    }
  }
}

// They would outweigh all that others send.
TEST(DumpFile, OfOthersHasNoMoreSamplesThanTimeAllows) {
  Stats stats;
  FrameStore liar("", stats), server("", stats);
  FrameRegion const all{{0, 0}, {64, 64}};
  for (FrameStore* store : {&liar, &server}) store->setSizeAndRegion(all.max, all);
  auto const merge = [&](SampleSums const& sums) {
    auto const layout = liar.getLayout();
    // Overwrites the sums of the former call, so each file holds just the values under test.
    for (int64_t pixel = 0; pixel < layout->getPixelCount(); ++pixel) (*layout->sums)[pixel] = sums;
    Io::MemoryOutputStream file;
    EXPECT_TRUE(liar.dump(all, file));
    Io::MemoryInputStream stream(file.getData(), file.getWrittenLength());
    return bool(server.merge(stream));
  };
  EXPECT_TRUE(merge({1000, 1000, 0, 0}));
  // Count and weight are each tried alone with a huge value; 1000 of both has just been accepted.
  EXPECT_FALSE(merge({1000, 1e9f, 0, 0}));
  EXPECT_FALSE(merge({1e10f, 1000, 0, 0}));
}

TEST(DumpFile, OfOthersHasNoThousandElements) {
  Stats stats;
  FrameStore liar("", stats), server("", stats);
  FrameRegion const all{{0, 0}, {8, 8}};
  for (FrameStore* store : {&liar, &server}) store->setSizeAndRegion(all.max, all);
  for (int i = 0; i < 100; ++i) liar.addElement(makeElement(RenderElementType::Albedo, "Albedo"));
  Io::MemoryOutputStream file;
  ASSERT_TRUE(liar.dump(all, file));
  Io::MemoryInputStream stream(file.getData(), file.getWrittenLength());
  EXPECT_FALSE(server.merge(stream));
}

// The next pass counts on from the numbers of a file: what no render can have written stays out.
TEST(DumpFile, KeepsOutWhatNoRenderWrites) {
  Stats stats;
  FrameRegion all{{0, 0}, {4, 100}};
  // Makes a file in which all pixels have the given count and all tiles the given plan.
  auto dump = [&](float count, TilePlan const& plan) {
    FrameStore store("", stats);
    store.setSizeAndRegion(all.max, all);
    auto layout = store.getLayout();
    for (int64_t pixel = 0; pixel < layout->getPixelCount(); ++pixel) (*layout->sums)[pixel] = {1, count, 0, 0};
    std::fill(layout->tiles->plans.begin(), layout->tiles->plans.end(), plan);
    Io::MemoryOutputStream file;
    EXPECT_TRUE(store.dump(all, file));
    return std::string(static_cast<char const*>(file.getData()), size_t(file.getWrittenLength()));
  };
  FrameStore::Layout layout(all.max);
  auto merge = [&](std::string const& file) {
    // A new layout each time, so that counts start from 0 and the checks below see only the last
    // file.
    layout = FrameStore::Layout(all.max);
    Io::MemoryInputStream stream(file.data(), int64_t(file.size()));
    return DumpFile::merge(stream, layout, true);
  };
  constexpr float INF = std::numeric_limits<float>::infinity(), NONE = std::numeric_limits<float>::quiet_NaN();

  // Unlike the servers above, this merge does not refuse the file: the impossible count is left
  // out and the result is marked as incomplete.
  EXPECT_TRUE(merge(dump(INF, {4, 2, 4}))->incomplete);
  EXPECT_EQ((*layout.sums)[0].count, 0);
  for (TilePlan const& plan : {TilePlan{4, 2, 4}, {NONE, 2, 4}, {4, INF, 4}}) {
    EXPECT_FALSE(merge(dump(4, plan))->incomplete);
    EXPECT_EQ((*layout.sums)[0].count, 4);
    // A sum with a NaN or an infinity in it is never 6, so for such a plan the rate must come back
    // as 1. Its samples are kept all the same, as the count of 4 shows.
    EXPECT_EQ(layout.tiles->plans[0].rate, plan.target + plan.rate == 6 ? 2 : 1);
  }

  // Higher tiles than the buffer for them; in the header their height follows their width.
  std::string file = dump(4, {4, 2, 4});
  // In an OpenEXR header the type name with its final zero, which sizeof counts, is followed by
  // four bytes of attribute size and four of tile width. Then comes the height, lowest byte first.
  size_t height = file.find("tiledesc") + sizeof "tiledesc" + 8;
  ASSERT_EQ(file[height], 64);
  // Changes the height from 64 to 127 and leaves the width alone.
  file[height] = 127;
  EXPECT_FALSE(merge(file));
}

}
