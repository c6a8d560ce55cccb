/*
 * Gives the numbers under which the skin settings are stored, with two types that derive the ids
 * of a repeated layer from its base number.
 */
#pragma once

#include "materials/utils/Channels.h"

// Parameters of the skin material.
namespace Kestal::Nubrix::SkinMaterialParameter {

constexpr Int32 SubsurfaceOn = 15000, ReflectionOn = 15001, OpacityOn = 15002, BumpOn = 15003, DisplacementOn = 15004;
constexpr ColorChannel SkinColor(15020), Opacity(15090);
constexpr ValueChannel SubsurfaceAmount{15030, 15031};
constexpr Int32 RadiusScale = 15032;

// One of the depths that light reaches below the skin.
struct SubsurfaceLayer {
  ValueChannel amount;
  ColorChannel color;
  ValueChannel radius;
  // Each layer has a block of ten ids: base 15040 puts the amount at 15041 and 15042, the colour
  // from 15043 on and the radius at 15048 and 15049.
  constexpr explicit SubsurfaceLayer(Int32 base)
      : amount{base + 1, base + 2}, color(base + 3), radius{base + 8, base + 9} {}
};
constexpr SubsurfaceLayer SubsurfaceLayers[] = {SubsurfaceLayer(15040), SubsurfaceLayer(15050), SubsurfaceLayer(15060)};

struct ReflectionLayer {
  ColorChannel amount;
  ValueChannel glossiness, ior;
  // Base 15070 gives glossiness 15076 and 15077, ior 15078 and 15079.
  constexpr explicit ReflectionLayer(Int32 base)
      : amount(base + 1), glossiness{base + 6, base + 7}, ior{base + 8, base + 9} {}
};
constexpr ReflectionLayer ReflectionLayers[] = {ReflectionLayer(15070), ReflectionLayer(15080)};

constexpr Int32 BumpStrength = 15100, BumpShader = 15101;
constexpr DisplacementIdSet Displacement(15110);

}
