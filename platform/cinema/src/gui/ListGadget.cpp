// Lists of nodes: rows that take drops and can be removed.
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QListWidget>
#include <QPushButton>
#include <algorithm>

#include "cinema/AtomArray.h"
#include "cinema/AttributePanel.h"
#include "cinema/BaseTag.h"
#include "cinema/CustomData.h"
#include "cinema/src/gui/Gadgets.h"
#include "cinema/src/gui/Hand.h"
#include "cinema/src/gui/LinkRules.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/NodePictures.h"
#include "cinema/src/gui/ToQt.h"

namespace {

constexpr Int32 AssignmentType = 200000027;  // who uses a material; it can only be read
constexpr Int32 Nodes = 201;

// The data live in mData, and the rows are only a picture of them. An edit changes mData first,
// then Changed() rebuilds the rows and reports the new value. With AssignmentType the list has no
// buttons, and SetValue fills the rows from the assignments instead.
class NodeList : public Gadget {
 public:
  struct Box : QWidget, DropTarget {
    Int32 Hover(DragContent const& content, int, int) override {
      bool const fits = isEnabled() && owner->mCanEdit && !owner->mRules.FindFitting(content).empty();
      return fits ? Cursor::DropAccepted : Cursor::Forbidden;
    }
    Bool Take(DragContent const& content, int, int) override { return isEnabled() && owner->Add(content); }
    NodeList* owner = nullptr;
  };
  struct Rows : QListWidget {
    QSize sizeHint() const override { return {Look::Scaled(200), Look::Scaled(84)}; }
    QSize minimumSizeHint() const override { return {Look::Scaled(100), Look::Scaled(44)}; }
    void keyPressEvent(QKeyEvent* event) override {
      bool const removes = event->key() == Qt::Key_Delete || event->key() == Qt::Key_Backspace;
      // Other keys go on to the list, which moves and selects with them.
      removes ? owner->RemoveChosen() : QListWidget::keyPressEvent(event);
    }
    NodeList* owner = nullptr;
  };

  // The rules keep a reference to this gadget, so they must not outlive it; as a member they
  // cannot.
  NodeList(GadgetOrder const& order, Box* box)
      : Gadget(order, box), mRules(order.settings, *this), mCanEdit(order.kind != AssignmentType) {
    // The box is made before the gadget, so it learns its owner here; Hover and Take follow this
    // pointer without a check.
    box->owner = this;
    auto* const row = new QHBoxLayout(box);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(Look::Scaled(Look::RowGap));
    row->addWidget(mRows = new Rows, 1);
    mRows->owner = this;
    mRows->setSelectionMode(QAbstractItemView::ExtendedSelection);
    // The same 14 that ShowRows asks PictureOf for, so that pictures are not scaled twice.
    mRows->setIconSize(QSize(1, 1) * Look::Scaled(14));
    mRows->setFrameShape(QFrame::NoFrame);
    QObject::connect(mRows, &QListWidget::itemDoubleClicked, [this] { ShowChosen(); });
    // What can only be read ends here, without the column of buttons.
    if (!mCanEdit) return;
    auto* const buttons = new QVBoxLayout;
    buttons->setSpacing(Look::Scaled(Look::RowGap));
    row->addLayout(buttons);
    for (auto const& [name, tip, press] : {std::tuple("+", "Add a node of the document", &NodeList::Ask),
                                           {"−", "Remove the chosen ones", &NodeList::RemoveChosen}}) {
      auto* const button = new QPushButton(name);
      button->setFixedWidth(Look::Scaled(24));
      button->setToolTip(tip);
      QObject::connect(button, &QPushButton::clicked, [this, press = press] { (this->*press)(); });
      buttons->addWidget(button);
    }
    buttons->addStretch();
  }
  GeData GetValue() const override { return mCanEdit ? GeData(InExcludeData::ID, mData) : GeData(); }
  Bool SetValue(GeData const& value, Bool mixed) override {
    if (auto const* const data = static_cast<InExcludeData const*>(value.GetCustomData(InExcludeData::ID)))
      mData.CopyFrom(*data, nullptr);
    std::vector<BaseList2D*> shown;
    // A node that is gone gives null and still gets a row: row i has to stay entry i of mData,
    // since RemoveChosen uses the row as index.
    for (Int32 i = 0; i < mData.GetCount(); ++i) shown.push_back(mData.ObjectFromIndex(nullptr, i));
    if (auto const* const used = static_cast<MaterialAssignData const*>(value.GetCustomData(AssignmentType)))
      for (Int32 i = 0; i < used->GetCount(); ++i) {
        // The row stands for the tag's main node, not for the tag itself. Without a tag it is null
        // and reads "(deleted)".
        BaseTag* const tag = used->GetTag(i, nullptr);
        shown.push_back(tag ? static_cast<BaseList2D*>(tag->GetMain()) : nullptr);
      }
    ShowRows(shown, mixed);
    return true;
  }
  // Removes what is there, and drops the others.
  Bool Enter(GeData const& value) override {
    auto const* const wanted = static_cast<InExcludeData const*>(value.GetCustomData(InExcludeData::ID));
    if (!wanted || !mCanEdit) return false;
    // Goes through mouse and keyboard as a user would: choose the first row, press Delete, look
    // again. Each round rebuilds the rows, so item 0 is fetched anew.
    while (mRows->count()) {
      Hand::Click(*mRows->viewport(), 5, mRows->visualItemRect(mRows->item(0)).center().y());
      int const before = mRows->count();
      Hand::Key(*mRows, Key::Delete);
      // A row that does not go away would keep the loop running forever.
      if (mRows->count() == before) return false;
    }
    AtomArray nodes;
    for (Int32 i = 0; i < wanted->GetCount(); ++i) nodes.Append(wanted->ObjectFromIndex(nullptr, i));
    // An empty list is done once the rows are gone; Take would return false for it, as nothing new
    // came in.
    return nodes.GetCount() == 0 || static_cast<Box*>(widget)->Take({Nodes, &nodes}, 1, 1);
  }
  String GetText() const override {
    String text;
    for (int i = 0; i < mRows->count(); ++i) text += (i ? ", " : "") + FromQt(mRows->item(i)->text());
    return text;
  }
  Bool Press() override { return false; }

 private:
  // Fills mRows and mNodes in step, so that a row number finds its node. When mixed there is one
  // row "various" and mNodes stays empty, so a double click on it finds nothing.
  void ShowRows(std::vector<BaseList2D*> const& nodes, Bool isMixed) {
    mRows->clear();
    mNodes.clear();
    if (isMixed) mRows->addItem("various");
    for (BaseList2D* const node : nodes) {
      if (isMixed) break;
      // A link and not the bare pointer, because the node may be deleted while its row still
      // stands.
      mNodes.emplace_back().SetLink(node);
      QString const name = node ? ToQt(node->GetName().IsEmpty() ? node->GetTypeName() : node->GetName()) : "(deleted)";
      mRows->addItem(new QListWidgetItem(node ? QIcon(PictureOf(*node, Look::Scaled(14))) : QIcon(), name));
    }
  }
  // Returns whether something came in. Nodes that the list already has are passed over, so a drop
  // of nothing but those changes nothing and reports nothing.
  Bool Add(DragContent const& content) {
    Bool isNew = false;
    for (BaseList2D* const node : mRules.FindFitting(content))
      if (mData.IndexOf(node, nullptr) < 0) isNew |= mData.InsertObject(node, 0);
    if (isNew) Changed();
    return isNew;
  }
  void Ask() {
    AtomArray nodes;
    if (BaseList2D* const chosen = mRules.Ask(*widget)) nodes.Append(chosen);
    // The chosen node takes the same way as a drop, through the rules and the test for duplicates.
    if (nodes.GetCount()) Add({Nodes, &nodes});
  }
  void RemoveChosen() {
    std::vector<int> rows;
    for (QModelIndex const& index : mRows->selectionModel()->selectedIndexes()) rows.push_back(index.row());
    // From the last row up: removing row 1 first would turn row 3 into row 2, and the next
    // RemoveAt would hit the wrong entry.
    std::ranges::sort(rows, std::greater());
    for (int const row : rows) mData.RemoveAt(row);
    if (!rows.empty() && mCanEdit) Changed();
  }
  void ShowChosen() {
    constexpr Int32 Objects = 1;
    // Without a current row Qt says -1, which becomes the first row; the test against the size
    // covers the empty list.
    auto const row = std::size_t(std::max(0, mRows->currentRow()));
    BaseList2D* const node = row < mNodes.size() ? mNodes[row].ForceGetLink() : nullptr;
    if (node) ActiveObjectManager_SetObject(Objects, node, 0, {});
  }
  // Shows the rows before it reports, so that whoever hears of the change finds the list up to
  // date. Passing false also ends a mixed display.
  void Changed() {
    SetValue(GetValue(), false);
    Report(GetValue());
  }

  LinkRules const mRules;
  Bool const mCanEdit;
  InExcludeData mData;
  std::vector<BaseLink> mNodes;  // in the rows
  Rows* mRows;
};

}

std::unique_ptr<Gadget> MakeNodeList(GadgetOrder const& order) {
  return std::make_unique<NodeList>(order, new NodeList::Box);
}
