/*
 * Builds Qt dialogs and pop-up menus, shows them and turns what the person did into a GeData. The
 * dialogs all go through IsConfirmed, which makes them modal and shows them; it then waits by
 * pumping the host's loop until the window is hidden. The menu is filled recursively from a
 * container and uses the same wait. The calls therefore return only after the answer, while timers
 * and redraws of the host can run in between.
 */
#include "cinema/src/gui/Boxes.h"

#include <QApplication>
#include <QColorDialog>
#include <QCursor>
#include <QFileDialog>
#include <QGridLayout>
#include <QHeaderView>
#include <QInputDialog>
#include <QMenu>
#include <QMessageBox>
#include <QPainter>
#include <QPushButton>
#include <QScreen>
#include <QTreeView>

#include "cinema/CommandData.h"
#include "cinema/Host.h"
#include "cinema/src/PopupEntry.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/ToQt.h"
#include "cinema/src/gui/desk/Keys.h"

namespace {

// Host::Get is asked anew in each round because a turn of the loop may end the host. The window
// can then still be visible, and the caller sees a box that nobody accepted.
void Wait(QWidget& window) {
  while (window.isVisible() && Host::Get()) Host::Get()->Pump(5);
}

Bool IsConfirmed(QDialog& box) {
  Look::Keep(box);
  // Has to be set before show, which returns at once: it is the modality that keeps input from the
  // other windows during Wait.
  box.setWindowModality(Qt::ApplicationModal);
  box.setWindowFlag(Qt::WindowStaysOnTopHint);  // a frame buffer that stays above the others must not hide it
  if (qobject_cast<QMessageBox*>(&box)) {
    // They take no width of their own.
    auto* const rows = static_cast<QGridLayout*>(box.layout());
    // An empty item in a new last row, across all columns, widens the grid until the title fits.
    rows->addItem(new QSpacerItem(Boxes::GetTitleWidth(box), 0), rows->rowCount(), 0, 1, rows->columnCount());
  }
  box.show();
  Wait(box);
  // Of use for input, color and file dialogs. The callers with message boxes ignore it and look at
  // the clicked button.
  return box.result() == QDialog::Accepted;
}

// Flat, as everything else; the style's own are not.
QPixmap DrawSign(QColor const& color) {
  // A disc from 2 to 30 with an exclamation mark cut out in dark gray: the bar reaches from 8 to
  // 19, the dot from 21 to 25.5.
  constexpr int Size = 32;
  QPixmap sign(Size, Size);
  sign.fill(Qt::transparent);
  QPainter painter(&sign);
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(Qt::NoPen);
  painter.setBrush(color);
  painter.drawEllipse(QRectF(2, 2, 28, 28));
  painter.setBrush(QColor(0x33, 0x33, 0x33));
  painter.drawRoundedRect(QRectF(14, 8, 4, 11), 2, 2);
  painter.drawEllipse(QRectF(13.75, 21, 4.5, 4.5));
  return sign;
}

// Goes by index until DataAt returns null. Submenus are recognized by their value, before the id
// is looked at. In any menu id 0 is a separator, and id 1 holds the title, which is used by the
// level above and skipped here.
void Fill(QMenu& shown, BaseContainer const& menu) {
  constexpr Int32 Separator = 0, Title = 1;
  for (Int32 i = 0; GeData const* value = menu.DataAt(i); ++i) {
    Int32 const id = menu.IdAt(i);
    if (BaseContainer const* const submenu = const_cast<GeData*>(value)->FindContainer()) {
      Fill(*shown.addMenu(ToQt(submenu->GetString(Title))), *submenu);
    } else if (id == Separator) {
      shown.addSeparator();
    } else if (id != Title) {
      PopupEntry const entry = ReadPopupEntry(value->GetString(), id);
      // Qt reads a single & as the mark of a shortcut letter, so "Cut & Paste" is passed as "Cut
      // && Paste".
      QAction* const action = shown.addAction(Keys::AddTo(ToQt(entry.name).replace('&', "&&"), id));
      // Choose reads the id back from here.
      action->setData(id);
      action->setEnabled(entry.state & CommandEnabled);
      action->setCheckable(entry.state == CommandChecked);
      action->setChecked(entry.state == CommandChecked);
    }
  }
}

}

int Boxes::GetTitleWidth(QWidget const& window) {
  constexpr int Buttons = 150;
  QFont font = window.font();
  font.setBold(true);  // as most window managers have it
  return QFontMetrics(font).horizontalAdvance(window.windowTitle()) + Look::Scaled(Buttons);
}

GeData Boxes::Tell(String const& text, Int32 icon) {
  constexpr Int32 Stop = 16, Exclamation = 48;
  QMessageBox box(QMessageBox::NoIcon, "Cinema 4D", ToQt(text), QMessageBox::Ok);
  if (icon == Stop) box.setIconPixmap(DrawSign({0xE0, 0x50, 0x40}));
  if (icon == Exclamation) box.setIconPixmap(DrawSign({0xFF, 0xA6, 0x00}));
  // Otherwise Qt might take a text with tags in it for rich text.
  box.setTextFormat(Qt::PlainText);
  IsConfirmed(box);
  // There is only one answer, however the box was closed.
  return true;
}

GeData Boxes::AskYesOrNo(String const& text) {
  QMessageBox box(QMessageBox::NoIcon, "Cinema 4D", ToQt(text), QMessageBox::Yes | QMessageBox::No);
  box.setTextFormat(Qt::PlainText);
  IsConfirmed(box);
  // Anything but a click on Yes is a no, including a box that was closed without an answer.
  return Bool(box.clickedButton() == box.button(QMessageBox::Yes));
}

GeData Boxes::AskWhich(String const& text, std::vector<String> const& answers) {
  QMessageBox box(QMessageBox::NoIcon, "Cinema 4D", ToQt(text), QMessageBox::Cancel);
  box.setTextFormat(Qt::PlainText);
  std::vector<QAbstractButton*> buttons;
  for (String const& answer : answers)
    buttons.push_back(
        box.addButton(ToQt(answer), buttons.empty() ? QMessageBox::AcceptRole : QMessageBox::DestructiveRole));
  // Needs at least one answer. The first one is the default, which Return presses.
  box.setDefaultButton(static_cast<QPushButton*>(buttons.front()));
  IsConfirmed(box);
  // Cancel is not in the list, so it falls through to the empty result.
  for (std::size_t i = 0; i < answers.size(); ++i)
    if (box.clickedButton() == buttons[i]) return answers[i];
  return {};
}

GeData Boxes::AskText(String const& text) {
  QInputDialog box;
  box.setWindowTitle("Rename");
  box.setLabelText("Name");
  box.setTextValue(ToQt(text));
  // A confirmed text is returned even if the field was cleared; only a dismissed box gives no
  // value.
  return IsConfirmed(box) ? GeData(FromQt(box.textValue())) : GeData();
}

GeData Boxes::AskColor(Vector const& start) {
  QColorDialog box(ToQt(start));
  box.setOption(QColorDialog::DontUseNativeDialog);
  return IsConfirmed(box) ? GeData(FromQt(box.currentColor())) : GeData();
}

GeData Boxes::AskFile(Filename const& start, Int32 mode, String const& title, String const& suffix,
                      String const& wanted) {
  constexpr Int32 Save = 1, Folder = 2;
  QFileDialog box(nullptr, ToQt(title));
  // The search for a QTreeView below needs Qt's own dialog; a native one has no such child.
  box.setOption(QFileDialog::DontUseNativeDialog);
  box.setAcceptMode(mode == Save ? QFileDialog::AcceptSave : QFileDialog::AcceptOpen);
  // Any mode other than saving and choosing a folder asks for a file that exists.
  box.setFileMode(mode == Save     ? QFileDialog::AnyFile
                  : mode == Folder ? QFileDialog::Directory
                                   : QFileDialog::ExistingFile);
  box.setDefaultSuffix(ToQt(suffix));  // so that it asks before it replaces the file that will be written
  if (!wanted.IsEmpty()) {
    // ".png, .jpg" becomes "*.png *.jpg". The filter repeats this in parentheses, where Qt looks
    // for the patterns, and the option below hides that part from the person.
    QString const patterns = "*" + ToQt(wanted).replace(", ", " *");
    box.setNameFilters({patterns + " (" + patterns + ")", "All files (*)"});
    box.setOption(QFileDialog::HideNameFilterDetails);
  }
  if (auto* const files = box.findChild<QTreeView*>()) {  // sizes and dates in full
    files->header()->setSectionResizeMode(QHeaderView::ResizeToContents);
    box.resize(Look::Scaled(820), Look::Scaled(480));
  }
  if (start.IsSet()) box.selectFile(ToQt(start.GetString()));
  if (!IsConfirmed(box) || box.selectedFiles().isEmpty()) return {};
  return Filename(FromQt(box.selectedFiles().first()));
}

GeData Boxes::Choose(BaseContainer const& menu, Int32 x, Int32 y) {
  QMenu shown;
  Look::Keep(shown);
  Fill(shown, menu);
  // Stays 0 when the menu is dismissed. No entry can report 0, since that id makes a separator.
  Int32 chosen = 0;
  QObject::connect(&shown, &QMenu::triggered, [&](QAction* action) { chosen = action->data().toInt(); });
  QPoint const place(x, y);
  shown.popup(QGuiApplication::screenAt(place) ? place : QCursor::pos());  // callers have several words for the pointer
  Wait(shown);
  QApplication::processEvents();  // the menu closes before it tells what was chosen
  return chosen ? GeData(chosen) : GeData();
}
