/*
 * The shared fixture loads a small scene into the host, starts from a known size and pass limit,
 * and gives the tests ways to wait for a render and to measure its picture. A test calls openSmall
 * first, then opens the window, starts a render and waits. Waiting means running the host's event
 * loop, as window, settings and document exchange their changes there. The helpers that look for
 * widgets need the window to be open.
 */
#pragma once

#include <QApplication>
#include <QWidget>

#include "app/Plugin.h"
#include "cinema/BaseDocument.h"
#include "cinema/DocumentFile.h"
#include "cinema/PictureViewer.h"
#include "cinema/RenderData.h"
#include "nubrixui/WxVfb.h"
#include "renderer/GlobalRenderInterface.h"
#include "renderer/RenderParameters.h"
#include "renderer/RenderSession.h"
#include "renderer/RenderVP.h"
#include "renderer/newir/InteractiveHandler.h"
#include "renderer/utils/SynchronizedSettings.h"
#include "support/RunningPlugin.h"
#include "utils/RenderSettingsParameters.h"

using namespace Kestal::Nubrix;

// The frame-buffer window in a host, with small renders in it.
class FrameBufferWindow : public RunningPlugin {
 protected:
  using Interface = GlobalRenderInterface;
  // The longest wait is two minutes; a wait returns as soon as its condition holds.
  static constexpr int WIDTH = 480, HEIGHT = 300, LONGEST_WAIT_MS = 120000;

  void TearDown() override {
    // The render must have ended before the base class takes down what it works with.
    Interface::cancelRendering(Interface::StopFlag::Wait);
    RunningPlugin::TearDown();
  }

  // Of an entry of the picture viewer; 0: it has no picture.
  static int measureBrightness(BaseList2D* entry) {
    BaseBitmap* const picture = entry && entry->GetDown() ? GetPicture(entry->GetDown()) : nullptr;
    int sum = 0;
    // Every tenth pixel of the middle row is enough: 480 / 10 = 48 samples. Without a picture the
    // loop does not run and the sum stays 0.
    for (int x = 0; picture && x < WIDTH; x += 10) {
      Int32 r, g, b;
      picture->GetPixel(x, HEIGHT / 2, r, g, b);
      sum += r + g + b;
    }
    return sum;
  }

  // Mean of the picture in the window, as its colours show it or without them
  static constexpr int AS_SHOWN = ReadFlag::Picture | ReadFlag::Alpha | ReadFlag::Linear;
  // This one follows the light mix but not the exposure, so the tests of the mix use it.
  static constexpr int LIGHT_ALONE = ReadFlag::Weighted | ReadFlag::Linear;
  static double measureLight(int look = AS_SHOWN) {
    // The region is that of openSmall, so the frame buffer must have a picture of this size. Only
    // the green channel is read.
    auto const image =
        getNubrixPlugin()->globalSession->core->getFrameBuffer().getImage(-1, {{0, 0}, {WIDTH, HEIGHT}}, look);
    double sum = 0;
    for (int i = 0; i < WIDTH * HEIGHT; ++i) sum += image.data()[i].g;
    return sum / (WIDTH * HEIGHT);
  }

  // The still life, small and with few passes.
  void openStillLife(int passes) { openSmall(SOURCE_DIR "/examples/first.json", passes); }
  // A failed load ends only this function. Callers wrap it in ASSERT_NO_FATAL_FAILURE, or they
  // would go on with a null document.
  void openSmall(char const* file, int passes) {
    String error;
    document = LoadDocument(file, {}, nullptr, &error);
    ASSERT_TRUE(document) << error.ToUtf8();
    InsertDocument(document);
    SetActiveDocument(document);
    RenderData& settings = *document->GetActiveRenderData();
    settings.SetParameter(DescID(RenderSettingsParameter::Width), GeData(Int32(WIDTH)));
    settings.SetParameter(DescID(RenderSettingsParameter::Height), GeData(Int32(HEIGHT)));
    RenderVP::find(document)->SetParameter(DescID(RenderParameters::PassLimit), GeData(Int32(passes)));
    host->Pump();
  }
  WxVfb& getWindow() { return *WxVfb::of(*getNubrixPlugin()->globalSession->core); }
  // It is true at once when nothing is running, so it belongs after a start or a stop. A false
  // means that the time ran out.
  bool waitForEnd() {
    return host->PumpUntil([] { return !Interface::getRunningState(); }, LONGEST_WAIT_MS);
  }

  // Of an interactive render that has taken over all edits
  bool waitForPicture() {
    // Being up to date is not enough, as there may be no pass with the new state yet. An
    // interactive render can wait for edits without end, so waitForEnd would not do.
    RenderSession& session = *getNubrixPlugin()->globalSession;
    return host->PumpUntil(
        [&] { return session.interactiveHandler.isUpToDate() && session.core->getStats().getPassCount() > 0; },
        LONGEST_WAIT_MS);
  }
  bool waitForShown(int setting, float value) {
    ISettings const& settings = *getNubrixPlugin()->globalSession->settings;
    // The comparison is exact, so the value must be just the float that the setting will have.
    return host->PumpUntil([&] { return settings.get(setting).toFloat() == value; }, LONGEST_WAIT_MS);
  }

  // In the window, by the text on it.
  template<class T> static T* find(char const* text) {
    // The whole text must match. The first match counts, and without one the result is null.
    for (T* const each : findCanvas()->window()->findChildren<T*>())
      if (each->text() == text) return each;
    return nullptr;
  }
  static QWidget* findCanvas() {
    // The window is known by a child with this object name. Null means that no top-level window
    // has one.
    for (QWidget* const window : QApplication::topLevelWidgets())
      if (QWidget* const found = window->findChild<QWidget*>("canvas")) return found;
    return nullptr;
  }

  // Null until openSmall has loaded a scene.
  BaseDocument* document = nullptr;
};
