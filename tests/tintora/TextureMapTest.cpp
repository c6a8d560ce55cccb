#include <gtest/gtest.h>

#include "tintora/TextureMap.h"
#include "tintora/testing/FixedShadeContext.h"

namespace Kestal {
namespace {

// Two by two bytes: red and green in the upper row, blue and white in the lower one.
EntityHolder<IDataSource> makeImage() {
  std::string text = "P6\n2 2\n255\n";
  Stack<uint8_t> bytes;
  for (char c : text) bytes.push_back(uint8_t(c));
  for (int v : {255, 0, 0, 0, 255, 0, 0, 0, 255, 255, 255, 255}) bytes.push_back(uint8_t(v));
  return makeEntity<MemoryDataSource>(std::move(bytes), Optional<StringView>());
}

class TextureMapTest : public testing::Test {
 protected:
  TextureMapTest() {
    map->data.dataSource = makeImage();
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
  EXPECT_EQ(look(0.25f, 0.75f).getRgb(), Rgb(1, 0, 0));
  EXPECT_EQ(look(0.75f, 0.75f).getRgb(), Rgb(0, 1, 0));
  EXPECT_EQ(look(0.25f, 0.25f).getRgb(), Rgb(0, 0, 1));
  EXPECT_EQ(look(1.25f, -0.75f).getRgb(), Rgb(0, 0, 1)) << "repeated";
  // A filter as wide as the image sees its mean.
  map->data.interpolation = TextureMap::InterpolationMode::Linear;
  map->invalidatePreparation();
  context.dUvw = {1, 1, 0};
  EXPECT_NEAR(look(0.1f, 0.9f).r, 0.5f, 0.01f);
}

TEST_F(TextureMapTest, EndsAtItsEdgeWithoutTiling) {
  auto mapper = makeEntity<UvMapper>();
  mapper->data.wrapU = UvMapper::WrapMode::NoTiling;
  map->data.uvMapper = mapper;
  EXPECT_EQ(look(1.25f, 0.25f).a, 0);
  EXPECT_EQ(look(0.75f, 0.25f).a, 1);
  mapper->data.wrapU = UvMapper::WrapMode::Mirror;
  map->invalidatePreparation();
  EXPECT_EQ(look(1.25f, 0.75f).getRgb(), Rgb(0, 1, 0));
}

TEST_F(TextureMapTest, RegionIsCutOutOrFilled) {
  map->data.regionEnabled = true;
  map->data.regionStart = Vector2(0.5f, 0.5f);
  EXPECT_EQ(look(0.1f, 0.1f).getRgb(), Rgb(0, 1, 0)) << "cropped to the upper right texel";
  map->data.transformation = TextureMap::Transformation::Place;
  map->invalidatePreparation();
  EXPECT_EQ(look(0.25f, 0.25f).a, 0);
  EXPECT_EQ(look(0.55f, 0.55f).getRgb(), Rgb(0, 0, 1)) << "the whole image in the corner";
}

TEST_F(TextureMapTest, NamesTheFileThatIsMissing) {
  map->data.dataSource = makeEntity<FileDataSource>(Io::Path("/nowhere/wood.png"), Optional<StringView>());
  EXPECT_EQ(look(0.5f, 0.5f).a, 0);
  EXPECT_FALSE(map->getTexture().loaded);
  EXPECT_TRUE(StringView(map->getTexture().error).find(L"/nowhere/wood.png")) << map->getTexture().error.toUtf8();
}

TEST_F(TextureMapTest, RefusesDamagedImages) {
  std::string const texts[] = {"", "P6\n9999999 9999999\n255\n", "P6\n64 64\n255\nshort", "not an image at all"};
  for (std::string const& text : texts) {
    Stack<uint8_t> bytes;
    for (char c : text) bytes.push_back(uint8_t(c));
    map->data.dataSource = makeEntity<MemoryDataSource>(std::move(bytes), Optional<StringView>());
    map->invalidatePreparation();
    EXPECT_EQ(look(0.5f, 0.5f).a, 0) << text;
    EXPECT_FALSE(map->getTexture().error.empty()) << text;
  }
}

}
}
