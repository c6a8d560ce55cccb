/*
 * These tests put the renderer's sun into a document, alter it through parameters, rotation, tags
 * or reading, and check both its container and the Sun converted for the core. The fixture keeps
 * one document and one sun for each test; steps inside a test build on the state that earlier
 * steps left. The last test replaces that document in each round and fetches its sun anew.
 */
#include <numbers>

#include "cinema/BaseDocument.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/CustomData.h"
#include "cinema/DocumentFile.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "conversion/scene/Environment.h"
#include "kestal/MainThread.h"
#include "lights/NubrixSun.h"
#include "lights/SunCandidates.h"
#include "lights/SunParameters.h"
#include "support/RunningPlugin.h"

using namespace Kestal;
using namespace Kestal::Nubrix;
using namespace SunParameter;

static constexpr double PI = std::numbers::pi;

static void expectNear(::Vector const& a, ::Vector const& b) {
  EXPECT_LT((a - b).GetLength(), 1e-6) << a.x << " " << a.y << " " << a.z << ", not " << b.x << " " << b.y << " "
                                       << b.z;
}

class Suns : public RunningPlugin {
 protected:
  void SetUp() override {
    RunningPlugin::SetUp();
    document = BaseDocument::Alloc();
    sun = add(NubrixSun::PLUGIN_ID);
  }
  void TearDown() override {
    BaseDocument::Free(document);
    RunningPlugin::TearDown();
  }
  // The document owns the object once it is inserted, so tests free only what they have removed
  // again.
  BaseObject* add(Int32 type, BaseObject* parent = nullptr) {
    BaseObject* const object = BaseObject::Alloc(type);
    document->InsertObject(object, parent, nullptr);
    return object;
  }
  // Reads the container directly, past GetParameter, so the tests see what is really stored.
  BaseContainer& get() { return *sun->GetDataInstance(); }
  Sun getCoreSun(BaseObject* object) {
    Sun data;
    Conversion::Environment::sunData(*object, data);
    return data;
  }

  BaseDocument* document = nullptr;
  BaseObject* sun = nullptr;
};

// The cases run on one sun without a reset: "elevation" expects the azimuth PI / 2 that "azimuth"
// set. The direction is (-sin a cos e, sin e, cos a cos e), so a = PI / 2 and e = PI / 6 give
// (-sqrt(0.75), 0.5, 0). A given direction is normalized, and straight up, where it says nothing
// about the azimuth, the azimuth becomes 0. The heading is the azimuth minus PI, the pitch the
// negative elevation.
TEST_F(Suns, AnglesDirectionAndRotationSayTheSame) {
  constexpr Int32 ROTATION = 904;
  double const half = std::sqrt(0.5);
  struct {
    char const* what;
    Int32 id;
    GeData value;
    double azimuth, elevation;
    ::Vector direction;
  } const CASES[] = {
      {"new", Enabled, true, 0, PI / 4, {0, half, half}},
      {"azimuth", Azimuth, PI / 2, PI / 2, PI / 4, {-half, half, 0}},
      {"elevation", Elevation, PI / 6, PI / 2, PI / 6, {-std::sqrt(0.75), 0.5, 0}},
      {"direction", Direction, ::Vector(2, 2, 0), PI * 1.5, PI / 4, {half, half, 0}},
      {"overhead", Direction, ::Vector(0, 3, 0), 0, PI / 2, {0, 1, 0}},
      {"rotation", ROTATION, ::Vector(-PI / 2, -PI / 4, 0), PI / 2, PI / 4, {-half, half, 0}},
  };
  for (auto const& c : CASES) {
    SCOPED_TRACE(c.what);
    sun->SetParameter(c.id, c.value);
    EXPECT_NEAR(get().GetFloat(Azimuth), c.azimuth, 1e-6);
    EXPECT_NEAR(get().GetFloat(Elevation), c.elevation, 1e-6);
    expectNear(get().GetVector(Direction), c.direction);
    // The object's z axis points the way the light falls, hence the minus.
    expectNear(-sun->GetMl().zAxis, c.direction);
    Dir const inCore = getCoreSun(sun).dirToSun.get();
    expectNear({inCore.x, inCore.y, inCore.z}, c.direction);
  }
  sun->SetParameter(Direction, ::Vector(0, -1, 1));
  expectNear(get().GetVector(Direction), {0, 0, 1});  // a direction ends at the horizon
  // A sun has no size to scale, so the scale stays at 1.
  sun->SetParameter(905, ::Vector(3, 3, 3));
  EXPECT_EQ(sun->GetAbsScale(), ::Vector(1, 1, 1));
}

// The host's sun tag turns the object and tells nobody.
TEST_F(Suns, FollowTheHostsSunTag) {
  BaseTag* const tag = sun->MakeTag(NodeType::SunTag);
  tag->GetDataInstance()->SetData(1000998, GeData(1009369, PriorityData()));
  // These setters go past SetParameter, so the stored direction is still the old one until the
  // passes run. They bring it in line with the rotation and move the sun back to the origin.
  sun->SetAbsRot({-PI / 2, -PI / 6, 0});
  sun->SetAbsPos({10, 20, 30});
  ASSERT_TRUE(document->ExecutePasses(nullptr, true, true, true, {}));
  expectNear(get().GetVector(Direction), {-std::sqrt(0.75), 0.5, 0});
  EXPECT_EQ(sun->GetAbsPos(), ::Vector());
}

TEST_F(Suns, HaveOneColourModeAtMost) {
  sun->SetParameter(Intensity, 2.0);
  EXPECT_EQ(getCoreSun(sun).colorMode.get(), Sun::ColorMode::realistic);
  EXPECT_EQ(getCoreSun(sun).colorMultiplier.get(), Rgb(2, 2, 2));

  sun->SetParameter(UseRgb, true);
  sun->SetParameter(Color, ::Vector(1, 0.5, 0));
  EXPECT_EQ(getCoreSun(sun).colorMode.get(), Sun::ColorMode::constantWhite);
  // The colour 0.5 is 0.2140 in linear light, and the intensity 2 multiplies it.
  EXPECT_NEAR(getCoreSun(sun).colorMultiplier.get().g, 2 * 0.2140, 1e-3);  // linear

  sun->SetParameter(UseTemperature, true);
  sun->SetParameter(Temperature, 1500.0);
  // Choosing the temperature switches off both other modes.
  EXPECT_FALSE(get().GetBool(UseRgb) || get().GetBool(Realistic));
  Rgb const ember = getCoreSun(sun).colorMultiplier.get();
  EXPECT_FLOAT_EQ(ember.r, 2);
  EXPECT_EQ(ember.b, 0);  // nothing takes light away
}

TEST_F(Suns, ReadOldDocuments) {
  get().SetFloat(Size, 2);
  get().SetFloat(Azimuth, PI);
  // Level 0 stands for the oldest documents: a Size of 2 becomes an Intensity of 4, and the
  // azimuth PI of then is PI / 2 now. The direction is checked only after the main thread's tasks
  // have run.
  EXPECT_TRUE(sun->GetNodeData<NubrixSun>()->Read(sun, nullptr, 0));
  EXPECT_NEAR(get().GetFloat(Intensity), 4, 1e-3);
  EXPECT_FALSE(get().GetBool(FormerColor));
  processMainThreadTasks();
  expectNear(get().GetVector(Direction), {-std::sqrt(0.5), std::sqrt(0.5), 0});

  EXPECT_TRUE(sun->GetNodeData<NubrixSun>()->Read(sun, nullptr, 1));
  EXPECT_TRUE(getCoreSun(sun).legacyColor.get());
  sun->SetParameter(FormerColor, false);
  EXPECT_FALSE(getCoreSun(sun).legacyColor.get());

  // One that is gone before its turn comes.
  BaseObject* shortLived = add(NubrixSun::PLUGIN_ID);
  // Reading leaves a task for the main thread. It must cope with a sun that was freed in the
  // meantime.
  EXPECT_TRUE(shortLived->GetNodeData<NubrixSun>()->Read(shortLived, nullptr, 0));
  shortLived->Remove();
  BaseObject::Free(shortLived);
  processMainThreadTasks();
}

TEST_F(Suns, AreFoundInTheOrderOfTheDocument) {
  constexpr Int32 COLOUR = 90000, BRIGHTNESS = 90001;
  BaseObject* const group = add(Onull);
  BaseObject* const light = add(Olight, group);
  light->MakeTag(NodeType::SunTag);
  light->GetDataInstance()->SetVector(COLOUR, {1, 1, 0});
  light->GetDataInstance()->SetFloat(BRIGHTNESS, 3);
  add(Olight);  // no sun

  SunCandidates candidates;
  // Asks in three ways, with and without candidates and without a stack, and expects the same
  // first sun. The candidates outlive each call, so whatever they remember must not hide the
  // changes made between calls.
  auto const collect = [&] {
    Stack<BaseObject*> suns, again;
    BaseObject* const first = Conversion::Environment::collectAllSuns(*document, &suns);
    EXPECT_EQ(first, Conversion::Environment::collectAllSuns(*document, &again, &candidates));
    EXPECT_TRUE(std::ranges::equal(suns, again));
    EXPECT_EQ(first, Conversion::Environment::collectAllSuns(*document, nullptr));
    EXPECT_EQ(first, suns.empty() ? nullptr : suns[0]);
    return std::vector<BaseObject*>(suns.begin(), suns.end());
  };
  std::vector<BaseObject*> const all = collect();
  EXPECT_EQ(std::ranges::count(all, sun), 1);
  EXPECT_EQ(std::ranges::count(all, light), 1);
  EXPECT_EQ(all.size(), 2u);
  sun->SetParameter(Enabled, false);
  EXPECT_EQ(collect(), std::vector{light});
  sun->SetParameter(Enabled, true);
  // The group's render mode also takes out the light beneath it.
  group->SetRenderMode(1);
  EXPECT_EQ(collect(), std::vector{sun});
  light->Remove();
  document->InsertObject(light, group, nullptr);
  add(Olight)->MakeTag(NodeType::SunTag);
  // The sun and the new light; the old light is still in the hidden group.
  EXPECT_EQ(collect().size(), 2u);

  // It shines where the host's light shines, also in a turned group.
  light->SetAbsRot({0, -PI / 6, 0});
  uint32_t const changes = Conversion::Environment::countChanges(*light);
  group->SetAbsRot({PI / 2, 0, 0});
  // Turning the parent must count as a change of the light, though the light itself was not
  // touched.
  EXPECT_NE(Conversion::Environment::countChanges(*light), changes);
  Sun const data = getCoreSun(light);
  Dir const toSun = data.dirToSun.get();
  expectNear({toSun.x, toSun.y, toSun.z}, {std::sqrt(0.75), 0.5, 0});
  EXPECT_EQ(data.colorMultiplier.get(), Rgb(3, 3, 0));
}

// In a readable document each way to say where a sun stands is enough.
TEST_F(Suns, OfReadableDocumentsStandWhereTheySay) {
  for (char const* place :
       {R"("params": {"7021": 2, "7022": 0.5})", R"("params": {"7020": [-0.797984, 0.479426, -0.365203]})",
        R"("rot": [-1.1415926, -0.5, 0], "params": {"7004": 2})"}) {
    SCOPED_TRACE(place);
    BaseDocument::Free(document);
    document = ParseDocument((std::string(R"({"cinema": 1, "objects": [{"type": 1032153, )") + place + "}]}").c_str());
    ASSERT_TRUE(document);
    // The former sun went with its document, so the pointer has to be set anew.
    sun = document->GetFirstObject();
    EXPECT_NEAR(get().GetFloat(Azimuth), 2, 1e-5);
    EXPECT_NEAR(get().GetFloat(Elevation), 0.5, 1e-5);
    EXPECT_LT((get().GetVector(Direction) - NubrixSun::getDirection(2, 0.5)).GetLength(), 1e-5);
    EXPECT_LT((sun->GetAbsRot() - ::Vector(2 - PI, -0.5, 0)).GetLength(), 1e-5);
  }
}
