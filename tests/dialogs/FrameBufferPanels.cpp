// The controls beside the picture of the frame buffer, as a hand meets them.
#include <QDoubleSpinBox>
#include <QSlider>

#include "app/Plugin.h"
#include "cinema/src/gui/Hand.h"
#include "nubrixui/src/ImagePanel.h"
#include "renderer/RenderSession.h"
#include "support/RunningPlugin.h"

using namespace Kestal::Nubrix;

TEST_F(RunningPlugin, FieldsOfTheFrameBufferTakeNumbersFromHandsAndTheWheelOnlyAfterAClick) {
  ImagePanel panel(getNubrixPlugin()->globalSession->core->getSettings(), [] {});
  panel.resize(300, 400);
  panel.show();
  panel.activateWindow();
  panel.setFocus();
  host->Pump();
  auto* const exposure = panel.widget()->findChild<QDoubleSpinBox*>();
  auto* const slider = panel.widget()->findChild<QSlider*>();
  double const before = exposure->value();
  constexpr Int32 NOTCH = 120;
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
  Hand::Key(*exposure, '2', {}, "2");
  Hand::Key(*exposure, Key::Enter);
  EXPECT_EQ(exposure->value(), 2);

  slider->setValue(667);  // of 1000, from -10 to 5
  EXPECT_EQ(exposure->value(), 0);
}
