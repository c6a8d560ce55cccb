// What needs somebody at the screen: drags that look for what lies below the pointer, and boxes that ask.
#include <QFileDialog>
#include <QScreen>
#include <QTimer>

#include "cinema/AttributePanel.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/CommandData.h"
#include "cinema/HostScript.h"
#include "cinema/NodeTypes.h"
#include "menu/RunningDesk.h"

namespace {

// Runs the desk as if somebody sat before it, so that real drags and dialogs take place instead of
// being answered by the script alone.
class PersonAtTheDesk : public RunningDesk {
 protected:
  void SetUp() override {
    // Has to come before the base's SetUp, so that the platform is chosen when the desk starts.
    // TearDown sets the usual name again for the tests that follow in the same process.
    setenv("QT_QPA_PLATFORM", "Offscreen", 1);  // with the capital the host believes that somebody is there
    RunningDesk::SetUp();
    window->setGeometry(window->screen()->availableGeometry());  // nothing is found below a pointer beside it
  }
  void TearDown() override {
    RunningDesk::TearDown();
    setenv("QT_QPA_PLATFORM", "offscreen", 1);
  }

  // From a row of a list into the control of a parameter.
  void Drag(char const* listName, char const* row, Int32 parameter) {
    auto& list = *window->findChild<QAbstractItemView*>(listName);
    // Looks for one row with exactly this text, also below other rows, since objects can lie in a
    // hierarchy.
    QModelIndexList const found =
        list.model()->match(list.model()->index(0, 0), Qt::DisplayRole, row, 1, Qt::MatchExactly | Qt::MatchRecursive);
    ASSERT_FALSE(found.isEmpty()) << row;
    QPoint const start = list.visualRect(found.front()).center();
    Int32 x, y, w, h;
    ASSERT_TRUE(GetAttributeManager()->GetPlace(DescID(parameter), &x, &y, &w, &h));
    // The place of the control is relative to the window, but the cursor is set in coordinates of
    // the screen.
    QPoint const goal = window->mapToGlobal(QPoint(x + w / 2, y + h / 2));

    // The first move goes on until the button is released.
    QTimer hand;
    bool isThere = false;
    QObject::connect(&hand, &QTimer::timeout, [&] {
      // The exchange returns the old value. At the first tick that is false, so the pointer jumps
      // to the goal; at later ticks it is true, so the button is released and the drag ends.
      std::exchange(isThere, true) ? Hand::Release(*list.viewport(), start.x(), start.y()) : QCursor::setPos(goal);
    });
    Hand::Press(*list.viewport(), start.x(), start.y());
    host->Pump();
    // Must run before the move, which does not return while the drag goes on; without the timer
    // nothing would release the button.
    hand.start(20);
    Hand::Move(*list.viewport(), start.x() + 30, start.y());
    hand.stop();
    host->Pump();
  }
};

}

TEST_F(PersonAtTheDesk, DragsMaterialsAndObjectsIntoTheAttributes) {
  constexpr Int32 Tags = 2, Materials = 3, Target = 1001;
  BaseDocument& document = *GetActiveDocument();
  BaseMaterial* const material = BaseMaterial::Alloc(NodeType::StandardMaterial);
  material->SetName("Paint");
  document.InsertMaterial(material);
  CallCommand(Osphere);
  BaseObject* const sphere = document.GetActiveObject();
  auto* const tag = static_cast<TextureTag*>(sphere->MakeTag(NodeType::TextureTag));
  host->Pump();
  // Shows the tag in the attributes, so that its link has a control to drop on.
  ActiveObjectManager_SetObject(Tags, tag, 0, {});
  host->Pump();
  Drag("materials", "Paint", TextureTag::MaterialLink);
  EXPECT_EQ(tag->GetMaterial(), material);
  EXPECT_EQ(GetActiveManagerMode(), Tags) << "the next field can be filled as well";

  CallCommand(Oinstance);
  BaseObject* const instance = document.GetActiveObject();
  host->Pump();
  Drag("document", "Sphere", Target);
  EXPECT_EQ(instance->GetDataInstance()->GetObjectLink(Target, &document), sphere);
  // Pressing on the row of the sphere must not select it while it is dragged, or the attributes of
  // the instance would be gone before the drop.
  EXPECT_EQ(document.GetActiveObject(), instance);

  // A plain click, in contrast to a drag, does select the row and switches the attributes to it.
  ASSERT_TRUE(DeskHand::ClickRow(*window->findChild<QAbstractItemView*>("document"), "Sphere"));
  EXPECT_EQ(document.GetActiveObject(), sphere);
  ASSERT_TRUE(DeskHand::ClickRow(*window->findChild<QAbstractItemView*>("materials"), "Paint"));
  EXPECT_EQ(document.GetActiveMaterial(), material);
  EXPECT_EQ(GetActiveManagerMode(), Materials);
}

TEST_F(PersonAtTheDesk, SavesADocumentUnderAnotherNameBesideItself) {
  HostScript::Get().Answer(Ask::File, Filename((folder / "scene.json").c_str()));
  ASSERT_TRUE(CallCommand(HostCommand::SaveDocument));
  QString shown;
  QTimer look;
  // The modal dialog holds up the command below, so the timer acts from within it: it tries again
  // until the dialog is there, notes its folder and dismisses it. Without a dialog the text stays
  // empty and the comparison fails.
  QObject::connect(&look, &QTimer::timeout, [&] {
    auto* const files = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
    if (!files) return;
    shown = files->directory().path();
    files->reject();
  });
  look.start(50);
  CallCommand(HostCommand::SaveDocumentAs);
  EXPECT_EQ(shown.toStdString(), folder.string());
}
