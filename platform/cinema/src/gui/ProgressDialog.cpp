/*
 * Runs a long piece of work in a thread of its own while a dialog shows how far it is. InitValues
 * starts the thread, SetPercent leaves the fraction in the shared Work, and a timer takes it to
 * the bar and closes the dialog once the thread has ended.
 */
#include <atomic>

#include "cinema/C4DThread.h"
#include "cinema/src/gui/HostDialog.h"

struct ProgressDialog::Work : C4DThread {
  explicit Work(ProgressDialog& dialog) : dialog(dialog) {}
  void Main() override { dialog.Main(this); }
  ProgressDialog& dialog;
  // Atomic, because the work may set it while the timer reads it on the main thread.
  std::atomic<Float> fraction{0};
  Bool isCancelled = false;  // main thread
};

namespace {
constexpr Int32 Cancel = 2, Bar = 1000, Refresh = 50;  // ms
}

ProgressDialog::ProgressDialog() : mWork(std::make_unique<Work>(*this)) {}
ProgressDialog::~ProgressDialog() = default;

String ProgressDialog::GetTitle() { return GeDialog::GetTitle(); }
void ProgressDialog::SetPercent(Float fraction) { mWork->fraction = fraction; }

Bool ProgressDialog::CreateLayout() {
  constexpr Int32 Width = 300, Height = 12;
  SetTitle(GetTitle());
  return AddGui(Bar, GuiId::ProgressBar, {}, BFH_SCALEFIT, Width, Height, {}) && AddOkCancel(Cancel);
}

Bool ProgressDialog::InitValues() {
  HostDialog::Of(*this)->worker = mWork.get();
  mWork->fraction = 0;
  mWork->isCancelled = false;
  SetTimer(Refresh);
  return mWork->Start() || Close(false);
}

void ProgressDialog::Timer(BaseContainer const&) {
  constexpr Int32 Progress = FourCC("stat"), IsOn = 1, Fraction = 3;
  BaseContainer message(Progress);
  message.SetBool(IsOn, true);
  message.SetFloat(Fraction, mWork->fraction);
  TellGadget(Bar, message);
  // The result is true only if nobody cancelled.
  if (!mWork->IsRunning()) Close(!mWork->isCancelled);
}

// The dialog stays until the work has ended: that may still need this thread.
Bool ProgressDialog::AskClose() {
  mWork->isCancelled = true;
  mWork->End(false);
  // True keeps the dialog open. End(false) asks the thread to stop without waiting for it.
  return mWork->IsRunning();
}

// If the work still runs, the dialog stays and Timer closes it later; otherwise it closes at once.
Bool ProgressDialog::Command(Int32 id, BaseContainer const&) { return id == Cancel && (AskClose() || Close(false)); }
// Here it does wait, since the thread uses this dialog.
void ProgressDialog::DestroyWindow() { mWork->End(); }
