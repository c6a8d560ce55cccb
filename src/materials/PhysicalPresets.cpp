/*
 * Gives a physical material its starting substance and lays the core's presets over it. A reset
 * writes a fixed table, then colours fitted to the document, then the roughness and IOR modes from
 * the preferences with the numbers that depend on them. A preset is a list of entries whose
 * property number is an index into a table of parameters, where each row also says how its value
 * is to be converted. The conversions read the modes and the document from the material itself, so
 * both must be settled before numbers are written. Reset first and apply the preset afterwards,
 * since a preset touches only what it has entries for.
 */
#include "materials/PhysicalPresets.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "gui/GlobalPreferences.h"
#include "kestal/Str.h"
#include "materials/PhysicalMaterialParameters.h"
#include "nubrixcore/PhysicalPresets.h"
#include "utils/ColorSpace.h"
#include "utils/Converter.h"
#include "utils/Defaults.h"
#include "utils/DocumentUtils.h"

namespace Kestal::Nubrix {

using namespace PhysicalMaterialParameter;

namespace {

constexpr ::Vector BLACK, WHITE{1, 1, 1}, GREY{0.5, 0.5, 0.5};
// Holds only values that are the same in every document. Roughness and IOR of the base are missing
// because they depend on the modes, and the colours in COLORS because they depend on the
// document's colour space.
constexpr Default SUBSTANCE[] = {
    {Preset, NoPreset},
    {MetalMode, IsNonMetal},
    {BaseColor.level, 1.0},
    {BaseColor.amount, 1.0},
    {EdgeColor.level, 1.0},
    {EdgeColor.amount, 1.0},
    {Anisotropy.value, 0.0},
    {AnisotropyRotation.value, 0.0},
    {ComplexIorOn, false},
    {ComplexIorN, ::Vector(0.126, 0.466, 1.342)},
    {ComplexIorK, ::Vector(4.24, 2.21, 1.646)},

    {RefractionOn, false},
    {RefractionAmount.value, 1.0},
    {GlassTraced, false},
    {ThinWalled, false},
    {DispersionOn, false},
    {AbbeNumber, 40.0},
    {RefractionColorOn, false},
    {RefractionColor.color, WHITE},
    {RefractionColor.level, 1.0},
    {RefractionColor.amount, 1.0},
    {TranslucencyOn, false},
    {TranslucencyFraction.value, 1.0},
    {TranslucencyColor.level, 1.0},
    {TranslucencyColor.amount, 1.0},

    {CoatingOn, false},
    {CoatingAmount.value, 1.0},
    {CoatingRoughness.value, 0.0},
    {CoatingIor.value, 1.5},
    {CoatingColor.color, WHITE},
    {CoatingColor.level, 1.0},
    {CoatingColor.amount, 1.0},

    {SheenOn, false},
    {SheenAmount.value, 1.0},
    {SheenRoughness.value, 0.3},
    {SheenColor.color, BLACK},
    {SheenColor.level, 1.0},
    {SheenColor.amount, 1.0},

    {VolumeOn, false},
    {Absorption.color, GREY},
    {Absorption.level, 1.0},
    {Absorption.amount, 1.0},
    {AbsorptionDistance, 0.0},
    {Scattering.color, BLACK},
    {Scattering.level, 1.0},
    {Scattering.amount, 1.0},
    {ScatteringDirectionality, 0.0},
    {SingleScattering, false},

    {SubsurfaceOn, false},
    {SubsurfaceAmount.value, 1.0},
    {SubsurfaceRadius.value, 1.0},
    {SubsurfaceColor.level, 1.0},
    {SubsurfaceColor.amount, 1.0},
};

constexpr struct {
  Int32 id;
  ::Vector linear;
} COLORS[] = {{BaseColor.color, GREY},
              {EdgeColor.color, {0.75, 0.75, 0.75}},
              {TranslucencyColor.color, GREY},
              {SubsurfaceColor.color, {1, 0.35, 0.2}}};

// What presets set, by the core's numbers. After a gap follow the components of the complex indices.
enum class Meaning { Plain, Amounts, Roughness, Ior, Length };  // amounts are colours that nobody converts
// The position of a row is the core's property number, so rows must not be moved, removed or
// inserted. BaseColor.color is 0 and CoatingColor.color, the last, is 31.
constexpr struct {
  Int32 id;
  Meaning meaning = Meaning::Plain;
} PARAMETERS[] = {
    {BaseColor.color},
    {MetalMode},
    {Opacity.color},
    {BaseRoughness.value, Meaning::Roughness},
    {Anisotropy.value},
    {AnisotropyRotation.value},
    {EdgeColor.color},
    {BaseIor.value, Meaning::Ior},
    {RefractionAmount.value},
    {DispersionOn},
    {AbbeNumber},
    {ThinWalled},
    {GlassTraced},
    {CoatingAmount.value},
    {CoatingIor.value, Meaning::Ior},
    {CoatingRoughness.value, Meaning::Roughness},
    {SheenAmount.value},
    {SheenColor.color},
    {SheenRoughness.value, Meaning::Roughness},
    {Absorption.color, Meaning::Amounts},
    {Scattering.color, Meaning::Amounts},
    {AbsorptionDistance, Meaning::Length},
    {ScatteringDirectionality},
    {SingleScattering},
    {SubsurfaceAmount.value},
    {SubsurfaceRadius.value, Meaning::Length},
    {SubsurfaceColor.color},
    {Emission.color},
    {TranslucencyFraction.value},
    {TranslucencyColor.color},
    {RefractionColor.color},
    {CoatingColor.color},
};
// 33 to 35 are the three components of n and 36 to 38 those of k; 32 is the gap and belongs to
// nothing.
constexpr int FIRST_N = 33, FIRST_K = 36, END = 39;

// A material that is in no document yet will most likely come into one with display colours.
::Vector toDocumentColor(BaseMaterial& material, ::Vector const& linear) {
  BaseDocument* const document = material.GetDocument();
  // Without a document the first test settles it, and no render settings are looked up.
  return changeColorSpace(linear, false, !document || hasDisplayColors(InitRenderStruct(document)));
}

double toParameter(BaseMaterial& material, float value, Meaning meaning) {
  BaseContainer const& c = *material.GetDataInstance();
  switch (meaning) {
    case Meaning::Roughness:
      return c.GetInt32(RoughnessMode) == AsRoughness ? value : 1 - value;
    case Meaning::Ior:
      return c.GetInt32(IorMode) == AsIor ? value : toSpecular(value);
    case Meaning::Length:
      return value / getDocumentToMmUnitScale(material.GetDocument());
    default:
      return value;
  }
}

// Each entry carries a single component, so the vector is read, changed in one place and written
// back, which keeps the other two. Property 37, for example, is K, and (37 - 33) % 3 = 1 picks its
// y.
void setComplexIor(BaseContainer& c, int property, float value) {
  Int32 const id = property < FIRST_K ? ComplexIorN : ComplexIorK;
  ::Vector index = c.GetVector(id);
  Float* const components[] = {&index.x, &index.y, &index.z};
  *components[(property - FIRST_N) % 3] = value;
  c.SetVector(id, index);
  c.SetBool(ComplexIorOn, true);
}

}

// For 1.5 the reflected part is 0.5 / 2.5 = 0.2, its square 0.04, and the share 0.04 / 0.08 = 0.5.
float toSpecular(float ior) {
  float const reflected = (ior - 1) / (ior + 1);
  return reflected * reflected / 0.08f;
}

// Solves toSpecular for the index: 0.5 gives a root of 0.2, left is 0.8, and 2 / 0.8 - 1 = 1.5.
// Negative input counts as 0 and gives 1. From 12.5 on left is no longer positive, and the early
// answer avoids the division.
float toIor(float specular) {
  constexpr float LARGEST = 3;
  float const left = 1 - std::sqrt(std::max(0.f, 0.08f * specular));
  return left <= 0 ? LARGEST : std::clamp(2 / left - 1, 1.f, LARGEST);
}

void resetPhysicalSubstance(BaseMaterial& material) {
  BaseContainer& c = *material.GetDataInstance();
  setDefaults(c, SUBSTANCE);
  for (auto const& [id, linear] : COLORS) c.SetVector(id, toDocumentColor(material, linear));

  // Both modes have to be stored before the two numbers below, because toParameter reads them from
  // the container.
  c.SetInt32(RoughnessMode, GlobalPreferences::getValue(GlobalPreferences::NewRoughnessMode).GetInt32());
  c.SetInt32(IorMode, GlobalPreferences::getValue(GlobalPreferences::NewIorMode).GetInt32());
  c.SetFloat(BaseRoughness.value, toParameter(material, 0.75f, Meaning::Roughness));
  c.SetFloat(BaseIor.value, toParameter(material, 1.5f, Meaning::Ior));
}

void applyPhysicalPreset(BaseMaterial& material, Int32 choice) {
  // The first two choices are no presets of the core. From FirstPreset on, the choice less
  // FirstPreset is the core's number, so choice 2 is preset 0.
  if (choice < FirstPreset) return;
  BaseContainer& c = *material.GetDataInstance();
  constexpr int INVERTED = 3;  // kind of an entry
  for (PhysicalMtlPresetEntry const& entry : getPhysicalMtlPresetData(choice - FirstPreset)) {
    // These properties lie beyond PARAMETERS, so the range check in the next line then ends their
    // turn.
    if (entry.property >= FIRST_N && entry.property < END) setComplexIor(c, entry.property, entry.value.get<float>());
    if (entry.property < 0 || entry.property >= int(std::size(PARAMETERS))) continue;

    auto const& [id, meaning] = PARAMETERS[entry.property];
    // Any entry turns on the layer it belongs to: CoatingRoughness, 20605, leads to 20006, which
    // is CoatingOn. This happens even if the entry's value is 0 or false.
    c.SetBool(getLayerSwitch(id), true);
    if (bool const* flag = entry.value.getIf<bool>()) {
      // Inverted flags go to choices in which 0 means yes. With MetalMode, true is stored as 0,
      // which is IsMetal.
      if (entry.kind == INVERTED)
        c.SetInt32(id, !*flag);
      else
        c.SetBool(id, *flag);
    }
    if (float const* number = entry.value.getIf<float>()) c.SetFloat(id, toParameter(material, *number, meaning));
    if (Rgb const* color = entry.value.getIf<Rgb>()) {
      ::Vector const linear = Converter::toVector(*color);
      // Amounts are stored as the core gives them, since they are quantities for the medium and
      // not colours to look at.
      c.SetVector(id, meaning == Meaning::Amounts ? linear : toDocumentColor(material, linear));
    }
  }
}

void listPhysicalPresets(BaseContainer& choices) {
  std::map<StringView, Int32> presets;
  // The map sorts by name, so the choices are added in that order rather than in the enum's. Their
  // ids still come from the enum, as applyPhysicalPreset expects.
  for (GenericEnumItem const& item : enumItems<PhysicalMtlPreset>()) presets[item.name] = Int32(item.value);
  for (auto const& [name, preset] : presets) {
    ::String title;
    Converter::ConvertString(Str::camelCaseToTitleCase(name), title);
    choices.SetString(FirstPreset + preset, title);
  }
}

}
