#pragma once

#include <QAbstractListModel>
#include <QWidget>

#include "foundation/Function.h"
#include "kestal/WindowSystem.h"
#include "nubrixui/MaterialLibrary.h"

namespace Kestal::Nubrix::MaterialLibraryQt {

class MaterialModel : public QAbstractListModel {
 public:
  explicit MaterialModel(SharedPtr<MaterialLibrary::Library>, QObject* parent = nullptr);
  int modelIndexToMaterialIndex(QModelIndex const&) const;  // −1 for an invalid one
  int rowCount(QModelIndex const& parent = {}) const override;
  QVariant data(QModelIndex const&, int role = Qt::DisplayRole) const override;
};

// holds a QListView over the model, a category tree, a search field
class BrowserDialog : public QWidget {
 public:
  struct MaterialMenuAction {
    Function<String(int)> label;
    Function<void(int)> callback;
  };
  explicit BrowserDialog(QWidget* parent);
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
};

}
