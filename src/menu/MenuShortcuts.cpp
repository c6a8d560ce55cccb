// The shortcuts that the plug-in brings, in the list that the user edits.
#include <algorithm>
#include <map>

#include "cinema/BaseContainer.h"
#include "cinema/Shortcuts.h"
#include "menu/MenuFactory.h"

namespace Kestal::Nubrix {

namespace {

// The host's container: these, then qualifier and key of the combination k under 10 k and 10 k + 1.
constexpr Int32 COMMAND = 1000, MANAGER = 1001, STEP = 10, MOST_COMBINATIONS = 10;

struct UserShortcut {
  Int32 index;  // in the host's list
  C4DShortcutInfo info;
};

// Those that can run something.
Stack<UserShortcut> readShortcuts() {
  // Entries without a command or without keys are left out, so callers may take front() of the
  // keys of each result.
  Stack<UserShortcut> result;
  BaseContainer data;
  // The index counts the skipped entries too: it is the place in the host's list, as DropShortcut
  // needs it, not the place in the result.
  for (Int32 i = 0; ReadShortcut(i, data); ++i)
    if (C4DShortcutInfo info(data); info.commandId > 0 && !info.keys.empty()) result.push_back({i, std::move(info)});
  return result;
}

bool isForSame(C4DShortcutInfo const& a, C4DShortcutInfo const& b) {
  return a.commandId == b.commandId && a.address == b.address;
}
bool hasSameKeys(C4DShortcutInfo const& a, C4DShortcutInfo const& b) { return std::ranges::equal(a.keys, b.keys); }

}

C4DShortcutInfo::C4DShortcutInfo(Int32 command, Int32 manager, QUALIFIER qualifier, Int32 key)
    : commandId(command), address(manager), keys{{qualifier, key}} {}

C4DShortcutInfo::C4DShortcutInfo(BaseContainer const& data)
    : commandId(data.GetInt32(COMMAND, -1)), address(data.GetInt32(MANAGER)) {
  // The first combination without a key ends the sequence: with keys under 1 and 11 and nothing
  // under 21, two combinations are read.
  for (Int32 k = 0; k < MOST_COMBINATIONS; ++k) {
    KeyCombination const keys{QUALIFIER(data.GetInt32(STEP * k)), data.GetInt32(STEP * k + 1)};
    if (keys.key == 0) break;
    this->keys.push_back(keys);
  }
}

// Writes no end mark. The container should be a new one, or combinations left from a longer
// sequence would be read back as part of this one.
void C4DShortcutInfo::storeToData(BaseContainer& data) const {
  data.SetInt32(COMMAND, commandId);
  data.SetInt32(MANAGER, address);
  for (int k = 0; k < keys.size(); ++k) {
    data.SetInt32(STEP * k, Int32(keys[k].qualifier));
    data.SetInt32(STEP * k + 1, keys[k].key);
  }
}

void MenuFactory::setupDefaultShortcuts(ArrayView<C4DShortcutInfo const> defaults) {
  Stack<UserShortcut> const present = readShortcuts();
  for (C4DShortcutInfo const& shortcut : defaults) {
    if (shortcut.commandId < 1 || shortcut.keys.empty()) continue;
    // Compared with the list as it was before the loop, so two defaults for one command don't shut
    // each other out. A user's shortcut blocks a default if it runs the same command in the same
    // manager, or begins with the same key there; one that applies everywhere has another address
    // and doesn't block.
    bool const isTaken = std::ranges::any_of(present, [&](UserShortcut const& each) {
      return isForSame(each.info, shortcut) ||
             (each.info.address == shortcut.address && each.info.keys.front() == shortcut.keys.front());
    });
    if (isTaken) continue;
    BaseContainer data;
    shortcut.storeToData(data);
    InsertShortcut(data);
  }
}

bool MenuFactory::removePreviousDefaultShortcuts(ArrayView<C4DShortcutInfo const> previous) {
  // How many shortcuts of each command, in its manager, are still to be found.
  std::map<std::pair<Int32, Int32>, int> missing;
  // A shortcut without keys adds 0 but still makes an entry, which says that the command must have
  // no shortcut now.
  for (C4DShortcutInfo const& shortcut : previous)
    missing[{shortcut.commandId, shortcut.address}] += !shortcut.keys.empty();

  Stack<Int32> found;
  for (UserShortcut const& each : readShortcuts()) {
    auto const count = missing.find({each.info.commandId, each.info.address});
    if (count == missing.end()) continue;
    bool const isUnchanged = std::ranges::any_of(previous, [&](C4DShortcutInfo const& shortcut) {
      return isForSame(each.info, shortcut) && hasSameKeys(each.info, shortcut);
    });
    // A count of 0 means one shortcut more than was added. Nothing has been dropped up to here, so
    // the user's list stays whole.
    if (count->second == 0 || !isUnchanged) return false;
    --count->second;
    found.push_back(each.index);
  }
  if (std::ranges::any_of(missing, [](auto const& each) { return each.second > 0; })) return false;

  // From the highest index down: with 3 and 7 found, dropping 7 first leaves 3 where it is.
  for (int i = found.size(); i-- > 0;) DropShortcut(found[i]);
  return true;
}

}
