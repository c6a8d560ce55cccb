/*
 * Tests whether a node is in an exclusion set, whatever type its handle was stored with, and
 * passes such sets through a serialization visitor.
 */
#include "kestal/NodeHandles.h"

#include "kestal/Serializer.h"

namespace Kestal {

bool ExcludedNodes::contains(void const* node) const {
  constexpr uint64_t anyType = 1;
  // Handles are equal when their addresses match and both or neither have a type, so 1 finds any
  // typed handle and 0 the untyped one.
  return nodes.contains(OpaqueHandle(node, anyType)) || nodes.contains(OpaqueHandle(node, 0));
}

void serializeValue(SerializationVisitor& visitor, ExcludedNodes& excluded) {
  Stack<OpaqueHandle> nodes;
  for (OpaqueHandle const& node : excluded.nodes) nodes.push_back(node);
  visitor.value(L"nodes", nodes);
  visitor.value(L"inclusive", excluded.inclusive);
  if (!visitor.getDeserializer()) return;
  excluded.clear();
  for (OpaqueHandle const& node : nodes) excluded.insert(node);
}

}
