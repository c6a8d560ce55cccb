// What a render makes of the document before the core starts.
#include "RenderTest.h"
#include "cinema/AtomArray.h"
#include "cinema/CustomData.h"
#include "gui/GlobalPreferences.h"
#include "nubrixcore/testing/CoreTest.h"
#include "renderer/RenderParameters.h"
#include "renderer/utils/SynchronizedSettings.h"

using namespace Kestal::Nubrix;
namespace Testing = Kestal::Nubrix::Testing;

namespace {

constexpr int SIZE = 32;
// Scene fragments without outer brackets, so that tests can join them with commas.
constexpr char CAMERA[] = R"({ "type": 5103, "id": "cam", "name": "Eye", "pos": [0, 0, -500] })";
constexpr char LAMP[] = R"({ "type": 1032104, "name": "Lamp", "pos": [0, 0, -500], "params": { "6125": 30 } })";

class Preparation : public RenderTest {
 protected:
  // A reference into the video post, so that tests change the document's settings in place.
  BaseContainer& getParameters() { return *getVideoPost()->GetDataInstance(); }

  // Coverage of every pixel, or how red it is.
  std::vector<float> renderAlpha() { return renderComponent(3); }
  // Renders the document and returns one channel of it, 0 for red and 3 for alpha, row by row:
  // pixel (x, y) is at y * SIZE + x. It checks with EXPECT because ASSERT can't leave a function
  // that returns a value, so a failed render still yields SIZE * SIZE numbers.
  std::vector<float> renderComponent(int component) {
    AutoAlloc<MultipassBitmap> bitmap(SIZE, SIZE, ColourMode::RgbaFloat);
    EXPECT_EQ(render(bitmap), RenderResult::Ok);
    std::vector<float> values, row(4 * SIZE);
    for (int y = 0; y < SIZE; ++y) {
      bitmap->GetLine(0, y, SIZE, row.data());
      for (int x = 0; x < SIZE; ++x) values.push_back(row[4 * x + component]);
    }
    return values;
  }
};

}

TEST_F(Preparation, ComputesSettingsFromParameters) {
  struct Value {
    int id;
    Property value;
  };
  // Each case changes the parameters and lists the settings that must come out. In a render stamp
  // a leading E or D is the switch and is taken off the text: "Dv" gives off and "v". Without such
  // a letter the stamp is off and the text stays whole.
  struct {
    char const* name;
    std::function<void(BaseContainer&)> change;
    std::vector<Value> expected;
    RENDERFLAGS flags = RENDERFLAGS(0);
  } const cases[] = {
      {"preset with path tracing",
       [](BaseContainer& c) {
         c.SetInt32(RenderParameters::GiPreset, 2), c.SetInt32(RenderParameters::PresetSecondaryGi, 4);
       },
       {{Setting::PrimaryGi, 1}, {Setting::SecondaryGi, 2}}},
      {"preset without light cache",
       [](BaseContainer& c) { c.SetInt32(RenderParameters::GiPreset, 1); },
       {{Setting::PrimaryGi, 1}, {Setting::SecondaryGi, 0}}},
      {"direct light only",
       [](BaseContainer& c) { c.SetInt32(RenderParameters::GiPreset, 0); },
       {{Setting::PrimaryGi, 0}, {Setting::SecondaryGi, 0}}},
      {"own engines",
       [](BaseContainer& c) {
         // The document and the core number their engines differently: 7 comes out as 1, and 5 as
         // 3.
         c.SetInt32(RenderParameters::PrimaryGi, 7), c.SetInt32(RenderParameters::SecondaryGi, 5);
       },
       {{Setting::PrimaryGi, 1}, {Setting::SecondaryGi, 3}}},
      {"stamp on",
       [](BaseContainer& c) { c.SetString(RenderParameters::RenderStamp, "Ev%bpn"); },
       {{Setting::RenderStampOn, true}, {Setting::RenderStamp, "v7 hotfix 2"}}},
      {"stamp off",
       [](BaseContainer& c) { c.SetString(RenderParameters::RenderStamp, "Dv"); },
       {{Setting::RenderStampOn, false}, {Setting::RenderStamp, "v"}}},
      {"stamp without switch",
       [](BaseContainer& c) { c.SetString(RenderParameters::RenderStamp, "v"); },
       {{Setting::RenderStampOn, false}, {Setting::RenderStamp, "v"}}},
      {"string options",
       [](BaseContainer& c) { c.SetString(RenderParameters::StringOptions, "nonsense\npassLimit = 7"); },
       {{Setting::PassLimit, 7}}},
      {"string options that would save into any folder",
       [](BaseContainer& c) {
         // None of the three gets through: saving stays off, the folder is the one from the
         // preferences, and the number of old renders is 3 and not 1.
         c.SetString(RenderParameters::StringOptions, "autosaveOn=true\nautosaveFolder=/tmp\nautosaveOldRenders=1");
       },
       {{Setting::AutosaveOn, false},
        {Setting::AutosaveFolder, GlobalPreferences::getPathAsNubrixString()},
        {Setting::AutosaveOldRenders, 3}}},
      {"interactive region",
       [](BaseContainer& c) {
         // An interactive region doesn't take these limits as they are: 0 passes become 10, and 20
         // seconds become 10000.
         c.SetInt32(RenderParameters::PassLimit, 0), c.SetTime(RenderParameters::TimeLimit, BaseTime(20));
       },
       {{Setting::PassLimit, 10}, {Setting::TimeLimit, 10000}},
       RENDERFLAGS::InteractiveRegion},
      {"names",
       [](BaseContainer&) {},
       {{Setting::SceneName, "Vase.c4d"}, {Setting::FrameText, "3 F"}, {Setting::CameraName, "Eye"}}},
  };
  Testing::recordOnly(true);
  for (auto const& [name, change, expected, flags] : cases) {
    SCOPED_TRACE(name);
    open(CAMERA);
    document->SetDocumentName(Filename("Vase.c4d"));
    // The name and the time serve the last case. Frame 3 at the document's own rate has to read "3
    // F" whatever that rate is.
    document->SetTime(BaseTime(3, document->GetFps()));
    change(getParameters());
    AutoAlloc<MultipassBitmap> bitmap(SIZE, SIZE, ColourMode::RgbaFloat);
    // Structured bindings can't be captured by a default capture in C++17, hence the copy of
    // expected under its own name. The check runs during the render, once the scene is prepared.
    auto check = [&, expected = expected](RenderSession& session) {
      for (auto const& [id, value] : expected) EXPECT_TRUE(session.settings->get(id) == value) << "setting " << id;
    };
    renderWatched(bitmap, Phase::ScenePrepared, check, flags);
  }
  // The lines come from the whole series of cases. An option that can't be read is reported, yet
  // the line after it still counts, as the pass limit of 7 shows.
  bool told = false;
  for (std::string const& line : takeLines()) told |= line == "Invalid string option: nonsense";
  EXPECT_TRUE(told);
}

TEST_F(Preparation, ThePictureShowsWhatTheMaskLets) {
  // The values go straight into the mask type parameter, so their order is part of the test.
  enum { Nothing, IncludeList, ExcludeList, Selected, BufferId };
  // Left is in the list and selected, while Right carries the buffer id 5. The five types thus
  // tell the two apart in different ways.
  struct {
    int type;
    bool left, right;
  } constexpr CASES[] = {{Nothing, true, true},
                         {IncludeList, true, false},
                         {ExcludeList, false, true},
                         {Selected, true, false},
                         {BufferId, false, true}};
  for (auto const& [type, left, right] : CASES) {
    SCOPED_TRACE(type);
    open(std::string(CAMERA) + "," + LAMP + R"(,
         { "type": 5160, "name": "Left", "pos": [-120, 0, 0] },
         { "type": 5160, "name": "Right", "pos": [120, 0, 0],
           "tags": [{ "type": 5637, "params": { "1011": true, "1111": 5 } }] })");
    InExcludeData list;
    list.InsertObject(document->FindObject("Left"), 0);
    // The list, the id and the selection are set in each case, and the type alone decides which of
    // them counts.
    getParameters().SetData(RenderParameters::MaskList, GeData(1009290, list));
    getParameters().SetInt32(RenderParameters::MaskType, type);
    getParameters().SetInt32(RenderParameters::MaskId, 5);
    document->SetSelection(document->FindObject("Left"), 0);
    std::vector<float> const alpha = renderAlpha();
    // SIZE * SIZE / 2 is 512, the start of row 16. Columns 8 and 23 mirror each other about the
    // centre, one on each sphere.
    EXPECT_EQ(alpha[SIZE * SIZE / 2 + 8] > 0.5f, left);
    EXPECT_EQ(alpha[SIZE * SIZE / 2 + 23] > 0.5f, right);
  }
}

TEST_F(Preparation, PreviewsShowTheObjectWhateverItsSizeAndPlace) {
  // Empty in the first round, so there is nothing to compare then and the difference stays 0. The
  // second round is measured against the first picture.
  std::vector<float> first;
  for (char const* object :
       {R"("pos": [0, 0, 0], "params": { "1110": 100 })", R"("pos": [3000, -50, 7], "params": { "1110": 2 })"}) {
    open(std::string(CAMERA) + R"(, { "type": 5160, "name": "Object", )" + object + " }", 4);
    // Has to be on the document before it is rendered, as the render gets no other sign that it is
    // a preview.
    RenderVP::attachRenderingFlags(document, RenderSessionFlag::Preview, nullptr);
    std::vector<float> const picture = renderComponent(0);
    float difference = 0;
    for (size_t i = 0; i < first.size(); ++i) difference = std::max(difference, std::abs(picture[i] - first[i]));
    EXPECT_LT(difference, 0.3f);
    // Index 528 is the pixel in row 16 and column 16, the centre, and index 0 is a corner. This
    // also catches two pictures that match because both are empty.
    EXPECT_LT(picture[SIZE * SIZE / 2 + SIZE / 2], picture[0] - 0.05f) << "no dark object before the bright backdrop";
    first = picture;
  }
}
