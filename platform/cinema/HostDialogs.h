#pragma once

#include <vector>

#include "cinema/String.h"
#include "cinema/Vector.h"

Bool GeOutString(const String& text, Int32 flags);  // 0 plain, 16 stop icon and OK, 48 exclamation icon; true
Bool QuestionDialog(Int32 stringId);
Bool QuestionDialog(const String& text);                                  // yes = true
String AskWhich(const String& text, const std::vector<String>& answers);  // one of them; empty = cancelled
Bool AskName(String& text);
Bool AskColor(Vector& color);    // false = cancelled, argument untouched
void GeShowMouse(Int32 cursor);  // 2 normal, 3 busy
void StatusSetText(const String& text);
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
