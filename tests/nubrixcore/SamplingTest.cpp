#include "CoreFixture.h"

namespace Kestal::Nubrix {
namespace {

using SamplingTest = CoreTest;

// Samples spread evenly over pixels, lights and directions leave far less noise than random ones, also when their
// number is no power of two: where a lamp shines, and where only the light of a lit floor arrives.
TEST_F(SamplingTest, EvenSamplesLeaveLittleNoise) {
  auto getNoise = [&](bool isCeiling, int samplerKind) {
    BitmapImpl<Rgb, false> images[2];
    for (int seed : {0, 1}) {
      auto target = createCore();
      addFloorAndLight(*target);
      if (isCeiling) {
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
  EXPECT_LT(getNoise(false, 1), 0.05f * getNoise(false, 0));
  EXPECT_LT(getNoise(true, 1), 0.25f * getNoise(true, 0));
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
