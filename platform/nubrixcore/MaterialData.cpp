/*
 * Lists the stored fields of the plain structs nested in the layered and skin materials.
 */
#include "nubrixcore/MaterialData.h"

namespace Kestal::Nubrix {

// A field left out here is not stored, and the names identify the values, so renaming one affects
// existing data.
void serializeValue(SerializationVisitor& visitor, LayeredMtlData::MtlEntry& entry) {
  visitor.value(L"material", entry.material);
  visitor.value(L"amount", entry.amount);
}
void serializeValue(SerializationVisitor& visitor, SkinMtlData::SubsurfaceLayer& layer) {
  visitor.value(L"color", layer.color);
  visitor.value(L"radius", layer.radius);
  visitor.value(L"amount", layer.amount);
}
void serializeValue(SerializationVisitor& visitor, SkinMtlData::ReflectionLayer& layer) {
  visitor.value(L"amount", layer.amount);
  visitor.value(L"valueA", layer.valueA);
  visitor.value(L"valueB", layer.valueB);
}

}
