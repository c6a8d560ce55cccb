/*
 * Gives the numbers under which the shadow catcher's settings are stored in its container, with a
 * small type that derives the six ids of a mapping from the first one.
 */
#pragma once

#include "materials/utils/Channels.h"

// Parameters of the shadow catcher.
namespace Kestal::Nubrix::ShadowCatcherParameter {

// How a linked material lies on the surroundings, like the parameters of a texture tag.
struct EnvironmentMapping {
  Int32 group, projection, offsetX, offsetY, lengthX, lengthY;
  // Ids follow the first without gaps: BackdropMapping(18101) has its projection at 18102 and
  // lengthY at 18106. Stored scenes depend on this order, so new members may not shift it.
  constexpr explicit EnvironmentMapping(Int32 first)
      : group(first),
        projection(first + 1),
        offsetX(first + 2),
        offsetY(first + 3),
        lengthX(first + 4),
        lengthY(first + 5) {}
};

constexpr Int32 BackdropSource = 18131, BackdropIsShader = 0, BackdropIsLink = 1;
constexpr Int32 BackdropShader = 18110, BackdropLink = 18100, Projection = 18120;
constexpr EnvironmentMapping BackdropMapping(18101);
constexpr Int32 ReflectsObjectsOnly = 18151, EnvironmentLink = 18152;
constexpr EnvironmentMapping ReflectedMapping(18153);
constexpr Int32 Shading = 18121, ShadowStrength = 18122, IndirectLight = 18230;

constexpr Int32 ReflectionOn = 18002, BumpOn = 18003;
constexpr ColorChannel Reflection(18200);
constexpr ValueChannel ReflectionIor{18211, 18212}, ReflectionGlossiness{18221, 18222};
constexpr Int32 BumpStrength = 18301, BumpShader = 18302;

}
