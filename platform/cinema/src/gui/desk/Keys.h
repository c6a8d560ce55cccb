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
// A key that nobody has handled runs the command that it stands for. False: it is no shortcut.
Bool Run(QKeyEvent const& event);  // in the main window
// In all others the keys for its selection do nothing: nobody looks at it there.
Bool RunBeside(QKeyEvent const& event);
// In a plug-in's dialog those of its manager come first, and all mean what the dialog has in its own menus.
Bool RunIn(HostDialog& dialog, QKeyEvent const& event);
}  // namespace Keys
