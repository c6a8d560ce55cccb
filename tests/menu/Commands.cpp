/*
 * Calls menu commands by their ids in a new, active document and checks what they leave there.
 * Save turns the document into JSON text, so whole states can be compared as strings before a
 * command, after it and after undo. Menus are compared as dumped text in the same way, and
 * shortcuts by their number. The shortcut test builds on its own earlier steps, so its calls
 * cannot be reordered.
 */
#include <fstream>
#include <iterator>

#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/CommandData.h"
#include "cinema/DocumentFile.h"
#include "cinema/Memory.h"
#include "cinema/Menus.h"
#include "cinema/NodeTypes.h"
#include "cinema/Shortcuts.h"
#include "menu/CommandIds.h"
#include "menu/MenuFactory.h"
#include "plugin/PluginIds.h"
#include "support/RunningPlugin.h"

using namespace Kestal::Nubrix;

class Commands : public RunningPlugin {
 protected:
  void SetUp() override {
    RunningPlugin::SetUp();
    document = BaseDocument::Alloc();
    InsertDocument(document);
    SetActiveDocument(document);
    host->Pump();
  }
  // Writes to one file that each call replaces, and reads it to the end once SaveDocument has
  // returned.
  std::string Save() {
    std::string const file = folder / "document.json";
    EXPECT_TRUE(SaveDocument(document, Filename(file.c_str()), 0, DocumentFormat::Json));
    std::ifstream stream(file);
    return std::string(std::istreambuf_iterator<char>(stream), {});
  }
  BaseDocument* document = nullptr;
};

TEST_F(Commands, MakeThingsInOneUndoStepEach) {
  std::string const before = Save();
  for (Int32 const id :
       {ObjectType::Sky, ObjectType::Sun, ObjectType::Light, CommandId::Camera, CommandId::Hair,
        CommandId::PhysicalMaterial, CommandId::GeneralMaterial, CommandId::LayeredMaterial, CommandId::SelectMaterial,
        CommandId::SkinMaterial, CommandId::HairMaterial, CommandId::LightMaterial, CommandId::RaySwitchMaterial,
        CommandId::ShadowCatcherMaterial, CommandId::VolumeMaterial}) {
    SCOPED_TRACE(CommandName(id).ToUtf8());
    ASSERT_TRUE(CallCommand(id));
    host->Pump();
    // Looks for an object first and for a material otherwise. This works because each round is
    // undone: an object left over would hide the materials made later. The cast gives both
    // branches a common type.
    BaseList2D const* const made = document->GetFirstObject() ? static_cast<BaseList2D*>(document->GetFirstObject())
                                                              : document->GetFirstMaterial();
    ASSERT_TRUE(made);
    EXPECT_FALSE(made->GetName().IsEmpty());
    EXPECT_NE(Save(), before);
    // One undo has to restore the text exactly, so a command that makes several things must still
    // record a single step.
    EXPECT_TRUE(document->Undo());
    host->Pump();
    EXPECT_EQ(Save(), before);
  }
}

TEST_F(Commands, NewHairGrowsOnWhatIsSelected) {
  constexpr Int32 Surface = 990004;
  // Two commands on two kinds of selection make four rounds. Nothing is undone between them, so
  // the document keeps growing.
  for (Int32 const id : {HostCommand::NewHair, CommandId::Hair}) {
    for (auto const& [type, hasSurface] : {std::pair(Osphere, true), std::pair(Ocamera, false)}) {
      SCOPED_TRACE(CommandName(id).ToUtf8() + " on " + std::to_string(type));
      ASSERT_TRUE(CallCommand(type));
      // Taken before the hair is made, since that may change the active object.
      BaseObject const* const selected = document->GetActiveObject();
      ASSERT_TRUE(CallCommand(id));
      BaseObject* const hair = document->GetFirstObject();
      ASSERT_EQ(hair->GetType(), NodeType::Hair);
      // Hair on a sphere links to it; hair made with a camera selected must have no surface at
      // all.
      EXPECT_EQ(hair->GetDataInstance()->GetLink(Surface, document), hasSurface ? selected : nullptr);
    }
  }
}

TEST_F(Commands, StandOnceInMenusThatAreBuiltAgain) {
  std::string const first = DumpMenu(*GetMenuResource("M_EDITOR")).ToUtf8();
  RebuildMenus();
  EXPECT_EQ(DumpMenu(*GetMenuResource("M_EDITOR")).ToUtf8(), first);
  // The leading line break ties the menu to the outermost level, and the two spaces make the sky
  // its first entry.
  EXPECT_NE(first.find("\nNubrix\n  Nubrix Sky"), first.npos) << first;
  EXPECT_NE(first.find("Node Material Editor… [1040908]"), first.npos) << first;
  EXPECT_TRUE(MenuFactory::checkEntryExist(CommandId::ShadowCatcherMaterial));
  EXPECT_FALSE(MenuFactory::checkEntryExist(12));
}

TEST_F(Commands, BringShortcutsThatTheUserKeeps) {
  // All counts below are relative to this, so shortcuts that exist already do not disturb them.
  Int32 const present = ShortcutCount();  // of the node editor
  constexpr Int32 Manager = 7, Mine = 100, Other = 101;
  // Two shortcuts for one command, which the removal further down depends on.
  C4DShortcutInfo const defaults[] = {{Mine, Manager, {}, 'A'}, {Mine, Manager, QUALIFIER::Shift, 'B'}};
  MenuFactory::setupDefaultShortcuts(defaults);
  EXPECT_EQ(ShortcutCount(), present + 2);
  MenuFactory::setupDefaultShortcuts(defaults);  // they are there
  EXPECT_EQ(ShortcutCount(), present + 2);
  // The first asks for a key that Manager has given to Mine and is left out; the second is for
  // manager 8, where the key is free. So the count rises by one, to present + 3.
  C4DShortcutInfo const sameKeys[] = {{Other, Manager, {}, 'A'}, {Other, Manager + 1, {}, 'A'}};
  MenuFactory::setupDefaultShortcuts(sameKeys);  // taken in one manager, free in the other
  EXPECT_EQ(ShortcutCount(), present + 3);

  // The list names one shortcut of Mine where two exist, so it does not match and nothing is
  // removed.
  EXPECT_FALSE(MenuFactory::removePreviousDefaultShortcuts({defaults[0]}));  // the user has one more
  EXPECT_EQ(ShortcutCount(), present + 3);
  EXPECT_TRUE(MenuFactory::removePreviousDefaultShortcuts(defaults));
  // Three less the two of Mine leaves the one that Other has in the next manager.
  EXPECT_EQ(ShortcutCount(), present + 1);
}
