#pragma once

#include "cinema/GuiTypes.h"
#include "foundation/Stack.h"
#include "kestal/Base.h"

class BaseContainer;

namespace Kestal::Nubrix {

// An entry of the plug-in's menus: a command, a submenu (it has entries), or a separator (neither).
struct C4DMenuEntry {
  Int32 id = -1;                // of the command; of a submenu its own
  char const* title = nullptr;  // of a submenu: the symbol that its text has in the string resources
  ArrayView<C4DMenuEntry const> entries = {};

  void createEntries(BaseContainer& menu) const;  // appends those of a submenu
};

// A submenu in one of the host's menus.
struct C4DMainMenuEntry {
  C4DMenuEntry submenu;
  char const* menu;             // of the host
  char const* after = nullptr;  // the host's submenu that it follows; null, or not there: at the end
  bool requiresAnchor = false;  // not there: nothing is inserted

  // Again after the host has rebuilt its menus: what is left of the submenu is filled anew. False: no place for it.
  bool createEntry() const;
};

// A key, or several one after the other, that run a command.
struct C4DShortcutInfo {
  struct KeyCombination {
    QUALIFIER qualifier{};
    Int32 key = 0;
    bool operator==(KeyCombination const&) const = default;
  };
  Int32 commandId = -1;
  Int32 address = 0;  // the manager or dialog in which it applies; 0: everywhere
  Stack<KeyCombination> keys;

  C4DShortcutInfo(Int32 command, Int32 manager, QUALIFIER, Int32 key);
  explicit C4DShortcutInfo(BaseContainer const&);  // as the host keeps them
  void storeToData(BaseContainer&) const;
};

class MenuFactory {
 public:
  static ArrayView<C4DMainMenuEntry const> getMenuEntries();
  static bool checkEntryExist(Int32 id);  // in any of the menus, submenus included

  // Adds those that the user has neither changed nor given to other commands.
  static void setupDefaultShortcuts(ArrayView<C4DShortcutInfo const>);
  // Takes out what an earlier version added, all or nothing: false when the user has changed something.
  static bool removePreviousDefaultShortcuts(ArrayView<C4DShortcutInfo const>);
};

}
