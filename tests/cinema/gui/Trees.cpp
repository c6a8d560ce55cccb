/*
 * Opens dialogs with a tree view and a list view, lets a scripted user click, type and drag in
 * them, and checks both what the user sees and what the plug-in side was told. The fixture is the
 * dialog and also owns the items and the callbacks; its layout code gives the view a root item and
 * those callbacks. A click or key then runs from the driver through the view into the callbacks,
 * which change the items directly, and the tests compare the item flags with the rows the driver
 * reads. The dialog has to be open and the host pumped before the driver is looked up.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <list>

#include "cinema/GeDialog.h"
#include "cinema/HostScript.h"
#include "cinema/SimpleListView.h"
#include "cinema/TreeView.h"
#include "support/RunningHost.h"

namespace {

// The view gets items as bare pointers, and children point back to their parent. A std::list suits
// that, as adding or erasing a sibling leaves the other addresses alone. Moving an item that has
// children would leave their parent pointers at its old place.
struct Item {
  String name;
  Item* parent = nullptr;
  std::list<Item> children;
  Bool isSelected = false, isOpen = true, isTicked = true;
};

// A tree as plug-ins have them: it changes and frees its items at once.
struct Branches : TreeViewFunctions {
  static Item* At(void* item) { return static_cast<Item*>(item); }
  // Finds the item by its address among its siblings and looks only at the sign of the step. At
  // either end the result is null: from Lights, -1 gives null and 1 gives Glass. The item must
  // have a parent, so the root may not be passed.
  static Item* Next(Item* item, Int32 step) {
    std::list<Item>& row = item->parent->children;
    auto const found = std::ranges::find(row, item, [](Item& each) { return &each; });
    if (step < 0) return found != row.begin() ? &*std::prev(found) : nullptr;
    return std::next(found) != row.end() ? &*std::next(found) : nullptr;
  }
  // The root itself is no row: the first row is its first child, or null when it has none.
  void* GetFirst(void* root, void* user) override { return GetDown(root, user, root); }
  void* GetDown(void*, void*, void* item) override {
    return At(item)->children.empty() ? nullptr : &At(item)->children.front();
  }
  void* GetNext(void*, void*, void* item) override { return Next(At(item), 1); }
  void* GetPred(void*, void*, void* item) override { return Next(At(item), -1); }
  String GetName(void*, void*, void* item) override { return At(item)->name; }
  void SetName(void*, void*, void* item, String const& name) override { At(item)->name = name; }
  Bool IsOpened(void*, void*, void* item) override { return At(item)->isOpen; }
  void Open(void*, void*, void* item, Bool on) override { At(item)->isOpen = on; }
  Bool IsSelected(void*, void*, void* item) override { return At(item)->isSelected; }
  void Select(void* root, void*, void* item, Int32 mode) override {
    // Mode 0 replaces the selection, so the flags of the whole tree are cleared before this item
    // gets its own.
    if (mode == 0) ForAll(*At(root), [](Item& each) { each.isSelected = false; });
    // Mode 2 takes the item out and leaves the others alone; a mode other than 0 and 2 adds it to
    // what is selected.
    At(item)->isSelected = mode != 2;
  }
  // Two bits in one number: 1 for the tick, 2 for an open item. Ticked and open gives 3, ticked
  // and closed gives 1. The first test relies on the second bit to keep the box of a closed item
  // from being changed.
  Int32 IsChecked(void*, void*, void* item, Int32) override { return At(item)->isTicked | (At(item)->isOpen ? 2 : 0); }
  void SetCheck(void*, void*, void* item, Int32, Bool on, BaseContainer const&) override { At(item)->isTicked = on; }
  Int32 GetDragType(void*, void*, void*) override { return 1; }
  Int32 DragStart(void*, void*, void*) override { return 3; }
  Int32 AcceptDragObject(void*, void*, void* item, Int32, void*, Bool& canCopy) override {
    Int32 x, y;
    canCopy = true;
    // No item means the pointer is beyond the rows.
    if (!item) return 2;
    // The upper edge of the name cell, down to y = 4, answers 1, and the rest answers 4. The order
    // of the condition matters, since y has a value only once PointerInCell has succeeded.
    return view->PointerInCell(item, Names, &x, &y) && y <= 4 ? 1 : 4;
  }
  // Only writes down what was asked, for example "Ball moved 1 Sun". The tree stays as it is, so
  // several drags can follow each other from the same state.
  void InsertObject(void*, void*, void* item, Int32, void* object, Int32 mode, Bool copy) override {
    dropped = At(object)->name + (copy ? " copied " : " moved ") + String(std::to_string(mode).c_str()) + " " +
              (item ? At(item)->name : String("the end"));
  }
  Bool ContextMenuCall(void*, void*, void* item, Int32, Int32 command) override {
    // The name is copied at once, because the item may be freed before the test reads it.
    menuItem = item ? At(item)->name : String("nothing");
    return command != 900000;
  }
  // Erases selected items on the two levels the fixture builds, children first, and a selected
  // folder takes its children with it. The items are freed right here, so pointers to them are
  // dead when this returns.
  void DeletePressed(void* root, void*) override {
    for (Item& each : At(root)->children) each.children.remove_if([](Item& child) { return child.isSelected; });
    At(root)->children.remove_if([](Item& child) { return child.isSelected; });
  }
  // Visits an item before its children, which is the order of the rows when all folders are open.
  // The action may change flags but must not erase the item, as its children are walked
  // afterwards.
  template<class F> static void ForAll(Item& item, F const& act) {
    act(item);
    for (Item& child : item.children) ForAll(child, act);
  }
  enum { Boxes = 7, Names = 8 };
  // Set by CreateLayout before the view gets these callbacks, since AcceptDragObject asks it where
  // the pointer is.
  TreeViewGui* view = nullptr;
  String dropped, menuItem;
};

class Trees : public RunningHost, protected GeDialog {
 protected:
  static constexpr Int32 Gadget = 100, NonModal = 20, Plugin = 1000003;

  void SetUp() override {
    RunningHost::SetUp();
    // The items exist before the dialog opens, because CreateLayout hands the root to the view.
    for (char const* const name : {"Lights", "Glass", "Floor"}) Add(root, name);
    for (char const* const name : {"Sun", "Lamp"}) Add(root.children.front(), name);
    ASSERT_TRUE(Open(NonModal, Plugin, -1, -1, 260, 180));
    host->Pump();
    user = HostScript::Get().Find(Plugin);
  }
  void TearDown() override {
    // The dialog closes while the host still runs and while the items and callbacks, which are
    // members of this fixture, are still alive.
    Close();
    RunningHost::TearDown();
  }
  Bool CreateLayout() override {
    BaseContainer settings, columns;
    for (Int32 const key : {FourCC("tvhh"), FourCC("brdr"), FourCC("tvck")}) settings.SetBool(key, true);
    functions.view =
        static_cast<TreeViewGui*>(AddGui(Gadget, GuiId::TreeView, "", BFH_SCALEFIT | BFV_SCALEFIT, 200, 100, settings));
    columns.SetInt32(Branches::Boxes, FourCC("cbox"));
    columns.SetInt32(Branches::Names, FourCC("tree"));
    functions.view->SetColumns(columns);
    functions.view->SetColumnTitle(Branches::Boxes, "On");
    functions.view->SetColumnTitle(Branches::Names, "Name");
    // A root without callbacks has to be refused, and that refusal must not spoil the proper call
    // that follows.
    EXPECT_FALSE(functions.view->Show(&root, nullptr, nullptr));
    return functions.view->Show(&root, &functions, nullptr);
  }
  static void Add(Item& parent, char const* name) { parent.children.push_back({.name = name, .parent = &parent}); }
  // Joins the selected names in tree order with a blank after each, hence the blank at the end of
  // the expected texts. Without a selection the result is empty.
  String Selected() {
    String names;
    Branches::ForAll(root, [&](Item& item) {
      if (item.isSelected) names = names + item.name + " ";
    });
    return names;
  }
  Item root;
  Branches functions;
  DialogDriver user;
};

TEST_F(Trees, SelectOpenAndTickByMouseAndKeys) {
  using Rows = std::vector<String>;
  EXPECT_EQ(user.TreeRows(Gadget), (Rows{"Lights", "  Sun", "  Lamp", "Glass", "Floor"}));
  // A child is addressed by its path, so the bare name finds nothing.
  EXPECT_FALSE(user.TreeClick(Gadget, "Sun", Branches::Names));

  // One, all between two, one less
  EXPECT_TRUE(user.TreeClick(Gadget, "Lights/Lamp", Branches::Names));
  EXPECT_EQ(Selected(), "Lamp ");
  user.TreeClick(Gadget, "Floor", Branches::Names, 1, QUALIFIER::Shift);
  EXPECT_EQ(Selected(), "Lamp Glass Floor ");
  user.TreeClick(Gadget, "Glass", Branches::Names, 1, QUALIFIER::Ctrl);
  EXPECT_EQ(Selected(), "Lamp Floor ");
  user.TreeClick(Gadget, "Floor", Branches::Names);
  EXPECT_EQ(Selected(), "Floor ");

  // Keys: up into the folder, out of it, fold it
  for (Int32 const key : {Key::Up, Key::Up}) user.TreeKey(Gadget, key);
  EXPECT_EQ(Selected(), "Lamp ");
  // The first Left goes from Lamp to its parent, the second closes that parent.
  for (Int32 const key : {Key::Left, Key::Left}) user.TreeKey(Gadget, key);
  EXPECT_EQ(Selected(), "Lights ");
  EXPECT_EQ(user.TreeRows(Gadget), (Rows{"Lights", "Glass", "Floor"}));

  // A closed one cannot be edited here.
  user.TreeCheck(Gadget, "Glass", Branches::Boxes);
  user.TreeCheck(Gadget, "Lights", Branches::Boxes);
  EXPECT_FALSE(std::next(root.children.begin())->isTicked);
  EXPECT_TRUE(root.children.front().isTicked);
  EXPECT_EQ(Selected(), "Lights ");
}

TEST_F(Trees, RenameDragAndRemove) {
  EXPECT_TRUE(user.TreeRename(Gadget, "Glass", "Ball"));
  EXPECT_TRUE(user.TreeRename(Gadget, "Ball", ""));  // a name without letters is none
  EXPECT_EQ(user.TreeRows(Gadget)[3], "Ball");

  struct Case {
    char const* target;
    Int32 position;
    Bool copies;
    char const* expected;
  };
  for (Case const& c : {Case{"Lights/Sun", 1, false, "Ball moved 1 Sun"}, Case{"Floor", 4, true, "Ball copied 4 Floor"},
                        Case{"", 2, false, "Ball moved 2 the end"}}) {
    EXPECT_TRUE(user.TreeDrag(Gadget, "Ball", Gadget, c.target, c.position, c.copies));
    EXPECT_EQ(functions.dropped, c.expected);
  }

  // The answer is laid down before the click, because the menu is asked and answered while the
  // click is still being handled.
  HostScript::Get().Answer(Ask::Popup, "Remove");
  EXPECT_TRUE(user.TreeClick(Gadget, "Ball", Branches::Names, 2));
  EXPECT_EQ(functions.menuItem, "Ball");
  host->Pump();
  user.TreeClick(Gadget, "Lights/Lamp", Branches::Names);
  user.TreeKey(Gadget, Key::Delete);
  host->Pump();
  EXPECT_EQ(user.TreeRows(Gadget), (std::vector<String>{"Lights", "  Sun", "Floor"}));
  if (char const* const folder = std::getenv("PICTURES")) user.Picture(String(folder) + "/tree.png");
}

TEST_F(Trees, ScrollToWhatIsUsed) {
  // These items are added behind the back of the view, so it has to be told to reload before it
  // can show them.
  for (Int32 i = 0; i < 100; ++i) Add(root, ("Item " + std::to_string(i)).c_str());
  functions.view->Reload();
  host->Pump();
  Int32 x, y, w, h;
  // A row that is scrolled out of sight has no rectangle. The click below scrolls to it, after
  // which the same question succeeds.
  EXPECT_FALSE(functions.view->CellRect(&root.children.back(), Branches::Names, &x, &y, &w, &h));
  EXPECT_TRUE(user.TreeClick(Gadget, "Item 99", Branches::Names));
  EXPECT_EQ(Selected(), "Item 99 ");
  EXPECT_TRUE(functions.view->CellRect(&root.children.back(), Branches::Names, &x, &y, &w, &h));
  if (char const* const folder = std::getenv("PICTURES")) user.Picture(String(folder) + "/long.png");
  // Nothing is shown any more, nothing may be asked.
  EXPECT_TRUE(functions.view->Show(nullptr, &functions, nullptr));
  root.children.clear();
  host->Pump();
  EXPECT_TRUE(user.TreeRows(Gadget).empty());
}

// A table in a dialog: the plug-in fills it, a double click names the row.
struct Tokens : GeDialog {
  enum { Gadget = 100, Token = FourCC("opid"), Meaning = FourCC("desc") };
  Bool CreateLayout() override {
    BaseContainer columns;
    for (Int32 const column : {Token, Meaning}) columns.SetInt32(column, LV_COLUMN_TEXT);
    AddTable(Gadget, BFH_SCALEFIT | BFV_SCALEFIT, 0, 50);
    EXPECT_TRUE(list.AttachTo(this, Gadget));
    list.SetColumns(2, columns);
    // Rows are numbered from 0, so the texts run from %t0 to %t39.
    for (Int32 i = 0; i < 40; ++i) Set(i, std::to_string(i));
    return true;
  }
  void Set(Int32 row, std::string const& number) {
    BaseContainer texts;
    texts.SetString(Token, ("%t" + number).c_str());
    texts.SetString(Meaning, ("What token " + number + " stands for").c_str());
    list.SetRow(row, texts);
  }
  Bool Command(Int32, BaseContainer const& msg) override {
    // Only a double click is recorded; until one comes, the value stays -1, which is no row.
    if (msg.GetInt32(BFM_ACTION_VALUE) == LV_SIMPLE_DOUBLECLICK) clicked = msg.GetInt32(LV_SIMPLE_ITEM_ID);
    return true;
  }
  SimpleListView list;
  Int32 clicked = -1;
};

TEST_F(Trees, TablesNameTheRowThatWasClicked) {
  Tokens tokens;
  ASSERT_TRUE(tokens.Open(NonModal, Plugin + 1));
  host->Pump();
  DialogDriver table = HostScript::Get().Find(Plugin + 1);
  // Row 1 becomes %tX, and removing row 0 moves each later row up by one. So %t39 is found at 38
  // and %tX at 0: the id that arrives is the present position, not the number the row was filled
  // with.
  tokens.Set(1, "X");
  tokens.list.RemoveRow(0);
  EXPECT_EQ(tokens.list.RowCount(), 39);
  EXPECT_TRUE(table.TreeClick(Tokens::Gadget, "%t39", Tokens::Meaning, 1, {}, true));
  EXPECT_EQ(tokens.clicked, 38);
  tokens.list.ScrollTo(0, Tokens::Token);
  EXPECT_TRUE(table.TreeClick(Tokens::Gadget, "%tX", Tokens::Token, 1, {}, true));
  EXPECT_EQ(tokens.clicked, 0);
  if (char const* const folder = std::getenv("PICTURES")) table.Picture(String(folder) + "/table.png");
}

}
