/*
 * Shows the active document in a two-column Qt tree: objects with their tags, then the render
 * settings with their video posts. Data flows one way through Read, which takes a flat snapshot of
 * rows, compares it with the last one and rebuilds, marks or merely repaints. User actions go the
 * other way, into the document, and end in EventAdd instead of touching the items. The rows hold
 * bare pointers for comparison, while the items hold links, so a node that has gone yields null.
 * Signals are blocked while the tree is filled or marked, otherwise the document would be told of
 * its own state.
 */
#include "cinema/src/gui/desk/DocumentTree.h"

#include <QApplication>
#include <QHeaderView>
#include <QMouseEvent>
#include <QPainter>
#include <QTreeWidget>
#include <algorithm>
#include <set>
#include <vector>

#include "cinema/Animation.h"
#include "cinema/AtomArray.h"
#include "cinema/AttributePanel.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/BasePlugin.h"
#include "cinema/BaseTag.h"
#include "cinema/CommandData.h"
#include "cinema/Menus.h"
#include "cinema/NodeMessages.h"
#include "cinema/NodeTypes.h"
#include "cinema/Registration.h"
#include "cinema/RenderData.h"
#include "cinema/src/PluginTable.h"
#include "cinema/src/gui/AttributeManager.h"
#include "cinema/src/gui/Drag.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/NodePictures.h"
#include "cinema/src/gui/ToQt.h"
#include "cinema/src/gui/desk/DraggedRows.h"

namespace {

constexpr Int32 ManagerObjects = 1, ManagerTags = 2;

// One line of the snapshot. Read compares whole rows to see whether anything changed, so a new
// field here takes part in that at once; whether it also forces a rebuild is decided by the
// comparison in Read.
struct Row {
  BaseList2D* node;
  Int32 level;
  String name;
  std::vector<BaseTag*> tags;
  Bool isSelected;
  Bool operator==(Row const&) const = default;
};

// An unnamed node appears under its type name. Rename compares against this same text, so both
// must go on using one function.
String GetShownName(BaseList2D const& node) {
  String const name = node.GetName();
  return name.IsEmpty() ? node.GetTypeName() : name;
}

void AddRows(std::vector<Row>& rows, BaseObject* first, Int32 level) {
  for (BaseObject* object = first; object; object = object->GetNext()) {
    Row& row = rows.emplace_back(Row{object, level, GetShownName(*object), {}, object->HasBits(NodeBit::Selected)});
    // The tags must go in before the recursion: deeper calls append to the same vector, which may
    // reallocate and leave this reference dangling.
    for (BaseTag* tag = object->GetFirstTag(); tag; tag = tag->GetNext()) row.tags.push_back(tag);
    AddRows(rows, object->GetDown(), level + 1);
  }
}

// Rows come parents first, with the level growing by at most one from a row to the next; Build
// depends on both. Without a document the list is empty, without render data it holds the objects
// alone.
std::vector<Row> ReadRows() {
  std::vector<Row> rows;
  BaseDocument const* const document = GetActiveDocument();
  if (!document) return rows;
  AddRows(rows, document->GetFirstObject(), 0);
  RenderData* const settings = document->GetActiveRenderData();
  if (!settings) return rows;
  // Splits the list: rows below this index are objects, the rest are settings. The check at the
  // end needs it to clear only the objects' marks.
  std::size_t const objects = rows.size();
  AtomArray const shown = GetShownNodes();
  auto const isShown = [&](BaseList2D* node) {
    for (Int32 i = 0; i < shown.GetCount(); ++i)
      if (shown.At(i) == node) return true;
    return false;
  };
  // Settings and posts are marked when they are among the shown nodes, not by the selection bit
  // that objects use.
  rows.push_back({settings, 0, "Render Settings", {}, isShown(settings)});
  for (BaseVideoPost* post = settings->GetFirstVideoPost(); post; post = post->GetNext())
    rows.push_back({post, 1, post->GetTypeName(), {}, isShown(post)});
  // While the user is at the settings, no object looks as if the next command concerned it.
  if (std::ranges::any_of(rows.begin() + std::ptrdiff_t(objects), rows.end(), &Row::isSelected))
    for (std::size_t i = 0; i < objects; ++i) rows[i].isSelected = false;
  return rows;
}

class Item : public QTreeWidgetItem {
 public:
  explicit Item(Row const& row) : tags(row.tags.size()) {
    // The link has to be set before the rest of the constructor runs, since GetObject reads it to
    // decide whether the name can be edited.
    node.SetLink(row.node);
    for (std::size_t i = 0; i < tags.size(); ++i) tags[i].SetLink(row.tags[i]);
    setText(0, ToQt(row.name));
    setToolTip(0, ToQt(row.node->GetTypeName()));
    setIcon(0, PictureOf(*row.node, Look::Scaled(16)));
    Qt::ItemFlags flags = Qt::ItemIsSelectable | Qt::ItemIsEnabled;
    if (GetObject()) flags |= Qt::ItemIsEditable;
    setFlags(flags);
  }
  // Null once the node is gone. The cast in GetObject then gives null too, as it does for settings
  // and video posts, so callers need a single check for "an object that still exists".
  BaseList2D* GetNode() const { return node.ForceGetLink(); }
  BaseObject* GetObject() const { return dynamic_cast<BaseObject*>(GetNode()); }

  BaseLink node;
  std::vector<BaseLink> tags;
};

class Tree : public WithDraggedRows<QTreeWidget>, public DropTarget {
 public:
  Tree() {
    setObjectName("document");
    setColumnCount(2);
    setHeaderHidden(true);
    setUniformRowHeights(true);
    setIndentation(Look::Scaled(14));
    setIconSize({Look::Scaled(16), Look::Scaled(16)});
    setSelectionMode(ExtendedSelection);
    setEditTriggers(EditKeyPressed | DoubleClicked);
    setVerticalScrollMode(ScrollPerPixel);
    header()->setStretchLastSection(false);
    header()->setSectionResizeMode(0, QHeaderView::Stretch);
    header()->setSectionResizeMode(1, QHeaderView::Fixed);
    // Room for five tags before scaling: 5 * 20 = 100, with 4 to spare.
    header()->resizeSection(1, Look::Scaled(104));
    connect(this, &QTreeWidget::itemChanged, [this](QTreeWidgetItem* item) { Rename(*static_cast<Item*>(item)); });
    // Folding is remembered by node, because the items themselves are deleted at each Build.
    connect(this, &QTreeWidget::itemCollapsed,
            [this](auto* item) { mFolded.insert(static_cast<Item*>(item)->GetNode()); });
    connect(this, &QTreeWidget::itemExpanded,
            [this](auto* item) { mFolded.erase(static_cast<Item*>(item)->GetNode()); });
  }

  void Read() {
    // A rebuild now would delete the item being edited or dragged. mRows stays old as well, so the
    // next Read still finds the difference.
    if (state() == EditingState || IsPressed()) return;
    std::vector<Row> rows = ReadRows();
    // Even with equal rows a repaint is needed: the active tag and the tags' pictures are looked
    // up while drawing and are not part of a row.
    if (rows == mRows) return viewport()->update();
    // The selection is left out on purpose. If only that differs, the items are kept and just
    // marked anew.
    bool const isSameTree = std::ranges::equal(rows, mRows, [](Row const& a, Row const& b) {
      return a.node == b.node && a.level == b.level && a.tags == b.tags && a.name == b.name;
    });
    mRows = std::move(rows);
    if (!isSameTree) Build();
    if (Item const* const selected = MarkSelected()) scrollToItem(selected);
    viewport()->update();
  }

 private:
  // Relies on mItems matching mRows index by index, so Build must have run for the current rows.
  // Returns the lowest selected item, or null if there is none. Without the blocker each mark
  // could reach TellSelection.
  Item* MarkSelected() {
    QSignalBlocker const silent(this);
    Item* selected = nullptr;
    for (std::size_t i = 0; i < mRows.size(); ++i) {
      mItems[i]->setSelected(mRows[i].isSelected);
      if (mRows[i].isSelected) selected = mItems[i];
    }
    return selected;
  }
  // Called after a drag, when the press may have changed the selection in the widget but not in
  // the document. Read returns early if the rows are unchanged, so the marks are set once more
  // here.
  void ShowSelection() override {
    Read();
    MarkSelected();
  }

  void Build() {
    QSignalBlocker const silent(this);
    // This deletes the items, so the pointers in mItems are dropped together with them.
    clear();
    mItems.clear();
    std::vector<QTreeWidgetItem*> parents{invisibleRootItem()};
    for (Row const& row : mRows) {
      // parents[n] is the parent for level n, with the invisible root at 0. For levels 0, 1, 1 the
      // third row finds root, A, B; cutting to 1 + 1 = 2 entries leaves root, A, and the row goes
      // below A as B did.
      parents.resize(std::size_t(row.level) + 1);
      auto* const item = new Item(row);
      parents.back()->addChild(item);
      parents.push_back(item);
      mItems.push_back(item);
    }
    // Whatever the user has not folded is opened, new nodes included.
    for (Item* const item : mItems) item->setExpanded(!mFolded.contains(item->GetNode()));
  }

  void TellSelection() override {
    BaseDocument* const document = GetActiveDocument();
    if (!document) return;
    AtomArray objects, settings;
    for (QTreeWidgetItem* const each : selectedItems()) {
      auto* const item = static_cast<Item*>(each);
      if (BaseObject* const object = item->GetObject()) {
        // The first object is passed with 0 and each further one with 1, counted by what has been
        // collected so far, so items whose node has gone do not upset it.
        document->SetSelection(object, objects.GetCount() ? 1 : 0);
        objects.Append(object);
      } else if (item->GetNode()) {
        settings.Append(item->GetNode());
      }
    }
    // The document's selection is emptied only if nothing at all is chosen. With settings alone it
    // stays as it is, and ReadRows merely hides the marks.
    if (!objects.GetCount() && !settings.GetCount()) document->SetSelection(nullptr, 0);
    // If both kinds are chosen, the attributes get the objects and the settings are left out.
    ActiveObjectManager_SetObjects(ManagerObjects, objects.GetCount() ? objects : settings);
    EventAdd();
  }

  void Rename(Item const& item) const {
    constexpr Int32 Name = 900;
    BaseObject* const object = item.GetObject();
    String const name = FromQt(item.text(0));
    // Compared with the shown name, not the stored one; otherwise the type name of an unnamed
    // object could be written into it as a real name.
    if (object && !(GetShownName(*object) == name))
      object->GetDocument()->UserSetParameter(object, DescID(Name), GeData(name));
  }

  // Tags stand side by side in the second column.
  int TagSize() const { return Look::Scaled(20); }
  void drawRow(QPainter* painter, QStyleOptionViewItem const& option, QModelIndex const& index) const override {
    QTreeWidget::drawRow(painter, option, index);
    auto const* const item = static_cast<Item*>(itemFromIndex(index));
    BaseDocument const* const document = GetActiveDocument();
    int x = columnViewportPosition(1);
    for (BaseLink const& link : item->tags) {
      auto* const tag = static_cast<BaseTag*>(link.ForceGetLink());
      QRect const place(x, option.rect.top(), TagSize(), option.rect.height());
      // Moves on before the check for null: a deleted tag leaves a gap, and the others keep the
      // places by which FindTag counts.
      x += TagSize();
      if (!tag) continue;
      BaseList2D* shown = tag;
      if (tag->GetType() == NodeType::TextureTag)
        if (BaseMaterial* const material = static_cast<TextureTag*>(tag)->GetMaterial()) shown = material;
      QPixmap const picture = PictureOf(*shown, Look::Scaled(16));
      painter->drawPixmap(place.center() - picture.rect().center(), picture);
      if (document && document->GetActiveTag() == tag) {
        painter->setPen(QColor(0xFF, 0xA6, 0));
        // A one pixel pen draws the right and bottom edges just outside the rectangle, so it is
        // made smaller by one to stay within the tag's place.
        painter->drawRect(place.adjusted(0, 0, -1, -1));
      }
    }
  }
  BaseTag* FindTag(QPoint at) const {
    auto const* const item = static_cast<Item*>(itemAt(at));
    // With the column at 200 and tags 20 wide, x = 245 gives 45 / 20 = 2, the third tag. Left of
    // the column needs its own case, since integer division would round -5 / 20 to 0 and hit the
    // first tag.
    int const index = at.x() < columnViewportPosition(1) ? -1 : (at.x() - columnViewportPosition(1)) / TagSize();
    return item && index >= 0 && std::size_t(index) < item->tags.size()
               ? static_cast<BaseTag*>(item->tags[std::size_t(index)].ForceGetLink())
               : nullptr;
  }

  void mousePressEvent(QMouseEvent* event) override {
    auto const* const item = static_cast<Item*>(itemAt(event->pos()));
    BaseDocument* const document = GetActiveDocument();
    if (item && document && document->Pick(item->GetObject())) return;  // somebody has asked for an object
    BaseTag* const tag = FindTag(event->pos());
    // Only a left press on a tag is kept from the base class: the row selection stays as it is and
    // no drag can start there.
    if (!tag || event->button() != Qt::LeftButton) return WithDraggedRows::mousePressEvent(event);
    document->SetActiveTag(tag);
    ActiveObjectManager_SetObject(ManagerTags, tag, 0, {});
    EventAdd();
  }
  AtomArray FindDragged(QPoint) const override {
    AtomArray dragged;  // from top to bottom
    for (Item* const item : mItems)
      if (BaseObject* const object = item->isSelected() ? item->GetObject() : nullptr) dragged.Append(object);
    return dragged;
  }

  // What belongs to an object, by the right button.
  void contextMenuEvent(QContextMenuEvent* event) override {
    auto const* const item = static_cast<Item*>(itemAt(event->pos()));
    BaseObject* const object = item ? item->GetObject() : nullptr;
    if (!object) return;
    constexpr Int32 Title = 1, FirstTag = 900100;
    BaseContainer menu, tags;
    for (Int32 const command :
         {HostCommand::AssignMaterial, HostCommand::Copy, HostCommand::Paste, HostCommand::Delete})
      menu.Append(command, "CMD");
    tags.SetString(Title, "Add Tag");
    std::vector<Int32> types;
    for (BasePlugin const* const plugin : PluginTable::OfType(PluginType::Tag)) {
      if (!(plugin->GetInfo() & PluginInfo::Tag::Visible) || plugin->GetInfo() & PluginInfo::Hidden) continue;
      // The id carries the index into types, which is turned back into a plug-in id after the menu
      // closes.
      tags.Append(FirstTag + Int32(types.size()), plugin->GetName());
      types.push_back(plugin->GetID());
    }
    if (!types.empty()) menu.Append(0, ""), menu.Append(0, tags);
    BaseLink clicked;  // the list may be built anew while the menu is open
    clicked.SetLink(object);
    Int32 const chosen = ShowPopupMenu(nullptr, 0x7FFFFFFF, 0x7FFFFFFF, menu);
    // Ids below FirstTag become negative and wrap to huge values, so one comparison tells tags
    // from commands: 900102 gives 2, the third type, while a command or 0 ends up beyond the list.
    auto const tag = std::size_t(chosen - FirstTag);
    if (tag >= types.size())
      chosen ? void(CallCommand(chosen)) : void();
    else if (auto* const still = static_cast<BaseObject*>(clicked.ForceGetLink()))
      AddTag(*still, types[tag]);
  }

  // The undo step is closed even if no tag was made. The tag is recorded after MakeTag, since it
  // has to exist for that.
  static void AddTag(BaseObject& object, Int32 type) {
    BaseDocument& document = *object.GetDocument();
    document.StartUndo();
    if (BaseTag* const tag = object.MakeTag(type)) {
      document.AddUndo(UNDOTYPE::NEWOBJ, tag);
      tag->Message(NodeMessage::Created, &document);
      document.SetActiveTag(tag);
      ActiveObjectManager_SetObject(ManagerTags, tag, 0, {});
    }
    document.EndUndo();
    EventAdd();
  }

  // Materials fall on objects, objects below others.
  Int32 Hover(DragContent const&, int, int y) override {
    auto const* const item = static_cast<Item*>(itemAt({0, y}));
    // Empty space counts as a target too: there the objects move to the top level. Only the rows
    // of the settings refuse.
    return !item || item->GetObject() ? Cursor::DropAccepted : Cursor::Forbidden;
  }
  Bool Take(DragContent const& content, int, int y) override {
    auto const* const item = static_cast<Item*>(itemAt({0, y}));
    BaseObject* const target = item ? item->GetObject() : nullptr;
    // The object gets the first chance at the content; only what it declines is tried as a move in
    // the hierarchy.
    if (target && DropOnObject(content, *target)) return true;
    constexpr Int32 Nodes = 201;
    return content.type == Nodes && Move(*static_cast<AtomArray*>(content.object), target);
  }
  // True also if both are the same object, so nothing can be dropped on itself. A null object
  // gives false, which lets drops on empty space through.
  static Bool LiesIn(BaseObject const* object, BaseObject const* around) {
    while (object && object != around) object = object->GetUp();
    return object;
  }
  // In their order, each where it stands in the world.
  static Bool Move(AtomArray const& dragged, BaseObject* target) {
    std::vector<BaseObject*> moved;
    for (Int32 i = 0; i < dragged.GetCount(); ++i) {
      auto* const object = dynamic_cast<BaseObject*>(dragged.At(i));
      if (!object) continue;
      // All checks come before StartUndo, so a refused move leaves the document untouched.
      if (LiesIn(target, object)) return false;                                     // nothing lies below itself
      // Comparing with the last one is enough because FindDragged lists parents before their
      // children: from A, its child B and a separate C, only A and C are moved, and B travels
      // inside A.
      if (moved.empty() || !LiesIn(object, moved.back())) moved.push_back(object);  // the others go with theirs
    }
    if (moved.empty()) return false;
    BaseDocument* const document = GetActiveDocument();
    document->StartUndo();
    BaseObject* former = nullptr;
    for (BaseObject* const object : moved) {
      // Read before InsertObject changes it; KeepPlace needs the old parent to hold the object
      // still in the world. The undo is likewise recorded before the change.
      BaseObject const* const formerParent = object->GetUp();
      document->AddUndo(UNDOTYPE::HIERARCHY_PSR, object);
      // Each object goes after the one moved before it, which keeps their order.
      document->InsertObject(object, target, former);
      KeepPlace(*object, formerParent);
      document->SetSelection(object, former ? 1 : 0);
      former = object;
    }
    document->EndUndo();
    EventAdd();
    return true;
  }

  std::vector<Row> mRows;
  // Same length and order as mRows. The widget owns the items.
  std::vector<Item*> mItems;            // of the rows
  std::set<BaseList2D const*> mFolded;  // keys only
};

}  // namespace

// The refresh function casts without a check, so it must be given the widget that came with it.
DocumentTree MakeDocumentTree() {
  return {new Tree, [](QWidget& widget) { static_cast<Tree&>(widget).Read(); }};
}
