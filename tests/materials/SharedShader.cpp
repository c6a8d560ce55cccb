/*
 * Tests shaders that share one texture among several materials. Each instance holds its own copy
 * below itself, and an edit of one copy has to reach the others, be undone as one step and survive
 * saving. The fixture opens three materials, addresses their textures by index and compares whole
 * documents as text, so that a forgotten change anywhere shows up. The last tests temporarily swap
 * registered node types, write files in former layouts with them, and load these with the present
 * types to see that the sharing is restored.
 */
#include "materials/shaders/SharedShader.h"

#include <fstream>
#include <random>

#include "cinema/BaseMaterial.h"
#include "cinema/Description.h"
#include "cinema/DocumentFile.h"
#include "cinema/HostScript.h"
#include "cinema/HyperFile.h"
#include "cinema/NodeRegistry.h"
#include "cinema/NodeTypes.h"
#include "cinema/SceneHookData.h"
#include "materials/HostSample.h"
#include "materials/shaders/ColorMixParameters.h"
#include "materials/shaders/SharedShaderParameters.h"
#include "materials/utils/ShaderTree.h"
#include "renderer/MaterialPool.h"
#include "support/RunningPlugin.h"
#include "tintora/testing/FixedShadeContext.h"

namespace Kestal::Nubrix {

using namespace SharedShaderParameter;

namespace {

constexpr Int32 COLOR = 1000;  // of the host's colour shader
// An instance shows the parameters of its texture under their own id plus FirstEmbedded. DIFFUSE
// is the material parameter that the documents below spell as "4301".
constexpr Int32 EMBEDDED_COLOR = FirstEmbedded + COLOR, DIFFUSE = 4301;
constexpr Int32 BINARY = DocumentFormat::Binary, READABLE = DocumentFormat::Json;
::Vector const RED(1, 0, 0), GREEN(0, 1, 0), BLUE(0, 0, 1);

// Three materials: one with a plain texture, two with shared shaders that are still empty.
constexpr char const* MATERIALS = R"({ "cinema": 1, "materials": [
  { "type": 1032100, "params": {"4301": {"link": "plain"}}, "shaders": [{"id": "plain", "type": 5832}] },
  { "type": 1032100, "params": {"4301": {"link": "first"}}, "shaders": [{"id": "first", "type": 1040749}] },
  { "type": 1032100, "params": {"4301": {"link": "second"}}, "shaders": [{"id": "second", "type": 1040749}] } ] })";

// Owns the document of a test. The helpers take the index of a material, counted from the first in
// the document.
class SharedShaders : public RunningPlugin {
 protected:
  void SetUp() override {
    RunningPlugin::SetUp();
    open(MATERIALS);
  }
  void TearDown() override {
    // The document goes first, while the plug-in and host that its nodes depend on still run. Free
    // also clears the pointer, so a test may have freed its document earlier.
    BaseDocument::Free(document);
    RunningPlugin::TearDown();
  }
  void open(char const* json) {
    BaseDocument::Free(document);
    ::String error;
    document = ParseDocument(json, &error);
    ASSERT_TRUE(document) << error.ToUtf8();
  }
  void saveAndOpen() {
    // Goes through the binary format, so the nodes' own reading and writing is exercised and not
    // just the parameters visible in JSON.
    Filename const file("mfs://shared");
    EXPECT_TRUE(SaveDocument(document, file, 0, BINARY));
    BaseDocument::Free(document);
    document = LoadDocument(file, {});
    ASSERT_TRUE(document);
  }
  // The whole document as readable text. Two equal results mean that nothing which is saved
  // differs, which is how the tests prove that an undo is complete.
  std::string getText() {
    auto const file = folder / "document.json";
    EXPECT_TRUE(SaveDocument(document, Filename(file.c_str()), 0, READABLE));
    std::ifstream stream(file);
    return {std::istreambuf_iterator<char>(stream), {}};
  }
  // What a material shows.
  BaseShader* getTexture(int material, BaseDocument* from = nullptr) {
    // There is no check for the end of the list, so the index has to be below the number of
    // materials.
    BaseMaterial* each = (from ? from : document)->GetFirstMaterial();
    while (material-- > 0) each = each->GetNext();
    return static_cast<BaseShader*>(each->GetDataInstance()->GetLink(DIFFUSE, nullptr, NodeType::Shader));
  }
  // Only for materials whose texture is a shared shader; the result of the cast is dereferenced
  // without a check.
  SharedShader& getShared(int material) { return *SharedShader::cast(getTexture(material)); }
  ::Vector getColor(int material) {
    GeData color;
    BaseShader* const texture = getTexture(material);
    // Works before and after sharing: an instance is asked for the embedded id, a plain colour
    // shader for its own id.
    texture->GetParameter(SharedShader::cast(texture) ? EMBEDDED_COLOR : COLOR, color);
    return color.GetVector();
  }
  template<class F> void edit(F const& change) {
    // Each call is an undo group of its own that ends with this scope, so one Undo() takes back
    // exactly one edit().
    UndoHandle undo(*document, UndoHandle::Mode::OwnGroup);
    change(&undo);
  }
  void shareEverywhere() {
    // Taking over the plain texture of material 0 also turns that place into an instance, so
    // getShared(0) works from here on. The second edit passes an instance instead of a texture,
    // which makes material 2 join the same share. Together they are two undo steps.
    edit([&](UndoHandleRef undo) { getShared(1).setShader(getTexture(0), undo); });
    edit([&](UndoHandleRef undo) { getShared(2).setShader(getTexture(1), undo); });
  }

  BaseDocument* document = nullptr;
};

}

TEST_F(SharedShaders, EditsOfOneReachAllAndOneUndoTakesThemBack) {
  std::string const before = getText();
  shareEverywhere();
  std::string const shared = getText();
  // Two calls of setShader make three instances, as the place the texture came from counts too.
  ASSERT_EQ(getShared(0).getInstances().size(), 3);
  EXPECT_EQ(getTexture(0)->GetName(), getShared(0).getSubshader()->GetName() + " (shared)");

  // The first edit goes to the copy itself, the second to an instance through its embedded id.
  // Either way all three copies have to follow within the same undo step.
  document->UserSetParameter(getShared(1).getSubshader(), COLOR, RED);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(getColor(i), RED) << i;
  document->UserSetParameter(getTexture(2), EMBEDDED_COLOR, GREEN);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(getColor(i), GREEN) << i;
  document->Undo();
  for (int i = 0; i < 3; ++i) EXPECT_EQ(getColor(i), RED) << i;
  // Four steps are on the history: two for sharing and two for colours. The first undo went back
  // to red, this one restores the text after sharing, and the next two restore the start.
  document->Undo();
  EXPECT_EQ(getText(), shared);
  document->Undo();
  document->Undo();
  EXPECT_EQ(getText(), before);
}

// Shares lie in the copies of others, and their textures anywhere.
TEST_F(SharedShaders, ARandomHistoryCanBeTakenBack) {
  open(R"({ "cinema": 1, "materials": [
    { "type": 1032100, "params": {"4301": {"link": "a"}}, "shaders": [{"id": "a", "type": 1039043,
      "params": {"11702": {"link": "b"}}, "shaders": [{"id": "b", "type": 1040749}, {"type": 5832}]}] },
    { "type": 1032100, "params": {"4301": {"link": "c"}}, "shaders": [{"id": "c", "type": 1040749}, {"type": 5832}] },
    { "type": 1032100, "params": {"4301": {"link": "d"}}, "shaders": [{"id": "d", "type": 1040749}] } ] })");
  // The seed is fixed and numbers are reduced by a plain remainder, so the sequence is the same on
  // every platform and a failure can be repeated.
  std::mt19937 random(40);
  // The list must not be empty, as the remainder would then divide by zero; the branches below
  // make sure of it.
  auto const pick = [&](auto const& list) { return list[int(random() % unsigned(list.size()))]; };
  std::string const before = getText();
  int edits = 0;

  for (int round = 0; round < 12; ++round) {
    // Each step adds at most one undo group, so 90 of them fit and the loop after it can return to
    // the very start.
    for (int step = 0; step < 90; ++step) {  // the history holds a hundred
      SCOPED_TRACE(testing::Message() << round << "." << step);
      // Collected anew in each step, because edits and undos create and remove shaders and old
      // pointers would dangle.
      Stack<BaseShader*> all, shared, plain;
      for (BaseMaterial* material = document->GetFirstMaterial(); material; material = material->GetNext())
        for (BaseShader* top = material->GetFirstShader(); top; top = top->GetNext())
          visitShaders(*top, [&](BaseShader& shader) {
            all.push_back(&shader);
            (SharedShader::cast(&shader) ? shared : plain).push_back(&shader);
            return true;
          });
      // The rule that must hold after every step: all copies in a share have the same type and the
      // same colour.
      for (BaseShader* const instance : shared)
        for (BaseShader* const other : SharedShader::cast(instance)->getInstances()) {
          BaseShader *const one = SharedShader::cast(instance)->getSubshader(), *const two = SharedShader::cast(other)
                                                                                                 ->getSubshader();
          ASSERT_EQ(one->GetType(), two->GetType());
          ASSERT_EQ(one->GetDataInstance()->GetVector(COLOR), two->GetDataInstance()->GetVector(COLOR));
        }

      // Of twelve values, 0 undoes, 1 and 2 change a colour, 3 and 4 take sharing back, and the
      // remaining seven share something. Undo also stands in when there is nothing to pick from.
      int const action = int(random() % 12);
      if (action == 0 || shared.empty() || plain.empty()) {
        document->Undo();
      } else if (action < 3) {
        // Step and round give every edit its own colour, so a copy that missed one cannot match by
        // chance.
        document->UserSetParameter(pick(plain), COLOR, ::Vector(step, round, 0));
      } else {
        SharedShader& instance = *SharedShader::cast(pick(shared));
        edit([&](UndoHandleRef undo) {
          if (action == 3) instance.unshareSelf(undo);
          if (action == 4) instance.unshare(undo);
          // Any shader may be picked, also the instance itself or one that contains it, which
          // setShader has to refuse. The limit of 60 stops the growth, since sharing a texture
          // copies everything below it.
          if (action > 4 && all.size() < 60) instance.setShader(pick(all), undo);
        });
        ++edits;
      }
    }
    // Undo() returns false once the history is empty.
    while (document->Undo()) {}
    ASSERT_EQ(getText(), before) << "round " << round;
  }
  // Guards the test itself: of 1080 steps about three quarters should be edits, and far fewer
  // would mean that the shared shaders ran out and little was tried.
  EXPECT_GT(edits, 300);
}

TEST_F(SharedShaders, ButtonsMakeClearAndSeparate) {
  HostScript& script = HostScript::Get();
  auto const press = [&](int material, Int32 button) {
    document->UserPressButton(getTexture(material), button);
    // What the button sets off is carried out by the host afterwards, so it has to run before
    // results are checked.
    host->Pump();
  };
  press(1, Create);
  EXPECT_FALSE(getShared(1).getSubshader()) << "nothing was chosen";
  ASSERT_EQ(script.GetTranscript().back().kind, "popup");
  // The list of textures to create does not offer a shared shader, which would only put one share
  // into another.
  EXPECT_EQ(script.GetTranscript().back().text.ToUtf8().find("Nubrix Shared"), std::string::npos);

  // The answer must be given before the button is pressed, since the popup takes it while the
  // press is handled.
  script.Answer(Ask::Popup, NodeType::ColourShader);
  press(1, Create);
  ASSERT_TRUE(getShared(1).getSubshader());
  EXPECT_EQ(getShared(1).getSubshader()->GetType(), NodeType::ColourShader);

  // Material 2 first joins the share of material 1 and then moves to the texture of material 0.
  // The share it left is down to one instance, and the one it joined has two.
  edit([&](UndoHandleRef undo) { getShared(2).setShader(getTexture(1), undo); });
  edit([&](UndoHandleRef undo) { getShared(2).setShader(getTexture(0), undo); });
  EXPECT_EQ(getShared(1).getInstances().size(), 1) << "the other one left";
  // Separates this instance alone: it gives way to a plain texture, and material 0 stays behind as
  // the only instance of its share.
  press(2, UnshareHere);
  EXPECT_EQ(getTexture(2)->GetType(), NodeType::ColourShader);
  EXPECT_EQ(getShared(0).getInstances().size(), 1);
  press(1, Clear);
  EXPECT_EQ(getTexture(1)->GetName(), "Empty Shared Shader");
  document->Undo();
  EXPECT_TRUE(getShared(1).getSubshader());

  edit([&](UndoHandleRef undo) { getShared(1).setShader(getTexture(0), undo); });
  // Unlike UnshareHere, this dissolves the share for everyone, so materials 0 and 1 both get plain
  // textures again. Material 2 has had one since the earlier press.
  press(0, Unshare);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(getTexture(i)->GetType(), NodeType::ColourShader) << i;
}

TEST_F(SharedShaders, ShowTheParametersOfTheirTexture) {
  AutoAlloc<Description> empty, full, single;
  ASSERT_TRUE(getTexture(1)->GetDescription(empty));
  // Without a texture there is nothing to embed, and the hint is shown in place of parameters.
  // Once there is a texture the two change roles.
  EXPECT_FALSE(empty->GetParameterI(EMBEDDED_COLOR));
  EXPECT_FALSE(empty->GetParameterI(EmptyHint)->GetBool(DESC_HIDE));
  shareEverywhere();
  ASSERT_TRUE(getTexture(1)->GetDescription(full));
  EXPECT_TRUE(full->GetParameterI(EMBEDDED_COLOR));
  EXPECT_TRUE(full->GetParameterI(EmptyHint)->GetBool(DESC_HIDE));
  // The host may ask for one parameter instead of all, and the embedded ones have to be found then
  // as well.
  single->SetSingleId(EMBEDDED_COLOR);
  ASSERT_TRUE(getTexture(1)->GetDescription(single));
  EXPECT_TRUE(single->GetParameterI(EMBEDDED_COLOR));

  DescID real;
  C4DAtom* target = nullptr;
  // Translation leads the host from the embedded id to the texture that really has the parameter:
  // FirstEmbedded + 1000 on the instance becomes 1000 on its copy.
  EXPECT_TRUE(getTexture(1)->TranslateDescID(EMBEDDED_COLOR, real, target));
  EXPECT_EQ(real, DescID(COLOR));
  EXPECT_EQ(target, getShared(1).getSubshader());

  BaseShader* const triplanar = BaseShader::Alloc(ShaderType::Triplanar);
  document->InsertShader(triplanar);
  // With nullptr for the undo handle the change is made without a step on the history.
  getShared(1).setShader(triplanar, nullptr);
  constexpr Int32 OBJECT = 11852, TEXTURE = 11842;
  // Links to objects are passed on like other values. Links to textures are not, because the host
  // inserts a new texture into the instance, which then has to hand it on to its copy, as the next
  // test shows.
  EXPECT_TRUE(getTexture(1)->TranslateDescID(FirstEmbedded + OBJECT, real, target));
  EXPECT_FALSE(getTexture(1)->TranslateDescID(FirstEmbedded + TEXTURE, real, target)) << "stays with the instance";
}

// The host puts what it makes for a parameter, or finds at the place of a new shader, into the instance.
TEST_F(SharedShaders, TakeOverTheTexturesThatTheHostGivesThem) {
  InitialChannelData channel{getTexture(0)};
  // The host offers the texture found at this place, and afterwards the instance's texture and
  // channel.former are the same shader.
  getTexture(1)->Message(NodeMessage::InitialChannel, &channel);
  EXPECT_EQ(getShared(1).getSubshader(), channel.former);
  EXPECT_EQ(getTexture(1)->GetName(), channel.former->GetName() + " (shared)");

  BaseShader* const mix = BaseShader::Alloc(ShaderType::ColorMix);
  document->InsertShader(mix);
  getShared(1).setShader(mix, nullptr);
  getShared(2).setShader(getTexture(1), nullptr);
  BaseShader* const made = BaseShader::Alloc(NodeType::ColourShader);
  // Does what the host does: the new texture goes below the instance first, and the parameter is
  // set afterwards.
  getTexture(1)->InsertShader(made);
  document->UserSetParameter(getTexture(1), FirstEmbedded + ColorMixParameter::Color.texture, GeData(made));
  // The instance moved the texture on to its copy, where the link needs it.
  EXPECT_EQ(made->GetMain(), getShared(1).getSubshader());
  BaseShader* const copy = getShared(2).getSubshader();
  ASSERT_TRUE(copy->GetFirstShader());
  // The other copy gets a texture of its own and links to that one, not to the shader below the
  // first instance.
  EXPECT_EQ(copy->GetDataInstance()->GetLink(ColorMixParameter::Color.texture, document), copy->GetFirstShader());
}

TEST_F(SharedShaders, StayTogetherWhenSavedAndApartFromCopiesOfTheDocument) {
  shareEverywhere();
  saveAndOpen();
  ASSERT_EQ(getShared(0).getInstances().size(), 3);

  BaseDocument* copy = document->GetClone(COPYFLAGS::Document);
  SharedShader& copied = *SharedShader::cast(getTexture(1, copy));
  // Instances in a cloned document find each other when connect() is called, so each is connected
  // before they are counted.
  for (int i = 0; i < 3; ++i) EXPECT_TRUE(SharedShader::cast(getTexture(i, copy))->connect());
  EXPECT_EQ(copied.getInstances().size(), 3);
  document->UserSetParameter(getTexture(1), EMBEDDED_COLOR, BLUE);
  EXPECT_NE(copied.getSubshader()->GetDataInstance()->GetVector(COLOR), BLUE);
  // Still three and not six: the share in the clone carries over nothing to the one in the source
  // document, neither members nor edits.
  EXPECT_EQ(getShared(0).getInstances().size(), 3);
  BaseDocument::Free(copy);
}

TEST_F(SharedShaders, FollowInCopiesOfTheirMaterial) {
  shareEverywhere();
  // A clone inside the same document joins the share, so four instances have to turn blue,
  // wherever in the list the new material lands.
  document->InsertMaterial(static_cast<BaseMaterial*>(document->GetFirstMaterial()->GetClone(COPYFLAGS::None)));
  document->UserSetParameter(getTexture(1), EMBEDDED_COLOR, BLUE);
  for (int i = 0; i < 4; ++i) EXPECT_EQ(getShared(i).getSubshader()->GetDataInstance()->GetVector(COLOR), BLUE) << i;
}

// What it takes over may hold another instance of the share that it leaves.
TEST_F(SharedShaders, TakeOverWhatHoldsTheirFormerShare) {
  open(R"({ "cinema": 1, "materials": [
    { "type": 1032100, "params": {"4301": {"link": "mix"}}, "shaders": [{"id": "mix", "type": 1039043,
      "params": {"11702": {"link": "inner"}}, "shaders": [{"id": "inner", "type": 1040749}]}] },
    { "type": 1032100, "params": {"4301": {"link": "first"}}, "shaders": [{"id": "first", "type": 1040749}] },
    { "type": 1032100, "params": {"4301": {"link": "alone"}}, "shaders": [{"id": "alone", "type": 5832}] } ] })");
  BaseShader* const mix = getTexture(0);
  edit([&](UndoHandleRef undo) { getShared(1).setShader(getTexture(2), undo); });
  // Puts the shader inside the mixture into the share of materials 1 and 2, which makes three
  // instances.
  edit([&](UndoHandleRef undo) { SharedShader::cast(mix->GetFirstShader())->setShader(getTexture(1), undo); });
  ASSERT_EQ(getShared(1).getInstances().size(), 3);
  // Material 1 leaves that share for the mixture, which itself contains an instance of it.
  edit([&](UndoHandleRef undo) { getShared(1).setShader(mix, undo); });
  EXPECT_EQ(getShared(1).getSubshader()->GetType(), mix->GetType());
  // Still three: material 1 left, but its new copy of the mixture brought another instance along,
  // besides the one in material 0 and material 2 itself.
  EXPECT_EQ(getShared(2).getInstances().size(), 3);
  // The mixture holds an instance of this share, so linking it into the shared texture would close
  // a circle.
  EXPECT_FALSE(canLinkWithoutRecursion(*getShared(2).getSubshader(), *mix)) << "an edit of the share itself";
}

TEST_F(SharedShaders, RefuseWhatContainsThem) {
  // Two instances of one share, each with a mixture that holds a plain shared shader.
  open(R"({ "cinema": 1, "materials": [
    { "type": 1032100, "params": {"4301": {"link": "outer"}}, "shaders": [{"id": "outer", "type": 1057236,
      "params": {"23103": {"link": "inner"}}, "shaders": [{"id": "inner", "type": 1040749}, {"type": 5832}]}] },
    { "type": 1032100, "params": {"4301": {"link": "first"}}, "shaders": [{"id": "first", "type": 1040749}] },
    { "type": 1032100, "params": {"4301": {"link": "alone"}}, "shaders": [{"id": "alone", "type": 5832}] } ] })");
  edit([&](UndoHandleRef undo) { getShared(1).setShader(getTexture(0), undo); });
  // The shared shader inside a material's copy of the mixture. Each of the two materials has its
  // own.
  auto const getInner = [&](int material) { return getShared(material).getSubshader()->GetFirstShader(); };
  BaseShader *const outer = getTexture(0), *const twin = getTexture(1), *const inner = getInner(0);
  ASSERT_TRUE(SharedShader::cast(inner));

  // Everything that contains the inner shader is refused, and so is whatever shares with a
  // container or with the inner shader, since the change would come back through the copies. A
  // neighbour in the same mixture does not contain it and is allowed.
  struct {
    char const* name;
    BaseShader* candidate;
    bool isPossible;
  } const CASES[] = {{"itself", inner, false},
                     {"the texture around it", getShared(0).getSubshader(), false},
                     {"the instance around it", outer, false},
                     {"another instance of that", twin, false},
                     {"its twin", getInner(1), false},
                     {"a neighbour", inner->GetNext(), true},
                     {"a texture elsewhere", getTexture(2), true}};
  for (auto const& c : CASES) EXPECT_EQ(canLinkWithoutRecursion(*inner, *c.candidate), c.isPossible) << c.name;
  // A change of the inner shader also changes the instances around it in both materials, but the
  // shader itself is not part of the answer.
  auto const affected = getAffectedShaders(*inner);
  EXPECT_FALSE(affected.contains(inner));
  EXPECT_TRUE(affected.contains(outer) && affected.contains(twin));

  std::string const before = getText();
  // setShader applies the same rule by itself: a refused texture leaves the document as it was, to
  // the last character.
  SharedShader::cast(inner)->setShader(twin, nullptr);
  EXPECT_EQ(getText(), before);
}

// As a damaged document may have it: each of two instances holds the other kind's copy.
TEST_F(SharedShaders, SurviveACircleOfShares) {
  // Shader b lies below a as its texture, yet both store the same id under 1038380 and therefore
  // count as two instances of one share.
  open(R"({ "cinema": 1, "materials": [ { "type": 1032100, "params": {"4301": {"link": "a"}}, "shaders": [
    {"id": "a", "type": 1040749, "params": {"11901": {"link": "b"}, "1038380": {"container": [[0, {"int64": "1"}], [1, {"int64": "1"}]]}},
     "shaders": [ {"id": "b", "type": 1040749, "params": {"11901": {"link": "c"}, "1038380": {"container": [[0, {"int64": "1"}], [1, {"int64": "1"}]]}},
       "shaders": [ {"id": "c", "type": 5832} ]} ]} ] } ] })");
  BaseShader *const a = getTexture(0), *const b = getShared(0).getSubshader();
  ASSERT_EQ(getShared(0).getInstances().size(), 2);
  EXPECT_FALSE(canLinkWithoutRecursion(*a, *b));
  // This edit and the removal below walk through the share and have to come to an end, although
  // each instance leads to the other.
  document->UserSetParameter(SharedShader::cast(b)->getSubshader(), COLOR, RED);
  edit([&](UndoHandleRef undo) { getShared(0).selfdestruct(undo); });
  EXPECT_FALSE(getTexture(0));
  document->Undo();
  EXPECT_TRUE(getTexture(0));
}

TEST_F(SharedShaders, LookLikeTheirTextureAndAreEvaluatedOnce) {
  std::string json = MATERIALS;
  // "5832" occurs once in the document, as the type of the plain texture of material 0, which
  // becomes a colour mixture here.
  json.replace(json.find("5832"), 4, std::to_string(ShaderType::ColorMix));
  open(json.c_str());
  shareEverywhere();
  document->UserSetParameter(getTexture(0), FirstEmbedded + ColorMixParameter::Color.color, ::Vector(0.2, 0.4, 0.6));
  BaseShader* const plain = getShared(0).getSubshader();
  Pos const uvw(0.5f, 0.5f, 0);
  expectNear(HostSample(getTexture(1), document).at(uvw), HostSample(plain, document).at(uvw));

  MaterialPool pool;
  pool.initialize(document, MaterialPool::Flag::NoHostShading);
  // One cache for all evaluations, so that its size tells how many different maps were evaluated.
  MapCache cache;
  auto const evaluate = [&](BaseShader* shader, Flags<ShaderFlag> flags = {}) {
    ColorOrMap::Evaluator const map(ColorOrMap(pool.getShader(shader, nullptr, flags, {})));
    return map.evalColor(FixedShadeContext(), &cache).getRgb();
  };
  Rgb const color = evaluate(plain);
  EXPECT_EQ(evaluate(getTexture(0)), color);
  EXPECT_EQ(evaluate(getTexture(1)), color);
  // The texture itself and two instances were evaluated, but they lead to the same map and leave a
  // single entry. The check comes before the next call, which asks for a map with other flags.
  EXPECT_EQ(cache.size(), 1);
  EXPECT_NE(evaluate(getTexture(2), ShaderFlag::NoColorConversion), color) << "wanted as plain numbers";
  pool.finalize();
}

TEST_F(SharedShaders, LeaveTheViewsOfTheNodeEditorAlone) {
  open(R"({ "cinema": 1, "hooks": [ { "type": 1040750, "lists": { "CNodeSystemViews": [
    { "type": 1040910, "name": "Default", "params": {"2000": 1, "3000": 1.5},
      "children": [ {"type": 1040910, "params": {"1000": 7}} ] } ] } } ] })");
  std::string const before = getText();
  // Makes sure that the views were read at all; if they had been dropped at once, the comparison
  // below would succeed without meaning anything.
  ASSERT_NE(before.find("1040910"), std::string::npos);
  saveAndOpen();
  EXPECT_EQ(getText(), before);
}

// --- Documents of older versions, written by stand-ins for their nodes

namespace {

// One id for everything written below, so that the shaders and the holder in the hook are
// recognized as the same share.
C4DUniqueID const OLD_ID;

BaseShader* makeTexture(::Vector const& color) {
  BaseShader* const texture = BaseShader::Alloc(NodeType::ColourShader);
  texture->GetDataInstance()->SetVector(COLOR, color);
  return texture;
}

// Writes what an instance used to keep by itself: a flag, the id, the type of the texture and then
// the texture. The order is the file layout. The texture is green here and blue in the hook, so
// its colour after loading tells which of them was read.
struct OldSharedShader : ShaderData {
  Bool Write(GeListNode*, HyperFile* file) override {
    BaseShader* texture = makeTexture(GREEN);
    Bool const done = file->WriteBool(true) && OLD_ID.write(*file) && file->WriteInt32(texture->GetType()) &&
                      texture->WriteObject(file);
    BaseShader::Free(texture);
    return done;
  }
};
// Writes only its id; the shared texture hangs below it as a child node.
struct OldHolder : NodeData {
  Bool Write(GeListNode*, HyperFile* file) override { return id.write(*file); }

  C4DUniqueID id = OLD_ID;
};
// The scene hook that kept shared textures in a list of holders, here with one holder and a blue
// texture below it.
struct OldHook : SceneHookData {
  OldHook() {
    BaseList2D* const holder = BaseList2D::Alloc(HiddenType::ShaderControl);
    holders.InsertLast(holder);
    texture->InsertUnder(holder);
  }
  Bool Write(GeListNode*, HyperFile* file) override { return holders.WriteObject(file); }

  GeListHead holders;
  BaseShader* const texture = makeTexture(BLUE);
};

// While it lives, nodes of a type are made and saved as an older version did.
class OldType {
 public:
  // Changes the registered type in place, so it affects the whole process. Documents whose nodes
  // came from the changed allocator have to be freed while this object lives, and files have to be
  // loaded after it is gone, so that the present node types read them.
  OldType(Int32 type, Int32 level, NodeAllocator alloc)
      : mInfo(const_cast<NodeTypeInfo&>(*FindNodeType(type))), mPresent(mInfo) {
    // The level goes into saved files and tells the reader which layout follows; alloc decides
    // what new nodes are made of.
    mInfo.diskLevel = level;
    mInfo.alloc = alloc;
  }
  ~OldType() { mInfo = mPresent; }

 private:
  NodeTypeInfo& mInfo;
  // A copy of the entry as it was, restored by the destructor. It has to be declared after mInfo,
  // from which it is initialized.
  NodeTypeInfo const mPresent;
};

}

TEST_F(SharedShaders, ShareAgainWhatOlderVersionsSharedInsideOfEachOther) {
  Filename const file("mfs://old");
  {
    OldType const shader(ShaderType::Shared, 0, [] { return new OldSharedShader; });
    OldType const holder(HiddenType::ShaderControl, 1, [] { return new OldHolder; });
    OldType const hook(HiddenType::MaterialNodesHook, 0, [] { return new OldHook; });
    // Opened again inside the scope, because the document from SetUp() was made with the present
    // node types.
    open(MATERIALS);
    auto& old = *document->FindSceneHook(HiddenType::MaterialNodesHook)->GetNodeData<OldHook>();
    BaseList2D* const outer = BaseList2D::Alloc(HiddenType::ShaderControl);
    outer->GetNodeData<OldHolder>()->id = C4DUniqueID();
    // Put in front of the blue texture's holder, so the outer share is met in the list before the
    // one that its own texture needs.
    old.holders.InsertFirst(outer);
    BaseShader* const mix = BaseShader::Alloc(ShaderType::ColorMix);
    mix->InsertUnder(outer);
    BaseShader* const inner = BaseShader::Alloc(ShaderType::Shared);
    mix->InsertShader(inner);
    // The inner shader links to the blue texture and both materials link to the mixture, so one
    // share lies inside the other.
    inner->GetDataInstance()->SetData(Texture, GeData(old.texture));
    for (int i : {1, 2}) getTexture(i)->GetDataInstance()->SetData(Texture, GeData(mix));
    EXPECT_TRUE(SaveDocument(document, file, 0, BINARY));
    // Frees the document before the types are restored at the end of this scope.
    BaseDocument::Free(document);
  }
  document = LoadDocument(file, {});
  ASSERT_TRUE(document);
  EXPECT_EQ(getShared(1).getInstances().size(), 2);
  for (int i : {1, 2}) {
    // Each material has its own copy of the mixture, and the shared shaders in these two copies
    // have to form a share as well, with the blue texture of the hook.
    SharedShader* const inner = SharedShader::cast(getShared(i).getSubshader()->GetFirstShader());
    ASSERT_TRUE(inner && inner->getSubshader()) << i;
    EXPECT_EQ(inner->getSubshader()->GetDataInstance()->GetVector(COLOR), BLUE);
    EXPECT_EQ(inner->getInstances().size(), 2);
  }
}

TEST_F(SharedShaders, ScatterLikeTheirTexture) {
  // A texture that names itself as the one that scatters, so the test can see which shader the
  // question was passed on to.
  struct Scattering : ShaderData {
    BaseShader* GetSubsurfaceShader(BaseShader* shader) override { return shader; }
  };
  OldType const texture(NodeType::ColourShader, 0, [] { return new Scattering; });
  open(MATERIALS);
  EXPECT_FALSE(getShared(1).GetSubsurfaceShader(getTexture(1)));
  shareEverywhere();
  // The instance is the argument, but the answer must be its copy of the texture: the question is
  // handed on with the copy in place of the instance.
  EXPECT_EQ(getShared(1).GetSubsurfaceShader(getTexture(1)), getShared(1).getSubshader());
  // The nodes have to go before the colour shader's type is restored, which happens before
  // TearDown() would free them.
  BaseDocument::Free(document);
}

TEST_F(SharedShaders, ShareAgainWhatOlderVersionsShared) {
  // The three places where a shared texture may lie: written by each instance, in the hook under
  // the same id, or in the hook and linked from the instances.
  enum class Kept { InEachInstance, InHookById, InHookByLink };
  for (Kept const kept : {Kept::InEachInstance, Kept::InHookById, Kept::InHookByLink}) {
    SCOPED_TRACE(int(kept));
    bool const isInHook = kept != Kept::InEachInstance, isLinked = kept == Kept::InHookByLink;
    Filename const file("mfs://old");
    {
      OldType const shader(ShaderType::Shared, isLinked ? 0 : 1, [] { return new OldSharedShader; });
      OldType const holder(HiddenType::ShaderControl, 1, [] { return new OldHolder; });
      std::unique_ptr<OldType> hook;
      // Held by a pointer, since the hook is replaced in two of the three cases only.
      if (isInHook) hook = std::make_unique<OldType>(HiddenType::MaterialNodesHook, 0, [] { return new OldHook; });
      open(MATERIALS);
      if (isLinked)
        for (int i : {1, 2})
          getTexture(i)->GetDataInstance()->SetData(
              Texture, GeData(document->FindSceneHook(HiddenType::MaterialNodesHook)->GetNodeData<OldHook>()->texture));
      EXPECT_TRUE(SaveDocument(document, file, 0, BINARY));
      BaseDocument::Free(document);
    }
    open(R"({ "cinema": 1 })");
    // Merging with materials alone must still bring the textures kept in the scene hook, although
    // a hook is not a material.
    EXPECT_TRUE(MergeDocument(document, file, SCENEFILTER::Materials));
    EXPECT_EQ(getShared(1).getInstances().size(), 2);
    // Instances write a green texture in all cases, but where the hook has a blue one under the
    // same id or link, that one counts.
    for (int i : {1, 2}) EXPECT_EQ(getColor(i), isInHook ? BLUE : GREEN) << i;
    BaseDocument::Free(document);

    document = LoadDocument(file, {});
    ASSERT_TRUE(document);
    EXPECT_EQ(getShared(1).getInstances().size(), 2);
    for (int i : {1, 2}) EXPECT_EQ(getColor(i), isInHook ? BLUE : GREEN) << i;
    // Once converted, the document has to stay the same through another round of saving and
    // loading.
    std::string const before = getText();
    saveAndOpen();
    EXPECT_EQ(getText(), before);
  }
}

}
