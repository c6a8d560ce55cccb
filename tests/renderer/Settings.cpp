// Render settings between the host's node and the core.
#include <fstream>

#include "RenderTest.h"
#include "cinema/BaseDraw.h"
#include "cinema/CustomData.h"
#include "cinema/Description.h"
#include "renderer/utils/CameraPostProcessing.h"
#include "renderer/utils/RenderSettingIds.h"
#include "renderer/utils/RenderSettingSynchronizer.h"

using namespace Kestal::Nubrix;
using Kestal::Flags;
using Kestal::Rgb;
using Kestal::Stack;
using Kestal::Vector2;
using Category = SynchronizedSettings::PropertyCategory;

namespace {

// Checks that render settings keep their values between the host's node, its containers and
// SynchronizedSettings. Conversions run in pairs: storeInContainer() writes a Property under a
// host type, and geDataToProperty() reads it back as the type asked for. Tests that need a node
// open a scene with one camera first; the others work on a bare container, description or settings
// object.
constexpr int DATE_TIME = 1009398, SPLINE = 1009060;

// The tolerance is relative above 1 and absolute below: 600000 may be off by 6, but 0.5 by no more
// than 0.00001. Unless both values are floats they must match exactly.
bool isNear(Property const& a, Property const& b) {
  if (a.getType() != PropertyType::Float || b.getType() != PropertyType::Float) return a == b;
  return std::abs(a.toFloat() - b.toFloat()) <= 1e-5f * std::max(1.f, std::abs(a.toFloat()));
}

class Settings : public RenderTest {};

}

TEST_F(Settings, DefaultsReachTheNodeAndComeBack) {
  open(R"({ "type": 5103, "id": "cam" })");
  // The reset comes before attachNode() and update(), so that the settings read a node which
  // already holds the defaults.
  RenderSettingSynchronizer::resetNodeToDefaults(*getVideoPost());
  SynchronizedSettings settings;
  settings.attachNode(getVideoPost());
  settings.update(Flags(Category::Ordinary) | Category::PostProcessing);

  auto check = [&](int id) {
    PropertyDescriptor const* descriptor = PropertyDescriptor::get(id);
    // A failed ASSERT leaves just this lambda, so the loops below go on to the remaining ids.
    ASSERT_TRUE(descriptor) << id;
    EXPECT_TRUE(isNear(settings.get(id), descriptor->defaultValue)) << "setting " << id;
  };
  for (RenderSettingsIdMapping const& ids : RENDER_SETTINGS_IDS) check(ids.coreId);
  // A negative settingsId is skipped here, so such a property is not compared.
  for (PostProcessPropertyInfo const& info : PostProcessPropertyInfo::getProperties())
    if (info.settingsId >= 0) check(info.coreId);
}

TEST_F(Settings, ValuesKeepTheirMeaning) {
  // Kind 0 lets storeInContainer() choose the host type: Integer for an int or a bool, Real for a
  // float, SPLINE for a curve. Whole numbers in time fields are milliseconds, so 3723000 stands
  // for 1:02:03. The one row that loses something is -2.75 as Integer, which is cut towards zero
  // to -2, not rounded to -3.
  struct {
    Property value;
    int kind, storedType;
    Property back;
  } const cases[] = {
      {7, 0, DataType::Integer, 7},
      {7, DataType::Real, DataType::Real, 7},
      {1500, DataType::Time, DataType::Time, 1500},
      {3723000, DATE_TIME, DATE_TIME, 3723000},
      {2.75f, 0, DataType::Real, 2.75f},
      {-2.75f, DataType::Integer, DataType::Integer, -2.f},
      {250.f, DataType::Time, DataType::Time, 250.f},
      {true, 0, DataType::Integer, true},
      {Rgb(0.25f, 0.5f, 1), DataType::Vector, DataType::Vector, Rgb(0.25f, 0.5f, 1)},
      {"%pp passes", DataType::String, DataType::String, "%pp passes"},
      {"/luts/warm.cube", DataType::Filename, DataType::Filename, "/luts/warm.cube"},
      {Stack<Vector2>{{0, 0}, {0.5f, 0.75f}, {1, 1}}, 0, SPLINE, Stack<Vector2>{{0, 0}, {0.5f, 0.75f}, {1, 1}}},
  };
  for (auto const& [value, kind, storedType, back] : cases) {
    SCOPED_TRACE(testing::Message() << "type " << int(value.getType()) << " as " << kind);
    BaseContainer container;
    ASSERT_TRUE(RenderSettingSynchronizer::storeInContainer(value, container, 5, kind));
    EXPECT_EQ(container.GetType(5), storedType);
    // The original type has to be passed in, because the stored one does not settle it: both 7 and
    // true are kept as Integer.
    EXPECT_TRUE(geDataToProperty(container.GetData(5), value.getType()) == back);
  }
  BaseContainer container;
  EXPECT_FALSE(RenderSettingSynchronizer::storeInContainer("text", container, 5, DataType::Integer));

  // Three halves of a second are 1.5 s, hence 1500 ms.
  container.SetTime(6, BaseTime(3, 2));
  EXPECT_EQ(geDataToProperty(container.GetData(6), PropertyType::Int).toInt(), 1500);
  // A time with the denominator 0 must read as 0 instead of dividing by it.
  container.SetTime(6, BaseTime(3, 0));
  EXPECT_EQ(geDataToProperty(container.GetData(6), PropertyType::Int).toInt(), 0);
}

TEST_F(Settings, DescriptionsShowBoundsInTheUnitOfTheirField) {
  constexpr int TIME_FIELD = 22, DATE_FIELD = 1009383, NUMBER_FIELD = 19;
  AutoAlloc<Description> description;
  // One setting is described through three widgets, and the widget's number doubles as the
  // parameter's id. Its maximum of 600000 ms must therefore appear as 600 s, as ten minutes or
  // unchanged.
  for (int gui : {TIME_FIELD, DATE_FIELD, NUMBER_FIELD}) {
    BaseContainer entry;
    entry.SetInt32(DescKey::Gui, gui);
    ASSERT_TRUE(description->AddParameter(DescID(gui), entry, DescID()));
    RenderSettingSynchronizer::initPropertyDescription(*description, Setting::RefreshInterval, gui);
  }
  BaseContainer const& time = *description->GetParameterI(DescID(TIME_FIELD));
  EXPECT_EQ(time.GetTime(DESC_DEFAULT).Get(), 1);
  EXPECT_EQ(time.GetTime(DescKey::Maximum).Get(), 600);
  EXPECT_EQ(time.GetTime(DESC_MAXSLIDER).Get(), 600);

  BaseContainer const& date = *description->GetParameterI(DescID(DATE_FIELD));
  // A date field keeps its bound as custom data, counted from the start of 2000: 600000 ms after
  // midnight is 0:10:00.
  auto const* longest = static_cast<DateTimeData*>(date.FindCustomData(DescKey::Maximum, DATE_TIME));
  ASSERT_TRUE(longest);
  EXPECT_EQ(longest->Get(), (DateTime{2000, 1, 1, 0, 10, 0}));
  // DataType::None means that the entry is absent: a date gets no slider limit.
  EXPECT_EQ(date.GetType(DESC_MAXSLIDER), DataType::None);

  EXPECT_EQ(description->GetParameterI(DescID(NUMBER_FIELD))->GetFloat(DescKey::Maximum), 600000);
}

TEST_F(Settings, ListenersHearOfABatchOnce) {
  SynchronizedSettings settings;
  settings.reset();
  settings.setMirror({-1, Setting::Exposure, Category::PostProcessing});
  struct Call {
    Flags<Category> categories;
    int id;
    bool operator==(Call const&) const = default;
  };
  std::vector<Call> calls;
  settings.addListener(
      [&](SynchronizedSettings&, Flags<Category> categories, int id) {
        calls.push_back({categories, id});
      },
      Flags(Category::Ordinary) | Category::PostProcessing);

  settings.set(Setting::PassLimit, 3);
  settings.set(Setting::PassLimit, 3);  // nothing new
  {
    // Changes are readable at once inside a batch, but the listener hears of them when the scope
    // ends. It then gets the categories joined and -1 in place of a single id.
    SynchronizedSettings::Batch batch(settings);
    settings.set(Setting::PassLimit, 4);
    settings.set(Setting::Exposure, 0.5f);
    EXPECT_EQ(settings.get(Setting::PassLimit).toInt(), 4);
  }
  {
    SynchronizedSettings::Batch batch(settings);
    settings.set(Setting::PassLimit, 5);
    settings.set(Setting::RenderRegionsOn, true);
  }
  std::vector<Call> const expected = {{Category::Ordinary, Setting::PassLimit},
                                      {Flags(Category::Ordinary) | Category::PostProcessing, -1},
                                      {Category::PostProcessing, -1}};
  EXPECT_TRUE(calls == expected);
}

TEST_F(Settings, TheFirstBuiltInLookUpTableIsTheDefault) {
  namespace fs = std::filesystem;
  fs::create_directories(folder / "data" / "lut");
  // The expected cold.cube is written after warm.cube, so the order of creation cannot select it.
  // The name about.txt sorts before both but lacks the right ending.
  for (char const* name : {"warm.cube", "cold.cube", "about.txt"}) std::ofstream(folder / "data" / "lut" / name) << "-";
  // The folder is looked up while the scene opens, so the variable has to be set before open(). It
  // is removed afterwards to keep it from later tests in this process.
  setenv("KESTAL_DATA_DIR", (folder / "data").c_str(), 1);
  open(R"({ "type": 5103, "id": "cam" })");
  unsetenv("KESTAL_DATA_DIR");
  EXPECT_EQ(getVideoPost()->GetDataInstance()->GetFilename(RenderParameters::LutFile).GetFileString(),
            String("cold.cube"));
}

TEST_F(Settings, FieldsKnowTheCameraThatOverridesThem) {
  open(R"({ "type": 5103, "id": "cam" })");
  // Imitates the container by which the host names a field: the parameter as its id and the owning
  // node as link 1.
  auto find = [&](int id) {
    BaseContainer field(id);
    field.SetLink(1, getVideoPost());
    return RenderVP::findOverridingNode(field);
  };
  EXPECT_EQ(find(RenderParameters::SensorWidth), document->GetFirstObject());
  EXPECT_FALSE(find(RenderParameters::Exposure));
  // Without a scene camera in the active view, nothing overrides the sensor width any more.
  document->GetActiveView()->UseCamera(nullptr);
  EXPECT_FALSE(find(RenderParameters::SensorWidth));
}
