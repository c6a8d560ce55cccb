#include "cinema/src/gui/PanelItems.h"

#include <algorithm>
#include <map>

#include "cinema/AtomArray.h"
#include "cinema/CustomData.h"
#include "cinema/Description.h"
#include "cinema/GuiTypes.h"
#include "cinema/NodeTypes.h"

namespace {

class Reader {
 public:
  PanelItem root;

  void FindSwitches(Description::Entry* entry) {
    constexpr Int32 IdData = 1000486;
    for (; entry; entry = entry->GetNext()) {
      if (auto const* const switched = entry->settings->FindCustomData(DescKey::Switches, IdData))
        mSwitches.try_emplace(static_cast<DescIDData const*>(switched)->id[0].id, entry);
      FindSwitches(entry->GetDown());
    }
  }

  void Read(Description::Entry* entry, PanelItem& around) {
    constexpr Int32 Name = 900;
    for (; entry; entry = entry->GetNext()) {
      if (IsInBar(*entry)) continue;
      PanelItem item = Make(*entry, around);
      if (auto const found = mSwitches.find(item.id[0].id); item.IsGroup() && found != mSwitches.end())
        item.beside.push_back(Make(*found->second, around));
      Read(entry->GetDown(), item);
      if (item.IsGroup() && item.beside.empty() && item.settings.GetString(DescKey::Name).IsEmpty()) {
        // No name, no bar: only a way to hide several entries at once.
        std::ranges::move(item.items, std::back_inserter(around.items));
        continue;
      }
      PanelItem* line = item.id[0].id == Name ? &root : FindLineFor(item, around);
      if (!line) line = FindRowFor(item, around);
      (line ? line->beside : around.items).push_back(std::move(item));
    }
  }

 private:
  static PanelItem Make(Description::Entry const& entry, PanelItem const& around) {
    Bool const isHidden = around.isHidden || entry.settings->GetBool(DESC_HIDE);
    return {.id = entry.id, .group = around.id, .settings = *entry.settings, .isHidden = isHidden};
  }
  Bool IsInBar(Description::Entry const& entry) const {
    return entry.id[0].dataType != DataType::Group &&
           std::ranges::any_of(mSwitches, [&](auto const& each) { return each.second == &entry; });
  }
  // A texture stands at the end of the line of what it colours.
  static PanelItem* FindLineFor(PanelItem const& item, PanelItem& around) {
    if (item.settings.GetBool(DescKey::Beside) && !around.items.empty()) {
      PanelItem& line = around.items.back();
      if (!line.IsGroup() && line.isHidden == item.isHidden) return &line;
    }
    if (!item.settings.GetBool(DescKey::TakesShaders) || item.settings.GetBool(DescKey::OwnLine)) return nullptr;
    auto const takesTexture = [&](PanelItem const& line) {
      Int32 const type = line.id[0].dataType;
      Bool const isNumber = type == DataType::Real || type == DataType::Integer || type == DataType::Colour;
      return isNumber && line.beside.empty() && line.isHidden == item.isHidden;
    };
    auto const line = around.items.rbegin();
    if (line == around.items.rend() || !takesTexture(*line)) return nullptr;
    // A colour and its brightness: the texture is that of the colour, unless it has the name of the number.
    Int64 place = -1;
    Bool const isNamed = item.settings.GetString(DescKey::Name).Find(line->settings.GetString(DescKey::Name), &place);
    auto const above = std::next(line);
    Bool const hasColour = above != around.items.rend() && above->id[0].dataType == DataType::Colour;
    return !isNamed && hasColour && takesTexture(*above) ? &*above : &*line;
  }

  // Check boxes with their names, as many beside each other as the group says; and buttons.
  static PanelItem* FindRowFor(PanelItem& item, PanelItem& around) {
    constexpr Int32 ButtonsInRow = 2;
    Int32 const type = item.id[0].dataType;
    Int32 const columns = type == DataType::Button   ? ButtonsInRow
                          : type == DataType::Switch ? around.settings.GetInt32(DescKey::Columns)
                                                     : 0;
    if (columns < 2) return nullptr;
    item.settings.SetInt32(DescKey::Columns, columns);
    if (around.items.empty()) return nullptr;
    PanelItem& line = around.items.back();
    Bool const isSame = line.id[0].dataType == type && line.isHidden == item.isHidden;
    return isSame && Int32(line.beside.size()) < columns - 1 ? &line : nullptr;
  }

  std::map<Int32, Description::Entry*> mSwitches;  // by the group that they switch
};

}

Bool PanelItem::HasSlot() const {
  if (IsGroup() || beside.empty()) return false;
  BaseContainer const& settings = beside.front().settings;
  return settings.GetBool(DescKey::TakesShaders) && !settings.GetBool(DescKey::Beside);
}

// The switch of a group can be seen while the group itself is hidden.
Bool PanelItem::IsShown() const {
  if (!IsGroup()) return !isHidden;
  if (std::ranges::any_of(beside, &PanelItem::IsShown)) return true;
  return !isHidden && std::ranges::any_of(items, &PanelItem::IsShown);
}

Bool PanelItem::LooksAs(PanelItem const& other) const {
  if (!(id == other.id) || !std::ranges::equal(beside, other.beside, &PanelItem::LooksAs)) return false;
  if (IsGroup()) return settings.GetString(DescKey::Name) == other.settings.GetString(DescKey::Name);
  return isHidden == other.isHidden && settings == other.settings;
}

PanelItem ReadPanelItems(AtomArray const& nodes) {
  Description description;
  Reader reader;
  if (!description.LoadNodes(nodes, {})) return {};
  reader.FindSwitches(description.GetFirstEntry());
  reader.Read(description.GetFirstEntry(), reader.root);
  // A node's own groups come first, those that it shares with others last.
  std::ranges::stable_sort(reader.root.items, {}, [](PanelItem const& item) {
    if (!item.settings.GetBool(DescKey::Last)) return 0;
    return item.settings.GetBool(DescKey::Open) ? 1 : 2;  // what is read often above the rest
  });
  return std::move(reader.root);
}
