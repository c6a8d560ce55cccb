// The frame-buffer window in the host: what its buttons do, and what a click on the picture selects.
#include <QMouseEvent>
#include <QWidget>
#include <random>

#include "cinema/AtomArray.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseObject.h"
#include "cinema/DocumentFile.h"
#include "cinema/RenderData.h"
#include "nubrixui/WxVfb.h"
#include "plugin/Plugin.h"
#include "renderer/GlobalRenderInterface.h"
#include "renderer/RenderParameters.h"
#include "renderer/RenderSession.h"
#include "renderer/RenderVP.h"
#include "support/RunningPlugin.h"
#include "utils/RenderSettingsParameters.h"

using namespace Kestal::Nubrix;

namespace {

class FrameBufferWindow : public RunningPlugin {
 protected:
  using Interface = GlobalRenderInterface;
  static constexpr int WIDTH = 480, HEIGHT = 300, LONGEST_WAIT_MS = 120000;

  void TearDown() override {
    Interface::cancelRendering(Interface::StopFlag::Wait);
    RunningPlugin::TearDown();
  }

  // The still life, small and with few passes.
  void openStillLife(int passes) {
    String error;
    document = LoadDocument(SOURCE_DIR "/examples/first.json", {}, nullptr, &error);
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
  bool waitForEnd() {
    return host->PumpUntil([] { return !Interface::getRunningState(); }, LONGEST_WAIT_MS);
  }

  BaseDocument* document = nullptr;
};

}

TEST_F(FrameBufferWindow, AClickSelectsWhatTheHostPicksThere) {
  ASSERT_NO_FATAL_FAILURE(openStillLife(3));
  getWindow().open(2);
  VfbUser user(getWindow());
  user.start(IVfbCallbacks::Start::Render);
  ASSERT_TRUE(Interface::getRunningState());

  BaseDraw* const view = document->GetRenderBaseDraw();
  view->Resize(WIDTH, HEIGHT);
  auto const pickInHost = [&](int x, int y) -> BaseObject* {
    AtomArray hits;
    if (!ViewportSelect::PickObject(view, document, x, y, 0, 0, hits) || hits.GetCount() < 1) return nullptr;
    return static_cast<BaseObject*>(hits.At(0));
  };
  auto const isOnOutline = [&](int x, int y, BaseObject const* object) {
    for (int const dx : {-1, 0, 1})
      for (int const dy : {-1, 0, 1})
        if (pickInHost(x + dx, y + dy) != object) return true;
    return false;
  };
  std::mt19937 random(7);
  int checked = 0, found = 0;
  auto const check = [&](int count) {
    for (int const end = checked + count; checked < end;) {
      int const x = int(random() % (WIDTH - 2)) + 1, y = int(random() % (HEIGHT - 2)) + 1;
      BaseObject* const wanted = pickInHost(x, y);
      if (isOnOutline(x, y, wanted)) continue;
      ++checked;
      document->SetSelection(nullptr, 0);
      user.click({(float(x) + 0.5f) / WIDTH, (float(y) + 0.5f) / HEIGHT}, MouseButton::Primary);
      BaseObject* const selected = document->GetActiveObject();
      if (wanted) ++found;
      ASSERT_EQ(selected, wanted) << x << ", " << y << ": " << (selected ? selected->GetName().ToUtf8() : "nothing")
                                  << " instead of " << (wanted ? wanted->GetName().ToUtf8() : "nothing");
    }
  };
  ASSERT_TRUE(host->PumpUntil([&] { return getNubrixPlugin()->globalSession->core->getStats().getPassCount() > 0; },
                              LONGEST_WAIT_MS));
  check(300);
  ASSERT_TRUE(waitForEnd());
  check(700);
  EXPECT_GT(found, 500);
}
