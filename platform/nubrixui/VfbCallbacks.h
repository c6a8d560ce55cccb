/*
 * Declares what the frame-buffer window tells its application. IVfbCallbacks receives the user's
 * actions and the changes of the window, and the small types around it carry a hit, a tab or a
 * mouse button. WxVfb and VfbUser call it through a shared pointer that may be empty.
 */
#pragma once

#include "nubrixcore/FrameBuffer.h"

namespace Kestal {

enum class SelectionAction : int { Replace = 0, Add = 1, Remove = 2 };

namespace Nubrix {

struct VfbTabState {
  int tab = 0, channel = 0;
};
// object: source node of the hit, may be empty
struct PickObjectResult {
  OpaqueHandle object;
  float depth = 0;
  // Stays false when a click hits nothing; the 0 in depth is then no distance.
  bool isDepthValid = false;
};
enum class MouseButton : int { Primary = 0, Secondary = 1, Middle = 2 };

// virtual operations in this order
class IVfbCallbacks {
 public:
  enum class Start : int { Render = 0, Interactive = 1, ResumeLast = 2, ResumeFromFile = 3 };
  virtual ~IVfbCallbacks() = default;
  virtual void windowClosed() = 0;
  virtual void notifyVfbTabStateChanged(VfbTabState const&) = 0;
  virtual void canvasSizeChanged(Pixel size) = 0;
  virtual void renderStartClicked(Start) = 0;
  virtual void renderStopClicked(bool cancel) = 0;
  virtual void historyResumeFromFileClicked(Io::Path const&) = 0;
  virtual void duplicateClicked(int) = 0;
  virtual void saveClicked(IFrameBuffer const&, int channel) = 0;  // −1: the image itself
  virtual void saveAllClicked() = 0;
  virtual void dumpVfbClicked() = 0;
  virtual bool bakeLightMixClicked(RenderElementParams::LightSelect const&, Rgb const& color, float intensity) = 0;
  virtual void modifyLightSelectionClicked(ArrayView<OpaqueHandle const>, SelectionAction) = 0;
  virtual void modifyPreviewBitmap(BitmapImpl<Rgb, false>&, bool convert) = 0;
};

}

}
