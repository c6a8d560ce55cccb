/*
 * Turns the host's menu containers into Qt menus. FillMenuBar empties the bar and gives each
 * filled container a top menu, and FillMenu goes through the entries, calling itself for submenus.
 * Text, shortcut and state of a command are asked again at each opening, while its icon is fetched
 * once, at filling.
 */
#include "cinema/src/gui/desk/MenuFilling.h"

#include <QMenuBar>
#include <cstdlib>

#include "cinema/CommandData.h"
#include "cinema/GeResource.h"
#include "cinema/Icons.h"
#include "cinema/Menus.h"
#include "cinema/src/MenuText.h"
#include "cinema/src/gui/ToQt.h"
#include "cinema/src/gui/desk/Keys.h"

namespace {

void AddCommand(QMenu& menu, Int32 id, std::function<void()> const& choose) {
  QAction* const action = menu.addAction(ToQt(CommandName(id)));
  QObject::connect(action, &QAction::triggered, choose);
  if (NodeIcon icon; FindIcon(id, icon)) action->setIcon(QIcon(QPixmap::fromImage(ToQt(icon))));
  // Asked at once, so text and state are right before the first opening, then again on
  // aboutToShow. The action is the connection's context, so the connection ends with it.
  auto const ask = [action, id] {
    Int32 const state = CommandState(id);
    action->setText(Keys::AddTo(ToQt(CommandName(id)), id));
    action->setEnabled(state & CommandEnabled);
    action->setCheckable(state == CommandChecked);
    action->setChecked(state == CommandChecked);
  };
  ask();
  QObject::connect(&menu, &QMenu::aboutToShow, action, ask);
}

}  // namespace

void FillMenu(QMenu& menu, BaseContainer const& resource) {
  // Ends at the first index without data; entries of other kinds are passed over.
  for (Int32 i = 0; GeData const* entry = resource.DataAt(i); ++i) {
    using namespace MenuElement;
    Int32 const kind = resource.IdAt(i);
    if (kind == Separator) {
      menu.addSeparator();
    } else if (kind == SubMenu || kind == SubMenuToo) {
      BaseContainer const* const inner = const_cast<GeData*>(entry)->FindContainer();
      if (inner) FillMenu(*menu.addMenu(ToQt(GetMenuTitle(*inner))), *inner);
    } else if (kind == Command) {
      Int32 const id = GetMenuCommand(entry->GetString());
      AddCommand(menu, id, [id] { CallCommand(id); });
      constexpr Int32 OptionButton = 0x4000000;
      // The second entry calls the command's options. Its text and state are not asked again.
      if (GetCommandInfo(id) & OptionButton)
        QObject::connect(menu.addAction(ToQt(CommandName(id) + ": Options…")), &QAction::triggered,
                         [id] { CallOption(id); });
    }
  }
}

void FillMenuBar(QMenuBar& bar, String const& resource) {
  bar.clear();
  BaseContainer const* const menus = GetMenuResource(resource);
  // Without the resource the bar stays empty.
  for (Int32 i = 0; GeData const* entry = menus ? menus->DataAt(i) : nullptr; ++i) {
    using namespace MenuElement;
    BaseContainer const* const inner = const_cast<GeData*>(entry)->FindContainer();
    // Places that plug-ins look for may stay empty.
    if (!inner || !inner->DataAt(1)) continue;
    FillMenu(*bar.addMenu(ToQt(GetMenuTitle(*inner))), *inner);
  }
}
