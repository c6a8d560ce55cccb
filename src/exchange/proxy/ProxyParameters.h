#pragma once

#include "cinema/Types.h"

// Parameters of the proxy object and the values of its choices.
namespace Kestal::Nubrix::ProxyParameter {

constexpr Int32 File = 17001, ExportObject = 17002, ConvertToMesh = 17003, Summary = 17005, Reload = 17008;
constexpr Int32 KeepLoaded = 17009, Display = 17010, PointShare = 17011;
constexpr Int32 Animate = 17013, AnimationMode = 17014, AnimationOffset = 17015, AnimationSpeed = 17016;
constexpr Int32 MaterialGroup = 17017, NoMaterials = 17018, FirstMaterial = 17100, LastMaterial = 17500;

enum Displays : Int32 { Box = 0, TaggedBox = 1, PointCloud = 2, FullMesh = 3 };

}
