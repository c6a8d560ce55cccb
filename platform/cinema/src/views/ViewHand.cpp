/*
 * Finds what lies under the mouse and lets it follow. CatchHandle and FindObject say what a press
 * hits; an ObjectDrag then moves it, and the ViewDrag inside keeps undo and the document's
 * interaction state open until it is destroyed. Objects, documents and views are held by links,
 * since they may go away during a drag.
 */
#include "cinema/src/views/ViewHand.h"

#include "cinema/Animation.h"
#include "cinema/AtomArray.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseObject.h"
#include "cinema/ObjectData.h"

CaughtHandle CatchHandle(BaseDraw& view, Int32 x, Int32 y, QUALIFIER q) {
  AtomArray selected;
  view.GetDocument()->GetActiveObjects(selected);
  // The first selected object that reports a handle wins, whatever its depth.
  for (Int32 i = 0; i < selected.GetCount(); ++i) {
    auto* const object = static_cast<BaseObject*>(selected.At(i));
    auto* const data = object->GetNodeData<ObjectData>();
    Int32 const handle = data ? data->DetectHandle(object, &view, x, y, q) : -1;
    if (handle >= 0) return {object, handle};
  }
  return {};
}

BaseObject* FindObject(BaseDraw& view, Int32 x, Int32 y) {
  constexpr Int32 PickRadius = 5;
  AtomArray hits;
  ViewportSelect::PickObject(&view, view.GetDocument(), x, y, PickRadius, 0, hits);
  // PickObject sorts its hits by depth, so the first is the front-most.
  return static_cast<BaseObject*>(hits.At(0));
}

ViewDrag::ViewDrag(BaseDocument& document, BaseObject& dragged, EXECUTIONFLAGS flags, Bool canUndo)
    : mCanUndo(canUndo) {
  mDocument.SetLink(&document);
  mDragged.SetLink(&dragged);
  if (mCanUndo) document.StartUndo();
  // Recorded before anything changes, so that undo leads back to the state at the press.
  if (mCanUndo) document.AddUndo(UNDOTYPE::CHANGE_SMALL, &dragged);
  document.SetInteraction(flags);
}

ViewDrag::~ViewDrag() {
  if (auto* const document = static_cast<BaseDocument*>(mDocument.ForceGetLink())) {
    document->SetInteraction({});
    if (mCanUndo) document->EndUndo();
  }
  EventAdd();
}

BaseObject* ViewDrag::GetDragged() const {
  BaseDocument* const document = GetActiveDocument();
  // A drag ends its effect once another document is active.
  if (!document || mDocument.ForceGetLink() != document) return nullptr;
  return static_cast<BaseObject*>(mDragged.GetLink(document));
}

ObjectDrag::ObjectDrag(BaseDraw& view, BaseObject& object, Int32 handle, Vector const& caught)
    : mHandle(handle),
      mBefore(static_cast<BaseObject*>(object.GetClone(COPYFLAGS::NoChildren))),
      mMouse(caught),
      mDrag(*view.GetDocument(), object, EXECUTIONFLAGS::Drag) {
  mView.SetLink(&view);
  view.SetPointer(&object, handle);
}
ObjectDrag::~ObjectDrag() { BaseList2D::Free(mBefore); }

Bool ObjectDrag::Move(Float dx, Float dy, QUALIFIER q) {
  BaseObject* const object = mDrag.GetDragged();
  auto* const view = static_cast<BaseDraw*>(mView.ForceGetLink());
  if (!object || !view) return false;
  // The steps are added up here; z keeps the depth at which the object was caught.
  mMouse += Vector(dx, dy, 0);
  if (mHandle == WholeObject) {
    Matrix place = object->GetMg();
    // Only the offset is replaced, so rotation and scale stay.
    place.offset = view->ScreenToWorld(mMouse.x, mMouse.y, mMouse.z);
    object->SetMg(place);
    constexpr Int32 Position = 903;
    KeepAsKeys(*object, Position, object->GetDocument()->GetTime());
  } else {
    // The handle gets the whole way from the untouched clone, so rounding does not add up over
    // many steps.
    object->GetNodeData<ObjectData>()->MoveHandle(object, mBefore, Vector(mMouse.x, mMouse.y, 0), mHandle, q, view);
  }
  EventAdd();
  return true;
}
