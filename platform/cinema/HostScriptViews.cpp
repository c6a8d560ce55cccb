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

namespace {
constexpr Int32 leftButton = 1, wholeObject = -1, pickRadius = 5;

Bool IsOnScreen(BaseDraw const* view) { return Host::Get() && view && view->IsOpenView(GetActiveDocument()); }

// Asks the scene hooks in order until one answers true.
template<class F> Bool AskHooks(BaseDocument& document, F const& ask) {
  GeListNode* next = nullptr;
  for (GeListNode* hook = document.GetList(NodeType::SceneHook).GetFirst(); hook; hook = next) {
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

struct CaughtHandle {
  BaseObject* object = nullptr;
  Int32 handle = -1;
};
CaughtHandle CatchHandle(BaseDraw& view, Int32 x, Int32 y, QUALIFIER q) {
  AtomArray selected;
  view.GetDocument()->GetActiveObjects(selected);
  for (Int32 i = 0; i < selected.GetCount(); ++i) {
    auto* const object = static_cast<BaseObject*>(selected.At(i));
    auto* const data = object->GetNodeData<ObjectData>();
    Int32 const handle = data ? data->DetectHandle(object, &view, x, y, q) : -1;
    if (handle >= 0) return {object, handle};
  }
  return {};
}

BaseObject* FindObject(BaseDraw& view, Int32 x, Int32 y) {
  AtomArray hits;
  ViewportSelect::PickObject(&view, view.GetDocument(), x, y, pickRadius, 0, hits);
  return static_cast<BaseObject*>(hits.At(0));
}

// Where the user can catch a handle: one of the grips that the object draws.
std::optional<Vector> FindGrip(BaseDraw& view, BaseObject& object, Int32 handle, QUALIFIER q) {
  view.Redraw();
  for (DrawRecord const& record : view.GetRecords()) {
    if (record.kind != DrawKind::Grip || record.owner != &object) continue;
    Vector const place = view.WorldToScreen(record.points.front());
    Int32 const x = Int32(std::lround(place.x)), y = Int32(std::lround(place.y));
    if (object.GetNodeData<ObjectData>()->DetectHandle(&object, &view, x, y, q) == handle) return place;
  }
  return std::nullopt;
}

// From the press of the button to its release: one undo step, and a turn of the main loop after every move.
class ViewDrag {
 public:
  ViewDrag(BaseDocument& document, BaseObject& dragged, EXECUTIONFLAGS flags) {
    mDocument.SetLink(&document);
    mDragged.SetLink(&dragged);
    document.StartUndo();
    document.AddUndo(UNDOTYPE::CHANGE_SMALL, &dragged);
    document.SetInteraction(flags);
  }
  ViewDrag(ViewDrag const&) = delete;
  ~ViewDrag() {
    if (auto* const document = static_cast<BaseDocument*>(mDocument.ForceGetLink())) {
      document->SetInteraction({});
      document->EndUndo();
    }
    Turn();
  }

  // False: the object or its document went away in this turn.
  Bool Turn() {
    EventAdd();
    Host::Get()->Pump();
    BaseList2D* const document = mDocument.ForceGetLink();
    return document && document == GetActiveDocument() && mDragged.GetLink(GetActiveDocument());
  }

 private:
  BaseLink mDocument, mDragged;
};

// A part of the way from one place to another; turns take the shorter side.
Matrix Between(Matrix const& from, Matrix const& to, Float part) {
  Vector const start = MatrixToHPB(from), end = MatrixToHPB(to);
  auto const turn = [part](Float a, Float b) { return a + std::remainder(b - a, 2 * std::numbers::pi) * part; };
  Matrix result = HPBToMatrix({turn(start.x, end.x), turn(start.y, end.y), turn(start.z, end.z)});
  result.offset = from.offset + (to.offset - from.offset) * part;
  return result;
}
}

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
  mCursor = shown.GetInt32(1, Cursor::Arrow);
  CaughtHandle const caught = CatchHandle(*view, x, y, {});
  view->SetPointer(caught.object ? caught.object : FindObject(*view, x, y), caught.handle);
}

void HostScript::Pick(BaseDocument* doc, const AtomArray& objects) {
  for (Int32 i = 0; i < objects.GetCount(); ++i) doc->Pick(static_cast<BaseObject*>(objects.At(i)));
}
void HostScript::CancelPick(BaseDocument* doc) { doc->StopPickSession(true); }

Int32 HostScript::GetCursor() { return mCursor; }

Bool HostScript::DragHandle(BaseObject* op, Int32 handle, std::vector<MouseStep> steps) {
  BaseDocument* const document = GetActiveDocument();
  BaseDraw* const view = document ? document->GetActiveView() : nullptr;
  if (!IsOnScreen(view) || !op || op->GetDocument() != document || !op->HasBits(NodeBit::Selected)) return false;
  if (steps.empty()) return false;
  std::optional<Vector> const caught = handle == wholeObject ? view->WorldToScreen(op->GetMg().offset)
                                                             : FindGrip(*view, *op, handle, steps.front().qualifier);
  if (!caught) return false;

  NodeCore::Owned const before(static_cast<BaseList2D*>(op->GetClone(COPYFLAGS::NoChildren)));
  ViewDrag drag(*document, *op, EXECUTIONFLAGS::Drag);
  view->SetPointer(op, handle);
  Vector mouse(caught->x, caught->y, 0);
  for (MouseStep const& step : steps) {
    mouse += Vector(step.dx, step.dy, 0);
    if (handle == wholeObject) {
      Matrix place = op->GetMg();
      place.offset = view->ScreenToWorld(mouse.x, mouse.y, caught->z);
      op->SetMg(place);
    } else {
      op->GetNodeData<ObjectData>()->MoveHandle(op, static_cast<BaseObject*>(before.get()), mouse, handle,
                                                step.qualifier, view);
    }
    if (!drag.Turn()) return false;
  }
  return true;
}

Bool HostScript::MoveCamera(BaseDraw* view, const Matrix& target, Int32 steps) {
  if (!IsOnScreen(view) || steps < 1) return false;
  BaseDocument* const document = view->GetDocument();
  BaseObject* camera = view->GetSceneCamera(document);
  if (!camera) camera = view->GetEditorCamera();
  Matrix const start = camera->GetMg();
  ViewDrag drag(*document, *camera, EXECUTIONFLAGS::Move);
  for (Int32 i = 1; i <= steps; ++i) {
    camera->SetMg(i < steps ? Between(start, target, Float(i) / steps) : target);
    if (!drag.Turn()) return false;
  }
  return true;
}
