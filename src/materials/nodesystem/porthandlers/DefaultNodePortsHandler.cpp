/*
 * Derives a node's ports from the description that the host shows as its parameters.
 * generatePorts() walks the tree of entries and writes names into nested containers, which the
 * node may then correct; the other methods answer questions about one parameter by its id. They
 * share one description, fetched at the first need and kept as long as the handler, so they see
 * the settings as they were then, while values and enabling are asked from the node itself.
 */
#include "materials/nodesystem/porthandlers/DefaultNodePortsHandler.h"

#include <algorithm>

#include "cinema/BasePlugin.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "cinema/Registration.h"
#include "gui/ExtendedDescription.h"
#include "gui/GroupHeaderGui.h"
#include "materials/nodesystem/PortMessage.h"
#include "plugin/MaterialPlugin.h"
#include "utils/NodePtr.h"

namespace Kestal::Nubrix::NodeSystem {

namespace {

// The key that nameGroup() writes, too.
constexpr Int32 LABEL = 1;  // of a group among the ports

// The node types of a list in a description.
Stack<Int32> collectStringIds(BaseContainer const* list) {
  // Types are the keys of the list, and only entries with a text count. No list gives no types.
  Stack<Int32> ids;
  for (Int32 i = 0; list && list->DataAt(i); ++i)
    if (list->DataAt(i)->GetType() == DataType::String) ids.push_back(list->IdAt(i));
  return ids;
}

// Any material makes a link a port, but only the types of the next function give it the material
// family.
bool isMaterialType(Int32 type) { return type == NodeType::Material || FindPlugin(type, PluginType::Material); }
bool isOwnMaterialType(Int32 type) {
  return type == NodeType::Material || BaseNubrixMaterial::isNubrixMaterialPluginId(type);
}

::String getLabel(BaseContainer const& settings) {
  ::String const label = settings.GetString(DescKey::ShortName);
  return label.IsEmpty() ? settings.GetString(DescKey::Name) : label;
}

template<class F> void forEachEntry(Description::Entry* entry, F const& visit) {
  for (; entry; entry = entry->GetNext()) {
    // An entry without settings is passed over, but not what lies below it.
    if (entry->settings) visit(*entry);
    forEachEntry(entry->GetDown(), visit);
  }
}

// Another value of a parameter, and how it is called.
struct Remedy {
  GeData value;
  ::String state;
};
Stack<Remedy> listRemedies(Description::Entry const& entry, GeData const& present) {
  Int32 const type = entry.id[0].dataType;
  // A switch that is on, or a number other than 0, goes on to the choices, if it has any.
  if (type == DataType::Switch && !present.GetBool()) return {{GeData(true), "on"}};
  if (type == DataType::Real && present.GetFloat() == 0) return {{GeData(1.), "above 0"}};
  BaseContainer const* const choices = entry.settings->FindContainer(DescKey::Choices);
  Stack<Remedy> remedies;
  // A list of presets is no choice of a value, so it offers nothing.
  if (!choices || entry.settings->GetBool(DescKey::Preset)) return remedies;
  for (Int32 i = 0; GeData const* const label = choices->DataAt(i); ++i)
    remedies.push_back({GeData(choices->IdAt(i)), "\"" + label->GetString() + "\""});
  return remedies;
}

bool isPort(Description::Entry const& entry) {
  return entry.id[0].dataType == DataType::Link &&
         (entry.settings->GetBool(DescKey::TakesShaders) ||
          std::ranges::any_of(collectStringIds(entry.settings->FindContainer(DescKey::Accept)), isMaterialType));
}

// Ports below a heading of the plug-in's belong to it, up to the next one.
struct HeadedGroup {
  Int32 id = 0;
  BaseContainer ports;
  bool isFilled = false;

  void store(BaseContainer& out) {
    // A heading without ports leaves no group. Clearing the mark keeps the same group from being
    // stored twice.
    if (isFilled) out.SetContainer(id, ports);
    isFilled = false;
  }
};

// The heading that a group consists of; null: it is another one.
Description::Entry* findHeading(Description::Entry& group) {
  Description::Entry* const first = group.GetDown();
  bool const isHeading = first && first->id[0].dataType != DataType::Group &&
                         first->settings->GetInt32(DescKey::Gui) == GroupHeaderGuiData::PLUGIN_ID;
  return isHeading ? first : nullptr;
}

// An entry and its followers. False: there was no port.
bool processSubports(Description::Entry* entry, BaseContainer& out) {
  // Headings 100 and 200 with links 101, 102 and 201 in the order 100, 101, 102, 200, 201 give a
  // group 100 with two ports and a group 200 with one. Ports before the first heading go directly
  // into the surrounding container. A heading counts only among its own siblings, as each level
  // has its own.
  HeadedGroup headed;
  bool isAnyFilled = false;
  for (; entry; entry = entry->GetNext()) {
    if (!entry->settings) continue;
    BaseContainer& target = headed.id ? headed.ports : out;
    bool isFilled = false;
    if (isPort(*entry)) {
      target.SetString(entry->id[0].id, getLabel(*entry->settings));
      isFilled = true;
    } else if (entry->id[0].dataType != DataType::Group) {
      // Other parameters are no ports and don't end the group of a heading.
      continue;
    } else if (!entry->settings->GetString(DescKey::Symbol).IsEmpty()) {
      // A group with a symbol becomes a group of ports, built apart so that it can be left out
      // when it has none.
      BaseContainer group;
      group.SetString(LABEL, getLabel(*entry->settings));
      isFilled = processSubports(entry->GetDown(), group);
      if (isFilled) target.SetContainer(entry->id[0].id, group);
    } else if (Description::Entry const* const heading = findHeading(*entry)) {
      // The former group is complete now and has to be stored before the new heading takes its
      // place. Ports come from the entries that follow, not from the rest of the heading's own
      // group.
      headed.store(out);
      headed = {.id = heading->id[0].id};
      headed.ports.SetString(LABEL, heading->settings->GetString(ExtendedKey::ShortName));
    } else {
      // Any other group leaves no trace: its ports go where the group itself would have gone.
      isFilled = processSubports(entry->GetDown(), target);
    }
    headed.isFilled |= isFilled && headed.id;
    isAnyFilled |= isFilled;
  }
  // No further heading follows to store the last group.
  headed.store(out);
  return isAnyFilled;
}

}

Description* DefaultNodePortsHandler::getDescription() {
  // Tried only once, even if it fails: callers have to expect null each time.
  if (!std::exchange(mIsDescribed, true)) {
    mDescription = std::make_unique<Description>();
    if (!mNode.GetDescription(mDescription.get(), DESCFLAGS_DESC::NodeEditor)) mDescription.reset();
  }
  return mDescription.get();
}

void DefaultNodePortsHandler::generatePorts(ContainerWrapper ports) {
  Description* const description = getDescription();
  if (!description) return;
  processSubports(description->GetFirstEntry(), *ports);
  // Sent after all ports are in, so that the node can rename or remove them, and also when none
  // was found.
  mNode.Message(PORTS_MESSAGE, ports.get());
}

Flags<PortsHandlerFlag> DefaultNodePortsHandler::getFlags() const {
  return Flags(PortsHandlerFlag::CollapseSingleChildGroups) | PortsHandlerFlag::RemoveEmptyGroups;
}

// --- One port

Flags<PortFlag> DefaultNodePortsHandler::getPropertyState(Int32 id) {
  Description* const description = getDescription();
  DescID parameter(id);
  BaseContainer const* const settings = description ? description->GetParameterI(parameter) : nullptr;
  // A parameter that the description doesn't know gets no flags, so it counts as shown and
  // enabled.
  if (!settings) return {};
  description->CompleteId(parameter);
  GeData value;
  mNode.GetParameter(parameter, value);
  Flags<PortFlag> state;
  if (settings->GetBool(DESC_HIDE)) state = state | PortFlag::Hidden;
  if (!mNode.GetEnabling(parameter, value, {}, settings)) state = state | PortFlag::Disabled;
  return state;
}

// Tries on a copy which one of the other parameters would do alone.
::String DefaultNodePortsHandler::explainDisabled(Int32 id) {
  // The values are tried on a copy, so the node itself stays as it is.
  NodePtr<BaseList2D> const copy(mNode.GetClone(COPYFLAGS::NoChildren));
  Description* const description = getDescription();
  DescID port(id);
  BaseContainer const* const settings = copy && description ? description->GetParameterI(port) : nullptr;
  if (!settings) return INodePortsHandler::explainDisabled(id);
  description->CompleteId(port);
  auto const isEnabled = [&] { return bool(copy->GetEnabling(port, GeData(), {}, settings)); };
  ::String found;
  forEachEntry(description->GetFirstEntry(), [&](Description::Entry const& entry) {
    // The walk can't be stopped, so after the first find the remaining entries return here at
    // once. Hidden parameters are no help to the user.
    if (!found.IsEmpty() || entry.settings->GetBool(DESC_HIDE) || isEnabled()) return;
    GeData former;
    copy->GetParameter(entry.id, former);  // one that was never used has none
    for (Remedy const& remedy : listRemedies(entry, former)) {
      copy->SetParameter(entry.id, remedy.value);
      if (isEnabled()) found = "\"" + entry.settings->GetString(DescKey::Name) + "\" is " + remedy.state;
      // Put back before the next try, so that each value is tested alone. A port that needs two
      // changes at once therefore gets the general answer below.
      copy->SetParameter(entry.id, former);
      if (!found.IsEmpty()) return;
    }
  });
  return found.IsEmpty() ? INodePortsHandler::explainDisabled(id) : "takes a connection once " + found;
}

bool DefaultNodePortsHandler::isGroupHidden(Int32 id) {
  Description* const description = getDescription();
  BaseContainer const* const settings = description ? description->GetParameterI(DescID(id)) : nullptr;
  // An unknown group counts as shown.
  return settings && settings->GetBool(DESC_HIDE);
}

PortDataType DefaultNodePortsHandler::getPropertyType(Int32 id) {
  Description* const description = getDescription();
  DescID parameter(id);
  // Fills in the data type, which an id made from a number alone lacks. An unknown parameter gives
  // the empty type, which means no port.
  if (!description || !description->CompleteId(parameter)) return {};
  Int32 const type = parameter[0].dataType;
  BaseContainer const* const settings = description->GetParameterI(parameter);
  if (type != DataType::Link || !settings) return {type, -1};
  if (settings->GetBool(DescKey::TakesShaders)) return {type, NodeType::Shader};
  bool const takesMaterials =
      std::ranges::any_of(collectStringIds(settings->FindContainer(DescKey::Accept)), isOwnMaterialType);
  // Links that take only materials of other plug-ins get -1, so isLinkAssignmentAllowed() decides
  // for each candidate.
  return {type, takesMaterials ? NodeType::Material : -1};
}

Optional<GeData> DefaultNodePortsHandler::getPropertyValue(Int32 id) {
  GeData value;
  if (!mNode.GetParameter(DescID(id), value)) return {};
  return value;
}

void DefaultNodePortsHandler::setPropertyValue(Int32 id, GeData const& value) {
  DescID parameter(id);
  if (Description* const description = getDescription()) description->CompleteId(parameter);
  mNode.SetParameter(parameter, value, DESCFLAGS_SET::UserInteraction);  // what it changes besides can be undone
  // Sent after the value is set, so that the node finds the new one when it hears of the change.
  mNode.Message(NodeMessage::Changed);
}

// What the host's link fields ask, too.
bool DefaultNodePortsHandler::isLinkAssignmentAllowed(Int32 id, BaseList2D& candidate) {
  Description* const description = getDescription();
  DescID parameter(id);
  if (!description) return true;
  description->CompleteId(parameter);
  auto const isCandidate = [&](Int32 type) { return candidate.IsInstanceOf(type); };
  if (BaseContainer const* const settings = description->GetParameterI(parameter)) {
    // Refusal goes before acceptance: a type in both lists is turned away.
    if (std::ranges::any_of(collectStringIds(settings->FindContainer(DescKey::Refuse)), isCandidate)) return false;
    BaseContainer const* const accepted = settings->FindContainer(DescKey::Accept);
    // Without a list every type passes that isn't refused; a list that names no type lets nothing
    // pass.
    if (accepted && std::ranges::none_of(collectStringIds(accepted), isCandidate)) return false;
  }
  LinkCheckData check{.id = parameter, .element = &candidate};
  // The node has the last word, but is asked only about candidates that passed both lists.
  mNode.Message(NodeMessage::LinkCheck, &check);
  return check.result;
}

}
