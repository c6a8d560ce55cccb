#pragma once

#include "cinema/Types.h"

// The one OpenGL context of the process: without a screen, for the main thread only. It is made when somebody first
// wants it and never ends, for that would unload the driver.
namespace GlContext {
Bool Use();              // false: there is no OpenGL, which the console says once
Int32 GetGlslVersion();  // 330; 0 without OpenGL
}
