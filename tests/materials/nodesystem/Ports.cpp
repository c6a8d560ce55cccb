// The inputs that nodes of the editor have, and what they are called.
#include <set>

#include "cinema/NodeRegistry.h"
#include "cinema/NodeTypes.h"
#include "materials/nodesystem/NodeEditorWindow.h"

using namespace Kestal::Nubrix;
using namespace Kestal::Nubrix::NodeSystem;

namespace {

class Ports : public NodeEditorWindow {};

std::vector<Int32> listMaterialAndShaderTypes() {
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
    if (!node) continue;
    SCOPED_TRACE(node->GetTypeName().ToUtf8());
    Kestal::Stack<PortInfo> ports;
    PortInfo::addPorts(ports, *INodePortsHandler::getHandlerFor(*node, {}));
    std::set<std::pair<int, std::string>> names;
    for (PortInfo const& port : ports) {
      std::string const name = port.name.ToUtf8();
      EXPECT_FALSE(name.empty()) << port.id;
      EXPECT_TRUE(names.emplace(port.parentIndex, name).second) << name << " " << port.id;
    }
    BaseList2D::Free(node);
  }
}
