#pragma once

class QWidget;

// The console's lines, to read and to copy; it follows them while it is open.
QWidget* MakeConsoleWindow();
