#pragma once

#include "cinema/BaseShader.h"
#include "cinema/NodeTypes.h"
#include "plugin/ShaderPlugin.h"

namespace Kestal::Nubrix {

// Maps of the core that look like shaders of the host and do without them. Renders use those that are registered: the
// one for normal directions.
template<class T, Int32 type> class HostShaderReplacement : public NubrixShaderReplacement<T> {
 public:
  bool canReplace(BaseShader* shader, MapProperties) const override { return shader->GetType() == type; }
};

class NormalDirectionShaderReplacement final
    : public HostShaderReplacement<NormalDirectionShaderReplacement, NodeType::NormalDirectionShader> {
  EntityHolder<IMap> buildMap(BaseNubrixShader::BuildShaderData const&, BaseShader*) const override;
};

// Folders and shaders; layers that adjust what lies below them are left out.
class LayerShaderReplacement final : public HostShaderReplacement<LayerShaderReplacement, NodeType::LayerShader> {
  EntityHolder<IMap> buildMap(BaseNubrixShader::BuildShaderData const&, BaseShader*) const override;
};

class FilterShaderReplacement final : public HostShaderReplacement<FilterShaderReplacement, NodeType::FilterShader> {
  EntityHolder<IMap> buildMap(BaseNubrixShader::BuildShaderData const&, BaseShader*) const override;
};

// Not for bump, which only the host can take from a noise.
class NoiseShaderReplacement final : public HostShaderReplacement<NoiseShaderReplacement, NodeType::NoiseShader> {
  bool canReplace(BaseShader*, MapProperties) const override;
  EntityHolder<IMap> buildMap(BaseNubrixShader::BuildShaderData const&, BaseShader*) const override;
};

class VertexMapShaderReplacement final
    : public HostShaderReplacement<VertexMapShaderReplacement, NodeType::VertexMapShader> {
  EntityHolder<IMap> buildMap(BaseNubrixShader::BuildShaderData const&, BaseShader*) const override;
};

// A colour among the parameters as the asker of the map wants it.
Rgb getLinearColor(BaseNubrixShader::BuildShaderData const&, BaseContainer const& parameters, Int32 id,
                   ::Vector const& preset = {});

}
