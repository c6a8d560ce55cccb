// The plug-in's own controls, in the panel of a node that has one of each.
#include "cinema/Desktop.h"
#include "cinema/GuiColors.h"
#include "cinema/NodeTypes.h"
#include "cinema/ObjectData.h"
#include "gui/ExtendedDescription.h"
#include "gui/GroupHeaderGui.h"
#include "gui/LinkedFieldGui.h"
#include "support/ObjectPanel.h"
#include "support/RunningPlugin.h"

namespace {

constexpr Int32 TYPE = 1000060;
enum Ids : Int32 { Bloom = 5001, Streaks, Text, Exposure, Tint, Linked };

// What the callback in GetDDescription hands back as the overriding node. A null here means that
// no field is overridden.
BaseObject* gOverriding = nullptr;

struct HeadersData : ObjectData {
  // The description has to be loaded first, because both calls after it rework the entries that
  // are already there. If the resource cannot be loaded, false is returned before Loaded is set.
  Bool GetDDescription(GeListNode* node, Description* description, DESCFLAGS_DESC& flags) override {
    if (!description->LoadDescription(TYPE)) return false;
    Kestal::Nubrix::handleExtendedDescription(description);
    LinkedFieldGui::initializeLinkedFields(
        static_cast<BaseList2D*>(node), *description, [](ContainerWrapper field) -> BaseList2D* {
          return field->GetId() == Exposure && field->GetLink(1, nullptr) ? gOverriding : nullptr;
        });
    flags |= DESCFLAGS_DESC::Loaded;
    return true;
  }
};

class Headers : public ObjectPanel<RunningPlugin> {
 protected:
  // Exposure and the link get their values before showPanel, so the panel starts out with them.
  void SetUp() override {
    RunningPlugin::SetUp();
    makeObject({.type = TYPE,
                .base = NodeType::Object,
                .name = "Headers",
                .alloc = [] { return new HeadersData; },
                .description = "headers"},
               FIXTURES "/res");
    gOverriding = add(Ocamera);
    node->GetDataInstance()->SetFloat(Exposure, 1);
    node->GetDataInstance()->SetLink(Linked, gOverriding);
    showPanel();
  }
  // The pointer is cleared before the base class tears down, so the callback of the still
  // registered type cannot hand out the camera afterwards.
  void TearDown() override {
    gOverriding = nullptr;  // the type stays registered
    RunningPlugin::TearDown();
  }
};

TEST_F(Headers, DrawTheirNamesAndEditTheirValues) {
  for (Int32 const id : {Bloom, Streaks, Text, Exposure, Tint, Linked}) {
    AttributePanel::Row const* const row = panel->Find(id);
    EXPECT_TRUE(row && row->gui) << id << " " << (row ? row->guiId : -1);
    if (!row) continue;
    // Four of the controls draw their names themselves and leave the name of the row empty.
    // Exposure and Tint keep theirs in the row.
    EXPECT_EQ(row->name.IsEmpty(), id == Bloom || id == Streaks || id == Text || id == Linked) << id;
  }
  EXPECT_TRUE(panel->Enter(Bloom, true));
  EXPECT_TRUE(get(Bloom).GetBool());
  EXPECT_TRUE(panel->Enter(Exposure, 0.25));
  EXPECT_EQ(get(Exposure).GetFloat(), 0.25);
  // The node stores the fraction 0.25, while the panel writes it as a percentage.
  EXPECT_EQ(panel->GetText(Exposure), "25 %");
  EXPECT_TRUE(panel->Enter(Tint, Vector(1, 0, 0)));
  EXPECT_TRUE(get(Tint).GetVector() == Vector(1, 0, 0));
  // One step back undoes the last edit, so Tint goes from red to the zero vector it had before.
  EXPECT_TRUE(document->Undo());
  EXPECT_TRUE(get(Tint).GetVector() == Vector());

  // The text has as many lines as it needs.
  Int32 x, y, w, h;
  EXPECT_TRUE(host->PumpUntil([&] { return panel->GetPlace(Text, &x, &y, &w, &h) && h > 30; }, 60000));
  PictureWindows(SOURCE_DIR "/build/windows/headers");
}

TEST_F(Headers, RedrawTheHelpIconWhenItsColoursChange) {
  using Kestal::Nubrix::getHelpIconFromCache;
  BaseBitmap const* const icon = getHelpIconFromCache(false).first;
  EXPECT_EQ(getHelpIconFromCache(false), std::pair(icon, false));
  // The second icon is drawn before the colour changes, so that both are out of date afterwards.
  // The first request then reports a redraw and the request for the other icon does not, so one
  // redraw serves both.
  getHelpIconFromCache(true);
  SetGuiColor(GuiColor::Background, Vector(0, 0, 1));
  EXPECT_TRUE(getHelpIconFromCache(false).second);
  EXPECT_FALSE(getHelpIconFromCache(true).second);
}

}
