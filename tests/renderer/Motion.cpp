// Motion blur evaluates a copy of the document.
#include <unordered_set>

#include "RenderTest.h"
#include "cinema/NodeRegistry.h"
#include "cinema/TagData.h"
#include "renderer/AnimationPool.h"
#include "renderer/RayObjectHasher.h"
#include "renderer/RenderParameters.h"
#include "renderer/utils/CameraHandler.h"

using namespace Kestal::Nubrix;

TEST_F(RenderTest, ObjectsHaveTheSameHashAndPlaceInACopy) {
  open(R"({ "type": 5103, "id": "cam" },
    { "id": "ball", "type": 5160, "pos": [1, 2, 3], "rot": [0.1, 0.2, 0.3] },
    { "id": "rows", "type": 5150, "rot": [0.3, 0.2, 0.1], "children": [
      { "type": 5150, "pos": [3, 1, 4], "children": [ { "type": 5159, "scale": [1.1, 1.2, 1.3] }, { "type": 5160 } ] } ] },
    { "id": "shown again", "type": 5126, "pos": [9, 8, 7], "params": { "1001": { "link": "rows" }, "1002": 1 } },
    { "type": 5150, "rot": [1, 2, 3], "children": [
      { "type": 5126, "pos": [5, 5, 5], "params": { "1001": { "link": "shown again" }, "1002": 1 } } ] },
    { "type": 1018544, "params": { "1025": 1 }, "rot": [0.5, 0, 0], "children": [ { "type": 5159, "pos": [1, 0, 0] } ] },
    { "type": 1018544, "params": { "1025": 2 }, "rot": [0.6, 0, 0], "children": [ { "type": 5159 } ] },
    { "type": 5126, "name": "swarm", "params": { "1001": { "link": "ball" }, "1002": 2 } })");
  // Set after parsing, as the JSON gives the swarm no places. The second is stretched as well as
  // moved, so its matrix is more than an offset.
  static_cast<InstanceObject*>(document->FindObject("swarm"))
      ->SetInstances({MatrixMove({1, 0, 0}), MatrixMove({2, 0, 0}) * MatrixScale({2, 1, 1})}, {});

  prepare([&](RenderSession& session) {
    BaseDocument* copy = document->GetClone(COPYFLAGS::NoPreview);
    // Builds the caches of the copy, in which the objects made by generators and instances are
    // found.
    copy->ExecutePasses(nullptr, true, true, true, BUILDFLAGS::ExternalRenderer);
    std::unordered_set<Kestal::Hash> hashes;
    // Counts along with the walk: the n-th object visited in the copy must be the n-th of the
    // render, or movements would go to the wrong object.
    int handle = 0;
    RayObjectHasher().forEachObject(*copy, [&](Kestal::Hash hash, BaseObject& object, Matrix const& toWorld) {
      SCOPED_TRACE(handle);
      ASSERT_TRUE(session.frameData.hasRayObject({handle}));
      ManualRayObject const& rendered = session.frameData.getRayObject({handle++});
      EXPECT_EQ(rendered.getHash(), hash);
      // Compared exactly, as the copy has to come to the same matrix by the same steps.
      EXPECT_TRUE(rendered.getRayObject()->transformation == toWorld * object.GetMg());
      // Inserting fails for a hash that was there before, so this also proves that no two objects
      // share one.
      EXPECT_TRUE(hashes.insert(hash).second) << "another object has it, too";
    });
    EXPECT_EQ(handle, session.frameData.getObjects().size());
    // Keeps the test from passing on a walk that hardly finds anything.
    EXPECT_GT(handle, 60);
    BaseDocument::Free(copy);
  });
}

TEST_F(RenderTest, InteractiveRendersKeepTheCopyWhenAsked) {
  open(R"({ "type": 5103, "id": "cam", "name": "eye" }, { "type": 5159 })");
  prepare([&](RenderSession& session) {
    struct {
      bool isBlurred, keepsCopy;
    } constexpr CASES[] = {{false, true}, {true, false}, {true, true}};
    // A pool of its own for each case, so that no copy is left over from the one before.
    for (auto const& [isBlurred, keepsCopy] : CASES) {
      session.frameData.settings->SetBool(RenderParameters::InteractiveMotionBlur, isBlurred);
      session.frameData.settings->SetBool(RenderParameters::InteractiveMotionCopy, keepsCopy);
      MotionBlurProperties settings;
      settings.cameraBlur = settings.geometryBlur = true;
      settings.segments = 2;
      AnimationPool pool;
      pool.initializeFrame(session.frameData, settings, true);
      EXPECT_EQ(pool.fillAnimationData(session.frameData, session.cameraHandler), RenderResult::Ok);
      // Two segments have three ends, hence three samples; without blur there are none.
      EXPECT_EQ(session.core->getScene().getCameraData().position.get().samples.size(), isBlurred ? 3 : 0);
      auto const kept = pool.getDocumentToUpdate();
      // The copy is kept only when it is both needed for blur and asked for, which is the last
      // case alone.
      ASSERT_EQ(kept.has_value(), isBlurred && keepsCopy);
      if (kept) {
        // The kept copy is of use for updates only if its records lead from the user's nodes to
        // its own.
        EXPECT_EQ(kept->links.records.forward[document->FindObject("eye")], kept->document.FindObject("eye"));
      }
    }
  });
}

// They count on it: each step builds on the one before.
TEST_F(RenderTest, SimulationsAreLedFrameByFrameToWhereTheShutterOpens) {
  constexpr Int32 SIMULATION = 2099000001, RANGE = 5016, MANUAL = 0, FIRST = 5017, LAST = 5018;
  constexpr int FPS = 30, FRAME = 6;
  // Static because a local class cannot reach the ordinary variables of the function around it.
  // Keyed by document, to tell the steps of the copy from those of the user's.
  static std::map<BaseDocument*, std::vector<double>> frames;
  class Simulation : public TagData {
    EXECUTIONRESULT Execute(BaseTag*, BaseDocument* document, BaseObject*, BaseThread*, Int32,
                            EXECUTIONFLAGS) override {
      frames[document].push_back(document->GetTime().Get() * FPS);
      return EXECUTIONRESULT::Ok;
    }
  };
  // Has to come before the scene is opened, which already makes a tag of this type.
  RegisterNodeType(
      {.type = SIMULATION, .base = NodeType::Tag, .name = "Steps", .alloc = [] { return new Simulation; }});
  open(R"({ "type": 5103, "id": "cam" }, { "type": 5159, "tags": [{ "type": 2099000001 }] })");
  BaseContainer& range = *document->GetActiveRenderData()->GetDataInstance();
  range.SetInt32(RANGE, MANUAL);
  // First and last are the same, so that only frame 6 is rendered.
  for (Int32 const id : {FIRST, LAST}) range.SetTime(id, BaseTime(FRAME, FPS));
  getVideoPost()->GetDataInstance()->SetBool(RenderParameters::ObjectBlur, true);
  // One start lies before the rendered frame and one after it, from where the simulation has to go
  // back.
  for (int const present : {0, 9}) {
    SCOPED_TRACE(present);
    document->SetTime(BaseTime(present, FPS));
    frames.clear();
    prepare([](RenderSession&) {});
    // The user's document may have been evaluated as well; its steps are of no interest here.
    frames.erase(document);
    ASSERT_EQ(frames.size(), 1) << "the copy that shows movements";
    std::vector<double> const& steps = frames.begin()->second;
    // From 0 the first step may reach frame 1 at most. From 9 the walk starts anew, so its first
    // step is the reference, and the next check wants it before frame 6.
    double last = present < FRAME ? present : std::round(steps[0]);  // it cannot go back but to a whole frame
    EXPECT_LT(last, FRAME);
    for (double const frame : steps) {
      // Shorter steps are fine, as between the samples of the shutter; the thousandth is for
      // rounding of the time.
      EXPECT_LE(frame - last, 1.001) << last;
      last = frame;
    }
    EXPECT_NEAR(steps[0], std::round(steps[0]), 0.001);
    // The steps have to pass frame 6 itself, as the movement is sampled beyond it.
    EXPECT_GT(last, FRAME);
  }
}
