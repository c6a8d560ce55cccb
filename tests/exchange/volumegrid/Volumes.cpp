// Volumes as the artist uses them: in views, panels, renders and while scrubbing.
#include <filesystem>
#include <fstream>

#include "../../renderer/InteractiveTest.h"
#include "cinema/BaseDraw.h"
#include "cinema/Description.h"
#include "cinema/DocumentFile.h"
#include "cinema/NodeMessages.h"
#include "conversion/Converter.h"
#include "exchange/volumegrid/VolumeGridObject.h"
#include "exchange/volumegrid/VolumeGridParameters.h"
#include "kestal/FileDialogs.h"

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
      { "type": 1032104, "pos": [-5, 5, -5], "rot": [-0.78, -0.78, 0] },
      { "name": "smoke", "type": 1055637 })");
    document->SetDocumentPath(Filename(folder.c_str()));
    volume = document->FindObject("smoke");
    host->Pump();
  }

  // Copies one of the core's small files.
  void provide(char const* source, std::string const& name) const {
    std::filesystem::create_directories((folder / name).parent_path());
    std::filesystem::copy_file(std::filesystem::path("tests/nubrixcore/fixtures") / source, folder / name,
                               std::filesystem::copy_options::overwrite_existing);
  }
  void press(Int32 button) {
    DescriptionCommand command{DescID(button)};
    volume->Message(NodeMessage::Command, &command);
  }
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
  void set(Int32 id, GeData const& value) {
    volume->SetParameter(DescID(id), value);
    finishEdit();
  }
  void scrub(double frame) {
    document->SetTime(BaseTime(frame, document->GetFps()));
    finishEdit();
  }
  std::string getInformation() const { return get(Information).GetString().ToUtf8(); }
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
  EXPECT_EQ(volume->GetBoxRadius(), Vector(0.75, 0.75, 0.75));
  EXPECT_NE(getInformation().find("Size: 1.5x1.5x1.5 cm"), std::string::npos) << getInformation();
  EXPECT_EQ(get(AbsorptionGridName).GetString(), String("density"));
  EXPECT_EQ(get(EmissionGridName).GetString(), String("temperature"));
  EXPECT_EQ(get(ScatteringGridName).GetString(), String("constant"));
  EXPECT_EQ(get(VelocityGridName).GetString(), String("vel"));
}
