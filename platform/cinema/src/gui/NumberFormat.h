#pragma once

#include "cinema/BaseContainer.h"

// How a number is written and how far it goes. All values as the program has them: 0.35 for 35 %, radians for degrees.
struct NumberFormat {
  Bool isWhole = false;
  Float factor = 1;  // shown = value * factor
  String unit = "";  // behind the number
  Float step = 1;
  Float softMin = -1e18, softMax = 1e18;  // for arrows and slider
  Float hardMin = -1e18, hardMax = 1e18;  // for what is typed

  void Read(BaseContainer const& entry);  // what the keys of a description entry say
  Bool HasRange() const { return softMin > -1e9 && softMax < 1e9 && softMin < softMax; }
  String Write(Float value) const;  // as short as it can be: 35 %, 90 °, 12.5 cm
  Bool Parse(String const& text, Float& value) const;
};
