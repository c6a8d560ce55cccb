// What stands around the canvas: parameters, views and the way back.
#include "cinema/AttributePanel.h"
#include "cinema/Desktop.h"
#include "materials/NubrixMaterialParameters.h"
#include "materials/PhysicalMaterialParameters.h"
#include "materials/nodesystem/NodeEditorWindow.h"

using namespace Kestal::Nubrix;

namespace {

// The numbers must match the gadgets of the window. Pan, Zoom and HidePanel count on from Views as
// 1004 to 1006, Forward and Parent from Back as 1009 and 1010.
enum Gadget : Int32 { Views = 1003, Pan, Zoom, HidePanel, Back = 1008, Forward, Parent, Parameters = 1014 };
constexpr Int32 DIFFUSE = GeneralMaterial::Diffuse.texture;

// Each test begins with a noise shader linked to the diffuse port of a material, both in the
// current view. Nodes are looked up through find at each use and not kept.
class Window : public NodeEditorWindow {
 protected:
  void SetUp() override {
    NodeEditorWindow::SetUp();
    material = addMaterial(MaterialType::General);
    material->SetName("Wall");
    // A failed ASSERT leaves SetUp at once, and shader is then still null.
    ASSERT_TRUE(drop(*material, 400, 200));
    shader = addShader(NodeType::NoiseShader);
    ASSERT_TRUE(drop(*shader, 100, 200));
    place(*find(material), 2, 0.1);
    place(*find(shader), 0.1, 0.1);
    drag(getOutput(*find(shader)), getInput(*find(material), DIFFUSE));
  }
  // Clicks at a fixed distance in pixels from the node's upper left corner: a corner at (100, 50)
  // is clicked at (180, 175). The distance does not grow with the view's scale, so it has to hit
  // the node at the scale in use.
  void select(BaseList2D& attached) {
    auto const at = getView()->getViewPlacement().toPixels(find(&attached)->getOuterBoundingBox().min);
    EXPECT_TRUE(user().Mouse(CANVAS, int(at.x) + 80, int(at.y) + 125));
    settle();
  }
  void press(Gadget button) {
    EXPECT_TRUE(user().Press(button));
    settle();
  }
  // Needs a node for the object in the current view, as the result of find is used unchecked.
  bool isSelected(BaseList2D& attached) const { return find(&attached)->isSelected(); }

  BaseMaterial* material = nullptr;
  BaseShader* shader = nullptr;
};

}

TEST_F(Window, ParametersBesideTheCanvasAreThoseOfTheSelection) {
  select(*material);
  AttributePanel* const panel = user().Panel(Parameters);
  ASSERT_TRUE(panel);
  DescID const colour(GeneralMaterial::Diffuse.color);
  ASSERT_TRUE(panel->Edit(colour, GeData(::Vector(1, 0, 0))));
  GeData value;
  // Read from the material and not from the panel, so the edit must have reached the document.
  material->GetParameter(colour, value);
  EXPECT_EQ(value, GeData(::Vector(1, 0, 0)));
  PictureWindows(SOURCE_DIR "/build/windows/nodes/window");
  select(*shader);
  // The same panel must have changed its contents: the noise shader has no diffuse colour.
  EXPECT_FALSE(panel->Find(colour));

  // Without them the host's own managers follow.
  press(HidePanel);
  EXPECT_FALSE(user().Visible(Parameters));
  select(*material);
  EXPECT_EQ(document->GetActiveMaterial(), material);
  EXPECT_TRUE(GetAttributeManager()->Find(colour));
}

TEST_F(Window, ButtonsLeadToFormerSelectionsAndToWhatUsesATexture) {
  // The trail is now material, shader. Back and Forward walk along it, while Parent adds to it and
  // so ends the way forward.
  select(*material);
  select(*shader);
  EXPECT_FALSE(user().Enabled(Forward));
  press(Back);
  EXPECT_TRUE(isSelected(*material) && !isSelected(*shader));
  EXPECT_FALSE(user().Enabled(Parent)) << "nothing uses a material";
  press(Forward);
  EXPECT_TRUE(isSelected(*shader) && !isSelected(*material));
  press(Parent);
  EXPECT_TRUE(isSelected(*material) && !isSelected(*shader));
  EXPECT_FALSE(user().Enabled(Forward)) << "that was a new selection";
  checkGraph();

  // What is gone is passed over without harm, and undo brings the way back with it.
  BaseList2D* removed = material;
  document->StartUndo();
  // The undo entry is made while the material is still in the document; after Remove its former
  // place could no longer be recorded.
  document->AddUndo(UNDOTYPE::DELETEOBJ, removed);
  removed->Remove();
  // From here on the field material must not be used. The rest of the test looks at the nodes
  // alone.
  BaseList2D::Free(removed);
  document->EndUndo();
  EventAdd();
  settle();
  while (user().Enabled(Back)) press(Back);
  ASSERT_TRUE(document->Undo());
  settle();
  EXPECT_EQ(getNodes().size(), 2u);
  checkGraph();
}

TEST_F(Window, ViewsAreChosenFromTheList) {
  Node const* const first = getView();
  script.Answer(Ask::Rename, "Second");
  ASSERT_TRUE(user().Menu("View/New View…"));
  settle();
  EXPECT_NE(getView(), first);
  EXPECT_EQ(user().Text(Views), "Second");
  // Index 0 is the view that was there first, so the pointer taken at the start must come back.
  EXPECT_TRUE(user().Set(Views, 0));
  settle();
  EXPECT_EQ(getView(), first);
  EXPECT_EQ(getNodes().size(), 2u);
}

TEST_F(Window, TheViewIsDraggedFromItsButtons) {
  auto const before = getView()->getViewPlacement();
  // The drag is planned before the button is pressed, because the button follows the mouse while
  // its press is handled.
  script.PlanDrag({{50, 30}});
  press(Pan);
  auto const moved = getView()->getViewPlacement();
  EXPECT_EQ(moved.scale, before.scale);
  // toPixels({}) tells where the origin of the graph lies on the canvas, so it changes when the
  // view is moved even if the scale stays.
  EXPECT_NE(moved.toPixels({}).x, before.toPixels({}).x);
  script.PlanDrag({{0, 80}});
  press(Zoom);
  EXPECT_NE(getView()->getViewPlacement().scale, before.scale);
}

TEST_F(Window, OpensWithTheSelectedMaterialAndItsTexturesInSight) {
  BaseMaterial* const floor = addMaterial(MaterialType::General);
  floor->SetName("Floor");
  // An ASSERT in here leaves just the lambda, not the test that calls it.
  auto const reopen = [&] {
    user().CloseWindow();
    settle();
    ASSERT_TRUE(CallCommand(WINDOW));
    settle();
  };
  // Both nodes go far from where they were, so that reopening has to move the view to show them.
  place(*find(material), 30, 20);
  place(*find(shader), 28, 20);
  document->SetActiveMaterial(material);
  reopen();
  EXPECT_TRUE(isSelected(*material));
  EXPECT_TRUE(isInSight(*find(material)) && isInSight(*find(shader)));
  auto const former = getView()->getViewPlacement();
  reopen();
  EXPECT_EQ(getView()->getViewPlacement().origin.x, former.origin.x) << "it was in sight already";

  document->SetActiveMaterial(floor);
  // Making a material active in the document gives it no node; the command does, even when the
  // window is open already.
  EXPECT_FALSE(find(floor));
  ASSERT_TRUE(CallCommand(WINDOW));  // which is open
  settle();
  ASSERT_TRUE(find(floor));
  EXPECT_TRUE(isSelected(*floor) && isInSight(*find(floor)));
}

TEST_F(Window, ALeafIsMadeByClicksAlone) {
  BaseMaterial* const leaf = addMaterial(MaterialType::Physical);
  ASSERT_TRUE(drop(*leaf, 400, 200));
  AttributePanel& panel = *user().Panel(Parameters);
  // False if the parameter cannot be revealed or does not take the value; Enter is not tried after
  // a failed Reveal.
  auto const tick = [&](Int32 parameter) {
    return panel.Reveal(DescID(parameter)) && panel.Enter(DescID(parameter), true);
  };
  // The order matters: the same tick fails here and succeeds two lines on, because the material
  // has been made thin-walled in between.
  EXPECT_FALSE(tick(PhysicalMaterialParameter::TranslucencyOn)) << "solid things have none";
  EXPECT_TRUE(tick(PhysicalMaterialParameter::ThinWalled)) << "no glass is needed for it";
  EXPECT_TRUE(tick(PhysicalMaterialParameter::TranslucencyOn));
}
