#pragma once

namespace Kestal::Nubrix {
void dropWindowCallbacks();  // of every frame-buffer window that still lives; the application is about to go
}
