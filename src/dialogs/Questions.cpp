/*
 * Asks the user yes-or-no questions in modal windows and returns the answer as a bool. Two
 * questions have windows of their own on a shared base, which stores which button was pressed and
 * then closes; the third goes to the host's question box.
 */
#include "dialogs/Questions.h"

#include "cinema/GeDialog.h"
#include "cinema/GeResource.h"
#include "cinema/HostDialogs.h"

namespace {

constexpr Int32 MODAL = 10, CENTRED = -2;

// A text and two buttons. Closing the window is the answer that changes nothing.
class QuestionWindow : public GeDialog {
 public:
  // Modal, so Open comes back only after the window has closed and mAnswer is final by then.
  bool ask(Int32 width) {
    Open(MODAL, 0, CENTRED, CENTRED, width, 100);
    return mAnswer;
  }

 protected:
  QuestionWindow(Int32 yes, Int32 no) : mYes(yes), mNo(no) {}
  Bool Command(Int32 id, BaseContainer const& message) override {
    if (id != mYes && id != mNo) return GeDialog::Command(id, message);
    // Only the yes button can make this true; every other way out leaves the initial false.
    mAnswer = id == mYes;
    return Close();
  }

 private:
  Int32 const mYes, mNo;
  bool mAnswer = false;
};

class WideSplattingVsAiDialog : public QuestionWindow {
 public:
  // The ids are static constants, so they can go to the base before this object is built.
  WideSplattingVsAiDialog() : QuestionWindow(DISABLE, LEAVE) {}
  Bool CreateLayout() override {
    SetTitle("HQ image filtering and AI denoising incompatible");
    AddParagraph(TEXT, BFH_SCALEFIT,
                 "Using high quality pixel filtering with AI denoising is not supported. Do you want to Disable the "
                 "high quality pixel filtering?");
    BeginGroup(BUTTONS, BFH_RIGHT | AlignBottom, 2, 1);
    SetPadding(0, 20, 0, 0);
    AddPushButton(DISABLE, BFH_RIGHT, "Disable");
    AddPushButton(LEAVE, BFH_RIGHT, "Leave as is");
    return EndGroup();
  }

 private:
  static constexpr Int32 TEXT = 1001, BUTTONS = 1002, DISABLE = 1003, LEAVE = 1004;
};

class XRefGeneratorDialog : public QuestionWindow {
 public:
  XRefGeneratorDialog() : QuestionWindow(SWITCH_OFF, CANCEL) {}
  Bool CreateLayout() override {
    constexpr Int32 LAYOUT = 1980, TEXT = 1981, QUESTION = 1563;
    // No buttons are added here: the resource must bring them, with the ids CANCEL and SWITCH_OFF.
    return AddResource(LAYOUT, BFH_SCALEFIT | BFV_SCALEFIT) && PutText(TEXT, GeLoadString(QUESTION));
  }

 private:
  static constexpr Int32 CANCEL = 1982, SWITCH_OFF = 1983;
};

}

namespace Kestal::Nubrix {

bool Questions::disableExternalReferences() { return XRefGeneratorDialog().ask(0); }
bool Questions::changePixelFilter() { return WideSplattingVsAiDialog().ask(500); }

bool Questions::endRender() {
  constexpr Int32 STOP_RENDER = 11618;
  return QuestionDialog(STOP_RENDER);
}

}
