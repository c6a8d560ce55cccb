// The window of the render passes, used as a person uses it.
#include <QApplication>
#include <QWidget>
#include <algorithm>
#include <fstream>
#include <functional>
#include <sstream>

#include "cinema/BaseDocument.h"
#include "cinema/Desktop.h"
#include "cinema/DocumentFile.h"
#include "cinema/HostScript.h"
#include "cinema/src/gui/Hand.h"
#include "dialogs/MultipassDialog.h"
#include "renderer/Multipass.h"
#include "support/RunningPlugin.h"

using namespace Kestal::Nubrix;

namespace {

// Works the window of render passes through clicks, drags, keys and menu answers, and compares the
// resulting tree as indented text. SetUp makes an empty document active and opens the dialog,
// whose driver is kept in user. Rows are named by paths that begin with the top item, which
// getPath puts in front. Edits are undone and redone through the document, and the tree or the
// saved file is compared with its former state.
class PassWindow : public RunningPlugin {
 protected:
  // These must match the dialog's own ids. Names without a value count on from the one before, so
  // Available is 1003 and Delete is 1008.
  enum Gadget { Active = 1001, Description, Available, Collapse = 1006, Add, Delete };
  // Columns of the Active tree, counted from 0. The catalogue is clicked in its column 0.
  enum Column { Enabled, Filter, Name };
  static constexpr Int32 NON_MODAL = 20, WINDOW = 1038015;

  void SetUp() override {
    RunningPlugin::SetUp();
    openDocument();
    open();
  }
  void TearDown() override {
    dialog.Close();
    RunningPlugin::TearDown();
  }
  void openDocument() {
    // A second call puts a new document beside the former one, which stays with the host, and
    // makes the new one active.
    document = BaseDocument::Alloc();
    InsertDocument(document);
    SetActiveDocument(document);
  }
  void open() {
    ASSERT_TRUE(dialog.Open(NON_MODAL, WINDOW, -1, -1, 880, 590));
    host->Pump();
    // Looked up after each opening, since the driver is kept between calls and the former one
    // belonged to a closed window.
    user = HostScript::Get().Find(WINDOW);
  }
  // The passes below the top item; each level is indented.
  std::string getPasses() {
    host->Pump();
    std::string rows;
    auto const shown = user.TreeRows(Active);
    // Row 0 is the top item. The others are indented by two characters per level, and the first
    // two are cut off: "    ID" becomes "  ID". A list without passes gives an empty string.
    for (size_t i = 1; i < shown.size(); ++i) rows += shown[i].SubStr(2, shown[i].GetLength() - 2).ToUtf8() + "\n";
    return rows;
  }
  String getPath(std::string const& pass) { return user.TreeRows(Active)[0] + "/" + pass.c_str(); }
  void addAll(std::initializer_list<char const*> names) {
    // The last argument makes it a double click, which adds the row to the document's passes.
    for (char const* const name : names) EXPECT_TRUE(user.TreeClick(Available, name, 0, 1, {}, true)) << name;
  }
  void photograph(char const* name) {
    user.Wait(100);  // until the layout has settled
    PictureWindows(String(SOURCE_DIR "/build/windows/passes/") + name);
  }

  BaseDocument* document = nullptr;
  MultipassDialog dialog;
  DialogDriver user;
};

TEST_F(PassWindow, AddsWhatIsChosenInTheCatalogue) {
  // The first pass switches the list on, in one step with it.
  auto const isOn = [&] {
    return document->FindSceneHook(HiddenType::PassesHook)
        ->GetDataInstance()
        ->GetBool(Multipass::PassListParameter::Enabled);
  };
  ASSERT_FALSE(isOn());
  addAll({"Texmap"});
  EXPECT_TRUE(isOn());
  document->Undo();
  EXPECT_FALSE(isOn());
  EXPECT_EQ(getPasses(), "");

  auto const offered = user.TreeRows(Available);
  EXPECT_EQ(offered.size(), 8u);  // six categories, a texture, a folder
  EXPECT_EQ(offered[0], "Basic");

  // A whole category comes as a folder; the same pass again gets a number.
  user.TreeClick(Available, "Mask", 0);
  // Opens the selected category, so that its passes have rows to click.
  user.TreeKey(Available, Key::Right);
  addAll({"Mask", "Mask/ID", "Mask/ID", "Folder"});
  // The folder has taken the name Mask, so the pass Mask inside it becomes Mask0. ID exists in the
  // folder, so the two added alone become ID0 and ID1.
  EXPECT_EQ(getPasses(), "Mask\n  ID\n  Mask0\n  WireColor\nID0\nID1\nFolder\n");
  photograph("added");

  // A click on a header selects all below it; one less, and no folder comes along.
  user.TreeClick(Available, "Mask", 0);
  user.TreeClick(Available, "Mask/Mask", 0, 1, QUALIFIER::Ctrl);
  user.Press(Add);
  // The Ctrl click took Mask out of the selection, leaving ID and WireColor. ID, ID0 and ID1 are
  // taken, which gives ID2; WireColor is there once, which gives WireColor0.
  EXPECT_EQ(getPasses(), "Mask\n  ID\n  Mask0\n  WireColor\nID0\nID1\nFolder\nID2\nWireColor0\n");
  document->Undo();
  EXPECT_EQ(getPasses(), "Mask\n  ID\n  Mask0\n  WireColor\nID0\nID1\nFolder\n");
}

// Their names come from the workshop.
TEST_F(PassWindow, ExplainsPassesAndColumnsWhereThePointerRests) {
  for (Multipass::BasePassInfo const& pass : Multipass::BasePassInterface::getAllPasses())
    if (!pass.flags.has(Multipass::PassFlag::BuiltIn)) {
      EXPECT_FALSE(StaticPassesTreeView::explain(pass.type).IsEmpty()) << pass.name;
    }
  auto const windows = QApplication::topLevelWidgets();
  auto const window =
      std::ranges::find_if(windows, [](QWidget const* each) { return each->windowTitle() == "Nubrix Multi-Pass"; });
  ASSERT_NE(window, windows.end());
  // Moves the pointer and then joins the tool tips of all widgets, so the test need not know which
  // widget carries the text.
  auto const readTips = [&](int x, int y) {
    Hand::Move(**window, x, y);
    std::string tips;
    for (QWidget const* const widget : QApplication::allWidgets()) tips += widget->toolTip().toStdString();
    return tips;
  };
  // They fit the layout at the size open() asks for, 880 by 590, and must be measured again when
  // the layout changes.
  constexpr int CATALOGUE = 60, ENABLED = 235, TITLES = 36, TEXMAP = 163;  // places in the window
  EXPECT_NE(readTips(CATALOGUE, TEXMAP).find("A texture of your choice"), std::string::npos);
  EXPECT_NE(readTips(ENABLED, TITLES).find("Renders the pass"), std::string::npos);
}

TEST_F(PassWindow, MovesCopiesAndRemovesPasses) {
  user.TreeClick(Available, "Basic", 0);
  user.TreeKey(Available, Key::Right);
  addAll({"Folder", "Basic/Direct", "Basic/Emission"});
  // By menu: the pass goes into the folder that was clicked, which opens, and keeps its name.
  HostScript::Get().Answer(Ask::Popup, "Add Basic pass/Direct");
  user.TreeClick(Active, getPath("Folder"), Name, 2);
  EXPECT_EQ(getPasses(), "Folder\n  Direct\nDirect\nEmission\n");

  struct Case {
    char const* pass;
    // Empty for a drop that hits no row, which puts the pass at the end of the list.
    char const* target;
    // 1 drops before the target, 2 after it, and 4 into it as the first child: Emission dropped
    // into Folder comes before Direct.
    Int32 position;
    bool copies;
    // A copy takes the next free number in the whole tree, also for what it contains. With Direct
    // and Direct0 present, the Direct inside the copied folder becomes Direct1.
    char const* expected;
  };
  Case const cases[] = {
      {"Emission", "Folder", 4, false, "Folder\n  Emission\n  Direct\nDirect\n"},
      {"Folder/Direct", "Folder/Emission", 1, false, "Folder\n  Direct\n  Emission\nDirect\n"},
      {"Folder/Direct", "", 2, true, "Folder\n  Direct\n  Emission\nDirect\nDirect0\n"},
      // Into itself and below itself it goes as a copy only.
      {"Folder", "Folder", 4, false, "Folder\n  Direct\n  Emission\nDirect\nDirect0\n"},
      {"Folder", "Folder/Emission", 2, false, "Folder\n  Direct\n  Emission\nDirect\nDirect0\n"},
      {"Folder", "Folder/Emission", 2, true,
       "Folder\n  Direct\n  Emission\n  Folder0\n    Direct1\n    Emission0\nDirect\nDirect0\n"},
  };
  for (Case const& c : cases) {
    std::string const before = getPasses();
    String const target = *c.target ? getPath(c.target) : String();
    EXPECT_TRUE(user.TreeDrag(Active, getPath(c.pass), Active, target, c.position, c.copies));
    EXPECT_EQ(getPasses(), c.expected) << c.pass << " to " << c.target;
    // A refused drop has no undo step; undoing here would take back the case before.
    if (before == c.expected) continue;
    document->Undo();
    EXPECT_EQ(getPasses(), before) << "undone";
    // The cases build on each other, so the next one needs this result in place.
    document->Redo();
  }

  // Several of the catalogue keep their order.
  std::string const before = getPasses();
  user.TreeClick(Available, "Basic/Direct", 0);
  user.TreeClick(Available, "Basic/Emission", 0, 1, QUALIFIER::Ctrl);
  EXPECT_TRUE(user.TreeDrag(Available, "Basic/Direct", Active, getPath("Direct"), 2, true));
  // Direct, Direct0 and Direct1 are taken, so the new pass is Direct2, and likewise Emission1.
  // Both land between Direct and Direct0, in the order of the catalogue.
  EXPECT_EQ(
      getPasses(),
      "Folder\n  Direct\n  Emission\n  Folder0\n    Direct1\n    Emission0\nDirect\nDirect2\nEmission1\nDirect0\n");
  document->Undo();
  EXPECT_EQ(getPasses(), before);

  user.TreeClick(Active, getPath("Direct0"), Name);
  user.Press(Delete);
  user.TreeClick(Active, getPath("Folder"), Name);
  user.TreeKey(Active, Key::Delete);
  // The folder takes everything inside with it, and Direct0 went by the button, so a single pass
  // is left.
  EXPECT_EQ(getPasses(), "Direct\n");
  // Brings the folder back, so that Remove All has nested passes to take as well.
  document->Undo();
  HostScript::Get().Answer(Ask::Popup, "Remove All");
  user.TreeClick(Active, getPath("Direct"), Name, 2);
  EXPECT_EQ(getPasses(), "");
}

TEST_F(PassWindow, LeavesNothingBehindThatIsUndone) {
  addAll({"Mask", "Folder", "Texmap"});
  // The Delete key among the edits works on the selection, so the folder is selected here, before
  // the state to return to is saved.
  user.TreeClick(Active, getPath("Folder"), Name);
  auto const choose = [this](char const* entry, char const* pass) {
    HostScript::Get().Answer(Ask::Popup, entry);
    return user.TreeClick(Active, getPath(pass), Name, 2);
  };
  std::function<bool()> const edits[] = {
      [&] { return user.TreeClick(Available, "Basic", 0, 1, {}, true); },
      [&] { return choose("Add Basic pass/Direct", "Folder"); },
      [&] { return choose("Remove All", "Folder"); },
      [&] { return user.TreeDrag(Active, getPath("Folder"), Active, getPath("Mask"), 1); },
      [&] { return user.TreeDrag(Active, getPath("Folder"), Active, getPath("Mask"), 4, true); },
      [&] { return user.TreeRename(Active, getPath("Folder"), "Other"); },
      [&] { return user.TreeCheck(Active, getPath("Folder"), Filter); },
      [&] { return user.TreeKey(Active, Key::Delete); },
  };
  // Compares whole documents as text, which also shows leftovers that the tree has no row for.
  auto const save = [this] {
    host->Pump();
    constexpr Int32 JSON = DocumentFormat::Json;
    std::filesystem::path const file = folder / "passes.json";
    EXPECT_TRUE(SaveDocument(document, Filename(file.c_str()), 0, JSON));
    std::stringstream text;
    text << std::ifstream(file).rdbuf();
    return text.str();
  };
  std::string const before = save();
  for (auto const& edit : edits) {
    EXPECT_TRUE(edit());
    // An edit that did nothing would pass the check after Undo, so it must first leave a trace.
    // The pointer difference is the edit's index, from 0.
    EXPECT_NE(save(), before) << "edit " << &edit - edits;
    document->Undo();
    EXPECT_EQ(save(), before) << "edit " << &edit - edits;
  }
}

TEST_F(PassWindow, SwitchesPassesWithTheirFolders) {
  user.TreeClick(Available, "Mask", 0);
  addAll({"Mask"});
  user.TreeClick(Active, getPath("Mask"), Name);
  user.TreeKey(Active, Key::Right);
  GeListNode* const folder = MultipassDialog::getPassesHead()->GetFirst();
  GeListNode* const pass = folder->GetDown();
  auto const isOff = [](GeListNode* node) { return node->HasBits(NodeBit::Disabled); };

  // The list as a whole must be on, then each folder above.
  String const top = user.TreeRows(Active)[0];
  user.TreeCheck(Active, top, Enabled);
  EXPECT_FALSE(Multipass::NubrixMultipassHook::getActiveMultipass(*document));
  user.TreeCheck(Active, getPath("Mask/ID"), Enabled);
  // With the list off, the click on the pass was ignored. With the list on again, the same click
  // switches the pass off.
  EXPECT_FALSE(isOff(pass));
  user.TreeCheck(Active, top, Enabled);
  EXPECT_TRUE(Multipass::NubrixMultipassHook::getActiveMultipass(*document));
  user.TreeCheck(Active, getPath("Mask/ID"), Enabled);
  EXPECT_TRUE(isOff(pass));
  user.TreeCheck(Active, getPath("Mask"), Enabled);
  user.TreeCheck(Active, getPath("Mask/ID"), Enabled);
  // The pass was off already and its folder is off now. Had the second click counted, the pass
  // would be on again.
  EXPECT_TRUE(isOff(folder) && isOff(pass));
  document->Undo();
  // A single Undo reaches the folder, so the ignored click left no step of its own.
  EXPECT_FALSE(isOff(folder));
  photograph("switched");

  user.TreeCheck(Active, getPath("Mask/ID"), Filter);
  // The default is true, so false can only come from a stored value.
  EXPECT_FALSE(static_cast<BaseList2D*>(pass)->GetDataInstance()->GetBool(10105, true));
  EXPECT_TRUE(user.TreeRename(Active, getPath("Mask"), "Cut-outs"));
  // Fails just when the rename reports success and the row really shows the new name; a refusal in
  // either form will do.
  EXPECT_FALSE(user.TreeRename(Active, top, "Passes") && user.TreeRows(Active)[0] == "Passes");
  EXPECT_EQ(getPasses(), "Cut-outs\n  ID\n  Mask0\n  WireColor\n");
}

TEST_F(PassWindow, FollowsTheDocumentAndKeepsItsLayout) {
  addAll({"Texmap"});
  EXPECT_EQ(getPasses(), "Texmap\n");
  openDocument();
  // Tells the windows of the change; the pump in getPasses then lets the dialog turn to the new,
  // empty document.
  EventAdd();
  EXPECT_EQ(getPasses(), "");

  user.Press(Collapse);
  host->Pump();
  EXPECT_FALSE(user.Visible(Available));
  photograph("collapsed");
  dialog.Close();
  // The same dialog object opens again, so this shows that the layout outlasts Close.
  open();
  EXPECT_FALSE(user.Visible(Available));
  EXPECT_EQ(user.Text(Collapse), ">>");
  user.Press(Collapse);
  EXPECT_TRUE(user.Visible(Available));
}
}
