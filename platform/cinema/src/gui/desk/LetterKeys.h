#pragma once

#include <QKeyEvent>

// A list or tree of the desk that leaves letters to the shortcuts of its window, instead of looking for rows by them.
template<class View> class WithLetterKeys : public View {
 protected:
  void keyPressEvent(QKeyEvent* event) override {
    QString const text = event->text();
    text.size() == 1 && text[0].isLetterOrNumber() ? event->ignore() : View::keyPressEvent(event);
  }
};
