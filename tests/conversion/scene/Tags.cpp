// What conversions know of tags, and what becomes of them.
#include "cinema/Console.h"
#include "conversion/scene/ConversionTest.h"
#include "conversion/scene/definitions/tags/CinemaCompositingTag.h"
#include "conversion/scene/definitions/tags/CinemaTargetTag.h"
#include "conversion/scene/definitions/tags/CinemaTextureTag.h"
#include "conversion/scene/definitions/tags/NubrixCompositingTag.h"
#include "conversion/scene/definitions/tags/NubrixSkyTag.h"
#include "conversion/scene/definitions/tags/TarvCompositingTag.h"
#include "conversion/scene/definitions/tags/TarvLightTag.h"

using namespace Conversion::Tags;

namespace {
class ForeignTags : public ConversionTest {};
}

// Each call yields the ids in which the two sides differ, so an empty set means that no parameter
// of the tag differs. A new parameter with another default shows up here as its id.
TEST_F(ForeignTags, HaveTheValuesOfNewNodes) {
  using Ids = std::set<Int32>;
  EXPECT_EQ(getDifferences<Tarv::LightTag>(), Ids{});
  EXPECT_EQ(getDifferences<Cinema::TextureTag>(), Ids{});
  EXPECT_EQ(getDifferences<Cinema::TargetTag>(), Ids{});
  EXPECT_EQ(getDifferences<Nubrix::CompositingTag>(), Ids{});
  EXPECT_EQ(getDifferences<Nubrix::SkyTag>(), Ids{});
  EXPECT_EQ(getDifferences<Tarv::CompositingTag>(), Ids{});
  EXPECT_EQ(getDifferences<Cinema::CompositingTag>(), Ids{});
}

// Of lamps. On other objects they do nothing, which is said.
TEST_F(ForeignTags, ForCompositingBecomeTheHosts) {
  // Lines from earlier work would satisfy the search below, so the console starts empty.
  ClearConsole();
  open(R"("objects": [{ "type": 5159, "name": "cube", "tags": [{ "type": 1021738, "name": "matte" }] },
                      { "type": 5102, "name": "lamp", "tags": [
            { "type": 1021738, "params": { "1100": false, "1550": false, "1103": false, "1130": true,
                                           "1134": [0.2, 0.4, 0.6] } },
            { "type": 5613 }] }])");
  convert();
  EXPECT_TRUE(std::ranges::any_of(GetConsole(), [](::String const& line) {
    return line.ToUtf8().find("Left as they are: \"matte\" of \"cube\"") != std::string::npos;
  }));
  // The compositing tag has to stay ahead of the display tag that followed it in the scene, so its
  // place in the list is checked along with its type.
  BaseTag* const tag = findObject("lamp")->GetFirstTag();
  // Stops the test here, because the lines below wrap the node as a compositing tag.
  ASSERT_EQ(tag->GetType(), NodeType::CompositingTag);
  EXPECT_EQ(tag->GetNext()->GetType(), NodeType::DisplayTag);
  Cinema::CompositingTag converted(*tag);
  converted.load();
  // The scene sets three switches to false, and exactly these three have to be off. The next three
  // were never set and have to be on, which catches a switch that lands in the wrong place.
  EXPECT_FALSE(converted.visible.toCamera || converted.visible.receivesShadows || converted.visible.inReflections);
  EXPECT_TRUE(converted.visible.castsShadows && converted.visible.toOthers && converted.visible.throughRefractions);
  EXPECT_TRUE(converted.visible.hasColor);
  EXPECT_EQ(converted.visible.color.get(), Vector(0.2, 0.4, 0.6));
}
