/*
 * Offers the ports of a Variation shader, whose number of textures is stored in the node and can
 * grow. Texture ids run upwards from FirstTexture by the current count, and what is not special to
 * this shader goes to DefaultNodePortsHandler. AddTexture has no value of its own: a write to it
 * makes the shader create a slot, which then receives the link.
 */
#include "materials/nodesystem/porthandlers/VariationShaderPortHandler.h"

#include <algorithm>

#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "materials/nodesystem/PortMessage.h"
#include "utils/NodeUtils.h"

namespace Kestal::Nubrix::NodeSystem {

namespace {

constexpr Int32 Mask = 1005, FirstTexture = 1050, AddTexture = 2002, FirstSwitch = 9050, TextureCount = 11050,
                Secondary = 30003;
constexpr Int32 PRIMARY_GROUP = 1020;
// 952, so the last possible texture id is 2001 and never meets AddTexture.
constexpr int MOST_TEXTURES = AddTexture - FirstTexture;  // documents may claim any number

}

int VariationShaderPortHandler::countTextures() const {
  return std::clamp(mNode.GetDataInstance()->GetInt32(TextureCount), 0, MOST_TEXTURES);
}
bool VariationShaderPortHandler::isTexture(Int32 id) const {
  return id >= FirstTexture && id < FirstTexture + countTextures();
}

void VariationShaderPortHandler::generatePorts(ContainerWrapper ports) {
  if (!getDescription()) return;
  constexpr Int32 LABEL = 1;
  BaseContainer primary;
  primary.SetString(LABEL, "Primary");
  for (int i = 0; i < countTextures(); ++i) primary.SetString(FirstTexture + i, "Texture " + IntToString(i + 1));
  primary.SetString(AddTexture, "Add texture");
  ports->SetString(Mask, "Mask");
  ports->SetContainer(PRIMARY_GROUP, primary);
  ports->SetString(Secondary, "Secondary");
  // Sent last, when the list of ports is complete.
  mNode.Message(PORTS_MESSAGE, ports.get());
}

Flags<PortFlag> VariationShaderPortHandler::getPropertyState(Int32 id) {
  if (id == AddTexture) return {};
  Flags<PortFlag> const state = DefaultNodePortsHandler::getPropertyState(id);
  if (!isTexture(id)) return state;
  // The switches run parallel to the textures: texture 1052 belongs to switch 9052. Only an
  // integer 0 switches off; a missing value or one of another type does not.
  Optional<GeData> const isOn = getPropertyValue(FirstSwitch + id - FirstTexture);
  return isOn && isOn->GetType() == DataType::Integer && isOn->GetInt32() == 0 ? state | PortFlag::SwitchedOff : state;
}

PortDataType VariationShaderPortHandler::getPropertyType(Int32 id) {
  if (!getDescription()) return {};
  if (id == AddTexture) return {DataType::Link, NodeType::Shader};
  return DefaultNodePortsHandler::getPropertyType(id);
}

Optional<GeData> VariationShaderPortHandler::getPropertyValue(Int32 id) {
  if (id == AddTexture) return {};
  return DefaultNodePortsHandler::getPropertyValue(id);
}

void VariationShaderPortHandler::setPropertyValue(Int32 id, GeData const& value) {
  id == AddTexture ? appendNewShader(value) : DefaultNodePortsHandler::setPropertyValue(id, value);
}

// The shader's own button makes the room.
void VariationShaderPortHandler::appendNewShader(GeData const& value) {
  int const before = countTextures();
  sendButtonClickMessage(mNode, AddTexture);
  // With three textures before, the link goes to 1053. If the count has not grown by exactly one,
  // as at the upper limit, nothing is written, so no existing texture is replaced.
  if (countTextures() == before + 1) DefaultNodePortsHandler::setPropertyValue(FirstTexture + before, value);
}

}
