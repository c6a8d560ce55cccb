// What the renderer's own shaders do to a picture.
#include "PictureTest.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "cinema/ShaderSampling.h"

namespace Kestal::Nubrix {

// Two grey panels under an exposure; the texture of the second one is kept from it.
TEST_F(PictureTest, TonemapControl) {
  open("tonemapcontrol.json");
  Picture const picture = renderDocument();
  // Blocks 3 and 8 of the same row lie on the first and on the second panel.
  Rgb const exposed = picture.getBlock(3, 4), kept = picture.getBlock(8, 4);
  float const grey = toLinear(0.5f);
  // The bound is loose on purpose of the comparison: the exposure has to brighten clearly, by more
  // than half, while the panel kept from it has to stay within 1 % of the plain grey.
  EXPECT_GT(exposed.g, 1.5f * grey);
  EXPECT_NEAR(kept.g, grey, 0.01f * grey);
}

// Cards side by side, each with a shader over an orange one.
TEST_F(PictureTest, CardsHaveTheColoursOfTheirPreviews) {
  // Each text links "t" once, under the key where that shader takes its input; the loop below
  // gives the name a number.
  char const* const SHADERS[] = {
      R"("type": 1039043, "params": {"11701": [0.2, 0.5, 0.9], "11702": {"link": "t"}, "11704": 0.4, "11709": true})",
      R"("type": 1057236, "params": {"23002": 5, "23003": 0.7, "23011": [0.1, 0.6, 0.3], "23022": {"link": "t"}})",
      R"("type": 1038518, "params": {"11601": {"link": "t"}, "11607": 0.3, "11604": 1.2, "11611": true})",
      R"("type": 1040816, "params": {"11650": {"link": "t"}})",
      R"("type": 1035405, "params": {"11312": true, "11317": true, "11321": {"link": "t"}})",
      R"("type": 1052988, "params": {"24110": true, "24111": {"link": "t"}})",
      R"("type": 1052989, "params": {"25011": 1, "25102": {"link": "t"}})"};
  std::string materials, objects;
  // There are 7 shaders, so a card is 280 / 7 = 40 wide and the row reaches from -140 to 140. Card
  // 3 lies from -20 to 20.
  constexpr int COUNT = std::size(SHADERS), CARD_WIDTH = 280 / COUNT;
  for (int i = 0; i < COUNT; ++i) {
    std::string const id = "\"m" + std::to_string(i) + "\"", left = std::to_string(CARD_WIDTH * i - 140),
                      right = std::to_string(CARD_WIDTH * (i + 1) - 140);
    std::string shader = SHADERS[i];
    // The search includes the quotes, so the t of "type" is not met. A text without "t" would make
    // replace throw, because find then returns npos.
    shader.replace(shader.find("\"t\""), 3, "\"t" + std::to_string(i) + "\"");
    materials += (i ? ", " : "") + std::string(R"({"id": )") + id +
                 R"(, "type": 1032100, "params": {"4101": false, "4105": true, "4702": {"link": "s)" +
                 std::to_string(i) + R"("}}, "shaders": [{"id": "s)" + std::to_string(i) + "\", " + shader +
                 R"(, "shaders": [{"type": 5832, "id": "t)" + std::to_string(i) +
                 R"(", "params": {"1000": [0.8, 0.4, 0.1]}}]}]})";
    objects += R"({"type": 5100, "points": [[)" + left + ", -90, 0], [" + left + ", 90, 0], [" + right + ", 90, 0], [" +
               right + R"(, -90, 0]], "polygons": [[0, 1, 2, 3]], "tags": [{"type": 5616, "material": )" + id + "}]}, ";
  }
  ::String error;
  document = ParseDocument((R"({ "cinema": 1, "materials": [)" + materials + R"(], "objects": [)" + objects +
                            R"({"id": "cam", "type": 5103, "pos": [0, 0, -300]}], "camera": "cam",
      "render": [{"active": true, "params": {"5300": 1030480}, "videoPosts": [{"type": 1030480, "params": {"2501": 4}}]}]})")
                               .c_str(),
                           &error);
  ASSERT_TRUE(document) << error.ToUtf8();

  Picture const picture = renderDocument();
  BaseMaterial* material = document->GetFirstMaterial();
  // The materials come in the order of the shaders, so one index serves the shader, its material
  // and its card.
  for (int i = 0; i < COUNT; ++i, material = material->GetNext()) {
    SCOPED_TRACE(SHADERS[i]);
    BaseShader* const shader = material->GetFirstShader();
    // Sample may be called just between InitRender and FreeRender, so a failure here has to end
    // the test.
    ASSERT_EQ(shader->InitRender(InitRenderStruct(document)), InitRenderResult::Ok);
    // Sampled at the origin with zeroed data. The texture below is one even colour, so the place
    // does not matter to it.
    ChannelData data{};
    ::Vector const preview = shader->Sample(&data);
    shader->FreeRender();
    // Aims at the middle of the card: with 7 cards the columns are at 1/14, 3/14 and so on of the
    // width, and card 3 is at half of it.
    float const* const seen = picture.at(WIDTH * (2 * i + 1) / (2 * COUNT), HEIGHT / 2);
    EXPECT_NEAR(seen[0], preview.x, 0.003);
    EXPECT_NEAR(seen[1], preview.y, 0.003);
    EXPECT_NEAR(seen[2], preview.z, 0.003);
  }
  if (std::getenv("PICTURE_FOLDER")) save(picture, "shown");
}

}
