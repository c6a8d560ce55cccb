#include "materials/utils/ChannelReader.h"

#include "cinema/BaseShader.h"
#include "cinema/NodeTypes.h"
#include "renderer/MaterialPool.h"

namespace Kestal::Nubrix {

EntityHolder<IMap> ChannelReader::readDisplacement(Int32 textureId) const {
  BaseList2D* const texture = mParameters.GetLink(textureId, mPool.getDocument(), NodeType::Shader);
  if (!texture) return {};
  return mPool.getShader(static_cast<BaseShader*>(texture), mThread, AS_STORED,
                         {MapProperties::Standard | MapProperties::Displacement});
}

}
