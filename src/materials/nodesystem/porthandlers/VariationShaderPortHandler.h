#pragma once

#include "materials/nodesystem/porthandlers/DefaultNodePortsHandler.h"

namespace Kestal::Nubrix::NodeSystem {

// Ports of the host's Variation shader: a mask, its textures with a port that adds one, and a second colour.
class VariationShaderPortHandler final : public DefaultNodePortsHandler {
 public:
  using DefaultNodePortsHandler::DefaultNodePortsHandler;

  Flags<PortFlag> getPropertyState(Int32 id) override;
  PortDataType getPropertyType(Int32 id) override;
  Optional<GeData> getPropertyValue(Int32 id) override;
  void setPropertyValue(Int32 id, GeData const&) override;
  Flags<PortsHandlerFlag> getFlags() const override { return {}; }

 protected:
  void generatePorts(ContainerWrapper) override;

 private:
  void appendNewShader(GeData const&);
  int countTextures() const;
  bool isTexture(Int32 id) const;
};

}
