// How the host draws, catches and moves handles where an object leaves that to it.
#include "cinema/BaseDraw.h"
#include "cinema/BaseObject.h"
#include "cinema/GuiColors.h"
#include "cinema/ObjectData.h"

namespace {
constexpr Int32 bigGrip = 3, onCircle = 1, drawn = 1;

// The point of the handle's line or circle that is nearest to the mouse, in the object's space.
Vector FollowMouse(BaseView const& view, Matrix const& place, HandleInfo const& handle, Vector const& mouse) {
  if (handle.type != onCircle) {
    Vector const direction = place.TransformVector(handle.direction);
    return ~place * view.ProjectPointOnLine(place * handle.position, direction, mouse.x, mouse.y);
  }
  // Stretched groups slant the axis of the circle, so the plane comes from two lines in it.
  Vector const toHandle = handle.position - handle.center, across = Cross(handle.direction, toHandle);
  Vector const normal = Cross(place.TransformVector(toHandle), place.TransformVector(across));
  Int32 edgeOn = 0;
  Vector const point =
      view.ProjectPointOnPlane(place * handle.center, normal.GetNormalized(), mouse.x, mouse.y, &edgeOn);
  if (edgeOn) return handle.position;
  return handle.center + (~place * point - handle.center).GetNormalized() * handle.radius;
}
}

Int32 ObjectData::Draw(BaseObject* op, Int32 pass, BaseDraw* view, BaseDrawHelp*) {
  if (pass != DrawPass::Handles || !op || !view) return drawn;
  Int32 const hot = view->HotHandle(op);
  view->UseMatrix(op->GetMg());
  for (Int32 id = 0; id < GetHandleCount(op); ++id) {
    HandleInfo handle;
    GetHandle(op, id, handle);
    view->UsePen(GetViewColor(id == hot ? ViewColor::HighlightedHandle : ViewColor::Handle));
    view->DrawGrip(handle.position, bigGrip);
  }
  return drawn;
}

Int32 ObjectData::DetectHandle(BaseObject* op, BaseDraw* view, Int32 x, Int32 y, QUALIFIER) {
  if (!op || !view) return -1;
  Matrix const place = op->GetMg();
  for (Int32 id = 0; id < GetHandleCount(op); ++id) {
    HandleInfo handle;
    GetHandle(op, id, handle);
    if (view->IsNearPixel(place * handle.position, x, y)) return id;
  }
  return -1;
}

Bool ObjectData::MoveHandle(BaseObject* op, BaseObject*, Vector const& mouse, Int32 hit, QUALIFIER, BaseDraw* view) {
  if (!op || !view || hit < 0 || hit >= GetHandleCount(op)) return false;
  HandleInfo handle;
  GetHandle(op, hit, handle);
  SetHandle(op, hit, FollowMouse(*view, op->GetMg(), handle, mouse), handle);
  return true;
}
