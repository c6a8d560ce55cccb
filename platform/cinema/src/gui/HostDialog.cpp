// A dialog's window: opening, the modal run, closing, and the way to the plug-in's code.
#include "cinema/src/gui/HostDialog.h"

#include <QApplication>
#include <QKeyEvent>
#include <QMenuBar>
#include <QScreen>
#include <QVBoxLayout>
#include <algorithm>
#include <chrono>

#include "cinema/C4DThread.h"
#include "cinema/Host.h"
#include "cinema/HostScript.h"
#include "cinema/src/UserScript.h"
#include "cinema/src/gui/Area.h"
#include "cinema/src/gui/Boxes.h"
#include "cinema/src/gui/Group.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/ToQt.h"
#include "cinema/src/gui/desk/Keys.h"

namespace {

constexpr Int32 WantsToClose = FourCC("chkc"), WasLaidOut = FourCC("bISI");
// Ids and bits of `buttons` at once: with both of them made it holds 1 | 2 = 3.
constexpr Int32 Ok = 1, Cancel = 2;  // gadgets of AddOkCancel

// Raw pointers: Build adds the dialog and ReleaseGadgets takes it out, so every way of closing has
// to pass through there before the dialog dies.
std::vector<HostDialog*> gBuilt;  // with a layout: windows, sub-dialogs and GUIs; oldest first

}

// Turns Qt's events into calls of the dialog. It is deleted later than it is closed, so it holds
// the dialog weakly, and the test for GetRoot keeps a window already given up from acting on a
// dialog that has opened another one.
class DialogWindow : public QWidget {
 public:
  explicit DialogWindow(HostDialog& dialog)
      : QWidget(nullptr, Qt::Dialog | Qt::WindowMaximizeButtonHint | Qt::WindowCloseButtonHint),
        mDialog(dialog.weak_from_this()) {}
  void FixSize(QSize least) {
    mLeast = least;
    setFixedSize(least.expandedTo(sizeHint()));
  }

 private:
  void closeEvent(QCloseEvent* event) override {
    event->ignore();  // the dialog hides it
    if (auto const dialog = mDialog.lock(); dialog && dialog->GetRoot() == this) dialog->AskToClose();
  }
  // A window that the user cannot resize follows its content.
  bool event(QEvent* event) override {
    bool const result = QWidget::event(event);
    // Only FixSize makes mLeast valid, so resizable windows are left alone. Measured from mLeast
    // and not from the present size, the window also shrinks again: a least of 300 x 100 with a
    // hint of 250 x 140 gives 300 x 140.
    if (event->type() == QEvent::LayoutRequest && mLeast.isValid()) setFixedSize(mLeast.expandedTo(sizeHint()));
    return result;
  }
  void resizeEvent(QResizeEvent*) override {
    auto const dialog = mDialog.lock();
    if (dialog && dialog->GetRoot() == this && isVisible()) dialog->Send(BaseContainer(WasLaidOut));
  }
  void keyPressEvent(QKeyEvent* event) override {
    auto const dialog = mDialog.lock();
    bool const isEnter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    Gadget* const button =
        dialog && (isEnter || event->key() == Qt::Key_Escape) ? dialog->Find(isEnter ? Ok : Cancel) : nullptr;
    // A plug-in may give the ids 1 and 2 to gadgets of its own; the bit tells that this one came
    // from AddOkCancel. Press may close the dialog, which `dialog` keeps alive until the end.
    if (button && dialog->buttons & button->id && button->widget->isEnabled())
      button->Press();
    else if (dialog && dialog->isModal && event->key() == Qt::Key_Escape)
      dialog->AskToClose();  // those with buttons of their own
    else if (!dialog || dialog->isModal || !Keys::RunIn(*dialog, *event))
      event->ignore();
  }
  std::weak_ptr<HostDialog> const mDialog;
  QSize mLeast;
};

HostDialog::HostDialog(GeDialog& dialog)
    : owner(&dialog), timer([this] {
        if (mRoot) Call([](GeDialog& called) { called.Timer(BaseContainer()); });
      }) {}
HostDialog::~HostDialog() = default;

// Counts a running call on the outermost window, not on the sub-dialog that is called, so the
// whole window stays until its last call returns. The destructor needs the same window again, and
// Leave may have cleared `around` by then; hence it is kept.
HostDialog::Calling::Calling(HostDialog& dialog)
    : called(dialog.shared_from_this()), outermost([&] {
        HostDialog* window = &dialog;
        while (window->around) window = window->around;
        return window->shared_from_this();
      }()) {
  ++outermost->mCalls;
}

HostDialog::Calling::~Calling() {
  if (--outermost->mCalls == 0 && outermost->mCloses) outermost->Finish();
}

Bool HostDialog::Send(BaseContainer const& message, BaseContainer* answer) {
  BaseContainer unread;
  return Call([&](GeDialog& dialog) { return dialog.Message(message, answer ? *answer : unread); });
}

Bool HostDialog::Hear(Gadget&, BaseContainer const& message) {
  if (Send(message)) return true;
  // Buttons that the dialog does not care for do what they say.
  Int32 const used = message.GetId() == BFM_ACTION ? message.GetInt32(BFM_ACTION_ID) : 0;
  // The comparison comes before the bits, because an id such as 3 would pass `buttons & used` as
  // well.
  return (used == Ok || used == Cancel) && buttons & used && Close(used == Ok);
}

void HostDialog::Hold(Gadget&, Bool on) {
  if (place && place->owner) place->owner->Hold(*place, on);
}

void HostDialog::SetTitle(String const& text) {
  title = text;
  if (mRoot && !place) mRoot->setWindowTitle(ToQt(text));
}

Bool HostDialog::Open(Int32 type, Int32 x, Int32 y, Int32 w, Int32 h) {
  constexpr Int32 Modal = 10, ModalResizable = 11, HostsChoice = -1, Centred = -2;
  // While DestroyWindow runs, mRoot is null already. Without mIsLeaving a dialog could open again
  // in there, and Finish would then release the gadgets of the new window.
  if (!IsInterfaceRunning() || place || mIsLeaving || !owner) return false;
  if (mRoot) {
    mRoot->raise();
    mRoot->activateWindow();
    return true;
  }

  auto const self = shared_from_this();
  isModal = type == Modal || type == ModalResizable;
  auto* const root = new DialogWindow(*this);
  Look::Keep(*root);
  mCloses = mResult = false;
  mRefusals = 0;
  {
    // Keeps the count above zero through all of Build, so a Close in CreateLayout or InitValues is
    // only noted. Finish then runs at the end of this block, when nobody fills the window any
    // more.
    Calling const building(*this);
    if (!Build(*root)) {
      delete root;
      return false;
    }
  }
  // Finish has handed root over for deletion in that case, so nothing below may touch it. After
  // Close(true) in InitValues, Open answers true.
  if (mRoot != root) return mResult;  // closed by its own InitValues

  // Where it goes. The layout's own size is the least.
  int const margin = Look::Scaled(isModal ? 8 : 0);
  root->layout()->setContentsMargins(margin, margin, margin, margin);
  root->setWindowTitle(ToQt(title));
  if (isModal) {
    root->setWindowModality(Qt::ApplicationModal);
    root->setWindowFlag(Qt::WindowStaysOnTopHint);  // a frame buffer that stays above the others must not hide it
  }
  if (!isModal) StandBeforeMainWindow(*root);
  QSize const wanted(std::max(Look::Scaled(ToPixels(w)), isModal ? Boxes::GetTitleWidth(*root) : 0),
                     Look::Scaled(ToPixels(h)));
  type == Modal ? root->FixSize(wanted) : root->resize(wanted.expandedTo(root->sizeHint()));
  // One special coordinate decides for both: x = -2 with y = 200 centres the window, and x = -1
  // with y = 200 leaves the place to the host.
  if (x == Centred || y == Centred || isModal)
    root->move(root->screen()->availableGeometry().center() - root->rect().center());
  else if (x != HostsChoice && y != HostsChoice)
    root->move(x, y);
  else
    StandBesideWhatStaysOnTop(*root);
  root->show();
  root->raise();
  root->activateWindow();
  mIsNew = true;
  ShowToUser({.kind = "opened", .title = title});
  return isModal ? RunModal() : mRoot == root;
}

// Add works only while `groups` has entries, so the list is filled just before CreateLayout and
// emptied right after it. A refused layout is undone here, but the widget stays with the caller.
Bool HostDialog::Build(QWidget& inside, std::function<void()> const& prepare) {
  auto const self = shared_from_this();
  mRoot = &inside;
  gBuilt.push_back(this);
  auto* const column = new QVBoxLayout(&inside);
  column->setContentsMargins(0, 0, 0, 0);
  column->setSpacing(0);

  // Elements that stand after the last group go below it.
  mRootGroup = MakeGadget({.kind = GadgetKind::Group, .id = 0, .owner = *this});
  groups = {static_cast<Group*>(mRootGroup.get())};
  column->addWidget(mRootGroup->widget, 1);
  Bool const hasLayout = Call([](GeDialog& dialog) { return dialog.CreateLayout(); });
  if (!groups.empty()) groups.front()->Finish();
  groups.clear();
  menus.clear();
  if (!hasLayout) {
    mRoot = nullptr;
    ReleaseGadgets();
    return false;
  }
  if (prepare) prepare();
  Call([](GeDialog& dialog) { return dialog.InitValues(); });
  return true;
}

// Keeps the caller waiting while events go on. root is only compared, never read: the window may
// be gone after any Pump, or be another one if the dialog was opened anew.
Bool HostDialog::RunModal() {
  using namespace std::chrono;
  QWidget const* const root = mRoot;
  auto const start = steady_clock::now();
  while (mRoot == root && Host::Get()) {
    Host::Get()->Pump(5);
    if (mRoot != root || IsSomebodyThere()) continue;
    // Nobody will close it: the script has had its turn.
    Bool const isAtWork = timer.IsRunning() || (worker && worker->IsRunning());
    if (isAtWork && steady_clock::now() - start < milliseconds(HostScript::Get().modalLimit)) continue;
    constexpr Int32 Patience = 3;
    // A dialog that always refuses is asked with mRefusals at 0, 1 and 2; at 3 it is closed
    // without asking. Open sets the count back.
    if (mRefusals < Patience) {
      AskToClose();
    } else {
      ShowToUser({.kind = "fault", .title = title, .text = "The dialog refused to close."});
      Close(false);
    }
  }
  return mResult;
}

void HostDialog::AskToClose() {
  if (Send(BaseContainer(WantsToClose)))
    ++mRefusals;
  else
    Close(false);
}

// Only notes the wish while a call is running; the last Calling then finishes it. A second Close
// before that replaces the result. Sub-dialogs go with Leave instead.
Bool HostDialog::Close(Bool result) {
  if (!mRoot || place) return false;
  mCloses = true;
  mResult = result;
  if (mCalls == 0) Finish();
  return true;
}

void HostDialog::Finish() {
  auto const self = shared_from_this();
  // Cleared before DestroyWindow is called, or the end of that call would start Finish again.
  mCloses = false;
  QWidget* const root = std::exchange(mRoot, nullptr);
  if (!root) return;
  root->hide();
  // Its gadgets can still be read in there.
  mIsLeaving = true;
  Call([](GeDialog& dialog) { dialog.DestroyWindow(); });
  mIsLeaving = false;
  ReleaseGadgets();
  // The window's own closeEvent or keyPressEvent may still be running above this, so it must not
  // be deleted at once.
  FreeLater([root] { delete root; });
  ShowToUser({.kind = "closed", .title = title, .answer = mResult});
}

// The widget belongs to the window around and is not deleted here. `around` is cleared last, since
// the call of DestroyWindow still counts on the outermost window.
void HostDialog::Leave() {
  if (!mRoot) return;
  auto const self = shared_from_this();
  mRoot = nullptr;
  Call([](GeDialog& dialog) { dialog.DestroyWindow(); });
  ReleaseGadgets();
  place = nullptr;
  around = nullptr;
}

void HostDialog::Abandon() {
  owner = nullptr;
  timer.Start(0);
  QWidget* const root = std::exchange(mRoot, nullptr);
  ReleaseGadgets();
  if (!root || place) return;
  root->hide();
  FreeLater([root] { delete root; });
}

void HostDialog::ReleaseGadgets() {
  std::erase(gBuilt, this);
  timer.Start(0);
  groups.clear();
  menus.clear();
  menuBar = nullptr;
  buttons = 0;
  // A gadget may be the one whose Press led here, so it is put off rather than destroyed. The list
  // is emptied first, and Find meets none that is on its way out.
  for (auto& gadget : std::exchange(gadgets, {})) RemoveLater(std::move(gadget));
  if (mRootGroup) RemoveLater(std::move(mRootGroup));
}

std::vector<std::shared_ptr<HostDialog>> HostDialog::GetBuilt() {
  std::vector<std::shared_ptr<HostDialog>> built;
  for (HostDialog* const dialog : gBuilt) built.push_back(dialog->shared_from_this());
  return built;
}

std::vector<std::shared_ptr<HostDialog>> HostDialog::GetOpen() {
  std::vector<std::shared_ptr<HostDialog>> open = GetBuilt();
  std::erase_if(open, [](auto const& dialog) { return dialog->place || !dialog->mRoot; });
  return open;
}

// Goes through a copy of the list, since a receiver may open or close dialogs. One that was closed
// meanwhile still gets the message, one that the plug-in has freed does not.
void HostDialog::SendCoreToAll(Int32 id, BaseContainer const& message) {
  for (auto const& dialog : GetBuilt()) dialog->Call([&](GeDialog& called) { return called.CoreMessage(id, message); });
  SendCoreToAreas(id, message);
}

void HostDialog::RunSteps() {
  for (auto const& dialog : GetOpen()) {
    // Steps of an earlier dialog may have closed this one. One that is out of reach stays new and
    // gets its turn later.
    if (!dialog->mIsNew || !dialog->mRoot || !IsReachable(*dialog->mRoot)) continue;
    dialog->mIsNew = false;
    RunDialogSteps(*dialog);
  }
}

// Does not ask the dialogs, so they cannot refuse; one with a call running goes when that call
// ends.
void HostDialog::CloseAll() {
  for (auto const& dialog : GetOpen()) dialog->Close(false);
}
