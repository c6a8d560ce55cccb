#pragma once

#include "cinema/BaseShader.h"
#include "materials/nodesystem/INodePortsHandler.h"

namespace Kestal::Nubrix::NodeSystem {

// Ports of the host's Layer shader: a group for each folder, a port for each layer that shows a shader, and in every
// group one that adds such a layer on top. Without its shader a layer goes, too.
class LayerShaderPortsHandler final : public INodePortsHandler {
 public:
  LayerShaderPortsHandler(LayerShader& shader, Flags<PortHandlerBehaviorFlag> behaviour)
      : INodePortsHandler(shader, behaviour) {}

  Flags<PortFlag> getPropertyState(Int32 id) override;
  bool isGroupHidden(Int32) override { return false; }
  PortDataType getPropertyType(Int32 id) override;
  Optional<GeData> getPropertyValue(Int32 id) override;
  void setPropertyValue(Int32 id, GeData const&) override;
  void removeEmptyDynamicPorts() override;
  bool isLinkAssignmentAllowed(Int32, BaseList2D&) override { return true; }
  Flags<PortsHandlerFlag> getFlags() const override { return PortsHandlerFlag::LinksOutsideContainer; }

 protected:
  void generatePorts(ContainerWrapper) override;

 private:
  LayerShader& getShader() const { return static_cast<LayerShader&>(mNode); }
  void initialize();
  ::String getLabel(LayerShaderLayer const&) const;
  void describe(LayerShaderLayer const* first, BaseContainer& group) const;
  LayerShaderLayer* findLayer(Int32 id);  // null: there is none, or the port adds one on top
  void addLayer(LayerShaderLayer const* folder, BaseShader&);
  void removeLayer(LayerShaderLayer const&);
  void flush();  // after the layers have changed

  // By id of port or folder; null: adds a layer on top of all
  std::unordered_map<Int32, LayerShaderLayer*> mLayers;
  std::unordered_map<LayerShaderLayer const*, Int32> mPorts, mFolders;
  Int32 mAddPort = 0;
  bool mIsInitialized = false;
};

}
