// Descriptions and texts read from a res folder.
#include <gtest/gtest.h>

#include "cinema/AtomArray.h"
#include "cinema/BaseObject.h"
#include "cinema/CustomData.h"
#include "cinema/Description.h"
#include "cinema/GeResource.h"
#include "cinema/GuiTypes.h"
#include "cinema/NodeRegistry.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/Resources.h"

namespace {

constexpr Int32 kLamp = 9990002;

class Descriptions : public testing::Test {
 protected:
  // Runs once before the first test, so the folder and the Lamp type are registered a single time
  // for the suite. Tests that allocate kLamp depend on it.
  static void SetUpTestSuite() {
    ASSERT_TRUE(AddResourceFolder(FIXTURES "/res"));
    RegisterNodeType({.type = kLamp, .base = NodeType::Object, .name = "Lamp", .description = "lamp"});
  }
  // Collects the first level of the ids in browsing order, duplicates included.
  static std::vector<Int32> IdsOf(Description& description) {
    std::vector<Int32> ids;
    BaseContainer* entry = nullptr;
    DescID id, group;
    for (description.BrowseInit(); description.GetNext(&entry, id, group);) ids.push_back(id[0].id);
    return ids;
  }
};

}  // namespace

TEST_F(Descriptions, HoldWhatTheFileSays) {
  AutoAlloc<Description> description;
  ASSERT_TRUE(description->LoadDescription("lamp"));
  // Order counts as well as content: 401 stays in front though it is replaced, and group 500 comes
  // before 501.
  EXPECT_EQ(IdsOf(*description), (std::vector<Int32>{401, 402, 0, 500, 501, 502, 503, 504, 505, 1101, 1102, 700}));
  EXPECT_EQ(description->GetParameterI(1000491)->GetString(999), "lamp");

  BaseContainer const& radius = *description->GetParameterI(501);
  EXPECT_EQ(radius.GetString(DescKey::Name), "Radius");
  EXPECT_EQ(radius.GetType(DESC_DEFAULT), DataType::Real);  // as the parameter, not as the file
  EXPECT_EQ(radius.GetFloat(DESC_DEFAULT), 25);
  EXPECT_EQ(radius.GetFloat(DESC_MAXSLIDER), 1000);
  EXPECT_EQ(radius.GetInt32(DescKey::Gui), GuiId::RealSlider);
  EXPECT_EQ(description->GetParameterI(502)->FindContainer(DescKey::Choices)->GetString(1), "Sector");
  EXPECT_EQ(description->GetParameterI(504)->GetString(9998), "Tab");
  EXPECT_TRUE(description->GetParameterI(504)->GetBool(DescKey::TakesShaders));
  EXPECT_EQ(description->GetParameterI(401)->GetVector(DESC_DEFAULT), Vector(1, 0.5, 0));  // replaced in place

  // Holds a bare number; CompleteId fills in the data type within the same object.
  DescID id(401);
  EXPECT_TRUE(description->CompleteId(id));
  EXPECT_EQ(id[0].dataType, DataType::Colour);

  // the same entries once more, under other ids
  BaseContainer const& second = *description->GetParameterI(1102);
  EXPECT_EQ(second.GetString(DescKey::Name), "Second on");
  // The copied entry must point to 1101, its neighbour in the copy, and not to the entry it was
  // copied from.
  auto const* const switched = static_cast<DescIDData*>(second.FindCustomData(DescKey::Switches, 1000486));
  ASSERT_TRUE(switched);
  EXPECT_EQ(switched->id[0].id, 1101);

  Int32 found = 0;
  EXPECT_TRUE(FindSymbol("TEST_RADIUS", found));
  EXPECT_EQ(found, 501);
  EXPECT_FALSE(description->LoadDescription("nothing"));
}

TEST_F(Descriptions, OfANodeStartWithItsFamily) {
  BaseObject* lamp = BaseObject::Alloc(kLamp);
  AutoAlloc<Description> description;
  ASSERT_TRUE(lamp->GetDescription(description));
  // 900 is not among the ids that HoldWhatTheFileSays finds in the lamp file, so it has to come
  // from the object type that Lamp is based on.
  EXPECT_NE(description->GetParameterI(900), nullptr);
  DescID id(402);
  ASSERT_TRUE(description->CompleteId(id));
  EXPECT_EQ(id[0].creator, kLamp);

  // one parameter with the groups around it
  AutoAlloc<Description> single;
  // Must be set before GetDescription, which then leaves out the neighbour 502 and the object's
  // own 900.
  single->SetSingleId(501);
  ASSERT_TRUE(lamp->GetDescription(single));
  EXPECT_NE(single->GetParameterI(501), nullptr);
  EXPECT_EQ(single->GetParameterI(502), nullptr);
  EXPECT_EQ(single->GetParameterI(900), nullptr);

  // several nodes: what they share
  BaseObject* null = BaseObject::Alloc(Onull);
  AutoAlloc<AtomArray> both;
  both->Append(lamp);
  both->Append(null);
  // Loaded into the description that still held the lamp: 501 must vanish since the null object
  // lacks it, while 900 is common to both.
  ASSERT_TRUE(description->LoadNodes(*both, {}));
  EXPECT_NE(description->GetParameterI(900), nullptr);
  EXPECT_EQ(description->GetParameterI(501), nullptr);
  BaseObject::Free(lamp);
  BaseObject::Free(null);
}

TEST_F(Descriptions, OfOneCallerAreHisOwn) {
  AutoAlloc<Description> mine, other;
  ASSERT_TRUE(mine->LoadDescription("lamp"));
  mine->GetParameterI(501)->SetBool(DESC_HIDE, true);
  mine->AddParameter(DescID({600, DataType::Real}), Description::GetDefaults(DataType::Real), 500);
  // Loaded after the edits: if callers shared one description, the hidden 501 and the new 600
  // would show up here.
  ASSERT_TRUE(other->LoadDescription("lamp"));
  EXPECT_FALSE(other->GetParameterI(501)->GetBool(DESC_HIDE));
  EXPECT_EQ(other->GetParameterI(600), nullptr);

  Description::Entry* group = mine->GetFirstEntry();
  while (group && group->id[0].id != 500) group = group->GetNext();
  // The walk above ends at null if 500 is missing, and GetDown needs an entry.
  ASSERT_NE(group, nullptr);
  Description::Entry* last = group->GetDown();
  while (last->GetNext()) last = last->GetNext();
  // AddParameter was given 500 as the group, and a new entry goes behind those already in it.
  EXPECT_EQ(last->id[0].id, 600);
}

TEST_F(Descriptions, ComeWithTexts) {
  EXPECT_EQ(GeLoadString(9990002), "Lamp");
  // Arguments are put in as they are: braces within them are not taken for further placeholders.
  EXPECT_EQ(GeLoadString(9990003, "{1}", "the {scene}"), "Delete {1} in the {scene}?");
  EXPECT_EQ(GeLoadString(9990004), "");
  EXPECT_EQ(LoadSymbolString("TEST_MENU"), "Lamps");
}

TEST_F(Descriptions, NameTheirFaults) {
  EXPECT_TRUE(CheckResources(FIXTURES "/res", true).empty());
  std::string const folder = FIXTURES "/broken/";
  // The list is compared place by place, so the order of the report is fixed too: texts before
  // descriptions, then by file name.
  std::vector<String> const expected = {
      (folder + "strings/b.json, line 2: \"2\" is already in a.json").c_str(),
      (folder + "descriptions/circle.json, line 1: \"circle\" cannot be included").c_str(),
      (folder + "descriptions/overlap.json, line 3: id 2 is used twice").c_str(),
      (folder + "descriptions/twice.json, line 3: id 1 is used twice").c_str(),
      (folder + "descriptions/unfit.json, line 2: \"default\" does not fit the type").c_str(),
      (folder + "descriptions/unknown.json, line 2: \"colour\" means nothing here").c_str()};
  std::vector<String> const faults = CheckResources(FIXTURES "/broken", true);
  // Has to stop the test on a mismatch, since the loop below indexes expected by the size of
  // faults.
  ASSERT_EQ(faults.size(), expected.size());
  for (std::size_t i = 0; i < faults.size(); ++i) EXPECT_EQ(faults[i].ToUtf8(), expected[i].ToUtf8());

  EXPECT_FALSE(AddResourceFolder(FIXTURES "/nothing"));
}

TEST_F(Descriptions, OfThePlugInAreSound) {
  // Each fault fails the test with its own text; an empty list passes.
  for (String const& fault : CheckResources(SOURCE_DIR "/res", false)) ADD_FAILURE() << fault.ToUtf8();
}
