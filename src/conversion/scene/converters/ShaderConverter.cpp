#include "conversion/scene/converters/ShaderConverter.h"

namespace Conversion {

using Kestal::SharedPtr;

SharedPtr<Shader> ShaderConverter::create(BaseShader& shader) { return Kestal::makeSharedPtr<Shader>(shader); }

SharedPtr<Shader> ShaderConverter::convert(SharedPtr<Shader> const& source) {
  return source ? source->clone() : source;
}

}
