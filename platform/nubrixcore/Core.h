#pragma once

#include "kestal/NodeHandles.h"
#include "kestal/Scheduler.h"
#include "nubrixcore/FrameBuffer.h"
#include "nubrixcore/Logger.h"
#include "nubrixcore/Scene.h"
#include "nubrixcore/Settings.h"

namespace Kestal::Nubrix {

// virtual operations in this order
class ISceneExportConfig {
 public:
  virtual ~ISceneExportConfig() = default;
  virtual int getInternalAxisConvention() const = 0;                          // 1 = y up, left-handed
  virtual OpaqueHandle getTrueSourceNode(IInstance const&) const = 0;         // NO_SOURCE: keep the instance's own
  virtual Optional<String> getSourceNodeName(OpaqueHandle const&) const = 0;  // empty: "node<n>"
};

// the UI framework's WxVfb; called on core threads, must only post work
class IFrameBufferWindow {
 public:
  virtual ~IFrameBufferWindow() = default;
  virtual void displayChanged() = 0;  // new display image
  virtual void sizeOrElementsChanged() = 0;
  virtual void renderStateChanged() = 0;  // phase, start, end
};

// bytes
struct FrameBufferMemory {
  int64_t beauty = 0, elements = 0;
};

struct PickedSurface {
  OpaqueHandle source;  // of the instance
  float depth = 0;      // along the view
};

class IRenderingCore : public Noncopyable {
 public:
  // material-preview stage; the core supplies camera, lights and backdrop
  struct MtlSceneConfig {
    int mode = 1;                                                 // 0 sphere-normalised object (used), 1 not configured
    float radius = 100;                                           // of the object around the origin; 0 counts as 1
    float cameraDistance = 1, lightSize = 1, lightIntensity = 1;  // factors
    Dir forward{0, 1, 0}, up{0, 0, 1};                            // callers hand over (0,0,1), (0,1,0)
    int axisConvention = 0;                                       // 0 right-handed z up, 1 left-handed y up
    bool backdrop = true;
  };
  virtual ~IRenderingCore() = default;

  virtual SharedPtr<ILogger> getLogger() const = 0;  // the one given at creation; callers re-point it
  virtual ISettings& getSettings() const = 0;
  virtual Scheduler& getScheduler() = 0;  // worker pool; also runs the plug-in's builder tasks
  virtual IScene& getScene() = 0;
  virtual IFrameBuffer& getFrameBuffer() = 0;
  virtual Stats& getStats() = 0;
  virtual FrameBufferMemory getMemory() const = 0;

  virtual void setFrameBufferWindow(SharedPtr<IFrameBufferWindow>) = 0;
  virtual IFrameBufferWindow* getFrameBufferWindow() const = 0;  // null: none; WxVfb::of gives the window itself

  virtual void setMtlSceneConfig(MtlSceneConfig const&) = 0;   // Exception for NaN or negative radius
  virtual void setClearImage(bool clearBeforeNextRender) = 0;  // false: resume on the accumulated samples
  // After setting 812 = true, before the scene is filled: from here on the core keeps what it makes of the scene, and
  // every render only looks at what calls to the scene have changed (Scene.h). A cancelled render forgets no change.
  virtual void prepareInteractive() = 0;
  virtual void endInteractiveFrame() = 0;          // the next render reads the whole scene
  virtual SharedPtr<Polymorphic> holdFrame() = 0;  // scene data stay alive until it is released
  virtual void render() = 0;                       // blocks; may throw out of memory (scene then still intact)
  virtual void cancel() = 0;  // render returns within about 50 ms; also cuts denoising short, the plain image stays
  virtual void finish() = 0;  // ends the passes, denoising still runs
  virtual void abortParsing() = 0;                                           // only while it parses
  virtual UserStopState getUserStopState() const = 0;                        // of the last render
  virtual void exportScene(Io::Path const&, ISceneExportConfig const&) = 0;  // size = the frame buffer's
  virtual void reapplyPostProcessing() = 0;                                  // re-reads the P settings
  // rebuilds the display image and tells the window; also called when the window opens
  virtual void refreshDisplay() = 0;
  // The nearest surface under that fraction of the image, y from the top, without lens and motion blur; empty: none. Of
  // the running or last render, from the moment its geometry is built. Any thread; never waits for a pass.
  virtual Optional<PickedSurface> pick(Vector2 point) = 0;
};

namespace Core {
// empty = failed; names used: "GlobalIRenderingCore", "IRenderingCore", "PreviewIRenderingCore"
SharedPtr<IRenderingCore> createInstance(SharedPtr<ISettings>, SharedPtr<ILogger>, String const& name);
String getLibVersion();             // "10.2.0 (built ...)": callers cut at the first "("
String getHelpLink(int errorCode);  // -7, 2, ...; a fixed local address + code
}

}
