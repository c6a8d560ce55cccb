// Documents as a whole: reading, copying, evaluating.
#include <gtest/gtest.h>

#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseShader.h"
#include "cinema/BaseTag.h"
#include "cinema/DocumentFile.h"
#include "cinema/NodeTypes.h"
#include "cinema/PolygonObject.h"
#include "cinema/RenderData.h"

namespace {
struct FreeDocument {
  void operator()(BaseDocument* document) const { BaseList2D::Free(document); }
};
using Document = std::unique_ptr<BaseDocument, FreeDocument>;

Document Parse(char const* json) {
  String error;
  Document document(ParseDocument(json, &error));
  EXPECT_TRUE(document) << error.ToUtf8();
  return document;
}

constexpr char const* smallScene = R"({ "cinema": 1, "fps": 25, "range": [0, 100], "frame": 10,
  "settings": { "2101": 1 },
  "materials": [ { "id": "red", "type": 5703, "name": "Red",
                   "params": { "2100": [1, 0, 0], "8000": { "link": "noise" } },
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
  EXPECT_EQ(quad->GetMg().offset, Vector(10, 100, 0));
  EXPECT_EQ(quad->GetPolygonCount(), 1);

  auto* texture = static_cast<TextureTag*>(quad->GetTag(NodeType::TextureTag));
  ASSERT_TRUE(texture);
  BaseMaterial* red = document->GetFirstMaterial();
  EXPECT_EQ(texture->GetMaterial(), red);
  EXPECT_EQ(red->GetDataInstance()->GetLink(8000, document.get()), red->GetFirstShader());
  EXPECT_EQ(document->GetActiveRenderData()->GetDataInstance()->GetInt32(5008), 320);

  BaseObject* camera = document->GetRenderBaseDraw()->GetSceneCamera(document.get());
  ASSERT_TRUE(camera);
  EXPECT_NEAR(camera->GetDataInstance()->GetFloat(1008), 2 * std::atan(36.0 / (2 * 18)), 1e-9);
}

TEST(Documents, ACopyLinksOnlyToItself) {
  Document document = Parse(smallScene);
  document->ExecutePasses(nullptr, true, true, true, {});
  Document copy(document->GetClone(COPYFLAGS::Document));
  ASSERT_TRUE(copy);
  auto* quad = static_cast<PolygonObject*>(copy->FindObject("Quad"));
  auto* texture = static_cast<TextureTag*>(quad->GetTag(NodeType::TextureTag));
  EXPECT_EQ(texture->GetMaterial(), copy->GetFirstMaterial());
  EXPECT_EQ(copy->GetFirstMaterial()->GetDataInstance()->GetLink(8000, copy.get()),
            copy->GetFirstMaterial()->GetFirstShader());
  EXPECT_EQ(copy->GetActiveRenderData(), copy->GetFirstRenderData());
  EXPECT_EQ(copy->GetRenderBaseDraw()->GetSceneCamera(copy.get()), copy->FindObject("Camera"));
  EXPECT_FALSE(copy->FindObject("Ball")->GetCache());

  // Geometry is shared until one side edits it.
  auto* original = static_cast<PolygonObject*>(document->FindObject("Quad"));
  EXPECT_EQ(quad->GetPoints(), original->GetPoints());
  quad->EditPoints()[0].x = 7;
  EXPECT_EQ(original->GetPoints()[0].x, 0);
}

TEST(Documents, EvaluationKeepsUnchangedCaches) {
  Document document = Parse(smallScene);
  BaseObject* ball = document->FindObject("Ball");
  ASSERT_TRUE(document->ExecutePasses(nullptr, true, true, true, {}));
  BaseObject* mesh = ball->GetCache();
  ASSERT_TRUE(mesh);
  EXPECT_EQ(mesh->GetDocument(), document.get());
  EXPECT_EQ(mesh->GetCacheParent(), ball);
  ASSERT_TRUE(document->ExecutePasses(nullptr, true, true, true, {}));
  EXPECT_EQ(ball->GetCache(), mesh);
  ball->SetParameter(1110, 50.0);
  ASSERT_TRUE(document->ExecutePasses(nullptr, true, true, true, {}));
  EXPECT_NEAR(ball->GetBoxRadius().y, 50, 1e-9);
}

TEST(Documents, EveryFormatKeepsTheContent) {
  for (Int32 format : {1001026, 1001027}) {
    Document document = Parse(smallScene);
    BaseObject* quad = document->FindObject("Quad");
    quad->SetKey(DescID(903), BaseTime(1, 25), Vector(1, 2, 3));
    document->SetSelection(quad, 0);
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
    EXPECT_EQ(read->GetDataInstance()->GetObjectLink(77, copy.get()), copy->FindObject("Ball"));
    EXPECT_EQ(copy->GetActiveObject(), read);
    EXPECT_EQ(copy->GetFps(), 25);
    EXPECT_EQ(copy->GetRenderBaseDraw()->GetSceneCamera(copy.get()), copy->FindObject("Camera"));
    copy->SetTime(BaseTime(1, 25));
    copy->ExecutePasses(nullptr, true, false, false, {});
    EXPECT_EQ(read->GetRelPos(), Vector(1, 2, 3));
  }
}
