#pragma once

#include "RenderTest.h"
#include "app/Plugin.h"
#include "cinema/MainLoop.h"
#include "renderer/GlobalRenderInterface.h"
#include "renderer/RenderFrameData.h"
#include "renderer/RenderParameters.h"
#include "renderer/newir/InteractiveHandler.h"
#include "renderer/utils/CameraPostProcessing.h"

// Edits a document while an interactive render shows it in the frame-buffer window.
class InteractiveTest : public RenderTest {
 protected:
  using Interface = Kestal::Nubrix::GlobalRenderInterface;
  using RenderSession = Kestal::Nubrix::RenderSession;
  static constexpr int WIDTH = 64, HEIGHT = 48, PASSES = 16, LONGEST_WAIT_MS = 60000;

  void TearDown() override {
    stop();
    if (document) KillDocument(document);
    RenderTest::TearDown();
  }

  // Opens a document with these objects. `cam` is the camera's id.
  void openAsUser(std::string const& objects, std::string const& materials = "") {
    String error;
    document = ParseDocument((R"({ "cinema": 1, "camera": "cam", "objects": [)" + objects + R"(], "materials": [)" +
                              materials + "]," + SETTINGS + "}")
                                 .c_str(),
                             &error);
    ASSERT_TRUE(document) << error.ToUtf8();
    InsertDocument(document);
    SetActiveDocument(document);
  }
  // The same, and starts the render in the window.
  void start(std::string const& objects, std::string const& materials = "") {
    ASSERT_NO_FATAL_FAILURE(openAsUser(objects, materials));
    ASSERT_TRUE(Interface::startRendering(Interface::StartFlag::Interactive));
  }
  void stop() { EXPECT_TRUE(Interface::cancelRendering(Interface::StopFlag::Wait)); }

  // The host evaluates the document after an edit, and tells everybody.
  void finishEdit() {
    EventAdd();
    host->Pump();
  }
  // Until the core shows the document as it is now, with all passes.
  bool waitForPicture() {
    auto const session = Interface::getSession();
    return host->PumpUntil([&] { return session->interactiveHandler.isUpToDate() && !session->frameData.rendering; },
                           LONGEST_WAIT_MS);
  }

  // What a core has rendered: the picture, then where each pixel lies, its normal and its source colour.
  static constexpr int CHANNELS = 4;
  using Picture = std::vector<float>;  // red, green and blue of every pixel, from the top
  using Pictures = std::array<Picture, CHANNELS>;
  static Pictures readPictures(RenderSession const& session) {
    using namespace Kestal::Nubrix::ReadFlag;
    constexpr int AS_RENDERED = Weighted | Denoised | Alpha;
    Pictures pictures;
    for (int channel = 0; channel < CHANNELS; ++channel) {
      auto const block = session.core->getFrameBuffer().readRegion(channel - 1, AS_RENDERED, {{0, 0}, {WIDTH, HEIGHT}});
      for (int y = 0; block.pixels && y < HEIGHT; ++y)
        for (int x = 0; x < WIDTH; ++x)
          for (int c = 0; c < 3; ++c) pictures[channel].push_back(block.pixels[4 * (y * block.rowLength + x) + c]);
      Kestal::kestalFree(block.pixels);
    }
    return pictures;
  }
  static Pictures readShown() { return readPictures(*Interface::getSession()); }

  // How the finished picture is made of it.
  using Look = std::vector<std::pair<int, Kestal::Nubrix::Property>>;
  static Look readLook(RenderSession const& session) {
    Look look;
    for (auto const& row : Kestal::Nubrix::PostProcessPropertyInfo::getProperties())
      if (row.settingsId >= 0) look.emplace_back(row.settingsId, session.settings->get(row.coreId));
    return look;
  }

  // The same of a render that starts now.
  Pictures renderAnew() {
    BaseDocument* copy = document->GetClone(COPYFLAGS::Document);
    Pictures fresh;
    auto const callback = RenderVP::find(copy)->GetNodeData<RenderVP>()->getSession()->addRenderCallback(
        [&](RenderSession& session, float, Phase phase) {
          if (phase != Phase::FrameDone) return;
          fresh = readPictures(session);
          mFreshLook = readLook(session);
        });
    AutoAlloc<MultipassBitmap> bitmap(WIDTH, HEIGHT, ColourMode::RgbaFloat);
    EXPECT_EQ(RenderDocument(copy, copy->GetActiveRenderData()->GetData(), nullptr, nullptr, bitmap,
                             RENDERFLAGS::ExternalRender | RENDERFLAGS::NoDocumentClone, nullptr),
              RenderResult::Ok);
    BaseDocument::Free(copy);
    return fresh;
  }
  // The interactive render must show just that.
  void expectLikeFreshRender() {
    constexpr char const* NAMES[] = {"picture", "position", "normal", "source colour"};
    ASSERT_TRUE(waitForPicture());
    Pictures const shown = readShown(), fresh = renderAnew();
    for (int channel = 1; channel < CHANNELS; ++channel)
      EXPECT_EQ(countDifferent(shown[channel], fresh[channel], 1), 0) << NAMES[channel];
    Look const look = readLook(*Interface::getSession());
    for (size_t i = 0; i < look.size(); ++i) EXPECT_TRUE(look[i] == mFreshLook[i]) << "setting " << look[i].first;
    // The noise differs, as lights and instances come in another order. More passes tell it from a fault.
    constexpr int BLOCK = 16, MANY_PASSES = 40 * PASSES;
    if (!countDifferent(shown[0], fresh[0], BLOCK)) return;
    setPasses(MANY_PASSES);
    ASSERT_TRUE(waitForPicture());
    EXPECT_EQ(countDifferent(readShown()[0], renderAnew()[0], BLOCK), 0) << NAMES[0];
    setPasses(PASSES);
  }

 private:
  // The renderer with a picture of some passes and its three channels without noise.
  static constexpr char SETTINGS[] = R"(
      "hooks": [{ "type": 1037467, "params": { "10000": true }, "lists": { "CMultipass": [
        { "type": 1033780, "params": { "10101": 11 } }, { "type": 1033780, "params": { "10101": 9 } },
        { "type": 1033780, "params": { "10101": 21 } }] } }],
      "render": [{ "params": { "5300": 1030480, "5008": 64, "5009": 48 },
                   "videoPosts": [{ "type": 1030480, "params": { "2501": 16, "2166": 16, "2931": false } }] }])";

  void setPasses(int count) {
    namespace Id = Kestal::Nubrix::RenderParameters;
    for (Int32 const limit : {Id::PassLimit, Id::InteractivePassLimit})
      RenderVP::find(document)->SetParameter(DescID(limit), GeData(count));
    finishEdit();
  }

  // Of blocks of so many pixels in a row and column, those whose means differ by more than noise.
  static int countDifferent(Picture const& a, Picture const& b, int block) {
    if (a.size() != 3 * WIDTH * HEIGHT || a.size() != b.size()) return -1;
    int count = 0;
    for (int top = 0; top < HEIGHT; top += block)
      for (int left = 0; left < WIDTH; left += block) {
        double sumA = 0, sumB = 0;
        for (int y = top; y < top + block; ++y)
          for (int i = 3 * (y * WIDTH + left); i < 3 * (y * WIDTH + left + block); ++i) sumA += a[i], sumB += b[i];
        double const tolerance = block == 1 ? 1e-3 : 0.1, black = 1e-3 * 3 * block * block;
        count += std::abs(sumA - sumB) > tolerance * (black + std::max(std::abs(sumA), std::abs(sumB)));
      }
    return count;
  }

  Look mFreshLook;
};
