// Every group that the plug-in shares with the core, instantiated as a whole: loading the library leaves a callback for
// each with the type database, which registers the group when it is first asked for. The order does not matter.
#include "dataobjects/GeometryObjects.h"
#include "dataobjects/RenderElementParams.h"
#include "dataobjects/SampleInterpolationWithPaths.h"
#include "dataobjects/SimpleMediumParams.h"
#include "dataobjects/Sun.h"
#include "nubrixcore/MaterialData.h"
#include "nubrixcore/VolumeGridMediumParams.h"
#include "tintora/CellularMap.h"
#include "tintora/ColorMathMap.h"
#include "tintora/ConstantColorMap.h"
#include "tintora/DebugMap.h"
#include "tintora/MaxFalloffMap.h"
#include "tintora/NoiseMap.h"
#include "tintora/NormalMap.h"
#include "tintora/RaySwitcherMap.h"
#include "tintora/SkyMap.h"
#include "tintora/SlotMultiplyMap.h"
#include "tintora/TonemapControlMap.h"
#include "tintora/UnsupportedMap.h"
#include "tintora/UvMapper.h"

namespace Kestal {

// Instantiating the class as a whole also creates its private static REGISTRATION, whose
// constructor leaves the callback. Mere use of a group instantiates only the members it needs and
// would not create it. The type has to be complete here, so its header must be included above.
template class DataObject<Nubrix::RenderElementParams::ZDepth>;
template class DataObject<Nubrix::RenderElementParams::Uvws>;
template class DataObject<Nubrix::RenderElementParams::Map>;
template class DataObject<Nubrix::RenderElementParams::IdInfo>;
template class DataObject<Nubrix::RenderElementParams::Mask>;
template class DataObject<Nubrix::RenderElementParams::Components>;
template class DataObject<Nubrix::RenderElementParams::RawComponent>;
template class DataObject<Nubrix::RenderElementParams::SourceColor>;
template class DataObject<Nubrix::RenderElementParams::Normals>;
template class DataObject<Nubrix::RenderElementParams::VirtualBeauty>;
template class DataObject<Nubrix::RenderElementParams::SamplingFocus>;
template class DataObject<Nubrix::RenderElementParams::Velocity>;
template class DataObject<Nubrix::RenderElementParams::LightSelect>;
template class DataObject<Nubrix::RenderElementParams::Albedo>;

// A group that holds others does not bring them along: Data has lists of MbSnapshot and
// MappingChannel, yet each needs a line of its own. Plain list items such as Triangle or Strand
// are no groups and have none, nor has SphereObject, which has no values.
template class DataObject<Nubrix::TriangleObject::Data>;
template class DataObject<Nubrix::TriangleObject::MbSnapshot>;
template class DataObject<Nubrix::TriangleObject::MappingChannel>;
template class DataObject<Nubrix::HairObject::Data>;
template class DataObject<Nubrix::HairObject::MbSnapshot>;
template class DataObject<Nubrix::HairObject::MappingChannel>;
template class DataObject<Nubrix::ParticleObject::Data>;
template class DataObject<Nubrix::ParticleObject::MbSnapshot>;
template class DataObject<Nubrix::VolumeFractalObject::Data>;
template class DataObject<Nubrix::SimpleMediumParams::MediumParamsData>;
// Used by meshes, hair and particles alike but listed once, since a program may contain only one
// such instantiation of a class.
template class DataObject<Nubrix::MaterialIds>;
template class DataObject<Nubrix::BumpData>;
template class DataObject<Nubrix::Sun>;
template class DataObject<SampleInterpolationWithPaths>;

// Each group is registered under its full type name with version 1. Renaming a type or moving it
// to another namespace or class therefore changes the name it is registered under.
template class DataObject<Nubrix::CommonMtlData>;
template class DataObject<Nubrix::EmissionData>;
template class DataObject<Nubrix::DisplacementMaterialData>;
template class DataObject<Nubrix::VolumeGridMediumParams::MotionBlurInterval>;

// For maps it is the group nested in the map class that stands here, not the map class itself. The
// nested names vary between Data and longer ones.
template class DataObject<UvMapper::UvMapperData>;
template class DataObject<DebugMap::DebugMapData>;
template class DataObject<ConstantColorMap::ConstantColorMapData>;
template class DataObject<ColorMathMap::ColorMathMapData>;
template class DataObject<UnsupportedMap::UnsupportedMapData>;
template class DataObject<CellularMap::Data>;
template class DataObject<NoiseMap::Data>;
template class DataObject<MaxFalloffMap::Data>;
template class DataObject<TonemapControlMap::TonemapControlMapData>;
template class DataObject<NormalMap::NormalMapData>;
template class DataObject<RaySwitcherMap::RaySwitcherMapData>;
template class DataObject<SlotMultiplyMap::Data>;
// A group without a line here is still registered when its first object is constructed in this
// library, because getGroupDefinition does that itself. Until then the type database has no
// callback for it, so a request that comes earlier from elsewhere would not find it.
template class DataObject<SkyMap::SkyMapData>;

}
