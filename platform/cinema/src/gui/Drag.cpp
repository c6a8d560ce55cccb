/*
 * Brings what is dragged to the widget that takes it. A drag is either answered by a drop the
 * script has planned or, if a person is there, followed with the mouse in a loop that asks the
 * DropTarget below the pointer on each turn. Hover answers with a cursor, Take does the drop and
 * Lose ends a visit without one; the last cursor is kept for the script to read. Materials end as
 * tags on objects or as copies in the document, and user areas get type, object and place packed
 * in a message.
 */
#include "cinema/src/gui/Drag.h"

#include <QApplication>
#include <QCursor>
#include <QPointer>
#include <QWidget>
#include <functional>
#include <vector>

#include "cinema/AtomArray.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseMaterial.h"
#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/Host.h"
#include "cinema/HostScript.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/UserScript.h"
#include "cinema/src/gui/Area.h"
#include "cinema/src/gui/UserWatch.h"

namespace {

// Used up by the next RunDrag, so one plan serves one drag.
std::function<Bool(DragContent const&)> gPlannedDrop;  // by the script
Int32 gDropCursor = 0;                                 // what the last target showed
Bool gIsDragging = false;                              // by a person

std::vector<BaseMaterial*> FindMaterials(DragContent const& content) {
  constexpr Int32 Nodes = 201;
  std::vector<BaseMaterial*> materials;
  // The type decides what object points to, so it is tested before the cast. Nodes that are not
  // materials are skipped.
  auto* const nodes = content.type == Nodes ? static_cast<AtomArray*>(content.object) : nullptr;
  for (Int32 i = 0; nodes && i < nodes->GetCount(); ++i)
    if (auto* const material = dynamic_cast<BaseMaterial*>(nodes->At(i))) materials.push_back(material);
  return materials;
}

// One undo step for the new node.
Bool AddNode(BaseDocument& document, std::function<BaseList2D*()> const& add) {
  document.StartUndo();
  BaseList2D* const added = add();
  // Registered once add has put the node in its place. If add returns null, nothing is registered
  // and the result is false.
  if (added) document.AddUndo(UNDOTYPE::NEWOBJ, added);
  document.EndUndo();
  EventAdd();
  return added;
}

Bool DropOnArea(GeUserArea* area, Int32 x, Int32 y, DragContent const& content) {
  return DropOnWidget(AreaState::Of(*area).widget, x, y, content);
}

// Widget and target are the same object under two types, and place is in its pixels. All stay
// empty when nothing there takes drops.
struct Below {
  QWidget* widget = nullptr;
  DropTarget* target = nullptr;
  QPoint place;
};
Below FindTarget() {
  QPoint const pointer = QCursor::pos();
  // The innermost target wins: a label inside a drop box leads to the box, by way of its parents.
  for (QWidget* widget = QApplication::widgetAt(pointer); widget; widget = widget->parentWidget())
    if (auto* const target = dynamic_cast<DropTarget*>(widget)) return {widget, target, widget->mapFromGlobal(pointer)};
  return {};
}

// The person's hand: every turn asks what lies below it. The widget where the drag began still hears of each move, and
// would begin another one, which is dropped as well.
Bool FollowMouse(DragContent const& content) {
  // Sets the flag and learns in one step whether it was set. A second drag leaves here before
  // scope exists, so it cannot clear the flag of the first.
  if (std::exchange(gIsDragging, true)) return false;
  struct Scope {
    ~Scope() { gIsDragging = false; }
  } const scope;
  // Pump handles events that may destroy the widget between two turns. The pointer is then null,
  // and nobody is told of the loss.
  QPointer<QWidget> last;
  while (QApplication::mouseButtons() != Qt::NoButton && !IsKeyHeld(Key::Escape)) {
    constexpr Int32 Wait = 5;
    Host::Get()->Pump(Wait);
    Below const below = FindTarget();
    if (last && last != below.widget) dynamic_cast<DropTarget&>(*last).Lose(content);
    last = below.widget;
    gDropCursor = below.target ? below.target->Hover(content, below.place.x(), below.place.y()) : 0;
    Bool const fits = gDropCursor && gDropCursor != Cursor::Forbidden;
    // Every turn puts one more cursor on Qt's stack, which is why a loop takes them off
    // afterwards.
    QApplication::setOverrideCursor(fits ? Qt::DragCopyCursor : Qt::ForbiddenCursor);
  }
  while (QApplication::overrideCursor()) QApplication::restoreOverrideCursor();
  Below const below = FindTarget();
  // Escape ends the loop as well, so it is asked again here: only letting go of the button may
  // drop.
  Bool const fits = below.target && gDropCursor && gDropCursor != Cursor::Forbidden && !IsKeyHeld(Key::Escape);
  return fits && below.target->Take(content, below.place.x(), below.place.y());
}

}

Bool DropOnWidget(QWidget* widget, int x, int y, DragContent const& content) {
  auto* const target = dynamic_cast<DropTarget*>(widget);
  gDropCursor = target ? target->Hover(content, x, y) : 0;
  // A cursor other than 0 can only come from a target, so target is not null here.
  if (gDropCursor && gDropCursor != Cursor::Forbidden) return target->Take(content, x, y);
  if (target) target->Lose(content);
  return false;
}

Bool IsDragging() { return gIsDragging; }

Bool RunDrag(DragContent const& content) {
  // Taken out before it runs, so the plan is gone even if the drop fails, and a drag begun from
  // within does not run it again.
  if (auto const planned = std::exchange(gPlannedDrop, nullptr)) return planned(content);
  return IsSomebodyThere() && FollowMouse(content);
}

TextureTag* PutMaterial(BaseObject& object, BaseMaterial* material) {
  // The new tag goes behind the last one; with no tags yet, last is null.
  BaseTag* last = object.GetFirstTag();
  while (last && last->GetNext()) last = last->GetNext();
  auto* const tag = static_cast<TextureTag*>(object.MakeTag(NodeType::TextureTag, last));
  if (!tag) return nullptr;
  tag->SetMaterial(material);
  // Textures lie as the object says, on each clone alike. Only meshes may be without coordinates.
  constexpr Int32 Projection = 1004, Uvw = 6;
  // Only a polygon object without a UVW tag keeps the projection the new tag came with.
  if (!object.IsInstanceOf(Opolygon) || object.GetTag(NodeType::UvwTag))
    tag->GetDataInstance()->SetInt32(Projection, Uvw);
  return tag;
}

Bool DropOnObject(DragContent const& content, BaseObject& object) {
  std::vector<BaseMaterial*> const materials = FindMaterials(content);
  BaseDocument* const document = object.GetDocument();
  // An object gets one tag, with the first material, even if several are dragged.
  return !materials.empty() && document &&
         AddNode(*document, [&]() -> BaseList2D* { return PutMaterial(object, materials.front()); });
}

Bool DropOnMaterials(DragContent const& content) {
  std::vector<BaseMaterial*> const materials = FindMaterials(content);
  BaseDocument* const document = GetActiveDocument();
  if (materials.empty() || !document) return false;
  // The outer pair encloses those in AddNode, so that all materials of one drop belong together.
  document->StartUndo();
  for (BaseMaterial const* const material : materials)
    AddNode(*document, [&]() -> BaseList2D* {
      auto* const copy = static_cast<BaseMaterial*>(material->GetClone(COPYFLAGS{}));
      if (copy) document->InsertMaterial(copy);
      return copy;
    });
  document->EndUndo();
  return true;
}

// --- the script ---

void ForgetPlannedDrop() {
  gPlannedDrop = nullptr;
  gDropCursor = 0;
}

void HostScript::PlanDrop(BaseList2D* onto) {
  BaseLink link;
  link.SetLink(onto);
  // Holds a link and not the bare pointer, since the object may be deleted before the drag begins.
  // The plan then returns false.
  gPlannedDrop = [link](DragContent const& content) {
    auto* const object = dynamic_cast<BaseObject*>(link.ForceGetLink());
    return object && DropOnObject(content, *object);
  };
}
void HostScript::PlanDropOnMaterials() { gPlannedDrop = DropOnMaterials; }
void HostScript::PlanDrop(GeUserArea* area, Int32 x, Int32 y) {
  // Only the pointer is kept, so the area must still exist when the drag begins.
  gPlannedDrop = [=](DragContent const& content) { return DropOnArea(area, x, y, content); };
}
Bool HostScript::Drop(GeUserArea* area, Int32 x, Int32 y, Int32 type, void* object) {
  return DropOnArea(area, x, y, {type, object});
}
Int32 HostScript::GetDropCursor() const { return gDropCursor; }

// --- areas: everything about the drag stands in its message ---

namespace {
enum DragEntry { Type = 1, Object = 2, X = 3, Y = 4 };
}

BaseContainer MakeDragMessage(DragContent const& content, int x, int y) {
  BaseContainer message(DragMessage);
  message.SetInt32(Type, content.type);
  message.SetPointer(Object, content.object);
  message.SetInt32(X, x);
  message.SetInt32(Y, y);
  return message;
}

void ReadDragPlace(BaseContainer const& message, Int32& x, Int32& y) {
  x = message.GetInt32(X);
  y = message.GetInt32(Y);
}

Bool GeUserArea::CheckDropArea(BaseContainer const& msg, Bool horizontal, Bool vertical) {
  Int32 const x = msg.GetInt32(X), y = msg.GetInt32(Y);
  // Each direction counts only if asked for. The far edge is outside: a width of 100 accepts 0 to
  // 99.
  return (!horizontal || (x >= 0 && x < GetWidth())) && (!vertical || (y >= 0 && y < GetHeight()));
}
Bool GeUserArea::GetDragObject(BaseContainer const& msg, Int32* type, void** object) {
  *type = msg.GetInt32(Type);
  *object = msg.GetPointer(Object);
  return *object;
}
Bool GeUserArea::SetDragDestination(Int32 cursor) {
  mState->dropCursor = cursor;
  return true;
}
Bool GeUserArea::StartDrag(BaseContainer const&, Int32 type, void* object, Int32) { return RunDrag({type, object}); }

Bool GeDialog::GetDragPosition(BaseContainer const& msg, Int32* x, Int32* y) {
  // Both places are written in any case; the result says whether the message was about a drag at
  // all.
  ReadDragPlace(msg, *x, *y);
  return msg.GetId() == DragMessage;
}
