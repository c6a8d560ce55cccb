#include "materials/nodesystem/MenuUtils.h"

#include <algorithm>

#include "cinema/Menus.h"

namespace Kestal::Nubrix::NodeSystem {

namespace {

constexpr Int32 SEPARATOR = 0, LOAD_IMAGE = 99991;

bool isShader(Int32 id) { return id > 1000000 || (id >= 5000 && id <= 9999); }

// Commands for a texture that is there already stand before the first shader; loading an image stays.
void removeCommands(BaseContainer& menu) {
  bool isAfterImage = false;
  for (Int32 i = 0; menu.DataAt(i) && !isShader(menu.IdAt(i));) {
    Int32 const id = menu.IdAt(i);
    bool const stays = id == LOAD_IMAGE || (id == SEPARATOR && isAfterImage);
    isAfterImage = id == LOAD_IMAGE;
    stays ? void(++i) : void(menu.RemoveAt(i));
  }
}

void removeShaders(BaseContainer& menu, ArrayView<int const> excluded) {
  for (Int32 i = 0; GeData* const entry = menu.DataAt(i);) {
    BaseContainer* const submenu = entry->FindContainer();
    if (submenu) removeShaders(*submenu, excluded);
    bool const stays = submenu || std::ranges::find(excluded, menu.IdAt(i)) == excluded.end();
    stays ? void(++i) : void(menu.RemoveAt(i));
  }
}

}

void buildShaderCreationMenu(BaseContainer& menu, ArrayView<int const> excluded) {
  FillShaderMenu(menu, nullptr, nullptr, 0);
  removeCommands(menu);
  removeShaders(menu, excluded);
}

// Not built yet: no materials, no menu, and nothing to do.
void buildMaterialCreationMenu(BaseContainer&, bool) {}
void createMenuLayout(GeDialog&, BaseContainer const&, bool) {}
CommandHandling determineCommandHandling(int) { return CommandHandling::Nothing; }

}
