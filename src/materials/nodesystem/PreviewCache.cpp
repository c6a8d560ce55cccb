#include "materials/nodesystem/PreviewCache.h"

namespace Kestal::Nubrix::NodeSystem {

// Not built yet: no node has a picture, and none is on its way.
PreviewCache::Preview PreviewCache::getOrRequestPreview(BaseList2D&, Pixel, Pixel) {
  return {nullptr, State::UpToDate};
}
void PreviewCache::materialPreviewFinished(BaseMaterial&) {}
void PreviewCache::cleanup() {}

}
