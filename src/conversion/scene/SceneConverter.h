#pragma once

#include "cinema/Forward.h"
#include "foundation/Function.h"

// Turns foreign materials, lights, cameras and tags of a document into this renderer's, and its general materials into
// physical ones.
class SceneConverter {
 public:
  enum class ConversionType : int { Objects = 1, Materials = 2, LegacyMaterials = 4 };  // the last only with undo
  struct Stats {
    int64_t tarvMaterials = 0, tarvObjects = 0, hostMaterials = 0, hostObjects = 0, legacyMaterials = 0;
  };
  // Of what can be converted. Lights of the host count, although their conversion leaves plain ones as they are.
  static Stats calculateStats(BaseDocument&, Kestal::Flags<ConversionType>);
  // With undo, one undo step brings the document back, the progress is told after each node, and the console names what
  // was counted but stays as it is; that is for the main thread. Without, any thread may convert a document that is its
  // own.
  static void convertScene(BaseDocument&, Kestal::Flags<ConversionType>, Kestal::Function<void()>&& progress,
                           bool undo);
};
