#pragma once

#include <vector>

#include "cinema/String.h"
#include "cinema/Vector.h"

Bool GeOutString(String const& text, Int32 flags);  // 0 plain, 16 stop icon and OK, 48 exclamation icon; true
Bool QuestionDialog(Int32 stringId);
Bool QuestionDialog(String const& text);                                  // yes = true
String AskWhich(String const& text, std::vector<String> const& answers);  // one of them; empty = cancelled
Bool AskName(String& text);
Bool AskColor(Vector& color);    // false = cancelled, argument untouched
void GeShowMouse(Int32 cursor);  // 2 normal, 3 busy
void StatusSetText(String const& text);
void StatusSetBar(Int32 percent);
void StatusSetSpin();
void StatusClear();
struct StatusBar {
  String text;
  Int32 percent = -1;
  Bool spin = false;
  Bool operator==(StatusBar const&) const = default;
};
StatusBar GetStatusBar();  // read back
