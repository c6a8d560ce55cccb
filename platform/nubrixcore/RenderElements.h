/*
 * Describes one output image of a render: a numeric code for what it shows, switches for how its
 * pixels are treated, and parameters for the separate types. The records travel as whole values,
 * among others into scene files and back into the frame buffer.
 */
#pragma once

#include "dataobjects/RenderElementParams.h"
#include "foundation/Variant.h"

namespace Kestal::Nubrix {

// The values are written out one by one, so that a new entry moves none of the others; 1010 is not
// in use.
enum class RenderElementType : int {
  Alpha = 1000,
  SourceColor = 1001,
  Components = 1002,
  Shadows = 1003,
  Albedo = 1004,
  RawComponent = 1005,
  LightSelect = 1006,
  Normals = 1007,
  NormalsDotProduct = 1008,
  NormalsDiscrepancy = 1009,
  PrimitiveCoords = 1011,
  UvwCoords = 1012,
  Velocity = 1013,
  ZDepth = 1014,
  WorldPosition = 1015,
  Id = 1016,
  Map = 1017,
  Caustics = 1018,
  Beauty = 2000,
  RenderStamp = 2001,
  SamplingFocus = 2002,
  BloomGlare = 2003,
  LightMix = 2004
};

// The parameter groups stand side by side rather than in a variant, so a record carries them all
// whatever its elementType is, and changing the type loses none of them.
struct RenderElementData : DataObject<RenderElementData> {
  Property<Variant<RenderElementType, int>> elementType{"elementType"};  // first alternative = code below
  Property<String> name{"name"};
  Property<bool> filter{"filter", true};  // pixel filter used; off: box
  Property<bool> switchA{"switchA"};      // denoised
  Property<bool> switchB{"switchB"};      // tone mapped
  Property<bool> switchC{"switchC"};      // post effects
  Property<bool> switchD{"switchD"};      // the most frequent value instead of the average
  Property<RenderElementParams::ZDepth> zDepth{"zDepth"};
  Property<RenderElementParams::Uvws> uvws{"uvws"};
  Property<RenderElementParams::Map> map{"map"};
  Property<RenderElementParams::IdInfo> idInfo{"idInfo"};
  Property<RenderElementParams::Mask> mask{"mask"};
  Property<RenderElementParams::Components> components{"components"};
  Property<RenderElementParams::RawComponent> rawComponent{"rawComponent"};
  Property<RenderElementParams::SourceColor> sourceColor{"sourceColor"};
  Property<RenderElementParams::Normals> normals{"normals"};
  Property<RenderElementParams::VirtualBeauty> virtualBeauty{"virtualBeauty"};
  Property<RenderElementParams::SamplingFocus> samplingFocus{"samplingFocus"};
  Property<RenderElementParams::Velocity> velocity{"velocity"};
  Property<RenderElementParams::LightSelect> lightSelect{"lightSelect"};
  Property<RenderElementParams::Albedo> albedo{"albedo"};
};

}
