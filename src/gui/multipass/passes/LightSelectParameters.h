#pragma once

#include "cinema/BaseContainer.h"

// Parameters of a light-select pass. Those of the light mix also stand in the node of the pass list, for all lights
// that no pass selects.
namespace Kestal::Nubrix::Multipass::LightSelectParameter {
constexpr Int32 Sources = 10910;                               // lights, glowing objects and skies
constexpr Int32 On = 10911, Intensity = 10912, Color = 10913;  // light mix
constexpr Int32 Rest = 10914;                                  // 1: also all that no other pass selects
constexpr Int32 WithChildren = 10915;
// What the light mix has given to the lights themselves: pictures from before it still need it.
constexpr Int32 BakedIntensity = 10916, BakedColor = 10917;

inline void loadMixDefaults(BaseContainer& c) {
  c.SetBool(On, true);
  c.SetFloat(Intensity, 1);
  c.SetVector(Color, Vector(1, 1, 1));
}

}
