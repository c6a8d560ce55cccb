#pragma once

#include <QString>

#include "cinema/GuiTypes.h"
#include "cinema/String.h"

class HostDialog;
class QKeyEvent;

// Shortcuts: the user's, then those that the host has from the start.
namespace Keys {
String GetText(Int32 command);                       // "Ctrl+Z"; empty: it has none
QString AddTo(QString const& entry, Int32 command);  // as menus show it
// A key that nobody has handled runs the command that it stands for everywhere. False: it is no shortcut.
Bool Run(QKeyEvent const& event);
// In a plug-in's window those of its manager come first. What edits the selection of the main window does so only from
// there: here it means what the window has in its own menus.
Bool RunIn(HostDialog& dialog, QKeyEvent const& event);
}  // namespace Keys
