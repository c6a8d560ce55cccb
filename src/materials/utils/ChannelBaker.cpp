#include "materials/utils/ChannelBaker.h"

#include "cinema/NodeTypes.h"
#include "plugin/MaterialPlugin.h"

namespace Kestal::Nubrix {

Int32 addDiffuseChannelToBaker(BaseDocument* document, ChannelBaker& baker, BaseMaterial* material, bool withAlpha,
                               double weight) {
  NubrixChannelProperties color, alpha, opaque;
  alpha.color = opaque.color = {1, 1, 1};
  if (material && material->GetType() == NodeType::StandardMaterial) color.color = {1, 1, 1};
  if (BaseNubrixMaterial const* own = BaseNubrixMaterial::nubrixMaterialCast(material))
    own->getGlPreviewColorAndAlpha(material, document, color, alpha);
  return baker.AddShader(color, withAlpha ? alpha : opaque, weight);
}

}
