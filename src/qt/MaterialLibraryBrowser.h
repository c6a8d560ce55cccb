#pragma once

#include <utility>

#include "foundation/Expected.h"
#include "foundation/Future.h"
#include "kestal/Geometry.h"
#include "kestal/WindowSystem.h"
#include "nubrixui/MaterialLibrary.h"

class QWidget;

namespace Kestal::Nubrix {

namespace MaterialLibraryQt {
class BrowserDialog;
class MaterialModel;
}

// Owns the window of the material library, loads the library behind it and passes on what the user does there. Lives in
// a shared pointer whose maker sets `weakSelf`, because the loading task may outlive it. Main thread. What the user
// does while the library loads waits for it.
class MaterialLibraryBrowser : public Noncopyable {
 public:
  using MaterialAction = Function<void(MaterialLibrary::Library&, int materialIndex)>;

  MaterialLibraryBrowser();
  ~MaterialLibraryBrowser();
  void loadLibrary(Io::Path const&);             // in the background
  bool isLibraryLoaded() const;                  // or failed; does not wait
  MaterialLibrary::Library* getLibrary() const;  // waits; null: there is none
  void setOnMaterialDragStartCallback(MaterialAction const&);
  Stack<std::pair<String, Function<void(int)>>> getMaterialMenuActions(int materialIndex) const;
  int materialIndexByPosition(QWidget*, Pixel const&) const;  // -1: there is none
  void show(bool visible);
  void closeBiggerPreview();
  WindowHandle getNativeHandle() const;
  QWidget* getDialogWidget();

  WeakPtr<MaterialLibraryBrowser> weakSelf;
  MaterialAction onAddToScene, onSelectInScene, onSelectObjectsWithMaterial;

 private:
  using LoadedLibrary = Expected<SharedPtr<MaterialLibrary::Library>, String>;
  SharedPtr<MaterialLibrary::Library> getLoadedLibrary() const;  // waits
  void showLibrary();                                            // or say why there is none

  AutoPtr<MaterialLibraryQt::BrowserDialog> mDialog;
  AutoPtr<MaterialLibraryQt::MaterialModel> mModel;  // the one that the window shows
  SharedFuture<LoadedLibrary> mLibrary;              // of the last call of loadLibrary
};

}
