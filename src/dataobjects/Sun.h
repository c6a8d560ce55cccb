/*
 * Holds the settings of the sun as one group of properties, each with a default and some with a
 * permitted range. Out-of-range numbers are clamped when set rather than refused.
 */
#pragma once

#include "dataobjects/DataObject.h"
#include "kestal/Color.h"
#include "kestal/NodeHandles.h"

namespace Kestal::Nubrix {
struct Sun : DataObject<Sun> {
  KESTAL_MEMBER_ENUM(ColorMode, int, constantWhite, realistic, realisticTextured)
  Property<ColorMode> colorMode{"colorMode", ColorMode::realistic};
  /* Both directions default to the positive z axis, and neither is normalised here. */
  Property<Dir> dirToSun{"dirToSun", Dir(0, 0, 1)};
  Property<Dir> dirUp{"dirUp", Dir(0, 0, 1)};
  Property<Rgb> colorMultiplier{"colorMultiplier", Rgb(1, 1, 1)};
  /* The bound 0.1f passes through double and back to float unchanged, so a size of 0 becomes
     exactly 0.1f. */
  Property<float> sizeMultiplier{"sizeMultiplier", 1, ClampToRange(0.1f, 64)};
  Property<bool> visibleDirect{"visibleDirect", true};
  Property<bool> visibleReflect{"visibleReflect", true};
  Property<bool> visibleRefract{"visibleRefract", true};
  Property<bool> generatesCaustics{"generatesCaustics", true};
  /* Setting 1 stores 1.37f, and setting 12 stores 10. */
  Property<float> turbidity{"turbidity", 1.89f, ClampToRange(1.37f, 10)};
  Property<float> altitude{"altitude", 0, ClampToRange(0, 15000)};
  Property<ExcludedNodes> excluded{"excluded"};
  Property<bool> legacyColor{"legacyColor", false};
};
}
