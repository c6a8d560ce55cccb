// What the host shows to a person at the screen when it asks something.
#include <QApplication>
#include <QDialog>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMenu>
#include <QTimer>
#include <filesystem>
#include <functional>

#include "cinema/BaseContainer.h"
#include "cinema/GuiTypes.h"
#include "cinema/src/gui/Boxes.h"
#include "cinema/src/gui/Gadgets.h"
#include "cinema/src/gui/Hand.h"
#include "cinema/src/gui/NumberField.h"
#include "support/RunningHost.h"

namespace {

// Opens the host's real boxes and fields and answers them by key and mouse, then checks the value
// each one returns. A box blocks its caller, so onBox must be called first: it sets a timer that
// fires inside the box's own event loop, photographs the box and hands it to the given function.
class ShownBoxes : public RunningHost {
 protected:
  // Takes a photograph of the next box, then uses it.
  static void onBox(char const* name, std::function<void(QWidget&)> use) {
    // Captures by copy, as onBox has returned long before the timer fires.
    QTimer::singleShot(50, [=] {
      QWidget* const box =
          QApplication::activePopupWidget() ? QApplication::activePopupWidget() : QApplication::activeModalWidget();
      ASSERT_TRUE(box) << name;
      std::filesystem::create_directories(SOURCE_DIR "/build/windows/boxes");
      box->grab().save(QString(SOURCE_DIR "/build/windows/boxes/") + name + ".png");
      use(*box);
    });
  }
  static void press(QWidget& box, Int32 key) { Hand::Key(box, key); }
};

TEST_F(ShownBoxes, GiveWhatThePersonAnswers) {
  auto const confirm = [](QWidget& box) { press(box, Key::Enter); };
  auto const dismiss = [](QWidget& box) { press(box, Key::Escape); };

  onBox("message", confirm);
  EXPECT_TRUE(Boxes::Tell("The picture could not be written to /renders/shot.exr", 48).GetBool());
  onBox("question", confirm);
  EXPECT_TRUE(Boxes::AskYesOrNo("A render is running. Stop it?").GetBool());
  onBox("question", dismiss);
  EXPECT_FALSE(Boxes::AskYesOrNo("A render is running. Stop it?").GetBool());
  onBox("name", confirm);
  EXPECT_EQ(Boxes::AskText("Lamp").GetString(), "Lamp");
  onBox("colour", confirm);
  EXPECT_NEAR(Boxes::AskColor({1, 0.5, 0}).GetVector().y, 0.5, 0.01);
  onBox("colour", dismiss);
  // Dismissing gives a value without a type, which differs from a chosen colour, even black.
  EXPECT_EQ(Boxes::AskColor({1, 0.5, 0}).GetType(), DataType::None);

  String const file = String(folder.c_str()) + "/shot";
  onBox("file", confirm);
  // The name was given without an ending; the box adds that of the format.
  EXPECT_EQ(Boxes::AskFile(Filename(file), 1, "Save Picture", "png").GetFilename().GetString(), file + ".png");

  BaseContainer menu, more;
  more.SetString(1, "New shader");
  more.SetString(11, "Noise");
  menu.SetString(10, "Clear&d&");
  menu.SetContainer(20, more);
  menu.SetString(12, "Animated&c&");
  onBox("menu", [](QWidget& box) {
    // From a freshly opened menu, Up goes to the last entry, so Enter returns 12.
    press(box, Key::Up);
    press(box, Key::Enter);
  });
  EXPECT_EQ(Boxes::Choose(menu, 10, 10).GetInt32(), 12);
  onBox("menu", dismiss);
  EXPECT_EQ(Boxes::Choose(menu, 10, 10).GetType(), DataType::None);
}

TEST_F(ShownBoxes, ANumberIsTakenAtEnter) {
  Float taken = 0;
  // The callback is how the field reports a number; taken stays 0 until it is called.
  NumberField field([&](Float number) { taken = number; });
  field.format.unit = " EV";
  field.SetNumber(5);
  field.show();
  QApplication::setActiveWindow(&field);
  QLineEdit& edit = field.GetEdit();
  // Twice on the unit: what is typed replaces the number too.
  Hand::Click(edit, edit.fontMetrics().horizontalAdvance("5 EV"), edit.height() / 2, 1, {}, true);
  // The 5 must be gone, or the result would not be -3.
  for (Int32 const key : {Int32('-'), Int32('3'), Key::Enter}) Hand::Key(edit, key);
  EXPECT_EQ(taken, -3);
  EXPECT_EQ(edit.text(), "-3 EV");

  EXPECT_FALSE(field.hasFocus()) << "letters are shortcuts again";
  for (Int32 const key : {Qt::Key_Z, Qt::Key_Y}) {
    QKeyEvent press(QEvent::KeyPress, key, Qt::ControlModifier);
    QApplication::sendEvent(&field, &press);
    // Left unaccepted, undo and redo can travel on to whoever handles them for the document.
    EXPECT_FALSE(press.isAccepted()) << "with nothing typed it is for the document";
  }
}

TEST_F(ShownBoxes, KeysChooseNothingInAClosedList) {
  struct Owner final : GadgetOwner {
    // Assigns and returns true in one: a change was heard.
    Bool Hear(Gadget&, BaseContainer const&) override { return isChanged = true; }
    Bool isChanged = false;
  } owner;
  auto const choice = MakeGadget({.kind = GuiId::Choice, .id = 1, .owner = owner});
  for (Int32 const id : {0, 1}) choice->AddOption(id, id ? "Subtract" : "Normal");
  choice->widget->show();
  // Letters usually pick the entry that starts with them, so S, N and S would go to Subtract,
  // Normal and Subtract.
  for (Int32 const key : {'S', 'N', 'S'}) Hand::Key(*choice->widget, key);
  EXPECT_FALSE(owner.isChanged) << "S frames the selection";
  Hand::Key(*choice->widget, Key::Down);
  // Shows that the owner does hear changes, so its silence above came from the letters being
  // ignored.
  EXPECT_TRUE(owner.isChanged);
}

}
