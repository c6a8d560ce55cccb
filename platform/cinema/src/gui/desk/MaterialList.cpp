/*
 * Shows the materials of the active document as a grid of pictures that can be selected, renamed
 * and dragged. Read brings the document into the list: it makes new items only if the sequence of
 * materials has changed, but refreshes names, tips and marks each time. TellSelection, Rename and
 * the drop handlers carry the user's actions back. Signals are blocked throughout Read, so its own
 * changes do not return as renames or selections.
 */
#include "cinema/src/gui/desk/MaterialList.h"

#include <QListWidget>
#include <vector>

#include "cinema/AtomArray.h"
#include "cinema/AttributePanel.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/CommandData.h"
#include "cinema/Menus.h"
#include "cinema/src/gui/Drag.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/NodePictures.h"
#include "cinema/src/gui/ToQt.h"
#include "cinema/src/gui/desk/DraggedRows.h"

namespace {

class Item : public QListWidgetItem {
 public:
  explicit Item(BaseMaterial& material) {
    node.SetLink(&material);
    setFlags(Qt::ItemIsSelectable | Qt::ItemIsEnabled | Qt::ItemIsEditable);
  }
  // Null once the material is gone, which the callers check before they use it.
  BaseMaterial* GetMaterial() const { return static_cast<BaseMaterial*>(node.ForceGetLink()); }
  // The picture may come later.
  QVariant data(int role) const override {
    // Pictures are fetched when the view asks for them, so a repaint is enough to show a new one.
    BaseMaterial* const material = role == Qt::DecorationRole ? GetMaterial() : nullptr;
    if (!material) return QListWidgetItem::data(role);
    QPixmap picture = PictureOf(*material, Look::Scaled(72));
    // An empty picture of full size holds the place, so the cell keeps its layout until the real
    // one is there.
    if (picture.isNull()) picture = QPixmap(QSize(1, 1) * Look::Scaled(72)), picture.fill(Qt::transparent);
    return QIcon(picture);
  }
  BaseLink node;
};

class List : public WithDraggedRows<QListWidget>, public DropTarget {
 public:
  List() {
    setObjectName("materials");
    setViewMode(IconMode);
    setMovement(Static);
    setResizeMode(Adjust);
    setIconSize(QSize(1, 1) * Look::Scaled(72));
    setGridSize({Look::Scaled(92), Look::Scaled(98)});
    setWordWrap(false);
    setTextElideMode(Qt::ElideRight);
    setSelectionMode(ExtendedSelection);
    setEditTriggers(EditKeyPressed | DoubleClicked);
    connect(this, &QListWidget::itemChanged, [](QListWidgetItem* item) { Rename(*static_cast<Item*>(item)); });
  }

  void Read() {
    // Renewing the items now would delete the one being edited or pressed.
    if (state() == EditingState || IsPressed()) return;
    QSignalBlocker const silent(this);
    std::vector<BaseMaterial*> materials;
    BaseDocument const* const document = GetActiveDocument();
    for (BaseMaterial* each = document ? document->GetFirstMaterial() : nullptr; each; each = each->GetNext())
      materials.push_back(each);
    // The order counts too: materials that merely changed places also get new items.
    if (materials != mMaterials) {
      mMaterials = materials;
      clear();
      for (BaseMaterial* const material : materials) addItem(new Item(*material));
    }
    for (int i = 0; i < count(); ++i) {
      // Items and materials match by index here, since the items were made from an equal list.
      // Without a document both are empty, so the loop never reaches document.
      BaseMaterial& material = *materials[std::size_t(i)];
      QString const name = ToQt(material.GetName()), type = ToQt(material.GetTypeName());
      item(i)->setText(name);
      item(i)->setToolTip(name == type ? name : name + "\n" + type);  // there is room for a few letters only
      // The active material is marked even if its selection bit is not set.
      item(i)->setSelected(material.HasBits(NodeBit::Selected) || document->GetActiveMaterial() == &material);
    }
    viewport()->update();
  }

 private:
  void TellSelection() override {
    BaseDocument* const document = GetActiveDocument();
    if (!document) return;
    QList<QListWidgetItem*> const chosen = selectedItems();
    for (QListWidgetItem* const item : chosen)
      document->SetActiveMaterial(static_cast<Item*>(item)->GetMaterial(), item == chosen.front() ? 0 : 1);
    if (chosen.isEmpty()) document->SetActiveMaterial(nullptr);
    constexpr Int32 ManagerMaterials = 3;
    // The attributes follow the active material only; with an empty selection they are left as
    // they are.
    if (!chosen.isEmpty()) ActiveObjectManager_SetObject(ManagerMaterials, document->GetActiveMaterial(), 0, {});
    EventAdd();
  }
  // Enough here, because Read sets the marks on every pass, even if the materials are the same.
  // The base class clears its pressed state first, or Read would return at once.
  void ShowSelection() override { Read(); }

  static void Rename(Item const& item) {
    constexpr Int32 Name = 900;
    BaseMaterial* const material = item.GetMaterial();
    String const name = FromQt(item.text());
    // Qt reports any change of an item's data, so only a name that really differs is written.
    if (material && !(material->GetName() == name))
      material->GetDocument()->UserSetParameter(material, DescID(Name), GeData(name));
  }

  // The pressed one first: an object takes only that.
  AtomArray FindDragged(QPoint at) const override {
    AtomArray dragged;
    QListWidgetItem const* const pressed = itemAt(at);
    auto const add = [&](QListWidgetItem const* added) {
      if (BaseMaterial* const material = static_cast<Item const*>(added)->GetMaterial()) dragged.Append(material);
    };
    if (pressed) add(pressed);
    // If the pressed one is not selected, it goes alone. With 1, 3 and 4 selected and 3 pressed,
    // the order is 3, 1, 4. A press on empty space gives an empty list, and no drag starts.
    for (int i = 0; pressed && pressed->isSelected() && i < count(); ++i)
      if (item(i) != pressed && item(i)->isSelected()) add(item(i));
    return dragged;
  }
  void contextMenuEvent(QContextMenuEvent*) override {
    BaseContainer menu;
    for (Int32 const command :
         {HostCommand::AssignMaterial, HostCommand::Copy, HostCommand::Paste, HostCommand::Delete})
      menu.Append(command, "CMD");
    if (Int32 const chosen = ShowPopupMenu(nullptr, 0x7FFFFFFF, 0x7FFFFFFF, menu)) CallCommand(chosen);
  }

  // Accepts anything anywhere in the list; whether the content is of use is decided in Take, by
  // DropOnMaterials.
  Int32 Hover(DragContent const&, int, int) override { return Cursor::DropAccepted; }
  Bool Take(DragContent const& content, int, int) override { return DropOnMaterials(content); }

  std::vector<BaseMaterial*> mMaterials;  // keys; the items know whether they are still there
};

}  // namespace

// As with the tree, refresh casts unchecked and needs the widget returned beside it.
MaterialList MakeMaterialList() {
  return {new List, [](QWidget& widget) { static_cast<List&>(widget).Read(); }};
}
