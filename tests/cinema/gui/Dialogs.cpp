#include <algorithm>

#include "AllGadgets.h"
#include "cinema/Desktop.h"
#include "cinema/HostScript.h"
#include "support/RunningHost.h"

namespace {

class Dialogs : public RunningHost {
 protected:
  static constexpr Int32 NonModal = 20, Plugin = 1000001;

  // Open, with a finger on it.
  DialogDriver open(GeDialog& dialog) {
    EXPECT_TRUE(dialog.Open(NonModal, Plugin));
    host->Pump();
    return HostScript::Get().Find(Plugin);
  }
};

TEST_F(Dialogs, ShowWhatTheyAreGivenAndReportWhatTheUserSets) {
  using Ids = AllGadgets::Ids;
  AllGadgets dialog;
  DialogDriver user = open(dialog);
  ASSERT_TRUE(user);
  PictureWindows(SOURCE_DIR "/build/windows");

  struct Row {
    Int32 id;
    char const* before;  // as it can be read
    GeData value;
    char const* after;
  };
  for (Row const& row : {Row{Ids::Name, "still life", "Café", "Café"}, Row{Ids::Mode, "Thorough and slow", 5, "Quick"},
                         Row{Ids::Side, "Right", 0, "Left"}, Row{Ids::Count, "64", 128, "128"},
                         Row{Ids::Detail, "35 %", 0.125, "12.5 %"}, Row{Ids::Angle, "90 °", 0.5, "28.64789 °"},
                         Row{Ids::Shadows, "Shadows", false, "Shadows"}, Row{Ids::Tint, "", Vector(0, 1, 0), ""}}) {
    SCOPED_TRACE(row.id);
    dialog.used.clear();
    EXPECT_EQ(user.Text(row.id), row.before);
    EXPECT_TRUE(user.Set(row.id, row.value));
    EXPECT_EQ(user.Text(row.id), row.after);
    ASSERT_FALSE(dialog.used.empty());
    EXPECT_EQ(dialog.used.back().first, row.id);
    EXPECT_TRUE(dialog.used.back().second == row.value);
    EXPECT_TRUE(user.Value(row.id) == row.value);
  }
}

}
