#pragma once

#include "conversion/scene/definitions/shaders/CinemaLayersShader.h"

// The shaders in texture fields.
namespace Conversion::ShaderConverter {

// The definition of the shader's type, over this shader, which it does not own.
Kestal::SharedPtr<Shader> create(BaseShader&);
// A shader on its own that looks like the given one: Tarv's become the host's where it has such a one, others are
// copied. Empty for none.
Kestal::SharedPtr<Shader> convert(Kestal::SharedPtr<Shader> const&);
// Tarv's number of a way to lay textures over each other.
Shaders::Cinema::LayersShader::BlendMode convertBlendMode(Int32);

}
