/*
 * Exercises the background painting of material pictures and rendering into the picture viewer by
 * command. A plugin material paints one pixel and counts its paintings, so a test can tell from
 * count and colour what was made anew. A look at a material asks for its picture, WaitForPreviews
 * lets the work finish, and a second look finds the result. The count, the switch that holds
 * painting back and the told change are shared by the tests.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>

#include "TestHost.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/C4DThread.h"
#include "cinema/CommandData.h"
#include "cinema/MainLoop.h"
#include "cinema/MaterialData.h"
#include "cinema/MaterialPreview.h"
#include "cinema/NodeMessages.h"
#include "cinema/PictureViewer.h"
#include "cinema/Registration.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "cinema/src/render/CommandRender.h"

namespace {
constexpr Int32 MaterialType = 9990002, ShownChange = 100, User = 101;
std::atomic<Int32> gPainted = 0;  // thumbnails and view textures
// While set, a thumbnail is not finished before its thread is told to break. Atomic, as painting
// may read it while the test changes it.
std::atomic<Bool> gWaitsForBreak = false;

// Paints its pictures red when the standard scene shows a copy of it, which knows nothing of the user's document. It
// tells of changes by a parameter.
class PaintedMaterial final : public MaterialData {
 public:
  Bool Message(GeListNode* node, Int32 type, void* data) override {
    if (type == NodeMessage::PreviewObject) static_cast<MatPreviewObjectInfo*>(data)->handlePreview = true;
    if (type == NodeMessage::PreviewParameter) *static_cast<Int32*>(data) = ShownChange;
    if (type != NodeMessage::PreviewImage) return true;
    auto& image = *static_cast<MatPreviewGenerateImage*>(data);
    while (gWaitsForBreak && !image.thread->TestBreak()) GeSleep(1);
    Paint(static_cast<BaseMaterial*>(node), image.document, *image.bitmap);
    // The pixel is painted even after a break; only the result, 6 instead of 0, tells that the
    // break came.
    image.result = image.thread && image.thread->TestBreak() ? 6 : 0;
    return true;
  }
  Bool InitGLImage(BaseMaterial* material, BaseDocument* document, BaseThread*, BaseBitmap* bitmap, Int32,
                   Bool) override {
    Paint(material, document, *bitmap);
    return true;
  }
  Bool GetDParameter(GeListNode* node, DescID const& id, GeData& value, DESCFLAGS_GET& flags) override {
    BaseContainer const& data = *static_cast<BaseMaterial*>(node)->GetDataInstance();
    // Other parameters are left alone with true. For this one the helper answers from gToldChange,
    // so raising that number changes what the material tells without touching its data.
    return id[0].id != ShownChange || GetDParameterPreview(data, &value, flags, ShownChange, gToldChange, nullptr);
  }
  static inline Int32 gToldChange = 0;

 private:
  static void Paint(BaseMaterial const* material, BaseDocument const* document, BaseBitmap& bitmap) {
    // Red needs three things: the document has the standard scene's object, this material is its
    // first, and the link to the user's document leads nowhere. Otherwise the pixel stays black.
    const Bool isDressed = document->FindObject("Object") && document->GetFirstMaterial() == material &&
                           !material->GetData().GetLink(User, nullptr);
    bitmap.SetPixel(0, 0, isDressed ? 255 : 0, 0, 0);
    gPainted++;
  }
};

BaseMaterial* AddMaterial(BaseDocument* document) {
  // A static, so the type is registered by the first call alone, however many materials the tests
  // add.
  static const Bool isKnown = RegisterMaterialPlugin(
      MaterialType, "Painted", 0, [] { return new PaintedMaterial; }, "", 0);
  EXPECT_TRUE(isKnown);
  BaseMaterial* material = BaseMaterial::Alloc(MaterialType);
  material->GetDataInstance()->SetLink(User, document);
  document->InsertMaterial(material);
  return material;
}

Int32 RedOf(BaseBitmap const* bitmap) {
  // Stays -1 when there is no bitmap, which tells a missing picture from a black one with 0.
  Int32 r = -1, g, b;
  if (bitmap) bitmap->GetPixel(0, 0, r, g, b);
  return r;
}
}

TEST(Preview, WhoeverLooksGetsThePictureOfTheLastChange) {
  const DocumentPointer document = Parse(R"({ "cinema": 1 })");
  BaseMaterial* materials[3];
  for (BaseMaterial*& material : materials) material = AddMaterial(document.get());
  gPainted = 0;
  EXPECT_TRUE(WaitForPreviews(60000));
  EXPECT_EQ(gPainted, 0) << "nobody has looked";

  // The pictures painted after all have been looked at.
  auto const look = [&] {
    const Int32 before = gPainted;
    // The first turn asks for what is missing or outdated. The second looks at the finished
    // pictures, and would raise the count if looking alone had them painted again.
    for (Int32 turn = 0; turn < 2; turn++) {
      for (BaseMaterial* material : materials) {
        material->GetPreview(0);
        material->GetViewTexture();
      }
      EXPECT_TRUE(WaitForPreviews(60000));
    }
    return gPainted - before;
  };
  EXPECT_FALSE(materials[0]->GetPreview(0));
  // Three materials with a thumbnail and a view texture each: 3 * 2 = 6, though look asked for
  // them twice.
  EXPECT_EQ(look(), 6);
  EXPECT_EQ(RedOf(materials[0]->GetPreview(0)), 255);
  EXPECT_EQ(RedOf(materials[0]->GetViewTexture()), 255);
  EXPECT_EQ(look(), 0);
  materials[1]->SetParameter(1, 5);
  EXPECT_EQ(look(), 2);
  PaintedMaterial::gToldChange++;
  EXPECT_EQ(look(), 6);
}

TEST(Preview, WaitsUntilAnUndoneMaterialComesBack) {
  const DocumentPointer document = Parse(R"({ "cinema": 1 })");
  BaseMaterial* material = AddMaterial(document.get());
  material->GetPreview(0);
  material->Remove();
  EXPECT_TRUE(WaitForPreviews(60000));
  EXPECT_FALSE(material->GetPreview(0)) << "its images lie beside the document";
  document->InsertMaterial(material);
  material->GetPreview(0);
  EXPECT_TRUE(WaitForPreviews(60000));
  EXPECT_TRUE(material->GetPreview(0));
}

TEST(Preview, AChangeOrAStopBreaksTheRunningOne) {
  const DocumentPointer document = Parse(R"({ "cinema": 1 })");
  BaseMaterial* material = AddMaterial(document.get());
  gWaitsForBreak = true;
  material->Update(true, true);
  // Must run out of time, since the painting holds until a break.
  EXPECT_FALSE(WaitForPreviews(50));
  material->Update(true, true);  // breaks the first
  EXPECT_FALSE(WaitForPreviews(50));
  StopAllThreads();  // breaks the second, which starts again later
  // Cleared only after the stop; earlier, the second painting could have ended by itself without
  // being broken.
  gWaitsForBreak = false;
  EXPECT_TRUE(WaitForPreviews(60000));
  EXPECT_EQ(RedOf(material->GetPreview(0)), 255);
}

TEST(Preview, TheHostShadesItsOwnMaterials) {
  const DocumentPointer document = Parse(R"({ "cinema": 1, "materials": [ { "type": 5703,
      "params": { "2100": [1, 0, 0], "8000": {"link": "texture"} },
      "shaders": [ { "id": "texture", "type": 5832, "params": { "1000": [0, 1, 0] } } ] } ] })");
  constexpr Int32 Size = 40;
  const std::unique_ptr<BaseBitmap> bitmap(RenderMaterialPreview(document->GetFirstMaterial(), Size));
  ASSERT_TRUE(bitmap);
  // Green minus red tells who gave the colour: the red parameter makes it negative, the linked
  // green shader positive, and a grey background 0.
  auto const greenAt = [&](Int32 x, Int32 y) {
    Int32 r = -1, g = -1, b = -1;
    bitmap->GetPixel(x, y, r, g, b);
    return g - r;
  };
  EXPECT_GT(greenAt(12, 10), 200) << "towards the light";
  EXPECT_LT(greenAt(31, 31), 150);
  EXPECT_EQ(greenAt(0, 0), 0) << "beside the ball";
}

TEST(PictureViewer, RendersByCommandUntilStopped) {
  BaseDocument* document = Parse(R"({ "cinema": 1, "render": [ { "active": true,
      "params": { "5300": 9990001, "5008": 8, "5009": 8 }, "videoPosts": [ { "type": 9990001 } ] } ] })")
                               .release();
  InsertDocument(document);
  SetActiveDocument(document);
  GetTestEngine() = {};
  std::atomic<Bool> waits = false;
  GetTestEngine().execute = [&](VideoPostStruct const& call) {
    EXPECT_TRUE(CheckIsRunning(3));
    while (waits && !call.thread->TestBreak()) GeSleep(1);
    return 0;
  };

  ASSERT_TRUE(CallCommand(HostCommand::RenderToPictureViewer));
  EXPECT_TRUE(CheckIsRunning(3)) << "from the command on";
  EXPECT_TRUE(GetTestEngine().calls.empty()) << "the work begins when the command has returned";
  // Comes while the first render is still waiting to begin; if it were accepted, a second end
  // would be counted below.
  CallCommand(HostCommand::RenderToPictureViewer);
  ASSERT_TRUE(WaitForRender(60000));
  EXPECT_EQ(std::count(GetTestEngine().calls.begin(), GetTestEngine().calls.end(), "end"), 1) << "one at a time";

  // The entry holds a picture of its own; it can be deleted like any node.
  PictureViewer* viewer = CreatePictureViewer(-2);
  BaseList2D* probe = viewer->OpenRendering("probe", 1, 0, 0, {});
  // The probe was opened only to reach the entry before it, which the command's render has left in
  // the viewer.
  BaseList2D* rendering = probe->GetPred();
  ASSERT_TRUE(rendering && rendering->GetDown());
  EXPECT_TRUE(viewer->IsOpen());
  EXPECT_EQ(GetPicture(rendering->GetDown())->GetWidth(), 8);
  BaseList2D::Free(rendering);
  viewer->EndRendering(rendering, 1);  // is gone: no effect
  BaseList2D::Free(probe);

  waits = true;
  CommandRender::Get().Begin(document, true, false);
  EXPECT_TRUE(IsTakeRenderRunning());
  EXPECT_FALSE(WaitForRender(50));
  EXPECT_TRUE(StopExternalRenderer());
  EXPECT_TRUE(WaitForRender(60000));
  EXPECT_FALSE(StopExternalRenderer());
  KillDocument(document);
  // The engine's function refers to the local waits, so it must go before the test returns.
  GetTestEngine() = {};
}
