// Connections edited with the mouse, and what they do to materials and shaders.
#include <functional>

#include "cinema/Desktop.h"
#include "materials/NubrixMaterialParameters.h"
#include "materials/nodesystem/NodeEditorWindow.h"
#include "materials/shaders/BitmapParameters.h"
#include "materials/shaders/NormalParameters.h"
#include "materials/shaders/SharedShader.h"

using namespace Kestal::Nubrix;

namespace {

constexpr Int32 DIFFUSE = GeneralMaterial::Diffuse.texture, EMISSION = GeneralMaterial::Emission.texture;

// Starts with two materials and two shaders and no connection among them; the tests draw the
// connections themselves.
class Connections : public NodeEditorWindow {
 protected:
  void SetUp() override {
    NodeEditorWindow::SetUp();
    first = addNode(*addMaterial(MaterialType::General), 2.2, 0.05);
    second = addNode(*addMaterial(MaterialType::General), 4.4, 0.05);
    red = addNode(*addShader(NodeType::ColourShader), 0.3, 0.3);
    noise = addNode(*addShader(NodeType::NoiseShader), 0.3, 2.4);
    settle();
  }
  Node* addNode(BaseList2D& attached, double x, double y) {
    Node* const node = drop(attached, 500, 300);
    if (node) place(*node, x, y);
    return node;
  }
  // Reads the link from the parameters of the material or shader, not from the editor's node, so
  // it tells whether an edit has reached the document.
  BaseList2D* getLinked(Node const& node, Int32 port) const {
    return node.getAttachedNode()->GetDataInstance()->GetLink(port, document);
  }

  Node *first = nullptr, *second = nullptr, *red = nullptr, *noise = nullptr;
};

}

// Twelve edits run one after another, each building on the last; then all are undone and redone
// one at a time, with the whole description compared at every stage.
TEST_F(Connections, EachStepCanBeUndoneAndRedone) {
  Spot const nowhere{20, 680};
  // Each edit is a function so that its spots are looked up when it runs. Ends of connections
  // exist only after the earlier edits have made them.
  struct Edit {
    char const* name;
    std::function<void()> run;
  } const edits[] = {
      {"an unused shader", [&] { drag(getOutput(*red), getInput(*first, EMISSION)); }},
      {"in the place of another", [&] { drag(getOutput(*noise), getInput(*first, EMISSION)); }},
      {"backwards, from the input", [&] { drag(getInput(*first, DIFFUSE), getOutput(*red)); }},
      {"a second use in the same material", [&] { drag(getOutput(*noise), getInput(*first, 4401)); }},
      {"a third use in another one", [&] { drag(getOutput(*noise), getInput(*second, DIFFUSE)); }},
      {"moved to another port", [&] { drag(getEnd(*second, DIFFUSE), getInput(*second, 4401)); }},
      {"moved to another material", [&] { drag(getEnd(*first, DIFFUSE), getInput(*second, DIFFUSE)); }},
      {"one of three uses ends", [&] { drag(getEnd(*first, EMISSION), nowhere); }},
      {"one of two uses ends", [&] { drag(getEnd(*second, 4401), nowhere); }},
      {"the last use ends",
       [&] {
         // By now the red shader feeds the second material and this was the last use of the noise,
         // so the noise is the first among the orphans.
         drag(getEnd(*first, 4401), nowhere);
         EXPECT_EQ(find(getOrphans()->GetFirstShader()), noise) << "else it would go with the material";
       }},
      {"the last one comes back", [&] { drag(getOutput(*noise), getInput(*second, EMISSION)); }},
      {"taken off at its source, for another one",
       [&] {
         // Twenty pixels right of the output the drag takes hold of the connection itself; from
         // the output it would begin a new one.
         Spot const output = getOutput(*noise);
         drag({output.x + 20, output.y}, getOutput(*red));
         // The end at the material stays and only the source changes, so the emission of the
         // second material now comes from the red shader.
         EXPECT_EQ(second->getInputPortById(EMISSION)->connectedNode.ForceGetLink(), &red->getNode());
       }},
  };
  // Holds one entry more than there are edits: states[i] is the graph before edit i and states[i +
  // 1] the graph after it.
  std::vector<std::string> states{describe()};
  for (auto const& [name, run] : edits) {
    SCOPED_TRACE(name);
    run();
    checkGraph();
    states.push_back(describe());
    // An edit without effect would go unnoticed and shift the undo steps against the list.
    EXPECT_NE(states.back(), states[states.size() - 2]);
  }
  PictureWindows(SOURCE_DIR "/build/windows/nodes");

  size_t const last = states.size() - 1;
  // Counts down from the last edit: with twelve edits the first undo takes back edits[11] and must
  // give states[11].
  for (size_t i = last; i-- > 0;) {
    SCOPED_TRACE("undo " + std::string(edits[i].name));
    ASSERT_TRUE(document->Undo());
    settle();
    EXPECT_EQ(describe(), states[i]);
    checkGraph();
  }
  // Here i is the state to reach, so the edit that leads to it is edits[i - 1].
  for (size_t i = 1; i <= last; ++i) {
    SCOPED_TRACE("redo " + std::string(edits[i - 1].name));
    ASSERT_TRUE(document->Redo());
    settle();
    EXPECT_EQ(describe(), states[i]);
    checkGraph();
  }
}

// Images of normals are read in another way.
TEST_F(Connections, BitmapsAreReadAsBeforeOnceTheirConnectionIsUndone) {
  // Clears the place at 4.4 and 0.05, where the node for normals goes next; a node lying over it
  // could catch the mouse.
  place(*second, 9, 9);
  BaseShader* const image = addShader(NodeType::BitmapShader);
  Node* const normals = addNode(*addShader(ShaderType::Normal), 4.4, 0.05);
  Node* const bitmap = addNode(*image, 4.4, 2.4);
  settle();
  auto const getProfile = [&] { return image->GetDataInstance()->GetInt32(HostBitmapParameter::Profile); };
  Int32 const before = getProfile();
  drag(getOutput(*bitmap), getInput(*normals, NormalParameter::Texture));
  EXPECT_NE(getProfile(), before);
  // Connecting also changed the profile of the image, and one undo must take back both. The value
  // is read right away, without waiting for the editor.
  EXPECT_TRUE(document->Undo());
  EXPECT_EQ(getProfile(), before);
}

// The attempts share one graph, and their order matters: a loop can only be refused once the
// connection that would close it has been made by an earlier row.
TEST_F(Connections, WhatDoesNotFitIsRefused) {
  constexpr Int32 BASE = 12100, MASK = 12151, BLEND = 1006, MASK_OF_FUSION = 1007;
  Node* const layered = addNode(*addMaterial(MaterialType::Layered), 4.4, 0.05);
  Node* const other = addNode(*addMaterial(MaterialType::Layered), 4.4, 2);
  Node* const outer = addNode(*addShader(NodeType::FusionShader), 0.3, 0.3);
  Node* const inner = addNode(*addShader(NodeType::FusionShader), 0.3, 2);
  // The new nodes take the places of these three, which are therefore moved off. The first
  // material stays, as two attempts start from it.
  for (Node* const away : {red, noise, second}) place(*away, 9, 9);
  settle();
  struct {
    char const* name;
    Node *from, *to;
    Int32 port;
    bool fits;
  } const attempts[] = {
      {"a material into a layered one", first, layered, BASE, true},
      {"a layered material into another one", layered, other, BASE, true},
      {"a layered material into one that it contains", other, layered, BASE, false},
      {"a shader in the place of a material", outer, layered, BASE, false},
      {"a material in the place of a shader", first, outer, BLEND, false},
      {"a shader into another one", inner, outer, BLEND, true},
      {"a shader into one that it contains", outer, inner, BLEND, false},
      {"a shader into itself", outer, outer, MASK_OF_FUSION, false},
      {"a shader into a layered material", outer, layered, MASK, true},
  };
  for (auto const& [name, from, to, port, fits] : attempts) {
    SCOPED_TRACE(name);
    std::string const before = describe();
    drag(getOutput(*from), getInput(*to, port));
    // A refused drag must leave no trace. For example, the base of the layered material holds the
    // first material when a shader is dragged onto it, and still does afterwards.
    EXPECT_EQ(describe() != before, fits);
    // Checked in the parameters too, since a changed description alone would not show that the
    // right source was linked.
    EXPECT_EQ(getLinked(*to, port) == from->getAttachedNode(), fits);
    checkGraph();
  }
}
