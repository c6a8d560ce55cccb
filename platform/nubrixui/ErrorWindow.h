#pragma once

#include "nubrixcore/Logger.h"

namespace Kestal::Nubrix {
class ErrorWindow : public Noncopyable {
 public:
  // equal text, severity and code: one entry with a count
  struct Shown {
    ErrorMsg message;
    int count = 1;
  };
  void addMessage(ErrorMsg const&);
  int getDisplayMode() const;
  void setDisplayMode(int);
  Stack<Shown> getMessages() const;
  void clickButton(int message, int button);
  void clear();
};
}
