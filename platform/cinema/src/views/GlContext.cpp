/*
 * Creates a windowless OpenGL 3.3 core context through EGL on first use and makes it current again
 * on every later one. A failed attempt is kept as well, so creation is not tried again.
 */
#include "cinema/src/views/GlContext.h"

#include <EGL/egl.h>
#include <EGL/eglext.h>

#include "cinema/C4DThread.h"
#include "cinema/Console.h"

namespace {

struct Context {
  EGLDisplay display = EGL_NO_DISPLAY;
  EGLContext context = EGL_NO_CONTEXT;
  Bool Activate() const { return context && eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, context); }
};

Context Create() {
  Context made;
  made.display = eglGetPlatformDisplay(EGL_PLATFORM_SURFACELESS_MESA, EGL_DEFAULT_DISPLAY, nullptr);
  if (!made.display || !eglInitialize(made.display, nullptr, nullptr) || !eglBindAPI(EGL_OPENGL_API)) return made;
  // Zero asks for no kind of surface; left out, EGL would look for configurations that can draw to
  // windows.
  constexpr EGLint Kind[] = {EGL_SURFACE_TYPE, 0, EGL_RENDERABLE_TYPE, EGL_OPENGL_BIT, EGL_NONE};
  constexpr EGLint Version[] = {
      EGL_CONTEXT_MAJOR_VERSION,           3,       EGL_CONTEXT_MINOR_VERSION, 3, EGL_CONTEXT_OPENGL_PROFILE_MASK,
      EGL_CONTEXT_OPENGL_CORE_PROFILE_BIT, EGL_NONE};
  EGLConfig config = nullptr;
  EGLint count = 0;
  if (eglChooseConfig(made.display, Kind, &config, 1, &count) && count > 0)
    made.context = eglCreateContext(made.display, config, EGL_NO_CONTEXT, Version);
  return made;
}

}

Bool GlContext::Use() {
  if (!GeIsMainThread()) return false;
  static Context const context = [] {
    Context const made = Create();
    // Activating here only decides about the message; the call below does it again for every use.
    if (!made.Activate()) GePrint("There is no OpenGL 3.3 on this machine. Views show materials in a simpler way.");
    return made;
  }();
  return context.Activate();
}

Int32 GlContext::GetGlslVersion() { return Use() ? 330 : 0; }
