/*
 * Puts a list of questions to the user in one modal window and runs the changes that were agreed
 * to. The gadgets themselves hold the answers: their ids are computed from a question's index,
 * both when the layout is built and when a command reads them back. The button that confirms stays
 * disabled until each question has an answer, and only then are the changes applied, in the order
 * of the list.
 */
#include "dialogs/BackwardCompatibilityDialog.h"

#include "cinema/GeResource.h"

namespace Kestal::Nubrix {

namespace {

constexpr Int32 QUESTIONS = 901, CONFIRM = 900, TITLE_LINE = 12;
enum Answer : Int32 { Apply = 0, Keep = 1 };

// The plug-in's strings.
enum Text : Int32 { Title = 1558, Introduction, ApplyOne, KeepOne, ApplyAll = 1566, KeepAll, Done };

// Gadgets of one question. Behind the last one come those that answer all questions at once.
struct QuestionGadgets {
  // Index 0 gives 1001, 1002 and 1003, index 1 gives 2001 to 2003. With two questions the gadgets
  // for all use index 2, thus 3001 to 3003, and can't collide with a question's.
  explicit QuestionGadgets(Int32 index) : group(index * 1000 + 1001), text(group + 1), answer(group + 2) {}
  Int32 group, text, answer;
};

}

void BackwardCompatibilityDialog::executeModal(Stack<QuestionInfo> const& questions) {
  constexpr Int32 MODAL_RESIZABLE = 11, HOST_PLACE = -1;
  BackwardCompatibilityDialog(questions).Open(MODAL_RESIZABLE, 0, HOST_PLACE, HOST_PLACE, 500, 100);
}

Bool BackwardCompatibilityDialog::CreateLayout() {
  auto const addChoice = [this](Int32 id, Text apply, Text keep) {
    AddRadioChoice(id, BFH_LEFT, 2, 1);
    AddOption(id, Apply, GeLoadString(apply));
    AddOption(id, Keep, GeLoadString(keep));
  };
  SetTitle(GeLoadString(Title));
  Int32 const count = mQuestions.size();

  QuestionGadgets const all(count);
  BeginGroup(all.group, BFH_SCALEFIT, 1, 0);
  SetPadding(5, 5, 5, 10);
  AddParagraph(all.text, BFH_SCALEFIT, GeLoadString(Introduction));
  // A single question needs no second choice that would answer the same.
  if (count > 1) addChoice(all.answer, ApplyAll, KeepAll);
  EndGroup();

  BeginGroup(QUESTIONS, BFH_SCALEFIT | BFV_SCALEFIT, 1, 0);
  for (Int32 i = 0; i < count; ++i) {
    QuestionGadgets const one(i);
    BeginGroup(one.group, BFH_SCALEFIT, 1, 0, GeLoadString(mQuestions[i].titleId));
    SetFrame(TITLE_LINE);
    SetPadding(5, 5, 5, 10);
    AddParagraph(one.text, BFH_SCALEFIT, GeLoadString(mQuestions[i].textId));
    addChoice(one.answer, ApplyOne, KeepOne);
    EndGroup();
  }
  EndGroup();
  AddPushButton(CONFIRM, BFH_RIGHT, GeLoadString(Done));
  return Enable(CONFIRM, false);
}

Bool BackwardCompatibilityDialog::Command(Int32 id, BaseContainer const& message) {
  Int32 const count = mQuestions.size();
  auto const getAnswer = [this](Int32 question) {
    // Apply is 0, so "no answer yet" needs a negative start value.
    Int32 answer = -1;
    ReadInteger(QuestionGadgets(question).answer, answer);
    return answer;
  };
  // Copied before the check below, so that one click on the common choice also enables the button.
  if (id == QuestionGadgets(count).answer)
    for (Int32 i = 0; i < count; ++i) PutInteger(QuestionGadgets(i).answer, getAnswer(count));

  bool isAnswered = true;
  for (Int32 i = 0; i < count; ++i) isAnswered = isAnswered && getAnswer(i) >= 0;
  Enable(CONFIRM, isAnswered);
  if (id != CONFIRM || !isAnswered) return GeDialog::Command(id, message);

  // Keep needs no action: the document is left as it is.
  for (Int32 i = 0; i < count; ++i)
    if (getAnswer(i) == Apply) mQuestions[i].apply();
  return Close();
}

}
