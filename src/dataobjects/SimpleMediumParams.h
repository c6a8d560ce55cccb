/*
 * Describes a medium as an entity whose settings all lie in one nested group of properties. The
 * entity gives it a class name and a common base, while the group gives copying, comparison and
 * change tracking. Limits are applied as values are set, so readers of the group need not repeat
 * them.
 */
#pragma once

#include "tintora/MaterialMapSlot.h"

namespace Kestal::Nubrix {

class IMediumParams : public Entity {
 public:
  static String const& CLASS_NAME;
};

class SimpleMediumParams : public EntityClass<SimpleMediumParams, IMediumParams> {
 public:
  KESTAL_MEMBER_ENUM(TextureMappingMode, uint8_t, Mapping2D, Mapping3D)
  struct MediumParamsData : DataObject<MediumParamsData> {
    Property<MaterialMapSlot> attenuationColor{"attenuationColor"};
    Property<MaterialMapSlot> emissionColor{"emissionColor"};
    Property<MaterialMapSlot> scatteringAlbedo{"scatteringAlbedo"};
    Property<float> attenuationDist{"attenuationDist", 0, MinimumValue(0)};
    Property<float> emissionDist{"emissionDist", 0, MinimumValue(0)};
    /* Values outside are moved to the nearer bound: 1.5 becomes 1 and -3 becomes -1. */
    Property<float> meanCosine{"meanCosine", 0, ClampToRange(-1, 1)};
    Property<bool> singleScatteringOnly{"singleScatteringOnly", false};
    Property<TextureMappingMode> mappingMode{"mappingMode", TextureMappingMode::Mapping2D};
    /* The minimum itself is allowed, so code that divides by the step must handle 0. */
    Property<float> stepSize{"stepSize", 1, MinimumValue(0)};
  } data;
};

}
