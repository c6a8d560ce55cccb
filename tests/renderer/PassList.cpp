// The document's list of render passes: what a render makes of it, and what becomes of it.
#include "PassListTest.h"

using namespace Kestal::Nubrix;
using namespace Kestal::Nubrix::Multipass;

namespace {

// The name is pasted into the JSON as it is, so it must not hold quotes or backslashes. The rest
// lands behind the closed params object and therefore has to begin with a comma, as OFF does.
std::string makePass(std::string const& name, int type, std::string const& rest = "") {
  return R"({ "type": 1033780, "name": ")" + name + R"(", "params": { "10101": )" + std::to_string(type) + " }" + rest +
         " }";
}
// A folder is a pass of type 999 with children. Its own rest follows the children, so OFF given
// here switches the folder and not what it holds.
std::string makeFolder(std::string const& name, std::string const& children, std::string const& rest = "") {
  return makePass(name, 999, R"(, "children": [)" + children + "]" + rest);
}
constexpr char OFF[] = R"(, "set": { "10103": false })";

using PassList = PassListTest;

}

TEST_F(PassList, EveryPassHasItsLayerInTheOrderOfTheList) {
  std::string flat, nested;
  // The first layer is the picture itself, which has no node in the list; the names of the passes
  // follow from index 1.
  std::vector<std::string> names{"Image"};
  int count = 0;
  for (BasePassInfo const& pass : BasePassInterface::getAllPasses()) {
    if (pass.flags.has(PassFlag::BuiltIn)) continue;
    std::string const node = makePass(pass.name, int(pass.type)), comma = count ? ", " : "";
    names.push_back(pass.name);
    flat += comma + makePass("", int(pass.type));  // called like its kind
    // Each round wraps what exists so far: after A and B the list is in( B, in( A ), off ), off.
    // Read from top to bottom the passes come in reverse, B before A, and the switched-off ones
    // between them must leave no layer.
    nested = makeFolder("in", node + (count ? ", " + nested : "")) + ", " + makePass("off", 12, OFF);
    ++count;
  }
  EXPECT_EQ(count, 33);

  open(flat);
  Layers const layers = renderLayers();
  ASSERT_EQ(layers.size(), names.size());
  // The passes of the flat list have empty names, so this also checks that an unnamed pass lends
  // its layer the name of its kind.
  for (size_t i = 0; i < names.size(); ++i) EXPECT_EQ(layers[i].first, names[i]);

  // The other way round, each below the next, between some that are off: each layer shows the same pass.
  open(nested + ", " + makeFolder("off", flat, OFF));
  // The folder that is off holds the whole flat list once more. If its state did not reach its
  // children, there would be about twice as many layers as names.
  Layers const others = renderLayers();
  ASSERT_EQ(others.size(), names.size());
  // Starts behind the picture's layer. With names Image, A, B, C the others are Image, C, B, A:
  // index 1 meets names[3]. The pixel values must be equal to the bit, so neither depth nor order
  // may influence a pass.
  for (size_t i = 1; i < names.size(); ++i) {
    EXPECT_EQ(others[i].first, names[names.size() - i]);
    EXPECT_EQ(others[i].second, layers[names.size() - i].second) << others[i].first;
  }

  // With the list as a whole switched off not even the picture's layer remains.
  getHook(*document)->GetDataInstance()->SetBool(PassListParameter::Enabled, false);
  EXPECT_TRUE(renderLayers().empty());
}

TEST_F(PassList, FoldersDecideAboutTheFilterOfWhatTheyHold) {
  constexpr char UNFILTERED[] = R"(, "set": { "10105": false })";
  // Opens the list, goes down along first children to the innermost node and asks for that node's
  // values. The lists given here have one node on each level, so this is the pass itself.
  auto const isFiltered = [&](std::string const& list) {
    open(list);
    GeListNode const* node = getPasses(*document)->GetFirst();
    while (node->GetDown()) node = node->GetDown();
    RenderElementData element;
    BasePassInterface::fillSharedPassValues(node, element);
    return element.filter.get();
  };
  std::string const pass = makePass("Depth", 12);
  // The filter stays on only if the pass and the folders above it leave it on: the outer of two
  // folders is enough to switch it off, and so is the pass alone.
  EXPECT_TRUE(isFiltered(makeFolder("Outer", makeFolder("Inner", pass))));
  EXPECT_FALSE(isFiltered(makeFolder("Outer", makeFolder("Inner", pass), UNFILTERED)));
  EXPECT_FALSE(isFiltered(makeFolder("Outer", makePass("Depth", 12, UNFILTERED))));
}

TEST_F(PassList, TheListOutlivesWhatTheUserDoes) {
  std::string const list = makePass("Depth", 12) + ", " +
                           makeFolder("Light", makePass("Direct", 1) + ", " + makePass("Own", 30, OFF)) + ", " +
                           makePass("Stamp", 33);
  constexpr char WHOLE[] = "on: Depth:12 Light:999( Direct:1 -Own:30 ) Stamp:33";
  open(list);
  EXPECT_EQ(describe(*document), WHOLE);

  // Both file formats must bring back the order, the nesting, the names and the switched-off
  // states. A loaded document belongs to the caller, so it is freed in each round.
  for (Int32 const format : {BINARY, READABLE}) {
    std::string const file = save("passes", format);
    BaseDocument* loaded = LoadDocument(file.c_str(), SCENEFILTER(0));
    ASSERT_TRUE(loaded);
    EXPECT_EQ(describe(*loaded), WHOLE);
    BaseDocument::Free(loaded);
  }
  BaseDocument* copy = document->GetClone(COPYFLAGS::Document);
  EXPECT_EQ(describe(*copy), WHOLE);
  // Of two documents, one into the other.
  getPasses(*copy)->GetFirst()->SetBits(NodeBit::Disabled);
  // The first pass of the copy has just been switched off, so the description matches again only
  // if CopyTo replaces the list that the target already had.
  EXPECT_TRUE(getHook(*document)->CopyTo(getHook(*copy), COPYFLAGS::None));
  EXPECT_EQ(describe(*copy), WHOLE);
  BaseDocument::Free(copy);

  // Edits one after the other, taken back and done again.
  auto const getFirst = [&] { return static_cast<BaseList2D*>(getPasses(*document)->GetFirst()); };
  // Each entry makes one change that a single Undo has to take back. They build on each other: the
  // later ones find the new Alpha pass at the front.
  std::function<void()> const edits[] = {
      [&] {
        // The list takes over the node, hence the release. The undo entry for a new object is made
        // after the insertion, the one for a deletion further down before the removal, while the
        // node still has its place.
        BaseObject* const pass = BasePassInterface::createPassNode(RenderPassType::Alpha).release();
        getPasses(*document)->InsertFirst(pass);
        document->AddUndo(UNDOTYPE::NEWOBJ, pass);
      },
      [&] { document->UserSetParameter(getHook(*document), PassListParameter::Enabled, false); },
      [&] { document->UserSetParameter(getFirst(), PassParameter::Name, "Matte"); },
      [&] { document->UserSetParameter(getFirst(), PassParameter::Enabled, false); },
      [&] {
        // The list is Matte, Depth, Light, Stamp by now, so the third node is the folder. It goes
        // together with its two children.
        auto* light = static_cast<BaseList2D*>(getFirst()->GetNext()->GetNext());
        document->AddUndo(UNDOTYPE::DELETEOBJ, light);
        light->Remove();
        BaseList2D::Free(light);
      },
  };
  // states[0] is the untouched list and states[i] the list after edit i, which gives six states
  // for five edits.
  std::vector<std::string> states{WHOLE};
  for (auto const& edit : edits) {
    edit();
    states.push_back(describe(*document));
  }
  EXPECT_EQ(states.back(), "off: -Matte:17 Depth:12 Stamp:33");
  // The decrement in the condition skips the last state, which is the present one: i runs 4, 3, 2,
  // 1, 0, one Undo for each.
  for (size_t i = states.size() - 1; i-- > 0;) {
    EXPECT_TRUE(document->Undo());
    EXPECT_EQ(describe(*document), states[i]);
  }
  for (size_t i = 1; i < states.size(); ++i) {
    EXPECT_TRUE(document->Redo());
    EXPECT_EQ(describe(*document), states[i]);
  }
}

// Passes reach the picture through two entries of the host: its image, and post effects.
TEST_F(PassList, TheHostsListFollows) {
  constexpr char OTHER[] = R"({ "params": { "1000": 5 } })";
  // An evaluation adjusts a host list that has just the two entries 1 and 12, as in the second
  // case, where the beauty gets its minus. A list with a further or a different entry stays as the
  // user made it. A rebuild replaces it in both cases: the 5 disappears. While the list of passes
  // is off, the beauty's entry keeps its state although 10002 is false.
  struct {
    char const *name, *parameters;
    std::string entries;
    char const *followed, *rebuilt;  // kinds after an evaluation, after a rebuild; a minus before what is off
  } const cases[] = {
      {"ready", R"("10000": true)", HOST_ENTRIES, "on 1 12", "on 1 12"},
      {"without the beauty", R"("10000": true, "10002": false)", HOST_ENTRIES, "on -1 12", "on -1 12"},
      {"with more", R"("10000": true, "10002": false)", std::string(HOST_ENTRIES) + ", " + OTHER, "on 1 12 5",
       "on -1 12"},
      {"others", R"("10000": true)", OTHER, "on 5", "on 1 12"},
      {"off", R"("10000": false, "10002": false)", HOST_ENTRIES, "off 1 12", "off 1 12"},
  };
  constexpr Int32 MULTIPASS = 5202, KIND = 1000;
  auto const describeHost = [&] {
    RenderData const& settings = *document->GetActiveRenderData();
    std::string text = settings.GetData().GetBool(MULTIPASS) ? "on" : "off";
    for (MultipassEntry* entry = settings.GetFirstMultipass(); entry; entry = entry->GetNext())
      text += (entry->HasBits(NodeBit::Disabled) ? " -" : " ") + std::to_string(entry->GetData().GetInt32(KIND));
    return text;
  };
  for (auto const& test : cases) {
    SCOPED_TRACE(test.name);
    open(makePass("Depth", 12), test.entries, test.parameters);
    // Evaluates expressions only, without animation or caches, which is enough for the host's list
    // to follow.
    document->ExecutePasses(nullptr, false, true, false, BUILDFLAGS(0));
    EXPECT_EQ(describeHost(), test.followed);
    // Starts from the list that the evaluation has left, so the order of these two checks matters.
    NubrixMultipassHook::synchronizeCinemaPasses(getHook(*document),
                                                 NubrixMultipassHook::CinemaSynchronization::Rebuild);
    EXPECT_EQ(describeHost(), test.rebuilt);
  }

  // Another renderer's list is left alone.
  open(makePass("Depth", 12), OTHER);
  // With another render engine set, even a rebuild must neither touch the entry 5 nor switch the
  // host's multipass on.
  document->GetActiveRenderData()->GetDataInstance()->SetInt32(RDATA_RENDERENGINE, 0);
  NubrixMultipassHook::synchronizeCinemaPasses(getHook(*document), NubrixMultipassHook::CinemaSynchronization::Rebuild);
  EXPECT_EQ(describeHost(), "off 5");
}

TEST_F(PassList, APassShowsWhatItsKindHas) {
  constexpr Int32 DEPTH_LIMIT = 10401, DIRECT_PART = 10511;
  // Gives the name of the kind and one digit for each of the four parameters: 1 if the panel has
  // it and does not hide it. "ZDepth 0110" thus shows the main value and the depth limit, but
  // neither denoising nor the direct part.
  auto const describeParameters = [](BaseList2D& pass) {
    Description description;
    EXPECT_TRUE(pass.GetDescription(&description));
    std::string text;
    for (Int32 const id : {PassParameter::Denoise, PassParameter::MainValue, DEPTH_LIMIT, DIRECT_PART}) {
      BaseContainer const* const entry = description.GetParameterI(DescID(id));
      text += entry && !entry->GetBool(DESC_HIDE) ? '1' : '0';
    }
    GeData name;
    pass.GetParameter(PassParameter::TypeName, name);
    return name.GetString().ToUtf8() + " " + text;
  };
  PassNode const pass = BasePassInterface::createPassNode(RenderPassType::ZDepth);
  EXPECT_EQ(describeParameters(*pass), "ZDepth 0110");
  pass->SetParameter(DEPTH_LIMIT, 7);
  // The name of the kind follows from the type, so a written one must not stick: the next
  // description says Components and not mine.
  pass->SetParameter(PassParameter::TypeName, "mine");
  pass->SetParameter(PassParameter::Type, Int32(RenderPassType::Components));
  EXPECT_EQ(describeParameters(*pass), "Components 1001");
  // It has the new kind's start values, and keeps the old ones.
  EXPECT_TRUE(pass->GetDataInstance()->GetBool(DIRECT_PART));
  EXPECT_EQ(pass->GetDataInstance()->GetInt32(DEPTH_LIMIT), 7);
}

// Copies of the beauty had one switch for tone mapping and for post effects.
TEST_F(PassList, FormerCopiesOfTheBeautyKeepTheirLook) {
  constexpr Int32 TONE_MAPPING = 10921, POST_EFFECTS = 10922;
  // The number stands at the start of the stream and is what Read goes by. With 0 the post effects
  // take over the tone mapping's value, here false; with 1 they keep their own, which is true in a
  // new pass.
  for (Int32 const level : {0, 1}) {
    PassNode const pass = BasePassInterface::createPassNode(RenderPassType::VirtualBeauty);
    pass->SetParameter(TONE_MAPPING, false);
    Filename const file((folder / "pass").c_str());
    AutoAlloc<HyperFile> stream;
    // The file has to be closed before it is opened again for reading, with the same identifier 1,
    // or the number might not be there yet.
    ASSERT_TRUE(stream->Open(1, file, FILEOPEN::Write) && stream->WriteInt32(level) && stream->Close());
    ASSERT_TRUE(stream->Open(1, file, FILEOPEN::Read));
    ASSERT_TRUE(pass->GetNodeData()->Read(pass.get(), stream, 1));
    EXPECT_EQ(pass->GetDataInstance()->GetBool(POST_EFFECTS), level > 0);
  }
}

TEST_F(PassList, APassMayNameItsKindLast) {
  ClearConsole();
  // The parameter 10511 comes before 10101, which names the kind, and must not lead to a complaint
  // in the console. The message below is put together only on failure, when the console has a
  // first line.
  open(R"({ "type": 1033780, "params": { "10511": true, "10101": 18 } })");
  EXPECT_TRUE(GetConsole().empty()) << GetConsole()[0].ToUtf8();
}
