#pragma once

#include <functional>
#include <set>

#include "cinema/BaseLink.h"
#include "cinema/src/gui/Gadgets.h"
#include "cinema/src/gui/PanelItems.h"

class PanelHead;
class QVBoxLayout;

// One control of a panel, with the value that it was given last.
struct PanelControl {
  PanelItem const& item;
  std::unique_ptr<Gadget> gadget;
  QWidget* label = nullptr;  // null: the control shows its name itself
  GeData shown;
  Bool isMixed = false;
};

// What stands in one line of a panel: a parameter with its label, or a group with all that lies in it.
struct PanelLine {
  PanelItem item;  // as it was made from; of a group without its items
  QWidget* widget = nullptr;
  std::vector<PanelControl> controls;  // of the item, then of what stands beside it
  Bool leavesRoom = false;             // for the textures of other lines

  // of a group
  std::function<void(Bool isOpen, Bool canOpen)> fold;
  QWidget* bar = nullptr;                      // with the title
  QWidget *content = nullptr, *end = nullptr;  // end: a line, where something follows that does not belong to it
  Bool isOpen = false, isOn = true;
  std::vector<std::unique_ptr<PanelLine>> lines;  // empty until it is opened
};

// The parameters of one or several nodes as bars that fold, with a control for each. Edits are those of a user: one
// undo step each, a drag of the mouse too. Whoever changes nodes need not tell: panels look again after every event.
class Panel final : public GadgetOwner {
 public:
  explicit Panel(HostDialog* dialog = nullptr);  // the one around it
  Panel(Panel const&) = delete;
  ~Panel();

  QWidget& GetWidget();                // scrolls; belongs to the window that takes it in
  QWidget& GetContent();               // what scrolls in it
  void HaveHead(Bool on);              // picture, name and type; on from the start
  void Remember(BaseContainer& open);  // which groups are open, by their ids; the caller's

  void SetNodes(AtomArray const& nodes);
  AtomArray GetNodes() const;                                             // that are still alive
  BaseList2D* GetNode() override;                                         // the first
  std::shared_ptr<PanelItem const> GetItems();                            // as they are now
  PanelControl* FindControl(DescID const& id, Bool opensGroups = false);  // null: none on screen

  void Refresh();  // values, and whatever the description has changed
  static void RefreshAll();
  // The parameter below the pointer, in whatever panel, else the one that has the keyboard. Null: there is none.
  static BaseList2D* FindAsked(DescID& id);
  void Forget();  // the nodes, and what the caller has lent

  // As the user. False: the nodes refused.
  Bool Store(DescID const& id, GeData const& value);
  Bool Press(Int32 button);
  GeData ReadValue(PanelItem const& item, Bool& isMixed) const;
  Bool IsEnabled(PanelItem const& item) const;

 private:
  using Lines = std::vector<std::unique_ptr<PanelLine>>;
  static DescID FindLine(Lines const& lines, std::function<Bool(QWidget const&)> const& isIt);
  Bool Hear(Gadget& from, BaseContainer const& message) override;
  void Hold(Gadget& gadget, Bool on) override;

  void ShowHead(PanelItem const& items);
  void Arrange(QWidget& content, Lines& lines, std::vector<PanelItem> const& items, int level);
  std::unique_ptr<PanelLine> MakeLine(PanelItem const& item, Bool leavesRoom);
  std::unique_ptr<PanelLine> MakeGroup(PanelItem const& item, int level);
  void ShowBarGui(PanelLine& line);
  void UpdateGroup(PanelLine& line, PanelItem const& item, int level);
  void RememberStart(PanelItem const& item, int level);
  Bool IsOn(PanelItem const& group) const;
  PanelControl* AddControl(PanelLine& line, PanelItem const& item);  // null: there is none for it
  void ShowValues(PanelLine& line);
  void ForgetShown(Gadget const& gadget);
  void Drop(PanelLine& line);
  void Clear();
  UInt32 GetChange() const;

  friend struct PanelWidget;
  HostDialog* const mDialog;
  struct PanelWidget* mWidget = nullptr;
  std::unique_ptr<PanelHead> mHead;
  PanelLine mName;  // in the head
  Bool mHasHead = true;

  std::vector<BaseLink> mNodes;
  std::shared_ptr<PanelItem const> mItems = std::make_shared<PanelItem>();
  UInt32 mChange = 0;  // of the nodes, when the items were read
  Lines mLines;
  std::set<Int32> mUsuallyOpen;  // groups that have the room
  BaseContainer mOwnMemory, *mMemory = &mOwnMemory;

  Gadget* mHeld = nullptr;               // by the mouse
  std::vector<BaseLink> mHeldDocuments;  // with an open undo step
  Bool mIsRefreshing = false, mMustRefresh = false, mHasOtherNodes = false;
};
