/*
 * Builds menus for making shaders and materials as containers, turns such containers into dialog
 * menus, and tells what an entry chosen there asks for. In a container, id 0 is a line, id 1 the
 * title of the submenu that it stands in, and an entry that is itself a container is a submenu.
 * Functions that look into submenus call themselves for them.
 */
#include "materials/nodesystem/MenuUtils.h"

#include <algorithm>

#include "cinema/CommandData.h"
#include "cinema/GeResource.h"
#include "cinema/Menus.h"
#include "menu/MenuFactory.h"

namespace Kestal::Nubrix::NodeSystem {

namespace {

constexpr Int32 SEPARATOR = 0, TITLE = 1, LOAD_IMAGE = 99991;

bool isShader(Int32 id) { return id > 1000000 || (id >= 5000 && id <= 9999); }

// Commands for a texture that is there already stand before the first shader; loading an image stays, with the line
// below it.
void removeCommands(BaseContainer& menu) {
  // Only the first line after the image command stays. From 10, 99991, 0, 99990, 0, 5832 remain
  // 99991, 0, 5832: the second line finds isLineWanted false again, and 5832 is a shader, which
  // ends the loop.
  bool isLineWanted = false;
  for (Int32 i = 0; menu.DataAt(i) && !isShader(menu.IdAt(i));) {
    Int32 const id = menu.IdAt(i);
    bool const stays = id == LOAD_IMAGE || (id == SEPARATOR && isLineWanted);
    if (stays) isLineWanted = id == LOAD_IMAGE;
    stays ? void(++i) : void(menu.RemoveAt(i));
  }
}

void removeShaders(BaseContainer& menu, ArrayView<int const> excluded) {
  for (Int32 i = 0; GeData* const entry = menu.DataAt(i);) {
    BaseContainer* const submenu = entry->FindContainer();
    if (submenu) removeShaders(*submenu, excluded);
    // Submenus stay even if nothing is left in them. After a removal the next entry has moved to
    // index i, so i advances only for entries that stay.
    bool const stays = submenu || std::ranges::find(excluded, menu.IdAt(i)) == excluded.end();
    stays ? void(++i) : void(menu.RemoveAt(i));
  }
}

}

void buildShaderCreationMenu(BaseContainer& menu, ArrayView<int const> excluded) {
  FillShaderMenu(menu, nullptr, nullptr, 0);
  // Commands go first: removeCommands stops at the first shader, and if that one had been excluded
  // before, it would also clear what stands between it and the next.
  removeCommands(menu);
  removeShaders(menu, excluded);
}

void buildMaterialCreationMenu(BaseContainer& menu, bool withHostMaterials) {
  constexpr Int32 MATERIALS = 1038215, HOST_GROUP = 42;
  auto const all = MenuFactory::getMenuEntries();
  auto const materials = std::ranges::find(all, MATERIALS, [](auto const& entry) { return entry.submenu.id; });
  // Ids below 0 become 0 and thus lines, without a text; only positive ids have a string to load.
  // If the submenu is not found, nothing is added here.
  if (materials != all.end())
    for (C4DMenuEntry const& entry : materials->submenu.entries)
      menu.Append(std::max(entry.id, SEPARATOR), entry.id > 0 ? GeLoadString(entry.id) : ::String());
  if (!withHostMaterials) return;

  BaseContainer host;
  // The title is an entry of the submenu itself, where createMenuLayout looks for it.
  host.Append(TITLE, ::String("Non-Nubrix"));
  host.Append(HostCommand::NewMaterial, ::String("Cinema 4D"));
  menu.Append(SEPARATOR, ::String());
  menu.Append(HOST_GROUP, host);
}

void createMenuLayout(GeDialog& dialog, BaseContainer const& menu) {
  for (Int32 i = 0; GeData const* const entry = menu.DataAt(i); ++i) {
    Int32 const id = menu.IdAt(i);
    // FindContainer is not const, hence the cast; the menu is only read.
    if (BaseContainer const* const submenu = const_cast<GeData*>(entry)->FindContainer()) {
      dialog.BeginMenu(submenu->GetString(TITLE));
      createMenuLayout(dialog, *submenu);
      dialog.EndMenu();
    } else if (id == SEPARATOR) {
      dialog.AddMenuLine();
    } else if (id != TITLE) {
      dialog.AddMenuText(id, entry->GetString());
    }
  }
}

static bool isInMenu(int id, BaseContainer const& menu) {
  for (Int32 i = 0; GeData const* const entry = menu.DataAt(i); ++i) {
    BaseContainer const* const submenu = const_cast<GeData*>(entry)->FindContainer();
    if (menu.IdAt(i) == id || (submenu && isInMenu(id, *submenu))) return true;
  }
  return false;
}

CommandHandling determineCommandHandling(int id) {
  constexpr Int32 FIRST_COMMAND = 1000000;
  if (id <= 0) return CommandHandling::Nothing;
  BaseContainer shaders;
  FillShaderMenu(shaders, nullptr, nullptr, 0);
  // Shaders are looked up first, in the host's full menu, because those of plug-ins have ids above
  // 1000000 as well and would otherwise pass for commands.
  if (isInMenu(id, shaders)) return CommandHandling::MakeShader;
  bool const isCommand = id == HostCommand::NewMaterial || id >= FIRST_COMMAND;
  return isCommand ? CommandHandling::CallCommand : CommandHandling::Nothing;
}

}
