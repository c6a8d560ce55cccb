/*
 * Declares counting, reading, adding and dropping of shortcuts, addressed by index.
 */
#pragma once

#include "cinema/Types.h"

Int32 ShortcutCount();
Bool ReadShortcut(Int32 index, BaseContainer& shortcut);
Bool InsertShortcut(BaseContainer const& shortcut);
Bool DropShortcut(Int32 index);  // later indices move down
