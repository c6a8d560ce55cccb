// From a material in the document to its picture: the node editor as a person uses it.
#include "cinema/Desktop.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "materials/NubrixMaterialParameters.h"
#include "materials/nodesystem/NodeEditorWindow.h"
#include "materials/utils/ShaderTree.h"

using namespace Kestal::Nubrix;

namespace {

constexpr Int32 TEXTURE = GeneralMaterial::Emission.texture, DIFFUSE = GeneralMaterial::Diffuse.texture;

// Each test starts from a small scene whose object wears the material "glow", so what is linked to
// that material can be seen in a render.
class ThinRoad : public NodeEditorWindow {
 protected:
  void SetUp() override {
    NodeEditorWindow::SetUp();
    // The tag finds its material by the id "glow", not by the name "Glow"; the two must not be
    // mixed up when the scene is edited.
    open(R"({ "cinema": 1, "camera": "cam",
      "objects": [{ "type": 5103, "id": "cam" },
                  { "type": 5105, "tags": [{ "type": 5616, "material": "glow" }] }],
      "materials": [{ "type": 1032100, "id": "glow", "name": "Glow",
                      "params": { "4101": false, "4105": true, "4701": [1, 1, 1] } }],
      "render": [{ "active": true, "params": { "5300": 1030480 },
                   "videoPosts": [{ "type": 1030480, "params": { "2501": 1 } }] }] })");
    material = document->GetFirstMaterial();
  }

  // The shader is linked to nothing yet; a drag in the editor has to do that.
  BaseShader* addColour(Vector const& colour) {
    BaseShader* const shader = addShader(NodeType::ColourShader);
    shader->SetParameter(DescID(1000), GeData(colour));
    return shader;
  }
  // Gives null when nothing is linked to the port, which is how the test sees that undo has taken
  // the link away.
  BaseList2D* getLinked(BaseMaterial& owner, Int32 port = TEXTURE) const {
    return owner.GetDataInstance()->GetLink(port, document);
  }

  BaseMaterial* material = nullptr;
};

}

TEST_F(ThinRoad, AConnectionIsDrawnRenderedAndUndone) {
  Node* const target = drop(*material, 700, 200);
  ASSERT_TRUE(target);
  BaseShader* const green = addColour({0, 1, 0});
  Node* const source = drop(*green, 300, 200);
  ASSERT_TRUE(source);
  PictureWindows(SOURCE_DIR "/build/windows/nodes/before");
  drag(getOutput(*source), getInput(*target, TEXTURE));
  PictureWindows(SOURCE_DIR "/build/windows/nodes");
  // One drag does two things: it sets the link and moves the shader from the orphans to the
  // material. Both are checked after each step below.
  EXPECT_EQ(getLinked(*material), green);
  EXPECT_EQ(getOwner(*green), material);

  AutoAlloc<MultipassBitmap> picture(16, 16, ColourMode::Rgb8);
  ASSERT_EQ(RenderDocument(document, document->GetActiveRenderData()->GetData(), nullptr, nullptr, picture,
                           RENDERFLAGS::ExternalRender, nullptr),
            0);
  Int32 r, g, b;
  picture->GetPixel(8, 8, r, g, b);
  // Bounds instead of exact values leave room for the renderer: (10, 240, 10) passes, while white
  // fails with r + b = 510.
  EXPECT_GT(g, 200);
  EXPECT_LT(r + b, 40);

  // A single undo must take back link and owner together; a drag recorded as two steps would fail
  // here.
  ASSERT_TRUE(document->Undo());
  EXPECT_FALSE(getLinked(*material));
  EXPECT_EQ(getOwner(*green), getOrphans());
  ASSERT_TRUE(document->Redo());
  EXPECT_EQ(getLinked(*material), green);
  EXPECT_EQ(getOwner(*green), material);
}
