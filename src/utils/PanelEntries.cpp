#include "utils/PanelEntries.h"

#include "conversion/Converter.h"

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

BaseContainer PanelEntries::listLabels(ArrayView<GenericEnumItem const> items) {
  BaseContainer labels;
  for (GenericEnumItem const& item : items) {
    ::String label;
    Converter::ConvertString(String(item.name), label);
    labels.SetString(Int32(item.value), label);
  }
  return labels;
}

}
