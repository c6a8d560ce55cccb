#pragma once

#include <cstdint>

#include "foundation/String.h"
#include "kestal/Base.h"
#include "nubrix/Forward.h"

namespace Kestal::Nubrix {

// What an interactive render follows of the user's nodes; the settings of its document say it.
enum class NodeSynchronizationFlag : int { SynchronizeAnimation = 1, IgnoreNullChanges = 2 };
using NodeSynchronizationFlags = Flags<NodeSynchronizationFlag>;
NodeSynchronizationFlags getIrSynchronizationFlags(BaseDocument const&);  // 0 for what another renderer renders

// The host's counters of one object at one moment. Two moments compare: what differs has changed in between.
struct ObjectDirtyInfo {
  static constexpr uint32_t NEVER_TAKEN = 0xFFFFFFFF;

  ObjectDirtyInfo() = default;
  ObjectDirtyInfo(BaseObject const&, NodeSynchronizationFlags);
  bool operator==(ObjectDirtyInfo const&) const = default;
  explicit operator String() const;  // the counters but the last, for the log

  uint32_t data = NEVER_TAKEN;  // also raised by the switches and, for some types, by the matrix
  uint32_t cache = NEVER_TAKEN, cacheRoot = NEVER_TAKEN;
  uint32_t hierarchy = NEVER_TAKEN, hierarchyMatrix = NEVER_TAKEN;
  uint32_t matrix = NEVER_TAKEN;
  uint32_t children = NEVER_TAKEN;
  uint32_t animation = NEVER_TAKEN;
};

// One number for all that the counters of an object say: another one after any change, found quicker than they are.
uint32_t countChanges(BaseObject const&, NodeSynchronizationFlags);

// The same of a shader; a bitmap's file name counts, too.
uint32_t getShaderDirty(BaseShader const&);

}
