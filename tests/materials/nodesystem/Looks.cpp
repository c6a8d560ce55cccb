// What is drawn and what the mouse finds there.
#include "cinema/Desktop.h"
#include "materials/NubrixMaterialParameters.h"
#include "materials/nodesystem/LayoutHelper.h"
#include "materials/nodesystem/NodeEditorWindow.h"
#include "materials/nodesystem/PreviewCache.h"

using namespace Kestal::Nubrix;
using namespace Kestal::Nubrix::NodeSystem;
using Kestal::Vector2;

namespace {

// Builds one material with a deep and varied tree of textures and uses it twice: to compare where
// connectors are drawn with where the mouse finds them, and to make pictures of the window.
class Looks : public NodeEditorWindow {
 protected:
  // Stores the shader below its owner and links the port to it. Calls can be nested by passing the
  // returned shader as the next owner.
  BaseShader* addInput(BaseList2D& owner, Int32 port, Int32 type, char const* name = "") {
    BaseShader* const shader = BaseShader::Alloc(type);
    shader->SetName(name);
    owner.InsertShader(shader);
    owner.GetDataInstance()->SetLink(port, shader);
    return shader;
  }
  // Wood under a worn varnish, as an artist might build it.
  BaseMaterial* addWood() {
    BaseMaterial* const wood = BaseMaterial::Alloc(MaterialType::Physical);
    wood->SetName("Old table");
    document->InsertMaterial(wood);
    constexpr Int32 COATING_ON = 20006, DISPLACEMENT_ON = 20005;
    for (Int32 const id : {COATING_ON, DISPLACEMENT_ON}) wood->GetDataInstance()->SetBool(id, true);
    // The longest chain starts here: the checkerboard feeds the planks, these feed the grain, and
    // the grain feeds the wood. With the other branches, the material has 20 shaders below it.
    BaseShader* const grain = addInput(*wood, 20202, ShaderType::Mixture, "Grain and dirt");
    BaseShader* const planks = addInput(*grain, 23012, ShaderType::ColorMix, "Planks");
    addInput(*planks, 11702, NodeType::CheckerboardShader);
    BaseShader* const dirt = addInput(*grain, 23022, NodeType::FilterShader, "Dirt");
    addInput(*dirt, 1001, NodeType::NoiseShader, "Fine noise");
    BaseShader* const mask = addInput(*grain, 23004, ShaderType::AmbientOcclusion, "Corners");
    addInput(*mask, 11011, NodeType::ColourShader);
    addInput(*mask, 11021, NodeType::GradientShader);
    BaseShader* const rough = addInput(*wood, 20209, NodeType::FusionShader, "Scratches on polish");
    addInput(*rough, 1006, NodeType::NoiseShader, "Scratches");
    addInput(*rough, 1007, NodeType::FalloffShader);
    addInput(*rough, 1008, NodeType::ColourShader);
    BaseShader* const bump = addInput(*wood, 20218, ShaderType::Triplanar, "Relief");
    addInput(*bump, 11812, NodeType::NoiseShader);
    addInput(*bump, 11822, NodeType::CheckerboardShader);
    addInput(*bump, 11832, NodeType::NoiseShader);
    addInput(*wood, 20603, ShaderType::RoundEdges, "Worn edges");
    addInput(*wood, 20606, NodeType::FresnelShader);
    BaseShader* const lift = addInput(*wood, 20503, NodeType::ProjectorShader);
    addInput(*lift, 1001, NodeType::NoiseShader, "Waves");
    return wood;
  }
};

}

// Each connector is checked in three ways at five zooms: the node must name the right part for its
// position, the picture must be coloured there, and the pointer must make the node light up.
TEST_F(Looks, EveryConnectorIsFoundWhereItIsDrawn) {
  constexpr Int32 HIDE_PARAMETERS = 1006;
  // Sized before anything is measured, as the positions in pixels and the height of the snapshots
  // depend on it.
  user().Resize(1600, 1000);
  ASSERT_TRUE(user().Press(HIDE_PARAMETERS));
  settle();
  BaseMaterial* const wood = addWood();
  ASSERT_TRUE(drop(*wood, 500, 300));
  LayoutHelper::sortNodes(getView()->getNode(), nullptr, {},
                          Kestal::Flags(NodeSortingFlag::StartAtMaterials) | NodeSortingFlag::ByBothEdges);
  settle();

  // Orange and violet on grey
  auto const isColored = [](BaseBitmap const& picture, Spot at) {
    Int32 r = 0, g = 0, b = 0;
    picture.GetPixel(at.x, at.y, r, g, b);
    // Both colours have red or blue well above green, while in grey all three are alike. An orange
    // of 230, 140, 40 passes with 230 > 150; a grey of 90 fails with 90 > 100.
    return std::max(r, b) > g + 10;
  };
  int found = 0;
  for (double const zoom : {0.125, 0.2, 0.5, 1., 2.})
    for (Node* const node : getNodes()) {
      SCOPED_TRACE(node->getNode().GetName().ToUtf8() + " at zoom " + std::to_string(zoom));
      Vector2 const corner = node->getOuterBoundingBox().min;
      BaseContainer& view = getView()->getData();
      view.SetFloat(EditorNode::Zoom, zoom);
      // Brings the upper left corner of the node 0.11 units inside the canvas, so that its
      // connectors are in sight even when it is drawn large.
      view.SetFloat(EditorNode::PanX, corner.x - 0.11);
      view.SetFloat(EditorNode::PanY, corner.y - 0.11);
      // Shows the view just set, so it serves this node at this zoom only and is freed after its
      // last check.
      BaseBitmap* picture = user().Snapshot(CANVAS);
      auto const check = [&](Spot at, NodePosition const& expected) {
        // At a large zoom, tall nodes reach beyond the lower edge. There is no pixel to compare
        // there, so such connectors are left out and not counted.
        if (at.y >= picture->GetHeight()) return;
        Vector2 const units = getView()->getViewPlacement().toUnits({float(at.x), float(at.y)});
        EXPECT_EQ(node->classifyPosition(units), expected) << expected.index;
        EXPECT_TRUE(isColored(*picture, at)) << expected.index;
        // First to the corner of the canvas, which lies outside the node. Otherwise the node could
        // still be lit from the connector before.
        user().Hover(CANVAS, 0, 0);
        user().Hover(CANVAS, at.x, at.y);
        EXPECT_TRUE(node->getNode().HasBits(NodeBit::Hovered)) << expected.index;
        ++found;
      };
      // Ends at the first index without a port. The row also counts ports that take no link, as
      // the expected position carries the index among all of them.
      for (int row = 0; PortInfo const* const port = node->getInputPortByIndex(row); ++row)
        if (port->isLink()) check(getInput(*node, port->id), {NodePart::Input, row});
      check(getOutput(*node), {NodePart::Output, 0});
      BaseBitmap::Free(picture);
    }
  // Guards against passing with nothing checked, for instance if most connectors lay below the
  // edge.
  EXPECT_GT(found, 200);

  // For people to look at
  auto const hasPreview = [](Node const* node) {
    // Asking also orders a preview that is missing. That is why the wait below asks again and
    // again: all_of stops at the first node that is not ready, and later ones get their turn
    // afterwards.
    return PreviewCache::getOrRequestPreview(*node->getAttachedNode(), {1, 1}, {200, 200}).state ==
           PreviewCache::State::UpToDate;
  };
  EXPECT_TRUE(host->PumpUntil([&] { return std::ranges::all_of(getNodes(), hasPreview); }, 60000));
  frameAll();
  PictureWindows(SOURCE_DIR "/build/windows/nodes/looks");
  // A second picture at full size. The material stands 6 units from the left edge, which leaves
  // room for the inputs that feed it.
  getView()->getData().SetFloat(EditorNode::Zoom, 1);
  getView()->getData().SetFloat(EditorNode::PanX, find(wood)->getOuterBoundingBox().min.x - 6);
  getView()->getData().SetFloat(EditorNode::PanY, find(wood)->getOuterBoundingBox().min.y - 2);
  PictureWindows(SOURCE_DIR "/build/windows/nodes/close");
}
