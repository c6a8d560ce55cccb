/*
 * Reads one colour parameter and hands it over in the colour space that the map's asker works in.
 */
#include "materials/replacements/ShaderReplacements.h"

#include "renderer/MaterialPool.h"
#include "utils/ColorSpace.h"
#include "utils/Converter.h"

namespace Kestal::Nubrix {

Rgb getLinearColor(BaseNubrixShader::BuildShaderData const& request, BaseContainer const& parameters, Int32 id,
                   ::Vector const& preset) {
  // A request without a pool must carry NoColorConversion, as the pool is read whenever that flag
  // is absent.
  bool const isDisplay = !request.flags.has(ShaderFlag::NoColorConversion) &&
                         hasDisplayColors(request.pool->getColorProfile(), request.pool->isLinearWorkflow());
  return Converter::toRgb(changeColorSpace(parameters.GetVector(id, preset), isDisplay, false));
}

}
