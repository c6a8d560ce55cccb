#pragma once

#include "cinema/Types.h"

// The plug-in's commands, as menus, shortcuts and saved layouts know them.
namespace Kestal::Nubrix::CommandId {
constexpr Int32 About = 1032096, Help = 1032099, Preferences = 1032097, UsageData = 1055240;
constexpr Int32 Camera = 1032262, Hair = 1038387;
constexpr Int32 ColorMapping = 1032095, RenderPasses = 1038015, FrameBuffer = 1035192, MaterialLibrary = 1056698,
                Converter = 1032098, NodeEditor = 1040908;
constexpr Int32 Interactive = 1034465, InteractiveInView = 1052867;
constexpr Int32 SaveRenderState = 1039041, ResumeFromFile = 1039042, ResumeLastRender = 1039040;
// new materials
constexpr Int32 PhysicalMaterial = 1056322, GeneralMaterial = 1038378, LayeredMaterial = 1038379,
                SelectMaterial = 1052987, SkinMaterial = 1038385, HairMaterial = 1038386, LightMaterial = 1038381,
                RaySwitchMaterial = 1038383, ShadowCatcherMaterial = 1038384, VolumeMaterial = 1038382;
}
