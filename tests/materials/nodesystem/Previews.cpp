// The pictures in the nodes.
#include "cinema/Desktop.h"
#include "materials/nodesystem/NodeEditorWindow.h"

using namespace Kestal::Nubrix;

class Previews : public NodeEditorWindow {
 protected:
  // In the middle of the node's picture
  ::Vector getColor(Node const& node) {
    auto const at = getView()->getViewPlacement().toPixels(node.getOuterBoundingBox().min);
    BaseBitmap* picture = user().Snapshot(CANVAS);
    Int32 r, g, b;
    // These offsets are pixels and do not follow the zoom, so they meet the picture only while a
    // test leaves the zoom alone.
    picture->GetPixel(int(at.x) + 80, int(at.y) + 62, r, g, b);
    BaseBitmap::Free(picture);
    return {r / 255., g / 255., b / 255.};
  }
  bool comes(Node const& node, std::function<bool(::Vector const&)> const& isWanted) {
    // Pictures may arrive some time after the edit. The canvas is captured again on each try until
    // the colour fits or the limit is reached, which gives false.
    return host->PumpUntil([&] { return isWanted(getColor(node)); }, 60000);
  }
};

TEST_F(Previews, ShowMaterialsAndShadersAsTheyAreNow) {
  constexpr Int32 COLOR = 1000;
  BaseShader* const shader = addShader(NodeType::ColourShader);
  shader->SetParameter(DescID(COLOR), GeData(::Vector(1, 0, 0)));
  Node* const first = drop(*shader, 200, 200);
  Node* const second = drop(*addMaterial(MaterialType::General), 600, 200);
  // The limits leave room for small deviations: of 255, red has to be at least 205 and green at
  // most about 50.
  auto const isRed = [](::Vector const& c) { return c.x > 0.8 && c.y < 0.2; };
  auto const isGreen = [](::Vector const& c) { return c.y > 0.8 && c.x < 0.2; };
  EXPECT_TRUE(comes(*first, isRed));
  EXPECT_TRUE(comes(*second, [](::Vector const& c) { return c.x > 0.2; }));
  // Red has been seen by now, so green can only come from a picture that was made again after this
  // edit.
  document->UserSetParameter(shader, DescID(COLOR), GeData(::Vector(0, 1, 0)));
  EXPECT_TRUE(comes(*first, isGreen));
  PictureWindows(SOURCE_DIR "/build/windows/nodes/previews");
}

TEST_F(Previews, FollowTheTexturesThatLeadIntoThem) {
  // The material links the mix, and the mix links a red colour shader, so the colour comes from
  // one node further down.
  open(R"({ "cinema": 1, "objects": [], "materials": [ { "type": 1032100, "params": { "4301": { "link": "mix" } },
    "shaders": [ { "id": "mix", "type": 1011109, "params": { "1006": { "link": "paint" } },
      "shaders": [ { "id": "paint", "type": 5832, "params": { "1000": [1, 0, 0] } } ] } ] } ] })");
  BaseMaterial* const material = document->GetFirstMaterial();
  ASSERT_TRUE(drop(*material, 600, 100));
  BaseShader* const mix = material->GetFirstShader();
  ASSERT_TRUE(mix && mix->GetFirstShader());
  place(*find(mix), 0.2, 0.2);
  EXPECT_TRUE(comes(*find(mix), [](::Vector const& c) { return c.x > 0.8 && c.y < 0.2; }));
  // The edit is made to the inner shader, while the picture watched is that of the mix that links
  // it.
  document->UserSetParameter(mix->GetFirstShader(), DescID(1000), GeData(::Vector(0, 1, 0)));
  EXPECT_TRUE(comes(*find(mix), [](::Vector const& c) { return c.y > 0.8 && c.x < 0.2; }));
}

TEST_F(Previews, AreReadyInPhotographsOfAllWindows) {
  BaseShader* const shader = addShader(NodeType::ColourShader);
  Node const* const node = drop(*shader, 200, 200);
  // The place is worked out while the window is still open, for use in the photograph later.
  auto const at = getView()->getViewPlacement().toPixels(node->getOuterBoundingBox().min);
  // With the window closed and the colour changed afterwards, the red in the photograph cannot
  // come from a picture shown before.
  user().CloseWindow();
  shader->SetParameter(DescID(1000), GeData(::Vector(1, 0, 0)));
  PictureEveryWindow(Filename((folder / "pictures").c_str()));
  AutoAlloc<BaseBitmap> picture;
  ASSERT_EQ(picture->Init(Filename((folder / "pictures/Node material editor.png").c_str())), 1);
  // The photograph has the menu bar above the canvas, so canvas places move down by this much.
  constexpr int MENUS = 20;
  Int32 r, g, b;
  picture->GetPixel(int(at.x) + 80, int(at.y) + 62 + MENUS, r, g, b);
  EXPECT_EQ(::Vector(r, g, b), ::Vector(255, 0, 0));
}

TEST_F(Previews, AreIconsWhereThereIsNoPicture) {
  Node const* const edges = drop(*addShader(ShaderType::RoundEdges), 200, 200);
  auto const at = getView()->getViewPlacement().toPixels(edges->getOuterBoundingBox().min);
  auto const hasIcon = [&] {
    std::unique_ptr<BaseBitmap> const canvas(user().Snapshot(CANVAS));
    Int32 brightest = 0, darkest = 255;
    // An area of 90 x 87 pixels around the point that getColor reads.
    for (Int32 x = 35; x < 125; ++x)
      for (Int32 y = 18, r, g, b; y < 105; ++y) {
        canvas->GetPixel(int(at.x) + x, int(at.y) + y, r, g, b);
        brightest = std::max({brightest, r, g, b});
        // Takes the strongest channel of each pixel, so a pure colour does not count as dark: 200,
        // 0, 0 gives 200 and only near-black gives a low value.
        darkest = std::min({darkest, std::max({r, g, b})});
      }
    // A full red of 255 fails the upper limit, and a single black pixel fails the last one.
    return brightest > 120 && brightest < 250 && darkest > 30;  // neither a red frame nor black
  };
  EXPECT_TRUE(host->PumpUntil(hasIcon, 60000));
  PictureWindows(SOURCE_DIR "/build/windows/nodes/icons");
}
