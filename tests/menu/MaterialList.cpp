// The materials of the main window, by mouse.
#include <QListWidget>

#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BasePlugin.h"
#include "cinema/CommandData.h"
#include "cinema/HostScript.h"
#include "cinema/MaterialPreview.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/PrefsPage.h"
#include "gui/GlobalPreferences.h"
#include "menu/DeskWithRenderer.h"
#include "menu/RunningDesk.h"
#include "plugin/PluginIds.h"

namespace {

// Starts each test with three materials in the document and in the list, and turns rows into mouse
// positions on the viewport of the list.
class Materials : public RunningDesk {
 protected:
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(RunningDesk::SetUp());
    list = window->findChild<QListWidget*>("materials");
    for (char const* const name : {"Steel", "Oak of a tree that grew by the river", "Clay"}) {
      BaseMaterial* const material = BaseMaterial::Alloc(NodeType::StandardMaterial);
      material->SetName(name);
      // A new material goes to the front, so the rows come out in reverse: Clay is 0, the oak 1
      // and Steel 2.
      GetActiveDocument()->InsertMaterial(material);
    }
    EventAdd();
    host->Pump();
  }
  QPoint PlaceOf(int row) const { return list->visualItemRect(list->item(row)).center(); }
  void Click(int row, QUALIFIER q = {}) {
    Hand::Click(*list->viewport(), PlaceOf(row).x(), PlaceOf(row).y(), 1, q);
    host->Pump();
  }
  // Moves 40 pixels to the side, well beyond the distance at which Qt by default takes a press for
  // a drag.
  void Drag(int row) {
    QPoint const from = PlaceOf(row);
    Hand::Press(*list->viewport(), from.x(), from.y());
    Hand::Move(*list->viewport(), from.x() + 40, from.y());
    Hand::Release(*list->viewport(), from.x() + 40, from.y());
    host->Pump();
  }
  // Reads the document and not the widget, so it shows the effect of a command even before the
  // host is pumped.
  QStringList GetNames() const {
    QStringList names;
    for (BaseMaterial* each = GetActiveDocument()->GetFirstMaterial(); each; each = each->GetNext())
      names += ToQt(each->GetName());
    return names;
  }

  QListWidget* list = nullptr;
};

}  // namespace

TEST_F(Materials, AreDraggedCopiedAndDeletedTogether) {
  ASSERT_EQ(GetNames(), QStringList({"Clay", "Oak of a tree that grew by the river", "Steel"}));
  EXPECT_TRUE(list->item(1)->toolTip().startsWith("Oak of a tree that grew by the river")) << "there is no room for it";
  Click(0);
  Click(2, QUALIFIER::Ctrl);
  // Planned before the drag, because the drop happens while the drag is under way. Row 0 is
  // selected too and goes along, so 3 materials and 2 copies make 5.
  HostScript::Get().PlanDropOnMaterials();  // which makes copies
  Drag(2);
  EXPECT_EQ(list->count(), 5);
  GetActiveDocument()->Undo();
  host->Pump();
  ASSERT_EQ(list->count(), 3) << "in one step";

  // Clay and Steel are copied and deleted, which leaves the oak; pasting the two makes three
  // again.
  Click(0);
  Click(2, QUALIFIER::Ctrl);
  CallCommand(HostCommand::Copy);
  CallCommand(HostCommand::Delete);
  host->Pump();
  EXPECT_EQ(GetNames(), QStringList({"Oak of a tree that grew by the river"}));
  CallCommand(HostCommand::Paste);
  EXPECT_EQ(GetNames().size(), 3);
}

TEST_F(DeskWithRenderer, PicturesOfMaterialsFollowThePreferenceAtOnce) {
  using namespace Kestal::Nubrix;
  constexpr Int32 Patience = 60000;
  ASSERT_TRUE(Choose("Nubrix/Physical Material"));
  // Pumps before waiting, so that pending changes can ask for pictures, and afterwards, so that
  // the host can take up the finished ones.
  auto const wait = [&] {
    host->Pump();
    EXPECT_TRUE(WaitForPreviews(Patience));
    host->Pump();
  };
  wait();
  QImage const alone = ToQt(*GetActiveDocument()->GetFirstMaterial()->GetPreview(0));
  auto* const page = FindPlugin(HiddenType::Preferences, PluginType::PrefsPage);
  BaseList2D& preferences = *static_cast<PrefsPage*>(page->GetPluginStructure())->node;
  EXPECT_TRUE(preferences.SetParameter(GlobalPreferences::PreviewFullScene, true));
  wait();  // whoever looked before would ask for it
  // Images of Qt are compared by their pixels, so the picture itself must have changed.
  EXPECT_NE(ToQt(*GetActiveDocument()->GetFirstMaterial()->GetPreview(0)), alone);
}
