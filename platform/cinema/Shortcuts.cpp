/*
 * Keeps the keyboard shortcuts as an ordered list inside the preferences, addressed by position.
 * When the preferences hold no such list, the count is 0 and the other functions answer false.
 */
#include "cinema/Shortcuts.h"

#include "cinema/BaseContainer.h"
#include "cinema/WorldContainer.h"

namespace {

constexpr Int32 ShortcutList = 990020;  // preferences container; one entry per shortcut, in order
// Entries share this one id, so they can be told apart only by index, not looked up by id.
constexpr Int32 Shortcut = 1;

}  // namespace

Int32 ShortcutCount() {
  BaseContainer const* const list = WorldPreferences(ShortcutList);
  Int32 count = 0;
  while (list && list->DataAt(count)) ++count;
  return count;
}

Bool ReadShortcut(Int32 index, BaseContainer& shortcut) {
  BaseContainer* const list = WorldPreferences(ShortcutList);
  GeData* const entry = list ? list->DataAt(index) : nullptr;
  // An entry that is not a container is refused, and the caller's `shortcut` stays untouched.
  if (!entry || !entry->FindContainer()) return false;
  shortcut = *entry->FindContainer();
  return true;
}

Bool InsertShortcut(BaseContainer const& shortcut) {
  BaseContainer* const list = WorldPreferences(ShortcutList);
  return list && list->Append(Shortcut, shortcut);
}

Bool DropShortcut(Int32 index) {
  BaseContainer* const list = WorldPreferences(ShortcutList);
  return list && list->RemoveAt(index);
}
