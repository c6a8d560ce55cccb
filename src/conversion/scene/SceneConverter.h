#pragma once

#include "cinema/Forward.h"
#include "foundation/Function.h"

// Turns foreign materials and lights of a document into this renderer's. Not built yet: it leaves them as they are.
class SceneConverter {
 public:
  enum class ConversionType : int { Objects = 1, Materials = 2 };
  static void convertScene(BaseDocument&, Kestal::Flags<ConversionType>, Kestal::Function<void()>&& /* progress */,
                           bool /* undo */) {}
};
