/*
 * Collects the texts in a part of the interface that are wider than their widgets. The part itself
 * and all widgets below it are looked at in turn, and each adds at most one text. Hidden ones are
 * skipped.
 */
#include "cinema/src/gui/CutTexts.h"

#include <QAbstractButton>
#include <QAbstractSpinBox>
#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>

#include "cinema/src/gui/ToQt.h"

namespace {

// Empty: it is whole, or there is none.
QString FindCutText(QWidget const& widget) {
  auto const isWide = [&](QString const& text, int room) {
    return widget.fontMetrics().horizontalAdvance(text) > room;
  };
  if (auto const* const label = qobject_cast<QLabel const*>(&widget))
    return !label->wordWrap() && isWide(label->text(), label->contentsRect().width()) ? label->text() : QString();
  // Comes before the general button, which a check box is, too; its size hint also counts the box
  // beside the text.
  if (auto const* const box = qobject_cast<QCheckBox const*>(&widget))
    return box->sizeHint().width() > box->width() ? box->text() : QString();
  if (auto const* const button = qobject_cast<QAbstractButton const*>(&widget))
    return isWide(button->text(), button->width()) ? button->text() : QString();
  if (auto const* const choice = qobject_cast<QComboBox const*>(&widget)) {
    int const room = choice->width() - (choice->sizeHint().width() - choice->contentsRect().width());
    // An entry that is cut counts even if it isn't the chosen one; the first is enough.
    for (int i = 0; i < choice->count() && choice->sizeHint().width() > choice->width(); ++i)
      if (isWide(choice->itemText(i), room)) return choice->itemText(i);
  }
  auto const* const edit = qobject_cast<QLineEdit const*>(&widget);
  // Of line edits just those inside number fields count.
  bool const isNumber = edit && qobject_cast<QAbstractSpinBox const*>(edit->parentWidget());
  return isNumber && isWide(edit->displayText(), edit->contentsRect().width()) ? edit->displayText() : QString();
}

}

std::vector<String> FindCutTexts(QWidget const& part) {
  std::vector<String> texts;
  auto const look = [&](QWidget const& widget) {
    // Asks relative to the window, so a window not shown yet can be looked through as well.
    if (!widget.isVisibleTo(part.window())) return;
    if (QString const text = FindCutText(widget); !text.isEmpty()) texts.push_back(FromQt(text));
  };
  // findChildren leaves out the part itself.
  look(part);
  for (QWidget const* const widget : part.findChildren<QWidget*>()) look(*widget);
  return texts;
}
