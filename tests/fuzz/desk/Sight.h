#pragma once

#include <memory>
#include <vector>

#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/Host.h"

// What somebody sees at the desk, held against what there should be to see. A difference ends the program and leaves
// both pictures in the working folder.
class Sight {
 public:
  explicit Sight(Host& host) : mHost(host) {}

  void look();                     // the view, which must look like a new one, and now and then all windows
  void lookAtCopy(bool isBinary);  // the active document must look and render the same when it is saved and opened

 private:
  struct Picture {
    std::unique_ptr<BaseBitmap> view;  // null: it shows a render
    std::vector<Float32> rendered;     // the brightness of each part; empty: no interactive render runs
  };
  Picture takePicture();
  std::vector<Float32> readRender();

  Host& mHost;
  Int32 mLooks = 0;
};
