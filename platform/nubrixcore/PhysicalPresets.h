/*
 * Numbers the physical material presets and turns such a number, passed as a plain int, into a
 * stack of property entries, each tagged with the kind of its value.
 */
#pragma once

#include "foundation/Variant.h"
#include "kestal/Color.h"
#include "nubrixcore/Types.h"

namespace Kestal::Nubrix {
// Position gives the number: AluminiumBrushed is 0, Water 34. A name added in the middle shifts
// those behind it.
KESTAL_ENUM(PhysicalMtlPreset, int, AluminiumBrushed, AluminiumFoil, AluminiumRough, BrassBrushed, BrassFoil,
            BrassSatin, CopperBerylliumFoil, CopperFoil, CopperRough, Diamond, Glass, GlassArchitectural, GlassFrosted,
            GlassLaminated, GlassLead, GlassTinted, GoldBrushed, GoldYellow, GoldOldRough, Chrome, ChromePolished,
            ChromeRough, Iron, IronCast, IronPolished, PerfectMirror, PlasticPolyamideNylon, PlasticPvcOpaque,
            PlasticPvcTransparent, Plexiglass, PlexiglassFrosted, Satin, Velvet, VelvetSatin, Water)
// kind 0 bool, 1 float, 2 colour, 3 inverted flag, 4 none
struct PhysicalMtlPresetEntry {
  int property = 0, kind = 0;
  Variant<bool, float, Rgb> value;
};
// 0..34, else empty; linear colours, roughness (not glossiness), lengths in mm
Stack<PhysicalMtlPresetEntry> getPhysicalMtlPresetData(int preset);
}
