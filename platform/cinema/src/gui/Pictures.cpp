// Photographs of the host's windows.
#include <QPixmap>
#include <QWidget>
#include <filesystem>

#include "cinema/Desktop.h"
#include "cinema/src/gui/HostDialog.h"
#include "cinema/src/gui/ToQt.h"

Int32 PictureWindows(const Filename& folder) {
  std::vector<QWidget*> windows = GetWindows();
  for (auto const& dialog : HostDialog::GetOpen()) windows.push_back(dialog->GetRoot());

  std::filesystem::path const place = folder.GetString().ToUtf8();
  std::error_code error;
  std::filesystem::create_directories(place, error);
  Int32 count = 0;
  for (QWidget* const window : windows) {
    QString name = window->windowTitle().isEmpty() ? "window" : window->windowTitle();
    for (QChar& c : name)
      if (!c.isLetterOrNumber() && c != ' ' && c != '-') c = '_';
    // Two windows may have one title.
    std::filesystem::path file = place / (name.toStdString() + ".png");
    for (int i = 2; std::filesystem::exists(file) && i < 100; ++i)
      file = place / (name.toStdString() + " " + std::to_string(i) + ".png");
    count += window->grab().save(QString::fromStdString(file));
  }
  return count;
}
