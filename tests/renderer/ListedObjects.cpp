// By which object of the document lists, passes and tags know what a render shows: in generators, and by way of
// instances. `bench_Pairs` compares the pictures.
#include <functional>
#include <set>

#include "InteractiveTest.h"
#include "cinema/BaseMaterial.h"
#include "cinema/CustomData.h"
#include "materials/NubrixMaterialParameters.h"
#include "materials/utils/MaterialRayVisibility.h"
#include "nubrixcore/LightShader.h"
#include "plugin/PluginIds.h"

using namespace Kestal::Nubrix;

namespace {

class ListedObjects : public InteractiveTest {
 protected:
  // Both kinds of renders, once their scene is ready.
  void expectInRenders(std::string const& objects, std::function<void(RenderFrameData&)> const& check) {
    // The camera goes first with a comma after it, so `objects` must hold at least one node.
    std::string const all = R"({ "type": 5103, "id": "cam", "pos": [0, 0, -500] }, )" + objects;
    {
      SCOPED_TRACE("final");
      open(all);
      prepare([&](RenderSession& session) { check(session.frameData); });
      BaseDocument::Free(document);
      // Switched off before the interactive part, which waits for a picture.
      Kestal::Nubrix::Testing::recordOnly(false);
    }
    SCOPED_TRACE("interactive");
    start(all);
    ASSERT_TRUE(waitForPicture());
    // Has to come before stop(), as it reads the session that is still running.
    check(Interface::getSession()->frameData);
    stop();
    KillDocument(document);
  }
  static std::string getName(void const* source) {
    // A missing source becomes a name of its own, so it shows up as a difference in the set
    // instead of being passed over.
    return source ? static_cast<BaseObject const*>(source)->GetName().ToUtf8() : "nothing";
  }
  // What the core knows the objects and lights by.
  static std::set<std::string> findSources(RenderFrameData& frame) {
    // A set, since one generator or instance can stand behind several rendered objects and should
    // count once.
    std::set<std::string> names;
    for (auto const& [handle, object] : frame.getObjects())
      if (IInstance const* const instance = object.getInstance()) names.insert(getName(instance->getSource().pointer));
    // A light is known either by an instance or by a shader, so both are asked. One that has
    // neither adds nothing.
    for (auto const& [handle, light] : frame.getLights())
      if (IInstance const* const instance = light.getNubrixInstance())
        names.insert(getName(instance->getSource().pointer));
      else if (ILightShader const* const shader = light.getNubrixShader())
        names.insert(getName(shader->getSource().pointer));
    return names;
  }
};

// Keeps the original itself out of the picture, so that what is found can only come from instances
// of it.
std::string hide(std::string const& original) {
  return R"({ "type": 5140, "name": "hidden", "renderMode": 1, "children": [)" + original + "] }";
}
// The original is given by its id. Whatever is passed as `more` continues the JSON object and so
// must begin with a comma.
std::string instance(std::string const& name, std::string const& original, std::string const& more = "") {
  return R"({ "type": 5126, "id": ")" + name + R"(", "params": { "1002": 1, "1001": { "link": ")" + original +
         "\" } }" + more + " }";
}
// The id is the same for each type, so that tests can look for "generator" whatever made the
// object. The params are the inside of a JSON object and may be empty.
std::string generator(char const* type, std::string const& params, std::string const& child) {
  return R"({ "type": )" + std::string(type) + R"(, "id": "generator", "params": { )" + params + " }, \"children\": [" +
         child + "] }";
}

}

TEST_F(ListedObjects, AreKnownByWhatStandsInTheDocument) {
  std::string const box = R"({ "type": 5159, "id": "box" })",
                    ball = R"({ "type": 5160, "id": "ball", "params": { "1113": true } })";
  std::string const lamps[] = {
      R"({ "type": 1032104, "id": "lamp" })",
      R"({ "type": 5102, "id": "lamp" })",
      R"({ "type": 5102, "id": "lamp", "params": { "90002": 8 } })",
      R"({ "type": 5102, "id": "lamp", "params": { "90002": 4 } })",
      R"({ "type": 5102, "id": "lamp", "tags": [{ "type": 1020441, "params": { "1095": 0 } }] })",
      R"({ "type": 5102, "id": "lamp", "tags": [{ "type": 1020441, "params": { "1095": 3 } }] })"};
  struct Case {
    std::string objects;
    std::set<std::string> sources;
  };
  // What counts is the outermost thing that stands visibly in the document: "outer" and not the
  // "inner" it shows, "copy" and not the box and ball of its group, "generator" even for an
  // instance inside it. An original that is visible itself is listed next to its instance.
  std::vector<Case> cases{
      {hide(box) + ", " + instance("first", "box") + ", " + instance("second", "box"), {"first", "second"}},
      {box + ", " + instance("copy", "box"), {"box", "copy"}},
      {hide(R"({ "type": 5140, "id": "group", "children": [)" + box + ", " + ball + "] }") + ", " +
           instance("copy", "group"),
       {"copy"}},
      {hide(box + ", " + instance("inner", "box")) + ", " + instance("outer", "inner"), {"outer"}},
      {hide(box) + R"(, { "type": 5126, "id": "many", "params": { "1002": 2, "1001": { "link": "box" } }, "instances": [
           [[0, 0, 0], [1, 0, 0], [0, 1, 0], [0, 0, 1]], [[9, 0, 0], [1, 0, 0], [0, 1, 0], [0, 0, 1]]] })",
       {"many"}},
      {hide(box) + ", " + generator("5150", "", instance("inner", "box")), {"generator"}},
      {generator("1018544", R"("1025": 1)", ball), {"generator"}},
  };
  // Each of the six lamps is tried inside a generator and through two instances. With the seven
  // cases above that makes 19, each rendered both ways.
  for (std::string const& lamp : lamps) {
    cases.push_back({generator("5150", "", lamp), {"generator"}});
    cases.push_back(
        {hide(lamp) + ", " + instance("first", "lamp") + ", " + instance("second", "lamp"), {"first", "second"}});
  }
  for (auto const& [objects, sources] : cases) {
    SCOPED_TRACE(objects);
    // The check has run by the time expectInRenders returns, so it may refer to the variables of
    // this loop.
    expectInRenders(objects, [&](RenderFrameData& frame) { EXPECT_EQ(findSources(frame), sources); });
  }
}

TEST_F(ListedObjects, WearTheMaterialThatReplacesTheirs) {
  constexpr int SIZE = 16;
  std::string const ball = R"({ "type": 5160, "id": "ball", "params": { "1113": true } })";
  // In the third scene the instance bears the id "generator", so the lookup below works for all
  // three.
  for (std::string const& objects : {generator("5150", "", ball), generator("1018544", R"("1025": 1)", ball),
                                     hide(ball) + ", " + instance("generator", "ball")}) {
    SCOPED_TRACE(objects);
    open(R"({ "type": 5103, "id": "cam", "pos": [0, 0, -500] }, { "type": 5102, "pos": [0, 0, -500] }, )" + objects);
    BaseMaterial* const red = BaseMaterial::Alloc(MaterialType::General);
    red->GetDataInstance()->SetVector(GeneralMaterial::Diffuse.color, {1, 0, 0});
    document->InsertMaterial(red);
    InExcludeData listed;
    // The list names the generator or instance, not the ball that the rays hit. The override must
    // find its way from one to the other.
    listed.InsertObject(document->FindObject("generator"), 0);
    BaseContainer& settings = *getVideoPost()->GetDataInstance();
    settings.SetBool(RenderParameters::OverrideOn, true);
    settings.SetLink(RenderParameters::OverrideMaterial, red);
    settings.SetInt32(RenderParameters::OverrideMode, 0);
    settings.SetData(RenderParameters::OverrideList, GeData(InExcludeData::ID, listed));
    AutoAlloc<MultipassBitmap> bitmap(SIZE, SIZE, ColourMode::RgbaFloat);
    ASSERT_EQ(render(bitmap), RenderResult::Ok);
    Float32 row[4 * SIZE];
    bitmap->GetLine(0, SIZE / 2, SIZE, row);
    // Four floats make a pixel, so the middle one, pixel 8 of 16, begins at float 32 of 64.
    Float32 const* const middle = row + 4 * (SIZE / 2);
    EXPECT_GT(middle[0], 0.1f);
    // Green is measured against red, so the brightness of the light does not matter. The check
    // before it makes sure that the ball is lit at all.
    EXPECT_LT(middle[1], 0.1f * middle[0]);
  }
}

// The original's own tag comes first, then that of the instance or above it, and at last what is above the original.
TEST_F(ListedObjects, WearTheTagsOfTheirInstances) {
  // Each tag hides it from another kind of ray: others, reflections, refractions, the camera.
  auto const tag = [](int type, int off) {
    return R"("tags": [{ "type": )" + std::to_string(type) + R"(, "params": { ")" + std::to_string(off) +
           R"(": false } }])";
  };
  // Place i of `off` is the parameter that the tag at place i switches off. Its order is also that
  // of `MaterialRayVisibility::visible`.
  struct Kind {
    int type;
    int off[4];
  };
  for (Kind const& kind : {Kind{1036017, {15040, 15020, 15030, 15010}}, Kind{5637, {1017, 1128, 1129, 1002}}})
    for (int first = 0; first < 4; ++first) {
      SCOPED_TRACE(std::to_string(kind.type) + " from place " + std::to_string(first));
      auto const tagAt = [&](int place) {
        // The comma in front lets the result be appended to a JSON object that is still open, and
        // an absent tag leaves nothing behind.
        return place < first ? std::string() : ", " + tag(kind.type, kind.off[place]);
      };
      std::string const original = R"({ "type": 5159, "id": "box")" + tagAt(0) + " }";
      // Place 3 goes to the hidden parent of the original, place 1 to the instance and place 2 to
      // the parent of the instance.
      expectInRenders(R"({ "type": 5140, "renderMode": 1, "children": [)" + original + "]" + tagAt(3) +
                          R"( }, { "type": 5140, "children": [)" + instance("copy", "box", tagAt(1)) + "]" + tagAt(2) +
                          " }",
                      [&](RenderFrameData& frame) {
                        for (auto const& [handle, object] : frame.getObjects()) {
                          // Objects that come from no instance do not bear on this.
                          if (!object.getInstance()) continue;
                          MaterialRayVisibility const seen(*object.getRayObject());
                          for (int ray = 0; ray < 4; ++ray) EXPECT_EQ(seen.visible[ray], ray != first) << ray;
                        }
                      });
    }
}
