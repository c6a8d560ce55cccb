#pragma once

#include "cinema/String.h"

// One entry of a pop-up menu, as plug-ins write it: "CMD" stands for the command of its id, "&d&" at the end for a
// disabled entry, "&c&" for a checked one.
struct PopupEntry {
  String name;
  Int32 state;  // CommandEnabled, CommandChecked; 0: disabled
};
PopupEntry ReadPopupEntry(String const& text, Int32 id);
