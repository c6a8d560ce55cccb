#pragma once

#include "conversion/scene/definitions/shaders/CinemaLayersShader.h"

// The shaders in texture fields.
namespace Conversion::ShaderConverter {

// A copy of the shader and its inputs, owned by a definition of its type. Empty: no memory.
Kestal::SharedPtr<Shader> copy(BaseShader const&);
// A shader on its own that looks like the given one: Tarv's become the host's where it has such a one, others are
// copied. Empty for none.
Kestal::SharedPtr<Shader> convert(Kestal::SharedPtr<Shader> const&);
// Tarv's number of a way to lay textures over each other.
Shaders::Cinema::LayersShader::BlendMode convertBlendMode(Int32);

}
