#pragma once

#include "cinema/C4DThread.h"
#include "cinema/NetLoopback.h"
#include "renderer/RenderTest.h"

// A job of the render network beside the test, which plays the clients: add them before it starts.
class JobTest : public RenderTest {
 protected:
  explicit JobTest(int size = 16) : bitmap(size, size, ColourMode::RgbaFloat) {}

  class JobThread : public C4DThread {
   public:
    explicit JobThread(JobTest& test) : mTest(test) {}
    ~JobThread() override { End(true); }
    void Main() override {
      result = NetLoopback::Get().RunJob(mTest.document, mTest.document->GetActiveRenderData()->GetData(), mTest.bitmap,
                                         RENDERFLAGS::ExternalRender | RENDERFLAGS::NoDocumentClone, this);
    }
    Int32 result = -1;

   private:
    JobTest& mTest;
  };

  void TearDown() override {
    // A stopped job waits for what its clients still have.
    for (job.End(false); job.IsRunning(); GeSleep(5))
      for (LoopbackMachine* machine : NetLoopback::Get().GetMachines()) machine->SetJobCommand(JobCommand::Idle);
    NetLoopback::Get().RemoveAll();
    RenderTest::TearDown();
  }

  AutoAlloc<MultipassBitmap> bitmap;
  JobThread job{*this};
};
