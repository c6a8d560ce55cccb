#pragma once

#include "cinema/GuiTypes.h"
#include "cinema/String.h"

class QKeyEvent;

// Shortcuts: the user's, then those that the host has from the start.
namespace Keys {
String GetText(Int32 command);  // "Ctrl+Z"; empty: it has none
// A key that nobody has handled runs the first command of the manager whose window has the focus, then one of those
// that count everywhere. False: it is no shortcut.
Bool Run(QKeyEvent const& event, Int32 manager = 0);
}  // namespace Keys
