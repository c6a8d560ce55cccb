#pragma once

#include "kestal/Locks.h"
#include "nubrixcore/Logger.h"

namespace Kestal::Nubrix {

class ErrorView;

// The messages that wait for the user: until a click on what one offers, or until their window is closed. Any thread
// adds them; buttons are clicked on the main thread. Where the framework runs and has Qt's windows, a window opens with
// the first one.
class ErrorWindow : public Noncopyable {
 public:
  // equal text, severity and code: one entry with a count
  struct Shown {
    ErrorMsg message;
    int count = 1;
  };
  void addMessage(ErrorMsg const&);
  int getDisplayMode() const;  // 0 every message shows, 1 no more warnings
  void setDisplayMode(int);
  Stack<Shown> getMessages() const;
  void clickButton(int message, int button);
  void clear();
  void closeView();  // the framework ends

 private:
  void showLater();
  void show();

  mutable SimpleLock mLock;
  Stack<Shown> mMessages;
  int mDisplayMode = 0;
  bool mIsShownSoon = false;
  ErrorView* mView = nullptr;  // main thread
};

}
