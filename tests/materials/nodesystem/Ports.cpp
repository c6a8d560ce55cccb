// The inputs that nodes of the editor have, and what they are called.
#include <set>

#include "cinema/NodeRegistry.h"
#include "cinema/NodeTypes.h"
#include "materials/nodesystem/NodeEditorWindow.h"
#include "materials/utils/LayerShaderWrapper.h"

using namespace Kestal::Nubrix;
using namespace Kestal::Nubrix::NodeSystem;

namespace {

class Ports : public NodeEditorWindow {};

std::vector<Int32> listMaterialAndShaderTypes() {
  // The registry is asked id by id, so a type with an id of 1100000 or more would not be tested.
  constexpr Int32 LARGEST = 1100000;
  std::vector<Int32> types;
  for (Int32 type = 1; type < LARGEST; ++type)
    if (NodeTypeInfo const* const info = FindNodeType(type))
      if (info->base == NodeType::Material || info->base == NodeType::Shader) types.push_back(type);
  return types;
}

}

TEST_F(Ports, HaveNamesThatTellThemApart) {
  for (Int32 const type : listMaterialAndShaderTypes()) {
    BaseList2D* node = BaseList2D::Alloc(type);
    // Types of which no instance can be made are passed over.
    if (!node) continue;
    SCOPED_TRACE(node->GetTypeName().ToUtf8());
    Kestal::Stack<PortInfo> ports;
    PortInfo::addPorts(ports, *INodePortsHandler::getHandlerFor(*node, {}));
    // A name has to be unique only among ports with the same parent: "Add shader" may stand at the
    // top and again inside a folder.
    std::set<std::pair<int, std::string>> names;
    for (PortInfo const& port : ports) {
      std::string const name = port.name.ToUtf8();
      EXPECT_FALSE(name.empty()) << port.id;
      EXPECT_TRUE(names.emplace(port.parentIndex, name).second) << name << " " << port.id;
    }
    // The node was never inserted into a document, so it has to be freed here.
    BaseList2D::Free(node);
  }
}

// Each edit by mouse, undone and redone.
TEST_F(Ports, OfALayerShaderAddAndRemoveItsLayers) {
  // The layer shader starts with a folder that holds Inner, followed by an entry of type 5. That
  // entry has no input, so it does not show up in the lists below.
  open(R"({ "cinema": 1, "materials": [{ "type": 5703, "params": { "8000": { "link": "layers" } }, "shaders": [
      { "id": "layers", "type": 1011123, "params": { "1001": { "custom": 1011131, "data": [
          { "type": 1, "name": "Folder", "children": [{ "type": 2, "name": "Inner", "params": { "2001": 0.5 } }] },
          { "type": 5, "name": "Fewer colours", "params": { "2000": 7 } } ] } } }] }] })");
  BaseMaterial* const material = document->GetFirstMaterial();
  auto& shader = static_cast<LayerShader&>(*material->GetFirstShader());
  ASSERT_TRUE(drop(*material, 500, 300));
  // Only the material was dropped. The node of the shader it links has come along with it.
  Node* const layers = find(&shader);
  ASSERT_TRUE(layers);
  // All drops land on the same pixel. Spread out from right to left, the nodes leave their
  // connectors free for the mouse.
  place(*find(material), 5, 0);
  place(*layers, 3, 0);
  Node* const first = drop(*addShader(NodeType::ColourShader), 500, 300);
  Node* const second = drop(*addShader(NodeType::NoiseShader), 500, 300);
  place(*first, 0.2, 0);
  place(*second, 0.2, 2);

  // Writes the ports in order, with a dot before those inside a folder and a star after connected
  // ones: ".Noise*; " is a connected port in a folder.
  auto const list = [&] {
    std::string text;
    for (PortInfo const& port : layers->getAllInputPorts())
      text += std::string(port.parentIndex >= 0, '.') + port.name.ToUtf8() +
              (port.connectedNode.ForceGetLink() ? "*; " : "; ");
    return text;
  };
  // Finds a port by name, where index counts only ports of that name: "Add shader" with 1 passes
  // over the one at the top and gives the folder's. Ids are looked up for each edit, as the edit
  // before may have changed the ports.
  auto const getPort = [&](char const* name, int index) {
    for (PortInfo const& port : layers->getAllInputPorts())
      if (port.name == name && index-- == 0) return port.id;
    return 0;
  };
  std::vector<std::string> states{list()};
  EXPECT_EQ(states[0], "Add shader; Folder; .Add shader; .Inner; ");
  auto const edit = [&](Spot from, Spot to, char const* expected) {
    drag(from, to);
    checkGraph();
    states.push_back(list());
    EXPECT_EQ(states.back(), expected);
  };
  edit(getOutput(*first), getInput(*layers, getPort("Add shader", 0)),
       "Add shader; Colour*; Folder; .Add shader; .Inner; ");
  edit(getOutput(*second), getInput(*layers, getPort("Add shader", 1)),
       "Add shader; Colour*; Folder; .Add shader; .Noise*; .Inner; ");
  // Inner has a name of its own and keeps it when it gets a shader. The port called Colour takes
  // the name of its new shader in the next edit.
  edit(getOutput(*second), getInput(*layers, getPort("Inner", 0)),
       "Add shader; Colour*; Folder; .Add shader; .Noise*; .Inner*; ");
  edit(getOutput(*second), getInput(*layers, getPort("Colour", 0)),
       "Add shader; Noise*; Folder; .Add shader; .Noise*; .Inner*; ");
  // Pulled off and let go over empty canvas, the connection takes its whole layer with it. Index 0
  // is the Noise at the top; the one in the folder stays.
  edit(getEnd(*layers, getPort("Noise", 0)), {20, 680}, "Add shader; Folder; .Add shader; .Noise*; .Inner*; ");
  // The top layer is gone again, so the folder is first and the entry of type 5 follows it. Its
  // parameter must have survived the edits around it.
  EXPECT_EQ(shader.GetFirstLayer()->GetNext()->GetType(), 5);
  GeData steps;
  EXPECT_TRUE(shader.GetFirstLayer()->GetNext()->GetParameter(2000, steps) && steps.GetInt32() == 7);
  // The added Noise is now first in the folder, which makes Inner the second.
  LayerShaderLayer const* const inner = getFirstSubshader(*shader.GetFirstLayer())->GetNext();
  GeData opacity;
  EXPECT_TRUE(inner && inner->GetParameter(2001, opacity) && opacity.GetFloat() == 0.5);
  // Five edits gave six states, so i runs from 4 down to 0. Each drag must therefore be exactly
  // one undo step.
  for (size_t i = states.size() - 1; i-- > 0;) {
    ASSERT_TRUE(document->Undo());
    settle();
    EXPECT_EQ(list(), states[i]);
  }
}

TEST_F(Ports, OfAVariationAddATexture) {
  Node* const variation = drop(*addShader(NodeType::VariationShader), 500, 300);
  Node* const colour = drop(*addShader(NodeType::ColourShader), 100, 300);
  place(*variation, 3, 0);
  place(*colour, 0.2, 0);
  constexpr Int32 ADD = 2002, FIRST = 1050, FIRST_SWITCH = 9050;
  // Each connection to the adding port fills the next texture: the first drag gives port 1050, the
  // second 1051.
  for (int i = 0; i < 2; ++i) drag(getOutput(*colour), getInput(*variation, ADD));
  checkGraph();
  PortInfo const* const port = variation->getInputPortById(FIRST + 1);
  ASSERT_TRUE(port);
  EXPECT_EQ(port->name, ::String("Texture 2"));
  EXPECT_TRUE(port->connectedNode.ForceGetLink());
  // Switches run parallel to textures: 9051 belongs to port 1051, so 1050 must stay on.
  variation->getAttachedNode()->SetParameter(DescID(FIRST_SWITCH + 1), GeData(false));
  EventAdd();
  settle();
  EXPECT_TRUE(variation->getInputPortById(FIRST + 1)->flags.has(PortFlag::SwitchedOff));
  EXPECT_FALSE(variation->getInputPortById(FIRST)->flags.has(PortFlag::SwitchedOff));
}

TEST_F(Ports, SayInTheirTipsWhatTheyWaitFor) {
  // addMaterial turns on channels only for the general type, so Bump is still off here and its tip
  // has something to say.
  Node* const physical = drop(*addMaterial(MaterialType::Physical), 300, 50);
  auto const getTip = [&](char const* name) {
    for (int row = 0; PortInfo const* const port = physical->getInputPortByIndex(row); ++row)
      if (port->name == name) return physical->getTip({NodePart::Input, row}, PIXELS_PER_UNIT).ToUtf8();
    // Differs from an empty tip, so that a missing port cannot pass for one that needs no tip.
    return std::string("no such port");
  };
  EXPECT_EQ(getTip("Bump"), "Bump: takes a connection once \"Bump\" is on");
  EXPECT_EQ(getTip("Edge"), "Edge: takes a connection once \"Surface\" is \"Metal\"");
  EXPECT_EQ(getTip("Roughness"), "") << "it takes one, and its name has room";
  EXPECT_EQ(physical->getTip({NodePart::Head}, PIXELS_PER_UNIT), physical->getNode().GetName()) << "it is cut";
  // The short name fits into the head, so the tip that gave the full name must go away.
  physical->getAttachedNode()->SetName("Oak");
  EventAdd();
  settle();
  EXPECT_EQ(physical->getTip({NodePart::Head}, PIXELS_PER_UNIT), "");
}
