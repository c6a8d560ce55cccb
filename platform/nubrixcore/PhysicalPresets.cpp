/*
 * Turns the number of a material preset into a list of property values. The values stand in one
 * constant table, a row for each property of each preset, and macros write the rows that materials
 * of a kind have in common. A lookup walks through the table, picks the preset's rows and converts
 * their numbers into the type that the row's kind asks for.
 */
#include "nubrixcore/PhysicalPresets.h"

namespace Kestal::Nubrix {
namespace {

// These numbers go out unchanged in the entries, so whoever receives them must use the same ones.
// FirstN and FirstK each begin a run of three, 33 to 35 and 36 to 38, which must stay free of
// other properties.
enum PresetProperty : int {
  BaseColor = 0,
  Metal = 1,
  Roughness = 3,
  Anisotropy = 4,
  EdgeColor = 6,
  BaseIor = 7,
  Refraction = 8,
  DispersionOn = 9,
  Abbe = 10,
  ThinWalled = 11,
  FullGlass = 12,
  CoatingAmount = 13,
  CoatingIor = 14,
  CoatingRoughness = 15,
  SheenAmount = 16,
  SheenColor = 17,
  SheenRoughness = 18,
  AbsorptionColor = 19,
  AbsorptionDistance = 21,
  SssAmount = 24,
  SssRadius = 25,
  ScatterColor = 26,
  ComplexMarker = 32,
  FirstN = 33,
  FirstK = 36
};
// Tells which type the value of an entry has, and is handed out along with it. Bool and
// InvertedFlag both carry a bool, None carries no value.
enum PresetKind : int { Bool = 0, Float = 1, Color = 2, InvertedFlag = 3, None = 4 };

// One value of one preset; a colour takes three numbers, everything else the first.
struct PresetRow {
  PhysicalMtlPreset preset;
  int property, kind;
  float a = 0, b = 0, c = 0;
};
using P = PhysicalMtlPreset;

// Metals: base colour, metal, edge colour, roughness; the exact ones also their indices of refraction.
#define METAL(PRESET, R, G, B, EDGE_R, EDGE_G, EDGE_B, ROUGHNESS)        \
  {PRESET, BaseColor, Color, R, G, B}, {PRESET, Metal, InvertedFlag, 1}, \
      {PRESET, EdgeColor, Color, EDGE_R, EDGE_G, EDGE_B}, {              \
    PRESET, Roughness, Float, ROUGHNESS                                  \
  }
// Seven rows: the marker, which has no value, then three numbers from FirstN and three from
// FirstK, in the order red, green, blue. Used in addition to METAL, whose colours stay in the
// list.
#define INDICES(PRESET, NR, NG, NB, KR, KG, KB)                                                        \
  {PRESET, ComplexMarker, None}, {PRESET, FirstN, Float, NR}, {PRESET, FirstN + 1, Float, NG},         \
      {PRESET, FirstN + 2, Float, NB}, {PRESET, FirstK, Float, KR}, {PRESET, FirstK + 1, Float, KG}, { \
    PRESET, FirstK + 2, Float, KB                                                                      \
  }
// Always full refraction; FULL is 0 or 1 and becomes a bool. Colour, thin walls and dispersion
// need rows of their own.
#define GLASS(PRESET, IOR, ROUGHNESS, FULL)                                                               \
  {PRESET, Refraction, Float, 1}, {PRESET, BaseIor, Float, IOR}, {PRESET, Roughness, Float, ROUGHNESS}, { \
    PRESET, FullGlass, Bool, FULL                                                                         \
  }
// Only adds to a GLASS of the same preset, as it sets neither refraction nor index.
#define ABSORPTION(PRESET, R, G, B, DISTANCE) \
  {PRESET, AbsorptionColor, Color, R, G, B}, { PRESET, AbsorptionDistance, Float, DISTANCE }
// The sheen has the hue of the cloth, made brighter by SHINE: Velvet with 0.04, 0.002, 0.006 and
// 12 gets 0.48, 0.024, 0.072. Pass plain numbers, since the factors are multiplied without
// brackets.
#define CLOTH(PRESET, R, G, B, ROUGHNESS, SHINE, SHEEN_ROUGHNESS)                                              \
  {PRESET, BaseColor, Color, R, G, B}, {PRESET, Roughness, Float, ROUGHNESS}, {PRESET, SheenAmount, Float, 1}, \
      {PRESET, SheenColor, Color, R * SHINE, G * SHINE, B * SHINE}, {                                          \
    PRESET, SheenRoughness, Float, SHEEN_ROUGHNESS                                                             \
  }
// Opaque unless a Refraction row follows, as for Plexiglass.
#define PLASTIC(PRESET, R, G, B, ROUGHNESS, IOR) \
  {PRESET, BaseColor, Color, R, G, B}, {PRESET, Roughness, Float, ROUGHNESS}, { PRESET, BaseIor, Float, IOR }

// Single rows add what a macro leaves out: GlassLead has four rows from GLASS, two from ABSORPTION
// and two of its own, eight in all. No preset names a property twice, so the order of its rows
// decides nothing; keep it so when adding rows.
constexpr PresetRow ROWS[] = {
    METAL(P::AluminiumBrushed, 0.91f, 0.92f, 0.92f, 0.98f, 0.98f, 0.98f, 0.35f),
    {P::AluminiumBrushed, Anisotropy, Float, 0.8f},
    METAL(P::AluminiumFoil, 0.91f, 0.92f, 0.92f, 0.98f, 0.98f, 0.98f, 0.2f),
    METAL(P::AluminiumRough, 0.88f, 0.89f, 0.9f, 0.97f, 0.97f, 0.97f, 0.55f),
    METAL(P::BrassBrushed, 0.88f, 0.78f, 0.47f, 1, 0.96f, 0.85f, 0.35f),
    {P::BrassBrushed, Anisotropy, Float, 0.8f},
    METAL(P::BrassFoil, 0.88f, 0.78f, 0.47f, 1, 0.96f, 0.85f, 0.2f),
    METAL(P::BrassSatin, 0.86f, 0.76f, 0.46f, 1, 0.96f, 0.85f, 0.45f),
    METAL(P::CopperBerylliumFoil, 0.93f, 0.72f, 0.52f, 1, 0.93f, 0.85f, 0.2f),
    METAL(P::CopperFoil, 0.93f, 0.62f, 0.52f, 1, 0.92f, 0.86f, 0.2f),
    INDICES(P::CopperFoil, 0.21f, 1.04f, 1.2f, 3.67f, 2.59f, 2.2f),
    METAL(P::CopperRough, 0.9f, 0.59f, 0.49f, 1, 0.92f, 0.86f, 0.5f),
    INDICES(P::CopperRough, 0.21f, 1.04f, 1.2f, 3.67f, 2.59f, 2.2f),
    GLASS(P::Diamond, 2.42f, 0, 1),
    {P::Diamond, DispersionOn, Bool, 1},
    {P::Diamond, Abbe, Float, 55},
    GLASS(P::Glass, 1.52f, 0, 0),
    GLASS(P::GlassArchitectural, 1.52f, 0, 0),
    {P::GlassArchitectural, ThinWalled, Bool, 1},
    GLASS(P::GlassFrosted, 1.52f, 0.45f, 0),
    GLASS(P::GlassLaminated, 1.52f, 0.02f, 0),
    ABSORPTION(P::GlassLaminated, 0.8f, 0.93f, 0.88f, 20),
    GLASS(P::GlassLead, 1.7f, 0, 1),
    ABSORPTION(P::GlassLead, 0.93f, 0.95f, 0.9f, 100),
    {P::GlassLead, DispersionOn, Bool, 1},
    {P::GlassLead, Abbe, Float, 31},
    GLASS(P::GlassTinted, 1.52f, 0, 0),
    ABSORPTION(P::GlassTinted, 0.22f, 0.45f, 0.4f, 30),
    METAL(P::GoldBrushed, 1, 0.77f, 0.34f, 1, 0.97f, 0.84f, 0.35f),
    {P::GoldBrushed, Anisotropy, Float, 0.8f},
    INDICES(P::GoldBrushed, 0.15f, 0.5f, 1.38f, 3.5f, 2.22f, 1.65f),
    METAL(P::GoldYellow, 1, 0.77f, 0.34f, 1, 0.97f, 0.84f, 0.12f),
    INDICES(P::GoldYellow, 0.15f, 0.5f, 1.38f, 3.5f, 2.22f, 1.65f),
    METAL(P::GoldOldRough, 0.86f, 0.64f, 0.29f, 1, 0.95f, 0.8f, 0.55f),
    METAL(P::Chrome, 0.66f, 0.66f, 0.67f, 0.9f, 0.9f, 0.9f, 0.08f),
    INDICES(P::Chrome, 2.6f, 2.4f, 2, 4.2f, 4.1f, 3.9f),
    METAL(P::ChromePolished, 0.66f, 0.66f, 0.67f, 0.9f, 0.9f, 0.9f, 0),
    INDICES(P::ChromePolished, 2.6f, 2.4f, 2, 4.2f, 4.1f, 3.9f),
    METAL(P::ChromeRough, 0.65f, 0.65f, 0.66f, 0.9f, 0.9f, 0.9f, 0.45f),
    METAL(P::Iron, 0.56f, 0.57f, 0.58f, 0.9f, 0.9f, 0.9f, 0.35f),
    INDICES(P::Iron, 2.91f, 2.95f, 2.58f, 3.09f, 2.93f, 2.77f),
    METAL(P::IronCast, 0.17f, 0.165f, 0.16f, 0.5f, 0.5f, 0.5f, 0.65f),
    METAL(P::IronPolished, 0.56f, 0.57f, 0.58f, 0.9f, 0.9f, 0.9f, 0.2f),
    INDICES(P::IronPolished, 2.91f, 2.95f, 2.58f, 3.09f, 2.93f, 2.77f),
    METAL(P::PerfectMirror, 1, 1, 1, 1, 1, 1, 0),
    PLASTIC(P::PlasticPolyamideNylon, 0.78f, 0.76f, 0.7f, 0.5f, 1.53f),
    PLASTIC(P::PlasticPvcOpaque, 0.2f, 0.22f, 0.24f, 0.25f, 1.54f),
    PLASTIC(P::PlasticPvcTransparent, 0.9f, 0.9f, 0.9f, 0.1f, 1.54f),
    {P::PlasticPvcTransparent, Refraction, Float, 0.85f},
    PLASTIC(P::Plexiglass, 1, 1, 1, 0, 1.49f),
    {P::Plexiglass, Refraction, Float, 1},
    PLASTIC(P::PlexiglassFrosted, 1, 1, 1, 0.4f, 1.49f),
    {P::PlexiglassFrosted, Refraction, Float, 1},
    CLOTH(P::Satin, 0.3f, 0.02f, 0.035f, 0.38f, 1, 0.3f),
    {P::Satin, BaseIor, Float, 2},
    {P::Satin, Anisotropy, Float, 0.7f},
    CLOTH(P::Velvet, 0.04f, 0.002f, 0.006f, 0.9f, 12, 0.35f),
    CLOTH(P::VelvetSatin, 0.06f, 0.008f, 0.07f, 0.5f, 6, 0.35f),
    {P::VelvetSatin, BaseIor, Float, 1.8f},
    GLASS(P::Water, 1.333f, 0, 0),
    ABSORPTION(P::Water, 0.66f, 0.88f, 0.92f, 2000),
};

#undef METAL
#undef INDICES
#undef GLASS
#undef ABSORPTION
#undef CLOTH
#undef PLASTIC

}

// A number that no row has gives an empty list, not an error. Properties that a preset does not
// mention are missing from the result, so resetting them is up to the caller.
Stack<PhysicalMtlPresetEntry> getPhysicalMtlPresetData(int preset) {
  Stack<PhysicalMtlPresetEntry> entries;
  for (PresetRow const& row : ROWS) {
    // The whole table is searched, so the rows of a preset need not stand together, and the
    // entries keep the order of the table.
    if (int(row.preset) != preset) continue;
    PhysicalMtlPresetEntry entry{row.property, row.kind};
    // The flag is not turned round here: the metals' 1 goes out as true, and only the kind tells
    // the receiver that it is an inverted one. For None no line applies, and the value stays as
    // the entry was made.
    if (row.kind == Bool || row.kind == InvertedFlag) entry.value = row.a != 0;
    if (row.kind == Float) entry.value = row.a;
    if (row.kind == Color) entry.value = Rgb(row.a, row.b, row.c);
    entries.push_back(entry);
  }
  return entries;
}

}
