#pragma once

#include <QColorDialog>
#include <QFileDialog>
#include <functional>

namespace Kestal::Nubrix {

// Dialogs that stay open beside their window: the application's own loop serves them, no other one runs. Each widget
// has one at a time.

template<class Dialog> Dialog* openBeside(QWidget& parent, Dialog* dialog) {
  for (Dialog* const former : parent.findChildren<Dialog*>(QString(), Qt::FindDirectChildrenOnly))
    if (former != dialog) former->close();
  dialog->setAttribute(Qt::WA_DeleteOnClose);
  dialog->setModal(false);
  dialog->show();
  return dialog;
}

// `changed` hears of every colour that the user tries; of the first one again when they cancel.
inline void chooseColor(QWidget& parent, QColor const& start, std::function<void(QColor const&)> const& changed) {
  auto* const dialog = new QColorDialog(start, &parent);
  QObject::connect(dialog, &QColorDialog::currentColorChanged, &parent, changed);
  QObject::connect(dialog, &QColorDialog::rejected, &parent, [changed, start] { changed(start); });
  openBeside(parent, dialog);
}

inline void chooseFile(QWidget& parent, QString const& title, QString const& start, QString const& filter,
                       std::function<void(QString const&)> const& chosen) {
  auto* const dialog = new QFileDialog(&parent, title, start, filter);
  dialog->setFileMode(QFileDialog::ExistingFile);
  QObject::connect(dialog, &QFileDialog::fileSelected, &parent, chosen);
  openBeside(parent, dialog);
}

}
