#pragma once

#include <QWindow>

#include "kestal/WindowSystem.h"

namespace Kestal {
QWindow* findQtWindow(WindowHandle);  // the process's own one of that number; null: none
}
