#include "gui/ExtendedDescription.h"

#include "gui/GroupHeaderGui.h"
#include "gui/MultilineStaticText.h"

namespace Kestal::Nubrix {

namespace {

void handleSingleExtendedDescription(Int32 guiId, BaseContainer& entry) {
  if (guiId != GroupHeaderGuiData::PLUGIN_ID && guiId != MultilineStaticTextData::PLUGIN_ID) return;
  // Descriptions may come here twice.
  if (entry.GetString(DescKey::Name).IsEmpty()) return;
  entry.SetString(ExtendedKey::Name, entry.GetString(DescKey::Name));
  entry.SetString(ExtendedKey::ShortName, entry.GetString(DescKey::ShortName));
  entry.SetString(DescKey::Name, {});
  entry.SetString(DescKey::ShortName, {});
}

}

Bool handleExtendedDescription(Description* description) {
  if (!description || !description->BrowseInit()) return false;
  if (DescID const* const single = description->GetSingleId()) {
    if (BaseContainer* const entry = description->GetParameterI((*single)[0]))
      handleSingleExtendedDescription(entry->GetInt32(DescKey::Gui), *entry);
  } else {
    BaseContainer* entry = nullptr;
    DescID id, group;
    while (description->GetNext(&entry, id, group))
      handleSingleExtendedDescription(entry->GetInt32(DescKey::Gui), *entry);
  }
  description->BrowseEnd();
  return true;
}

::String getExtendedName(BaseContainer const& settings) {
  return settings.GetString(ExtendedKey::Name, settings.GetString(DescKey::Name));
}

}
