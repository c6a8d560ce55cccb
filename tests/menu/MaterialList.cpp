// The materials of the main window, by mouse.
#include <QListWidget>

#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/CommandData.h"
#include "cinema/HostScript.h"
#include "cinema/NodeTypes.h"
#include "menu/RunningDesk.h"

namespace {

class Materials : public RunningDesk {
 protected:
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(RunningDesk::SetUp());
    list = window->findChild<QListWidget*>("materials");
    for (char const* const name : {"Steel", "Oak of a tree that grew by the river", "Clay"}) {
      BaseMaterial* const material = BaseMaterial::Alloc(NodeType::StandardMaterial);
      material->SetName(name);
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
  void Drag(int row) {
    QPoint const from = PlaceOf(row);
    Hand::Press(*list->viewport(), from.x(), from.y());
    Hand::Move(*list->viewport(), from.x() + 40, from.y());
    Hand::Release(*list->viewport(), from.x() + 40, from.y());
    host->Pump();
  }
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
  HostScript::Get().PlanDropOnMaterials();  // which makes copies
  Drag(2);
  EXPECT_EQ(list->count(), 5);
  GetActiveDocument()->Undo();
  host->Pump();
  ASSERT_EQ(list->count(), 3) << "in one step";

  Click(0);
  Click(2, QUALIFIER::Ctrl);
  CallCommand(HostCommand::Copy);
  CallCommand(HostCommand::Delete);
  host->Pump();
  EXPECT_EQ(GetNames(), QStringList({"Oak of a tree that grew by the river"}));
  CallCommand(HostCommand::Paste);
  EXPECT_EQ(GetNames().size(), 3);
}
