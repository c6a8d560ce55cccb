/*
 * Reads a standard material of the host and then, apart from its other sections, one reflectance
 * layer.
 */
#include "conversion/scene/definitions/materials/CinemaMaterial.h"

namespace Conversion::Materials::Cinema {

bool CinemaMaterial::load() {
  bool const isRead = Definition::load();
  BaseMaterial& node = *getNode();
  constexpr Int32 TYPES = 11;
  // Loading a layer can set `enabled`, which ends the search; a type outside 0 to 10 is passed
  // over.
  for (Int32 i = 0; i < node.GetReflectionLayerCount() && !reflection.enabled; ++i) {
    ReflectionLayer const& layer = *node.GetReflectionLayer(i);
    Int32 const type = node.GetDataInstance()->GetInt32(layer.GetDataID() + Reflection::LAYER.type);
    if (layer.GetFlags() & ReflectionLayer::Active && type >= 0 && type < TYPES)
      reflection.load(node, layer.GetDataID());
  }
  return isRead;
}

}
