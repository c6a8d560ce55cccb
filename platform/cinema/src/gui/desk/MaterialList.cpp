#include "cinema/src/gui/desk/MaterialList.h"

#include <QApplication>
#include <QListWidget>
#include <QMouseEvent>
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
#include "cinema/src/gui/desk/LetterKeys.h"

namespace {

class Item : public QListWidgetItem {
 public:
  explicit Item(BaseMaterial& material) {
    node.SetLink(&material);
    setFlags(Qt::ItemIsSelectable | Qt::ItemIsEnabled | Qt::ItemIsEditable);
  }
  BaseMaterial* GetMaterial() const { return static_cast<BaseMaterial*>(node.ForceGetLink()); }
  // The picture may come later.
  QVariant data(int role) const override {
    BaseMaterial* const material = role == Qt::DecorationRole ? GetMaterial() : nullptr;
    if (!material) return QListWidgetItem::data(role);
    QPixmap picture = PictureOf(*material, Look::Scaled(72));
    if (picture.isNull()) picture = QPixmap(QSize(1, 1) * Look::Scaled(72)), picture.fill(Qt::transparent);
    return QIcon(picture);
  }
  BaseLink node;
};

class List : public WithLetterKeys<QListWidget>, public DropTarget {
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
    connect(this, &QListWidget::itemSelectionChanged, [this] { TellSelection(); });
    connect(this, &QListWidget::itemChanged, [](QListWidgetItem* item) { Rename(*static_cast<Item*>(item)); });
  }

  void Read() {
    if (state() == EditingState) return;
    QSignalBlocker const silent(this);
    std::vector<BaseMaterial*> materials;
    BaseDocument const* const document = GetActiveDocument();
    for (BaseMaterial* each = document ? document->GetFirstMaterial() : nullptr; each; each = each->GetNext())
      materials.push_back(each);
    if (materials != mMaterials) {
      mMaterials = materials;
      clear();
      for (BaseMaterial* const material : materials) addItem(new Item(*material));
    }
    for (int i = 0; i < count(); ++i) {
      BaseMaterial& material = *materials[std::size_t(i)];
      QString const name = ToQt(material.GetName()), type = ToQt(material.GetTypeName());
      item(i)->setText(name);
      item(i)->setToolTip(name == type ? name : name + "\n" + type);  // there is room for a few letters only
      item(i)->setSelected(material.HasBits(NodeBit::Selected) || document->GetActiveMaterial() == &material);
    }
    viewport()->update();
  }

 private:
  void TellSelection() {
    BaseDocument* const document = GetActiveDocument();
    if (!document) return;
    QList<QListWidgetItem*> const chosen = selectedItems();
    for (QListWidgetItem* const item : chosen)
      document->SetActiveMaterial(static_cast<Item*>(item)->GetMaterial(), item == chosen.front() ? 0 : 1);
    if (chosen.isEmpty()) document->SetActiveMaterial(nullptr);
    EventAdd();
  }

  static void Rename(Item const& item) {
    constexpr Int32 Name = 900;
    BaseMaterial* const material = item.GetMaterial();
    String const name = FromQt(item.text());
    if (material && !(material->GetName() == name))
      material->GetDocument()->UserSetParameter(material, DescID(Name), GeData(name));
  }

  void mousePressEvent(QMouseEvent* event) override {
    mPressed = event->pos();
    QListWidget::mousePressEvent(event);
    constexpr Int32 ManagerMaterials = 3;
    if (itemAt(mPressed)) ActiveObjectManager_SetMode(ManagerMaterials, false);  // also when it was selected before
  }
  void mouseMoveEvent(QMouseEvent* event) override {
    if (!event->buttons() || (event->pos() - mPressed).manhattanLength() < QApplication::startDragDistance()) return;
    QListWidgetItem const* const pressed = itemAt(mPressed);
    if (!pressed) return;
    AtomArray dragged;  // the pressed one first: an object takes only that
    auto const add = [&](QListWidgetItem const* added) {
      if (BaseMaterial* const material = static_cast<Item const*>(added)->GetMaterial()) dragged.Append(material);
    };
    add(pressed);
    for (int i = 0; pressed->isSelected() && i < count(); ++i)
      if (item(i) != pressed && item(i)->isSelected()) add(item(i));
    constexpr Int32 Nodes = 201;
    if (dragged.GetCount()) RunDrag({Nodes, &dragged});
  }
  void mouseReleaseEvent(QMouseEvent* event) override {
    if (!IsDragging()) QListWidget::mouseReleaseEvent(event);  // a drop elsewhere leaves the selection as it is
  }
  void contextMenuEvent(QContextMenuEvent*) override {
    BaseContainer menu;
    for (Int32 const command :
         {HostCommand::AssignMaterial, HostCommand::Copy, HostCommand::Paste, HostCommand::Delete})
      menu.Append(command, "CMD");
    if (Int32 const chosen = ShowPopupMenu(nullptr, 0x7FFFFFFF, 0x7FFFFFFF, menu)) CallCommand(chosen);
  }

  Int32 Hover(DragContent const&, int, int) override { return Cursor::DropAccepted; }
  Bool Take(DragContent const& content, int, int) override { return DropOnMaterials(content); }

  std::vector<BaseMaterial*> mMaterials;  // keys; the items know whether they are still there
  QPoint mPressed;
};

}  // namespace

MaterialList MakeMaterialList() {
  return {new List, [](QWidget& widget) { static_cast<List&>(widget).Read(); }};
}
