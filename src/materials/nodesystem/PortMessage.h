#pragma once

#include "cinema/BaseContainer.h"

// The node editor describes a node's ports in a container and shows it to the node, which may correct it.
namespace Kestal::Nubrix::NodeSystem {

constexpr Int32 PORTS_MESSAGE = 1041199;  // BaseContainer

// A group of ports shows the name of one of them.
inline void nameGroup(void* description, Int32 groupId, Int32 portId) {
  constexpr Int32 PORTS = 805, NAME = 1;
  BaseContainer* const ports = description ? static_cast<BaseContainer*>(description)->FindContainer(PORTS) : nullptr;
  BaseContainer* const group = ports ? ports->FindContainer(groupId) : nullptr;
  if (group) group->SetString(NAME, ports->GetString(portId));
}

}
