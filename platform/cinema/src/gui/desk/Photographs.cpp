// Photographs of every window that the menus reach.
#include <QApplication>
#include <QWidget>
#include <algorithm>

#include "cinema/CommandData.h"
#include "cinema/Desktop.h"
#include "cinema/Host.h"
#include "cinema/HostScript.h"
#include "cinema/MaterialPreview.h"
#include "cinema/Menus.h"
#include "cinema/src/MenuText.h"
#include "cinema/src/gui/HostDialog.h"
#include "cinema/src/gui/Interface.h"

namespace {

// Commands that open something, as their names say.
void FindOpening(BaseContainer const& menu, std::vector<Int32>& commands) {
  for (Int32 i = 0; GeData const* entry = menu.DataAt(i); ++i) {
    if (BaseContainer const* const submenu = const_cast<GeData*>(entry)->FindContainer()) {
      FindOpening(*submenu, commands);
      continue;
    }
    Int32 const id = menu.IdAt(i) == MenuElement::Command ? GetMenuCommand(entry->GetString()) : 0;
    Bool const isNew = std::ranges::find(commands, id) == commands.end();
    if (id && isNew && CommandName(id).ToUtf8().ends_with("…")) commands.push_back(id);
  }
}

std::vector<QWidget*> GetVisibleWindows() {
  std::vector<QWidget*> windows;
  for (QWidget* const window : QApplication::topLevelWidgets())
    if (window->isVisible()) windows.push_back(window);
  return windows;
}

void Settle() {
  constexpr Int32 LongestMs = 5000, DrawingMs = 100;
  WaitForPreviews(LongestMs);
  Host::Get()->PumpUntil([] { return false; }, DrawingMs);
  // Plug-ins look by a timer whether what they show is ready.
  auto const isDone = [] {
    return std::ranges::none_of(HostDialog::GetOpen(), [](auto const& dialog) { return dialog->timer.IsRunning(); });
  };
  Host::Get()->PumpUntil(isDone, LongestMs);
}

}

Int32 PictureEveryWindow(Filename const& folder) {
  // Nobody answers, and modal windows are closed as soon as their picture is there.
  HostScript& script = HostScript::Get();
  for (Ask const kind : {Ask::Message, Ask::Question, Ask::Rename, Ask::Color, Ask::File, Ask::Popup})
    script.Always(kind, GeData(false));
  ShowDesktop();
  Settle();
  Int32 count = PictureWindows(folder);
  std::vector<QWidget*> const first = GetVisibleWindows();
  auto const takeOthers = [&] {
    // Some close by themselves; of those that stay the second picture replaces the first.
    Int32 const early = PictureWindows(folder, first);
    Settle();
    std::vector<QWidget*> others = GetVisibleWindows();
    std::erase_if(others, [&](QWidget* window) { return std::ranges::find(first, window) != first.end(); });
    count += others.empty() ? early : PictureWindows(folder, first);
    for (QWidget* const window : others) window->close();
  };
  script.OnDialog("", [&](DialogDriver&) {
    if (QApplication::activeModalWidget()) takeOthers();
  });

  std::vector<Int32> commands;
  for (char const* const menu : {"M_EDITOR", "M_MATERIAL_MANAGER", "M_PV"})
    FindOpening(*GetMenuResource(menu), commands);
  for (Int32 const command : commands) {
    CallCommand(command);
    takeOthers();
    constexpr Int32 OptionButton = 0x4000000;
    if (GetCommandInfo(command) & OptionButton && CallOption(command)) takeOthers();
  }
  constexpr Int32 ShowRareDialogs = 450000900;  // those that only some documents and renders bring up
  Host::Get()->Send(ShowRareDialogs);
  script.Reset();
  return count;
}
