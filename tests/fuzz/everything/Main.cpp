// everything SEED [COUNT]: for each seed several documents are open while a user, scripts and other programs do all at
// once: edits of any parameter, undo, conversions, previews, renders of all kinds, saves, and files that vanish.
#include <iostream>
#include <thread>

#include "cinema/BaseDraw.h"
#include "cinema/BaseMaterial.h"
#include "cinema/DocumentFile.h"
#include "cinema/HostScript.h"
#include "cinema/MaterialPreview.h"
#include "cinema/MultipassBitmap.h"
#include "cinema/PluginEntry.h"
#include "conversion/scene/SceneConverter.h"
#include "fuzz/storm/Documents.h"
#include "fuzz/storm/Edits.h"
#include "fuzz/storm/Seeds.h"
#include "renderer/GlobalRenderInterface.h"
#include "renderer/RenderSession.h"
#include "renderer/newir/InteractiveHandler.h"

using namespace Kestal::Nubrix;
using Kestal::Flags;
namespace fs = std::filesystem;

namespace {

constexpr Int32 BINARY = DocumentFormat::Binary, JSON = DocumentFormat::Json;
constexpr char const *IMAGE = SOURCE_DIR "/tests/fuzz/seeds/ImageFile/png", *TEXTURES = "textures",
                     *SAVED = "everything.c4d";
constexpr Int32 TEXTURE_COUNT = 4;

fs::path getTexture(Int32 index) { return fs::path(TEXTURES) / (std::to_string(index) + ".png"); }

// The actions here take the open documents from the host at the moment they run and keep no
// pointer for the next one, which may find that document killed.
class Everything : Edits {
 public:
  using Edits::Edits;

  // Actions need an open document, so one is there before the first. At the end the order counts:
  // the render and the previews come to rest before the documents they may read are killed, and
  // the main loop turns once more after that.
  void live() {
    constexpr Int32 ACTIONS = 60;
    openDocument();
    for (Int32 i = 0; i < ACTIONS; ++i) act();
    cancelAndWait();
    WaitForPreviews(LONGEST_WAIT);
    while (BaseDocument* open = GetFirstDocument()) KillDocument(open);
    mHost.Pump();
  }

 private:
  using Interface = GlobalRenderInterface;
  using StartFlag = Interface::StartFlag;
  static constexpr Int32 LONGEST_WAIT = 100000, MOST_DOCUMENTS = 5;

  void act() {
    struct Action {
      char const* name;
      void (Everything::*act)();
    };
    // A row that stands twice weighs double: with 39 rows and an even pick, undo comes twice for
    // one redo.
    static constexpr Action ACTIONS[] = {
        {"change parameters", &Everything::changeParameters},
        {"change parameters", &Everything::changeParameters},
        {"use parameters", &Everything::useParameters},
        {"use parameters", &Everything::useParameters},
        {"shape an object", &Everything::shapeObject},
        {"shape an object", &Everything::shapeObject},
        {"press a button", &Everything::pressButton},
        {"insert", &Everything::insertNodes},
        {"insert proxies and volumes", &Everything::insertFromFiles},
        {"use proxies and volumes", &Everything::useFiles},
        {"use proxies and volumes", &Everything::useFiles},
        {"remove", &Everything::removeNodes},
        {"move", &Everything::moveObject},
        {"copy", &Everything::copyNodes},
        {"paste", &Everything::pasteNodes},
        {"undo", &Everything::undo},
        {"undo", &Everything::undo},
        {"redo", &Everything::redo},
        {"change the time", &Everything::changeTime},
        {"convert", &Everything::convert},
        {"open a document", &Everything::openDocument},
        {"close a document", &Everything::closeDocument},
        {"switch documents", &Everything::switchDocuments},
        {"switch documents", &Everything::switchDocuments},
        {"save and load", &Everything::saveAndLoad},
        {"merge", &Everything::merge},
        {"change a texture file", &Everything::changeTexture},
        {"look at materials", &Everything::lookAtMaterials},
        {"change views", &Everything::changeViews},
        {"render in the window", &Everything::renderInWindow},
        {"render in the window", &Everything::renderInWindow},
        {"render in a view", &Everything::renderInView},
        {"render a final picture", &Everything::renderFinal},
        {"cancel and wait", &Everything::cancelAndWait},
        {"cancel", &Everything::cancel},
        {"stop", &Everything::stop},
        {"take the picture", &Everything::takePicture},
        {"wait", &Everything::wait},
        {"wait for the picture", &Everything::waitForPicture},
    };
    constexpr unsigned LONGEST_ACTION = 240;  // seconds
    Action const& action = mDice.pick(ACTIONS);
    // Flushed before the action runs, so that the output names the one that hung or crashed.
    std::cout << "  " << action.name << std::endl;
    // A new alarm replaces the one before, so the time counts for a single action. The last one
    // keeps running through the end of live(), which must fit into what is left of it.
    alarm(LONGEST_ACTION);
    (this->*action.act)();
  }

  // --- documents ---

  static std::vector<BaseDocument*> getDocuments() {
    std::vector<BaseDocument*> all;
    for (BaseDocument* each = GetFirstDocument(); each; each = each->GetNext()) all.push_back(each);
    return all;
  }
  void open(BaseDocument* opened) {
    InsertDocument(opened);
    SetActiveDocument(opened);
    finishEdit();
  }
  void openDocument() {
    // At five it closes one instead. closeDocument() may call back here, but then only four are
    // left, so the two do not chase each other.
    if (getDocuments().size() >= MOST_DOCUMENTS) return closeDocument();
    BaseDocument* const made = makeDocument(mDice, mFiles, mDice.chance(0.5));
    made->GetRenderBaseDraw()->Resize(1 + mDice.roll(60), 1 + mDice.roll(60));
    open(made);
  }
  void closeDocument() {
    // Any open document may go, not just the active one. The pick needs at least one, which the
    // last line here keeps true for the next action.
    BaseDocument* closed = mDice.pick(getDocuments());
    KillDocument(closed);
    if (!GetActiveDocument()) openDocument();
  }
  void switchDocuments() { SetActiveDocument(mDice.pick(getDocuments())); }
  void saveAndLoad() {
    bool const isBinary = mDice.chance(0.5);
    Filename const file(isBinary ? SAVED : "everything.json");
    if (!SaveDocument(&document(), file, 0, isBinary ? BINARY : JSON)) report("the document cannot be saved");
    String error;
    BaseDocument* loaded = LoadDocument(file, SCENEFILTER(0), nullptr, &error);
    if (!loaded) report("the saved document cannot be read: " + error.ToUtf8());
    // open() hands the loaded document to the host. With five open, or on the other half of the
    // throws, it still belongs to this method and must be freed.
    if (getDocuments().size() < MOST_DOCUMENTS && mDice.chance(0.5)) return open(loaded);
    BaseDocument::Free(loaded);
  }
  void merge() {
    constexpr std::size_t MOST_NODES = 300;
    // The size is checked before the merge: 299 nodes still take in a whole file, 300 do not. The
    // file is the last binary save, JSON goes elsewhere; before the first such save it does not
    // exist, so a merge that fails is no finding.
    if (findNodes().size() < MOST_NODES) MergeDocument(&document(), Filename(SAVED), SCENEFILTER(0));
    finishEdit();
  }
  void convert() {
    // 1 to 7, so at least one of the lowest three bits is set; 5 sets the first and the third.
    Flags<SceneConverter::ConversionType> const types(1 + mDice.roll(7));
    // Turns the main loop in the middle of the conversion, in about three of ten calls, so that
    // what is queued there meets it under way.
    auto const progress = [this] {
      if (mDice.chance(0.3)) mHost.Pump();
    };
    SceneConverter::convertScene(document(), types, progress, true);
    finishEdit();
  }

  // --- what shows them ---

  // By somebody else: it vanishes, is damaged or replaced.
  void changeTexture() {
    fs::path const texture = getTexture(mDice.roll(TEXTURE_COUNT));
    // copy_file() without options throws if the target exists, so the old one goes first; removing
    // one that has already vanished is no error. Of 100 calls about 30 leave no file, 35 a whole
    // one and 35 one cut to half its length.
    fs::remove(texture);
    if (mDice.chance(0.3)) return;
    fs::copy_file(IMAGE, texture);
    if (mDice.chance(0.5)) fs::resize_file(texture, fs::file_size(texture) / 2);
  }
  void lookAtMaterials() {
    for (BaseMaterial* material = document().GetFirstMaterial(); material; material = material->GetNext())
      material->GetPreview(0), material->GetViewTexture();
    if (mDice.chance(0.3)) WaitForPreviews(500);
  }
  void changeViews() {
    Int32 const count = document().GetViewCount(), width = 1 + mDice.roll(100), height = 1 + mDice.roll(100);
    // Needs at least one view, so the last case below closes none when only one is left.
    BaseDraw* const view = document().GetView(mDice.roll(count));
    switch (mDice.roll(4)) {
      case 0:
        if (count < 5) document().AddView(width, height);
        break;
      case 1:
        view->Activate();
        break;
      case 2:
        view->Resize(width, height);
        break;
      case 3:
        if (count > 1) view->CloseView();
        break;
    }
  }

  // --- renders ---

  Flags<StartFlag> pickRestart() { return mDice.chance(0.5) ? Flags(StartFlag::Restart) : Flags<StartFlag>(); }
  void renderInWindow() { Interface::startRendering(pickRestart() | StartFlag::Interactive); }
  void renderInView() { Interface::startRendering(pickRestart() | StartFlag::Interactive | StartFlag::Viewport); }
  void renderFinal() {
    auto const flags = pickRestart() | (mDice.chance(0.5) ? StartFlag::FrameBufferWindow : StartFlag::PictureViewer);
    mDice.chance(0.6) ? Interface::startRendering(flags) : Interface::resumeLastRender(flags);
  }
  void cancelAndWait() {
    if (!Interface::cancelRendering(Interface::StopFlag::Wait)) report("the render does not end");
  }
  void cancel() { Interface::cancelRendering({}); }
  void stop() { Interface::tryStopRendering({}); }
  // As other plug-ins do, on a thread of theirs.
  void takePicture() {
    std::thread taker([] {
      MultipassBitmap* copy = Interface::cloneMultipassBitmap(nullptr, Interface::CloneBitmapFlag::CloneRunning);
      MultipassBitmap::Free(copy);
    });
    // In half the cases the cancel races with the copying. The copy belongs to the taker, which
    // frees it on its own thread.
    if (mDice.chance(0.5)) cancel();
    // A std::thread that is destroyed before it is joined ends the program.
    taker.join();
  }
  void wait() {
    // The condition never holds, so the host handles its events for the full 1 to 60 milliseconds.
    mHost.PumpUntil([] { return false; }, 1 + mDice.roll(60));
  }
  void waitForPicture() {
    auto const isThere = [] {
      auto const session = Interface::getInteractiveSession();
      // Nothing running counts as done. A render that runs without an interactive session has to
      // end first.
      return !Interface::getRunningState() || (session && session->interactiveHandler.isUpToDate());
    };
    if (!mHost.PumpUntil(isThere, LONGEST_WAIT)) report("the interactive picture is never up to date");
  }
};

// What documents may name. Every other file is one of those that change.
std::vector<Filename> prepareFiles() {
  // What an earlier seed saved must not reach merge() in this one, or the same seed would not
  // repeat.
  fs::remove(SAVED);
  fs::create_directories(TEXTURES);
  // Overwriting also mends textures that an earlier storm cut.
  for (Int32 i = 0; i < TEXTURE_COUNT; ++i) fs::copy_file(IMAGE, getTexture(i), fs::copy_options::overwrite_existing);
  std::vector<Filename> files = findFiles(SOURCE_DIR "/tests");
  // The count is taken first, as the list grows in the loop. It doubles: ten found files are
  // followed by textures 0, 1, 2, 3, 0, 1 and so on up to ten entries, so an even pick names a
  // changing file half the time.
  for (std::size_t i = 0, count = files.size(); i < count; ++i)
    files.emplace_back(fs::absolute(getTexture(Int32(i) % TEXTURE_COUNT)).c_str());
  return files;
}

void live(Host& host, Dice& dice) {
  HostScript::Get().Always(Ask::Question, GeData(true));
  std::vector<Filename> const files = prepareFiles();
  Everything(host, dice, files).live();
}

}

int main(int argc, char** argv) {
  auto const load = [](Host& host) { return host.Attach(CinemaPluginEntry, SOURCE_DIR) != nullptr; };
  return runSeeds(argc, argv, {.load = load, .live = live});
}
