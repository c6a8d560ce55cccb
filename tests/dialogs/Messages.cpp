// The window of messages, as a person sees it who is busy elsewhere.
#include <QApplication>
#include <QLineEdit>
#include <QPushButton>
#include <thread>

#include "nubrixui/ErrorWindow.h"
#include "nubrixui/Ui.h"
#include "support/RunningPlugin.h"

using namespace Kestal::Nubrix;

// Adds one message three times from another thread and checks that pumping the host shows it in a
// window without taking the focus from the editor. The message has a button, whose click runs the
// callback and empties the window. Two plain messages follow, each shown and closed before the
// next.
TEST_F(RunningPlugin, MessagesOfRendersAppearWithoutTakingTheKeyboard) {
  QLineEdit editor;
  editor.show();
  editor.activateWindow();
  editor.setFocus();
  host->Pump();
  ASSERT_TRUE(editor.hasFocus());

  int clicks = 0;
  ErrorMsg const message{.message = "A texture is missing",
                         .callbacks = {{[&] { ++clicks; }, Kestal::String::fromUtf8("Find texture")}}};
  std::thread([&] {
    // Equal messages must count as one: a single click below leaves nothing in the window.
    for (int i = 0; i < 3; ++i) Ui::getErrorWindow().addMessage(message);
  }).join();
  QPushButton* button = nullptr;
  EXPECT_TRUE(host->PumpUntil(
      [&] {
        for (QWidget* const window : QApplication::topLevelWidgets())
          for (QPushButton* const found : window->findChildren<QPushButton*>())
            if (found->isVisible() && found->text() == "Find texture") button = found;
        return button;
      },
      60000));
  EXPECT_TRUE(editor.hasFocus());
  ASSERT_TRUE(button);
  // Kept for the later messages, which must appear in this same window.
  QWidget& window = *button->window();
  button->click();
  EXPECT_EQ(clicks, 1);
  EXPECT_FALSE(window.isVisible()) << "nothing is left in it";

  // What the user has read does not come back with the next message.
  for (char const* const text : {"The sky is white", "The ground is black"}) {
    Ui::getErrorWindow().addMessage({.message = Kestal::String::fromUtf8(text)});
    ASSERT_TRUE(host->PumpUntil([&] { return window.isVisible(); }, 60000));
    // One, not two: closing the window dropped the message before.
    EXPECT_EQ(Ui::getErrorWindow().getMessages().size(), 1);
    window.close();
  }
}
