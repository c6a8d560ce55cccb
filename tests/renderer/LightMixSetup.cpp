// The set-up that makes the passes of a light mix from a document's lights.
#include "PassListTest.h"
#include "gui/multipass/passes/LightSelectParameters.h"
#include "nubrixui/UiScript.h"

using namespace Kestal::Nubrix;
using namespace Kestal::Nubrix::Multipass;

namespace {

// The name doubles as the id, which is how the instance in the test links to "Lamp". Name and
// children go in as they are, so a name must hold no quotes, and children must be whole JSON nodes
// parted by commas.
std::string makeNode(int type, std::string const& name, std::string const& children = "") {
  return R"({ "type": )" + std::to_string(type) + R"(, "name": ")" + name + R"(", "id": ")" + name +
         R"(", "children": [)" + children + "] }";
}
std::string makeLight(std::string const& name) { return makeNode(1032104, name); }
std::string makeNull(std::string const& name, std::string const& children) { return makeNode(5140, name, children); }

class LightMixSetup : public PassListTest {
 protected:
  using Mode = ILightMixSetup::GroupingMode;
  using Options = ILightMixSetup::Options;

  // "Desk[Desk]+": the list of its sources, a plus when their children count.
  std::string describePasses() {
    std::string text;
    // Goes from sibling to sibling, so a pass inside a folder, such as "Old", does not show in the
    // text.
    for (GeListNode* node = getPasses(*document)->GetFirst(); node; node = node->GetNext()) {
      auto& pass = static_cast<BaseList2D&>(*node);
      BaseContainer const& c = *pass.GetDataInstance();
      text += (text.empty() ? "" : ", ") + pass.GetName().ToUtf8();
      constexpr Int32 NODE_LIST = 1009290;
      auto const* const sources =
          static_cast<InExcludeData const*>(c.FindCustomData(LightSelectParameter::Sources, NODE_LIST));
      // A pass without a source list adds its bare name, as "Mine" and "Folder" do.
      if (!sources) continue;
      text += "[";
      for (Int32 i = 0; i < sources->GetCount(); ++i)
        text += (i ? " " : "") + sources->ObjectFromIndex(document, i)->GetName().ToUtf8();
      text += c.GetBool(LightSelectParameter::WithChildren) ? "]+" : "]";
    }
    return text;
  }
  void pressSetup() { document->UserPressButton(getHook(*document), PassListParameter::LightMixSetup); }
};

}

TEST_F(LightMixSetup, GroupsLightsAsAskedFor) {
  // House holds no light directly, so Hierarchy goes down to Hall and Room. Desk holds f itself
  // and becomes one pass that takes in d and e from below it. Empty gets no pass, and the light
  // within Ring is listed under Ring.
  std::string const objects =
      R"({ "type": 5103, "id": "cam" }, )" + makeLight("Lamp") + ", " +
      makeNull("House",
               makeNull("Hall", makeLight("a") + ", " + makeLight("b")) + ", " + makeNull("Room", makeLight("c"))) +
      ", " +
      makeNull("Desk", makeNull("Drawer", makeNull("Left", makeLight("d")) + ", " + makeNull("Right", makeLight("e"))) +
                           ", " + makeLight("f")) +
      R"(, { "type": 5126, "name": "Copy", "params": { "1001": { "link": "Lamp" } } }, )" + makeNull("Empty", "") +
      ", " + makeNode(Oarray, "Ring", makeNull("Inner", makeLight("g")));
  // The layers are as many as the passes a mode makes. EachLight puts Copy with the Lamp it shows,
  // which gives 8; EachSource parts the two, which gives 9.
  struct {
    Mode mode;
    int layers;
    char const* passes;
  } const CASES[] = {
      {Mode::EachLight, 8, "Lamp[Lamp Copy], a[a], b[b], c[c], d[d], e[e], f[f], Ring[Ring]"},
      {Mode::Hierarchy, 6, "Lamp[Lamp]+, Hall[Hall]+, Room[Room]+, Desk[Desk]+, Copy[Copy]+, Ring[Ring]+"},
      {Mode::EachSource, 9, "Lamp[Lamp], a[a], b[b], c[c], d[d], e[e], f[f], Copy[Copy], Ring[Ring]"},
  };
  parse(R"("hooks": [{ "type": 1037467, "params": { "10000": false }, "lists": { "CMultipass": [
             { "type": 1033780, "name": "Mine", "params": { "10101": 23 } },
             { "type": 1033780, "name": "Folder", "params": { "10101": 999 }, "children": [
               { "type": 1033780, "name": "Old", "params": { "10101": 24 } } ] } ] } }],
           "render": [{ "params": { "5300": 1030480, "5008": 1920, "5009": 1080 } }])",
        objects);
  document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0));
  // Both the cancelled press and the undos at the end must lead back to this state.
  std::string const before = describe(*document);

  UiScript& user = UiScript::get();
  user.takeLightMixShown();
  // No answer has been arranged yet, which counts as cancelling.
  pressSetup();
  EXPECT_EQ(describe(*document), before) << "cancelled";
  for (auto const& test : CASES) {
    SCOPED_TRACE(test.passes);
    // Drops what earlier presses showed, so that the count below is that of this press alone.
    user.takeLightMixShown();
    user.answerLightMix(test.mode, Options::ThirdImage);
    pressSetup();
    // The passes of the mode before must be gone, while the two that were there from the start
    // stay in front.
    EXPECT_EQ(describePasses(), std::string("Mine, Folder, ") + test.passes);
    EXPECT_TRUE(getHook(*document)->GetDataInstance()->GetBool(PassListParameter::Enabled)) << "they are rendered";
    EXPECT_TRUE(
        static_cast<BaseList2D*>(getPasses(*document)->GetLast())->GetDataInstance()->GetBool(PassParameter::Denoise));
    auto const shown = user.takeLightMixShown();
    ASSERT_EQ(shown.size(), 1);
    EXPECT_TRUE(shown[0].hadElements);
    EXPECT_EQ(shown[0].layers, test.layers);
    // That is 99,532,800 bytes in each mode: the size follows the resolution in the render
    // settings, not the number of layers.
    EXPECT_EQ(shown[0].bytes, 3 * 1920 * 1080 * 16);
  }
  // Whatever one press changes must lie in a single undo step, or three undos would not lead back
  // from three presses.
  for (size_t i = 0; i < std::size(CASES); ++i) EXPECT_TRUE(document->Undo());
  EXPECT_EQ(describe(*document), before);
}
