#pragma once

#include "conversion/scene/definitions/Definitions.h"

// The shaders in texture fields.
namespace Conversion::ShaderConverter {

// The definition of the shader's type, over this shader, which it does not own.
Kestal::SharedPtr<Shader> create(BaseShader&);
// A shader of the host, on its own, that looks like the given one; empty for none.
Kestal::SharedPtr<Shader> convert(Kestal::SharedPtr<Shader> const&);

}
