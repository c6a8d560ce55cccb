#pragma once

#include "cinema/BaseBitmap.h"
#include "cinema/BaseMaterial.h"
#include "kestal/Geometry.h"

namespace Kestal::Nubrix::NodeSystem {

// Small pictures of materials and shaders for the node editor. Nobody waits for them: what is missing or outdated is
// made in the background. Main thread.
class PreviewCache {
 public:
  enum class State { UpToDate, Outdated, TooSmall, Missing };
  struct Preview {
    BaseBitmap* bitmap = nullptr;  // belongs to the cache, until its next call; null: there is nothing to show yet
    State state = State::Missing;  // anything but UpToDate: ask again in a while
  };
  // In the size in which it is drawn, made from one that is at least as large as `rendered`.
  static Preview getOrRequestPreview(BaseList2D&, Pixel size, Pixel rendered);
  static void materialPreviewFinished(BaseMaterial&);  // the host has a new one
  static void cleanup();                               // ends its thread; nothing is asked afterwards
};

}
