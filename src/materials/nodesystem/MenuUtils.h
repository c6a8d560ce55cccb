#pragma once

#include "cinema/BaseContainer.h"
#include "cinema/GeDialog.h"
#include "kestal/Base.h"

// Menus of the materials and shaders that can be made, as containers for pop-ups and menu bars.
namespace Kestal::Nubrix::NodeSystem {

// Shaders without those of the given types. The host makes what is chosen.
void buildShaderCreationMenu(BaseContainer& menu, ArrayView<int const> excluded);
// Commands that make materials of the plug-in's; with those of the host below them.
void buildMaterialCreationMenu(BaseContainer& menu, bool withHostMaterials);
void createMenuLayout(GeDialog&, BaseContainer const& menu);  // into the menu that is open there

enum class CommandHandling { MakeShader, CallCommand, Nothing };
CommandHandling determineCommandHandling(int id);  // of an entry chosen in one of these menus

}
