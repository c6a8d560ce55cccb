// Nodes and the view moved, copied, selected and folded with the mouse.
#include "materials/NubrixMaterialParameters.h"
#include "materials/nodesystem/NodeEditorWindow.h"

using namespace Kestal::Nubrix;
using namespace Kestal::Nubrix::NodeSystem;
using Kestal::Vector2;

namespace {

constexpr Int32 DIFFUSE = GeneralMaterial::Diffuse.texture, EMISSION = GeneralMaterial::Emission.texture;

class Canvas : public NodeEditorWindow {
 protected:
  // The base class has to open the window first, and both nodes need their final places before the
  // drag, because its ends are looked up from where they stand.
  void SetUp() override {
    NodeEditorWindow::SetUp();
    material = addNode(*addMaterial(MaterialType::General), 3, 0.1);
    shader = addNode(*addShader(NodeType::ColourShader), 0.5, 0.5);
    lonely = addNode(*addShader(NodeType::NoiseShader), 0.5, 2.5);
    drag(getOutput(*shader), getInput(*material, DIFFUSE));
  }
  // The node appears at a fixed pixel and is then moved to x and y, which are canvas units. Null
  // comes back if the drop made no node.
  Node* addNode(BaseList2D& attached, double x, double y) {
    Node* const node = drop(attached, 500, 300);
    if (node) place(*node, x, y);
    return node;
  }
  Vector2 getPlace(Node const& node) const { return node.getOuterBoundingBox().min; }
  // Fractions of a pixel are cut off, so a spot can lie up to one pixel from the exact place.
  Spot toPixel(Vector2 units) const {
    Vector2 const pixel = getView()->getViewPlacement().toPixels(units);
    return {int(pixel.x), int(pixel.y)};
  }
  // A drag planned with script.PlanDrag just before is carried out by this press, so the same call
  // serves for clicks and for drags.
  void click(Spot spot, QUALIFIER q = {}, bool twice = false) {
    user().Mouse(CANVAS, spot.x, spot.y, 1, q, twice);
    settle();
  }
  // Keeps the order of getNodes(), in which the front node comes first. Comparisons with a list
  // therefore check the stacking too.
  std::vector<Node*> getSelected() const {
    std::vector<Node*> selected = getNodes();
    std::erase_if(selected, [](Node const* node) { return !node->isSelected(); });
    return selected;
  }

  Node *material = nullptr, *shader = nullptr, *lonely = nullptr;
};

}

TEST_F(Canvas, NodesAreSelectedAndMovedTogether) {
  click(getTitle(*lonely));
  EXPECT_EQ(getSelected(), std::vector{lonely});
  click(getTitle(*shader), QUALIFIER::Shift);
  EXPECT_EQ(getSelected(), (std::vector{shader, lonely})) << "the last one in front";

  // One pixel is a click, and Escape takes a drag back.
  Vector2 const before = getPlace(*lonely);
  script.PlanDrag({{1, 0}});
  click(getTitle(*lonely));
  script.PlanDrag({{50, 50}}, true);
  // Both nodes stay selected through these two presses, though neither holds Shift: pressing a
  // node that is already selected does not drop the others.
  click(getTitle(*lonely));
  EXPECT_EQ(getPlace(*lonely), before);
  EXPECT_EQ(getSelected().size(), 2u);

  Vector2 const other = getPlace(*shader);
  // The two moves add up to 80 and 16 pixels. At 160 pixels per unit that is 0.5 and 0.1 units,
  // checked on one node for x and on the other for y.
  script.PlanDrag({{80, 0}, {0, 16}});
  click(getTitle(*lonely));
  EXPECT_NEAR(getPlace(*lonely).x, before.x + 0.5, 1e-4);
  EXPECT_NEAR(getPlace(*shader).y, other.y + 0.1, 1e-4);
  // A single undo has to bring back both nodes, as the drag was one step.
  ASSERT_TRUE(document->Undo());
  EXPECT_EQ(getPlace(*lonely), before);
  EXPECT_EQ(getPlace(*shader), other);

  // By a frame around them
  drag({5, 680}, {300, 20});
  EXPECT_EQ(getSelected().size(), 2u);
  // The first frame ended at pixel 300, or 1.875 units, short of the material at 3 units. This one
  // reaches 950, about 5.9 units, and takes it in.
  drag({5, 680}, {950, 20});
  EXPECT_EQ(getSelected().size(), 3u);
  // Shift on a selected node takes it out again, hence two of three.
  click(getTitle(*material), QUALIFIER::Shift);
  EXPECT_EQ(getSelected().size(), 2u);
  click({5, 680});
  EXPECT_TRUE(getSelected().empty());

  // Of nodes above each other the one in front
  click(getTitle(*shader));
  click({5, 680});
  // The click on the shader brought it to the front. The other node is now put exactly over it by
  // place(), which is no click and so leaves the order alone.
  place(*lonely, 0.5, 0.5);
  click(getTitle(*shader));
  EXPECT_EQ(getSelected(), std::vector{shader});
  checkGraph();
}

TEST_F(Canvas, CopiesHaveTheSameConnections) {
  drag({5, 680}, {950, 20});
  std::string const before = describe();
  // Ctrl belongs to the drag step, not to the press, and turns the move of the selection into a
  // copy.
  script.PlanDrag({{40, 30, QUALIFIER::Ctrl}});
  click(getTitle(*material));
  checkGraph();
  EXPECT_EQ(getNodes().size(), 6u);
  BaseMaterial* const first = document->GetFirstMaterial();
  BaseMaterial* const second = first->GetNext();
  ASSERT_TRUE(second);
  // Each material must link to a colour shader and have just one in its own list; a link from the
  // copy to the shader of the first would fail here.
  for (BaseMaterial* each : {first, second}) {
    BaseList2D const* const linked = each->GetDataInstance()->GetLink(DIFFUSE, document);
    ASSERT_TRUE(linked);
    EXPECT_EQ(linked->GetType(), NodeType::ColourShader);
    EXPECT_EQ(each->GetFirstShader()->GetNext(), nullptr) << "no shader is left over";
  }
  ASSERT_TRUE(document->Undo());
  settle();
  EXPECT_EQ(describe(), before);
}

TEST_F(Canvas, TheViewIsZoomedAroundThePointerAndStaysFinite) {
  Vector2 const fixed = getView()->getViewPlacement().toUnits({300, 200});
  user().Wheel(CANVAS, 300, 200, 120);
  ViewPlacement const view = getView()->getViewPlacement();
  // A wheel turn of 120 multiplies the scale by 2 to the power of 0.1, about 1.07, while the units
  // under the pointer stay put.
  EXPECT_NEAR(view.scale / PIXELS_PER_UNIT, std::exp2(0.1), 1e-4);
  EXPECT_NEAR(view.toUnits({300, 200}).x, fixed.x, 1e-3);
  // At that rate these turns would shrink the view by a factor of about 2 to the power of 33, so
  // the limit must hold, and exactly.
  for (int i = 0; i < 20; ++i) user().Wheel(CANVAS, 10, 10, -2000);
  EXPECT_EQ(getView()->getViewPlacement().scale, PIXELS_PER_UNIT * SMALLEST_ZOOM);

  // These values go straight into the data, past the mouse handling. Reading has to cope with
  // them: the scale falls back to the default and the huge x to 0.
  for (Int32 const id : {EditorNode::Zoom, EditorNode::PanX, EditorNode::PanY})
    getView()->getData().SetFloat(id, std::nan(""));
  material->getData().SetFloat(EditorNode::X, 1e300);
  EXPECT_EQ(getView()->getViewPlacement().scale, PIXELS_PER_UNIT);
  EXPECT_EQ(getPlace(*material).x, 0);
}

TEST_F(Canvas, PreviewsAndPortsFoldAway) {
  // Measured before the preview is hidden, to be compared with the port's height afterwards.
  Spot const port = getInput(*material, EMISSION);
  // Half a unit right of and 0.3 below the node's corner, a point on the preview picture.
  Spot const picture = toPixel(getPlace(*material) + Vector2(0.5f, 0.3f));
  click(picture, {}, true);
  EXPECT_TRUE(material->isFlagSet(EditorNode::PreviewHidden));
  EXPECT_NEAR(getInput(*material, EMISSION).y, port.y, 1) << "ports keep their place";
  click(getTitle(*material), {}, true);
  EXPECT_TRUE(material->isFlagSet(EditorNode::PortsFolded));
  EXPECT_NEAR(material->getOuterBoundingBox().max.y - getPlace(*material).y, TITLE_HEIGHT, 1e-5);
}

TEST_F(Canvas, AGraphSurvivesSavingAndCopying) {
  click(getTitle(*shader), {}, true);  // folded
  settle();
  std::string const before = describe();
  // Expects the document to be checked in the member "document". An ASSERT in here leaves only
  // this lambda, and the next format is still tried.
  auto const check = [&](char const* how) {
    SCOPED_TRACE(how);
    ASSERT_NO_FATAL_FAILURE(show(document));
    checkGraph();
    EXPECT_EQ(describe(), before);
    ASSERT_EQ(getNodes().size(), 3u);
    Node* const again = find(document->GetFirstMaterial()->GetFirstShader());
    ASSERT_TRUE(again);
    EXPECT_NEAR(getPlace(*again).x, 0.5, 1e-5);
    EXPECT_TRUE(again->isFlagSet(EditorNode::PortsFolded));
  };
  // Kept apart because "document" is replaced in each round; both formats and the copy must start
  // from the graph made by hand, not from one already loaded.
  BaseDocument* const original = document;
  constexpr Int32 BINARY = DocumentFormat::Binary, READABLE = DocumentFormat::Json;
  for (Int32 const format : {BINARY, READABLE}) {
    Filename const file("mfs://graph");
    ASSERT_TRUE(SaveDocument(original, file, 0, format));
    document = LoadDocument(file, {});
    check(format == BINARY ? "binary" : "readable");
  }
  document = static_cast<BaseDocument*>(original->GetClone(COPYFLAGS::Document));
  check("copy");
}
