#pragma once

#include "cinema/Types.h"

// Types of the plug-in's nodes, as the host and all documents know them. Documents may also hold those that are still
// to be built: the host keeps them whole.
namespace Kestal::Nubrix {

namespace MaterialType {
constexpr Int32 General = 1032100, Portal = 1035108, Layered = 1035110, External = 1035321, Light = 1035372,
                Volume = 1035373, RaySwitch = 1036210, ShadowCatcher = 1039477, Hair = 1039479, Skin = 1040777,
                Select = 1052986, Physical = 1056306;
}

namespace ShaderType {
constexpr Int32 AmbientOcclusion = 1034433, Wire = 1035273, Normal = 1035405, RoundEdges = 1036079, RaySwitch = 1036209,
                Bitmap = 1036473, Output = 1038518, ColorMix = 1039043, Triplanar = 1040739, Shared = 1040749,
                TonemapControl = 1040816, UvwRandomizer = 1041091, Select = 1052988, Multi = 1052989, Sky = 1053507,
                Distance = 1055348, Imported = 1057042, Mixture = 1057236;
}

namespace ObjectType {
constexpr Int32 Light = 1032104, Sun = 1032153, Proxy = 1035544, Sky = 1053478, VolumeGrid = 1055637;
}

namespace TagType {
constexpr Int32 Sky = 1032101, Compositing = 1036017, Camera = 1032177;
}

namespace VideoPostType {
constexpr Int32 Renderer = 1030480, OldPasses = 1033700;
}

// Nodes that the user does not see as such: what belongs to a document as a whole, its passes, the node editor.
namespace HiddenType {
constexpr Int32 DocumentHook = 1033701, MessageHook = 1037670, EmptyHook = 1037943, Preferences = 1035133;
constexpr Int32 PassesHook = 1037467, Pass = 1033780;
constexpr Int32 MaterialNodesHook = 1040750, ShaderControl = 1040751, EditorView = 1040910;
}

}
