#pragma once

#include "cinema/Forward.h"

class MultipassBitmap;

namespace Kestal::Nubrix {

// Ties renders to the host's picture viewer. Those of the frame-buffer window, which the host knows nothing of, get an
// entry there (a manual render); and the entry of the last render can be replaced by a copy with other colours. Main
// thread, but where it is said.
class PictureViewerUtils {
 public:
  static constexpr int PLUGIN_ID = 999999;  // notes a failure
  static bool registerPlugin();
  static void unregisterPlugin();
  static void initializeSystem();  // makes the viewers
  static void initializeHead();    // learns where the host keeps its entries
  static void open();
  static bool clearRenders();   // false: something renders
  static bool hasLastRender();  // false: it has no entry, or none any more

  // Render threads
  static void storeLastNode(BaseDocument&);  // the host has just made the entry of this render
  static bool startManualRender(BaseDocument&, MultipassBitmap&);
  static void nextFrame(BaseDocument&);
  static void stopManualRender();
  static void forgetLastRender();  // the window shows another picture, which has no entry
  static bool isManualRenderRunning();

  // Shows this bitmap in place of the last render, or behind it when that has several frames. `force`: also when it is
  // gone. `stays`: until the next such picture; otherwise the next render brings back what was there. False: something
  // renders.
  static bool updateLastRender(MultipassBitmap&, int renderSeconds, bool force, bool stays);
};

}
