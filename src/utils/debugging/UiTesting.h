#pragma once

#include "foundation/Optional.h"
#include "kestal/Base.h"
#include "kestal/WindowSystem.h"
#include "nubrixcore/FrameBuffer.h"
#include "nubrixui/VfbCallbacks.h"

// What automatic tests ask of windows. This system takes no input from programs, so all input answers false. Main
// thread.
namespace Kestal::Nubrix::UiTesting {

enum class StandardWindow : int { Main = 0, ActiveView = 1, PictureViewer = 2, FrameBuffer = 3, HostMessage = 4 };
enum class InputAction : int { Release = 0, Press = 1 };
enum class MouseMoveFlag : int { Cyclic = 1, Virtual = 2, Relative = 4, DpiAware = 8 };

inline bool keyboardInput(int /*key*/, InputAction) { return false; }
inline bool keyboardInput(WindowHandle, int /*key*/, InputAction) { return false; }
inline bool mouseMove(int /*x*/, int /*y*/, Flags<MouseMoveFlag>, Optional<StandardWindow>) { return false; }
inline bool mouseInput(MouseButton, InputAction) { return false; }
inline bool mouseInput(WindowHandle, MouseButton, InputAction) { return false; }
inline void activateWindow(WindowHandle) {}
inline void closeWindow(WindowHandle) {}

inline FrameRegion getWindowRegion(WindowHandle) { return {}; }
FrameRegion getWindowRegion(StandardWindow);  // of the active view, on the screen; others are empty
Optional<WindowHandle> getMainWindowHandle(StandardWindow);

}
