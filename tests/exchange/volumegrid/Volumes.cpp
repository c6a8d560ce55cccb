// Volumes as the artist uses them: in views, panels, renders and while scrubbing.
#include <filesystem>
#include <fstream>

#include "../../renderer/InteractiveTest.h"
#include "cinema/BaseDraw.h"
#include "cinema/Description.h"
#include "cinema/DocumentFile.h"
#include "cinema/NetRender.h"
#include "cinema/NodeMessages.h"
#include "exchange/volumegrid/VolumeGridObject.h"
#include "exchange/volumegrid/VolumeGridParameters.h"
#include "kestal/FileDialogs.h"
#include "utils/Converter.h"

using namespace Kestal::Nubrix;
using namespace Kestal::Nubrix::VolumeGridParameter;

namespace {

// A volume in front of a camera and a lamp, and a folder for its files.
class Volumes : public InteractiveTest {
 protected:
  using GridRole = OpenVdbGridSet::GridRole;

  void SetUp() override {
    InteractiveTest::SetUp();
    openAsUser(R"({ "id": "cam", "type": 5103, "pos": [0, 0, -6] },
      { "name": "lamp", "type": 1032104, "pos": [-5, 5, -5], "rot": [-0.78, -0.78, 0] },
      { "name": "smoke", "type": 1055637 })");
    // The folder of the document is also where provide() puts files, so volumes and scene lie
    // together unless a test decides otherwise.
    document->SetDocumentPath(Filename(folder.c_str()));
    volume = document->FindObject("smoke");
    host->Pump();
  }

  // Copies one of the core's small files.
  void provide(char const* source, std::string const& name) const {
    // Names may contain folders, such as "here/sim/smoke.vdb", and copying doesn't create them.
    std::filesystem::create_directories((folder / name).parent_path());
    // The path of the fixtures is relative, so the tests have to be started in the root of the
    // source tree. An existing copy is overwritten, which lets a name be used again with other
    // content.
    std::filesystem::copy_file(std::filesystem::path("tests/nubrixcore/fixtures") / source, folder / name,
                               std::filesystem::copy_options::overwrite_existing);
  }
  void press(Int32 button) {
    DescriptionCommand command{DescID(button)};
    volume->Message(NodeMessage::Command, &command);
  }
  // The answer is given before the button is pressed, because the dialog asks for it at once.
  // Loading isn't finished on return: callers wait for it by waitUntilLoaded() or by a condition
  // of their own.
  void choose(std::vector<std::string> const& names) {
    Kestal::Stack<Kestal::Io::Path> paths;
    for (std::string const& name : names)
      paths.push_back(Kestal::Io::Path(Kestal::String::fromUtf8((folder / name).string())));
    Kestal::Wx::FileDialogScript::get().answer(paths);
    press(ChooseFiles);
  }
  GeData get(Int32 id) const {
    GeData value;
    volume->GetParameter(DescID(id), value);
    return value;
  }
  // Ends the edit after each value. Tests that want several changes to arrive together call
  // SetParameter() directly and finish with scrub().
  void set(Int32 id, GeData const& value) {
    volume->SetParameter(DescID(id), value);
    finishEdit();
  }
  // Frames may be fractions, and the rate comes from the document.
  void scrub(double frame) {
    document->SetTime(BaseTime(frame, document->GetFps()));
    finishEdit();
  }
  std::string getInformation() const { return get(Information).GetString().ToUtf8(); }
  // The text names the grids once a file was read. If that takes too long the result is false, and
  // callers print the text to show what was there instead. After a second choose() the grids of
  // the former file may still be listed, so this alone doesn't prove that the new one has arrived.
  bool waitUntilLoaded() {
    return host->PumpUntil([&] { return getInformation().find("Grids:") != std::string::npos; }, LONGEST_WAIT_MS);
  }

  BaseObject* volume = nullptr;
};

}

TEST_F(Volumes, ChooseGridsAndShowTheirExtent) {
  provide("smoke.vdb", "smoke.vdb");
  choose({"smoke.vdb"});
  ASSERT_TRUE(waitUntilLoaded()) << getInformation();
  // A radius is half the extent, so 0.75 here and 1.5 in the text below describe the same box.
  EXPECT_EQ(volume->GetBoxRadius(), Vector(0.75, 0.75, 0.75));
  EXPECT_NE(getInformation().find("Size: 1.5x1.5x1.5 cm"), std::string::npos) << getInformation();
  // Nothing was chosen by hand: the grids for absorption, emission and velocity are picked by
  // their names, while scattering starts with "constant".
  EXPECT_EQ(get(AbsorptionGridName).GetString(), String("density"));
  EXPECT_EQ(get(EmissionGridName).GetString(), String("temperature"));
  EXPECT_EQ(get(ScatteringGridName).GetString(), String("constant"));
  EXPECT_EQ(get(VelocityGridName).GetString(), String("vel"));
}

TEST_F(Volumes, WithoutHeatAreWhiteSmokeWhoseScaleCanBeFitted) {
  // Mind the names: the fixture smoke.vdb, which has a temperature, becomes fire.vdb, and ramp.vdb
  // takes the name smoke.vdb.
  provide("smoke.vdb", "fire.vdb");
  provide("ramp.vdb", "smoke.vdb");
  choose({"smoke.vdb"});
  ASSERT_TRUE(waitUntilLoaded()) << getInformation();
  EXPECT_FALSE(get(Emission).GetBool());
  EXPECT_TRUE(get(Scattering).GetBool());
  press(AutoAbsorptionScale);
  // The scale is worked out in the background. A value other than 1 is the sign that it's done,
  // since 1 is what it starts with.
  EXPECT_TRUE(host->PumpUntil([&] { return get(AbsorptionScale).GetFloat() != 1; }, LONGEST_WAIT_MS));
  // The fitted scale is about 0.516, the factor that turns 1.9375 into 1.
  EXPECT_NEAR(get(AbsorptionScale).GetFloat(), 1 / 1.9375, 1e-4);

  // Another file leaves alone what the user has chosen.
  set(Scattering, false);
  choose({"fire.vdb"});
  // The text already lists grids of the first file, so waiting for "Grids:" would end at once.
  // "temperature" occurs just in the second.
  ASSERT_TRUE(
      host->PumpUntil([&] { return getInformation().find("temperature") != std::string::npos; }, LONGEST_WAIT_MS));
  // The new file has heat, which would turn emission on for a fresh volume. Here it must stay as
  // it is.
  EXPECT_FALSE(get(Emission).GetBool());
  EXPECT_FALSE(get(Scattering).GetBool());
}

// Not every file has every grid.
TEST(VolumeFiles, GridsAreKnownByTheirNames) {
  using Kestal::SampleInterpolation;
  auto const getFile = [](char const* name) {
    return Kestal::Io::Path(Kestal::String::fromUtf8("tests/nubrixcore/fixtures/" + std::string(name)));
  };
  // The frames start at 5 and leave gaps, so a mix-up of frame numbers with places in the list
  // would show.
  Kestal::FileSequence const sequence({{getFile("even.vdb"), 5}, {getFile("heat.vdb"), 7}, {getFile("smoke.vdb"), 9}});
  auto const grids = OpenVdbGridSet::loadFromSequence(sequence, {});
  ASSERT_TRUE(grids);
  auto const getWidth = [&](SampleInterpolation const& moment, char const* name) {
    // The index is 1 for whichever grid is asked, so it can't tell them apart; the name has to
    // decide.
    OpenVdbGridSet::Geometry const box = grids->getGeometry(moment, {1, Kestal::String::fromAscii(name)});
    // A grid that the file lacks may give a box whose corners are the wrong way round. Its width
    // counts as 0.
    return std::max(box.boxMax[0] - box.boxMin[0], 0.f);
  };
  EXPECT_EQ(getWidth(SampleInterpolation(5), "density"), 2);
  EXPECT_EQ(getWidth(SampleInterpolation(5), "temperature"), 0);
  EXPECT_EQ(getWidth(SampleInterpolation(7), "density"), 0);
  EXPECT_EQ(getWidth(SampleInterpolation(7), "temperature"), 2);
  EXPECT_EQ(getWidth(SampleInterpolation(9), "density"), 1.5);
  // Half a frame after 9 there is no further file to blend with, so the box of smoke.vdb stands.
  EXPECT_EQ(getWidth(SampleInterpolation::calculate(0.5, 2, 0).shifted(9), "vel"), 1.5);

  // Between two files a volume is as large as both together.
  auto const both =
      OpenVdbGridSet::loadFromSequence(Kestal::FileSequence({{getFile("even.vdb"), 0}, {getFile("smoke.vdb"), 1}}), {});
  ASSERT_TRUE(both);
  auto const getBox = [&](SampleInterpolation const& moment) {
    return both->getGeometry(moment, {1, Kestal::String("density")});
  };
  auto const first = getBox(SampleInterpolation(0)), second = getBox(SampleInterpolation(1)),
             between = getBox(SampleInterpolation::calculate(0.5, 2, 0));
  // The box in between must hold what either file shows, so on each axis it takes the smaller
  // minimum and the larger maximum.
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(between.boxMin[i], std::min(first.boxMin[i], second.boxMin[i]));
    EXPECT_EQ(between.boxMax[i], std::max(first.boxMax[i], second.boxMax[i]));
  }

  using Role = OpenVdbGridSet::GridRole;
  // Gives the name of the grid that would be selected for a role, with or without an earlier
  // choice.
  auto const choose = [&](char const* previous, Role role) {
    Kestal::Optional<VolumeGridMediumParams::SelectedGrid> grid;
    if (previous) grid = VolumeGridMediumParams::SelectedGrid{1, Kestal::String::fromAscii(previous)};
    return grids->getGridNames(role)[grids->getDefaultGridNameIndex(grid, role)].name.toUtf8();
  };
  EXPECT_EQ(choose(nullptr, Role::Scattering), "constant");
  EXPECT_EQ(choose(nullptr, Role::Absorption), "density");
  EXPECT_EQ(choose(nullptr, Role::Emission), "temperature");
  // An earlier choice wins over the usual grid of the role, and upper and lower case make no
  // difference.
  EXPECT_EQ(choose("DENSITY", Role::Emission), "density");
}

// Sequences are large: a client of a network render only asks for what its frame shows.
TEST(VolumeFiles, ComeFromTheServerForTheirFrameOnly) {
  class Server : public NetRenderService {
   public:
    RenderJob* GetActive() override { return nullptr; }
    // Keeps a record of what was asked for and hands out a real file, since the names in the
    // sequence don't exist on disk.
    Bool GetFile(Filename const& name, BaseThread*, Filename& localCopy) override {
      asked.push_back(name.GetString().ToUtf8());
      localCopy = Filename("tests/nubrixcore/fixtures/smoke.vdb");
      return true;
    }
    std::vector<std::string> asked;
  } server;
  SetGlobalNetRenderService(&server);
  using Kestal::Io::Path;
  Kestal::FileSequence const sequence({{Path("away1.vdb"), 1}, {Path("away2.vdb"), 2}, {Path("away3.vdb"), 3}});
  int const frame = 2;
  // The last argument lists the frames that are needed, here just frame 2. Without it the whole
  // sequence would be wanted.
  auto const grids = OpenVdbGridSet::loadFromSequence(sequence, {}, Kestal::ArrayView<int const>(&frame, 1));
  // Cleared before the ASSERT below can leave the test, as the pointer would otherwise outlive the
  // local server.
  SetGlobalNetRenderService(nullptr);
  ASSERT_TRUE(grids);
  EXPECT_EQ(server.asked, std::vector<std::string>{"away2.vdb"});
  // Having read what it was asked for, the set counts as read, but it also has to know that it
  // doesn't hold the whole sequence.
  EXPECT_TRUE(grids->wasRead() && grids->isPartial());
}

TEST(VolumeFiles, AreNoPictures) {
  AutoAlloc<BaseBitmap> const bitmap;
  // The result 1 would mean that the bitmap was loaded.
  EXPECT_NE(bitmap->Init(Filename("tests/nubrixcore/fixtures/ramp.vdb")), 1);
}

TEST(VolumeFiles, DamagedListsAreReadAsFarAsTheyGo) {
  BaseContainer list;
  // The list claims the largest Int32 as its length, while a few entries follow. Reading must go
  // by the entries that are there.
  list.SetInt32(0, 0x7FFFFFFF);
  list.SetFilename(2, "a.vdb");
  list.SetFilename(4, "b.vdb");
  list.SetInt32(7, -3);
  list.SetFilename(8, "c.vdb");
  // A path at a negative id belongs to no entry and must be left out, which is why three files are
  // expected and not four.
  list.SetFilename(-2, "d.vdb");
  Kestal::FileSequence const files = FileSequenceStorage(list).getSequence();
  ASSERT_EQ(files.size(), 3);
  // The files come back ordered by frame. c.vdb is stored last but has the number -3 next to it,
  // so it is first. The other two have no number and get their place in the list instead: 0 for
  // a.vdb and 1 for b.vdb.
  EXPECT_EQ(files[0].frame, -3);
  EXPECT_EQ(files[1].frame, 0);
  EXPECT_EQ(files[2].frame, 1);
  EXPECT_EQ(files[2].path.getFileName().toUtf8(), "b.vdb");
}

TEST_F(Volumes, ShowTheMomentThatTheirNumbersName) {
  // The values are passed on as numbers, so their order has to match that of the parameter
  // AnimationMode.
  enum Mode { Hold, Nothing, Repeat, BackAndForth };
  // The number of the file is 10 + (frame - offset) * speed, and the mode says what happens
  // outside 10 to 14. Frame 6 with Repeat wraps to 11; frame 5 with BackAndForth has turned round
  // at 14 and shows 13. Frame 9 with Repeat at half speed gives 14.5, which lies halfway between
  // 14 and 10. With the nearest file allowed, the missing 12 is replaced by 13, and 11.5 by 11.
  struct {
    int frame;
    Mode mode;
    double offset, speed;
    bool nearest;
    int first, second;  // -1: no file
    // How far the blend has gone from the first file to the second; 0 shows the first alone.
    float amount;
  } constexpr CASES[] = {
      {1, Hold, 0, 1, false, 11, -1, 0},         {0, Hold, 0, 0.5, false, 10, -1, 0},
      {1, Hold, 0, 0.5, false, 10, 11, 0.5f},    {9, Hold, 0, 1, false, 14, -1, 0},
      {5, Nothing, 0, 1, false, -1, -1, 0},      {6, Repeat, 0, 1, false, 11, -1, 0},
      {5, BackAndForth, 0, 1, false, 13, -1, 0}, {3, Hold, 2, 1, false, 11, -1, 0},
      {2, Hold, 0, 1, false, -1, -1, 0},         {2, Hold, 0, 1, true, 13, -1, 0},  // 12 is missing
      {3, Hold, 0, 0.5, true, 11, -1, 0},        {9, Repeat, 0, 0.5, false, 14, 10, 0.5f},
      {7, Hold, 0, 0, false, 10, -1, 0},
  };
  for (char const* name : {"smoke-10.vdb", "smoke-11.vdb", "smoke-13.vdb", "smoke-14.vdb"}) provide("smoke.vdb", name);
  // Choosing a file from the middle must still find the others, and frame 0 belongs to number 10
  // and not to the chosen one.
  choose({"smoke-11.vdb"});
  ASSERT_TRUE(waitUntilLoaded()) << getInformation();
  for (auto const& test : CASES) {
    SCOPED_TRACE("frame " + std::to_string(test.frame) + ", mode " + std::to_string(test.mode) + ", offset " +
                 std::to_string(test.offset) + ", speed " + std::to_string(test.speed));
    // The four parameters are set without ending the edit, so the volume sees them together when
    // scrub() does.
    volume->SetParameter(DescID(AnimationMode), GeData(Int32(test.mode)));
    volume->SetParameter(DescID(AnimationOffset), GeData(test.offset));
    volume->SetParameter(DescID(AnimationSpeed), GeData(test.speed));
    volume->SetParameter(DescID(UseNearestFile), GeData(test.nearest));
    scrub(test.frame);
    // Reads which files would be blended, so no picture has to be rendered for a case.
    auto const medium = volume->GetNodeData<VolumeGridObject>()->getMediumParamsForPreview(document);
    auto const shown = medium->data.sampleInterpolation.get();
    auto const getName = [&](int number) {
      return number < 0 ? std::string() : (folder / ("smoke-" + std::to_string(number) + ".vdb")).string();
    };
    EXPECT_EQ(shown.firstSamplePath.get().nativeStr().toUtf8(), getName(test.first));
    EXPECT_EQ(shown.secondSamplePath.get().nativeStr().toUtf8(), getName(test.second));
    EXPECT_FLOAT_EQ(shown.value.get().amount(), test.amount);
    // Where no file is shown there is no extent either.
    EXPECT_EQ(volume->GetBoxRadius().x, test.first < 0 ? 0 : 0.75);
  }
}

// The three files differ in content, so an interactive render that keeps the wrong one doesn't
// look like a fresh one.
TEST_F(Volumes, FollowTheTimeInAnInteractiveRender) {
  provide("even.vdb", "cloud1.vdb");
  provide("smoke.vdb", "cloud2.vdb");
  provide("turned.vdb", "cloud3.vdb");
  choose({"cloud1.vdb"});
  ASSERT_TRUE(Interface::startRendering(Interface::StartFlag::Interactive));
  ASSERT_TRUE(waitForPicture());
  ASSERT_TRUE(waitUntilLoaded());
  // Goes forward by two and then back, so frame 1 is reached from a later one.
  for (double const frame : {0, 2, 1}) {
    SCOPED_TRACE(frame);
    scrub(frame);
    expectLikeFreshRender();
  }
  set(ScatteringGrid, GeData(1));
  set(Scattering, GeData(true));
  expectLikeFreshRender();
  set(AnimationSpeed, GeData(0.5));
  expectLikeFreshRender();
  // Switches the volume off and on again: it has to vanish from the running render and then
  // return.
  volume->SetDeformMode(false);
  finishEdit();
  expectLikeFreshRender();
  volume->SetDeformMode(true);
  finishEdit();
  expectLikeFreshRender();
}

// A block that is turned around the axis of view, and then lies on its side.
TEST_F(Volumes, LieDownWhenTheirAxesAreExchanged) {
  provide("turned.vdb", "block.vdb");
  choose({"block.vdb"});
  ASSERT_TRUE(waitUntilLoaded());
  auto const countRows = [&] {
    // Counts the rows of the picture in which some value is brighter than 0.01. A row has 3 *
    // WIDTH values.
    int rows = 0;
    Picture const picture = renderAnew()[0];
    for (auto row = picture.begin(); row < picture.end(); row += 3 * WIDTH)
      rows += *std::max_element(row, row + 3 * WIDTH) > 0.01f;
    return rows;
  };
  // Both measures have to be taken before the axes are exchanged, since the checks compare with
  // them.
  Vector const upright = volume->GetBoxRadius();
  int const rows = countRows();
  set(FlipYz, GeData(true));
  EXPECT_EQ(volume->GetBoxRadius(), Vector(upright.x, upright.z, upright.y));
  // At least a tenth fewer rows must be covered, so that noise at the edge can't decide the
  // result.
  EXPECT_LT(countRows(), rows * 9 / 10);
}

// Documents in the host's own format learn their folder after their nodes.
TEST_F(Volumes, KeepTheirChoicesWhileTheirFilesAreAway) {
  constexpr Int32 BINARY = DocumentFormat::Binary;
  provide("smoke.vdb", "here/sim/smoke.vdb");
  std::filesystem::path const here = folder / "here", away = folder / "away", there = folder / "there";
  // The document gets the folder that it will be saved to, with its volume in a folder below. Both
  // can later move together.
  document->SetDocumentPath(Filename(here.c_str()));
  choose({"here/sim/smoke.vdb"});
  ASSERT_TRUE(waitUntilLoaded());
  set(AbsorptionGrid, GeData(2));
  set(EmissionGrid, GeData(1));
  set(MotionBlur, GeData(Int32(VelocityBased)));

  // Closes the document and loads it as the user would. The old volume is gone with its document,
  // so the pointer has to be looked up again.
  auto const reopen = [&](std::filesystem::path const& file) {
    KillDocument(document);
    document = LoadDocument(Filename(file.c_str()), {});
    ASSERT_TRUE(document);
    InsertDocument(document);
    SetActiveDocument(document);
    volume = document->FindObject("smoke");
    finishEdit();
  };
  auto const save = [&](std::filesystem::path const& file) {
    ASSERT_TRUE(SaveDocument(document, Filename(file.c_str()), 0, BINARY));
  };
  // This first version is saved while the files are there, with absorption and emission set to
  // other grids than a fresh volume would pick.
  save(here / "scene.c4d");
  std::filesystem::rename(here / "sim", away);
  reopen(here / "scene.c4d");
  // Waiting for the list of grids would be in vain, as there is no file to read. This flag turns
  // true when the attempt is over, whether or not it succeeded.
  EXPECT_TRUE(host->PumpUntil([&] { return get(IsLoaded).GetBool(); }, LONGEST_WAIT_MS));
  Description description;
  // The panel has to be built even though the names of the grids can't be read from a file.
  EXPECT_TRUE(volume->GetDescription(&description));
  set(AbsorptionGrid, GeData(0));
  // With the files away, the index for absorption was set to 0 and is saved like that. Further
  // down it must be 2 again, so the choice has to survive apart from the index.
  save(here / "scene.c4d");

  // Now they are back, and the folder is elsewhere.
  std::filesystem::rename(away, here / "sim");
  // The files have to be back inside before the folder is renamed, since they should move along
  // with the document.
  std::filesystem::rename(here, there);
  reopen(there / "scene.c4d");
  ASSERT_TRUE(waitUntilLoaded()) << getInformation();
  EXPECT_EQ(get(AbsorptionGrid).GetInt32(), 2);
  // This and the next check show the two grids exchanged against the usual choice, so falling back
  // to the defaults would be noticed.
  EXPECT_EQ(get(AbsorptionGridName).GetString(), String("temperature"));
  EXPECT_EQ(get(EmissionGridName).GetString(), String("density"));
  EXPECT_EQ(get(VelocityGridName).GetString(), String("vel"));
  EXPECT_EQ(get(MotionBlur).GetInt32(), VelocityBased);
  EXPECT_EQ(volume->GetBoxRadius().x, 0.75);
}

// Equal names in another folder are other files.
TEST_F(Volumes, ShowTheFilesOfTheFolderThatTheirDocumentWasSavedTo) {
  provide("even.vdb", "first/cloud.vdb");
  provide("smoke.vdb", "second/cloud.vdb");
  document->SetDocumentPath(Filename((folder / "first").c_str()));
  choose({"first/cloud.vdb"});
  ASSERT_TRUE(waitUntilLoaded()) << getInformation();
  // The two files differ in size, so the radius tells which one is shown: 1 for the first folder
  // and 0.75 for the second.
  EXPECT_EQ(volume->GetBoxRadius().x, 1);
  document->SetDocumentPath(Filename((folder / "second").c_str()));
  finishEdit();
  EXPECT_TRUE(host->PumpUntil([&] { return volume->GetBoxRadius().x == 0.75; }, LONGEST_WAIT_MS));
}

TEST_F(Volumes, NameFilesThatCannotBeRead) {
  // The temporary stream is closed at the end of the statement, so the text is on disk before the
  // volume looks for it.
  std::ofstream(folder / "bad.vdb") << "no volume";
  provide("smoke.vdb", "part1.vdb");
  std::ofstream(folder / "part2.vdb") << "no volume";
  // The first takeLines() throws away what was reported earlier, so that just the lines of this
  // render are counted.
  auto const countNamed = [&](char const* file) {
    takeLines();
    renderAnew();
    int named = 0;
    for (std::string const& line : takeLines()) named += line.find(file) != line.npos;
    return named;
  };
  choose({"bad.vdb"});
  // The flag alone isn't enough, as it says that loading has ended and not how.
  EXPECT_TRUE(host->PumpUntil([&] { return get(IsLoaded).GetBool() && getInformation().starts_with("Unable"); },
                              LONGEST_WAIT_MS));
  EXPECT_NE(getInformation().find("bad.vdb"), std::string::npos) << getInformation();
  // Exactly one line: the file has to be named, but not again for every pass or frame part.
  EXPECT_EQ(countNamed("bad.vdb"), 1);

  choose({"part1.vdb"});
  ASSERT_TRUE(waitUntilLoaded());
  EXPECT_EQ(countNamed("part1.vdb"), 0);
  // Frame 1 belongs to part2.vdb, which was damaged from the start but is needed for a picture
  // here for the first time.
  scrub(1);
  EXPECT_EQ(countNamed("part2.vdb"), 1);

  std::filesystem::remove(folder / "part1.vdb");
  // The content of part1.vdb was read before the file was removed. Reloading drops it, so that the
  // loss can be noticed.
  press(Reload);
  scrub(0);
  EXPECT_EQ(countNamed("part1.vdb"), 1);
}

// While jobs still load what nobody wants any more
TEST_F(Volumes, AHundredComeAndGo) {
  constexpr int COUNT = 100, ROUNDS = 40;
  // Neighbouring files differ, so copies that run at different speeds want different data at the
  // same frame.
  for (int i = 0; i < 5; ++i) provide(i % 2 ? "smoke.vdb" : "ramp.vdb", "smoke" + std::to_string(i) + ".vdb");
  choose({"smoke0.vdb"});
  std::vector<BaseObject*> volumes;
  for (int i = 0; i < COUNT; ++i) {
    // The document owns the copies once they are inserted. The list holds plain pointers, which
    // are invalid for those that are freed below.
    auto* const copy = static_cast<BaseObject*>(volume->GetClone(COPYFLAGS::None));
    copy->SetParameter(DescID(AnimationSpeed), GeData(0.1 * i));
    copy->SetParameter(DescID(Preview), GeData(Int32(i % 2)));
    document->InsertObject(copy, nullptr, nullptr);
    volumes.push_back(copy);
  }
  DescriptionCommand reload{DescID(Reload)};
  // Round n touches volume n. By the remainder of 5 it is reloaded, switched off, robbed of its
  // files, or left alone, and the time moves on without waiting for any job.
  for (int round = 0; round < ROUNDS; ++round) {
    BaseObject& one = *volumes[size_t(round)];
    if (round % 5 == 0) one.Message(NodeMessage::Command, &reload);
    if (round % 5 == 1) one.SetDeformMode(false);
    if (round % 5 == 2) one.SetParameter(DescID(Sequence), GeData(BaseContainer()));
    scrub(round);
  }
  // Frees the 16 volumes with the remainders 3 and 4, which the loop above has left alone, while
  // jobs for them may still be running.
  for (int round = 0; round < ROUNDS; ++round)
    if (round % 5 > 2) BaseObject::Free(volumes[size_t(round)]);
  scrub(0);

  // The last of them shows its points in the end.
  auto const countPoints = [&] {
    // Takes the size of the last record that has points instead of adding them up, since a hundred
    // volumes may be drawn.
    size_t count = 0;
    for (DrawRecord const& record : document->GetActiveView()->GetRecords())
      if (record.kind == DrawKind::Points) count = record.points.size();
    return count;
  };
  EXPECT_TRUE(host->PumpUntil([&] { return countPoints() == 10000; }, LONGEST_WAIT_MS)) << countPoints();
}

// Before a white sky that is all around
TEST_F(Volumes, WeakenLightByTheirDensityAndLoseNoneThatTheyScatter) {
  provide("even.vdb", "even.vdb");
  BaseObject* lamp = document->FindObject("lamp");
  // The lamp would light the smoke as well. With the sky alone, the light from all directions is
  // equal, and the expected values can be calculated.
  BaseObject::Free(lamp);
  BaseObject* const sky = BaseObject::Alloc(ObjectType::Sky);
  sky->SetParameter(DescID(21001), GeData(0));
  document->InsertObject(sky, nullptr, nullptr);
  choose({"even.vdb"});
  ASSERT_TRUE(waitUntilLoaded()) << getInformation();
  set(Scattering, GeData(false));
  // Compares the middle of the picture, behind the volume, with the corner, where the bare sky is
  // seen. The brightness of the sky cancels out.
  auto const getPassing = [&] {
    Picture const picture = renderAnew()[0];
    auto const getMean = [&](int left, int top) {
      constexpr int SIDE = 6;
      double sum = 0;
      for (int y = top; y < top + SIDE; ++y)
        for (int x = left; x < left + SIDE; ++x) sum += picture[size_t(3 * (y * WIDTH + x))];
      return sum / (SIDE * SIDE);
    };
    // The squares are 6 pixels wide, so starting 3 before the middle centres the first of them.
    return getMean(WIDTH / 2 - 3, HEIGHT / 2 - 3) / getMean(0, 0);
  };
  // The result is 1.96875, so about 0.14 of the light passes straight through.
  constexpr double DEPTH = 2 - 0.5 * 0.0625;  // values fade towards the faces
  EXPECT_NEAR(getPassing(), std::exp(-DEPTH), 0.003);
  set(AbsorptionMultiplier, GeData(0.5));
  // Half the density halves the exponent and doesn't halve the light: about 0.374 passes.
  EXPECT_NEAR(getPassing(), std::exp(-DEPTH / 2), 0.005);
  set(Scattering, GeData(true));
  constexpr int MANY_PASSES = 512;  // dense clouds are noisy
  RenderVP::find(document)->SetParameter(DescID(RenderParameters::PassLimit), GeData(MANY_PASSES));
  // Light that is scattered out of a direction is replaced by light from the others, which is as
  // bright. The volume must therefore be invisible, at density 20 just as at 1.
  for (double const density : {1., 20.}) {
    set(AbsorptionMultiplier, GeData(density));
    EXPECT_NEAR(getPassing(), 1, 0.02) << density;
  }

  // Whatever a document says, the render ends.
  set(UseAbsorptionCurve, GeData(true));
  set(AbsorptionScale, GeData(std::nan("")));
  // The result isn't checked, since there is no right picture for a scale that isn't a number. It
  // is enough that the call returns.
  getPassing();
}
