#pragma once

#include "cinema/Types.h"

// The window with the preferences.
namespace PrefsLib {
Bool OpenDialog(Int32 page);  // false: no such page, or no interface
void Close();
Int32 GetPage();             // 0: closed
AttributePanel* GetPanel();  // of the page; null: closed
}
