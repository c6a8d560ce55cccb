// Tarv's lights that are no more than the host's own.
#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/NodeTypes.h"
#include "conversion/scene/ConversionTest.h"

namespace {
// Converts lights that carry Tarv's tag and looks at what is left of them. Plain kinds become
// lights of the host and lose only that tag, while an ambient one stays as it was and is reported.
class ForeignLights : public ConversionTest {};
}

TEST_F(ForeignLights, PlainOnesAreTheHostsOwnWithoutTheirTag) {
  // Kinds 0 and 1 are expected as OMNI, 2 and 4 as PARALLEL.
  constexpr Int32 KIND = 90002, OMNI = 0, PARALLEL = 4;
  for (int const kind : {0, 1, 2, 4}) {
    SCOPED_TRACE(kind);
    open(R"("objects": [{ "type": 5102, "name": "lamp", "tags": [
              { "type": 1020441, "params": { "1095": )" +
         std::to_string(kind) + R"(, "1011": false } }, { "type": 5613 }] }])");
    convert();
    // The tag had made these parallel.
    EXPECT_EQ(findObject("lamp")->GetDataInstance()->GetInt32(KIND), kind < 2 ? OMNI : PARALLEL);
    // The display tag was second in the list, so finding it first and alone shows that just the
    // one before it went.
    BaseTag const* const remaining = findObject("lamp")->GetFirstTag();
    ASSERT_TRUE(remaining);
    EXPECT_EQ(remaining->GetType(), NodeType::DisplayTag);
    EXPECT_FALSE(remaining->GetNext());
  }
}

TEST_F(ForeignLights, AmbientOnesStayAndAreNamed) {
  open(R"("objects": [{ "type": 5102, "name": "glow", "tags": [{ "type": 1020441, "params": { "1095": 5 } }] }])");
  ClearConsole();
  SceneConverter::convertScene(*document, SceneConverter::ConversionType::Objects, {}, false);
  // The tag is still there, so the light was not converted halfway.
  EXPECT_TRUE(findObject("glow")->GetFirstTag());
  auto const lines = takeLines();
  // One line, and it has to name the object so that a user can find it.
  ASSERT_EQ(lines.size(), 1u);
  EXPECT_NE(lines[0].find("glow"), std::string::npos) << lines[0];
}
