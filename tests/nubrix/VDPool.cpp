/*
 * Checks that SharedMaterialTLS gives each thread its own entry while a render of the host is
 * open. The pool needs a live VideoPostStruct, so render() registers a small engine, renders a
 * tiny document with it, and the engine calls the test's body through duringRender. The checks
 * therefore run inside the host's call to Execute, not after it.
 */
#include "nubrix/utils/VDPool.h"

#include <gtest/gtest.h>

#include <mutex>
#include <set>
#include <thread>

#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/DocumentFile.h"
#include "cinema/Registration.h"
#include "cinema/Render.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "cinema/VideoPostData.h"
#include "renderer/RenderFrameData.h"

using namespace Kestal;
using namespace Kestal::Nubrix;

namespace {

constexpr Int32 ENGINE = 9990002;
std::function<void(VideoPostStruct&)> duringRender;  // called while the host's render is open

struct Engine : VideoPostData {
  // The host calls this for several phases. Only the inner phase, on its opening call, runs the
  // body, so the body runs between opening and closing.
  Int32 Execute(BaseVideoPost*, VideoPostStruct* call) override {
    if (call->phase != RenderPhase::Inner || !call->open) return 0;
    call->vd->SkipHostRender();
    duringRender(*call);
    return 0;
  }
};

// Runs the body inside a host render.
void render(std::function<void(VideoPostStruct&)> body) {
  // A static, so that the plugin is registered once however often render() is called.
  static Bool isRegistered = RegisterVideoPostPlugin(
      ENGINE, "Engine", PluginInfo::VideoPost::RenderEngine, [] { return new Engine; }, "", 0, 100);
  ASSERT_TRUE(isRegistered);
  // Must be set before RenderDocument, which leads to the call in Execute.
  duringRender = std::move(body);
  // The number in the text must equal ENGINE, or the host would not find this engine.
  BaseDocument* document = ParseDocument(R"({ "cinema": 1, "render": [ { "active": true,
    "params": { "5300": 9990002, "5008": 8, "5009": 8 }, "videoPosts": [ { "type": 9990002 } ] } ] })");
  ASSERT_TRUE(document);
  BaseBitmap* bitmap = BaseBitmap::Alloc();
  bitmap->Init(8, 8);
  EXPECT_EQ(RenderDocument(document, document->GetActiveRenderData()->GetData(), nullptr, nullptr, bitmap,
                           RENDERFLAGS::PreviewRender, nullptr),
            0);
  BaseBitmap::Free(bitmap);
  BaseList2D::Free(document);
}

}

TEST(SharedMaterialTLS, EveryThreadHasAnEntryOfItsOwn) {
  SharedMaterialTLS pool;
  RenderFrameData frameData;
  render([&](VideoPostStruct& call) {
    frameData.videoPostStruct = &call;
    // The second round shows that init() can be repeated on a pool whose threads already hold an
    // index.
    for (int frame = 0; frame < 2; ++frame) {
      pool.init(frameData);
      // With 8 host threads there are 11 entries, the render thread has index 9, and 12 more
      // threads ask for data, so 13 different VolumeData are in use.
      int hostThreads = call.vd->GetThreadCount();
      ASSERT_EQ(pool.getEntries().size(), hostThreads + 3);
      EXPECT_EQ(pool.getEntries()[0].volumeData, call.vd);
      pool.setCurrentThreadId(AdditionalRenderingThreadId::Render);
      EXPECT_EQ(SharedMaterialTLS::threadId(), hostThreads + 1);

      // More threads than the host has, all at once.
      std::mutex lock;
      std::set<VolumeData*> used{pool.getCurrentThreadData()->volumeData};
      std::vector<std::thread> threads;
      for (int i = 0; i < hostThreads + 4; ++i)
        threads.emplace_back([&] {
          auto* entry = pool.getCurrentThreadData();
          EXPECT_EQ(entry, pool.getCurrentThreadData());
          EXPECT_EQ(entry->volumeData->customId, VolumeDataContext::MARKER);
          EXPECT_EQ(static_cast<VolumeDataContext*>(entry->volumeData->customData)->frameData, &frameData);
          EXPECT_EQ(entry->volumeData->transparencyRay->refractionIndex, 1);
          {
            // The insertion fails if two threads were given the same VolumeData.
            std::lock_guard guard(lock);
            EXPECT_TRUE(used.insert(entry->volumeData).second);
          }
          // Ends only when all have their entry: else the next thread may be the same to the system.
          while (true) {
            std::lock_guard guard(lock);
            if (int(used.size()) == hostThreads + 5) break;
          }
        });
      for (std::thread& thread : threads) thread.join();
    }
    // Entry 0 is the host's own VolumeData, which outlives the pool's use of it, so no ray of the
    // pool may stay in it.
    pool.cleanVds();
    EXPECT_EQ(pool.getEntries()[0].volumeData->ray, nullptr);
  });
}

// An index claimed in one render means nothing in another pool, or before there are entries.
TEST(SharedMaterialTLS, WithoutEntriesNobodyHasOne) {
  SharedMaterialTLS pool;
  // threadId() returns a reference to the calling thread's index; 40 plays an index left over from
  // a larger pool.
  SharedMaterialTLS::threadId() = 40;
  EXPECT_EQ(pool.getCurrentThreadData(), nullptr);
  pool.setCurrentThreadId(AdditionalRenderingThreadId::Preparation);
  EXPECT_EQ(SharedMaterialTLS::threadId(), -1);
}
