/*
 * Keeps a dialog, its model and the future of a library in step. loadLibrary submits a task that
 * reads the file away from the main thread and then posts showLibrary back to it, which puts a new
 * model into the dialog. What the user picks in the dialog goes through getLoadedLibrary, which
 * waits for the future and yields null on failure, so an action runs with a library or not at all.
 */
#include "qt/MaterialLibraryBrowser.h"

#include <QListView>

#include "kestal/KestalStyle.h"
#include "kestal/MainThread.h"
#include "nubrixui/MaterialLibraryQt.h"
#include "utils/Logging.h"
#include "utils/Utils.h"

namespace Kestal::Nubrix {

using MaterialLibrary::Library;
using MaterialLibraryQt::BrowserDialog;
using MaterialLibraryQt::MaterialModel;

MaterialLibraryBrowser::MaterialLibraryBrowser() : mDialog(makeAutoPtr<BrowserDialog>(nullptr)) {
  // Empty until a library is loaded.
  mModel = makeAutoPtr<MaterialModel>(makeSharedPtr<Library>(), nullptr);
  mDialog->setMaterialModel(mModel.get());

  // Takes a pointer to the member, not its value: the action is looked up when the user picks it,
  // so it may be set after construction, and an empty one does nothing. The local shared pointer
  // keeps the library alive during the action, even if that starts another load.
  auto const call = [this](MaterialAction MaterialLibraryBrowser::*action) {
    return [this, action](int index) {
      if (auto const library = getLoadedLibrary(); library && this->*action) (this->*action)(*library, index);
    };
  };
  mDialog->addMaterialMenuAction("Add to scene", call(&MaterialLibraryBrowser::onAddToScene));
  mDialog->addMaterialMenuAction("Select in scene", call(&MaterialLibraryBrowser::onSelectInScene));
  mDialog->addMaterialMenuAction("Select objects with this material",
                                 call(&MaterialLibraryBrowser::onSelectObjectsWithMaterial));
  mDialog->setOnMaterialDoubleClickedCallback(call(&MaterialLibraryBrowser::onAddToScene));
  mDialog->setOnPreviewOpendedCallback(
      [](WindowHandle preview) { setOwnerFromNativeHandleQt(preview, getMainC4DWindowHandle()); });
}

MaterialLibraryBrowser::~MaterialLibraryBrowser() = default;

// Turns an exception into an error value, so that a bad file still ends the task with a value and
// showLibrary can report the message.
static auto readLibrary(Io::Path const& path) -> Expected<SharedPtr<Library>, String> {
  try {
    auto const library = makeSharedPtr<Library>();
    library->addLocalMaterials(MaterialLibrary::LibrarySource::File, path);
    return library;
  } catch (std::exception const& problem) { return String::fromUtf8(problem.what()); }
}

void MaterialLibraryBrowser::loadLibrary(Io::Path const& path) {
  auto const task = makeSharedPtr<SharedFutureTask<LoadedLibrary>>([path, browser = weakSelf] {
    LoadedLibrary const library = readLibrary(path);
    auto const show = [browser] {
      if (auto const alive = browser.lock()) alive->showLibrary();
    };
    // Posted before the task has returned its value, which is why showLibrary has to wait first.
    executeInMainThread(show, MainThreadFlag::Deferred);
    return library;
  });
  // Set before the task is submitted, so that the posted showLibrary finds this future and not the
  // former one.
  mLibrary = SharedFuture<LoadedLibrary>(task);
  Scheduler::highPriorityInstance()->submit(task, TaskPriority::Normal, TaskNesting::Independent);
}

// The newest one, also when an older one has just been read.
void MaterialLibraryBrowser::showLibrary() {
  // After loads A and B in quick succession, the call posted by A waits for B and shows B; the
  // call posted by B then shows it once more.
  mLibrary.getTask()->wait();
  if (!mLibrary.isFinishedWithValue()) return;
  LoadedLibrary const& loaded = mLibrary.get();
  if (!loaded) return reportError("Failed to load material library: " + loaded.error());
  auto model = makeAutoPtr<MaterialModel>(*loaded, nullptr);
  // The dialog gets the new model before the assignment below destroys the old one, so it does not
  // point to a dead model in between.
  mDialog->setMaterialModel(model.get());
  mModel = std::move(model);
}

bool MaterialLibraryBrowser::isLibraryLoaded() const { return mLibrary && mLibrary.isDone(); }

SharedPtr<Library> MaterialLibraryBrowser::getLoadedLibrary() const {
  if (!mLibrary) return {};
  mLibrary.getTask()->wait();
  // Two ways to fail: the task ended without a value, or its value is an error.
  if (!mLibrary.isFinishedWithValue() || !mLibrary.get()) return {};
  return *mLibrary.get();
}
// The temporary shared pointer ends here; the library lives on through mLibrary, which the next
// loadLibrary replaces.
Library* MaterialLibraryBrowser::getLibrary() const { return getLoadedLibrary().get(); }

void MaterialLibraryBrowser::setOnMaterialDragStartCallback(MaterialAction const& callback) {
  // The callback is copied now, unlike the menu actions, which are read when they run.
  mDialog->setOnMaterialDragStartCallback([this, callback](int index) {
    if (auto const library = getLoadedLibrary()) callback(*library, index);
  });
}

Stack<std::pair<String, Function<void(int)>>> MaterialLibraryBrowser::getMaterialMenuActions(int materialIndex) const {
  Stack<std::pair<String, Function<void(int)>>> actions;
  for (BrowserDialog::MaterialMenuAction const& action : mDialog->getMaterialMenuActions())
    actions.push_back({action.label(materialIndex), action.callback});
  return actions;
}

int MaterialLibraryBrowser::materialIndexByPosition(QWidget* widget, Pixel const& position) const {
  // The widget under the pointer may be a part of the list, such as its viewport, so the search
  // climbs through the parents.
  for (QWidget* each = widget; each; each = each->parentWidget())
    if (auto const* const list = qobject_cast<QListView*>(each))
      return mModel->modelIndexToMaterialIndex(list->indexAt({position.x, position.y}));
  return -1;
}

void MaterialLibraryBrowser::show(bool visible) { visible ? mDialog->show() : void(mDialog->close()); }
void MaterialLibraryBrowser::closeBiggerPreview() { mDialog->closeBiggerPreview(); }
WindowHandle MaterialLibraryBrowser::getNativeHandle() const { return mDialog->getNativeHandle(); }
QWidget* MaterialLibraryBrowser::getDialogWidget() { return mDialog.get(); }

}
