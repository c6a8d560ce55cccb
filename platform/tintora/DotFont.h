#pragma once

#include "kestal/Base.h"

namespace Kestal::DotFont {

inline constexpr int WIDTH = 8, HEIGHT = 12;  // of a character's cell

// Is the dot of a character set? x from the left, y from the top; characters outside 32 … 126 show as '?'.
bool isSet(wchar_t character, int x, int y);

}
