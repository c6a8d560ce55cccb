// The controls beside the picture of the frame buffer, as a hand meets them.
#include <QApplication>
#include <QDoubleSpinBox>
#include <QScrollArea>
#include <QScrollBar>
#include <QSlider>

#include "app/Plugin.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseObject.h"
#include "cinema/CommandData.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/gui/Hand.h"
#include "menu/CommandIds.h"
#include "nubrixui/src/ImagePanel.h"
#include "renderer/RenderSession.h"
#include "support/RunningPlugin.h"

using namespace Kestal::Nubrix;

// These tests send wheel turns, clicks and keys to the controls beside the picture and check who
// reacts to them. Two of them build an ImagePanel of their own on the session's settings; the
// other opens the whole window through its command. The host is pumped after a panel is shown or
// changed, so that focus and layout are settled before anything is sent or measured.
TEST_F(RunningPlugin, FieldsOfTheFrameBufferTakeNumbersFromHandsAndTheWheelOnlyAfterAClick) {
  ImagePanel panel(getNubrixPlugin()->globalSession->core->getSettings(), [] {});
  panel.resize(300, 400);
  panel.show();
  panel.activateWindow();
  // The panel itself takes the focus, so no field has it when the first wheel turns come.
  panel.setFocus();
  host->Pump();
  auto* const exposure = panel.findChild<QDoubleSpinBox*>();
  auto* const slider = panel.findChild<QSlider*>();
  double const before = exposure->value();
  constexpr Int32 NOTCH = 120;
  // Without a click neither field nor slider may move. The slider sets the same exposure, so the
  // one value tells of both.
  Hand::Wheel(*exposure, exposure->width() - 5, 5, NOTCH);
  Hand::Wheel(*slider, 5, 5, NOTCH);
  EXPECT_EQ(exposure->value(), before);
  Hand::Click(*exposure, 5, 5);
  ASSERT_TRUE(exposure->hasFocus());
  Hand::Wheel(*exposure, exposure->width() - 5, 5, NOTCH);
  EXPECT_GT(exposure->value(), before);
  Hand::Key(*exposure, Key::Enter);
  EXPECT_FALSE(exposure->hasFocus()) << "the keys are the picture's again";

  // The next digit replaces the whole number.
  exposure->setValue(-1.25);
  Hand::Click(*exposure, 5, 5, 1, {}, true);
  // A digit that was put in beside the old -1.25 would not give 2.
  Hand::Key(*exposure, '2', {}, "2");
  Hand::Key(*exposure, Key::Enter);
  EXPECT_EQ(exposure->value(), 2);

  // -10 + 0.667 * 15 = 0.005, and the field must have exactly 0: a place this close to zero counts
  // as zero.
  slider->setValue(667);  // of 1000, from -10 to 5
  EXPECT_EQ(exposure->value(), 0);
}

TEST_F(RunningPlugin, KeysInTheFrameBufferLeaveTheSelectionOfTheDocumentAlone) {
  BaseDocument& document = *BaseDocument::Alloc();
  InsertDocument(&document);
  SetActiveDocument(&document);
  // The sphere comes last and stands first in the document, with the cube after it.
  ASSERT_TRUE(CallCommand(Ocube) && CallCommand(Osphere) && CallCommand(CommandId::FrameBuffer));
  host->Pump();
  // The window has to be the active one by now, hence the pumping before.
  QWidget& window = *QApplication::activeWindow();
  for (Int32 const key : {'A', 'X', 'C', 'V'}) Hand::Key(window, key, QUALIFIER::Ctrl);
  host->Pump();
  BaseObject const* const sphere = document.GetFirstObject();
  // If the keys had reached the document, the cube would be selected, or cut, or there would be a
  // third object from the paste.
  ASSERT_TRUE(sphere && sphere->GetNext());
  EXPECT_FALSE(sphere->GetNext()->HasBits(NodeBit::Selected));
  EXPECT_FALSE(sphere->GetNext()->GetNext());
  // Undo is the exception: it goes through to the document and takes back the sphere, so the cube
  // is first.
  Hand::Key(window, 'Z', QUALIFIER::Ctrl);
  EXPECT_EQ(document.GetFirstObject()->GetType(), Ocube) << "undo means what the picture shows";
}

// Whoever is about to click one of them would meet another.
TEST_F(RunningPlugin, FieldsOfTheFrameBufferStayWhereTheyAreWhateverIsSaidOfThem) {
  ImagePanel panel(getNubrixPlugin()->globalSession->core->getSettings(), [] {});
  panel.resize(300, 400);
  panel.show();
  host->Pump();
  QScrollBar& scroll = *panel.findChild<QScrollArea*>()->verticalScrollBar();
  // The last number field has the most above it that could push it away. The reference is to the
  // widget, not to the temporary list.
  QWidget const& field = **panel.findChildren<QDoubleSpinBox*>().rbegin();
  // At the end of the scroll area a change in height would also move the contents, so both ends
  // are tried.
  for (bool const isAtEnd : {false, true}) {
    scroll.setValue(isAtEnd ? scroll.maximum() : 0);
    QPoint const place = field.mapTo(&panel, QPoint());
    // The text grows from nothing to six lines and goes back to nothing; the field must not move
    // by a pixel in between.
    for (char const* const text : {"One line", "", "Two\nlines", "A\nlong\nhint\nof\nsix\nlines", ""}) {
      panel.setInfo(Kestal::String::fromUtf8(text), ~0u);
      host->Pump();
      EXPECT_EQ(field.mapTo(&panel, QPoint()), place) << text;
    }
  }
}
