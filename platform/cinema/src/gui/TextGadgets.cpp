// Texts to read and to edit, and the lines between them.
#include <QCoreApplication>
#include <QEvent>
#include <QLabel>
#include <QLineEdit>
#include <QPainter>

#include "cinema/src/gui/Gadgets.h"
#include "cinema/src/gui/Hand.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/ToQt.h"

namespace {

class Text : public Gadget {
 public:
  Text(GadgetOrder const& order, QLabel* label) : Gadget(order, label), mLabel(label) {
    label->setMinimumHeight(Look::Scaled(Look::RowHeight));
  }
  GeData GetValue() const override { return GetText(); }
  Bool SetValue(GeData const& value, Bool) override {
    QString const text = ToQt(value.GetString());
    // Spares a new layout when nothing has changed.
    if (text == mLabel->text()) return true;
    mLabel->setText(text);
    // For paragraphs in a panel, TextHeight in PanelLines.cpp waits for this event to fit the
    // height to the new text.
    QCoreApplication::postEvent(mLabel, new QEvent(QEvent::LayoutRequest));  // it may have more lines now
    return true;
  }
  String GetText() const override { return FromQt(mLabel->text()); }

 private:
  QLabel* const mLabel;
};

// An editable line with two ways of reporting, chosen by kind: as GuiId::Text it reports once
// editing is finished, otherwise at every letter. SetValue must not disturb a user who is typing.
class TextField : public Gadget {
 public:
  TextField(GadgetOrder const& order, QLineEdit* edit) : Gadget(order, edit), mEdit(edit) {
    edit->setText(ToQt(order.text));
    // What is selected counts until the user comes back, though Qt forgets it.
    QObject::connect(edit, &QLineEdit::selectionChanged, [this] {
      // When the field loses the focus and its selection with it, neither condition holds, so the
      // last start is kept.
      if (mEdit->hasFocus() || mEdit->hasSelectedText()) mSelectionStart = mEdit->selectionStart();
    });
    // Dialogs hear of every letter; a parameter is edited when the text is finished.
    if (kind == GuiId::Text) {
      QObject::connect(edit, &QLineEdit::editingFinished, [this] {
        // Qt marks the text as modified only by the user's edits. Clearing the mark afterwards
        // keeps a second signal for the same edit, as when the focus goes after Return, from
        // reporting again.
        if (mEdit->isModified()) Report(GetText());
        mEdit->setModified(false);
      });
      // Letters mean shortcuts again.
      QObject::connect(edit, &QLineEdit::returnPressed, edit, &QWidget::clearFocus, Qt::QueuedConnection);
    } else {
      QObject::connect(edit, &QLineEdit::textEdited, [this](QString const& text) { Report(FromQt(text)); });
    }
  }
  GeData GetValue() const override { return GetText(); }
  Bool SetValue(GeData const& value, Bool mixed) override {
    // An unfinished edit wins over a value from outside.
    if (kind == GuiId::Text && mEdit->hasFocus() && mEdit->isModified()) return true;
    QString const text = mixed ? QString() : ToQt(value.GetString());
    mEdit->setPlaceholderText(mixed ? "various" : "");
    // Writing the same again would move the cursor under the user's hands.
    if (text == mEdit->text()) return true;
    // After an insertion it stays where the user goes on typing.
    QString const behind = mEdit->text().mid(std::max(mEdit->cursorPosition(), mSelectionStart));
    // Qt puts the cursor at the end here, where it stays if the text behind it has changed.
    mEdit->setText(text);
    // With the cursor after "ab" in "abcd", behind is "cd". If the new text is "abXcd", the cursor
    // goes to 5 - 2 = 3, right after the X.
    if (text.endsWith(behind)) mEdit->setCursorPosition(int(text.size() - behind.size()));
    mSelectionStart = -1;
    return true;
  }
  Bool Message(BaseContainer const& message, BaseContainer* answer) override {
    constexpr Int32 GetSelectionStart = FourCC("getb"), GetCursor = FourCC("getc"), Answer = 0;
    if (!answer || (message.GetId() != GetSelectionStart && message.GetId() != GetCursor)) return false;
    // Without a remembered selection, its start is the cursor.
    int const start = mSelectionStart >= 0 ? mSelectionStart : mEdit->cursorPosition();
    answer->SetInt32(Answer, message.GetId() == GetCursor ? mEdit->cursorPosition() : start);
    return true;
  }
  Bool Enter(GeData const& value) override {
    Hand::Type(*mEdit, value.GetString());
    return true;
  }
  String GetText() const override { return FromQt(mEdit->text()); }

 private:
  QLineEdit* const mEdit;
  // -1 means that none is remembered.
  int mSelectionStart = -1;
};

// Across its group, or upright between two columns.
class Line : public QWidget {
 public:
  explicit Line(bool isUpright) {
    isUpright ? setFixedWidth(Look::Scaled(5)) : setFixedHeight(Look::Scaled(5));
    setSizePolicy(isUpright ? QSizePolicy::Fixed : QSizePolicy::Expanding,
                  isUpright ? QSizePolicy::Expanding : QSizePolicy::Fixed);
  }

 private:
  void paintEvent(QPaintEvent*) override {
    // The direction is read from the shape: the fixed side is only 5 units wide, so an upright
    // line is narrower than it is high.
    bool const isUpright = width() < height();
    QRect const place = isUpright ? QRect(width() / 2, 0, 1, height()) : QRect(0, height() / 2, width(), 1);
    QPainter(this).fillRect(place, palette().color(QPalette::Mid));
  }
};

}

std::unique_ptr<Gadget> MakeLabel(GadgetOrder const& order) {
  return std::make_unique<Text>(order, Look::MakeLabel(order.text));
}

std::unique_ptr<Gadget> MakeParagraph(GadgetOrder const& order) {
  auto* const label = new QLabel(ToQt(order.text));
  // Signs that look like markup are shown as they are.
  label->setTextFormat(Qt::PlainText);
  label->setWordWrap(true);
  label->setAlignment(Qt::AlignLeft | Qt::AlignTop);
  return std::make_unique<Text>(order, label);
}

std::unique_ptr<Gadget> MakeTextField(GadgetOrder const& order) {
  return std::make_unique<TextField>(order, new QLineEdit);
}

std::unique_ptr<Gadget> MakeLine(GadgetOrder const& order) {
  // Only LineV stands upright; the plain Gadget is enough, as a line has nothing to edit.
  return std::make_unique<Gadget>(order, new Line(order.kind == GadgetKind::LineV));
}
