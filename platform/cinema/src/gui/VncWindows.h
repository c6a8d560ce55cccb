#pragma once

// Qt's VNC server leaves out what is closed and shown again, such as a menu the second time: closing ends the window's
// native side, and the new one never gets its picture. There closed windows are made anew as a whole. They have no
// frames either: they open below the menus, and Esc closes them.
void MendVncWindows();
