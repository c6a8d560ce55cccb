#include "nubrixui/ErrorWindow.h"

#include <QApplication>

#include "kestal/MainThread.h"
#include "kestal/QtWindows.h"
#include "nubrixui/Ui.h"
#include "nubrixui/src/ErrorView.h"

namespace Kestal::Nubrix {

namespace {

constexpr int NoMoreWarnings = 1, Warning = 0;

bool isSameMessage(ErrorMsg const& a, ErrorMsg const& b) {
  return a.severity == b.severity && a.code == b.code && a.message == b.message;
}

}

void ErrorWindow::addMessage(ErrorMsg const& message) {
  std::lock_guard guard(mLock);
  if (mDisplayMode == NoMoreWarnings && message.severity == Warning) return;
  showLater();
  for (Shown& shown : mMessages) {
    if (!isSameMessage(shown.message, message)) continue;
    shown.message = message;  // its buttons serve what it is about now
    ++shown.count;
    return;
  }
  mMessages.push_back(Shown{message});
}

// Under the lock. Many messages at once are one turn's work.
void ErrorWindow::showLater() {
  if (this != &Ui::getErrorWindow() || std::exchange(mIsShownSoon, true)) return;
  executeInMainThread([this] { show(); });
}

void ErrorWindow::show() {
  {
    std::lock_guard guard(mLock);
    mIsShownSoon = false;
    if (mMessages.empty()) return;
  }
  if (!Ui::getApplicationContext() || !qobject_cast<QApplication*>(QCoreApplication::instance())) return;
  if (!mView) mView = new ErrorView(*this);
  mView->refresh();
  if (mView->isVisible()) return;
  // Before the window in which the user works, also when that is clicked: else the frame buffer would hide why its
  // picture is black.
  QWidget* const active = QApplication::activeWindow();
  mView->winId();
  mView->windowHandle()->setTransientParent(active ? active->windowHandle()
                                                   : findQtWindow(Ui::getApplicationContext()->getMainWindowHandle()));
  mView->show();
  if (active) active->activateWindow();  // some desktops activate whatever appears
}

void ErrorWindow::closeView() { delete std::exchange(mView, nullptr); }

int ErrorWindow::getDisplayMode() const {
  std::lock_guard guard(mLock);
  return mDisplayMode;
}

void ErrorWindow::setDisplayMode(int mode) {
  std::lock_guard guard(mLock);
  mDisplayMode = mode;
}

Stack<ErrorWindow::Shown> ErrorWindow::getMessages() const {
  std::lock_guard guard(mLock);
  return mMessages;
}

void ErrorWindow::clickButton(int message, int button) {
  Shown answered;
  {
    std::lock_guard guard(mLock);
    if (message < 0 || message >= mMessages.size()) return;
    if (button < 0 || button >= mMessages[message].message.callbacks.size()) return;
    answered = mMessages[message];
    mMessages.erase(message);
  }
  // Outside the lock: the callback may add messages or clear the window.
  if (auto const& clicked = answered.message.callbacks[button].function) clicked();
  if (!mView) return;
  mView->refresh();
  if (getMessages().empty()) mView->hide();
}

void ErrorWindow::clear() {
  Stack<Shown> dropped;  // callbacks end outside the lock as well
  std::lock_guard guard(mLock);
  std::swap(dropped, mMessages);
}

}
