#pragma once

#include "RenderTest.h"
#include "cinema/MainLoop.h"
#include "plugin/Plugin.h"
#include "renderer/GlobalRenderInterface.h"

// Edits a document while an interactive render shows it in the frame-buffer window.
class InteractiveTest : public RenderTest {
 protected:
  using Interface = Kestal::Nubrix::GlobalRenderInterface;
  static constexpr int WIDTH = 32, HEIGHT = 24, LONGEST_WAIT_MS = 30000;

  void TearDown() override {
    stop();
    if (document) KillDocument(document);
    RenderTest::TearDown();
  }

  // Opens a document with these objects and starts the render; `cam` is the camera's id.
  void start(std::string const& objects) {
    open(objects);
    BaseContainer& settings = *document->GetActiveRenderData()->GetDataInstance();
    constexpr Int32 WIDTH_PARAMETER = 5008, HEIGHT_PARAMETER = 5009;
    settings.SetInt32(WIDTH_PARAMETER, WIDTH);
    settings.SetInt32(HEIGHT_PARAMETER, HEIGHT);
    InsertDocument(document);
    SetActiveDocument(document);
    ASSERT_TRUE(Interface::startRendering(Interface::StartFlag::Interactive));
  }
  void stop() { EXPECT_TRUE(Interface::cancelRendering(Interface::StopFlag::Wait)); }

  // The host evaluates the document after an edit, and tells everybody.
  void finishEdit() {
    EventAdd();
    host->Pump();
  }
  // Runs the host until it is so.
  template<class Condition> bool waitUntil(Condition condition) { return host->PumpUntil(condition, LONGEST_WAIT_MS); }

  Kestal::Nubrix::RenderSession& getWindowSession() const { return *Kestal::Nubrix::getNubrixPlugin()->globalSession; }
  // Brightness of a part of the window's picture; 0 to 1, from the left and from the top.
  float getBrightness(float left, float top, float right, float bottom) const {
    using Kestal::Nubrix::FrameRegion;
    FrameRegion const region{{int(left * WIDTH), int(HEIGHT - bottom * HEIGHT)},
                             {int(right * WIDTH), int(HEIGHT - top * HEIGHT)}};
    constexpr int BEAUTY = -1, AS_SHOWN = 0x177 | 8;
    Kestal::Nubrix::PixelBlock const block =
        getWindowSession().core->getFrameBuffer().readRegion(BEAUTY, AS_SHOWN, region);
    int const width = region.max.x - region.min.x, height = region.max.y - region.min.y;
    float sum = 0;
    for (int y = 0; block.pixels && y < height; ++y)
      for (int x = 0; x < width; ++x) sum += block.pixels[4 * (y * block.rowLength + x)];
    Kestal::kestalFree(block.pixels);
    return sum / float(width * height);
  }
};
