/*
 * Gives the ids by which the containers of both kinds of compositing tag are read; many names
 * occur in both namespaces with different numbers, so the namespace has to fit the type of the
 * tag.
 */
#pragma once

#include "cinema/Types.h"

// Parameters of the renderer's compositing tag.
namespace Kestal::Nubrix::CompositingParameter {
constexpr Int32 SeenByCamera = 15010, SeenByReflection = 15020, SeenByRefraction = 15030, SeenByOthers = 15040,
                CastsShadows = 15050, RenderElementsShow = 15060, InheritsBuffers = 15291, AllBuffers = 15292;
enum RenderElementsShows : Int32 { Surface = 0, Behind = 1, AsMaterial = 2 };
}

// Parameters of the host's compositing tag.
namespace Kestal::Nubrix::HostCompositingParameter {
constexpr Int32 CastsShadows = 1000, ReceivesShadows = 1001, SeenByCamera = 1002, SeenByRays = 1003,
                SeenByOthers = 1017, SeenByReflection = 1128, SeenByRefraction = 1129, HasColor = 1143, Color = 1144;
}
