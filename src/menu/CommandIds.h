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
constexpr Int32 WholePicture = 1035195;  // in no menu: the picture viewer offers it beside a picture that lacks parts
// new materials
constexpr Int32 PhysicalMaterial = 1056322, GeneralMaterial = 1038378, LayeredMaterial = 1038379,
                SelectMaterial = 1052987, SkinMaterial = 1038385, HairMaterial = 1038386, LightMaterial = 1038381,
                RaySwitchMaterial = 1038383, ShadowCatcherMaterial = 1038384, VolumeMaterial = 1038382;
}

// Those of the node editor's menus. They belong to its window: shortcuts hold while it has the keyboard.
namespace Kestal::Nubrix::EditorCommand {
constexpr Int32 NewView = 1041596, RenameView = 1041597, RemoveView = 1041598;
constexpr Int32 ShowPreviews = 1041599, HidePreviews = 1041600, UnfoldAll = 1041601, FoldAll = 1041602,
                FrameAll = 1041603, ShowHidden = 1041604, ArrangeAll = 1041605;
constexpr Int32 DeleteUnusedShaders = 1041606, DeleteUnusedMaterials = 1041607, Choose = 1041608;
// for the selected nodes
constexpr Int32 FoldPorts = 1041609, HidePreview = 1041610, ShowConnected = 1041611, ShowAtPort = 1041612,
                Arrange = 1041613, Hide = 1041614, Delete = 1041615;
constexpr Int32 SaveUnsharedCopy = 1041616;
constexpr Int32 First = NewView, Last = SaveUnsharedCopy;
}
