#pragma once

#include "dataobjects/IMaterialHandle.h"
#include "nubrix/Forward.h"

namespace Kestal::Nubrix {

// Glowing core materials for lights that the core shows as geometry. The pool tells where their profiles lie.
EntityHolder<IMaterialHandle> createNubrixLightMaterial(MaterialPool const&, ManualRayLight const&, BaseObject const&);
EntityHolder<IMaterialHandle> createCinemaLightMaterial(BaseObject const*);  // of a light of the host

}
