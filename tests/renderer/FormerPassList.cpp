// Documents whose render passes are a value of a video post, as they used to be.
#include "PassListTest.h"

using namespace Kestal::Nubrix;
using namespace Kestal::Nubrix::Multipass;

namespace {

// Writes pass lists in their former nested form into a video post, opens or loads the document and
// expects the passes as the document's own list, with the former post gone. The helpers build JSON
// from the inside out: items go into containers, containers into a list, and openFormer puts each
// list into a settings node of its own. The last test builds the same nesting from host containers
// and takes it through real files instead. What the list has become is read as one line of text,
// where a minus marks a pass that is off and a group has the type 999.
constexpr Int32 FORMER_VIDEO_POST = 1033700, FORMER_LIST = 1033702, LIST = 10001;

std::string makeContainer(std::string const& entries) { return R"({ "container": { )" + entries + " } }"; }
// Entry 0 tells a pass (0) from a group (1), and a pass keeps its type and name one container
// deeper, under 1. Text in `rest` lands in that inner container and must begin with a comma.
std::string makeFormerPass(int type, char const* name, char const* rest = "") {
  return makeContainer(R"("0": 0, "1": )" +
                       makeContainer(R"("0": )" + std::to_string(type) + R"(, "1": ")" + name + "\"" + rest));
}
// Unlike a pass, a group has its name and items beside the kind, without a container in between.
// Items must begin with a comma.
std::string makeFormerGroup(char const* name, std::string const& items) {
  return makeContainer(R"("0": 1, "1": ")" + std::string(name) + "\"" + items);
}

class FormerPassList : public PassListTest {
 protected:
  // Each settings node with a former list.
  void openFormer(std::vector<std::string> const& lists, char const* videoPost = "") {
    // Text in `videoPost` becomes further keys of the former post itself, after its params, so it
    // too must begin with a comma.
    std::string settings;
    for (std::string const& list : lists)
      settings += (settings.empty() ? "" : ", ") +
                  std::string(R"({ "name": "Settings", "params": { "5300": 1030480 }, "multipass": [)") + HOST_ENTRIES +
                  R"(], "videoPosts": [{ "type": 1030480, "params": { "2501": 1 } }, { "type": 1033700, "params": {
                      "10001": { "custom": 1033702, "data": { "0": 0, "1": 1, "2": )" +
                  makeContainer(list) + " } } }" + videoPost + " }] }";
    parse(R"("render": [)" + settings + "]");
  }
  // About the document as a whole.
  static std::vector<std::string> takeWarnings() {
    std::vector<std::string> lines = takeLines();
    std::erase_if(lines, [](std::string const& line) { return !line.starts_with("Document "); });
    return lines;
  }
  int countFormer() const {
    int count = 0;
    // All top-level settings are searched, because openFormer makes one for each list.
    for (RenderData* settings = document->GetFirstRenderData(); settings; settings = settings->GetNext())
      for (BaseVideoPost* post = settings->GetFirstVideoPost(); post; post = post->GetNext())
        count += post->GetType() == FORMER_VIDEO_POST;
    return count;
  }
};

}

TEST_F(FormerPassList, BecomesTheDocumentsList) {
  // The keys of a group's items start at 42 again, as those of the list do. Parameter 10401 stands
  // beside type and name, to show that a pass brings its other values along.
  openFormer({R"("42": )" + makeFormerPass(12, "Depth", R"(, "10401": 7.0)") + R"(, "43": )" +
              makeFormerGroup("Light", R"(, "42": )" + makeFormerPass(1, "Direct", R"(, "2": false)") + R"(, "43": )" +
                                           makeFormerPass(19, "Raw"))});
  constexpr char WHOLE[] = "on: Depth:12 Light:999( -Direct:1 Raw:19 )";
  EXPECT_EQ(describe(*document), WHOLE);
  EXPECT_EQ(static_cast<BaseList2D*>(getPasses(*document)->GetFirst())->GetDataInstance()->GetFloat(10401), 7);
  EXPECT_EQ(countFormer(), 0);
  EXPECT_EQ(takeWarnings(), std::vector<std::string>());

  auto const getNames = [&] {
    std::string names;
    for (auto const& [name, values] : renderLayers()) names += name + " ";
    return names;
  };
  // Direct is off and so gives no layer, and the group has none of its own.
  EXPECT_EQ(getNames(), "Image Depth Raw ");
  // The second round saves what the first one loaded, so the list goes through both formats in a
  // row.
  for (Int32 const format : {BINARY, READABLE}) {
    std::string const file = save("former", format);
    BaseDocument::Free(document);
    document = LoadDocument(file.c_str(), SCENEFILTER(0));
    ASSERT_TRUE(document);
    EXPECT_EQ(describe(*document), WHOLE);
    EXPECT_EQ(getNames(), "Image Depth Raw ");
  }

  // With these bits on the former post the passes are still taken over, but the list as a whole is
  // off.
  openFormer({R"("42": )" + makeFormerPass(12, "Depth")}, R"(, "bits": 4)");
  EXPECT_EQ(describe(*document), "off: Depth:12");
}

TEST_F(FormerPassList, SaysWhatIsMissing) {
  constexpr char UNKNOWN[] = R"({ "container": { "0": 5 } })";
  // Three entries of the first list get lost: type 23, the item of kind 5, and the pass at key 45,
  // because key 44 is absent. The second list belongs to another settings node; its Depth is not
  // taken over either and has a warning of its own.
  openFormer(
      {R"("42": )" + makeFormerPass(23, "too new") + R"(, "43": )" +
           makeFormerGroup("Group", std::string(R"(, "42": )") + UNKNOWN + R"(, "43": )" + makeFormerPass(7, "N") +
                                        R"(, "45": )" + makeFormerPass(7, "behind a gap")),
       R"("42": )" + makeFormerPass(12, "Depth")});
  EXPECT_EQ(describe(*document), "on: Group:999( N:7 )");
  EXPECT_EQ(countFormer(), 0);
  std::vector<std::string> const lines = takeWarnings();
  ASSERT_EQ(lines.size(), 2u);
  EXPECT_NE(lines[0].find("missing now: 3."), std::string::npos) << lines[0];
  EXPECT_NE(lines[1].find("\"Settings\""), std::string::npos) << lines[1];
}

// As older versions wrote them into files of the host.
TEST_F(FormerPassList, IsReadFromTheHostsFiles) {
  BaseContainer pass, item, list, stored;
  pass.SetInt32(0, 12);
  pass.SetString(1, "Depth");
  item.SetInt32(0, 0);
  item.SetContainer(1, pass);
  list.SetContainer(42, item);
  stored.SetContainer(2, list);

  // State 2 empties the list at level 2 but means nothing at level 0, where Depth is still read.
  struct {
    Int32 level, state;
    char const* expected;
  } const cases[] = {{2, 0, "on: Depth:12"}, {2, 2, "on: "}, {0, 2, "on: Depth:12"}};
  for (auto const& test : cases) {
    // The value, as it stands in a file.
    stored.SetInt32(0, test.state);
    Filename const file((folder / "value").c_str());
    AutoAlloc<HyperFile> stream;
    // The stream must be closed before the same file is opened for reading.
    ASSERT_TRUE(stream->Open(1, file, FILEOPEN::Write) && stream->WriteContainer(stored) && stream->Close());
    ASSERT_TRUE(stream->Open(1, file, FILEOPEN::Read));
    // ReadData fills a value that exists already, so a default one is made first. The level is
    // passed by hand, as if the file came from that level.
    GeData value = GeData::MakeDefault(FORMER_LIST);
    ASSERT_TRUE(FindCustomDataType(FORMER_LIST)->ReadData(value.GetCustomData(FORMER_LIST), stream, test.level));

    BaseDocument::Free(document);
    document = BaseDocument::Alloc();
    BaseVideoPost* const post = BaseVideoPost::Alloc(FORMER_VIDEO_POST);
    post->GetDataInstance()->SetData(LIST, value);
    document->GetActiveRenderData()->InsertVideoPost(post);
    std::string const saved = save("former.c4d", BINARY);
    BaseDocument::Free(document);
    document = LoadDocument(saved.c_str(), SCENEFILTER(0));
    ASSERT_TRUE(document);
    EXPECT_EQ(describe(*document), test.expected);
  }
}
