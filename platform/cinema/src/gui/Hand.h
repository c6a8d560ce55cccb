#pragma once

#include "cinema/GuiTypes.h"
#include "cinema/String.h"

class QComboBox;
class QWidget;

// The user's hand on mouse and keyboard: events take the way that real ones take, to whatever lies in the place.
namespace Hand {
// x, y: in the widget. channel: 1 left, 2 right, 3 middle
void Click(QWidget& widget, int x, int y, Int32 channel = 1, QUALIFIER q = {}, Bool twice = false);
void Click(QWidget& widget);                 // in its middle
void Reveal(QWidget& widget, int x, int y);  // scrolls to the place; clicks do it by themselves
void Press(QWidget& widget, int x, int y, Int32 channel = 1, QUALIFIER q = {});
void Move(QWidget& widget, int x, int y, QUALIFIER q = {});
void Release(QWidget& widget, int x, int y, Int32 channel = 1, QUALIFIER q = {});
void Leave(QWidget& window);
void Wheel(QWidget& widget, int x, int y, Int32 value, QUALIFIER q = {});
void Key(QWidget& window, Int32 key, QUALIFIER q = {}, String const& text = {});  // to what has the focus in it
Int32 KeyOf(int qtKey);                                                           // the host's code of a key of Qt's
int QtKeyOf(Int32 key);                                                           // and back
Bool Choose(QComboBox& box, int index);         // opens the list and goes to the entry
void Type(QWidget& field, String const& text);  // instead of what stands there, then on to the next field
}
