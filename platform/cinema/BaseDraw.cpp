// Cameras, frames and projection of views. What they draw has its own source.
#include "cinema/BaseDraw.h"

#include <cmath>
#include <numbers>
#include <utility>

#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseObject.h"
#include "cinema/MainLoop.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "cinema/src/NodeCore.h"

namespace {
namespace CameraId {
// Entries of the camera's container that GetProjection reads. A camera without them counts as
// perspective, with zoom 1, an angle of 0.927 radians and no film offset.
constexpr Int32 Zoom = 1000, Kind = 1001, FieldOfView = 1008, FilmOffsetX = 1118, FilmOffsetY = 1119;
}
constexpr Int32 firstAxisView = 2, lastAxisView = 7;

// Axis views look along: +x, -x, +z, -z, -y (top), +y (bottom).
Matrix AxisView(Int32 kind) {
  // The kind must lie within 2 to 7, since the index isn't checked here. Each row holds offset, x,
  // y and z axis: kind 2 looks along world +x, so its z axis is x and the right side of the
  // picture is -z.
  constexpr Vector x(1, 0, 0), y(0, 1, 0), z(0, 0, 1);
  Matrix const views[] = {{{}, -z, y, x},  {{}, z, y, -x}, {{}, x, y, z},
                          {{}, -x, y, -z}, {{}, x, z, -y}, {{}, x, -z, y}};
  return views[kind - firstAxisView];
}
}

BaseView::BaseView() { mCameras.SetParent(this); }

BaseDraw* BaseDraw::Alloc() {
  auto* view = static_cast<BaseDraw*>(BaseList2D::Alloc(NodeType::View));
  auto* camera = view ? BaseObject::Alloc(Ocamera) : nullptr;
  if (!camera) {
    // A view without its editor camera isn't handed out.
    BaseList2D::Free(view);
    return nullptr;
  }
  view->SetName("Perspective");
  Vector const from(300, 300, -800), forward = (-from).GetNormalized();
  camera->SetName("Editor Camera");
  camera->SetAbsPos(from);
  // Turns the z axis towards the origin: from (300, 300, -800) this gives a heading of about 20.6
  // degrees and a pitch of about -19.3.
  camera->SetAbsRot({std::atan2(-forward.x, forward.z), std::asin(forward.y), 0});
  view->mCameras.InsertLast(camera);
  return view;
}

BaseObject* BaseDraw::GetEditorCamera() const { return static_cast<BaseObject*>(mCameras.GetFirst()); }
BaseObject* BaseDraw::GetSceneCamera(BaseDocument const* document) const {
  return static_cast<BaseObject*>(mSceneCamera.GetLink(document, Ocamera));
}
// The view's own camera is stored as an empty link, the same as null. GetSceneCamera then returns
// null and GetProjection falls back to the editor camera.
void BaseDraw::UseCamera(BaseObject* camera) { mSceneCamera.SetLink(camera == GetEditorCamera() ? nullptr : camera); }
// When the entry is absent the result is false and `value` has still been overwritten, with an
// empty one.
Bool BaseDraw::GetParameterData(Int32 id, GeData& value) const {
  value = const_cast<BaseDraw*>(this)->GetDataInstance()->GetData(id);
  return value.GetType() != DataType::None;
}

// Roles and size
Bool BaseDraw::IsOpenView(BaseDocument const* document) const { return mOpen && GetDocument() == document; }
// The view stays in the document's list. It is marked closed first, so the search for an heir
// passes over it.
void BaseDraw::CloseView() {
  mOpen = false;
  BaseDocument* const document = GetDocument();
  if (!document) return;
  BaseDraw* heir = nullptr;
  for (Int32 i = 0; !heir && i < document->GetViewCount(); ++i)
    if (document->GetView(i)->mOpen) heir = document->GetView(i);
  // Without another open view the roles stay where they are.
  if (!heir) return;
  // The getters fall back to the first view, so a role held only by default is handed on too: with
  // views 0 and 1 open and no links set, closing 0 gives both roles to 1.
  if (document->GetActiveView() == this) heir->Activate();
  if (document->GetRenderBaseDraw() == this) heir->UseForRendering();
}
void BaseDraw::Activate() {
  if (BaseDocument* const document = GetDocument()) document->mActiveView.SetLink(this);
}
void BaseDraw::UseForRendering() {
  if (BaseDocument* const document = GetDocument()) document->mRenderView.SetLink(this);
}
// At least 1 by 1, so the frame is never empty. The rendered picture is dropped, as it belongs to
// the old size.
void BaseDraw::Resize(Int32 width, Int32 height) {
  mWidth = std::max(1, width);
  mHeight = std::max(1, height);
  mRendered.reset();
  GeUpdateUI();
}
void BaseDraw::SetPixelRatio(Float ratio) {
  // exchange stores the new ratio and returns the old one, so the image is dropped only on a real
  // change.
  if (ratio != std::exchange(mPixelRatio, ratio)) mImage.reset();
}
BaseView::Projection BaseDraw::GetImageProjection(Int32& width, Int32& height) const {
  Int32 right, bottom;
  GetFrameScreen(nullptr, nullptr, &right, &bottom);
  // The frame's corners are inclusive, hence + 1: a right edge of 799 at ratio 1.5 gives 1200
  // pixels. Scale and centre grow by the same ratio, so a point at (400, 300) lands at (600, 450).
  width = Int32(std::lround((right + 1) * mPixelRatio));
  height = Int32(std::lround((bottom + 1) * mPixelRatio));
  Projection projection = GetProjection();
  projection.pixelsPerUnit *= mPixelRatio;
  projection.centreX *= mPixelRatio, projection.centreY *= mPixelRatio;
  return projection;
}

// Frames
void BaseView::SetRenderFrame(Int32 width, Int32 height) {
  mRenderWidth = width;
  mRenderHeight = height;
  // Width 0 ends the render frame and takes its safe frame along, so the next render doesn't
  // inherit it.
  if (width == 0) SetRenderSafeFrame(0, 0);
}
void BaseView::SetRenderSafeFrame(Int32 width, Int32 height) {
  mRenderSafeWidth = width;
  mRenderSafeHeight = height;
}
void BaseView::FrameRect(Int32* left, Int32* top, Int32* right, Int32* bottom) const {
  // The render size counts only when both sides are positive, else the view's own. Right and
  // bottom are the last pixels inside, and null pointers are skipped.
  Bool const rendering = mRenderWidth > 0 && mRenderHeight > 0;
  if (left) *left = 0;
  if (top) *top = 0;
  if (right) *right = (rendering ? mRenderWidth : mWidth) - 1;
  if (bottom) *bottom = (rendering ? mRenderHeight : mHeight) - 1;
}
void BaseDraw::GetFrameScreen(Int32* left, Int32* top, Int32* right, Int32* bottom) const {
  FrameRect(left, top, right, bottom);
}

void BaseView::SafeFrameRect(Int32* left, Int32* top, Int32* right, Int32* bottom) const {
  Int32 l, t, r, b;
  FrameRect(&l, &t, &r, &b);
  Int32 const w = r - l + 1, h = b - t + 1;
  Int32 safeWidth = w, safeHeight = h;
  BaseDocument const* document = GetDocument();
  if (mRenderWidth > 0) {
    if (mRenderSafeWidth > 0) safeWidth = std::min(mRenderSafeWidth, w);
    if (mRenderSafeHeight > 0) safeHeight = std::min(mRenderSafeHeight, h);
  } else if (RenderData* settings = document ? document->GetActiveRenderData() : nullptr) {
    Float const width = settings->GetDataInstance()->GetFloat(5008);
    Float const height = settings->GetDataInstance()->GetFloat(5009);
    if (width > 0 && height > 0) {
      // Fits the picture's proportions into the frame; the side that would stick out is clamped.
      // For 1920 by 1080 in 800 by 600, the width of 1067 becomes 800 and the height 450, centred
      // from row 75 to 524.
      safeWidth = std::clamp(Int32(std::lround(h * width / height)), 1, w);
      safeHeight = std::clamp(Int32(std::lround(w * height / width)), 1, h);
    }
  }
  l += (w - safeWidth) / 2, t += (h - safeHeight) / 2;
  r = l + safeWidth - 1, b = t + safeHeight - 1;
  if (left) *left = l;
  if (top) *top = t;
  if (right) *right = r;
  if (bottom) *bottom = b;
}

// Projection
BaseView::Projection BaseView::GetProjection() const {
  BaseDocument const* document = GetDocument();
  auto* camera = static_cast<BaseObject*>(mSceneCamera.GetLink(document, Ocamera));
  if (!camera) camera = static_cast<BaseObject*>(mCameras.GetFirst());
  Int32 left, top, right, bottom;
  SafeFrameRect(&left, &top, &right, &bottom);  // the angle spans its width
  Float const width = right - left + 1, height = bottom - top + 1;
  // Without any camera the result is a parallel projection centred in the frame, so callers need
  // no special case.
  if (!camera) return {{}, {}, width, true, left + width / 2, top + height / 2};

  BaseContainer const& data = *camera->GetDataInstance();
  Int32 const kind = data.GetInt32(CameraId::Kind);
  Projection projection;
  Matrix const m = camera->GetMg();  // a camera's own size changes no picture
  projection.camera = {m.offset, m.xAxis.GetNormalized(), m.yAxis.GetNormalized(), m.zAxis.GetNormalized()};
  if (kind >= firstAxisView && kind <= lastAxisView) {
    Vector const offset = projection.camera.offset;
    // Axis views replace the camera's axes but keep its position.
    projection.camera = AxisView(kind);
    projection.camera.offset = offset;
  }
  // Taken after the axes are final, or ToScreen and ToWorld would no longer be inverse to each
  // other.
  projection.toCamera = ~projection.camera;
  projection.parallel = kind != 0;
  // Kept off 0 and pi, where the tangent below would give a division by zero or a scale near zero.
  Float const angle = std::clamp(data.GetFloat(CameraId::FieldOfView, 0.927), 1e-4, std::numbers::pi - 1e-4);
  // Parallel: pixels per unit at any depth, 1 for zoom 1 and a width of 1024. Perspective: pixels
  // per unit at depth 1; the default angle gives about the width itself, so at 800 pixels, 100
  // units at depth 1000 cover about 80.
  projection.pixelsPerUnit =
      projection.parallel ? width * data.GetFloat(CameraId::Zoom, 1) / 1024 : width / (2 * std::tan(angle / 2));
  // Film offsets are fractions of the safe frame: 0.1 at a width of 800 moves the centre 80 pixels
  // left, and a positive y offset moves it down.
  projection.centreX = left + width * (0.5 - data.GetFloat(CameraId::FilmOffsetX));
  projection.centreY = top + height * (0.5 + data.GetFloat(CameraId::FilmOffsetY));
  return projection;
}

Vector BaseView::Projection::ToScreen(Vector const& p) const {
  Vector const q = toCamera * p;
  // Nothing is clipped: in perspective a point behind the camera has negative z and comes out
  // mirrored, so callers must look at the returned depth.
  Float const scale = parallel ? pixelsPerUnit : pixelsPerUnit / (q.z != 0 ? q.z : 1e-9);
  return {centreX + q.x * scale, centreY - q.y * scale, q.z};
}
// Undoes ToScreen when given its x, y and z. In perspective, depth 0 yields the camera position
// for any pixel.
Vector BaseView::Projection::ToWorld(Float x, Float y, Float depth) const {
  Float const scale = (parallel ? 1 : depth) / pixelsPerUnit;
  return camera * Vector((x - centreX) * scale, (centreY - y) * scale, depth);
}
Vector BaseView::WorldToScreen(Vector const& p) const { return GetProjection().ToScreen(p); }
Vector BaseView::ScreenToWorld(Float x, Float y, Float depth) const { return GetProjection().ToWorld(x, y, depth); }

Vector BaseView::ProjectPointOnPlane(Vector const& p, Vector const& normal, Float x, Float y, Int32* error) const {
  // The points at depth 0 and 1 give the pixel's ray in both kinds of projection.
  Vector const from = ScreenToWorld(x, y, 0), direction = ScreenToWorld(x, y, 1) - from;
  Float const steepness = Dot(normal, direction);
  Bool const edgeOn = std::abs(steepness) < 1e-9 * direction.GetLength();
  if (error) *error = edgeOn;
  // A plane seen edge-on has no usable hit, so p comes back and `error` is set. The length of the
  // normal cancels out in the quotient.
  return edgeOn ? p : from + direction * (Dot(normal, p - from) / steepness);
}

// The point of the line that is nearest to the pixel's ray.
Vector BaseView::ProjectPointOnLine(Vector const& p, Vector const& direction, Float x, Float y) const {
  Vector const from = ScreenToWorld(x, y, 0), ray = (ScreenToWorld(x, y, 1) - from).GetNormalized();
  Vector const line = direction.GetNormalized();
  Float const both = Dot(line, ray), divisor = 1 - both * both;
  // Line and ray are nearly parallel, so no single point is nearest and p is returned.
  if (divisor < 1e-12) return p;
  Vector const between = from - p;
  return p + line * ((Dot(between, line) - Dot(between, ray) * both) / divisor);
}

// Copies
void BaseView::CopyClassState(BaseList2D& node, COPYFLAGS flags, AliasTrans* trans) const {
  // The editor camera isn't copied here, it belongs to the branch below. The render frame's size
  // isn't passed on, though its safe size is.
  auto& dest = static_cast<BaseView&>(node);
  mSceneCamera.CopyTo(&dest.mSceneCamera, flags, trans);
  dest.mOpen = mOpen;
  dest.mWidth = mWidth, dest.mHeight = mHeight;
  dest.mRenderSafeWidth = mRenderSafeWidth, dest.mRenderSafeHeight = mRenderSafeHeight;
}
Int32 BaseView::GetClassBranches(BranchEntry out[], Int32 max) const {
  static String const name("Cameras");
  // Nothing is written when the caller has no room for an entry.
  if (max < 1) return 0;
  out[0] = {const_cast<GeListHead*>(&mCameras), &name, NodeType::Object, 0};
  return 1;
}
