#pragma once

#include "materials/utils/Channels.h"

// Parameters of the hair material.
namespace Kestal::Nubrix::HairParameter {

// A tint's mix amount and mode follow its texture. Only the dye has a brightness.
constexpr ColorChannel makeTint(Int32 first, Int32 level = 0) {
  ColorChannel tint(first);
  tint.level = level;
  tint.amount = first + 2;
  tint.mode = first + 3;
  return tint;
}

constexpr ValueChannel Melanin{22017, 22018}, Pheomelanin{22020, 22021};
constexpr Int32 MelaninVariation = 22022;
constexpr ColorChannel Dye = makeTint(22024, 22015), TransmissionTint = makeTint(22029);
constexpr ValueChannel ColoredGlossiness{22034, 22035}, ColorlessGlossiness{22042, 22043};
constexpr ColorChannel ColoredTint = makeTint(22037), ColorlessTint = makeTint(22045);
constexpr ValueChannel Softness{22050, 22051}, Glint{22053, 22054}, HighlightShift{22056, 22057}, Ior{22059, 22060};
constexpr Int32 DiffuseOn = 22005, OpacityOn = 22006, BumpOn = 22007;
constexpr ColorChannel Diffuse(22061), Opacity(22066);
constexpr Int32 BumpStrength = 22071, BumpShader = 22072, LitFromBehind = 22073;

}
