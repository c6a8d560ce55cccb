#pragma once

#include <functional>

#include "cinema/String.h"

class QLabel;
class QWidget;

// The look of the host's windows: dark, flat, close rows. Sizes are pixels at an interface font of 11.
namespace Look {
constexpr int RowHeight = 20, RowGap = 3, LabelWidth = 150, NumberWidth = 80, HeadPicture = 64, SlotWidth = 34;

void Install();                         // style, colours and font of the application
void Keep(QWidget& window);             // a window of the host looks the same whatever style the application gets
int Scaled(int pixels);                 // by the interface's font
QLabel* MakeLabel(String const& text);  // cut with an ellipsis where it does not fit, whole in its bubble

// A group: a bar that folds what lies below it. The bar's layout is a QHBoxLayout with the title: what else belongs
// into the head goes before it (the switch of the group: insertWidget 0) or behind it.
struct FoldedGroup {
  QWidget *whole, *bar;
  std::function<void(Bool isOpen, Bool canOpen)> fold;  // not by a click; `folded` does not hear of it
};
// level: 0 for groups, 1 for groups in them. `build` fills the content, when it is first shown; `folded` hears of
// clicks.
FoldedGroup MakeGroup(String const& title, int level, Bool isOpen, std::function<void(QWidget& content)> build,
                      std::function<void(Bool isOpen)> folded = {});
}
