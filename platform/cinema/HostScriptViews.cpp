// What the user does in views: clicks, and drags of handles, objects and the camera.
#include <numbers>
#include <optional>

#include "cinema/AtomArray.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseObject.h"
#include "cinema/Host.h"
#include "cinema/HostScript.h"
#include "cinema/NodeTypes.h"
#include "cinema/ObjectData.h"
#include "cinema/SceneHookData.h"
#include "cinema/src/NodeCore.h"
#include "cinema/src/views/ViewHand.h"

namespace {
constexpr Int32 leftButton = 1;

// The tests run from left to right, so a null view is turned away before it is used.
Bool IsOnScreen(BaseDraw const* view) { return Host::Get() && view && view->IsOpenView(GetActiveDocument()); }

// Asks the scene hooks in order until one answers true.
template<class F> Bool AskHooks(BaseDocument& document, F const& ask) {
  GeListNode* next = nullptr;
  for (GeListNode* hook = document.GetList(NodeType::SceneHook).GetFirst(); hook; hook = next) {
    // Read before the hook is asked, so that the walk can go on even if the hook leaves the list
    // while it answers.
    next = hook->GetNext();
    auto* const data = hook->GetNodeData<SceneHookData>();
    if (data && ask(static_cast<BaseList2D*>(hook), *data)) return true;
  }
  return false;
}

BaseContainer MouseMessage(Int32 x, Int32 y, Int32 channel, QUALIFIER q, Bool twice) {
  BaseContainer message;
  message.SetInt32(FourCC("ipdv"), FourCC("mous"));
  message.SetInt32(FourCC("ipca"), channel);
  message.SetInt32(FourCC("ipva"), 1);
  message.SetInt32(FourCC("ipvx"), x);
  message.SetInt32(FourCC("ipvy"), y);
  message.SetInt32(FourCC("ipqa"), Int32(q));
  message.SetBool(FourCC("ipdb"), twice);
  return message;
}

// Where the user can catch a handle: one of the grips that the object draws.
std::optional<Vector> FindGrip(BaseDraw& view, BaseObject& object, Int32 handle, QUALIFIER q) {
  // The grips are looked up in the records of a drawing, so the view is drawn anew to have them
  // match the present scene.
  view.Redraw();
  for (DrawRecord const& record : view.GetRecords()) {
    if (record.kind != DrawKind::Grip || record.owner != &object) continue;
    Vector const place = view.WorldToScreen(record.points.front());
    // DetectHandle takes whole pixels, so a grip at 10.6 is probed at 11. The place returned keeps
    // its fraction.
    Int32 const x = Int32(std::lround(place.x)), y = Int32(std::lround(place.y));
    // The object itself says which handle lies at this spot. A grip that is covered by another
    // handle answers with the wrong number and is passed over.
    if (object.GetNodeData<ObjectData>()->DetectHandle(&object, &view, x, y, q) == handle) return place;
  }
  return std::nullopt;
}

// A part of the way from one place to another; turns take the shorter side.
Matrix Between(Matrix const& from, Matrix const& to, Float part) {
  Vector const start = MatrixToHPB(from), end = MatrixToHPB(to);
  // The remainder brings the difference into half a turn either way. In degrees, from 350 to 10 is
  // -340, which becomes 20, so half the way is 360 and not 180.
  auto const turn = [part](Float a, Float b) { return a + std::remainder(b - a, 2 * std::numbers::pi) * part; };
  Matrix result = HPBToMatrix({turn(start.x, end.x), turn(start.y, end.y), turn(start.z, end.z)});
  result.offset = from.offset + (to.offset - from.offset) * part;
  return result;
}
}

// Offers the click in a fixed order: scene hooks, a running pick, a handle under the mouse, and
// last the selection. Whoever takes it ends the click, so picking an object or touching a handle
// leaves the selection alone.
void HostScript::Click(BaseDraw* view, Int32 x, Int32 y, Int32 channel, QUALIFIER q, Bool twice) {
  if (!IsOnScreen(view)) return;
  BaseDocument* const document = view->GetDocument();
  view->Activate();
  BaseContainer const message = MouseMessage(x, y, channel, q, twice);
  Bool const isTaken = AskHooks(*document, [&](BaseList2D* hook, SceneHookData& data) {
    return data.MouseInput(hook, document, view, nullptr, message);
  });
  if (isTaken || channel != leftButton) return;

  BaseObject* const object = FindObject(*view, x, y);
  if (document->Pick(object) || CatchHandle(*view, x, y, q).object) return;
  enum SelectionMode { Only, Also, Not };
  // Shift is tested first, so Shift and Ctrl together add to the selection.
  document->SetSelection(object, Has(q, QUALIFIER::Shift) ? Also : Has(q, QUALIFIER::Ctrl) ? Not : Only);
  EventAdd();
}

void HostScript::Hover(BaseDraw* view, Int32 x, Int32 y) {
  if (!IsOnScreen(view)) return;
  BaseDocument* const document = view->GetDocument();
  BaseContainer shown;
  AskHooks(*document, [&](BaseList2D* hook, SceneHookData& data) {
    return data.GetCursorInfo(hook, document, view, x, y, shown);
  });
  // The arrow stays if no hook has filled in entry 1.
  mCursor = shown.GetInt32(1, Cursor::Arrow);
  CaughtHandle const caught = CatchHandle(*view, x, y, {});
  // An object whose handle is caught goes before the object that lies under the mouse.
  view->SetPointer(caught.object ? caught.object : FindObject(*view, x, y), caught.handle);
}

void HostScript::Pick(BaseDocument* doc, AtomArray const& objects) {
  for (Int32 i = 0; i < objects.GetCount(); ++i) doc->Pick(static_cast<BaseObject*>(objects.At(i)));
}
void HostScript::CancelPick(BaseDocument* doc) { doc->StopPickSession(true); }

Int32 HostScript::GetCursor() { return mCursor; }

// Drags a handle of a selected object in the active view. False if the object is not in the active
// document or not selected, if there are no steps, if no grip answers to the handle, or if the
// drag ends early.
Bool HostScript::DragHandle(BaseObject* op, Int32 handle, std::vector<MouseStep> steps) {
  BaseDocument* const document = GetActiveDocument();
  BaseDraw* const view = document ? document->GetActiveView() : nullptr;
  if (!IsOnScreen(view) || !op || op->GetDocument() != document || !op->HasBits(NodeBit::Selected)) return false;
  if (steps.empty()) return false;
  std::optional<Vector> const caught = handle == ObjectDrag::WholeObject
                                           ? view->WorldToScreen(op->GetMg().offset)
                                           : FindGrip(*view, *op, handle, steps.front().qualifier);
  if (!caught) return false;

  // Every move is a turn of the main loop, and so is the release.
  Bool isThere = true;
  {
    // The inner block ends the drag before the last Pump, which gives the release its own turn:
    // three moves make four turns.
    ObjectDrag drag(*view, *op, handle, *caught);
    for (MouseStep const& step : steps) {
      if (!(isThere = isThere && drag.Move(step.dx, step.dy, step.qualifier))) break;
      Host::Get()->Pump();
      // Asked again after the main loop has run, because that turn may have removed what is being
      // dragged.
      isThere = drag.IsThere();
    }
  }
  Host::Get()->Pump();
  return isThere;
}

Bool HostScript::MoveCamera(BaseDraw* view, Matrix const& target, Int32 steps) {
  if (!IsOnScreen(view) || steps < 1) return false;
  BaseDocument* const document = view->GetDocument();
  BaseObject* camera = view->GetSceneCamera(document);
  // A view that looks through no camera of the scene moves its editor camera.
  if (!camera) camera = view->GetEditorCamera();
  Matrix const start = camera->GetMg();
  Bool isThere = true;
  {
    ViewDrag drag(*document, *camera, EXECUTIONFLAGS::Move);
    for (Int32 i = 1; i <= steps && isThere; ++i) {
      // The last step sets the target itself, so no rounding is left over. With 4 steps the parts
      // are 0.25, 0.5 and 0.75, then the target.
      camera->SetMg(i < steps ? Between(start, target, Float(i) / steps) : target);
      EventAdd();
      Host::Get()->Pump();
      isThere = drag.GetDragged();
    }
  }
  Host::Get()->Pump();
  return isThere;
}
