/*
 * Changes entries of a loaded description: names, menus and the visibility of groups tied to
 * switches. getSwitches gathers the switch entries, and followSwitches then shows or hides each
 * one's group by its parameter value.
 */
#include "utils/PanelEntries.h"

#include "cinema/CustomData.h"
#include "utils/Converter.h"
#include "utils/CustomTypes.h"

namespace Kestal::Nubrix {

BaseContainer* PanelEntries::getChoices(Int32 id) const {
  BaseContainer* const entry = get(id);
  return entry ? entry->FindContainer(DescKey::Choices) : nullptr;
}

void PanelEntries::set(Int32 id, Int32 key, GeData const& value) const {
  if (BaseContainer* const entry = get(id)) entry->SetData(key, value);
}

void PanelEntries::setName(Int32 id, ::String const& name) const {
  for (Int32 const key : {DescKey::Name, DescKey::ShortName}) set(id, key, name);
}

Stack<PanelEntries::Switch> PanelEntries::getSwitches() const {
  Stack<Switch> switches;
  BaseContainer* entry;
  DescID id, parent;
  mDescription.BrowseInit();
  while (mDescription.GetNext(&entry, id, parent)) {
    if (entry->GetInt32(DescKey::Gui) != DataType::Switch) continue;
    // A switch without a group to open is left out; of both ids only the first level is kept.
    if (auto const* const group =
            static_cast<DescIDData*>(entry->FindCustomData(DescKey::Switches, CustomType::DescId)))
      switches.push_back({id[0].id, group->id[0].id, entry});
  }
  mDescription.BrowseEnd();
  return switches;
}

void PanelEntries::followSwitches(BaseContainer const& parameters) const {
  // The list is complete before the first show, so no entry changes while the description is being
  // browsed.
  for (Switch const& each : getSwitches()) show(each.group, parameters.GetBool(each.id));
}

BaseContainer PanelEntries::listLabels(ArrayView<GenericEnumItem const> items) {
  BaseContainer labels;
  for (GenericEnumItem const& item : items) {
    ::String label;
    Converter::ConvertString(String(item.name), label);
    // Keyed by the enum's value, not by its position in the list.
    labels.SetString(Int32(item.value), label);
  }
  return labels;
}

}
