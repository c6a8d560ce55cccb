// The options of the render in a view.
#include "cinema/HostScript.h"
#include "menu/InteractiveOptionsDialog.h"
#include "renderer/InteractiveViewport.h"
#include "support/RunningPlugin.h"

using namespace Kestal::Nubrix;

// Drives the options dialog and checks that every press or entry arrives in the options
// InteractiveViewport keeps for all views. A press toggles: the lock goes on with the first and
// off with the second, while Alpha, pressed once, stays on.
TEST_F(RunningPlugin, OptionsOfViewsAreTheChosenOnes) {
  enum { View = 1003, LockView, Alpha, Detail };
  constexpr Int32 NON_MODAL = 20, WINDOW = 4714, SELECTED_VIEW = 1;
  using Option = InteractiveViewport::Option;
  InteractiveOptionsDialog dialog;
  ASSERT_TRUE(dialog.Open(NON_MODAL, WINDOW));
  host->Pump();
  DialogDriver user = HostScript::Get().Find(WINDOW);
  auto const has = [](Option option) { return InteractiveViewport::getOptions().has(option); };
  EXPECT_TRUE(user.Press(LockView));
  EXPECT_TRUE(has(Option::LockedView) && !has(Option::Alpha) && !has(Option::SelectedView));
  EXPECT_TRUE(user.Press(Alpha));
  EXPECT_TRUE(user.Press(LockView));
  EXPECT_TRUE(user.Set(View, SELECTED_VIEW));
  EXPECT_TRUE(!has(Option::LockedView) && has(Option::Alpha) && has(Option::SelectedView));
  EXPECT_TRUE(user.Set(Detail, 0.5));
  EXPECT_EQ(InteractiveViewport::getDetail(), 0.5f);
  dialog.Close();
  // These settings are static and outlive the dialog, so they are put back for later tests.
  InteractiveViewport::setOptions({});
  InteractiveViewport::setDetail(1);
}
