/*
 * Hands each step on to the five groups of uniforms. Names have to be declared first, because the
 * handles are looked up by the names that the factory returned, and write needs the handles.
 */
#include "utils/GLMaterialDescription.h"

namespace Kestal::Nubrix::OpenGL {

std::string getRealUniformName(GlProgramFactory& factory, GlProgramType program, GlUniformParamType type,
                               char const* name) {
  return factory.AddUniformParameter(program, type, name).ToUtf8();
}

void GLMaterialDescription::setUniformParameters(GlProgramFactory& factory) {
  diffuse.setNamesOfUniforms(factory);
  translucency.setNamesOfUniforms(factory);
  reflectance.setNamesOfUniforms(factory);
  alpha.setNamesOfUniforms(factory);
  flags.setNamesOfUniforms(factory);
}

void GLMaterialDescription::setHandles(GlProgramFactory& factory) {
  diffuse.addHandles(factory);
  translucency.addHandles(factory);
  reflectance.addHandles(factory);
  alpha.addHandles(factory);
  flags.addHandles(factory);
}

// Nothing marks where a group begins in the data, so read must keep this same order, flags first
// and alpha last. A failure skips the groups after it.
bool GLMaterialDescription::write(GlWriteDescriptionData& data) const {
  return flags.write(data) && diffuse.write(data) && translucency.write(data) && reflectance.write(data) &&
         alpha.write(data);
}
bool GLMaterialDescription::read(GlReadDescriptionData& data) {
  return flags.read(data) && diffuse.read(data) && translucency.read(data) && reflectance.read(data) &&
         alpha.read(data);
}

}
