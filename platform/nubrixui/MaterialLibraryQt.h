#pragma once

#include <QAbstractListModel>
#include <QPixmap>
#include <QPointer>
#include <QWidget>
#include <vector>

#include "foundation/Function.h"
#include "kestal/WindowSystem.h"
#include "nubrixui/MaterialLibrary.h"

class QLabel;
class QLineEdit;
class QSlider;
class QTreeWidget;

// The widgets of the material library. All indices in callbacks are those of the library.
namespace Kestal::Nubrix::MaterialLibraryQt {

// The materials that are shown: all, or those of a category that fit what the user types.
class MaterialModel : public QAbstractListModel {
 public:
  explicit MaterialModel(SharedPtr<MaterialLibrary::Library>, QObject* parent = nullptr);
  int modelIndexToMaterialIndex(QModelIndex const&) const;  // −1 for an invalid one
  int rowCount(QModelIndex const& parent = {}) const override;
  QVariant data(QModelIndex const&, int role = Qt::DisplayRole) const override;

  MaterialLibrary::Library const& getLibrary() const { return *mLibrary; }
  // Every word must begin one in the material's name or in those of its categories. Null: all categories.
  void filter(MaterialLibrary::Category const*, QString const& words);
  QString getCategories(int materialIndex) const;  // "Metals · Gold"
  QPixmap loadPreview(int materialIndex, int size) const;

 private:
  void describe(MaterialLibrary::Category const&, QString const& path);

  SharedPtr<MaterialLibrary::Library> mLibrary;
  std::vector<QString> mCategories;  // by material
  std::vector<int> mShown;
  mutable std::vector<QPixmap> mThumbnails;  // by material; made when they are first seen
};

// A list of pictures beside the tree of categories, and a field to search. It also works without a window of its own,
// drawn into pixels.
class BrowserDialog : public QWidget {
 public:
  struct MaterialMenuAction {
    Function<String(int)> label;
    Function<void(int)> callback;
  };
  explicit BrowserDialog(QWidget* parent);
  ~BrowserDialog() override;
  void setMaterialModel(MaterialModel*);  // not owned
  void addMaterialMenuAction(String const& label, Function<void(int)> const&);
  Stack<MaterialMenuAction> const& getMaterialMenuActions() const;  // in order of addition
  void setOnMaterialDoubleClickedCallback(Function<void(int)> const&);
  // instead of a Qt drag; called inside the mouse event
  void setOnMaterialDragStartCallback(Function<void(int)> const&);
  void setOnPreviewOpendedCallback(Function<void(WindowHandle)> const&);  // spelling as callers write it
  void openBiggerPreview(int index);
  void closeBiggerPreview();
  WindowHandle getNativeHandle();

 private:
  class MaterialList;
  class Preview;

  void contextMenuEvent(QContextMenuEvent*) override;
  void hideEvent(QHideEvent*) override;
  void listCategories();
  void applyFilter();
  void togglePreview(int index);

  QPointer<MaterialModel> mModel;
  QLineEdit* mSearch;
  QTreeWidget* mCategories;
  QSlider* mSize;
  QLabel* mCount;
  MaterialList* mList;
  std::unique_ptr<Preview> mPreview;  // made at its first use
  Stack<MaterialMenuAction> mActions;
  Function<void(int)> mOnDoubleClick, mOnDragStart;
  Function<void(WindowHandle)> mOnPreviewOpened;
};

}
