#include <unistd.h>

#include <filesystem>
#include <thread>

#include "CoreFixture.h"
#include "kestal/Thread.h"
#include "nubrixcore/src/DumpFile.h"

namespace Kestal::Nubrix {

namespace {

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

}

TEST_F(CoreTest, ThreadsDoNotChangeTheImage) {
  auto other = createCore();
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
    std::thread renderer([&] { interrupted->render(); });
    sleep(delay);
    interrupted->cancel();
    renderer.join();
    interrupted->setClearImage(false);
  }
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
  auto readDenoised = [](IRenderingCore& target) {
    return target.getFrameBuffer().getImage(-1, {{0, 0}, target.getFrameBuffer().getSize()}, 0x1 | 0x10 | 0x40);
  };
  auto albedo = makeElement(RenderElementType::Albedo, "Albedo");
  core->getFrameBuffer().addElement(albedo);
  core->render();

  stopped->getFrameBuffer().addElement(albedo);
  stopped->getSettings().set(Setting::PassLimit, 13);
  stopped->render();
  Pixel size = stopped->getFrameBuffer().getSize();
  ASSERT_TRUE(stopped->getFrameBuffer().dump({{0, 0}, size}, Io::Path(String::fromUtf8(file))));

  ASSERT_TRUE(resumed->getFrameBuffer().sizeToImage(Io::Path(String::fromUtf8(file))));
  ASSERT_TRUE(resumed->getFrameBuffer().loadImage(Io::Path(String::fromUtf8(file))));
  EXPECT_EQ(resumed->getFrameBuffer().getElementName(0), "Albedo");
  resumed->setClearImage(false);
  resumed->render();
  std::filesystem::remove(file);

  EXPECT_EQ(resumed->getStats().getPassCount(), 25u);
  EXPECT_TRUE(areEqual(read(*core), read(*resumed)));
  EXPECT_TRUE(areEqual(read(*core, 0), read(*resumed, 0)));
  EXPECT_TRUE(areEqual(readDenoised(*core), readDenoised(*resumed)));
  EXPECT_FALSE(areEqual(readDenoised(*core), read(*core)));
}

// Samples of several machines add up; damaged files say so and harm nothing.
TEST_F(CoreTest, MergesFilesAndRefusesDamagedOnes) {
  auto other = createCore();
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

  float mean = (read(*core)(24, 16).g + read(*other)(24, 16).g) / 2;
  Io::MemoryInputStream whole(bytes, length);
  auto result = core->getFrameBuffer().merge(whole);
  ASSERT_TRUE(result);
  EXPECT_FALSE(result->incomplete);
  EXPECT_EQ(result->stats.passes, 4u);
  EXPECT_NEAR(read(*core)(24, 16).g, mean, 1e-3f);

  auto smaller = createCore(32, 32);
  Io::MemoryInputStream again(bytes, length);
  EXPECT_FALSE(smaller->getFrameBuffer().merge(again));
  for (int64_t cut : {int64_t(0), int64_t(100), length / 2, length - 10}) {
    Io::MemoryInputStream truncated(bytes, cut);
    auto damaged = other->getFrameBuffer().merge(truncated);
    EXPECT_TRUE(!damaged || damaged->incomplete) << cut;
  }
}

// The next pass counts on from the numbers of a file: what no render can have written stays out.
TEST(DumpFile, KeepsOutWhatNoRenderWrites) {
  Stats stats;
  FrameRegion all{{0, 0}, {4, 100}};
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
    layout = FrameStore::Layout(all.max);
    Io::MemoryInputStream stream(file.data(), int64_t(file.size()));
    return DumpFile::merge(stream, layout, true);
  };
  constexpr float INF = std::numeric_limits<float>::infinity(), NONE = std::numeric_limits<float>::quiet_NaN();

  EXPECT_TRUE(merge(dump(INF, {4, 2, 4}))->incomplete);
  EXPECT_EQ((*layout.sums)[0].count, 0);
  for (TilePlan const& plan : {TilePlan{4, 2, 4}, {NONE, 2, 4}, {4, INF, 4}}) {
    EXPECT_FALSE(merge(dump(4, plan))->incomplete);
    EXPECT_EQ((*layout.sums)[0].count, 4);
    EXPECT_EQ(layout.tiles->plans[0].rate, plan.target + plan.rate == 6 ? 2 : 1);
  }

  // Higher tiles than the buffer for them; in the header their height follows their width.
  std::string file = dump(4, {4, 2, 4});
  size_t height = file.find("tiledesc") + sizeof "tiledesc" + 8;
  ASSERT_EQ(file[height], 64);
  file[height] = 127;
  EXPECT_FALSE(merge(file));
}

}
