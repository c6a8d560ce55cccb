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

namespace {
constexpr Int32 MaterialType = 9990002;
std::atomic<Int32> gLastPictures = 0;  // how many previews were painted
std::atomic<Bool> gWaitsForBreak = false;

// Paints its preview red when the standard scene shows a copy of it.
class PaintedMaterial final : public MaterialData {
 public:
  Bool Message(GeListNode*, Int32 type, void* data) override {
    if (type == NodeMessage::PreviewObject) static_cast<MatPreviewObjectInfo*>(data)->handlePreview = true;
    if (type != NodeMessage::PreviewImage) return true;
    auto& image = *static_cast<MatPreviewGenerateImage*>(data);
    while (gWaitsForBreak && !image.thread->TestBreak()) GeSleep(1);
    const BaseMaterial* shown = image.document->GetFirstMaterial();
    const Bool isDressed = image.document->FindObject("Object") && shown && shown->GetType() == MaterialType;
    image.bitmap->SetPixel(0, 0, isDressed ? 255 : 0, 0, 0);
    image.result = image.thread && image.thread->TestBreak() ? 6 : 0;
    gLastPictures++;
    return true;
  }
};

BaseMaterial* AddMaterial(BaseDocument* document) {
  static const Bool isKnown = RegisterMaterialPlugin(
      MaterialType, "Painted", 0, [] { return new PaintedMaterial; }, "", 0);
  EXPECT_TRUE(isKnown);
  BaseMaterial* material = BaseMaterial::Alloc(MaterialType);
  document->InsertMaterial(material);
  return material;
}

Int32 RedOf(const BaseBitmap* bitmap) {
  Int32 r = -1, g, b;
  if (bitmap) bitmap->GetPixel(0, 0, r, g, b);
  return r;
}
}

TEST(Preview, MaterialsPaintTheirOwnPicture) {
  const DocumentPointer document = Parse(R"({ "cinema": 1 })");
  BaseMaterial* material = AddMaterial(document.get());
  EXPECT_FALSE(material->GetPreview(0));
  ASSERT_TRUE(material->Update(true, true));
  ASSERT_TRUE(WaitForPreviews(5000));
  EXPECT_EQ(RedOf(material->GetPreview(0)), 255);
}

TEST(Preview, AChangeOrAStopBreaksTheRunningOne) {
  const DocumentPointer document = Parse(R"({ "cinema": 1 })");
  BaseMaterial* material = AddMaterial(document.get());
  gWaitsForBreak = true;
  material->Update(true, true);
  EXPECT_FALSE(WaitForPreviews(50));
  material->Update(true, true);  // breaks the first
  EXPECT_FALSE(WaitForPreviews(50));
  StopAllThreads();  // breaks the second, which starts again later
  gWaitsForBreak = false;
  EXPECT_TRUE(WaitForPreviews(5000));
  EXPECT_EQ(RedOf(material->GetPreview(0)), 255);
}

TEST(PictureViewer, RendersByCommandUntilStopped) {
  BaseDocument* document = Parse(R"({ "cinema": 1, "render": [ { "active": true,
      "params": { "5300": 9990001, "5008": 8, "5009": 8 }, "videoPosts": [ { "type": 9990001 } ] } ] })")
                               .release();
  InsertDocument(document);
  SetActiveDocument(document);
  GetTestEngine() = {};
  std::atomic<Bool> waits = false;
  GetTestEngine().execute = [&](const VideoPostStruct& call) {
    EXPECT_TRUE(CheckIsRunning(3));
    while (waits && !call.thread->TestBreak()) GeSleep(1);
    return 0;
  };

  ASSERT_TRUE(CallCommand(HostCommand::RenderToPictureViewer));
  EXPECT_TRUE(CheckIsRunning(3)) << "from the command on";
  EXPECT_TRUE(GetTestEngine().calls.empty()) << "the work begins when the command has returned";
  CallCommand(HostCommand::RenderToPictureViewer);
  ASSERT_TRUE(WaitForRender(5000));
  EXPECT_EQ(std::count(GetTestEngine().calls.begin(), GetTestEngine().calls.end(), "end"), 1) << "one at a time";

  // The entry holds a picture of its own; it can be deleted like any node.
  PictureViewer* viewer = CreatePictureViewer(-2);
  BaseList2D* probe = viewer->OpenRendering("probe", 1, 0, 0, {});
  BaseList2D* rendering = probe->GetPred();
  ASSERT_TRUE(rendering && rendering->GetDown());
  EXPECT_TRUE(viewer->IsOpen());
  EXPECT_EQ(GetPicture(rendering->GetDown())->GetWidth(), 8);
  BaseList2D::Free(rendering);
  viewer->EndRendering(rendering, 1);  // is gone: no effect
  BaseList2D::Free(probe);

  waits = true;
  CallCommand(HostCommand::RenderAllTakes);
  EXPECT_TRUE(IsTakeRenderRunning());
  EXPECT_FALSE(WaitForRender(50));
  EXPECT_TRUE(StopExternalRenderer());
  EXPECT_TRUE(WaitForRender(5000));
  EXPECT_FALSE(StopExternalRenderer());
  KillDocument(document);
  GetTestEngine() = {};
}
