/*
 * Works out what the settings of a light tag amount to in this renderer. For the radiance, the
 * unit of the intensity decides whether the light's area, the photometric scale and the size of
 * the document's length unit come into play. Unusable lengths and areas are replaced by 1 on the
 * way, so that the divisions stay defined. Colour, directionality and the values of domes depend
 * on the tag alone and need no document.
 */
#include "conversion/scene/converters/TarvLightValues.h"

#include <algorithm>
#include <numbers>

#include "cinema/BaseDocument.h"
#include "cinema/CustomData.h"
#include "cinema/RenderData.h"
#include "utils/DocumentSettings.h"

namespace Conversion {

using std::numbers::pi;
using Tags::Tarv::LightTag;

namespace {

// Zero, negative values and NaN all become 1, because the results are used as divisors.
Float getPositive(Float value) { return value > 0 ? value : 1; }

// Metres in one of the document's lengths.
Float getUnit(BaseDocument& document) {
  constexpr std::pair<DOCUMENT_UNIT, Float> METRES[] = {
      {DOCUMENT_UNIT::Kilometre, 1000},   {DOCUMENT_UNIT::Metre, 1},     {DOCUMENT_UNIT::Centimetre, 0.01},
      {DOCUMENT_UNIT::Millimetre, 0.001}, {DOCUMENT_UNIT::Foot, 0.3048}, {DOCUMENT_UNIT::Inch, 0.0254}};
  namespace Settings = Kestal::Nubrix::DocumentSettings;
  BaseContainer const* const settings = document.GetSettingsInstance(Settings::General);
  auto const* const data =
      settings ? static_cast<UnitScaleData*>(settings->FindCustomData(Settings::Unit, Settings::UnitType)) : nullptr;
  // A document without the setting is taken to count in metres.
  if (!data) return 1;
  Float scale;
  DOCUMENT_UNIT unit;
  data->GetUnitScale(scale, unit);
  auto const row = std::ranges::find(METRES, unit, &std::pair<DOCUMENT_UNIT, Float>::first);
  // A scale of 2 in centimetres gives 2 * 0.01 = 0.02 metres. A unit that the table lacks gives 1.
  return row == std::end(METRES) ? 1 : getPositive(scale * row->second);
}

// By Tarv's render settings, when the document has them.
Float getPhotometricScale(BaseDocument& document) {
  constexpr Int32 SCALE = 1221;
  constexpr Float PRESET = 0.02;
  Float const unit = getUnit(document);
  RenderData* const settings = document.GetActiveRenderData();
  // The first matching video post decides. Without render settings the loop doesn't run and the
  // preset below applies.
  for (BaseVideoPost* each = settings ? settings->GetFirstVideoPost() : nullptr; each; each = each->GetNext())
    if (each->GetType() == NodeType::TarvVideoPost) return each->GetDataInstance()->GetFloat(SCALE) / (unit * unit);
  // The scale is per area, hence the square: in centimetres it is 0.02 / (0.01 * 0.01) = 200, in
  // metres 0.02.
  return PRESET / (unit * unit);
}

// Tarv takes the sizes for centimetres.
Float getArea(LightTag::Area const& area) {
  constexpr Float CENTIMETRE = 0.01;
  Float const disc = pi * area.radius * area.radius;
  // A sphere has four times the area of its disc: a radius of 10 gives 4 * 314.16 * 0.0001, or
  // about 0.126 square metres.
  if (area.shape == LightTag::AreaShape::Sphere) return getPositive(4 * disc * CENTIMETRE * CENTIMETRE);
  // Other shapes count as one square metre, which leaves a power undivided.
  if (area.shape != LightTag::AreaShape::Flat) return 1;
  return getPositive((area.isDisc ? disc : area.width * area.height) * CENTIMETRE * CENTIMETRE);
}

// Of one unit of intensity.
Float getRadiance(LightTag const& light, BaseDocument& document) {
  constexpr Float LUMENS_PER_WATT = 683;
  using enum LightTag::Unit;
  // An evenly shining surface gives off pi times its radiance per area. So powers are divided by
  // the area and radiances multiplied by pi, and both end as power per area. Units in watts are
  // first turned into lumens.
  switch (light.common.unit) {
    case LuminousPower:
      return getPhotometricScale(document) / getArea(light.area);
    case Luminance:
      return getPhotometricScale(document) * pi;
    case RadiantPower:
      return getPhotometricScale(document) * LUMENS_PER_WATT / getArea(light.area);
    case Radiance:
      return getPhotometricScale(document) * LUMENS_PER_WATT * pi;
    case None:
      break;
  }
  return 1;
}

}

void setRadiance(CReal& target, LightTag const& light, BaseDocument& document) {
  target.scale(light.common.intensity, getRadiance(light, document));
}

void setColor(Fields::Color& target, LightTag const& light) {
  constexpr ::Vector LAMPS[] = {{1, 0.992, 0.898}, {1, 1, 1},         {1, 0.992, 0.898}, {0.972, 1, 0.972},
                                {1, 0.976, 0.866}, {1, 0.968, 0.858}, {1, 0.956, 0.839}, {1, 0.925, 0.8},
                                {1, 0.9, 0.8},     {0.913, 1, 0.913}, {0.87, 1, 0.87},   {1, 0.98, 0.882},
                                {1, 0.968, 0.858}, {1, 0.988, 1}};
  Int32 const preset = Int32(light.common.colorPreset.get());
  // Presets count from 1, so preset 1 reads entry 0 and 14 the last one. Values outside that range
  // mean the light's own colour.
  if (preset >= 1 && preset <= Int32(std::size(LAMPS)))
    target = LAMPS[preset - 1];
  else
    target = light.common.color;
}

Float getDirectionality(LightTag const& light) {
  constexpr UChar PERCENT[101] = {0,  30, 31, 32, 33, 33, 34, 35, 35, 35, 36, 36, 36, 37, 37, 37, 38, 38, 38, 38, 39,
                                  39, 39, 40, 40, 40, 40, 40, 41, 41, 41, 41, 41, 42, 42, 42, 42, 43, 43, 43, 43, 44,
                                  44, 44, 44, 44, 45, 45, 45, 45, 46, 46, 46, 46, 47, 47, 47, 47, 48, 48, 48, 49, 49,
                                  49, 49, 50, 50, 50, 51, 51, 51, 52, 52, 53, 53, 54, 54, 55, 55, 56, 56, 57, 57, 58,
                                  59, 60, 60, 61, 62, 63, 65, 66, 68, 69, 72, 74, 78, 82, 88, 96, 100};
  Float const value = light.area.directionality;
  // The table has an entry for each whole percent from 0 to 100, and the conversion to int cuts
  // off the rest: 0.505 reads entry 50. Negative values and NaN read entry 0, values above 1 entry
  // 100, so the index stays within the table.
  return PERCENT[value > 0 ? int(std::min(value, 1.0) * 100) : 0] / 100.0;
}

Tags::Cinema::TextureTag::Projection getProjection(LightTag const& dome) {
  using enum LightTag::DomeMapping;
  using Tags::Cinema::TextureTag;
  switch (dome.area.domeMapping) {
    case Cubic:
      return TextureTag::Projection::Cubic;
    case Frontal:
      return TextureTag::Projection::Frontal;
    case Cylindrical:
      return TextureTag::Projection::Cylindrical;
    case ShrinkWrap:
      return TextureTag::Projection::ShrinkWrap;
    case Angular:
    case MirrorBall:
      break;
  }
  // Angular and mirror ball maps end here as well, as does a value that the switch doesn't know.
  return TextureTag::Projection::Spherical;
}

Kestal::Nubrix::MaterialRayVisibility getDomeVisibility(LightTag const& dome) {
  bool const isVisible = dome.common.visibleDirectly;
  // Direct visibility governs three of the four values; isInvisible takes away only the last. The
  // value for reflections is independent of both.
  return {isVisible, dome.common.visibleInReflections, isVisible, isVisible && !dome.area.isInvisible};
}

Kestal::SharedPtr<Shader> getDomeTexture(LightTag const& dome) {
  // The switch decides: a texture that is still set but switched off isn't used.
  return dome.area.usesDomeTexture ? dome.area.domeTexture.shader() : Kestal::SharedPtr<Shader>();
}

}
