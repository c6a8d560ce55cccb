/*
 * Checks which colours TextureMap gives for which coordinates, and how it loads, shares and
 * refuses images. The fixture begins with a bitmap of four texels in memory and with nearest
 * lookup, so that colours can be compared exactly. look() sets the coordinates, prepares the map
 * and evaluates it. Settings and context stay as they are between lookups in a test, and a map
 * that is already prepared needs invalidatePreparation before changed data counts. The tests for
 * bright light and for skies write images to the temporary directory and read them back.
 */
#include <gtest/gtest.h>

#include <latch>

#include "kestal/Image.h"
#include "tintora/MapMath.h"
#include "tintora/TextureMap.h"
#include "tintora/testing/FixedShadeContext.h"

namespace Kestal {
namespace {

// A bitmap file of two by two texels: red and green in the upper row, blue and white in the lower one.
Stack<uint8_t> makeBitmapFile() {
  // 54 bytes of headers and 16 of pixels make the 70 in the size field. Texels are stored as blue,
  // green, red, and each row of 6 bytes is filled up to 8. The width starts at byte 18 and the
  // height at byte 22, which other tests overwrite.
  return {
      'B', 'M', 70, 0,   0,   0,   0,  0, 0, 0, 54,  0, 0,   0, 40, 0, 0, 0, 2, 0, 0, 0, 2, 0, 0, 0, 1, 0,
      24,  0,   0,  0,   0,   0,   16, 0, 0, 0, 0,   0, 0,   0, 0,  0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, /* lower row, blue
                                                                                                        first */
      255, 0,   0,  255, 255, 255, 0,  0, 0, 0, 255, 0, 255, 0, 0,  0};
}
EntityHolder<IDataSource> makeImage(Stack<uint8_t> bytes) {
  return makeEntity<MemoryDataSource>(std::move(bytes), Optional<StringView>());
}

// Counts how often it is opened and holds back every opening after the first until the test
// releases the latch. This separates reading the header from reading the pixels.
class CountedImage : public EntityClass<CountedImage, MemoryDataSource> {
 public:
  SharedPtr<Io::SeekableBinaryInputStream> openForReading() const override {
    if (++count > 1) pixelsMayBeRead.wait();
    return MemoryDataSource::openForReading();
  }
  // Atomic, as an image may be opened from another thread than the test's.
  mutable std::atomic<int> count = 0;
  mutable std::latch pixelsMayBeRead{1};
};

class TextureMapTest : public testing::Test {
 protected:
  TextureMapTest() {
    map->data.dataSource = makeImage(makeBitmapFile());
    map->data.interpolation = TextureMap::InterpolationMode::Nearest;
  }
  RgbAlpha look(float u, float v) {
    context.uvw = {u, v, 0};
    map->ensurePrepared();
    return map->evalColorImpl(context, nullptr);
  }
  FixedShadeContext context;
  EntityHolder<TextureMap> map = makeEntity<TextureMap>();
};

TEST_F(TextureMapTest, StartsAtTheBottomRow) {
  EXPECT_TRUE(map->getTexture().loaded);
  EXPECT_EQ(map->getTexture().width, 2);
  // Centres of texels lie at 0.25 and 0.75, and the larger v is the upper row.
  EXPECT_EQ(look(0.25f, 0.75f).getRgb(), Rgb(1, 0, 0));
  EXPECT_EQ(look(0.75f, 0.75f).getRgb(), Rgb(0, 1, 0));
  EXPECT_EQ(look(0.25f, 0.25f).getRgb(), Rgb(0, 0, 1));
  EXPECT_EQ(look(1.25f, -0.75f).getRgb(), Rgb(0, 0, 1)) << "repeated";
  // Moves u = 0.25 to 0.75, from the red texel to the green one.
  map->data.uvMapper.get()->data.uvTransform = AffineTm{{{1, 0, 0, 0.5f}, {0, 1, 0, 0}, {0, 0, 1, 0}}};
  map->invalidatePreparation();
  EXPECT_EQ(look(0.25f, 0.75f).getRgb(), Rgb(0, 1, 0)) << "moved";
  map->data.uvMapper.get()->data.uvTransform = AffineTm();
  // A filter as wide as the image sees its mean.
  map->data.interpolation = TextureMap::InterpolationMode::Linear;
  map->invalidatePreparation();
  context.dUvw = {1, 1, 0};
  // Red and white have a red part of 1, green and blue have 0, so the mean is 2 / 4.
  EXPECT_NEAR(look(0.1f, 0.9f).r, 0.5f, 0.01f);
}

// Two pixels for each texel, in an image sixteen times as wide as high.
TEST_F(TextureMapTest, StaysSharpWhenItIsNotSquare) {
  Stack<uint8_t> image = makeBitmapFile();
  // Keeps the headers only; the pixels are written anew below.
  image.resize(54);
  image[19] = 1;  // 256 columns
  image[18] = 0;
  image[22] = 16;
  // Black and white columns in turn. A row has 256 * 3 = 768 bytes, which is a multiple of four
  // and needs no filling up.
  for (int i = 0; i < 256 * 16 * 3; ++i) image.push_back(i / 3 % 2 ? 255 : 0);
  map->data.dataSource = makeImage(std::move(image));
  map->data.interpolation = TextureMap::InterpolationMode::Linear;
  // Half a texel in both directions, but 16 times as much in v as in u. A round filter of the
  // larger width would cover 0.03125 * 256 = 8 columns and show grey.
  context.dUvw = {0.5f / 256, 0.5f / 16, 0};
  for (int x = 0; x < 8; ++x) EXPECT_NEAR(look((float(x) + 0.5f) / 256, 0.5f).r, float(x % 2), 0.01f);
}

TEST_F(TextureMapTest, EndsAtItsEdgeWithoutTiling) {
  auto mapper = makeEntity<UvMapper>();
  mapper->data.wrapU = UvMapper::WrapMode::NoTiling;
  map->data.uvMapper = mapper;
  EXPECT_EQ(look(1.25f, 0.25f).a, 0);
  EXPECT_EQ(look(0.75f, 0.25f).a, 1);
  mapper->data.wrapU = UvMapper::WrapMode::Mirror;
  map->invalidatePreparation();
  // Mirrored, 1.25 becomes 0.75, which is green; repeating would give 0.25 and red.
  EXPECT_EQ(look(1.25f, 0.75f).getRgb(), Rgb(0, 1, 0));
}

TEST_F(TextureMapTest, AClampedEdgeTakesNothingFromTheOtherSide) {
  map->data.interpolation = TextureMap::InterpolationMode::Linear;
  // u = 0 is the border between the last column and the first, so linear lookup mixes half green
  // with half red.
  EXPECT_NEAR(look(0, 0.75f).g, 0.5f, 0.01f) << "repeated";
  map->data.uvMapper.get()->data.wrapU = UvMapper::WrapMode::Clamp;
  map->invalidatePreparation();
  EXPECT_EQ(look(0, 0.75f).getRgb(), Rgb(1, 0, 0));
}

TEST_F(TextureMapTest, ReadsAnImageOnceForAllMaps) {
  auto const image = makeEntity<CountedImage>();
  image->copyStateFrom(*makeImage(makeBitmapFile()));
  map->data.dataSource = image;
  auto const other = makeEntity<TextureMap>();
  other->data.dataSource = image;
  // The first opening does not wait, so this works while the pixels are still held back.
  EXPECT_TRUE(map->getTexture().loaded);
  EXPECT_EQ(map->getTexture().width, 2) << "known before the pixels";
  // Has to come before look(), which waits for the pixels here and would never return.
  image->pixelsMayBeRead.count_down();
  look(0.5f, 0.5f);
  other->ensurePrepared();
  EXPECT_EQ(image->count, 2) << "the header, then the pixels";
}

TEST_F(TextureMapTest, IsGreyUntilItsImageIsThereWhenNobodyWaits) {
  auto const image = makeEntity<CountedImage>();
  Stack<uint8_t> bytes = makeBitmapFile();
  // This is the green part of the red texel. The green texel, which is looked at in the end, stays
  // as it was.
  bytes[bytes.size() - 7] = 254;  // or else the cache has it from another test
  image->copyStateFrom(*makeImage(std::move(bytes)));
  map->data.dataSource = image;
  map->showsGreyMeanwhile = true;
  EXPECT_EQ(look(0.25f, 0.75f).getRgb(), Rgb(0.5f, 0.5f, 0.5f));
  EXPECT_EQ(map->getShown(), TextureMap::Shown::Grey);
  image->pixelsMayBeRead.count_down();
  EXPECT_TRUE(map->waitForImage(60000));
  // The map was prepared with grey, so it has to be prepared again to take up the image.
  map->invalidatePreparation();
  EXPECT_EQ(look(0.75f, 0.75f).getRgb(), Rgb(0, 1, 0));
  EXPECT_EQ(map->getShown(), TextureMap::Shown::Image);
}

// A panorama with a sun, an infinite pixel as others write it, and sky around them.
TEST_F(TextureMapTest, KeepsLightThatIsTooBrightForHalfFloats) {
  struct Sky : IImageIterator {
    std::array<float, 4> light;
    Pixel getSize() const override { return {4, 1}; }
    Rgb get(Pixel place, float& alpha) const override { return alpha = 1, MapMath::grey(light[size_t(place.x)]); }
    bool hasAlpha() const override { return false; }
  };
  auto const show = [&](char const* name, std::array<float, 4> const& light) {
    Io::Path const file(String::fromUtf8(testing::TempDir() + name));
    Sky sky;
    sky.light = light;
    saveImage(file, sky, false, {}, {32}, TaskProgress());
    map->data.dataSource = makeEntity<FileDataSource>(file, Optional<StringView>());
    map->invalidatePreparation();
  };
  show("sun.tif", {3e6f, std::numeric_limits<float>::infinity(), 0.2f, 0});
  EXPECT_NEAR(look(0.125f, 0.5f).r, 3e6f, 3e3f);
  // Infinity comes back as 65504, the largest finite half float, so that it cannot spoil a mean.
  EXPECT_NEAR(look(0.375f, 0.5f).r, 65504, 100);
  EXPECT_NEAR(look(0.625f, 0.5f).r, 0.2f, 1e-4f);
  // As wide as the image: the mean.
  map->data.interpolation = TextureMap::InterpolationMode::Linear;
  map->invalidatePreparation();
  context.dUvw = {1, 1, 0};
  // The sum is 3000000 + 65504 + 0.2 + 0, divided by four pixels.
  EXPECT_NEAR(look(0.5f, 0.5f).r, 3065504 / 4.f, 3e3f);
  show("zenith.tif", {2e9f, 0, 0, 0});
  // The filter is still as wide as the image, so this is 2e9 / 4.
  EXPECT_NEAR(look(0.5f, 0.5f).r, 5e8f, 1e6f) << "shared with the next pixels, which are as narrow";
}

// Whoever adds up the pixels of a panorama gets the light that it gives, also where its rows are small rings.
TEST_F(TextureMapTest, SkiesKeepTheLightOfTheirRows) {
  static constexpr int ROWS = 64;
  struct Sky : IImageIterator {
    int bright = 0;
    Pixel getSize() const override { return {4, ROWS}; }
    Rgb get(Pixel place, float& alpha) const override {
      alpha = 1;
      return MapMath::grey(place.y == bright ? 1 : 0);
    }
    bool hasAlpha() const override { return false; }
  } sky;
  map->data.interpolation = TextureMap::InterpolationMode::Linear;
  context.hitType = HitType::Environment;
  // Rows at both poles, where rings are smallest, and one near the horizon.
  for (int const row : {0, 1, 2, 30, ROWS - 1}) {
    sky.bright = row;
    Io::Path const file(String::fromUtf8(testing::TempDir() + "row" + std::to_string(row) + ".tif"));
    saveImage(file, sky, false, {}, {32}, TaskProgress());
    map->data.dataSource = makeEntity<FileDataSource>(file, Optional<StringView>());
    map->invalidatePreparation();
    constexpr int STEPS = 6400;
    double light = 0;
    for (int i = 0; i < STEPS; ++i) {
      float const v = (float(i) + 0.5f) / STEPS;
      context.ray.direction = {std::sin(MapMath::PI * v), std::cos(MapMath::PI * v), 0};
      context.uvw = {0.5f, v, 0};
      map->ensurePrepared();
      // Adds up the light over the angle πv, with the sine as the size of the ring there. 6400
      // steps are 100 for each of the 64 rows.
      light += map->evalColorImpl(context, nullptr).r * std::sin(MapMath::PI * v) / STEPS * MapMath::PI;
    }
    auto const getHeight = [](int row) { return std::cos(M_PI * row / ROWS); };
    // The exact share of a row is the difference of the cosines at its edges: about 0.0012 for row
    // 0 but 0.049 for row 30. Dividing by it makes the tolerance 1% for small rings too.
    EXPECT_NEAR(light / (getHeight(row) - getHeight(row + 1)), 1, 0.01) << row;
  }
}

TEST_F(TextureMapTest, RegionIsCutOutOrFilled) {
  map->data.regionEnabled = true;
  map->data.regionStart = Vector2(0.5f, 0.5f);
  // Cropped, 0.1 becomes 0.5 + 0.1 * 0.5 = 0.55 in both directions.
  EXPECT_EQ(look(0.1f, 0.1f).getRgb(), Rgb(0, 1, 0)) << "cropped to the upper right texel";
  map->data.transformation = TextureMap::Transformation::Place;
  map->invalidatePreparation();
  EXPECT_EQ(look(0.25f, 0.25f).a, 0);
  // Placed, it goes the other way: (0.55 - 0.5) / 0.5 = 0.1, the lower left texel.
  EXPECT_EQ(look(0.55f, 0.55f).getRgb(), Rgb(0, 0, 1)) << "the whole image in the corner";
}

TEST_F(TextureMapTest, NamesTheFileThatIsMissing) {
  map->data.dataSource = makeEntity<FileDataSource>(Io::Path("/nowhere/wood.png"), Optional<StringView>());
  // A missing file gives a transparent colour; the reason is found in the texture's error.
  EXPECT_EQ(look(0.5f, 0.5f).a, 0);
  EXPECT_FALSE(map->getTexture().loaded);
  EXPECT_TRUE(StringView(map->getTexture().error).find(L"/nowhere/wood.png")) << map->getTexture().error.toUtf8();
}

TEST_F(TextureMapTest, RefusesDamagedImages) {
  Stack<uint8_t> const whole = makeBitmapFile();
  Stack<uint8_t> huge = whole;
  // Sets the upper bytes of width and height to 0x7f7f0002, over two billion each and still
  // positive, with pixels for only four texels behind them.
  huge[20] = huge[21] = huge[24] = huge[25] = 0x7f;
  // Nothing, no bitmap, a giant size, an end within the headers at byte 30, and an end within the
  // pixels at byte 60.
  for (Stack<uint8_t> const& bytes : {Stack<uint8_t>(), Stack<uint8_t>{'t', 'e', 'x', 't'}, huge,
                                      Stack<uint8_t>(ArrayView<uint8_t const>(whole.data(), 30)),
                                      Stack<uint8_t>(ArrayView<uint8_t const>(whole.data(), 60))}) {
    map->data.dataSource = makeImage(bytes);
    map->invalidatePreparation();
    EXPECT_EQ(look(0.5f, 0.5f).a, 0) << bytes.size();
    EXPECT_FALSE(map->getTexture().error.empty()) << bytes.size();
  }
}

}
}
