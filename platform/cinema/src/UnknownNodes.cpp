// Nodes whose plug-in is missing: containers of the right class that are saved as they were read.
#include <map>
#include <mutex>

#include "cinema/BaseList2D.h"
#include "cinema/src/DocumentJson.h"
#include "cinema/src/NodeCore.h"

BaseList2D* AllocNode(Int32 type, Int32 family) {
  if (NodeTypeInfo const* known = FindNodeType(type)) return known->base == family ? NodeCore::Make(*known) : nullptr;
  static std::mutex mutex;
  static std::map<std::pair<Int32, Int32>, NodeTypeInfo> unknown;  // nodes point at their record
  std::lock_guard const lock(mutex);
  auto const [place, isNew] = unknown.try_emplace({type, family});
  if (isNew) place->second = {.type = type, .base = family, .name = "Unknown"};
  return NodeCore::Make(place->second);
}

String GetUnknownTypeText(Int32 type) {
  return "Nodes of type " + IntToString(type) + " are not known here and have no effect; a plug-in may be missing";
}
