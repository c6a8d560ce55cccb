/*
 * Gives the ids under which the round-edges shader keeps its settings, and the values its choice
 * of objects can take.
 */
#pragma once

#include "materials/utils/Channels.h"

// Parameters of the round-edges shader.
namespace Kestal::Nubrix::RoundEdgesParameter {

constexpr ColorChannel Radius(11201);
constexpr Int32 Samples = 11210, SameMaterial = 11211, Method = 11212;
constexpr Int32 BumpStrength = 11221, Bump = 11222;
constexpr Int32 Objects = 11260, List = 11270, ListWithChildren = 11280;
enum ObjectsChoice { OnlyList = 0, AllButList = 1, OwnObject = 3, OtherObjects = 4 };

}
