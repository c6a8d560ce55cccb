// The delivered material library in its window, used as a person uses it.
#include "nubrixui/MaterialLibrary.h"

#include <QApplication>
#include <QListView>
#include <fstream>

#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseShader.h"
#include "cinema/BaseTag.h"
#include "cinema/CommandData.h"
#include "cinema/Desktop.h"
#include "cinema/DocumentFile.h"
#include "cinema/HostScript.h"
#include "cinema/NodeTypes.h"
#include "dataobjects/MaterialHandles.h"
#include "dialogs/MaterialLibraryDialog.h"
#include "kestal/DataSource.h"
#include "kestal/FileUtils.h"
#include "materials/shaders/OutputParameters.h"
#include "nubrixui/ErrorWindow.h"
#include "nubrixui/Ui.h"
#include "plugin/PluginIds.h"
#include "support/RunningPlugin.h"
#include "tintora/ColorCorrectMap.h"
#include "tintora/TextureMap.h"

using namespace Kestal::Nubrix;

namespace {

// Drives the library window with scripted mouse, keys and menu answers, and checks what reaches
// the document. The fixture parses a document with one cube, makes it active and opens the dialog
// on a library list, waiting until loading has ended. Tests then act through user() and read back
// the list's model, the document's materials and the cube's texture tag. Drops, drags and menu
// answers are planned in the host script before the mouse action that uses them.
constexpr Int32 NON_MODAL = 20, WINDOW = 1056698, AREA = 1000, MESSAGE = 1001;

class LibraryWindow : public RunningPlugin {
 protected:
  void SetUp() override {
    RunningPlugin::SetUp();
    document = ParseDocument(R"({"cinema": 1, "objects": [{"type": 5159, "name": "Cube"}]})");
    InsertDocument(document);
    SetActiveDocument(document);
    cube = document->FindObject("Cube");
    open(SOURCE_DIR "/res/library.mtl");
  }
  void TearDown() override {
    // The dialog was built on the browser, so it goes first, and both go before the plugin beneath
    // them is torn down.
    dialog.reset();
    browser = {};
    RunningPlugin::TearDown();
  }

  void open(char const* list) {
    browser = Kestal::makeSharedPtr<MaterialLibraryBrowser>();
    // Set before loadLibrary, so the browser already knows its own shared pointer when loading
    // begins.
    browser->weakSelf = browser;
    browser->loadLibrary(Kestal::Io::Path(Kestal::String::fromAscii(list)));
    dialog = std::make_unique<MaterialLibraryDialog>(browser);
    // A failed ASSERT leaves just this helper, not its caller. When that happens during SetUp,
    // GoogleTest does not run the test body.
    ASSERT_TRUE(dialog->Open(NON_MODAL, WINDOW, -1, -1, 800, 600));
    waitForLibrary();
  }
  // Until the window shows it, or why there is none.
  void waitForLibrary() {
    // Any text other than "Loading..." ends the wait, so a failed load gets past here too. Tests
    // tell the two apart by whether AREA exists.
    ASSERT_TRUE(host->PumpUntil([&] { return !(user().Text(MESSAGE) == ::String("Loading...")); }, 60000));
    host->Pump();  // lays it out
  }
  // Looks the window up by its id at each call, so it also finds one that was opened anew, and
  // converts to false when there is none.
  DialogDriver user() { return script.Find(WINDOW); }
  QListView& getList() { return *browser->getDialogWidget()->findChild<QListView*>(); }
  // Clicks into the field and types.
  void search(char const* text) {
    ASSERT_TRUE(user().Mouse(AREA, 60, 18));
    // A letter goes as an upper-case key code together with its own text: "g" is sent as 'G' with
    // "g". One byte is taken at a time, so the text must be ASCII.
    for (char const* letter = text; *letter; ++letter)
      script.Key(std::toupper(*letter), {}, ::String::FromUtf8(letter, 1));
    host->Pump();
  }
  // In the area, in the middle of the first picture.
  QPoint getFirst() {
    // The list gives the place in its viewport, while the mouse counts from the browser's widget,
    // hence the mapping. A search changes the rows, so ask again after one.
    QListView& list = getList();
    QPoint const place = list.visualRect(list.model()->index(0, 0)).center();
    return list.viewport()->mapTo(browser->getDialogWidget(), place);
  }
  void dragFirst() {
    // The moves must be known before the press, because the press runs the whole drag. Where it
    // ends is up to the drop planned before this call; a plan serves one drag, and without one the
    // picture lands nowhere.
    script.PlanDrag({{6, 0}, {20, 0}, {40, 10}});
    QPoint const from = getFirst();
    ASSERT_TRUE(user().Mouse(AREA, from.x(), from.y()));
  }
  int countMaterials() const {
    int count = 0;
    for (BaseMaterial* each = document->GetFirstMaterial(); each; each = each->GetNext()) ++count;
    return count;
  }
  // The cast relies on asking for this same type. A cube without such a tag gives null.
  TextureTag* getTag() const { return static_cast<TextureTag*>(cube->GetTag(NodeType::TextureTag)); }

  HostScript& script = HostScript::Get();
  BaseDocument* document = nullptr;
  BaseObject* cube = nullptr;
  Kestal::SharedPtr<MaterialLibraryBrowser> browser;
  std::unique_ptr<MaterialLibraryDialog> dialog;
};

}

// One drop is one undo step for both the material and its tag. The parts below undo what they did,
// so the next one starts with no materials and a bare cube.
TEST_F(LibraryWindow, FindsAMaterialThatGoesOntoAnObjectInOneStep) {
  ASSERT_TRUE(user().Exists(AREA));
  int const all = getList().model()->rowCount();
  EXPECT_GE(all, 30);
  PictureWindows(SOURCE_DIR "/build/windows/library/all");
  search("gold");
  ASSERT_GE(getList().model()->rowCount(), 1);
  // The division rounds down: with 30 materials the bound is 7, so at most 6 may match.
  EXPECT_LT(getList().model()->rowCount(), all / 4);

  // Large, and small again
  QPoint const first = getFirst();
  // Typing left the keyboard with the search field; the click moves it to the picture, which Space
  // then enlarges.
  EXPECT_TRUE(user().Mouse(AREA, first.x(), first.y()));
  script.Key(Key::Space);
  host->Pump();
  // The large picture is known by its looks: a top-level window without a frame, wider than 300.
  // Qt also lists hidden windows, so visibility has to be asked for.
  auto const isLarge = [] {
    return std::ranges::any_of(QApplication::topLevelWidgets(), [](QWidget const* each) {
      return each->isVisible() && each->windowFlags().testFlag(Qt::FramelessWindowHint) && each->width() > 300;
    });
  };
  EXPECT_TRUE(isLarge());
  PictureWindows(SOURCE_DIR "/build/windows/library");
  script.Key(Key::Space);
  host->Pump();
  EXPECT_FALSE(isLarge());

  // Onto an object
  script.PlanDrop(cube);
  dragFirst();
  ASSERT_TRUE(getTag());
  BaseMaterial* const material = getTag()->GetMaterial();
  ASSERT_TRUE(material) << "it must be in the document";
  EXPECT_EQ(material->GetType(), MaterialType::Physical);
  EXPECT_NE(material->GetName().ToUtf8().find("Gold"), std::string::npos);
  EXPECT_EQ(browser->getLibrary()->getMaterialUsageCount(0), 1);
  ASSERT_TRUE(document->Undo());
  EXPECT_FALSE(getTag());
  EXPECT_EQ(countMaterials(), 0);
  ASSERT_TRUE(document->Redo());
  // Redo has to restore the link from tag to material, not just the tag.
  EXPECT_TRUE(getTag() && getTag()->GetMaterial());
  ASSERT_TRUE(document->Undo());

  // The last tag is the one that is seen.
  BaseTag* former = cube->MakeTag(NodeType::TextureTag);
  script.PlanDrop(cube);
  dragFirst();
  // The cube had one tag, so a next one can only come from the drop.
  ASSERT_TRUE(former->GetNext());
  EXPECT_TRUE(static_cast<TextureTag*>(former->GetNext())->GetMaterial());
  ASSERT_TRUE(document->Undo());
  // MakeTag recorded no undo step, so the test removes this tag itself.
  BaseTag::Free(former);

  // Among the materials
  script.PlanDropOnMaterials();
  dragFirst();
  EXPECT_EQ(countMaterials(), 1);
  ASSERT_TRUE(document->Undo());
  EXPECT_EQ(countMaterials(), 0);

  // Nowhere
  dragFirst();
  EXPECT_EQ(countMaterials(), 0);
  // False means that nothing is left to undo: a drag that ends nowhere must not leave even an
  // empty step.
  EXPECT_FALSE(document->Undo());
}

TEST_F(LibraryWindow, ItsMenuAddsAMaterialAndFindsWhatHasIt) {
  QPoint const first = getFirst();
  auto const choose = [&](char const* entry) {
    // The answer has to be there before the click, since the popup asks for it while the click is
    // handled.
    script.Answer(Ask::Popup, ::String(entry));
    EXPECT_TRUE(user().Mouse(AREA, first.x(), first.y(), 2));
  };
  choose("Add to scene");
  choose("Add to scene");
  ASSERT_EQ(countMaterials(), 2);
  BaseMaterial *const second = document->GetFirstMaterial(), *const former = second->GetNext();
  // Adding the same material twice gives two materials, and their names must differ.
  EXPECT_FALSE(second->GetName() == former->GetName());
  // Without this, a selection left over from adding could pass for the work of the menu entry.
  document->SetActiveMaterial(nullptr);
  choose("Select in scene");
  EXPECT_TRUE(second->HasBits(NodeBit::Selected) && former->HasBits(NodeBit::Selected));
  // The cube gets the copy that comes later in the list, so a search that stops at the first copy
  // would miss it.
  static_cast<TextureTag*>(cube->MakeTag(NodeType::TextureTag))->SetMaterial(former);
  choose("Select objects with this material");
  EXPECT_EQ(document->GetActiveObject(), cube);

  // So do a double click and the keyboard.
  EXPECT_TRUE(user().Mouse(AREA, first.x(), first.y(), 1, {}, true));
  EXPECT_EQ(countMaterials(), 3);
  script.Key(Key::Enter);
  host->Pump();
  EXPECT_EQ(countMaterials(), 4);
}

TEST_F(LibraryWindow, OpensFromTheMenu) {
  // The command opens a window with the same id, so the one from SetUp must be gone.
  dialog.reset();
  ASSERT_TRUE(CallCommand(WINDOW));
  waitForLibrary();
  EXPECT_TRUE(user().Exists(AREA));
  EXPECT_TRUE(CallCommand(WINDOW));
  user().CloseWindow();
  // The command ran twice but one close is enough, so the second call opened no further window.
  EXPECT_FALSE(user());
}

TEST_F(LibraryWindow, EveryMaterialIsWhole) {
  MaterialLibrary::Library const& library = *browser->getLibrary();
  for (int i = 0; i < library.getMaterialCount(); ++i) {
    std::string const name = library.getMaterialName(i).toUtf8();
    EXPECT_FALSE(library.getMaterial(i).preview.get().empty()) << name;
    BaseMaterial* material = importLibraryMaterial(library, i);
    ASSERT_TRUE(material) << name;
    EXPECT_EQ(material->GetName().ToUtf8(), name);
    // The imported material was not put into a document, so the test has to free it.
    BaseMaterial::Free(material);
  }
}

// The libraries give three times the value that the shader has.
TEST_F(LibraryWindow, SaturationIsThatOfTheShader) {
  using namespace Kestal;
  auto const toPath = [](std::filesystem::path const& path) {
    return Kestal::Io::Path(Kestal::String::fromUtf8(path.string()));
  };
  // Builds a library of one material: the list names a.material, which lies in "materials" below
  // the folder that KESTAL_DATA_DIR names during the import.
  std::filesystem::create_directories(folder / "materials");
  std::ofstream(folder / "list.mtl")
      << R"({"version": 1, "materials": [{"id": "a", "name": "Wood", "file": "a.material"}]})";
  auto const image = makeEntity<TextureMap>();
  image->data.dataSource = makeEntity<FileDataSource>(toPath("wood.jpg"), Optional<StringView>());
  auto const corrected = makeEntity<ColorCorrectMap>();
  corrected->data.input = ColorOrMap(image);
  // Three times 0.2, the value expected in the shader below.
  corrected->data.saturation = 0.6f;
  auto const written = makeEntity<PhysicalMtlHandle>();
  written->data.baseColor = MaterialMapSlot(Rgb(1, 1, 1), corrected);
  MaterialLibrary::writeMaterialFile(toPath(folder / "materials/a.material"), written);

  setenv("KESTAL_DATA_DIR", folder.c_str(), 1);
  MaterialLibrary::Library library;
  library.addLocalMaterials(MaterialLibrary::LibrarySource::File, toPath(folder / "list.mtl"));
  BaseMaterial* material = importLibraryMaterial(library, 0);
  // Unset before the next ASSERT, which would otherwise leave the variable behind for later tests
  // when it fails.
  unsetenv("KESTAL_DATA_DIR");
  ASSERT_TRUE(material);
  // Ends as null when no shader in this row is of the Output type.
  BaseShader* shader = material->GetFirstShader();
  while (shader && shader->GetType() != ShaderType::Output) shader = shader->GetNext();
  ASSERT_TRUE(shader);
  EXPECT_NEAR(shader->GetDataInstance()->GetFloat(OutputParameter::Saturation), 0.2, 1e-6);
  BaseMaterial::Free(material);
}

TEST_F(LibraryWindow, SaysOnceWhyThereIsNone) {
  // SetUp has already opened a window on the good library under this id.
  dialog.reset();
  // The error window is shared and keeps its messages, so earlier ones would be counted below.
  Ui::getErrorWindow().clear();
  open(SOURCE_DIR "/README.md");
  EXPECT_FALSE(user().Exists(AREA));
  EXPECT_EQ(user().Text(MESSAGE).ToUtf8(), "Failed to load material library");
  auto const messages = Ui::getErrorWindow().getMessages();
  auto const isAboutIt = [](ErrorWindow::Shown const& shown) {
    return bool(Kestal::StringView(shown.message.message).find(L"README.md"));
  };
  EXPECT_EQ(std::ranges::count_if(messages, isAboutIt), 1);
  EXPECT_FALSE(browser->getLibrary());
}
