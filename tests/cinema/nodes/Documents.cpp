// Documents as a whole: reading, copying, evaluating.
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <span>
#include <thread>

#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "cinema/BaseTag.h"
#include "cinema/Console.h"
#include "cinema/DocumentFile.h"
#include "cinema/HyperFile.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "cinema/PolygonObject.h"
#include "cinema/RenderData.h"
#include "cinema/ShaderSampling.h"

namespace {
// Documents are released through BaseList2D::Free, so the smart pointer needs this in place of
// delete.
struct FreeDocument {
  void operator()(BaseDocument* document) const { BaseList2D::Free(document); }
};
using Document = std::unique_ptr<BaseDocument, FreeDocument>;

// Reports a failed parse with its message but does not stop the test: the result is then empty,
// and a caller has to check it before use.
Document Parse(char const* json) {
  String error;
  Document document(ParseDocument(json, &error));
  EXPECT_TRUE(document) << error.ToUtf8();
  return document;
}

// The shared scene. Its ids tie the parts together: the material uses the shader "noise", the
// texture tag uses the material "red", and the view uses the camera "cam". Several tests compare
// with its numbers, so a change here reaches far.
constexpr char const* smallScene = R"({ "cinema": 1, "fps": 25, "range": [0, 100], "frame": 10,
  "settings": { "2101": 1 },
  "materials": [ { "id": "red", "type": 5703, "name": "Red",
                   "params": { "2100": [1, 0, 0], "8000": { "link": "noise" } },
                   "reflectionLayers": [ { "32": 1 }, { "active": false } ],
                   "shaders": [ { "id": "noise", "type": 5832 } ] } ],
  "objects": [ { "id": "group", "type": 5140, "name": "Group", "pos": [0, 100, 0], "children": [
                 { "id": "quad", "type": 5100, "name": "Quad", "pos": [10, 0, 0],
                   "points": [[0,0,0],[100,0,0],[100,100,0],[0,100,0]], "polygons": [[0,1,2,3]],
                   "tags": [ { "type": 5616, "material": "red", "params": { "1004": 6 } },
                             { "type": 5671, "uvw": [[[0,0,0],[1,0,0],[1,1,0],[0,1,0]]] } ] } ] },
               { "id": "ball", "type": 5160, "name": "Ball" },
               { "id": "cam", "type": 5103, "name": "Camera", "params": { "500": 18 } } ],
  "render": [ { "active": true, "params": { "5300": 0, "5008": 320, "5009": 240 } } ],
  "camera": "cam" })";
}

TEST(Documents, ReadsTheReadableForm) {
  Document document = Parse(smallScene);
  ASSERT_TRUE(document);
  EXPECT_EQ(document->GetTime().GetFrame(25), 10);
  auto* quad = static_cast<PolygonObject*>(document->FindObject("Quad"));
  ASSERT_TRUE(quad);
  // Global position: the group lies at (0, 100, 0) and the quad at (10, 0, 0) within it.
  EXPECT_EQ(quad->GetMg().offset, Vector(10, 100, 0));
  EXPECT_EQ(quad->GetPolygonCount(), 1);

  auto* texture = static_cast<TextureTag*>(quad->GetTag(NodeType::TextureTag));
  ASSERT_TRUE(texture);
  BaseMaterial* red = document->GetFirstMaterial();
  EXPECT_EQ(texture->GetMaterial(), red);
  EXPECT_EQ(red->GetDataInstance()->GetLink(8000, document.get()), red->GetFirstShader());
  // The settings of a reflection layer lie in the container of the material, shifted by the id of
  // the layer. The text has a whole 1 there, which must have become a real number.
  EXPECT_EQ(red->GetDataInstance()->GetType(red->GetReflectionLayer(0)->GetDataID() + 32), DataType::Real);
  EXPECT_EQ(document->GetActiveRenderData()->GetDataInstance()->GetInt32(5008), 320);

  BaseObject* camera = document->GetRenderBaseDraw()->GetSceneCamera(document.get());
  ASSERT_TRUE(camera);
  // The scene gives a focal length of 18 and no angle. With a film width of 36 the angle is 2 *
  // atan(36 / 36), which is 90 degrees.
  EXPECT_NEAR(camera->GetDataInstance()->GetFloat(1008), 2 * std::atan(36.0 / (2 * 18)), 1e-9);
}

TEST(Documents, ACopyLinksOnlyToItself) {
  Document document = Parse(smallScene);
  // Builds the caches of the original first; otherwise the check below that the copy has none
  // would prove nothing.
  document->ExecutePasses(nullptr, true, true, true, {});
  Document copy(document->GetClone(COPYFLAGS::Document));
  ASSERT_TRUE(copy);
  auto* quad = static_cast<PolygonObject*>(copy->FindObject("Quad"));
  auto* texture = static_cast<TextureTag*>(quad->GetTag(NodeType::TextureTag));
  // Pointers are compared with the nodes of the copy, so a link that still led into the original
  // would fail, even though both materials look alike.
  EXPECT_EQ(texture->GetMaterial(), copy->GetFirstMaterial());
  EXPECT_EQ(copy->GetFirstMaterial()->GetDataInstance()->GetLink(8000, copy.get()),
            copy->GetFirstMaterial()->GetFirstShader());
  EXPECT_EQ(copy->GetActiveRenderData(), copy->GetFirstRenderData());
  EXPECT_EQ(copy->GetRenderBaseDraw()->GetSceneCamera(copy.get()), copy->FindObject("Camera"));
  EXPECT_FALSE(copy->FindObject("Ball")->GetCache());

  // Geometry is shared until one side edits it.
  auto* original = static_cast<PolygonObject*>(document->FindObject("Quad"));
  // Compares addresses and not values: right after copying, both objects use the same array.
  EXPECT_EQ(quad->GetPoints(), original->GetPoints());
  // Asking for write access is what separates the two arrays, so the original must still have 0
  // there.
  quad->EditPoints()[0].x = 7;
  EXPECT_EQ(original->GetPoints()[0].x, 0);
}

// The copy is rendered on another thread, while the user edits and frees what lies in the original.
TEST(Documents, LinksOutOfACopyTellTheirNodeButNeverLeadToIt) {
  Document document = Parse(smallScene);
  Document const other = Parse(smallScene);
  constexpr Int32 OUTSIDE = 1, DELETED = 2;
  BaseObject* const ball = document->FindObject("Ball");
  BaseContainer const& links = *document->GetFirstMaterial()->GetDataInstance();
  // Two targets that a copy cannot contain: a material of another document, and an object that is
  // deleted before the copy is made.
  document->GetFirstMaterial()->GetDataInstance()->SetLink(OUTSIDE, other->GetFirstMaterial());
  document->GetFirstMaterial()->GetDataInstance()->SetLink(DELETED, ball);
  document->StartUndo();
  // The undo step is recorded before the object is freed, as Undo has to bring it back further
  // down.
  document->AddUndo(UNDOTYPE::DELETEOBJ, ball);
  BaseList2D::FreeNode(ball);
  document->EndUndo();

  // Copies the copy as well, since what a link knows of its target has to survive being passed on
  // twice. Both are made while the ball is gone.
  Document const copy(document->GetClone(COPYFLAGS::Document)), second(copy->GetClone(COPYFLAGS::Document));
  // With the ball back, the link in the original finds it again. The copies must still refuse to
  // lead there.
  ASSERT_TRUE(document->Undo());
  EXPECT_EQ(links.GetLink(DELETED, document.get()), document->FindObject("Ball"));
  for (BaseDocument const* each : {copy.get(), second.get()})
    for (Int32 id : {OUTSIDE, DELETED}) {
      BaseLink const& link = *each->GetFirstMaterial()->GetDataInstance()->GetData(id).GetBaseLink();
      // Two separate promises: the link yields no node at all, and yet it can be recognised as
      // meaning the same target as the original link.
      EXPECT_FALSE(link.ForceGetLink()) << id;
      EXPECT_TRUE(link.SameTarget(*links.GetData(id).GetBaseLink())) << id;
    }
}

TEST(Documents, EvaluationKeepsUnchangedCaches) {
  Document document = Parse(smallScene);
  BaseObject* ball = document->FindObject("Ball");
  ASSERT_TRUE(document->ExecutePasses(nullptr, true, true, true, {}));
  // The address is kept to see whether the next evaluation builds anew. With nothing changed it
  // has to be the same object.
  BaseObject* mesh = ball->GetCache();
  ASSERT_TRUE(mesh);
  EXPECT_EQ(mesh->GetDocument(), document.get());
  EXPECT_EQ(mesh->GetCacheParent(), ball);
  ASSERT_TRUE(document->ExecutePasses(nullptr, true, true, true, {}));
  EXPECT_EQ(ball->GetCache(), mesh);
  ball->SetParameter(1110, 50.0);
  ASSERT_TRUE(document->ExecutePasses(nullptr, true, true, true, {}));
  // The changed parameter must reach the geometry: the cache may be kept only as long as nothing
  // it depends on changes.
  EXPECT_NEAR(ball->GetBoxRadius().y, 50, 1e-9);
}

TEST(Documents, EveryFormatKeepsTheContent) {
  for (Int32 format : {DocumentFormat::Binary, DocumentFormat::Json}) {
    Document document = Parse(smallScene);
    BaseObject* quad = document->FindObject("Quad");
    // A key at frame 1, while the scene stands at frame 10. It shows only when the copy is set to
    // that frame and evaluated, so the file must have kept the animation itself.
    quad->SetKey(DescID(903), BaseTime(1, 25), Vector(1, 2, 3));
    document->SetSelection(quad, 0);
    // A link stored under a number of the test's own, to see that user data is saved and points
    // into the loaded document afterwards.
    quad->GetDataInstance()->SetLink(77, document->FindObject("Ball"));
    Filename const file("mfs://round-trip");
    ASSERT_TRUE(SaveDocument(document.get(), file, 0, format));

    String error;
    Document copy(LoadDocument(file, {}, nullptr, &error));
    ASSERT_TRUE(copy) << format << error.ToUtf8();
    auto* read = static_cast<PolygonObject*>(copy->FindObject("Quad"));
    ASSERT_TRUE(read) << format;
    EXPECT_EQ(read->GetMg(), quad->GetMg());
    EXPECT_EQ(read->GetPoints()[2], Vector(100, 100, 0));
    EXPECT_EQ(static_cast<UVWTag*>(read->GetTag(NodeType::UvwTag))->GetDataAddressR()[0].c, Vector(1, 1, 0));
    EXPECT_EQ(static_cast<TextureTag*>(read->GetTag(NodeType::TextureTag))->GetMaterial(), copy->GetFirstMaterial());
    ASSERT_EQ(copy->GetFirstMaterial()->GetReflectionLayerCount(), 2) << format;
    // The first layer of the scene says nothing about being active and is so by default; the
    // second turns it off. Both states have to be told apart after loading.
    EXPECT_EQ(copy->GetFirstMaterial()->GetReflectionLayer(0)->GetFlags(), ReflectionLayer::Active) << format;
    EXPECT_EQ(copy->GetFirstMaterial()->GetReflectionLayer(1)->GetFlags(), 0) << format;
    EXPECT_EQ(read->GetDataInstance()->GetObjectLink(77, copy.get()), copy->FindObject("Ball"));
    EXPECT_EQ(copy->GetActiveObject(), read);
    EXPECT_EQ(copy->GetFps(), 25);
    EXPECT_EQ(copy->GetRenderBaseDraw()->GetSceneCamera(copy.get()), copy->FindObject("Camera"));
    copy->SetTime(BaseTime(1, 25));
    // Only the first of the passes runs, which is enough to bring the key at frame 1 into the
    // position.
    copy->ExecutePasses(nullptr, true, false, false, {});
    EXPECT_EQ(read->GetRelPos(), Vector(1, 2, 3));
  }
}

TEST(Documents, RenderSettingsHaveTheFrameRateOfTheDocumentUntilTheUserChoosesOne) {
  constexpr Int32 frameRate = 5020;
  Document document = Parse(smallScene);
  // The first round leaves the setting alone and expects the 25 of the document. The second sets
  // 30 as a user would, and from then on that value has to win over the rate of the document.
  for (Float const expected : {25, 30}) {
    if (expected == 30) document->UserSetParameter(document->GetActiveRenderData(), DescID(frameRate), expected);
    Filename const file("mfs://rate");
    ASSERT_TRUE(SaveDocument(document.get(), file, 0, DocumentFormat::Json));
    Document const copy(LoadDocument(file, {}, nullptr, nullptr));
    GeData shown;
    ASSERT_TRUE(copy && copy->GetActiveRenderData()->GetParameter(DescID(frameRate), shown));
    EXPECT_EQ(shown.GetFloat(), expected);
  }
}

// The focal length and the angle of view follow each other, which must not round them.
TEST(Documents, TheReadableFormKeepsNumbersToTheLastDigit) {
  constexpr Int32 focalLength = 500, filmWidth = 1006, angle = 1008;
  Document document(BaseDocument::Alloc());
  document->SetFps(25);
  document->SetTime(BaseTime(29, 25));
  for (Int32 i = 1; i <= 300; ++i) {
    BaseObject* const camera = BaseObject::Alloc(Ocamera);
    document->InsertObject(camera, nullptr, nullptr);
    // The film width takes turns between 36, 37.1 and 38.2, and is set before the value that
    // depends on it.
    camera->SetParameter(filmWidth, 36 + i % 3 * 1.1);
    // Odd cameras get a focal length and even ones an angle, so both directions of the conversion
    // are covered. Camera 7 has a film width of 37.1 and a focal length of 10 + 7 / 7.0 = 11.
    camera->SetParameter(i % 2 ? focalLength : angle, i % 2 ? 10 + i / 7.0 : i / 100.0);
  }
  Filename const file("mfs://cameras");
  ASSERT_TRUE(SaveDocument(document.get(), file, 0, DocumentFormat::Json));
  Document const copy(LoadDocument(file, {}, nullptr, nullptr));
  ASSERT_TRUE(copy);
  EXPECT_EQ(copy->GetTime().GetFrame(25), 29);
  BaseObject* read = copy->GetFirstObject();
  // Walks both documents side by side, which works because loading keeps the order of the objects.
  for (BaseObject* camera = document->GetFirstObject(); camera; camera = camera->GetNext()) {
    ASSERT_TRUE(read);
    // Compared without any tolerance: one lost digit, or one conversion too many while reading,
    // makes this fail.
    for (Int32 const id : {focalLength, filmWidth, angle})
      EXPECT_EQ(read->GetDataInstance()->GetFloat(id), camera->GetDataInstance()->GetFloat(id)) << id;
    read = read->GetNext();
  }
}

TEST(Documents, EveryFormatKeepsTheLayersOfShaders) {
  for (Int32 format : {DocumentFormat::Binary, DocumentFormat::Json}) {
    // A small tree of layers: a folder with one child, followed by a layer of another type. The
    // child links to the shader "paint", so a link deep inside custom data has to be resolved as
    // well.
    Document document = Parse(R"({ "cinema": 1, "materials": [ { "type": 5703, "shaders": [
        { "id": "paint", "type": 5832, "name": "Paint" },
        { "type": 1011123, "params": { "1001": { "custom": 1011131, "data": [
            { "type": 1, "params": { "2001": 0.5 }, "children": [
              { "type": 2, "name": "Coat", "params": { "2000": 2, "2002": { "link": "paint" } } } ] },
            { "type": 7, "params": { "1000": false, "2001": 2 } } ] } } } ] } ] })");
    Filename const file("mfs://layers");
    ASSERT_TRUE(SaveDocument(document.get(), file, 0, format));
    Document copy(LoadDocument(file, {}, nullptr, nullptr));
    ASSERT_TRUE(copy);

    BaseShader* const paint = copy->GetFirstMaterial()->GetFirstShader();
    // The layer shader is the second of the material, so it is reached from the first. The cast
    // relies on that order.
    LayerShaderLayer* const folder = static_cast<LayerShader*>(paint->GetNext())->GetFirstLayer();
    ASSERT_TRUE(folder && folder->GetFirstChild() && folder->GetNext()) << format;
    auto const get = [](LayerShaderLayer const* layer, Int32 id) {
      GeData value;
      layer->GetParameter(id, value);
      return value;
    };
    EXPECT_EQ(get(folder, 2001).GetFloat(), 0.5);
    EXPECT_EQ(folder->GetFirstChild()->GetName(copy.get()), "Coat");
    EXPECT_EQ(get(folder->GetFirstChild(), 2000).GetInt32(), 2);
    EXPECT_EQ(get(folder->GetFirstChild(), 2002).GetLink(copy.get()), paint) << format;
    EXPECT_EQ(folder->GetNext()->GetType(), 7);
    EXPECT_FALSE(get(folder->GetNext(), 1000).GetBool());
    // The text holds a whole 2, but the value has to equal the real number 2.0 after the round
    // trip.
    EXPECT_EQ(get(folder->GetNext(), 2001), GeData(2.0));
  }
}

TEST(Documents, ATextureTagOfAnOlderFileHasItsMaterial) {
  Document document = Parse(smallScene);
  auto* tag = static_cast<TextureTag*>(document->FindObject("Quad")->GetTag(NodeType::TextureTag));
  BaseMaterial* const material = tag->GetMaterial();
  // From here on the document belongs to the host's list and is ended by KillDocument. The smart
  // pointer lets go of it, as otherwise it would be freed twice.
  BaseDocument* open = document.release();
  InsertDocument(open);  // links resolve there
  Filename const name("mfs://older-tag");
  AutoAlloc<HyperFile> file;
  BaseLink link;
  link.SetLink(material);
  // Writes by hand what the tag is going to read: the link first, then four vectors. The order is
  // the format.
  ASSERT_TRUE(file->Open(0, name, FILEOPEN::Write) && file->WriteLink(&link));
  // Each vector carries its own number in x, so a mix-up shows. The last one is expected as the z
  // axis, hence the 4 below.
  for (Float const x : {1, 2, 3, 4}) ASSERT_TRUE(file->WriteVector({x, 0, 0}));
  ASSERT_TRUE(file->Close() && file->Open(0, name, FILEOPEN::Read));

  // The tag loses its material first, so the one it has afterwards can only come from the file.
  tag->SetMaterial(nullptr);
  EXPECT_TRUE(tag->ReadClassState(*file, 0));
  EXPECT_EQ(tag->GetMaterial(), material);
  EXPECT_EQ(tag->GetMl().zAxis.x, 4);
  KillDocument(open);
}

TEST(Documents, FaultsAreNamedWithTheirPlace) {
  struct Case {
    char const *json, *error;
  };
  // Each text has one fault, and the second entry is a piece the message must contain, not all of
  // it. Where a line is expected, the text has a line break before the fault, so a count that
  // stays at the start would be noticed; the last case simply ends too early.
  Case const cases[] = {
      {R"({ "fps": 25 })", "cinema"},
      {"{ \"cinema\": 1,\n \"objects\": [ { \"type\": 5159, \"colour\": 1 } ] }", "line 2: The key \"colour\""},
      {R"({ "cinema": 1, "objects": [ { "type": 5616 } ] })", "type 5616"},
      {R"({ "cinema": 1, "objects": [ { "type": 5159, "params": { "7": { "link": "no" } } } ] })", "id \"no\""},
      {R"({ "cinema": 1, "objects": [ { "type": 5100, "points": [[0,0,0]], "polygons": [[0,0,1]] } ] })", "point 1"},
      {"{ \"cinema\": 1, \"materials\": [ { \"id\": \"a\", \"type\": 5703 } ],\n"
       "\"objects\": [ { \"id\": \"a\", \"type\": 5159 } ] }",
       "line 2: The id \"a\" is used twice, first in line 1."},
      {R"({ "cinema": 1, "objects": [ { "type": 5159, "selected": "yes" } ] })", "takes true or false"},
      {R"({ "cinema": 1, "objects": [ { "type": 5159, "pos": [0, "a", 0] } ] })", "three numbers"},
      {R"({ "cinema": 1, "objects": [ { "type": 5159, "lists": { "Passes": [] } } ] })", "no list \"Passes\""},
      {R"({ "cinema": 1, "materials": [ { "type": 5703, "shaders": [ { "type": 1011123, "params": {
            "1001": { "custom": 1011131, "data": [ { "type": 2, "params": { "2001": "half" } } ] } } } ] } ] })",
       "line 2: This kind of layer"},
      {R"({ "cinema": 1, "objects": [ )", "line 1"},
  };
  for (Case const& c : cases) {
    String error;
    // The result is wrapped so that a document that is returned against expectation is freed as
    // well.
    EXPECT_FALSE(Document(ParseDocument(c.json, &error))) << c.json;
    EXPECT_NE(error.ToUtf8().find(c.error), std::string::npos) << error.ToUtf8();
  }
}

// Values that a node does not expect are kept: another version may have written them.
TEST(Documents, OddValuesAreNamedWithTheirPlace) {
  // The whole console is compared below, so what earlier tests left in it has to go.
  ClearConsole();
  // The line breaks in this text count: the messages name the line within it, so joining or
  // splitting lines changes what is expected below.
  Document document = Parse(R"({ "cinema": 1, "materials": [ { "id": "red", "type": 5703,
    "params": { "2000": "yes",
                "8000": "noise",
                "31999": 5, "31998": { "container": [[1, 2]] }, "1057272": "a plug-in's" } } ],
    "objects": [ { "id": "box", "type": 5159, "keys": { "1110": [[0, 1]] } },
                 { "type": 4712 },
                 { "type": 5102, "params": { "90014": 1, "100014": {"link": "red"}, "100015": 9 } } ],
    "camera": "box" })");
  ASSERT_TRUE(document);
  std::string all;
  for (String const& line : GetConsole()) all += line.ToUtf8() + "\n";
  EXPECT_EQ(all, R"(line 6: Nodes of type 4712 are not known here and have no effect; a plug-in may be missing
line 2: the parameter 2000 (Colour) takes true or false, not text
line 3: the parameter 8000 (Texture) takes {"link": "ID"}, not text
line 4: "red" has no parameter 31999
line 5: "box" has no parameter 1110
line 7: the parameter 100014 (Object) does not take "red"
line 7: the parameter 100015 (Area Shape) has no choice 9
line 8: "box" is no camera; the document is seen from the default place
)");
  // The warning does not mean that the value is dropped: it is still there under its number.
  EXPECT_EQ(document->GetFirstMaterial()->GetDataInstance()->GetInt32(31999), 5);
}

TEST(Documents, WholeNumbersCountAsRealsAndSecondsWhereThoseBelong) {
  constexpr Int32 FirstTime = 5017;
  Document document = Parse(R"({ "cinema": 1, "render": [ { "active": true, "params": { "5017": 2 } } ], "objects": [
      { "id": "ball", "type": 5160, "keys": { "1110": [[0, 10], [10, 15]] } } ] })");
  ASSERT_TRUE(document);
  // A plain 2 is taken as two seconds here and not as two frames.
  EXPECT_EQ(document->GetActiveRenderData()->GetDataInstance()->GetTime(FirstTime).Get(), 2);
  document->SetTime(BaseTime(5, document->GetFps()));
  document->ExecutePasses(nullptr, true, false, false, {});
  // The keys are 10 at frame 0 and 15 at frame 10, so frame 5 lies halfway: 10 + 5 / 2 = 12.5.
  EXPECT_DOUBLE_EQ(document->FindObject("ball")->GetDataInstance()->GetFloat(1110), 12.5);
}

TEST(Documents, TheReadableFormHoldsListsOfNodeData) {
  constexpr Int32 sceneNodes = 1054188;
  Document document = Parse(R"({ "cinema": 1, "hooks": [ { "type": 1054188, "lists": { "Scene Nodes": [
      { "type": 5140, "name": "Group", "pos": [1, 2, 3], "children": [ { "type": 5160, "name": "Ball" } ] } ] } } ] })");
  ASSERT_TRUE(document);
  Filename const file("mfs://lists");
  ASSERT_TRUE(SaveDocument(document.get(), file, 0, DocumentFormat::Json));
  // Replaces the parsed document with the one read back, so all that follows is about the saved
  // file.
  document.reset(LoadDocument(file, {}));
  ASSERT_TRUE(document);
  SceneNodesRoot root;
  // The tree belongs to the scene hook and not to the object list, so it has to be asked for by
  // message.
  ASSERT_TRUE(document->FindSceneHook(sceneNodes)->Message(NodeMessage::SceneNodesTree, &root));
  ASSERT_TRUE(root.first && root.first->GetDown());
  EXPECT_EQ(root.first->GetDown()->GetName(), "Ball");
  EXPECT_FALSE(root.first->GetNext());
}

// By their identity objects keep their random colours from one take to the next.
TEST(Documents, ObjectsKeepTheirIdentityWhenOthersAreAdded) {
  // Written by hand, mostly without names.
  constexpr char const *former = R"({ "type": 5160, "pos": [1, 0, 0] }, { "type": 5160, "pos": [2, 0, 0] },
    { "type": 5160, "name": "moon" }, { "type": 5160, "name": "moon" }, { "type": 5160, "id": "sun" },
    { "type": 5140, "pos": [3, 0, 0], "children": [{ "type": 5160, "pos": [1, 0, 0] }, { "type": 5159 }] })",
                       *added = R"({ "type": 5160 }, { "type": 5159, "pos": [1, 0, 0] }, { "type": 5140, "children": [
    { "type": 5160, "pos": [1, 0, 0], "tags": [{ "type": 5616 }] }] },)";
  auto const parse = [](std::string const& objects) {
    return Parse((R"({ "cinema": 1, "objects": [)" + objects + "] }").c_str());
  };
  // Lists the identities with each object before its children, as they stand in the text. They are
  // copied out, so the list outlives the document it came from.
  auto const list = [](BaseDocument& document) {
    std::vector<GeMarker> identities;
    // A lambda cannot call itself by name, so it is passed to itself as the first argument.
    auto const visit = [&](auto const& self, BaseObject* object) -> void {
      for (; object; object = object->GetNext()) {
        identities.push_back(object->GetMarker());
        self(self, object->GetDown());
      }
    };
    visit(visit, document.GetFirstObject());
    return identities;
  };
  std::vector<GeMarker> const known = list(*parse(former));
  std::vector<GeMarker> longer = list(*parse(std::string(added) + former));
  // The added objects stand in front, so the former ones are the last in the list: 4 added and 8
  // former make 12, and the last 8 must be as before.
  EXPECT_TRUE(std::ranges::equal(std::span(longer).last(known.size()), known));
  // Lookalikes must differ too: there are two spheres named "moon", and one added sphere has the
  // same place in its group as a former one.
  for (std::size_t i = 0; i < longer.size(); ++i)
    EXPECT_EQ(std::ranges::count(longer, longer[i]), 1) << i << " shares its identity";

  // Saved, whatever was made, renamed and moved since
  Document document = parse(former);
  document->InsertObject(BaseObject::Alloc(Osphere), nullptr, nullptr);
  document->FindObject("moon")->SetName("mars");
  BaseObject* const last = document->GetFirstObject()->GetNext();
  last->SetRelPos({7, 8, 9});
  // Taken after all changes: loading must give back these identities, although names and places no
  // longer match those they may have been made from.
  std::vector<GeMarker> const edited = list(*document);
  Filename const file("mfs://identities");
  ASSERT_TRUE(SaveDocument(document.get(), file, 0, DocumentFormat::Json));
  EXPECT_EQ(list(*Document(LoadDocument(file, {}))), edited);

  // Then somebody copies an object in that file.
  std::vector<UChar> bytes;
  ASSERT_TRUE(ReadWholeFile(file, bytes));
  std::string text(bytes.begin(), bytes.end());
  // Cuts out the first object, from its opening brace to the first closing one. This holds only
  // while that object contains no braces of its own.
  std::size_t const from = text.find('{', text.find("\"objects\"")), to = text.find('}', from) + 1;
  // Puts a comma and the copy right behind the original, so two objects now claim the same
  // identity.
  text.insert(to, "," + text.substr(from, to - from));
  longer = list(*Parse(text.c_str()));
  ASSERT_EQ(longer.size(), edited.size() + 1);
  // The first of the two keeps its identity and the copy gets a new one. All later objects move by
  // one place in the list and are otherwise untouched.
  EXPECT_EQ(longer[0], edited[0]);
  EXPECT_FALSE(longer[1] == edited[0]);
  EXPECT_TRUE(std::ranges::equal(std::span(longer).subspan(2), std::span(edited).subspan(1)));
}

TEST(Documents, DamagedFilesAreRefused) {
  Document document = Parse(smallScene);
  Filename const file("mfs://sound"), damaged("mfs://damaged");
  ASSERT_TRUE(SaveDocument(document.get(), file, 0, DocumentFormat::Binary));
  std::vector<UChar> bytes;
  ASSERT_TRUE(ReadWholeFile(file, bytes));
  String error;
  // Cuts the file at every seventh length, starting with an empty one. Each piece is shorter than
  // the whole and has to be refused with a message.
  for (std::size_t length = 0; length < bytes.size(); length += 7) {
    ASSERT_TRUE(WriteWholeFile(damaged, bytes.data(), Int64(length)));
    EXPECT_FALSE(Document(LoadDocument(damaged, {}, nullptr, &error))) << length;
    EXPECT_FALSE(error.IsEmpty());
  }
  // A wrong byte may go unnoticed, but never does harm.
  for (std::size_t i = 8; i < bytes.size(); i += 5) {
    std::vector<UChar> wrong = bytes;
    // Turns over four bits of the byte, so the result differs from the original whatever it was.
    wrong[i] ^= 0x55;
    ASSERT_TRUE(WriteWholeFile(damaged, wrong.data(), Int64(wrong.size())));
    Document read(LoadDocument(damaged, {}, nullptr, &error));
    // A document that was read in spite of the damage is copied and freed at once, because that
    // touches its nodes and would bring broken ones to light.
    if (read) Document(read->GetClone(COPYFLAGS::None));
  }
}

TEST(Documents, AFailedSaveLeavesTheFormerFile) {
  Document document = Parse(smallScene);
  // The process number keeps test runs at the same time out of each other's folder.
  std::string const folder = testing::TempDir() + "nubrix-save-" + std::to_string(getpid());
  std::filesystem::create_directories(folder);
  Filename const file((folder + "/scene.cnbd").c_str());
  ASSERT_TRUE(SaveDocument(document.get(), file, 0, DocumentFormat::Binary));
  std::vector<UChar> before, after;
  ASSERT_TRUE(ReadWholeFile(file, before));

  // The process may write no more than a few bytes: the disk is full.
  signal(SIGXFSZ, SIG_IGN);
  // The signal is ignored above because a write beyond the limit would otherwise end the process
  // instead of failing.
  rlimit former{};
  getrlimit(RLIMIT_FSIZE, &former);
  // Only the soft limit is lowered, to 64 bytes. The hard one stays, as an ordinary process could
  // not raise it again.
  rlimit const small{64, former.rlim_max};
  setrlimit(RLIMIT_FSIZE, &small);
  ClearConsole();
  for (Int32 format : {DocumentFormat::Binary, DocumentFormat::Json})
    EXPECT_FALSE(SaveDocument(document.get(), file, 0, format));
  // The limit holds for the whole process, so it is lifted before anything else has to write a
  // file.
  setrlimit(RLIMIT_FSIZE, &former);
  EXPECT_NE(GetConsole().back().ToUtf8().find("could not be saved"), std::string::npos);
  EXPECT_FALSE(SaveDocument(document.get(), Filename((folder + "/missing/scene").c_str()), 0, DocumentFormat::Binary));

  ASSERT_TRUE(ReadWholeFile(file, after));
  EXPECT_EQ(before, after);
  // One entry is the scene itself. A second would be a temporary file that a failed attempt left
  // behind.
  Int32 files = 0;
  for ([[maybe_unused]] auto const& entry : std::filesystem::directory_iterator(folder)) ++files;
  EXPECT_EQ(files, 1);
  std::filesystem::remove_all(folder);
}

TEST(Documents, ASavedDocumentCanBeReadHoweverDeepItIs) {
  Filename const file((testing::TempDir() + "nubrix-deep-" + std::to_string(getpid()) + ".json").c_str());
  // The border lies between 499 and 500 levels. The small depths come first, because the later
  // saves are refused and there has to be a file to load by then.
  for (auto const& [depth, fits] : {std::pair(100, true), {499, true}, {500, false}, {5000, false}}) {
    Document document(BaseDocument::Alloc());
    BaseObject* parent = nullptr;
    for (Int32 i = 0; i < depth; ++i) {
      BaseObject* const object = BaseObject::Alloc(Onull);
      // Each object goes under the one before, so the number of objects is also the depth.
      document->InsertObject(object, parent, nullptr);
      parent = object;
    }
    EXPECT_EQ(SaveDocument(document.get(), file, 0, DocumentFormat::Json), fits) << depth;
    String error;
    // Loading has to succeed in all rounds, also after a refused save: what is refused must not
    // leave an unreadable file.
    EXPECT_TRUE(Document(LoadDocument(file, SCENEFILTER(0), nullptr, &error))) << depth << ": " << error.ToUtf8();
  }
  std::filesystem::remove(file.GetString().ToUtf8());
}

TEST(Documents, NodesOfMissingPluginsAreKept) {
  // Type 4711 is not registered: a container that is saved as it was read.
  Document document =
      Parse(R"({ "cinema": 1, "objects": [ { "type": 4711, "name": "Foreign", "params": { "5": 6 } } ] })");
  ASSERT_TRUE(document);
  for (Int32 format : {DocumentFormat::Binary, DocumentFormat::Json}) {
    Filename const file("mfs://foreign");
    ASSERT_TRUE(SaveDocument(document.get(), file, 0, format));
    // The second round goes on with the document that the first one loaded, so the unknown node
    // passes through both formats one after the other.
    document.reset(LoadDocument(file, {}));
    ASSERT_TRUE(document);
    EXPECT_EQ(document->GetFirstObject()->GetType(), 4711);
    EXPECT_EQ(document->GetFirstObject()->GetDataInstance()->GetInt32(5), 6);
  }
}

TEST(Documents, ViewsProjectThroughTheirCamera) {
  Document document = Parse(R"({ "cinema": 1, "objects": [ { "id": "cam", "type": 5103, "pos": [0, 0, -100],
      "params": { "1008": 1.5707963267948966 } } ], "render": [ { "params": { "5008": 400, "5009": 400 } } ],
      "camera": "cam" })");
  ASSERT_TRUE(document);
  BaseDraw* view = document->GetRenderBaseDraw();
  // 800 x 600, safe frame 600 x 600 in the middle: the angle of 90 degrees spans 200 units at distance 100.
  Vector const centre = view->WorldToScreen({}), corner = view->WorldToScreen({100, 100, 0});
  EXPECT_NEAR((centre - Vector(400, 300, 100)).GetLength(), 0, 1e-9);
  // 600 pixels for 200 units make 3 pixels per unit. The corner lies 300 to the right of the
  // centre and 300 above it, and as y counts downwards on the screen, that is (700, 0).
  EXPECT_NEAR((corner - Vector(700, 0, 100)).GetLength(), 0, 1e-6);
  EXPECT_NEAR((view->ScreenToWorld(700, 0, 100) - Vector(100, 100, 0)).GetLength(), 0, 1e-6);
  view->SetRenderFrame(200, 100);
  // Now the 200 pixels of the width span the 200 units, one pixel each: 100 for the centre and 100
  // more give 200, at half the height.
  EXPECT_NEAR((view->WorldToScreen({100, 0, 0}) - Vector(200, 50, 100)).GetLength(), 0, 1e-6);
}

TEST(Documents, ThreadsWorkOnCopiesOfOne) {
  Document document = Parse(smallScene);
  auto* quad = static_cast<PolygonObject*>(document->FindObject("Quad"));
  {
    // The threads join when this block ends, so the last check and the end of the document come
    // after all of them.
    std::vector<std::jthread> threads;
    for (Int32 t = 0; t < 4; ++t)
      threads.emplace_back([&, t] {
        for (Int32 i = 0; i < 20; ++i) {
          Document copy(document->GetClone(COPYFLAGS::Document));
          auto* own = static_cast<PolygonObject*>(copy->FindObject("Quad"));
          // Reads the original while other threads are copying it, which has to work without a
          // lock on this side.
          EXPECT_EQ(static_cast<DataTag*>(quad->GetTag(NodeType::PointData))->GetDataCount(), 4);
          // Each thread writes its own number and none writes 0, so a value that slips into
          // another copy or into the original is noticed.
          own->EditPoints()[0].x = t + 1;
          EXPECT_TRUE(copy->ExecutePasses(nullptr, true, true, true, {}));
          EXPECT_EQ(own->GetPoints()[0].x, t + 1);
          BaseShader* shader = copy->GetFirstMaterial()->GetFirstShader();
          EXPECT_EQ(shader->InitRender(InitRenderStruct(copy.get())), InitRenderResult::Ok);
          // Belongs to the InitRender above and has to come before the copy is freed at the end of
          // the round.
          shader->FreeRender();
        }
      });
  }
  EXPECT_EQ(quad->GetPoints()[0].x, 0);
}
