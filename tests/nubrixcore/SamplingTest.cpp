#include "CoreFixture.h"
#include "nubrixcore/src/basics/Sampler.h"

namespace Kestal::Nubrix {
namespace {

using SamplingTest = CoreTest;

// Samples spread evenly over pixels, lights and directions leave far less noise than random ones, also when their
// number is no power of two: where a lamp shines, where two lamps share the samples, and where only the light of a lit
// floor arrives.
TEST_F(SamplingTest, EvenSamplesLeaveLittleNoise) {
  enum class View { Floor, FloorUnderTwoLamps, Ceiling };
  auto getNoise = [&](View view, int samplerKind) {
    BitmapImpl<Rgb, false> images[2];
    for (int seed : {0, 1}) {
      auto target = createCore();
      addFloorAndLight(*target);
      if (view == View::FloorUnderTwoLamps)
        add(*target, makeQuad({4, 4, 0}, {1, 0, 0}, {0, 0, 1}), makeLight({30, 30, 30}));
      if (view == View::Ceiling) {
        add(*target, makeQuad({0, 8, 0}, {5, 0, 0}, {0, 0, 5}), makeDiffuse({0.5f, 0.5f, 0.5f}));
        target->getScene().getCameraData().createPerspective(Pos(0, 5, -8), Pos(0, 10, 0), Dir(0, 1, 0), 0.9f,
                                                             Handedness::Left);
      }
      target->getSettings().set(Setting::SamplerKind, samplerKind);
      target->getSettings().set(Setting::RandomSeed, seed + 1);
      target->getSettings().set(Setting::PassLimit, 150);
      target->render();
      images[seed] = read(*target);
    }
    float sum = 0;
    for (int y = 8; y < 24; ++y)
      for (int x = 12; x < 36; ++x) sum += std::pow(images[0](x, y).g - images[1](x, y).g, 2.f);
    return sum;
  };
  for (auto [view, share] : {std::pair(View::Floor, 0.05f), {View::FloorUnderTwoLamps, 0.07f}, {View::Ceiling, 0.4f}})
    EXPECT_LT(getNoise(view, 1), share * getNoise(view, 0)) << int(view);
}

// Weak lamps hang close above a wet floor, which mirrors a strong one far behind.
TEST_F(SamplingTest, ShinySurfacesAskForTheLampsThatTheyMirror) {
  BitmapImpl<Rgb, false> images[2];
  for (int seed : {0, 1}) {
    auto target = createCore();
    auto wet = makeEntity<NativeMtlHandle>();
    wet->data.diffuse = MaterialMapSlot(0.02f);
    wet->data.reflect = MaterialMapSlot(Rgb(1, 1, 1));
    wet->data.reflectGlossiness = MaterialMapSlot(0.8f);
    add(*target, makeQuad({}, {0, 0, 20}, {20, 0, 0}), wet);
    for (float x = -12; x <= 12; x += 2)
      add(*target, makeQuad({x, 2, 0}, {0.2f, 0, 0}, {0, 0, 0.2f}), makeLight({30, 30, 30}));
    add(*target, makeQuad({0, 8, 40}, {0, 1, 0}, {1, 0, 0}), makeLight({30, 30, 30}));
    target->getScene().getCameraData().createPerspective(Pos(0, 2, -8), Pos(0, 0, 2), Dir(0, 1, 0), 0.3f,
                                                         Handedness::Left);
    target->getSettings().set(Setting::RandomSeed, seed + 1);
    target->getSettings().set(Setting::PassLimit, 16);
    target->render();
    images[seed] = read(*target);
  }
  float noise = 0, light = 0;
  for (int i = 0; i < 48 * 32; ++i) {
    float const a = images[0].data()[i].g, b = images[1].data()[i].g;
    noise += (a - b) * (a - b) / 2;
    light += a * b;
  }
  EXPECT_LT(noise, 0.004f * light);
}

// What one pixel lacks, its neighbours have: the noise of 4 x 4 pixels together is far less than that of so many single
// ones, for any number of samples. That is what denoising leaves.
TEST_F(SamplingTest, NeighboursAreEvenTogether) {
  constexpr int SIDE = 64, BLOCK = 4;
  for (int sampleCount : {1, 6, 16, 100}) {
    double mean = 0, pixelNoise = 0, blockNoise = 0;
    std::vector<double> blocks(SIDE / BLOCK * SIDE / BLOCK), pixels;
    for (int y = 0; y < SIDE; ++y)
      for (int x = 0; x < SIDE; ++x) {
        int litCount = 0;  // a lamp that a shadow's edge covers in part
        for (int i = 0; i < sampleCount; ++i) {
          Sampler sampler(1, 5, {x - SIDE / 2, y - SIDE / 2}, uint32_t(i));
          Vector2 const pixel = sampler.next2(), lamp = sampler.next2();
          litCount += pixel.x + lamp.x + lamp.y > 1.2f;
        }
        pixels.push_back(double(litCount) / sampleCount);
        blocks[size_t(y / BLOCK * (SIDE / BLOCK) + x / BLOCK)] += pixels.back() / (BLOCK * BLOCK);
        mean += pixels.back() / (SIDE * SIDE);
      }
    for (double pixel : pixels) pixelNoise += std::pow(pixel - mean, 2) / double(pixels.size());
    for (double block : blocks) blockNoise += std::pow(block - mean, 2) / double(blocks.size());
    EXPECT_LT(blockNoise * BLOCK * BLOCK, 0.7 * pixelNoise) << sampleCount;
  }
}

// Light comes into a room through a slot in its ceiling. Renders that are long enough learn where it is: four times as
// many samples leave far less than a quarter of the noise, and the room gets no brighter.
TEST_F(SamplingTest, SurfacesLearnWhereLightComesFrom) {
  auto const render = [](IRenderingCore& target, int passes, int seed, int threads) {
    auto const white = makeDiffuse({0.7f, 0.7f, 0.7f});
    add(target, makeQuad({0, 0, 0}, {0, 0, 2}, {2, 0, 0}), white);
    add(target, makeQuad({0.3f, 4, 0}, {1.7f, 0, 0}, {0, 0, 2}), white);
    for (float side : {-1.f, 1.f}) {
      add(target, makeQuad({2 * side, 2, 0}, {0, 2, 0}, {0, 0, 2}), white);
      add(target, makeQuad({0, 2, 2 * side}, {0, 2, 0}, {2, 0, 0}), white);
    }
    target.getScene().setEnvironment(ColorOrMap(Rgb(1, 1, 1)), OpaqueHandle());
    target.getScene().getCameraData().createPerspective(Pos(0, 2, -1.9f), Pos(0, 1, 2), Dir(0, 1, 0), 1.2f,
                                                        Handedness::Left);
    target.getSettings().set(Setting::PassLimit, passes);
    target.getSettings().set(Setting::RandomSeed, seed);
    target.getSettings().set(Setting::ThreadCount, threads);
    target.render();
    return read(target);
  };
  auto const getNoise = [](BitmapImpl<Rgb, false> const& a, BitmapImpl<Rgb, false> const& b) {
    double sum = 0;
    for (int i = 0; i < 48 * 32; ++i) sum += std::pow(a.data()[i].g - b.data()[i].g, 2);
    return sum;
  };
  constexpr int SHORT = 57, LONG = 4 * SHORT + 2;
  auto const short1 = render(*createCore(), SHORT, 1, 4), short2 = render(*createCore(), SHORT, 2, 4),
             long1 = render(*createCore(), LONG, 1, 4), long2 = render(*createCore(), LONG, 2, 4);
  EXPECT_LT(getNoise(long1, long2), 0.18 * getNoise(short1, short2));
  EXPECT_NEAR(getMean(long1).g / getMean(short1).g, 1, 0.01);
  EXPECT_EQ(getNoise(long1, render(*createCore(), LONG, 1, 1)), 0) << "one thread";
}

// A pixel with half a square in it is no noisier than the others.
TEST_F(SamplingTest, EdgesCountAsNoNoise) {
  add(*core, makeQuad({}, {0.5f, 0, 2}, {2, 0, -0.5f}), makeLight({1, 1, 1}));
  core->getSettings().set(Setting::NoiseLimit, 0.5f);
  core->getSettings().set(Setting::PassLimit, 2000);
  core->render();
  EXPECT_LT(core->getStats().getPassCount(), 200u);
}

}
}
