/*
 * Runs a network render in a thread of this process and sends its messages back to the test. The
 * fixture registers itself as the global network service, so the render finds `job` as the active
 * one, and what it sends reaches the SendData of the derived class. That class answers as the
 * server would and merges what comes into `gathered`. Tests change settings first, then start
 * `client` and poll with waitFor.
 */
#pragma once

#include "cinema/HostInfo.h"
#include "cinema/NetRender.h"
#include "cinema/src/render/RenderRun.h"
#include "nubrixcore/MemorySettings.h"
#include "renderer/RenderParameters.h"
#include "renderer/RenderTest.h"

// This process renders as a client of the render network; the test is the server.
class ClientTest : public RenderTest, public NetRenderService {
 protected:
  static constexpr int SIZE = 64;

  // A wall that fills the picture.
  void SetUp() override {
    RenderTest::SetUp();
    open(
        R"({ "type": 5103, "id": "cam", "pos": [0, 0, -500] }, { "type": 5159, "params": { "1100": [2000, 2000, 10] } },
            { "type": 1032104, "pos": [200, 300, -600], "params": { "6125": 100 } })",
        2);
    // Needs the size of the client's picture before the first result is merged.
    gathered->getFrameBuffer().setSizeAndRegion({SIZE, SIZE}, {{0, 0}, {SIZE, SIZE}});
    SetGlobalNetRenderService(this);
  }
  void TearDown() override {
    // Waits for the render, which may still be sending, before the service it sends through is
    // taken away.
    client.End(true);
    SetGlobalNetRenderService(nullptr);
    RenderTest::TearDown();
  }

  RenderJob* GetActive() override { return &job; }
  bool waitFor(std::function<bool()> const& isTrue, int ms = 60000) { return host->PumpUntil(isTrue, ms); }

  class ClientThread : public C4DThread {
   public:
    explicit ClientThread(ClientTest& test) : mTest(test) {}
    void Main() override {
      // The request holds pointers to this and to the bitmap, so both must live until Run returns.
      NetRenderContext context{true, &mTest};
      AutoAlloc<MultipassBitmap> bitmap(SIZE, SIZE, ColourMode::RgbaFloat);
      RenderRequest request;
      request.document = mTest.document;
      request.settings = mTest.document->GetActiveRenderData()->GetData();
      request.bitmap = bitmap;
      request.flags = RENDERFLAGS::ExternalRender | RENDERFLAGS::NoDocumentClone | RENDERFLAGS::NetworkRender;
      request.thread = this;
      request.net = &context;
      RenderRun::Run(std::move(request));
    }

   private:
    ClientTest& mTest;
  };

  RenderJob job{C4DUuid::Create(), C4DUuid::Create(), this, true};
  ClientThread client{*this};
  // What the server has.
  Kestal::SharedPtr<Kestal::Nubrix::IRenderingCore> const gathered = Kestal::Nubrix::Core::createInstance(
      Kestal::makeSharedPtr<Kestal::Nubrix::MemorySettings>(), nullptr, "IRenderingCore");
};
