#pragma once

#include "cinema/Types.h"

// Parameters that every material of the renderer has.
namespace CommonMaterial {

constexpr Int32 TextureExponent = 500, ViewportTexture = 4050;  // what the host uses, what the user chose
constexpr Int32 SmallestExponent = 6, LargestExponent = 14;
constexpr Int32 Preview = 4001;
constexpr Int32 OpacityOn = 4109;
constexpr Int32 VisibleToCamera = 4201, VisibleInReflections = 4202, VisibleInRefractions = 4203,
                VisibleToOtherRays = 4204, VisibleInAlpha = 4206;
constexpr Int32 MaterialId = 4220;
constexpr Int32 ConversionGroup = 4231, ConversionChoice = 4233, ConvertAndReplace = 4234, Convert = 4235;
constexpr Int32 PreviewSize = 4901, PreviewSwitch = 4902, RenderAsScene = 4903, OwnPreviewSettings = 4904;

// What render elements show where the material lets one see through: general, physical and volume materials have the
// choice, the others the switch.
constexpr Int32 RenderElementsShow = 4240, RenderElementsShowBehind = 4221;
enum RenderElementsChoice : Int32 { Behind = 4241, ThisSurfaceOnly = 4245 };

}
