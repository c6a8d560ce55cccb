#pragma once

#include "cinema/Forward.h"
#include "foundation/Function.h"

// Turns foreign materials, lights, cameras and tags of a document into this renderer's.
class SceneConverter {
 public:
  enum class ConversionType : int { Objects = 1, Materials = 2 };
  // With undo, one undo step brings the document back, and the progress is told after each node; that is for the main
  // thread. Without, any thread may convert a document that is its own.
  static void convertScene(BaseDocument&, Kestal::Flags<ConversionType>, Kestal::Function<void()>&& progress,
                           bool undo);
};
