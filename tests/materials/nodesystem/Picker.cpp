// The window in which materials and shaders are chosen.
#include "cinema/Desktop.h"
#include "dialogs/ShaderSelectDialog.h"
#include "materials/nodesystem/NodeEditorWindow.h"

using namespace Kestal::Nubrix;
using Kestal::Flags, Kestal::Function;
using Entity = ShaderSelectDialog::Entity;

namespace {

constexpr Int32 OK = 1, CANCEL = 2, TREE = 1002, NAME = 1006, NAMES = 1007;

class Picker : public NodeEditorWindow {
 protected:
  void SetUp() override {
    NodeEditorWindow::SetUp();
    // Wall holds Layers, which holds a noise shader, and Floor holds nothing. Folded, the tree has
    // two rows; unfolded it has four.
    open(R"({ "cinema": 1, "objects": [], "materials": [
      { "type": 1032100, "name": "Wall", "shaders": [
        { "type": 1011123, "name": "Layers", "shaders": [ { "type": 1011116 } ] } ] },
      { "type": 1032100, "name": "Floor" } ] })");
    wall = document->GetFirstMaterial();
    layers = wall->GetFirstShader();
    // The noise may be held as a shader of Layers or as its child, so both places are tried.
    clouds = layers->GetFirstShader() ? layers->GetFirstShader() : layers->GetDown();
  }
  BaseList2D* choose(Flags<Entity> entities, BaseShader* current, std::function<void(DialogDriver&)> const& steps,
                     Function<bool(BaseList2D*)> const& filter = nullptr) {
    // executeModal returns only when the dialog is closed, so the steps are registered first and
    // run while it is open. If it never opened, the expectations inside the steps would be skipped
    // unnoticed; this flag catches that.
    bool wasOpen = false;
    script.OnDialog("Select", [&](DialogDriver& user) {
      wasOpen = true;
      steps(user);
    });
    BaseList2D* const chosen = ShaderSelectDialog::executeModal(*document, entities, current, filter);
    EXPECT_TRUE(wasOpen);
    return chosen;
  }

  BaseMaterial* wall = nullptr;
  BaseShader *layers = nullptr, *clouds = nullptr;
};

constexpr auto BOTH = Flags(Entity::Shaders) | Entity::Materials;

}

TEST_F(Picker, GivesWhatIsConfirmed) {
  // A cancelled dialog gives null, so with clouds null the comparisons below could pass without
  // anything being chosen.
  ASSERT_TRUE(clouds);
  EXPECT_EQ(choose(BOTH, nullptr,
                   [&](DialogDriver& user) {
                     EXPECT_EQ(user.Title(), "Select material or shader");
                     EXPECT_FALSE(user.Enabled(OK)) << "nothing is chosen yet";
                     EXPECT_EQ(user.TreeRows(TREE).size(), 2u);
                     EXPECT_TRUE(user.TreeClick(TREE, "Floor", NAMES));
                     EXPECT_EQ(user.Text(NAME), "Floor");
                     EXPECT_TRUE(user.Press(OK));
                   }),
            wall->GetNext());
  // The way to the current one is open.
  EXPECT_EQ(choose(Entity::Shaders, clouds,
                   [&](DialogDriver& user) {
                     // Wall, Layers, the noise and Floor. Materials are listed even when only
                     // shaders can be chosen, and OK without a click gives the current one.
                     EXPECT_EQ(user.TreeRows(TREE).size(), 4u);
                     PictureWindows(SOURCE_DIR "/build/windows/nodes/picker");
                     EXPECT_TRUE(user.Press(OK));
                   }),
            clouds);
  // Cancelling gives null and not the current shader.
  EXPECT_EQ(choose(BOTH, clouds, [&](DialogDriver& user) { EXPECT_TRUE(user.Press(CANCEL)); }), nullptr);
  // The double click confirms by itself, with no press of OK.
  EXPECT_EQ(choose(BOTH, clouds, [&](DialogDriver& user) { user.TreeClick(TREE, "Wall/Layers", NAMES, 1, {}, true); }),
            layers);
}

TEST_F(Picker, WhatIsRefusedOpensInsteadOfBeingChosen) {
  // The filter accepts a single node, so Wall and Layers are refused although their kinds are
  // allowed.
  auto const onlyClouds = [&](BaseList2D* node) { return node == clouds; };
  EXPECT_EQ(choose(
                BOTH, nullptr,
                [&](DialogDriver& user) {
                  EXPECT_TRUE(user.TreeClick(TREE, "Wall", NAMES));
                  EXPECT_FALSE(user.Enabled(OK));
                  EXPECT_TRUE(user.TreeClick(TREE, "Wall/Layers", NAMES, 1, {}, true));
                  EXPECT_TRUE(user) << "a double click confirms nothing here";
                  EXPECT_TRUE(user.TreeClick(TREE, "Wall/Layers/Noise", NAMES));
                  EXPECT_TRUE(user.Press(OK));
                },
                onlyClouds),
            clouds);
  choose(Entity::Materials, nullptr, [&](DialogDriver& user) {
    user.TreeClick(TREE, "Wall", NAMES);
    // The two rows are Wall and Floor. Layers would add a third if it were listed.
    EXPECT_EQ(user.TreeRows(TREE).size(), 2u) << "shaders cannot be chosen";
  });
}
