#pragma once

#include "cinema/BaseDocument.h"
#include "cinema/DocumentFile.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "nubrixcore/testing/CoreTest.h"
#include "renderer/RenderSession.h"
#include "renderer/RenderVP.h"
#include "support/RunningPlugin.h"

// Renders small documents through the host.
class RenderTest : public RunningPlugin {
 protected:
  using Phase = Kestal::Nubrix::RenderSession::RenderCallbackPhase;

  void TearDown() override {
    Kestal::Nubrix::Testing::recordOnly(false);
    BaseDocument::Free(document);
    RunningPlugin::TearDown();
  }

  // A document with these objects, rendered in so many passes; 0: without end.
  void open(std::string const& objects, int passes = 1) {
    BaseDocument::Free(document);
    String error;
    document = ParseDocument((R"({ "cinema": 1, "objects": [)" + objects + R"(], "camera": "cam",
        "render": [{ "active": true, "params": { "5300": 1030480 },
                     "videoPosts": [{ "type": 1030480, "params": { "2501": )" +
                              std::to_string(passes) + " } }] }] }")
                                 .c_str(),
                             &error);
    if (!document) throw std::runtime_error(error.ToUtf8());
    document->ExecutePasses(nullptr, true, true, true, BUILDFLAGS(0));
  }

  BaseVideoPost* getVideoPost() const { return document->GetActiveRenderData()->GetFirstVideoPost(); }
  Kestal::SharedPtr<Kestal::Nubrix::RenderSession> getSession() const {
    return getVideoPost()->GetNodeData<RenderVP>()->getSession();
  }

  // Renders the document itself, not a copy of it, so that its session can be watched.
  Int32 render(MultipassBitmap* bitmap, BaseThread* thread = nullptr, RENDERFLAGS flags = RENDERFLAGS(0)) {
    return RenderDocument(document, document->GetActiveRenderData()->GetData(), nullptr, nullptr, bitmap,
                          RENDERFLAGS::ExternalRender | RENDERFLAGS::NoDocumentClone | flags, thread);
  }
  // Calls `watch` once when the render reaches the phase.
  template<class Watch>
  Int32 renderWatched(MultipassBitmap* bitmap, Phase phase, Watch watch, RENDERFLAGS flags = RENDERFLAGS(0)) {
    bool reached = false;
    auto callback = getSession()->addRenderCallback([&](Kestal::Nubrix::RenderSession& session, float, Phase now) {
      if (now != phase || std::exchange(reached, true)) return;
      watch(session);
    });
    Int32 const result = render(bitmap, nullptr, flags);
    EXPECT_TRUE(reached);
    return result;
  }
  // Calls `check` with the session of a scene that is ready to render. Then the core only records it.
  template<class Check> void prepare(Check check) {
    Kestal::Nubrix::Testing::recordOnly(true);
    AutoAlloc<MultipassBitmap> bitmap(8, 8, ColourMode::RgbaFloat);
    renderWatched(bitmap, Phase::ScenePrepared, check);
  }
  template<class Check> void prepare(std::string const& objects, Check check) {
    open(R"({ "type": 5103, "id": "cam" }, )" + objects);
    prepare(check);
  }

  BaseDocument* document = nullptr;
};
