#pragma once

#include "cinema/Filename.h"

// The host's main window. It only shows what the other headers offer and has no state of its own.
void ShowDesktop();  // opens or raises it; without a screen too
Bool IsDesktopOpen();
Int32 PictureWindows(Filename const& folder);  // one PNG for every open window, named after its title; count
// Opens the main window, then one after the other all windows that its menus reach, and pictures each; count
Int32 PictureEveryWindow(Filename const& folder);
