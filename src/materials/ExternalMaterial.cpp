#include "materials/ExternalMaterial.h"

namespace Kestal::Nubrix {

EntityHolder<IMaterialHandle> ExternalMaterial::CreateMaterial(AdditionalMaterialInfo const&) { return {}; }
IMap* ExternalMaterial::CreateDisplacementMap() { return nullptr; }

}
