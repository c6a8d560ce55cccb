/*
 * Runs whole renders of small scenes through a test engine, which notes the calls it gets and runs
 * the function a test has put into execute. The tests then compare the notes, the result, the
 * pixels or the files. RenderDocument returns when the render is over, while renders begun by a
 * command or by StartEditorRender go on beside the test, which has to wait for them or stop them.
 * Engine and console are shared by the tests, so the fixture resets them.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <stdexcept>

#include "TestHost.h"
#include "cinema/BaseDraw.h"
#include "cinema/C4DThread.h"
#include "cinema/CommandData.h"
#include "cinema/Console.h"
#include "cinema/Host.h"
#include "cinema/MainLoop.h"
#include "cinema/Memory.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/PolygonObject.h"
#include "cinema/RenderData.h"
#include "cinema/RenderDocument.h"
#include "cinema/VolumeData.h"

namespace {
namespace fs = std::filesystem;

// A white square of 200 in front of the camera, lit by a light beside the camera.
constexpr char const* Square = R"({ "cinema": 1,
  "settings": { "2101": 1 },
  "objects": [
    { "type": 5100, "name": "Square", "points": [[-100,-100,0],[-100,100,0],[100,100,0],[100,-100,0]],
      "polygons": [[0,1,2,3]] },
    { "type": 5102, "name": "Light", "pos": [0,0,-500], "params": { "90000": [1,0.5,0.25] } },
    { "id": "cam", "type": 5103, "name": "Camera", "pos": [0,0,-500] } ],
  "render": [ { "active": true, "params": { "5300": 9990001, "5008": 32, "5009": 24 },
                "videoPosts": [ { "type": 9990001 } ] } ],
  "camera": "cam" })";

// The phases nest: the one opened last is closed first, and the buffers are allocated before phase
// 1 opens. Tests of failures compare with shorter lists of the same shape.
const std::vector<std::string> WholeRender = {"start",   "buffers", "1 open",  "2 open",  "3 open",  "4 open", "5 open",
                                              "5 close", "4 close", "3 close", "2 close", "1 close", "end"};

struct RenderTest : testing::Test {
  void SetUp() override {
    GetTestEngine() = {};
    ClearConsole();
  }
  // Drops the function in execute, which may refer to locals of the test that has just ended.
  void TearDown() override { GetTestEngine() = {}; }

  // Takes the settings from the active render data and passes no progress function. With a thread
  // given, ending that thread also breaks the render.
  Int32 Render(BaseDocument* document, BaseBitmap* bitmap, RENDERFLAGS flags = RENDERFLAGS::PreviewRender,
               BaseThread* thread = nullptr) {
    return RenderDocument(document, document->GetActiveRenderData()->GetData(), nullptr, nullptr, bitmap, flags,
                          thread);
  }
};

// A ray caster of a dozen lines over the host's records: what a renderer does, as small as can be.
Int32 CastRays(VideoPostStruct const& call) {
  call.vd->SkipHostRender();
  // The picture is cast once, when the inner phase opens. The callers check call.vd first, because
  // the outer phases have no scene and the line above already uses it.
  if (call.phase != RenderPhase::Inner || call.open) return 0;
  BaseDraw const* view = call.document->GetRenderBaseDraw();
  VPBuffer* buffer = call.render->GetBuffer(1, -1);
  RayParameters const& image = call.vd->GetRayParameters();
  for (Int32 y = image.top; y <= image.bottom; y++) {
    for (Int32 x = image.left; x <= image.right; x++) {
      // The ray goes through the pixel's points at depth 0 and 1; way is their difference and is
      // not of length 1.
      const Vector from = view->ScreenToWorld(x, y, 0), way = view->ScreenToWorld(x, y, 1) - from;
      Float32 pixel[4] = {};
      for (Int32 i = 0; i < VolumeData::GetObjectCount(call.vd); i++) {
        RayObject const* object = VolumeData::GetObject(call.vd, i);
        Vector normals[4];
        call.vd->GetPhongNormals(object, 0, normals);
        // Cuts the ray with the plane through the object's first point. If that plane lies 500
        // ahead and way advances 1 towards it, the factor is 500 / 1. One normal serves for the
        // whole object, which is enough for a flat square.
        const Vector hit = from + way * (Dot(object->points[0] - from, normals[0]) / Dot(way, normals[0]));
        const Vector offset = hit - object->boundsCenter;
        // The square lies in the plane of x and y, so its bounds are its outline: 100 to either
        // side of the centre. A miss leaves the pixel black with alpha 0.
        if (std::abs(offset.x) > object->boundsRadius.x || std::abs(offset.y) > object->boundsRadius.y) continue;
        Vector colour, direction;
        call.vd->IlluminateAnyPoint(call.vd->GetLight(0), colour, direction, hit, 0);
        // The absolute value lights the square whichever way its normal points.
        const Float cosine = std::abs(Dot(normals[0], direction));
        pixel[0] = Float32(colour.x * cosine), pixel[1] = Float32(colour.y * cosine);
        pixel[2] = Float32(colour.z * cosine), pixel[3] = 1;
      }
      // Misses are written as well, so the whole region is filled.
      buffer->SetLine(x, y, 1, pixel, 32, false);
    }
  }
  return 0;
}
}

TEST_F(RenderTest, PhasesComeInOrderAndTheSceneLivesInside) {
  const DocumentPointer document = Parse(Square);
  std::vector<Bool> hasScene;
  GetTestEngine().execute = [&](VideoPostStruct const& call) {
    hasScene.push_back(call.vd != nullptr);
    EXPECT_NE(call.document, document.get()) << "a copy is rendered";
    // The engine runs on the render's own thread, not on that of the test.
    EXPECT_EQ(GetCurrentThread(), call.thread);
    EXPECT_EQ(call.render->GetInitialVolumeData(0), call.vd);
    return 0;
  };
  AutoAlloc<MultipassBitmap> bitmap(32, 24, ColourMode::RgbaFloat);
  EXPECT_EQ(Render(document.get(), bitmap), RenderResult::Ok);
  EXPECT_EQ(GetTestEngine().calls, WholeRender);
  // Ten calls, phases 1 to 5 opening and then 5 to 1 closing: the scene is there from the opening
  // of 3 to the closing of 3.
  EXPECT_EQ(hasScene, (std::vector<Bool>{0, 0, 1, 1, 1, 1, 1, 1, 0, 0}));
}

TEST_F(RenderTest, MeshAndLightReachTheFile) {
  const DocumentPointer document = Parse(Square);
  // Nothing in this test creates the folder sub, so the picture can be loaded back only if saving
  // has made it.
  const std::string file = MakeTestFolder() + "/sub/picture.png";
  BaseContainer& settings = *document->GetActiveRenderData()->GetDataInstance();
  settings.SetBool(5076, true);
  settings.SetFilename(5041, file.c_str());
  settings.SetInt32(5033, 9001);
  GetTestEngine().execute = [](VideoPostStruct const& call) { return call.vd ? CastRays(call) : 0; };

  AutoAlloc<BaseBitmap> bitmap;
  bitmap->Init(32, 24);
  ASSERT_EQ(Render(document.get(), bitmap, RENDERFLAGS::ExternalRender), RenderResult::Ok);
  AutoAlloc<BaseBitmap> saved;
  ASSERT_EQ(saved->Init(Filename(file.c_str())), 1);
  for (BaseBitmap const* image : {&*static_cast<BaseBitmap*>(bitmap), &*static_cast<BaseBitmap*>(saved)}) {
    Int32 r, g, b;
    image->GetPixel(16, 12, r, g, b);
    // At the centre the light falls almost straight on the square, so its colour 1, 0.5, 0.25
    // times 255 gives about 255, 128 and 64.
    EXPECT_NEAR(r, 255, 2);
    EXPECT_NEAR(g, 128, 2);
    EXPECT_NEAR(b, 64, 2);
    image->GetPixel(0, 0, r, g, b);
    EXPECT_EQ(r + g + b, 0) << "beside the square";
  }
}

TEST_F(RenderTest, ACommandRendersIntoTheViewWhatTheViewShows) {
  BaseDocument* document = Parse(Square).release();
  InsertDocument(document);
  SetActiveDocument(document);
  // The view is wider than the picture: the camera spans 53 of its 80 pixels, the square 21 of them.
  BaseDraw* const view = document->GetActiveView();
  view->Resize(80, 40);
  Host::Get()->Pump();
  GetTestEngine().execute = [](VideoPostStruct const& call) { return call.vd ? CastRays(call) : 0; };
  ASSERT_TRUE(CallCommand(HostCommand::RenderView));
  EXPECT_TRUE(CheckIsRunning(2));
  EXPECT_FALSE(CheckIsRunning(3));
  EXPECT_FALSE(StartEditorRender(document)) << "one at a time";
  ASSERT_TRUE(WaitForRender(60000));
  // The square covers about 10.5 pixels on either side of the middle at 40, so from 29.5 to 50.5:
  // 31 and 49 lie just inside, 27 and 53 just outside.
  for (auto const& [x, isLit] :
       {std::pair(27, false), std::pair(31, true), std::pair(49, true), std::pair(53, false)}) {
    Int32 r, g, b;
    view->GetImage()->GetPixel(x, 20, r, g, b);
    EXPECT_EQ(r > 200, isLit) << x;
  }

  // Also a part of it, by command the same part again, or again after each change.
  auto const expectPart = [&](char const* what) {
    SCOPED_TRACE(what);
    ASSERT_TRUE(WaitForRender(60000));
    ASSERT_TRUE(view->ShowsRendered());
    // The part reaches from x 35 to 45. The points 33 and 47 lie on the square too, so they would
    // be bright if more than the part were rendered.
    for (const auto& [x, isLit] :
         {std::pair(33, false), std::pair(37, true), std::pair(43, true), std::pair(47, false)}) {
      Int32 r, g, b;
      view->GetImage()->GetPixel(x, 20, r, g, b);
      EXPECT_EQ(r > 200, isLit) << x;
    }
  };
  const ViewPart part{35, 5, 45, 35};
  ASSERT_TRUE(StartEditorRender(document, &part));
  expectPart("called");
  // An update takes the rendered picture off the view, so what is found next comes from the
  // command, which is given no part and must remember the last one.
  UpdateDocument(document);
  ASSERT_TRUE(CallCommand(HostCommand::RenderRegion));
  expectPart("by command");
  ASSERT_TRUE(CallCommand(HostCommand::InteractiveRegion));
  expectPart("interactive");
  UpdateDocument(document);
  EXPECT_FALSE(view->ShowsRendered());
  // Nothing here starts this render but the change itself, so the test waits for the picture to be
  // shown and not merely until no render runs.
  ASSERT_TRUE(Host::Get()->PumpUntil([&] { return view->ShowsRendered() && !CheckIsRunning(2); }, 60000));
  expectPart("after a change");
  // The second call switches the repetition off, so that the updates below start no renders of
  // their own.
  ASSERT_TRUE(CallCommand(HostCommand::InteractiveRegion));
  UpdateDocument(document);

  // An edit ends it: the view shows the scene as it is now.
  GetTestEngine().execute = [](VideoPostStruct const& call) {
    while (!call.thread->TestBreak()) GeSleep(1);
    // Returns 0 although it was broken, so the engine's result cannot be the reason why the view
    // does not show this picture.
    return 0;
  };
  ASSERT_TRUE(StartEditorRender(document));
  UpdateDocument(document);
  ASSERT_TRUE(WaitForRender(60000));
  EXPECT_FALSE(view->ShowsRendered());

  // It ends with the host's other threads, and may outlive its document.
  ASSERT_TRUE(StartEditorRender(document));
  KillDocument(document);
  // The engine returns only after a break, which the stop brings. The document is gone by now and
  // must not be touched.
  StopAllThreads();
  EXPECT_FALSE(CheckIsRunning(2));
}

TEST_F(RenderTest, AfterAFailureEverythingOpenedIsClosed) {
  // Where the engine fails, what it returns there, which must also be the result of the render,
  // and the calls expected up to the end.
  struct Case {
    Int32 phase;
    Bool open;
    Int32 result;
    std::vector<std::string> calls;
  };
  // A phase that fails while opening is closed all the same: with a failure at 3, phases 3, 2 and
  // 1 close, and 4 and 5 are not opened. A failure at the closing of 5 comes when all are open, so
  // the list is whole.
  const Case cases[] = {
      {1, true, 1, {"start", "buffers", "1 open", "1 close", "end"}},
      {3, true, 2, {"start", "buffers", "1 open", "2 open", "3 open", "3 close", "2 close", "1 close", "end"}},
      {5, false, 6, WholeRender}};
  const DocumentPointer document = Parse(Square);
  AutoAlloc<MultipassBitmap> bitmap(32, 24, ColourMode::RgbaFloat);
  for (Case const& test : cases) {
    GetTestEngine().calls.clear();
    GetTestEngine().execute = [&](VideoPostStruct const& call) {
      return call.phase == test.phase && call.open == test.open ? test.result : 0;
    };
    EXPECT_EQ(Render(document.get(), bitmap), test.result);
    EXPECT_EQ(GetTestEngine().calls, test.calls);
  }

  GetTestEngine().execute = [](VideoPostStruct const& call) -> Int32 {
    // An exception does not leave the render: it becomes the result Failed and one line in the
    // console.
    if (call.phase == 4 && call.open) throw std::runtime_error("no licence");
    return 0;
  };
  EXPECT_EQ(Render(document.get(), bitmap), RenderResult::Failed);
  EXPECT_EQ(GetConsole().size(), 1u);

  // A post that did without memory: its picture may lack something.
  ClearConsole();
  GetTestEngine().execute = [](VideoPostStruct const& call) -> Int32 {
    if (call.phase != 4 || !call.open) return 0;
    // Makes the allocation in the next line fail. The engine still returns 0, so only the noticed
    // lack of memory can turn the result into Failed.
    HostFailAllocation(0);
    HostFree(HostAlloc(1));
    return 0;
  };
  EXPECT_EQ(Render(document.get(), bitmap), RenderResult::Failed);
  EXPECT_EQ(GetConsole().size(), 1u);

  // A generator that finds none would be missing in the picture.
  GetTestEngine().execute = nullptr;
  const DocumentPointer fence = Parse(R"({ "cinema": 1,
    "objects": [ { "type": 5150, "children": [ { "type": 5159 } ] } ] })");
  // Without a clone the render uses this very document, with what ExecutePasses could not build
  // for lack of memory. Once memory is back, the same document renders well.
  const RENDERFLAGS flags = RENDERFLAGS::PreviewRender | RENDERFLAGS::NoDocumentClone;
  HostSetFreeMemory(0);
  fence->ExecutePasses(nullptr, true, true, true, {});
  EXPECT_EQ(Render(fence.get(), bitmap, flags), RenderResult::Failed);
  HostSetFreeMemory(-1);
  EXPECT_EQ(Render(fence.get(), bitmap, flags), RenderResult::Ok);
}

TEST_F(RenderTest, EndsWhenAskedFromOutsideOrInside) {
  const DocumentPointer document = Parse(Square);
  AutoAlloc<MultipassBitmap> bitmap(32, 24, ColourMode::RgbaFloat);
  GetTestEngine().execute = [](VideoPostStruct const& call) {
    // End must not wait here: the engine runs on this very thread and would wait for itself.
    if (call.phase == 5 && call.open) call.thread->End(false);
    return 0;
  };
  EXPECT_EQ(Render(document.get(), bitmap), RenderResult::UserBreak);
  GetTestEngine().execute = [](VideoPostStruct const& call) {
    // The result given here becomes that of the whole render, although the engine itself returns
    // 0.
    if (call.phase == 5 && !call.open) call.vd->EndHostRender(RenderResult::Failed);
    return 0;
  };
  EXPECT_EQ(Render(document.get(), bitmap), RenderResult::Failed);
}

TEST_F(RenderTest, ARangeBecomesNumberedFilesAndASavedPictureThatIsLostIsAFailure) {
  const DocumentPointer document = Parse(Square);
  const std::string folder = MakeTestFolder();
  BaseContainer& settings = *document->GetActiveRenderData()->GetDataInstance();
  settings.SetInt32(5016, 0);
  // From frame 2 to frame 6 at 25 a second, in the steps of 2 set below, makes three pictures: 2,
  // 4 and 6.
  settings.SetTime(5017, BaseTime(2, 25));
  settings.SetTime(5018, BaseTime(6, 25));
  document->SetFps(25);  // which counts as long as the settings name no other
  settings.SetInt32(5081, 2);
  settings.SetBool(5076, true);
  settings.SetFilename(5041, (folder + "/film.png").c_str());
  settings.SetInt32(5033, 9001);
  // Passes go beside it, each in its own file.
  for (Int32 kind : {1, 12}) {
    MultipassEntry* entry = MultipassEntry::Alloc();
    entry->GetDataInstance()->SetInt32(1000, kind);
    document->GetActiveRenderData()->InsertMultipass(entry);
  }
  settings.SetBool(5202, true);
  settings.SetBool(5200, true);
  settings.SetFilename(5206, (folder + "/pass").c_str());
  settings.SetBool(5210, true);

  std::vector<Float> times, progress;
  Int32 depth = 0;
  // The word struct is needed, as the fixture's method Render hides the type of the same name.
  GetTestEngine().allocateBuffers = [&](struct Render* render) {
    // The returned number is needed to find the buffer again in execute. The slash in the name
    // becomes an underscore in the file name, as in pass_Depth_Z_0004.exr.
    depth = render->AllocateBufferFX(111, "Depth/Z", 32, true);
  };
  GetTestEngine().execute = [&](VideoPostStruct const& call) {
    if (call.phase != RenderPhase::Inner || call.open) return 0;
    times.push_back(call.document->GetTime().Get() * 25);
    EXPECT_TRUE(call.render->GetBuffer(111, depth));
    // The settings ask for 32, but the bitmap is 4 wide, and its size is what the engine gets.
    EXPECT_EQ(call.render->GetRenderData().GetInt32(5008), 4);
    call.vd->StatusSetBar(0.5);
    return 0;
  };
  auto const note = [](Float done, void* user) { static_cast<std::vector<Float>*>(user)->push_back(done); };
  AutoAlloc<MultipassBitmap> bitmap(4, 4, ColourMode::RgbaFloat);
  EXPECT_EQ(RenderDocument(document.get(), settings, note, &progress, bitmap, RENDERFLAGS::ExternalRender, nullptr), 0);
  EXPECT_EQ(times, (std::vector<Float>{2, 4, 6}));
  // One report for each of the three frames, passed on as the engine gave it and not scaled to the
  // whole range.
  EXPECT_EQ(progress, (std::vector<Float>{0.5, 0.5, 0.5}));
  for (char const* name : {"film_0002.png", "film_0006.png", "pass_Depth_Z_0004.exr", "pass_Image_0004.exr"}) {
    EXPECT_TRUE(fs::exists(folder + "/" + name)) << name;
  }
  // Three frames with three files each, the picture and the passes Depth_Z and Image: 3 * 3 = 9.
  EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 9);

  settings.SetFilename(5041, "/proc/film.png");
  // Gives the render a place for the picture when its own folder takes none. The name gets _1
  // because film_0002.png is there from the first run, and the result is still Failed.
  document->SetDocumentPath(folder.c_str());
  EXPECT_EQ(RenderDocument(document.get(), settings, nullptr, nullptr, bitmap, RENDERFLAGS::ExternalRender, nullptr),
            RenderResult::Failed);
  EXPECT_TRUE(fs::exists(folder + "/film_0002_1.png")) << "beside the document, and beside the picture that is there";
}

TEST_F(RenderTest, BreaksAtAnyMoment) {
  struct Caller final : C4DThread {
    // Waits for the thread before the members that Main uses are destroyed.
    ~Caller() override { End(true); }
    void Main() override { result = run(); }
    std::function<Int32()> run;
    std::atomic<Int32> result = -1;
  };
  const DocumentPointer document = Parse(Square);
  GetTestEngine().execute = [](VideoPostStruct const& call) {
    if (call.vd) call.vd->StatusSetText("phase");
    // Ten phase calls of up to five sleeps of 1 ms make a render of about 50 ms, which the waits
    // from 0 to 57 below cut at different moments.
    for (Int32 i = 0; i < 5 && !call.thread->TestBreak(); i++) GeSleep(1);
    return call.thread->TestBreak() ? 6 : 0;
  };
  for (Int32 wait = 0; wait < 60; wait += 3) {
    // Declared before caller and so destroyed after it: the thread cannot outlive the picture it
    // renders into.
    AutoAlloc<BaseBitmap> bitmap;
    bitmap->Init(32, 24);
    Caller caller;
    caller.run = [&] { return Render(document.get(), bitmap, RENDERFLAGS::PreviewRender, &caller); };
    GetTestEngine().calls.clear();
    ASSERT_TRUE(caller.Start());
    GeSleep(wait);
    // Waits until Main has returned; only then may the result and the calls be read without a
    // race.
    caller.End(true);
    // Both are right: a long wait may let the render finish before the break comes.
    EXPECT_TRUE(caller.result == RenderResult::UserBreak || caller.result == RenderResult::Ok) << caller.result;
    auto const& calls = GetTestEngine().calls;
    auto const count = [&](char const* what) {
      return std::count_if(calls.begin(), calls.end(), [&](auto& call) { return call.find(what) != call.npos; });
    };
    // Wherever the break fell, what was opened must have been closed, and the engine must have got
    // its end even after a wait of 0.
    EXPECT_EQ(count("open"), count("close"));
    EXPECT_EQ(calls.back(), "end");
  }
}
