#include "renderer/tr/TeamRenderHandler.h"

namespace Kestal::Nubrix {

// Fetching files from a render server comes with distributed rendering.
Filename AssetHelper::resolveAsset(Filename const& file, VideoPostStruct const&) { return file; }

}
