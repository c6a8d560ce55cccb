// Photographs of all windows.
#include <QApplication>
#include <QPixmap>
#include <QWidget>
#include <algorithm>
#include <filesystem>
#include <map>

#include "cinema/Desktop.h"
#include "cinema/src/gui/HostDialog.h"
#include "cinema/src/gui/ToQt.h"

Int32 PictureWindows(Filename const& folder) { return PictureWindows(folder, {}); }

Int32 PictureWindows(Filename const& folder, std::vector<QWidget*> const& without) {
  std::vector<QWidget*> windows = GetWindows();
  for (auto const& dialog : HostDialog::GetOpen()) windows.push_back(dialog->GetRoot());
  // Plug-ins may bring windows of their own, and some that only stand in ours.
  for (QWidget* const window : QApplication::topLevelWidgets())
    if (window->isVisible() && !window->testAttribute(Qt::WA_DontShowOnScreen) &&
        std::find(windows.begin(), windows.end(), window) == windows.end())
      windows.push_back(window);

  std::filesystem::path const place = folder.GetString().ToUtf8();
  std::error_code error;
  std::filesystem::create_directories(place, error);
  std::map<QString, Int32> taken;  // two windows may have one title
  Int32 count = 0;
  for (QWidget* const window : windows) {
    QString name = window->windowTitle().isEmpty() ? "Window" : window->windowTitle();
    for (QChar& c : name)
      if (!c.isLetterOrNumber() && c != ' ' && c != '-') c = '_';
    Int32 const number = ++taken[name];
    if (number > 1) name += " " + QString::number(number);
    if (std::ranges::find(without, window) != without.end()) continue;
    constexpr int Fast = 89;  // packed by the quickest method, which takes a third of the time
    count += window->grab().save(QString::fromStdString(place / (name.toStdString() + ".png")), "png", Fast);
  }
  return count;
}
