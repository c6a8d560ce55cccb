#pragma once

#include "foundation/FlatSet.h"

namespace Kestal {

// the empty handle: null, 0
struct OpaqueHandle {
  void const* pointer = nullptr;
  uint64_t typeHash = 0;  // of the node's static class; 0 = untyped
  OpaqueHandle() = default;
  OpaqueHandle(void const* pointer, uint64_t typeHash) : pointer(pointer), typeHash(typeHash) {}
  // the way to make one; a typed null stands for the scene's environment
  template<class T>
  explicit OpaqueHandle(T* node) : pointer(node), typeHash(TypeIndex::of<std::remove_cv_t<T>*>().getHash()) {}
  template<class T> bool isType() const { return typeHash == TypeIndex::of<T*>().getHash(); }
  bool operator==(OpaqueHandle const& o) const { return pointer == o.pointer && !typeHash == !o.typeHash; }
  // typed first, then by address
  bool operator<(OpaqueHandle const& o) const { return !typeHash != !o.typeHash ? typeHash != 0 : pointer < o.pointer; }
};
inline OpaqueHandle const NO_SOURCE{nullptr, ~uint64_t(0)};  // an instance or light without a node

// == : same handles, same flag
struct ExcludedNodes {
  FlatSet<OpaqueHandle> nodes;
  bool inclusive = false;
  bool insert(OpaqueHandle node) { return nodes.insert(node); }
  void clear() { nodes.clear(); }
  bool contains(void const* node) const;  // by address, any type
  // an empty exclusive set accepts everything
  bool accepts(void const* node) const { return contains(node) == inclusive; }
  bool operator==(ExcludedNodes const&) const = default;
};
class SerializationVisitor;
// by the name that the current context gives the node (EntitySerialization.h)
void serializeValue(SerializationVisitor&, OpaqueHandle&);
void serializeValue(SerializationVisitor&, ExcludedNodes&);

}
