// What is drawn in views: the redraw, and what the drawing calls note down.
#include <numbers>

#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseDraw.h"
#include "cinema/BaseObject.h"
#include "cinema/MainLoop.h"
#include "cinema/NodeTypes.h"
#include "cinema/ObjectData.h"
#include "cinema/SceneHookData.h"
#include "cinema/src/NodeCore.h"
#include "cinema/src/gui/desk/Desk.h"
#include "cinema/src/views/ShadedView.h"
#include "cinema/src/views/ViewScene.h"

// Lets objects and scene hooks draw themselves and keeps what they draw as records until the next
// redraw. Before each Draw, Begin sets the owner, pass, matrix, pen and point size, and the
// drawing calls copy from these into the records. Points pass through the matrix when they are
// noted, so later matrix changes do not move them. The picture is painted from the records when
// GetImage asks for it, and each new record discards the one painted before.
BaseDraw::BaseDraw() = default;
BaseDraw::~BaseDraw() = default;

// The redraw
void BaseDraw::Redraw() {
  BaseDocument* const document = GetDocument();
  // A nested redraw would clear mRecords while the outer walk is still filling it.
  if (!document || mIsDrawing) return;  // what draws may ask for a redraw
  // Its destructor runs on every way out, exceptions included, so the flag cannot stay set and
  // block later redraws. Begin with null keeps records made afterwards from carrying the last hook
  // as owner.
  struct Restore {
    BaseDraw& view;
    ~Restore() {
      view.Begin(nullptr, DrawPass::Object);
      view.mIsDrawing = false;
    }
  } const restore{*this};
  mIsDrawing = true;
  mRecords.clear();
  // Record discards the picture too, but when nothing is drawn it is not called, and the old
  // picture would stay.
  mImage.reset();

  VisitDrawnObjects(*document, [this, document](BaseObject& object) {
    auto* const data = object.GetNodeData<ObjectData>();
    BaseDrawHelp help(*this, document, &object);
    // Both passes of one object come before the next object. A selected object is drawn twice, any
    // other one once, without its handles.
    for (Int32 const pass : {DrawPass::Object, DrawPass::Handles}) {
      if (pass == DrawPass::Handles && !object.HasBits(NodeBit::Selected)) continue;
      Begin(&object, pass);
      data->Draw(&object, pass, this, &help);
    }
  });

  // Hooks share a help without an object: its matrix is the unit matrix, and it is neither
  // selected nor hovered.
  BaseDrawHelp help(*this, document, nullptr);
  GeListNode* next = nullptr;
  for (GeListNode* hook = document->GetList(NodeType::SceneHook).GetFirst(); hook; hook = next) {
    // Read before Draw, so that a hook may leave the list while it draws.
    next = hook->GetNext();
    auto* const data = hook->GetNodeData<SceneHookData>();
    if (!data) continue;
    Begin(static_cast<BaseList2D*>(hook), DrawPass::Handles);
    data->Draw(static_cast<BaseList2D*>(hook), document, this, &help, nullptr, DrawPass::Handles);
  }
  // Comes last, so that its record follows those of all objects and hooks.
  if (mRendered) DrawRendered();
}

void BaseDraw::DrawRendered() {
  Begin(nullptr, DrawPass::Handles);
  Float const width = mRendered->GetWidth(), height = mRendered->GetHeight();
  Vector const corners[] = {{}, {width, 0, 0}, {width, height, 0}, {0, height, 0}};
  Vector const uvs[] = {{}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}};
  constexpr Int32 opaque = 10;
  DrawTexture(mRendered.get(), corners, nullptr, nullptr, uvs, 4, opaque, 0);
}

void BaseDraw::ShowRendered(BaseBitmap const* picture) {
  // The copy is made before reset frees the former picture. The redraw that follows notes it as a
  // texture record.
  mRendered.reset(picture ? picture->GetClonePart(0, 0, picture->GetWidth(), picture->GetHeight()) : nullptr);
  DrawViews(0, this);
}

void BaseDraw::Begin(BaseList2D* owner, Int32 pass) {
  mOwner = owner;
  mPass = pass;
  mMatrix = Matrix();
  mPen = Vector(1, 1, 1);
  mPointSize = 1;
}

// Drawing calls
DrawRecord& BaseDraw::Record(DrawKind kind, std::vector<Vector> points) {
  mImage.reset();
  // The reference returned leads into mRecords and holds only until the next record is added,
  // which may move them all. Size stays 1 unless the caller sets it.
  DrawRecord& record = mRecords.emplace_back();
  record.kind = kind;
  record.pass = mPass;
  record.owner = mOwner;
  record.points = std::move(points);
  record.color = mPen;
  return record;
}

// Replaces the current matrix and does not multiply onto it.
void BaseDraw::UseMatrix(Matrix const& m) { mMatrix = m; }
void BaseDraw::UsePen(Vector const& color, Int32) { mPen = color; }
void BaseDraw::UsePointSize(Float size) { mPointSize = size; }

void BaseDraw::DrawLine(Vector const& a, Vector const& b, Int32) { Record(DrawKind::Line, {mMatrix * a, mMatrix * b}); }

void BaseDraw::DrawArcLine(Vector const& center, Float radius, Float from, Float to, Int32 segments) {
  // Zero segments would divide by zero below.
  if (segments < 1) return;
  std::vector<Vector> points;
  // Both ends are included, so there is one point more than segments: from 0 to pi in 4 segments
  // gives 5 points, 45 degrees apart.
  for (Int32 i = 0; i <= segments; ++i) {
    Float const angle = from + (to - from) * i / segments;
    points.push_back(mMatrix * (center + Vector(std::cos(angle), std::sin(angle), 0) * radius));
  }
  Record(DrawKind::Line, std::move(points));
}

void BaseDraw::DrawCircle(Matrix const& m) {
  constexpr Int32 segments = 64;
  Matrix const outer = mMatrix;
  // Points go through m first, then through the matrix in use, which is put back afterwards for
  // the caller's next calls.
  mMatrix = outer * m;
  DrawArcLine({}, 1, 0, 2 * std::numbers::pi, segments);
  mMatrix = outer;
}

void BaseDraw::DrawGrip(Vector const& p, Int32 type, Int32) {
  constexpr Int32 bigGrip = 3;
  Record(DrawKind::Grip, {mMatrix * p}).size = type == bigGrip ? 8 : 5;
}

void BaseDraw::DrawPoints(Int32 count, maxon::Vec3<Float32> const* points, Float32 const* colors,
                          maxon::Vec3<Float32> const*) {
  if (!points || count < 1) return;
  std::vector<Vector> places;
  for (Int32 i = 0; i < count; ++i) places.push_back(mMatrix * Vector(points[i]));
  DrawRecord& record = Record(DrawKind::Points, std::move(places));
  record.size = mPointSize;
  // Without colours the list stays empty and the record has just the pen's colour. Point 2 takes
  // floats 6, 7 and 8.
  for (Int32 i = 0; colors && i < count; ++i)
    record.colors.emplace_back(colors[3 * i], colors[3 * i + 1], colors[3 * i + 2]);
}

void BaseDraw::DrawTexture(BaseBitmap const* bmp, Vector const* points, Vector const* colors, Vector const*,
                           Vector const* uvs, Int32 count, Int32 alpha, Int32) {
  constexpr Int32 corners = 4, alphaOfBitmap = 12;
  if (!bmp || !points || !uvs || count != corners) return;
  // The record owns a copy, since the caller may change or free its bitmap before the picture is
  // painted. A failed copy returns before Record, so no record lacks its texture.
  std::shared_ptr<BaseBitmap> texture(bmp->GetClonePart(0, 0, bmp->GetWidth(), bmp->GetHeight()));
  if (!texture) return;
  // These points are pixels of the view, so the matrix is not applied.
  DrawRecord& record = Record(DrawKind::Texture, {points, points + corners});
  record.uvs.assign(uvs, uvs + corners);
  if (colors) record.colors.assign(colors, colors + corners);
  record.texture = std::move(texture);
  record.hasAlpha = alpha == alphaOfBitmap;
}

// The pointer
void BaseDraw::SetPointer(BaseObject* object, Int32 handle) {
  // Mouse moves within the same handle end here and cause no update of the interface.
  if (mPointedObject.ForceGetLink() == object && mPointedHandle == handle) return;
  mPointedObject.SetLink(object);
  mPointedHandle = handle;
  GeUpdateUI();
}
Bool BaseDraw::IsPointedAt(BaseObject const* op) const { return op && mPointedObject.ForceGetLink() == op; }
Int32 BaseDraw::HotHandle(BaseObject const* op) const { return IsPointedAt(op) ? mPointedHandle : -1; }

Bool BaseDraw::IsNearPixel(Vector const& p, Int32 x, Int32 y, Int32 range) const {
  Projection const view = GetProjection();
  Vector const place = view.ToScreen(p);
  // In perspective, a point behind the camera could still project close to the pixel, so depth is
  // tested too. The range is inclusive: 6 pixels across and 8 down is a distance of 10, which is
  // near by default.
  return !view.IsBehind(place.z) && std::hypot(place.x - x, place.y - y) <= range;
}

// What the user sees
std::vector<DrawRecord> const& BaseDraw::GetRecords() const { return mRecords; }
BaseBitmap* BaseDraw::GetImage() {
  // The shaded surfaces outlive single pictures, while mImage is painted again after each redraw
  // or new record.
  if (!mSurfaces) mSurfaces = std::make_unique<ShadedView>();
  if (!mImage) mImage.reset(PaintView(*this, *mSurfaces));
  return mImage.get();
}

BaseDrawHelp::BaseDrawHelp(BaseDraw& view, BaseDocument* document, BaseObject* object)
    : mView(view), mDocument(document), mObject(object) {}
BaseObject* BaseDrawHelp::DrawnObject() const { return mObject; }
Matrix BaseDrawHelp::GlobalMatrix() const { return mObject ? mObject->GetMg() : Matrix(); }
BaseDocument* BaseDrawHelp::DrawnDocument() const { return mDocument; }
Bool BaseDrawHelp::IsSelected() const { return mObject && mObject->HasBits(NodeBit::Selected); }
Bool BaseDrawHelp::IsHovered() const { return mView.IsPointedAt(mObject); }

void DrawViews(Int32, BaseDraw* bd) {
  if (bd) {
    bd->Redraw();
    return Desk::RefreshView();
  }
  BaseDocument const* const document = GetActiveDocument();
  for (Int32 i = 0; document && i < document->GetViewCount(); ++i)
    if (BaseDraw* const view = document->GetView(i); view->IsOpenView(document)) view->Redraw();
}
