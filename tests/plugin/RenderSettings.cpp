/*
 * Checks the settings node of the renderer as the host's dialog would use it: its defaults, which
 * fields are shown or enabled, how switches exclude each other, and how it marks or replaces
 * materials. Values are read from and written to the node's container, while visibility comes from
 * a description that the node fills on request. That description is a snapshot, so a test has to
 * ask for it again after it has changed values.
 */
#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/Description.h"
#include "cinema/DocumentFile.h"
#include "cinema/NodeMessages.h"
#include "cinema/RenderData.h"
#include "renderer/utils/RenderSettingIds.h"
#include "support/RunningPlugin.h"

namespace {

// The renderer's node in the settings of a document with one material.
class RenderSettings : public RunningPlugin {
 protected:
  void SetUp() override {
    RunningPlugin::SetUp();
    document = ParseDocument(R"({ "cinema": 1, "materials": [{ "type": 1032100, "name": "Sky" }],
        "render": [{ "active": true, "params": { "5300": 1030480 }, "videoPosts": [{ "type": 1030480 }] }] })");
    ASSERT_TRUE(document);
    // The node belongs to the document and is freed with it, so it must not be used after that.
    node = document->GetActiveRenderData()->GetFirstVideoPost();
  }
  void TearDown() override {
    // The document goes first, while the plug-in that made its nodes is still running.
    BaseDocument::Free(document);
    RunningPlugin::TearDown();
  }

  BaseContainer* getEntry(Int32 id) { return description.GetParameterI(DescID(id)); }
  // An ID that the description lacks counts as hidden, too.
  bool isShown(Int32 id) { return getEntry(id) && !getEntry(id)->GetBool(DESC_HIDE); }
  // Asks the node itself with its present value, so unlike visibility this needs no fresh
  // description.
  bool isEnabled(Int32 id) {
    return node->GetEnabling(DescID(id), node->GetData().GetData(id), DESCFLAGS_ENABLE(0), nullptr);
  }

  BaseDocument* document = nullptr;
  BaseVideoPost* node = nullptr;
  Description description;
};

}

TEST_F(RenderSettings, HaveTheirDefaults) {
  constexpr struct {
    Int32 id;
    // All defaults are compared as floating point, so that switches, whole numbers and fractions
    // fit in one table.
    double value;
  } DEFAULTS[] = {{2145, 2},  {2146, 4},  {2141, 42},  {2142, 4},  {2133, 2}, {2501, 0}, {2302, 16},
                  {2303, 50}, {2304, 35}, {2313, 100}, {0, 1},     {2314, 6}, {2324, 4}, {3003, 1},
                  {3004, 1},  {3008, 1},  {3009, 1},   {3013, 1},  {3014, 1}, {3018, 1}, {3019, 1},
                  {2513, 1},  {2514, 1},  {2621, 1},   {2415, 0},  {2135, 1}, {2161, 1}, {2712, 1},
                  {2220, 1},  {2801, 1},  {2803, 5},   {2804, 64}, {2961, 0}, {2921, 1}, {2971, 1},
                  {2169, 1},  {2973, 1},  {2974, 0},   {2925, 1},  {2911, 2}, {2480, 1}, {2240, 1}};
  ASSERT_TRUE(node->GetDescription(&description));
  BaseContainer const values = node->GetData();
  for (auto const& [id, value] : DEFAULTS) {
    EXPECT_TRUE(getEntry(id)) << id;
    EXPECT_EQ(values.GetData(id).GetFloat(), value) << id;
  }
  EXPECT_EQ(values.GetString(2127).ToUtf8().substr(0, 1), "D");

  // What the core takes from the node can be edited, within bounds that hold the default.
  for (auto const& [coreId, id] : Kestal::Nubrix::RENDER_SETTINGS_IDS) {
    // Must end the test, since the lines below use the entry without another look.
    ASSERT_TRUE(getEntry(id)) << id;
    GeData const &value = values.GetData(id), &minimum = getEntry(id)->GetData(DescKey::Minimum);
    EXPECT_NE(value.GetType(), DataType::None) << id;
    // Entries that state no minimum have no lower bound to compare with.
    if (minimum.GetType() != DataType::None) { EXPECT_LE(minimum.GetFloat(), value.GetFloat()) << id; }
  }
}

TEST_F(RenderSettings, ShowWhatApplies) {
  struct Case {
    // Pairs of ID and value, set on top of the defaults. The lists name only fields worth checking
    // in that case, not the whole state.
    std::vector<std::pair<Int32, Int32>> values;
    std::vector<Int32> shown, hidden, enabled, disabled;
  };
  // The first case changes nothing and shows the defaults. Some cases differ in one value to show
  // what it depends on: 5 in 2142 brings up 2416 while 2141 is 1, but with 2141 at 4 the field
  // 2142 is disabled and 2414 is shown instead.
  Case const cases[] = {
      {{}, {2400, 2414}, {2416, 2900, 2986, 2314, 2320, 2451, 2470, 3020, 2159}, {2141, 2145, 2146}, {2142, 2512}},
      {{{2133, 1}}, {}, {2400}, {}, {2141, 2142, 2143, 2145, 2146, 2153, 2941, 2943}},
      {{{2146, 5}}, {2400, 2416}, {2414}, {}, {}},
      {{{2145, 3}, {2146, 5}}, {}, {2400}, {2145}, {2146}},
      {{{2141, 4}, {2142, 5}}, {2414}, {2416}, {}, {2142, 2145, 2146}},
      {{{2141, 1}, {2142, 5}}, {2416}, {2414}, {2142}, {}},
      {{{2511, 1}, {2317, 1}, {2460, 1}}, {2986, 2314, 2315, 2470, 2480}, {2320, 2451}, {2513}, {}},
      {{{2317, 2}, {2460, 4}}, {2320, 2451}, {2314, 2315, 2470, 2480}, {}, {}},
      {{{2261, 2}, {2123, 7}, {2801, 2}, {2203, 1}}, {}, {}, {2262, 2263, 2803, 2202}, {2124}},
      {{{2261, 3}, {2123, 1}, {2620, 1}, {2323, 1}}, {}, {}, {2124, 2325}, {2262, 2263, 2603, 2803}},
  };
  for (Case const& c : cases) {
    // Put back at the end of the pass, so no case builds on the values of the one before.
    BaseContainer const former = node->GetData();
    for (auto const& [id, value] : c.values) node->GetDataInstance()->SetInt32(id, value);
    ASSERT_TRUE(node->GetDescription(&description));
    // The index of the case for messages; it works because c refers to the array's own element.
    auto const number = &c - cases;
    for (Int32 id : c.shown) EXPECT_TRUE(isShown(id)) << number << ": " << id;
    for (Int32 id : c.hidden) EXPECT_FALSE(isShown(id)) << number << ": " << id;
    for (Int32 id : c.enabled) EXPECT_TRUE(isEnabled(id)) << number << ": " << id;
    for (Int32 id : c.disabled) EXPECT_FALSE(isEnabled(id)) << number << ": " << id;
    *node->GetDataInstance() = former;
  }

  // The link alone makes 3020 appear, which the first case above expects to be hidden.
  node->GetDataInstance()->SetLink(2193, document->GetFirstMaterial());
  ASSERT_TRUE(node->GetDescription(&description));
  EXPECT_TRUE(isShown(3020));
  BaseContainer const* const solvers = getEntry(2941)->FindContainer(DescKey::Choices);
  ASSERT_TRUE(solvers);
  EXPECT_EQ(solvers->GetString(6).ToUtf8(), "GroupNew");
}

TEST_F(RenderSettings, OneOfTwoSwitchesIsOn) {
  BaseContainer& c = *node->GetDataInstance();
  // Each pair is tried in both directions, so the second step has to clear what the first has
  // switched on.
  for (auto [set, cleared] : {std::pair{1, 0}, {0, 1}, {2162, 2161}, {2161, 2162}, {2620, 2621}, {2621, 2620}}) {
    // Goes through the node instead of its container, because only then can the node adjust the
    // other switch.
    node->SetParameter(DescID(set), GeData(Int32(1)));
    EXPECT_TRUE(c.GetBool(set) && !c.GetBool(cleared)) << set;
  }
  // This one is written straight into the container as a starting point. Setting 2646 to 0 through
  // the node must then turn the 1 into a 2.
  c.SetInt32(2637, 1);
  node->SetParameter(DescID(2646), GeData(Int32(0)));
  EXPECT_EQ(c.GetInt32(2637), 2);
}

TEST_F(RenderSettings, MaterialsInUseAreMarkedAndReplaced) {
  BaseMaterial* const sky = document->GetFirstMaterial();
  node->GetDataInstance()->SetLink(2193, sky);
  // Without data the message asks the node to mark the materials that it links to.
  node->Message(NodeMessage::MarkMaterials, nullptr);
  EXPECT_TRUE(sky->HasBits(NodeBit::Marked));

  BaseMaterial* const other = BaseMaterial::Alloc(1032100);
  // From here on the document owns the material, and the link below is resolved within that
  // document.
  document->InsertMaterial(other);
  // The old material comes first, then the one that takes its place.
  MarkMaterials replacement{sky, other};
  node->Message(NodeMessage::MarkMaterials, &replacement);
  EXPECT_EQ(node->GetDataInstance()->GetLink(2193, document), other);
}
