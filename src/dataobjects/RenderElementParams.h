/*
 * Declares the settings of the render elements as groups of properties, one struct for each
 * element. Every member registers itself under the quoted name, followed by its default and any
 * limits. The structs hold no logic; reading, writing, validation and observers come from Property
 * and ListProperty. Code that finds properties by name uses the quoted string, so renaming the C++
 * member alone does not change it.
 */
#pragma once

#include "foundation/StaticArray.h"
#include "kestal/NodeHandles.h"
#include "tintora/IMap.h"

namespace Kestal::Nubrix::RenderElementParams {

KESTAL_ENUM(IdType, int, ScenePrimitive, GeometryGroup, Instance, Material, SourceNode, ObjectPrimitive)
KESTAL_ENUM(SourceColorType, int, diffuse, translucency, reflect, refract, opacity)
KESTAL_ENUM(VelocityMode, int, World, Camera)

struct ZDepth : DataObject<ZDepth> {
  /* Neither depth has a validator, and each is set on its own, so their order is not enforced
     here. */
  Property<float> minDepth{"minDepth", 0};
  Property<float> maxDepth{"maxDepth", 100};
  Property<bool> clamp{"clamp", true};
  Property<bool> overrideEnviroDistance{"overrideEnviroDistance", false};
  /* The 0 is the default; Quantity(1) is stored as a trait and leaves the value unrestricted. */
  Property<float> enviroDistance{"enviroDistance", 0, Quantity(1)};
};
struct Uvws : DataObject<Uvws> {
  /* A negative channel is raised to the minimum: -1 becomes 0. */
  Property<int> channel{"channel", 0, MinimumValue(0)};
};
struct Map : DataObject<Map> {
  /* No default is passed for the first two members. For a type that is itself a group none could
     be, since Property rejects it at compile time. */
  Property<ColorOrMap> map{"map"};
  Property<ExcludedNodes> excluded{"excluded"};
  Property<bool> overrideBackground{"overrideBackground", false};
  Property<Rgb> overrideBackgroundColor{"overrideBackgroundColor", Rgb()};
};
struct IdInfo : DataObject<IdInfo> {
  Property<IdType> type{"type", IdType::ScenePrimitive};
};
struct Mask : DataObject<Mask> {
  KESTAL_MEMBER_ENUM(Mode, int, mono, Rgb)
  struct Channel {
    int objectId = -1, materialId = -1;
    /* Needed because a property compares the stored value with the new one to decide whether
       anything changed. */
    bool operator==(Channel const&) const = default;
  };
  /* The three channels form a single value. To change one, read the array, alter it and set it
     again, or use edit(), which does this in one step; observers are then told of the property as
     a whole. */
  Property<StaticArray<Channel, 3>> channels{"channels"};
  Property<Mode> mode{"mode", Mode::mono};
};
struct Components : DataObject<Components> {
  /* The two selectors start from their type's own state, while the three flags below are given
     false explicitly. */
  Property<BsdfCompSelector> directIncluded{"directIncluded"};
  Property<BsdfCompSelector> indirectIncluded{"indirectIncluded"};
  Property<bool> emissionIncluded{"emissionIncluded", false};
  Property<bool> volumetricDirectIncluded{"volumetricDirectIncluded", false};
  Property<bool> volumetricIndirectIncluded{"volumetricIndirectIncluded", false};
};
struct RawComponent : DataObject<RawComponent> {
  Property<BsdfComp> type{"type", BsdfComp::diffuse};
};
struct SourceColor : DataObject<SourceColor> {
  Property<SourceColorType> type{"type", SourceColorType::diffuse};
};
struct Normals : DataObject<Normals> {
  Property<bool> shading{"shading", true};
};
struct VirtualBeauty : DataObject<VirtualBeauty> {
  /* The int 1 becomes 1.0f. No limit is declared, so other values are stored as given. */
  Property<float> denoiseAmount{"denoiseAmount", 1};
};
struct SamplingFocus : DataObject<SamplingFocus> {
  Property<bool> relativeOutput{"relativeOutput", true};
  Property<float> multiplier{"multiplier", 1};
};
struct Velocity : DataObject<Velocity> {
  Property<VelocityMode> mode{"mode", VelocityMode::World};
  Property<float> multiplier{"multiplier", 1};
  Property<float> offset{"offset", 0};
};
struct LightSelect : DataObject<LightSelect> {
  /* Lists take no default or options in their declaration, only a name. Change the items through
     setItems, appendItem or setItem; get() returns a value whose changes do not reach the group. */
  ListProperty<OpaqueHandle> includedNodes{"includedNodes"};
  ListProperty<OpaqueHandle> includedEnvironments{"includedEnvironments"};
  Property<bool> includeRest{"includeRest", false};
};
struct Albedo : DataObject<Albedo> {
  /* The thresholds are independent properties without limits, so nothing here keeps the low one
     below the high one. */
  Property<float> lowThreshold{"lowThreshold", 0};
  Property<float> highThreshold{"highThreshold", 0.85f};
};

}
