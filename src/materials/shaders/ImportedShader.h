#pragma once

#include "cinema/ShaderSampling.h"
#include "plugin/PluginIds.h"
#include "plugin/ShaderPlugin.h"

namespace Kestal::Nubrix {

// Keeps a core map that no host shader can stand for. Not built yet: the host knows no such shader.
class ImportedShader : public BaseNubrixShader {
 public:
  static constexpr Int32 PLUGIN_ID = ShaderType::Imported;

  EntityHolder<IMap> buildMap(BuildShaderData const&) override { return mMap; }
  Int32 initializeExternalRender(BaseShader*, InitRenderStruct const&) override { return InitRenderResult::NotReady; }
  void setMap(EntityHolder<IMap> const& map) { mMap = map; }

 private:
  EntityHolder<IMap> mMap;
};

}
