#pragma once

#include "cinema/NodeData.h"
#include "cinema/String.h"

struct NodeTypeInfo {
  Int32 type = 0, base = 0;  // base: a family
  String name;
  Int32 info = 0;
  NodeAllocator alloc;  // none = parameters only
  String description;
  Int32 diskLevel = 0;
  Int32 priority = 0;
  BaseList2D* (*create)() = nullptr;        // class made by Alloc; null = the one of the base
  BaseContainer const* defaults = nullptr;  // entries of a new node, written before Init; host types
};
Bool RegisterNodeType(NodeTypeInfo const&);    // false: id taken
NodeTypeInfo const* FindNodeType(Int32 type);  // any thread
Int32 GroupOfFamily(Int32 family);             // description group that holds the parameters of a node's own type
