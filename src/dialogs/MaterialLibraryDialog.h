#pragma once

#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/GeDialog.h"
#include "cinema/GeUserArea.h"
#include "qt/MaterialLibraryBrowser.h"

class QWidget;

namespace Kestal::Nubrix {

class UndoHandle;
class WidgetProxyAdapter;

// A material of the library for the active document. It is inserted nowhere and belongs to the caller; null: there is
// no document, or the material's file is damaged.
BaseMaterial* importLibraryMaterial(MaterialLibrary::Library const&, int index);
// Puts the materials that a layered one uses into the document: all that `root` leads to, without itself.
void insertSubmaterials(BaseMaterial&, BaseMaterial* root, BaseDocument*, UndoHandle&);

// Shows the browser's widget in a window of the host: draws it, and passes on mouse and keys. What the user does with a
// material there ends in the active document.
class MaterialLibraryUserArea : public GeUserArea {
 public:
  explicit MaterialLibraryUserArea(SharedPtr<MaterialLibraryBrowser> const&);
  ~MaterialLibraryUserArea() override;
  void invalidateDialogHandle();  // its window is going

  Bool Init() override;
  Bool GetMinSize(Int32& w, Int32& h) override;
  void Sized(Int32 w, Int32 h) override;
  void DrawMsg(Int32 x1, Int32 y1, Int32 x2, Int32 y2, BaseContainer const&) override;
  Bool InputEvent(BaseContainer const&) override;
  Bool Message(BaseContainer const&, BaseContainer& result) override;

 private:
  void connectActions();  // what the browser calls
  void disconnectActions();
  void synchronizePosition();
  void keyboardEvent(Int32 channel, BaseContainer const&);
  Bool mouseEvent(Int32 channel, BaseContainer const&);
  void mouseClickEvent(Int32 channel, Pixel, BaseContainer const&);
  Bool tellCursor(BaseContainer const& request, BaseContainer& result);
  void onContextMenu(QWidget*, Pixel const&);
  bool handleMaterialDragAndDrop(MaterialLibrary::Library const&, int index);

  struct FreeBitmap {
    void operator()(BaseBitmap* bitmap) const { BaseBitmap::Free(bitmap); }
  };

  static MaterialLibraryUserArea* mLastMouseMoveUi;  // the one that the pointer is over
  std::unique_ptr<BaseBitmap, FreeBitmap> mPixels;
  BaseContainer const* mCurrentInput = nullptr;  // while it is handled: a drag can only start then
  std::unique_ptr<WidgetProxyAdapter> mAdapter;
  SharedPtr<MaterialLibraryBrowser> mBrowser;
};

// The material library in a window of the host.
class MaterialLibraryDialog : public GeDialog {
 public:
  explicit MaterialLibraryDialog(SharedPtr<MaterialLibraryBrowser> const&);
  ~MaterialLibraryDialog() override;
  Bool CreateLayout() override;
  void Timer(BaseContainer const&) override;
  void DestroyWindow() override;

 private:
  bool addContent();  // the library, or why there is none; false: it is still loading

  MaterialLibraryUserArea mArea;
  SharedPtr<MaterialLibraryBrowser> mBrowser;
};

}
