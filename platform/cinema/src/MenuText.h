#pragma once

#include "cinema/BaseContainer.h"

// How menu resources say what stands in them.
namespace MenuElement {
constexpr Int32 SubMenu = 1, Separator = 2, Command = 3, Title = 4, SubMenuToo = 5;
}
String GetMenuTitle(BaseContainer const& submenu);  // as the user reads it
Int32 GetMenuCommand(String const& entry);          // 0: it names none
Int32 GetCommandInfo(Int32 command);                // as registered
