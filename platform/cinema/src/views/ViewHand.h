#pragma once

#include "cinema/BaseDraw.h"
#include "cinema/Execution.h"
#include "cinema/GuiTypes.h"

// What a hand does in views, that of the person or that of the script. Main thread.

struct CaughtHandle {
  BaseObject* object = nullptr;
  Int32 handle = -1;
};
CaughtHandle CatchHandle(BaseDraw& view, Int32 x, Int32 y,
                         QUALIFIER q);                     // of selected objects only
BaseObject* FindObject(BaseDraw& view, Int32 x, Int32 y);  // null: nothing there

// What lasts from the press of the button to its release: one undo step of what is dragged.
class ViewDrag {
 public:
  // Who looks around edits nothing: editor cameras need no undo.
  ViewDrag(BaseDocument& document, BaseObject& dragged, EXECUTIONFLAGS flags, Bool canUndo = true);
  ViewDrag(ViewDrag const&) = delete;
  ~ViewDrag();
  BaseObject* GetDragged() const;  // null: it or its document went away

 private:
  BaseLink mDocument, mDragged;
  Bool const mCanUndo;
};

// An object, or one of its handles, that follows the mouse.
class ObjectDrag {
 public:
  static constexpr Int32 WholeObject = -1;
  ObjectDrag(BaseDraw& view, BaseObject& object, Int32 handle,
             Vector const& caught);  // pixels and depth
  ObjectDrag(ObjectDrag const&) = delete;
  ~ObjectDrag();
  Bool Move(Float dx, Float dy, QUALIFIER q);  // pixels since the last call
  Bool IsThere() const { return mDrag.GetDragged(); }

 private:
  BaseLink mView;
  Int32 const mHandle;
  BaseObject* mBefore;  // as it was caught
  Vector mMouse;
  ViewDrag mDrag;
};
