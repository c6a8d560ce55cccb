#pragma once

#include "cinema/Types.h"
#include "foundation/Function.h"
#include "foundation/Stack.h"

namespace Kestal::Nubrix {

// Asks the user of an old document which changes of the renderer's behaviour it should take over. Not built yet: it
// answers as if the user kept the former behaviour each time.
class BackwardCompatibilityDialog {
 public:
  struct QuestionInfo {
    Int32 titleId, textId;   // in the plug-in's strings
    Function<void()> apply;  // changes the document to the new behaviour
  };

  static void executeModal(Stack<QuestionInfo> const&) {}
};

}
