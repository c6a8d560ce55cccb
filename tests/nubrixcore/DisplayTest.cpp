/*
 * Tests what happens to a picture after its samples are taken: the display chain with exposure,
 * curves, tables and glare, and the denoiser. The denoiser is mostly tested without a render. A
 * test fills a FrameStore::Layout with noise of known mean, optionally adds albedo and normals as
 * guides, runs denoise() and compares the squared error before and after. Random generators start
 * from a fixed seed, so a failure can be repeated. The tests on CoreTest do the same with rendered
 * scenes, where many passes stand for the clean image.
 */
#include <fstream>
#include <random>

#include "CoreFixture.h"
#include "nubrixcore/src/denoiser/Denoise.h"
#include "nubrixcore/src/denoiser/RowsDenoiser.h"
#include "nubrixcore/src/frame/PostProcess.h"

namespace Kestal::Nubrix {

namespace {

constexpr int LINEAR = ReadFlag::Weighted | ReadFlag::Linear;

// Sends an even picture of one colour through the display chain and returns a pixel from the
// middle, away from the borders.
Rgb show(MemorySettings const& settings, Rgb const& color, bool effects = false) {
  ImageBuffer image(8, 8);
  std::fill(image.pixels.begin(), image.pixels.end(), Float4{{color.r, color.g, color.b, 1}});
  DisplayChain(settings).apply(image, {true, effects});
  Float4 const& middle = image.at(4, 4);
  return {middle[0], middle[1], middle[2]};
}

// An even grey of 1 as noisy as its samples, in the columns that are rendered.
void fillGrey(FrameStore::Layout& layout, int rendered, Function<float()> const& sample) {
  for (int i = 0; i < layout.getPixelCount(); ++i) {
    // Pixels that are not rendered keep no weight at all, which is different from a black sample.
    if (i % layout.size.x >= rendered) continue;
    // Both samples weigh one half. Samples of 0.5 and 1.5 give an odd part of 0.25 and a sum of 1;
    // the denoiser can compare the two halves to judge the noise.
    float const odd = sample() / 2, sum = odd + sample() / 2;
    (*layout.beauty)[i] = {{sum, sum, sum, 1}};
    (*layout.sums)[i] = {1, 2, odd, 0.5f};
  }
}

// Runs the whole denoiser on two threads, without cancelling and without listening to its
// progress.
SharedPtr<DenoisedImages> denoiseAll(FrameStore::Layout const& layout, int mode = 1, float radius = 1,
                                     bool removesFireflies = false) {
  RenderSettings settings;
  settings.denoiseMode = mode;
  settings.denoiseRadius = radius;
  settings.removeFireflies = removesFireflies;
  Scheduler scheduler(2);
  std::atomic<bool> const isCancelled = false;
  return denoise(layout, settings, scheduler, isCancelled, [](float) {});
}

// Albedo or normals that all samples agree on.
void setGuide(FrameStore::Layout& layout, int guide, int pixel, Rgb const& value) {
  // Guides are stored as sums, like the beauty. A pixel without samples so far counts as weight 1,
  // the weight fillGrey gives it later, so either may be called first.
  float const weight = (*layout.sums)[pixel].weight > 0 ? (*layout.sums)[pixel].weight : 1;
  // The fourth value holds the odd half's share, the colour mixed into one number in a way that
  // depends on the pixel. Half of the weight means that both halves saw the same.
  float const odd = SampleSums::mix(value, {pixel % layout.size.x, pixel / layout.size.x}) * weight / 2;
  (*layout.guides)[pixel + guide * layout.getPixelCount()] = {
      {value.r * weight, value.g * weight, value.b * weight, odd}};
}

// Fills the layout and denoises it at once. The layout keeps its noisy beauty, so the error before
// and after can be compared.
SharedPtr<PixelPlane<Float4>> denoiseGrey(FrameStore::Layout& layout, int rendered, Function<float()> const& sample,
                                          int mode = 1, float radius = 1) {
  fillGrey(layout, rendered, sample);
  return denoiseAll(layout, mode, radius)->beauty;
}

}

TEST(DisplayChainTest, StepsFollowTheirFormulas) {
  struct Case {
    char const* what;
    std::map<int, Property> settings;
    float expected;  // of a grey of 0.5
  };
  // 64 is the aperture of 8 squared. The factor is about 0.356, so the grey of 0.5 becomes 0.178.
  float const photographic = 683 * 400 / (120 * 64 * 100.f);
  // Each case starts from fresh settings. Two steps of exposure give 0.5 * 4 = 2; in the
  // photographic case the -5 must have no effect; the curve from 0,0 to 1,0.5 halves the grey to
  // 0.25. The last case sets strong changes, including a black filter colour, and expects the main
  // switch to suppress them.
  for (Case const& c : std::initializer_list<Case>{
           {"defaults change nothing", {}, 0.5f},
           {"exposure doubles per step", {{340, 2.f}}, 2},
           {"photographic exposure takes the place of the other",
            {{340, -5.f}, {345, true}, {341, 400.f}, {342, 8.f}, {343, 100.f}},
            0.5f * photographic},
           {"highlights are pressed together", {{332, 99.f}}, 0.5f * (1 + 0.5f / 9801) / 1.5f},
           {"not below the knee", {{332, 99.f}, {891, 0.6f}}, 0.5f},
           {"contrast turns around middle grey", {{339, 2.f}}, 0.18f * std::pow(0.5f / 0.18f, 2.f)},
           {"grey has no saturation to lose", {{348, -1.f}}, 0.5f},
           {"curves", {{369, true}, {370, Stack<Vector2>{{0, 0}, {1, 0.5f}}}}, 0.25f},
           {"all off", {{331, false}, {332, 99.f}, {339, 2.f}, {344, Rgb(0, 0, 0)}}, 0.5f}}) {
    MemorySettings settings;
    for (auto const& [id, value] : c.settings) settings.set(id, value);
    EXPECT_NEAR(show(settings, {0.5f, 0.5f, 0.5f}).g, c.expected, 1e-3f) << c.what;
  }
}

TEST(DisplayChainTest, UnMapFindsTheColourThatIsShownAsGiven) {
  MemorySettings settings;
  for (auto const& [id, value] : std::map<int, Property>{
           {340, 1.5f}, {333, 4500.f}, {332, 4.f}, {339, 1.4f}, {348, 0.2f}, {344, Rgb(1, 0.9f, 0.8f)}})
    settings.set(id, value);
  Rgb wanted{0.7f, 0.4f, 0.2f};
  // Sends the result of unMap through the real chain, so the test needs no formula for the
  // inverse.
  Rgb shown = show(settings, DisplayChain(settings).unMap(wanted, {}));
  EXPECT_NEAR(shown.r, wanted.r, 2e-3f);
  EXPECT_NEAR(shown.g, wanted.g, 2e-3f);
  EXPECT_NEAR(shown.b, wanted.b, 2e-3f);
}

// The table turns all light warm, so white comes out yellowish: nothing shows pure white.
TEST(DisplayChainTest, UnMapStaysSmallWhereATableEnds) {
  std::string const file = testing::TempDir() + "warm.cube";
  // The unnamed stream closes at the end of the statement, so the file is complete before the
  // chain reads it.
  std::ofstream(file) << "LUT_1D_SIZE 2\n0 0 0\n1 0.9 0.6\n";
  MemorySettings settings;
  settings.set(Setting::LutOn, true);
  settings.set(Setting::LutFile, String::fromUtf8(file));
  settings.set(Setting::LutStrength, 1.f);
  DisplayChain const chain(settings);
  // The table ends at 0.9 for green and 0.6 for blue. For the second colour, red needs 0.5, blue
  // 0.5 as well (0.5 * 0.6 = 0.3), and green stops at 1, which shows 0.9 instead of 0.95.
  for (Rgb const& wanted : {Rgb(1, 1, 1), Rgb(0.5f, 0.95f, 0.3f), Rgb(0.2f, 0.3f, 0.9f)}) {
    Rgb const shown = show(settings, chain.unMap(wanted, {}), true), light = chain.unMap(wanted, {});
    EXPECT_NEAR(shown.r, wanted.r, 0.01f);
    EXPECT_NEAR(shown.g, std::min(wanted.g, 0.9f), 0.01f);
    EXPECT_NEAR(shown.b, std::min(wanted.b, 0.6f), 0.01f);
    // A search for more green or blue than the table can give must stop at its end and not run off
    // to huge values.
    EXPECT_LT(std::max({light.r, light.g, light.b}), 1.01f);
  }
}

TEST_F(CoreTest, LightMixScalesOneGroupAfterTheRender) {
  int lampNode = 0;
  core->getScene().setEnvironment(ColorOrMap(Rgb(0.2f, 0.2f, 0.2f)), {});
  add(*core, makeQuad({}, {0, 0, 5}, {5, 0, 0}), makeDiffuse({0.5f, 0.5f, 0.5f}));
  add(*core, makeQuad({0, 4, 0}, {1, 0, 0}, {0, 0, 1}), makeLight({10, 10, 10}), AffineTm(), OpaqueHandle(&lampNode));
  // Element 0 gathers the light of the lamp alone; the sky goes into the picture only.
  RenderElementData select;
  select.elementType = Variant<RenderElementType, int>(RenderElementType::LightSelect);
  RenderElementParams::LightSelect included;
  included.includedNodes.appendItem(OpaqueHandle(&lampNode));
  select.lightSelect = included;
  core->getFrameBuffer().addElement(select);
  core->render();
  float all = read(*core)(24, 16).g, lamp = read(*core, 0)(24, 16).g;
  ASSERT_GT(lamp, 0.1f);
  // Without enough light from the sky, the doubled rest below would prove nothing.
  ASSERT_GT(all - lamp, 0.01f);

  // The lamp off, the rest doubled.
  core->getSettings().set(Setting::LightMixOn, Stack<bool>{false, true});
  // The first entry belongs to element 0, the lamp, the second to the light that no element
  // selects.
  core->getSettings().set(Setting::LightMixIntensity, Stack<float>{1, 2});
  // No new render: the mix is computed from the stored picture and its elements.
  core->reapplyPostProcessing();
  EXPECT_NEAR(read(*core)(24, 16).g, 2 * (all - lamp), 1e-4f);
}

// Four passes come much closer to a hundred, and nothing spills over the edge of the floor.
TEST_F(CoreTest, DenoisingComesCloserToTheCleanImage) {
  // Only the number of passes and the denoising differ between the two cores.
  auto clean = createCore();
  clean->getSettings().set(Setting::PassLimit, 100);
  core->getSettings().set(Setting::DenoiseMode, 1);
  core->getSettings().set(Setting::DenoiseAmount, 1.f);
  for (auto const& target : {core, clean}) {
    addFloorAndLight(*target);
    target->render();
  }
  FrameRegion all{{0, 0}, core->getFrameBuffer().getSize()};
  auto expected = read(*clean);
  auto getError = [&](int flags) {
    auto image = core->getFrameBuffer().getImage(-1, all, flags);
    double sum = 0;
    // A part in the middle that lies on the floor. Both reads come from the same render, so their
    // errors differ only by the denoising.
    for (int y = 12; y < 28; ++y)
      for (int x = 14; x < 34; ++x) sum += std::pow(image(x, y).g - expected(x, y).g, 2);
    return sum;
  };
  EXPECT_LT(getError(LINEAR | ReadFlag::Denoised), 0.5 * getError(LINEAR));
  // The corner sees the empty background, which has to stay exactly black.
  EXPECT_EQ(core->getFrameBuffer().getImage(-1, all, LINEAR | ReadFlag::Denoised)(0, 0).g, 0);
}

// Bumps two pixels wide, leaning now to one side, now to the other.
class Peel : public EntityClass<Peel, IMap> {
 public:
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override { return {}; }
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override { return {}; }
  Dir evalBumpImpl(IShadeContext const& context, MapCache*) const override {
    auto const place = context.getWorldPosition();
    // Cells of half a unit. The product wraps around in 32 bits and its top bit chooses the side,
    // which gives an irregular pattern that is the same at each call.
    auto const cell = uint32_t(int(std::floor(2 * place.x)) * 31 + int(std::floor(2 * place.z)) * 17);
    return {(cell * 2654435761u) >> 31 ? 0.2f : -0.2f, 0, 0};
  }
  void prepareForRendering() const override {}
};

TEST_F(CoreTest, DenoisingKeepsRelief) {
  auto const render = [&](int passes) {
    auto const target = createCore(96, 64);
    auto const material = makeEntity<NativeMtlHandle>();
    material->data.diffuse = MaterialMapSlot(Rgb(0.5f, 0.5f, 0.5f));
    BumpData relief;
    relief.map = ColorOrMap(EntityHolder<IMap>(makeEntity<Peel>()));
    material->data.bump = relief;
    add(*target, makeQuad({}, {0, 0, 5}, {5, 0, 0}), material);
    // The lamp stands at the side and faces the floor at a slant, so a normal that leans towards
    // it is brighter than one that leans away. From straight above the relief would hardly show.
    add(*target, makeQuad({4, 3, 0}, {0, 0, 1}, {-1, 1, 0}), makeLight({10, 10, 10}));
    target->getSettings().set(Setting::PassLimit, passes);
    target->getSettings().set(Setting::DenoiseMode, 1);
    target->getSettings().set(Setting::DenoiseAmount, 1.f);
    target->render();
    // The long render is read as it is, and serves as the truth; the short one is read denoised.
    return target->getFrameBuffer().getImage(-1, {{0, 0}, {96, 64}}, passes > 4 ? LINEAR : LINEAR | ReadFlag::Denoised);
  };
  auto const clean = render(200), denoised = render(4);
  double error = 0, contrast = 0;
  for (int y = 20; y < 44; ++y)
    for (int x = 30; x < 66; ++x) {
      error += std::pow(denoised(x, y).g - clean(x, y).g, 2);
      // The difference between pixels two columns apart measures how strong the relief is, so the
      // allowed error is relative to it. A result smoothed flat would be far above the limit.
      contrast += std::pow(clean(x, y).g - clean(x + 2, y).g, 2);
    }
  EXPECT_LT(error, 0.045 * contrast);
}

// Of a picture whose sides are no multiple of anything.
// Black and white lines of a pixel's width, not quite in line with the pixels.
class Print : public EntityClass<Print, IMap> {
 public:
  RgbAlpha evalColorImpl(IShadeContext const& context, MapCache*) const override {
    auto const place = context.getWorldPosition();
    // Cells of a tenth of a unit. On this floor, from -5 to 5, the added 500 keeps the numbers
    // positive, and the fractions move the cell borders away from those of the pixels.
    auto const cell =
        uint32_t(int(std::floor(10 * place.x + 500.3f)) * 31 + int(std::floor(10 * place.z + 500.6f)) * 17);
    float const ink = (cell * 2654435761u) >> 31 ? 0.8f : 0.05f;
    return {Rgb(ink, ink, ink), 1};
  }
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override { return {}; }
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override { return {}; }
  void prepareForRendering() const override {}
};

TEST_F(CoreTest, DenoisingKeepsFinePrint) {
  auto const render = [&](int passes, int flags) {
    auto const target = createCore(96, 64);
    // From a height of 10 the picture is 2 * 10 * 0.48 = 9.6 units wide, so each of the 96 pixels
    // covers 0.1 units, the size of a cell.
    target->getScene().getCameraData().createPerspective(Pos(0, 10, 0), {}, Dir(0, 0, 1), 2 * std::atan(0.48f),
                                                         Handedness::Left);
    auto const paper = makeEntity<NativeMtlHandle>();
    paper->data.diffuse = MaterialMapSlot(Rgb(), makeEntity<Print>());
    add(*target, makeQuad({}, {0, 0, 5}, {5, 0, 0}), paper);
    add(*target, makeQuad({8, 6, 0}, {0, 0, 1}, {-1, 1, 0}), makeLight({10, 10, 10}));
    target->getSettings().set(Setting::PassLimit, passes);
    target->getSettings().set(Setting::DenoiseMode, 1);
    target->getSettings().set(Setting::DenoiseAmount, 1.f);
    target->render();
    return target->getFrameBuffer().getImage(-1, {{0, 0}, {96, 64}}, flags);
  };
  auto const clean = render(200, LINEAR), denoised = render(16, LINEAR | ReadFlag::Denoised);
  double kept = 0, contrast = 0;
  for (int y = 8; y < 56; ++y)
    for (int x = 8; x < 88; ++x) {
      float const step = clean(x, y).g - clean(x + 1, y).g;
      // Multiplies the denoised step by the clean one. Steps that are kept add up to the contrast,
      // steps halved by blur to half of it, and noise that has nothing to do with the print mostly
      // cancels out.
      kept += step * (denoised(x, y).g - denoised(x + 1, y).g);
      contrast += step * step;
    }
  EXPECT_GT(kept, 0.8 * contrast);
}

TEST(DenoiseTest, ReachesEveryEdge) {
  // Odd sides, so that no block or tile size of the denoiser divides them evenly.
  constexpr int WIDTH = 45, HEIGHT = 31;
  FrameStore::Layout layout({WIDTH, HEIGHT});
  std::mt19937 random(1);
  std::uniform_real_distribution<float> draw(0.5f, 1.5f);
  auto const denoised = denoiseGrey(layout, WIDTH, [&] { return draw(random); });
  // Sum of squared distances from the true grey of 1. The upper end of a region is not included.
  auto const getError = [&](FrameRegion const& part, PixelPlane<Float4> const& plane) {
    double sum = 0;
    for (int y = part.min.y; y < part.max.y; ++y)
      for (int x = part.min.x; x < part.max.x; ++x) sum += std::pow(plane[y * WIDTH + x][1] - 1, 2);
    return sum;
  };
  // The strips are one pixel wide. An edge that the denoiser leaves out would keep its full error;
  // a quarter of the squared error means half of the deviation.
  for (FrameRegion const& edge : {FrameRegion{{0, 0}, {WIDTH, 1}},
                                  {{0, HEIGHT - 1}, {WIDTH, HEIGHT}},
                                  {{0, 0}, {1, HEIGHT}},
                                  {{WIDTH - 1, 0}, {WIDTH, HEIGHT}}})
    EXPECT_LT(getError(edge, *denoised), 0.25 * getError(edge, *layout.beauty)) << edge.min.x << ' ' << edge.min.y;
}

// Large pictures are denoised some rows after the others.
TEST(DenoiseTest, NoSeamsShowWherePartsMeet) {
  constexpr int SIDE = 60;
  FrameStore::Layout layout({SIDE, SIDE});
  layout.guides = makeSharedPtr<PixelPlane<Float4>>(2 * layout.getPixelCount());
  std::mt19937 random(1);
  std::uniform_real_distribution<float> draw(0.5f, 1.5f);
  // Every fourth row is darker. The guide knows this, and the noise is multiplied with the same
  // value, so the rows differ in what they need from their neighbours.
  auto const getAlbedo = [](int pixel) { return pixel / SIDE % 4 ? 0.6f : 0.3f; };
  for (int i = 0; i < layout.getPixelCount(); ++i) setGuide(layout, 0, i, {getAlbedo(i), getAlbedo(i), getAlbedo(i)});
  int asked = 0;  // twice for each pixel
  auto const whole = denoiseGrey(layout, SIDE, [&] { return draw(random) * getAlbedo(asked++ / 2); });
  DenoisedImages parts;
  // Allocated here because each RowsDenoiser writes only its own rows, 0 to 29 and 30 to 59, into
  // the shared plane.
  parts.beauty = makeSharedPtr<PixelPlane<Float4>>(layout.getPixelCount());
  Scheduler scheduler(2);
  std::atomic<bool> const isCancelled = false;
  for (int first = 0; first < SIDE; first += SIDE / 2)
    RowsDenoiser(layout, {}, {}, first, first + SIDE / 2).run(scheduler, isCancelled, parts);
  // The rows next to the seam need neighbours from the other part. They must find them in the
  // layout, as the results of that part are not at hand.
  for (int i = 0; i < layout.getPixelCount(); ++i) ASSERT_NEAR((*parts.beauty)[i][1], (*whole)[i][1], 1e-4f) << i;
}

// How noisy a pixel is cannot be known then, and few rays find a small lamp.
// Of a smooth thing, and of one whose relief the lens blurs: each sample sees another normal.
TEST(DenoiseTest, SmoothsTheFirstPass) {
  constexpr int SIDE = 40;
  for (float const relief : {0.f, 0.4f}) {
    FrameStore::Layout layout({SIDE, SIDE});
    layout.guides = makeSharedPtr<PixelPlane<Float4>>(2 * layout.getPixelCount());
    std::mt19937 random(1);
    std::uniform_real_distribution<float> lean(-relief, relief);
    double error = 0, noise = 0;
    // One sample in twenty is 20 and the others are 0, so the mean is 1.
    fillGrey(layout, SIDE, [&] { return random() % 20 ? 0.f : 20.f; });
    // Overwrites the sums from fillGrey: one sample, and it is an odd one. There is no second half
    // to compare it with.
    for (int i = 0; i < layout.getPixelCount(); ++i) {
      (*layout.sums)[i] = {1, 1, (*layout.beauty)[i][1], 1};
      setGuide(layout, 0, i, {0.5f, 0.5f, 0.5f});
      // Without relief the normals are all the same. With it they differ from pixel to pixel as
      // much as noise does, and must not keep the denoiser from averaging.
      setGuide(layout, 1, i, {lean(random), lean(random), 1});
    }
    auto const denoised = denoiseAll(layout)->beauty;
    for (int i = 0; i < layout.getPixelCount(); ++i) {
      error += std::pow((*denoised)[i][1] - 1, 2);
      noise += std::pow((*layout.beauty)[i][1] - 1, 2);
    }
    EXPECT_LT(error, 0.15 * noise) << relief;
  }
}

TEST(DenoiseTest, ReachesAsFarAsItsModeSays) {
  constexpr int SIDE = 40, DENOISE = 1, WITH_RADIUS = 2, FAST_PREVIEW = 5;
  // The seed is the same in each call, so equal settings give exactly equal errors.
  auto const getError = [](int mode, float radius) {
    FrameStore::Layout layout({SIDE, SIDE});
    std::mt19937 random(1);
    std::uniform_real_distribution<float> draw(0, 2);
    auto const denoised = denoiseGrey(
        layout, SIDE, [&] { return draw(random); }, mode, radius);
    double sum = 0;
    for (int i = 0; i < layout.getPixelCount(); ++i) sum += std::pow((*denoised)[i][1] - 1, 2);
    return sum;
  };
  // The radius of 3 must have no effect in this mode, which works like a radius of 1 in the other.
  EXPECT_EQ(getError(WITH_RADIUS, 1), getError(DENOISE, 3));
  // A shorter reach averages fewer pixels and leaves more noise. The fast preview lies between the
  // full reach and a quarter of it.
  EXPECT_GT(getError(FAST_PREVIEW, 1), 1.2 * getError(DENOISE, 1));
  EXPECT_GT(getError(WITH_RADIUS, 0.25f), 1.2 * getError(FAST_PREVIEW, 1));
}

// Thin stripes under noisy light.
TEST(DenoiseTest, KeepsTexturesThatAlbedoKnows) {
  constexpr int SIDE = 48;
  FrameStore::Layout layout({SIDE, SIDE});
  layout.guides = makeSharedPtr<PixelPlane<Float4>>(2 * layout.getPixelCount());
  // One dark column, then two light ones. Smoothing across them would give about 0.5 everywhere.
  auto const getAlbedo = [](int pixel) { return pixel % 3 ? 0.6f : 0.3f; };
  for (int i = 0; i < layout.getPixelCount(); ++i) {
    float const albedo = getAlbedo(i % SIDE);
    setGuide(layout, 0, i, {albedo, albedo, albedo});
  }
  std::mt19937 random(1);
  std::uniform_real_distribution<float> draw(0, 2);
  int asked = 0;  // twice for each pixel
  // The count divided by two is the pixel, and its remainder by SIDE the column.
  auto const denoised = denoiseGrey(layout, SIDE, [&] { return draw(random) * getAlbedo(asked++ / 2 % SIDE); });
  double error = 0, noise = 0;
  for (int i = 0; i < layout.getPixelCount(); ++i) {
    error += std::pow((*denoised)[i][1] - getAlbedo(i % SIDE), 2);
    noise += std::pow((*layout.beauty)[i][1] - getAlbedo(i % SIDE), 2);
  }
  EXPECT_LT(error, 0.05 * noise);
}

// Two walls meet, one a little brighter: far less than the noise.
TEST(DenoiseTest, KeepsEdgesThatNormalsKnow) {
  constexpr int SIDE = 64;
  FrameStore::Layout layout({SIDE, SIDE});
  layout.guides = makeSharedPtr<PixelPlane<Float4>>(2 * layout.getPixelCount());
  // Columns 0 to 31 are one wall, 32 to 63 the other.
  auto const isLeft = [](int i) { return i % SIDE < SIDE / 2; };
  for (int i = 0; i < layout.getPixelCount(); ++i) {
    // The same albedo on both sides, so only the normals tell the walls apart.
    setGuide(layout, 0, i, {0.5f, 0.5f, 0.5f});
    setGuide(layout, 1, i, isLeft(i) ? Rgb{1, 0, 0} : Rgb{0, 0, 1});
  }
  std::mt19937 random(1);
  std::uniform_real_distribution<float> draw(0, 2);
  int asked = 0;  // twice for each pixel
  // The walls differ by 0.3, while single samples scatter by up to 1 around the mean.
  auto const denoised = denoiseGrey(layout, SIDE, [&] { return draw(random) * (isLeft(asked++ / 2) ? 1 : 1.3f); });
  float left = 0, right = 0;
  for (int y = 0; y < SIDE; ++y) {
    // Averages the two columns that touch at the edge, 31 and 32. Blur across it would bring them
    // closer together than 0.3.
    left += (*denoised)[y * SIDE + SIDE / 2 - 1][1] / SIDE;
    right += (*denoised)[y * SIDE + SIDE / 2][1] / SIDE;
  }
  EXPECT_NEAR(right - left, 0.3f, 0.05f);
}

// Lamps as a glass ball mirrors them: few pixels, some of them without a sample of it, a thousand times as bright.
TEST(DenoiseTest, LeavesNoGlowAroundSmallLamps) {
  for (int const size : {4, 12}) {
    constexpr int SIDE = 60, FIRST = 20;
    FrameStore::Layout layout({SIDE, SIDE});
    std::mt19937 random(1);
    std::uniform_real_distribution<float> draw(0.5f, 1.5f);
    auto const isInside = [&](int place) { return place >= FIRST && place < FIRST + size; };
    // A square of 4 x 4 or 12 x 12 pixels that starts at row and column 20.
    auto const isLamp = [&](int i) { return isInside(i % SIDE) && isInside(i / SIDE); };
    int asked = 0;
    auto const denoised = denoiseGrey(layout, SIDE, [&] {
      float const light = draw(random);
      // isLamp stands first so that the count goes up at each call. Of light between 0.5 and 1.5
      // about 70 % is above 0.8; both samples miss the lamp in about 9 % of its pixels.
      return isLamp(asked++ / 2) && light > 0.8f ? 1000 * light : light;
    });
    int bright = 0;
    for (int i = 0; i < layout.getPixelCount(); ++i) {
      // The surroundings are at most 1.5 before denoising, so a spill of a thousandth of the lamp
      // would already break the limit.
      if (!isLamp(i)) { ASSERT_LT((*denoised)[i][1], 2) << size << ": " << i % SIDE << ' ' << i / SIDE; }
      bright += (*denoised)[i][1] > 100;
    }
    // The gaps within the lamp must be filled, too: at least 15 of 16 pixels, or 130 of 144, have
    // to be bright.
    EXPECT_GT(bright, size * size * 9 / 10) << size;
  }
}

// What glass shows is unknown to albedo and normals, but both halves of the samples agree on it.
TEST(DenoiseTest, KeepsPatternsThatOnlyTheSamplesKnow) {
  constexpr int SIDE = 48;
  FrameStore::Layout layout({SIDE, SIDE});
  std::mt19937 random(1);
  std::uniform_real_distribution<float> draw(0.97f, 1.03f);
  // Waves between 0.7 and 1.3, a little more than four columns long. No guides are set, so the
  // denoiser has only the samples to find them.
  auto const getPattern = [](int pixel) { return 1 + 0.3f * std::sin(float(pixel % SIDE) * 1.5f); };
  int asked = 0;  // twice for each pixel
  auto const denoised = denoiseGrey(layout, SIDE, [&] { return draw(random) * getPattern(asked++ / 2); });
  // The waves are six times as high as the tolerance, so smoothing them away fails at once.
  for (int i = 0; i < layout.getPixelCount(); ++i) ASSERT_NEAR((*denoised)[i][1], getPattern(i), 0.05f) << i;
}

// Evenly spread samples err alike in both halves. Unlike a pattern, this has no direction.
TEST(DenoiseTest, RemovesNoiseThatBothHalvesShare) {
  constexpr int SIDE = 48;
  FrameStore::Layout layout({SIDE, SIDE});
  std::mt19937 random(1);
  std::uniform_real_distribution<float> draw(0.7f, 1.3f), drawRest(0.98f, 1.02f);
  int asked = 0;  // twice for each pixel
  float shared = 0;
  auto const denoised = denoiseGrey(layout, SIDE, [&] {
    // The first call for a pixel draws the error, the second uses it again. The halves differ by a
    // few percent only, so comparing them makes this noise look like detail.
    if (asked++ % 2 == 0) shared = draw(random);
    return shared * drawRest(random);
  });
  double error = 0, noise = 0;
  for (int i = 0; i < layout.getPixelCount(); ++i) {
    error += std::pow((*denoised)[i][1] - 1, 2);
    noise += std::pow((*layout.beauty)[i][1] - 1, 2);
  }
  EXPECT_LT(error, 0.1 * noise);
}

// A lamp in a glossy floor: few samples find it, but they are all on its line.
TEST(DenoiseTest, KeepsFaintStreaksInTheirPlace) {
  constexpr int SIDE = 64, FIRST = 30, END = 34;
  FrameStore::Layout layout({SIDE, SIDE});
  std::mt19937 random(1);
  std::uniform_real_distribution<float> draw(0.8f, 1.2f);
  int asked = 0;  // twice for each pixel
  auto const denoised = denoiseGrey(layout, SIDE, [&] {
    int const x = asked++ / 2 % SIDE;
    // One sample in five is 6 and the rest are about 1, so the true mean on the line is 6 / 5 + 4
    // / 5 = 2, and 1 beside it.
    return x >= FIRST && x < END && random() % 5 == 0 ? 6 : draw(random);
  });
  auto const getMean = [&](int x) {
    float sum = 0;
    for (int y = 0; y < SIDE; ++y) sum += (*denoised)[y * SIDE + x][1] / SIDE;
    return sum;
  };
  // Over a third of the extra light must remain inside the line, and five columns beside it less
  // than a tenth may arrive.
  EXPECT_GT(getMean(FIRST + 1), 1.37f);
  EXPECT_LT(getMean(FIRST - 5), 1.1f);
}

// Of one sample each, which reaches into the next pixels. Blue ones change the brightness little, white ones look like
// a mirrored lamp.
TEST(DenoiseTest, RemovesFireflies) {
  constexpr int SIDE = 48, APART = 12, FIRST = 5;
  for (Rgb const& firefly : {Rgb{0, 0, 5}, Rgb{100, 100, 100}}) {
    FrameStore::Layout layout({SIDE, SIDE});
    std::mt19937 random(1);
    std::uniform_real_distribution<float> draw(0.9f, 1.1f);
    fillGrey(layout, SIDE, [&] { return draw(random); });
    for (int i = 0; i < layout.getPixelCount(); ++i) {
      auto const isHit = [](int place) { return place % APART == FIRST || place % APART == FIRST + 1; };
      // Hits are squares of 2 x 2 pixels at rows and columns 5 and 6, repeated each 12 pixels.
      if (!isHit(i % SIDE) || !isHit(i / SIDE)) continue;
      Float4& beauty = (*layout.beauty)[i];
      // The light goes to the beauty and, below, entirely to the odd half. The other half knows
      // nothing of it, which marks it as the work of one sample.
      beauty = {{beauty[0] + firefly.r, beauty[1] + firefly.g, beauty[2] + firefly.b, 1}};
      (*layout.sums)[i].oddLuminance += getLuminance(firefly);
    }
    auto const denoised = denoiseAll(layout, 1, 1, true)->beauty;
    // Blue is the channel to look at, as both fireflies have it: about 6 or 101 before, and close
    // to 1 without them.
    for (int i = 0; i < layout.getPixelCount(); ++i)
      ASSERT_LT((*denoised)[i][2], 1.6f) << firefly.r << ": " << i % SIDE << ' ' << i / SIDE;
  }
}

// Sharp red ones on a grey thing: more odd samples than others see them, but not all.
TEST(DenoiseTest, KeepsColouredHighlights) {
  constexpr int SIDE = 48, APART = 12, FIRST = 5;
  constexpr Rgb RED{4, 0, 0};
  FrameStore::Layout layout({SIDE, SIDE});
  std::mt19937 random(1);
  std::uniform_real_distribution<float> draw(0.98f, 1.02f);
  fillGrey(layout, SIDE, [&] { return draw(random); });
  auto const isHighlight = [](int i) { return i % SIDE % APART == FIRST && i / SIDE % APART == FIRST; };
  for (int i = 0; i < layout.getPixelCount(); ++i) {
    // Single pixels, 12 apart. Red rises from 1 to 5, and the odd half gets 80 % of the added
    // brightness. The remaining 20 % in the other half is what tells a highlight from a firefly.
    if (!isHighlight(i)) continue;
    (*layout.beauty)[i][0] += RED.r;
    (*layout.sums)[i].oddLuminance += 0.8f * getLuminance(RED);
  }
  auto const denoised = denoiseAll(layout, 1, 1, true)->beauty;
  // Fireflies are removed in this run as well; more than 2 of the 5 must be left.
  for (int i = 0; i < layout.getPixelCount(); ++i)
    if (isHighlight(i)) { ASSERT_GT((*denoised)[i][0], 2.f) << i % SIDE << ' ' << i / SIDE; }
}

// Each sample sees one of two layers. Here the normal is another in every pixel.
TEST(DenoiseTest, SmoothsLayersOfRoundThings) {
  constexpr int SIDE = 48, SAMPLES = 16;
  FrameStore::Layout layout({SIDE, SIDE});
  layout.guides = makeSharedPtr<PixelPlane<Float4>>(2 * layout.getPixelCount());
  std::mt19937 random(1);
  double error = 0, noise = 0;
  for (int i = 0; i < layout.getPixelCount(); ++i) {
    Float4 &beauty = (*layout.beauty)[i], &albedo = (*layout.guides)[i];
    SampleSums& sums = (*layout.sums)[i];
    for (int sample = 0; sample < SAMPLES; ++sample) {
      // The two layers are equally likely, so the true red is (0.8 + 0.2) / 2 = 0.5.
      Rgb const layer = random() % 2 ? Rgb{0.8f, 0.4f, 0.3f} : Rgb{0.2f, 0.2f, 0.5f};
      bool const isOdd = sample % 2;
      beauty = {{beauty[0] + layer.r, beauty[1] + layer.g, beauty[2] + layer.b, beauty[3] + 1}};
      // Albedo sees the same layers as the picture, so its sums are the same and just as noisy.
      // Its last value gathers the odd samples only.
      albedo = {
          {beauty[0], beauty[1], beauty[2], albedo[3] + (isOdd ? SampleSums::mix(layer, {i % SIDE, i / SIDE}) : 0)}};
      sums.add({1, 1, isOdd ? getLuminance(layer) : 0, isOdd ? 1.f : 0.f});
    }
    float const angle = float(i % SIDE) / 20;
    // Comes after the samples, as setGuide scales the normal by the weight they have added. The
    // normal turns by a twentieth of a radian with each column.
    setGuide(layout, 1, i, {std::sin(angle), 0, std::cos(angle)});
  }
  auto const denoised = denoiseAll(layout)->beauty;
  for (int i = 0; i < layout.getPixelCount(); ++i) {
    error += std::pow((*denoised)[i][0] - 0.5, 2);
    // The beauty is a sum of 16 samples and has to be divided; the denoised plane already holds
    // the mean.
    noise += std::pow((*layout.beauty)[i][0] / SAMPLES - 0.5, 2);
  }
  EXPECT_LT(error, 0.1 * noise);
}

// All of them at once, with what was found out for the picture: fireflies and small lamps, too.
TEST(DenoiseTest, ElementsAddUpToThePicture) {
  constexpr int SIDE = 40, LAMPS = 5;
  FrameStore::Layout layout({SIDE, SIDE});
  for (int lamp = 0; lamp < LAMPS; ++lamp) {
    ElementChannel element;
    element.data.switchA = true;
    element.plane = makeSharedPtr<PixelPlane<Float4>>(layout.getPixelCount());
    layout.elements.push_back(element);
  }
  std::mt19937 random(1);
  std::uniform_real_distribution<float> draw(0.5f, 1.5f);
  // Drawn in advance because the elements and the beauty must be made from the same samples, two
  // for each pixel.
  std::vector<float> samples(2 * SIDE * SIDE);
  for (float& sample : samples) sample = draw(random);
  // A firefly at column and row 10, in its odd sample only, and a lamp of 3 x 3 pixels from column
  // and row 25, in both samples.
  constexpr int FIREFLY = 10 * SIDE + 10, LAMP = 25 * SIDE + 25;
  samples[2 * FIREFLY] = 50;
  for (int i = 0; i < 9; ++i)
    for (int half = 0; half < 2; ++half) samples[size_t(2 * (LAMP + i / 3 * SIDE + i % 3) + half)] = 1000;
  for (int i = 0; i < layout.getPixelCount(); ++i)
    for (int lamp = 0; lamp < LAMPS; ++lamp) {
      // The shares are 0, 0.1, 0.2, 0.3 and 0.4 of the light and add up to 1, so the elements
      // together equal the beauty before denoising.
      float const light = (samples[size_t(2 * i)] + samples[size_t(2 * i + 1)]) / 2 * float(lamp) / 10;
      (*layout.elements[lamp].plane)[i] = {{light, light, light, 1}};
    }
  size_t asked = 0;
  fillGrey(layout, SIDE, [&] { return samples[asked++]; });
  auto const all = denoiseAll(layout, 1, 1, true);
  for (int i = 0; i < layout.getPixelCount(); ++i) {
    float sum = 0;
    for (auto const& element : all->elements) sum += (*element)[i][1];
    // This holds only if each element is filtered with the weights found for the picture; weights
    // of its own would break the sum at the firefly and the lamp.
    ASSERT_NEAR(sum, (*all->beauty)[i][1], 0.05f) << i;
    // Shares of 0.4 and 0.1: the ratio of 4 must survive, as the same steps apply to both.
    ASSERT_NEAR((*all->elements[LAMPS - 1])[i][1], 4 * (*all->elements[1])[i][1], 1e-3f);
  }
}

// In fog, nothing but the missing samples tells where a render region ends.
TEST(DenoiseTest, KeepsWhatIsNotRenderedOut) {
  constexpr int WIDTH = 40, RENDERED = 20, HEIGHT = 300;
  FrameStore::Layout layout({WIDTH, HEIGHT});
  std::mt19937 random(1);
  // One sample in four is 4, so the mean is 1. The right half of the picture has no samples, and
  // no guides are set that could show the border.
  auto const denoised = denoiseGrey(layout, RENDERED, [&] { return random() % 4 ? 0.f : 4.f; });
  auto const getMean = [&](int x, PixelPlane<Float4> const& plane) {
    float sum = 0;
    for (int y = 0; y < HEIGHT; ++y) sum += plane[y * WIDTH + x][1] / HEIGHT;
    return sum;
  };
  // Averaging 300 rows makes the mean steady. If the empty pixels counted as black, the last
  // rendered column would sink well below 1.
  EXPECT_NEAR(getMean(RENDERED - 1, *denoised), 1, 0.2f);
  EXPECT_EQ(getMean(RENDERED, *denoised), 0);
}

TEST(DisplayChainTest, AStreakFadesAlongItsWholeLength) {
  MemorySettings settings;
  for (auto const& [id, value] : std::map<int, Property>{{Setting::ToneMapping, false},
                                                         {Setting::BloomGlare, true},
                                                         {Setting::BloomIntensity, 0.f},
                                                         {Setting::BloomSize, 20.f},
                                                         {Setting::StreakCount, 1},
                                                         {Setting::StreakRotation, 0.f},
                                                         {Setting::StreakBlur, 0.f},
                                                         {Setting::ColorIntensity, 0.f}})
    settings.set(id, value);
  constexpr int WIDTH = 1600, REACH = 160;  // 20 % of a quarter of the width, to both sides
  ImageBuffer image(WIDTH, 40);
  // A block of 4 x 4 pixels whose corner lies on multiples of 4, so it fills exactly one cell of a
  // picture a quarter as large.
  for (int y = 20; y < 24; ++y)
    for (int x = 800; x < 804; ++x) image.at(x, y) = {{1001, 1001, 1001, 1}};
  DisplayChain(settings).apply(image, {false, true});
  constexpr float BESIDE_THE_MIDDLE = 0.875f;  // row 22 lies an eighth of the line's width above it
  // Distances are counted in steps of 4 pixels, to both sides of the lamp. At 80, half of the
  // reach, the fade is 0.5 and its square 0.25, which gives 0.875 * 0.2 * 1000 * 0.25 / 160 =
  // 0.27.
  for (int const distance : {-120, -40, 10, 80, 150}) {
    float const fade = 1 - float(std::abs(distance)) / REACH;
    EXPECT_NEAR(image.at(802 + 4 * distance, 22)[1], BESIDE_THE_MIDDLE * 0.2f * 1000 * fade * fade / REACH, 0.02f)
        << distance;
  }
  EXPECT_FLOAT_EQ(image.at(802, 36)[1], 0) << "beside the line";
}

TEST_F(CoreTest, PartsOfAPictureLookAsInTheWhole) {
  addFloorAndLight(*core);
  ISettings& settings = core->getSettings();
  // Bloom and sharpening need pixels from around the part, and the vignette the place within the
  // whole picture, so a part treated like a picture of its own would look different.
  settings.set(Setting::BloomGlare, true);
  settings.set(Setting::BloomThreshold, 0.2f);
  settings.set(Setting::Sharpening, true);
  settings.set(Setting::Vignette, 2.f);
  settings.set(Setting::ToneMapping, true);
  core->render();
  constexpr int AS_SAVED = ReadFlag::Picture | ReadFlag::Alpha | ReadFlag::Linear;
  IFrameBuffer const& frame = core->getFrameBuffer();
  // Both reads use the same render, so there is no noise between them.
  auto const whole = frame.getImage(-1, {{0, 0}, {48, 32}}, AS_SAVED),
             part = frame.getImage(-1, {{13, 9}, {30, 21}}, AS_SAVED);
  // The region counts its rows from the bottom, the images from the top: the part ends at 21, so
  // its first row is row 32 - 21 = 11 of the whole.
  for (int y = 0; y < 12; ++y)
    for (int x = 0; x < 17; ++x) ASSERT_NEAR(part(x, y).g, whole(x + 13, y + 11).g, 1e-4f) << x << ", " << y;
}

}
