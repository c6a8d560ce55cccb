// Pictures of materials as the host's managers and views show them.
#include <chrono>

#include "cinema/BaseBitmap.h"
#include "cinema/BaseMaterial.h"
#include "cinema/C4DThread.h"
#include "cinema/DocumentFile.h"
#include "cinema/MaterialPreview.h"
#include "cinema/NodeMessages.h"
#include "cinema/RenderTypes.h"
#include "cinema/WorldContainer.h"
#include "gui/GlobalPreferences.h"
#include "materials/NodesInDocument.h"
#include "materials/NubrixMaterialParameters.h"
#include "plugin/PluginIds.h"
#include "renderer/GlobalRenderInterface.h"

using namespace Kestal::Nubrix;
using namespace GeneralMaterial;

namespace {

class Thumbnails : public NodesInDocument {
 protected:
  // The colour goes straight into the container, before any picture is asked for. The document
  // owns the material afterwards.
  BaseMaterial* insert(Int32 type, ::Vector const& color = {}) {
    BaseMaterial* const material = BaseMaterial::Alloc(type);
    material->GetDataInstance()->SetVector(Diffuse.color, color);
    document->InsertMaterial(material);
    return material;
  }
  // Red, green and blue in the middle, from 0 to 255.
  static ::Vector getMiddle(BaseBitmap const* bitmap) {
    // Without a bitmap the values stay at -1, which counts neither as red nor as green.
    Int32 r = -1, g = -1, b = -1;
    if (bitmap) bitmap->GetPixel(bitmap->GetWidth() / 2, bitmap->GetHeight() / 2, r, g, b);
    return {Float(r), Float(g), Float(b)};
  }
  static bool isRed(BaseBitmap const* bitmap) {
    ::Vector const middle = getMiddle(bitmap);
    // Light and shade change the brightness, so the test asks for a clear lead over green and not
    // for an exact colour. The lower limit of 60 keeps out black and very dark pictures.
    return middle.x > 60 && middle.x > 2 * middle.y;
  }
  static bool isGreen(BaseBitmap const* bitmap) {
    ::Vector const middle = getMiddle(bitmap);
    return middle.y > 60 && middle.y > 2 * middle.x;
  }

  static constexpr ::Vector RED{0.9, 0.05, 0.05}, GREEN{0.05, 0.9, 0.05};
};

}

TEST_F(Thumbnails, FollowTheMaterialAndThoseThatItUses) {
  BaseMaterial* const paint = insert(MaterialType::General, RED);
  BaseMaterial* const other = insert(MaterialType::General, RED);
  BaseMaterial* const user = insert(MaterialType::Layered);
  constexpr Int32 BASE = 12100;
  user->GetDataInstance()->SetLink(BASE, paint);
  // The first calls only ask for the pictures, which are rendered in the background. After the
  // wait, the same calls return the finished ones.
  auto const look = [&] {
    for (BaseMaterial* const material : {paint, other, user}) material->GetPreview(0), material->GetViewTexture();
    EXPECT_TRUE(WaitForPreviews(60000));
  };
  look();
  for (BaseMaterial* const material : {paint, other, user}) {
    EXPECT_TRUE(isRed(material->GetPreview(0)));
    EXPECT_TRUE(isRed(material->GetViewTexture()));
  }

  BaseBitmap const* const former = other->GetPreview(0);
  // Only paint is edited. The layered material links to it and has to turn green as well, while
  // the other one has no part in it.
  paint->SetParameter(Diffuse.color, GREEN);
  look();
  for (BaseMaterial* const material : {paint, user}) {
    EXPECT_TRUE(isGreen(material->GetPreview(0)));
    EXPECT_TRUE(isGreen(material->GetViewTexture()));
  }
  // The same bitmap as before, so the unrelated material was not rendered again.
  EXPECT_EQ(other->GetPreview(0), former);
}

TEST_F(Thumbnails, AsASceneShowTheSkyInMirrors) {
  BaseMaterial* const mirror = insert(MaterialType::General);
  BaseContainer& look = *mirror->GetDataInstance();
  look.SetBool(DiffuseOn, false);
  look.SetBool(ReflectionOn, true);
  // Makes the surface reflect almost everything, even where it is seen head-on: (998 / 1000)² is
  // about 0.996.
  look.SetFloat(FresnelIor.value, 999);
  look.SetFloat(ReflectionGlossiness.value, 1);
  // In the corner and in the upper half of the ball.
  auto const shoot = [&] {
    // Asks, waits and fetches, like look in the test above. Only the red channel is kept; g and b
    // are there because GetPixel wants them.
    mirror->GetPreview(0);
    EXPECT_TRUE(WaitForPreviews(60000));
    BaseBitmap const* const shown = mirror->GetPreview(0);
    Int32 corner = 0, ball = 0, g, b;
    if (shown)
      shown->GetPixel(2, 2, corner, g, b), shown->GetPixel(shown->GetWidth() / 2, shown->GetHeight() / 3, ball, g, b);
    return std::pair(corner, ball);
  };
  auto const alone = shoot();
  // Nothing about the material changes between the two shots, so the preference alone has to bring
  // about a new picture. It is shared by the whole process and is therefore reset before the
  // results are checked.
  WorldPreferences(VideoPostType::Renderer)->SetBool(GlobalPreferences::PreviewFullScene, true);
  auto const inScene = shoot();
  WorldPreferences(VideoPostType::Renderer)->SetBool(GlobalPreferences::PreviewFullScene, false);
  EXPECT_GT(inScene.first, alone.first + 10) << "the preference asks for another picture";
  // The ball has to be at least half as bright as the corner, which it can only get from
  // reflecting its surroundings.
  EXPECT_GT(inScene.second, inScene.first / 2);
}

// Whoever has asked goes on soon, with the picture as far as it is rendered. A busy machine gets more time and tries.
TEST_F(Thumbnails, EndAtABreak) {
  using Clock = std::chrono::steady_clock;
  // Is never started as a thread. It is passed along with the request so that the renderer can ask
  // it for a break, which it reports once its time is up.
  class Caller final : public C4DThread {
   public:
    explicit Caller(int seconds) : end(Clock::now() + std::chrono::seconds(seconds)) {}
    void Main() override {}
    Bool TestDBreak() override {
      // Remembered from any one of the calls, since the state is only of interest while the
      // picture is being made.
      countsAsRender |= GlobalRenderInterface::getRunningState() != 0;
      return Clock::now() > end;
    }
    bool countsAsRender = false;
    Clock::time_point const end;
  };
  // Takes the place of the fixture's empty document, which has to be freed before its pointer is
  // overwritten.
  BaseDocument::Free(document);
  document = ParseDocument(R"({ "cinema": 1,
    "materials": [ {"id": "a", "type": 1032100, "params": {"4300": [0.9, 0.05, 0.05], "4904": true, "4901": 100.0}} ],
    "objects": [ {"type": 5160, "name": "Object", "tags": [ {"type": 5616, "material": "a"} ]} ] })");
  AutoAlloc<BaseBitmap> bitmap;
  bitmap->Init(300, 300);
  bool isSoon = false;
  // Tries 1, 2, 4, 8, 16 and 32 seconds at most, 63 in all, and stops at the first try that
  // returns in time with a red picture.
  for (int seconds = 1; seconds <= 32 && !(isSoon && isRed(bitmap)); seconds *= 2) {
    Caller caller(seconds);
    MatPreviewGenerateImage request{document, bitmap, &caller, 1, false, 0};
    EXPECT_TRUE(document->GetFirstMaterial()->Message(NodeMessage::PreviewImage, &request));
    // Measured from the moment of the break, not from the start, and before anything else can add
    // to the time.
    isSoon = Clock::now() - caller.end < std::chrono::milliseconds(300);
    // The rendering must not finish by itself within any of the tries, or there would be no break
    // to test.
    EXPECT_EQ(request.result, RenderResult::UserBreak);
    EXPECT_FALSE(caller.countsAsRender) << "of which the user gets warnings";
  }
  EXPECT_TRUE(isSoon);
  EXPECT_TRUE(isRed(bitmap));
}
