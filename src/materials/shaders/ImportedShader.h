#pragma once

#include "plugin/PluginIds.h"
#include "plugin/ShaderPlugin.h"

namespace Kestal::Nubrix {

// Keeps a core map that no host shader can stand for, through saving and copying; copies share it, nobody changes it.
// Made by the material importer only: the host's menus do not offer it.
class ImportedShader : public NubrixShaderPlugin<ImportedShader, ShaderType::Imported> {
 public:
  static Bool registerPlugin() { return registerShader("ximportednubrixshader", 0, PluginInfo::Hidden); }

  // A map that reads host data is refused, also inside another one: it points to nodes that may go before this one.
  void setMap(EntityHolder<IMap> const&);
  EntityHolder<IMap> getMap() const;  // black without one

  Bool Read(GeListNode*, HyperFile*, Int32 level) override;
  Bool Write(GeListNode*, HyperFile*) override;
  Bool CopyTo(NodeData* dest, GeListNode* source, GeListNode* destNode, COPYFLAGS, AliasTrans*) override;
  EntityHolder<IMap> makeMap(Inputs&) override { return getMap(); }
  bool looksAtSurface() const override { return true; }

 private:
  void warn(String const& problem) const;

  EntityHolder<IMap> mMap;
};

}
