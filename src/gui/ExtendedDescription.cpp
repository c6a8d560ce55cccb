/*
 * Rewrites a loaded description so that two GUIs can draw their own names and the bars of groups
 * can explain their parameters. Names are moved first; addHelpIcons then collects the explanations
 * by group and writes them to the bars, reading names through getExtendedName because some have
 * moved by then.
 */
#include "gui/ExtendedDescription.h"

#include <map>

#include "cinema/CustomData.h"
#include "cinema/PanelKeys.h"
#include "gui/GroupHeaderGui.h"
#include "gui/MultilineStaticText.h"
#include "utils/CustomTypes.h"

namespace Kestal::Nubrix {

namespace {

void handleSingleExtendedDescription(Int32 guiId, BaseContainer& entry) {
  if (guiId != GroupHeaderGuiData::PLUGIN_ID && guiId != MultilineStaticTextData::PLUGIN_ID) return;
  // Descriptions may come here twice.
  if (entry.GetString(DescKey::Name).IsEmpty()) return;
  // The copies must be made before the originals are emptied.
  entry.SetString(ExtendedKey::Name, entry.GetString(DescKey::Name));
  entry.SetString(ExtendedKey::ShortName, entry.GetString(DescKey::ShortName));
  entry.SetString(DescKey::Name, {});
  entry.SetString(DescKey::ShortName, {});
}

// Where a parameter is explained: in the group that it switches, else in the one around it. Groups without a name have
// no bar.
Int32 findExplainingGroup(Description& description, BaseContainer const& entry, DescID const& around,
                          std::map<Int32, Int32> const& parents) {
  auto const* const switched =
      static_cast<DescIDData const*>(entry.FindCustomData(DescKey::Switches, CustomType::DescId));
  Int32 group = switched ? switched->id[0].id : around.GetDepth() ? around[0].id : 0;
  // Climbs until a group has a name. If group 20 has none and lies in the named group 10, the
  // result is 10; if 10 has none either, its parent 0 is no key of the map, and the search ends
  // with 0.
  for (auto parent = parents.find(group); parent != parents.end(); parent = parents.find(group)) {
    BaseContainer const* const bar = description.GetParameterI(group);
    if (bar && !bar->GetString(DescKey::Name).IsEmpty()) return group;
    group = parent->second;
  }
  return 0;
}

void addHelpIcons(Description& description) {
  std::map<Int32, Int32> parents;   // of groups
  std::map<Int32, ::String> texts;  // by group
  BaseContainer* entry = nullptr;
  DescID id, around;
  // A first pass only for the nesting, since a parameter may come before the group that it
  // switches.
  description.BrowseInit();
  while (description.GetNext(&entry, id, around))
    if (id[0].dataType == DataType::Group) parents[id[0].id] = around.GetDepth() ? around[0].id : 0;

  description.BrowseInit();
  while (description.GetNext(&entry, id, around)) {
    ::String const explanation = entry->GetString(PanelKey::Tip);
    if (explanation.IsEmpty() || entry->GetBool(DESC_HIDE)) continue;
    ::String& text = texts[findExplainingGroup(description, *entry, around, parents)];
    text += (text.IsEmpty() ? "<b>" : "\n<b>") + getExtendedName(*entry) + "</b>: " + explanation;
  }
  for (auto const& [group, text] : texts) {
    // Explanations that found no named group were gathered under 0 and are dropped here.
    BaseContainer* const bar = group ? description.GetParameterI(group) : nullptr;
    if (!bar) continue;
    bar->SetInt32(DescKey::Gui, GroupHeaderGuiData::PLUGIN_ID);
    bar->SetString(ExtendedKey::Name, {});  // the host shows it
    bar->SetBool(HeaderSetting::NoLine, true);
    // A parent of 0 means that the group lies at the top.
    bar->SetBool(HeaderSetting::MainGroup, parents[group] == 0);
    bar->SetString(HeaderSetting::HelpText, text);
  }
}

}

Bool handleExtendedDescription(Description* description) {
  if (!description || !description->BrowseInit()) return false;
  // When a single parameter is asked for, only that entry is handled, and no help texts are
  // gathered.
  if (DescID const* const single = description->GetSingleId()) {
    if (BaseContainer* const entry = description->GetParameterI((*single)[0]))
      handleSingleExtendedDescription(entry->GetInt32(DescKey::Gui), *entry);
  } else {
    BaseContainer* entry = nullptr;
    DescID id, group;
    while (description->GetNext(&entry, id, group))
      if (id[0].dataType != DataType::Group) handleSingleExtendedDescription(entry->GetInt32(DescKey::Gui), *entry);
    addHelpIcons(*description);
  }
  description->BrowseEnd();
  return true;
}

::String getExtendedName(BaseContainer const& settings) {
  // Falls back on the usual name for entries whose name was not moved.
  return settings.GetString(ExtendedKey::Name, settings.GetString(DescKey::Name));
}

}
