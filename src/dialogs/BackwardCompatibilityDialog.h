#pragma once

#include "cinema/GeDialog.h"
#include "foundation/Function.h"
#include "foundation/Stack.h"

namespace Kestal::Nubrix {

// Asks the user of an old document which changes of the renderer's behaviour it should take over. What is not answered
// stays as it was.
class BackwardCompatibilityDialog : public GeDialog {
 public:
  struct QuestionInfo {
    Int32 titleId, textId;   // in the plug-in's strings
    Function<void()> apply;  // changes the document to the new behaviour
  };

  explicit BackwardCompatibilityDialog(Stack<QuestionInfo> const& questions) : mQuestions(questions) {}
  static void executeModal(Stack<QuestionInfo> const&);

  Bool CreateLayout() override;
  Bool Command(Int32 id, BaseContainer const&) override;

 private:
  Stack<QuestionInfo> const mQuestions;
};

}
