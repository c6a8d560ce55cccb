#pragma once

#include <vector>

#include "cinema/BaseLink.h"

enum class EXECUTIONFLAGS : Int32 { Drag = 0x20, Move = 0x40 };  // what the user does in the viewport
enum class EXECUTIONRESULT : Int32 { Ok = 0, UserBreak = 1, OutOfMemory = 2 };
enum class BUILDFLAGS : Int32 { InternalRenderer = 2, ExternalRenderer = 4 };
CINEMA_FLAGS(EXECUTIONFLAGS)
CINEMA_FLAGS(BUILDFLAGS)
class InstanceRings;
class MeshPool;
struct HierarchyHelp {
  BaseDocument* document = nullptr;
  BaseThread* thread = nullptr;
  BUILDFLAGS flags{};
  MeshPool* meshes = nullptr;      // of this evaluation; the host's primitives use it
  InstanceRings* rings = nullptr;  // likewise; its instances do
};
// priorities: 3000 expressions; 501 to 5500 and 0x7FFFFFFF occur
class PriorityList {
 public:
  void Add(GeListNode*, Int32 priority, EXECUTIONFLAGS);

  struct Entry {
    BaseLink node;  // an expression may delete others
    Int32 priority;
    EXECUTIONFLAGS flags;
  };
  std::vector<Entry> entries;  // in the order of the calls
};
