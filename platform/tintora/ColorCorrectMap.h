#pragma once

#include "kestal/Curve.h"
#include "kestal/Path.h"
#include "tintora/IMap.h"

namespace Kestal {

class Lut;

// every default but the input's is neutral
class ColorCorrectMap : public EntityClass<ColorCorrectMap, IMap> {
 public:
  enum class SettingsSource : int { Own = 0, Linked = 1 };
  struct Data : DataObject<Data> {
    Property<ColorOrMap> input{"input"};
    // its values are taken from brightness on when the next is Linked
    Property<EntityHolder<ColorCorrectMap>> linked{"linked"};
    Property<SettingsSource> settingsSource{"settingsSource", SettingsSource::Own};
    Property<float> brightness{"brightness", 0};
    Property<float> contrast{"contrast", 1};
    Property<float> saturation{"saturation", 0};
    Property<float> hueShift{"hueShift", 0};  // turns
    Property<bool> invert{"invert", false};
    Property<float> gamma{"gamma", 1};
    Property<float> temperature{"temperature", 6500};
    Property<float> greenTint{"greenTint", 0};
    Property<float> exposure{"exposure", 0};  // stops
    Property<ColorOrMap> multiplier{"multiplier", Rgb(1, 1, 1)};
    Property<bool> lutOn{"lutOn", false};
    Property<Io::Path> lutFile{"lutFile"};
    Property<bool> lutLog{"lutLog", false};
    Property<float> lutStrength{"lutStrength", 1};
    Property<bool> curvesOn{"curvesOn", false};
    Property<ColorCurve> curves{"curves"};  // all, red, green, blue
  } data;
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  void prepareForRendering() const override;
  String getLutWarning() const;  // of a file that cannot be used; it then changes nothing

 private:
  struct Prepared {
    ColorOrMap::Evaluator input, multiplier;
    Rgb filter{1, 1, 1};  // exposure and white balance
    float hue = 0, saturation = 0, brightness = 0, contrast = 1, gamma = 1;
    bool invert = false, lutLog = false;
    Optional<ColorCurve> curves;
    SharedPtr<Lut> lut;
    float lutStrength = 1;
  };
  Rgb correct(Rgb, Rgb const& multiplier) const;
  float correct(float, float multiplier) const;
  mutable Prepared mPrepared;
};
}
