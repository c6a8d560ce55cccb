/*
 * Describes a camera tag as six sections, the first of which holds only flags that say which
 * groups of the others count. Frequently addressed values are members, and the remaining ones are
 * carried in a table per section. All flags start off, so a tag left at its defaults takes every
 * flagged group from the render settings.
 */
#pragma once

#include "conversion/scene/definitions/Definitions.h"
#include "plugin/PluginIds.h"
#include "tags/CameraParameters.h"

namespace Conversion::Tags::Nubrix {

namespace Camera = Kestal::Nubrix::CameraTagParameter;

// Gives a camera its own exposure and post-processing.
struct CameraTag : TagDefinition<CameraTag> {
  static constexpr Int32 TYPE = Kestal::Nubrix::TagType::Camera;
  using Definition::Definition;

  // The groups of values that count. Render settings say the others.
  struct Overrides : Section<Overrides> {
    // Bound to ExposureOn, whereas the flag called exposure below is bound to OverrideExposure.
    // The two are easily swapped, and the wrong group would then count.
    Fields::Bool sensor{this, Camera::ExposureOn, false};
    Fields::Bool exposure{this, Camera::OverrideExposure, false};
    Fields::Bool toneMapping{this, Camera::OverrideToneMapping, false};  // and white balance
    Fields::Bool vignette{this, Camera::OverrideVignette, false};
    Fields::Bool bloomGlare{this, Camera::OverrideBloomGlare, false};
    Fields::Bool sharpening{this, Camera::OverrideSharpening, false};
  } overrides;

  struct Sensor : Section<Sensor> {
    // Tarv's camera tag starts the same three at 100, 200 and 8, so a value left at its default
    // there is not the default here.
    CReal iso{this, Camera::Iso, 200}, shutter{this, Camera::Shutter, 60}, fNumber{this, Camera::FNumber, 16};
    static constexpr Row REST[] = {Real(Camera::SensorWidth, 36)};
    Carried rest{this, REST};
  } sensor;

  struct Exposure : Section<Exposure> {
    static constexpr Row REST[] = {Real(Camera::Exposure, 0), Switch(Camera::PhotographicExposure, false)};
    Carried rest{this, REST};
  } exposure;

  struct ToneMapping : Section<ToneMapping> {
    Fields::Color tint{this, Camera::Tint};
    CReal whiteBalance{this, Camera::WhiteBalance, 6500};  // in kelvin
    // The ToneMapping switch is a value inside this group and starts on; whether the group counts
    // at all is said by the flag in Overrides, which starts off.
    static constexpr Row REST[] = {Switch(Camera::ToneMapping, true), Real(Camera::HighlightCompression, 1),
                                   Real(Camera::Contrast, 1),         Real(Camera::Saturation, 0),
                                   Real(Camera::FilmicHighlights, 0), Real(Camera::FilmicShadows, 0)};
    Carried rest{this, REST};
  } toneMapping;

  struct Effects : Section<Effects> {
    // Three flags in Overrides, for vignette, bloom and glare, and sharpening, share this one
    // section. The suffix in 0.3f is part of the value: widened to double it gives about
    // 0.30000001, not 0.3.
    static constexpr Row REST[] = {
        Real(Camera::Vignette, 0),        Switch(Camera::BloomGlare, false), Real(Camera::BloomIntensity, 1),
        Real(Camera::BloomThreshold, 1),  Real(Camera::GlareIntensity, 1),   Real(Camera::ColorIntensity, 0.3f),
        Real(Camera::ColorShift, 0.5),    Whole(Camera::StreakCount, 3),     Real(Camera::StreakRotation, 15),
        Real(Camera::StreakBlur, 0.2f),   Switch(Camera::Sharpening, false), Real(Camera::SharpenAmount, 1),
        Real(Camera::SharpenRadius, 0.5), Real(Camera::BlurRadius, 1.3f)};
    Carried rest{this, REST};
  } effects;

  struct Lens : Section<Lens> {
    // No flag in Overrides is named for the lens; its table brings its own switches, all off at
    // first. The shader row is a link and states no default.
    static constexpr Row REST[] = {Switch(Camera::DofOn, false),        Switch(Camera::Dof, false),
                                   Whole(Camera::Aperture, 0),          Whole(Camera::Blades, 6),
                                   Real(Camera::BladeRotation, 0),      Linked(Camera::BokehShader),
                                   Switch(Camera::ProjectionOn, false), Whole(Camera::Projection, 0),
                                   Real(Camera::CylinderHeight, 100),   Switch(Camera::Stereo, false),
                                   Real(Camera::EyeDistance, 6.3),      Real(Camera::NeckDistance, 0),
                                   Whole(Camera::ConvergenceMode, 0),   Real(Camera::Convergence, 100)};
    Carried rest{this, REST};
  } lens;

  static auto sections(auto& d) {
    // The tuple holds references to the members. A section that is missing here would still exist
    // but could not be reached this way.
    return std::tie(d.overrides, d.sensor, d.exposure, d.toneMapping, d.effects, d.lens);
  }
};

}
