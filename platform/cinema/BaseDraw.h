#pragma once

#include <memory>
#include <vector>

#include "cinema/BaseLink.h"
#include "cinema/BaseList2D.h"

class ShadedView;

using SCENEHOOKDRAW = Int32;
// type 0 along a line, 1 on a circle
struct HandleInfo {
  Vector position, direction, center;
  Float radius = 0;
  Int32 type = 0;
};

// can be linked
class BaseView : public BaseList2D {
 public:
  // *error != 0: plane seen edge-on
  Vector ProjectPointOnPlane(Vector const& p, Vector const& normal, Float x, Float y, Int32* error = nullptr) const;
  Vector ProjectPointOnLine(Vector const& p, Vector const& direction, Float x, Float y) const;
  Vector WorldToScreen(Vector const& p) const;  // x, y pixels, z depth
  // point of the pixel's ray at that depth; 0 and 1 give the ray
  Vector ScreenToWorld(Float x, Float y, Float depth) const;
  void FrameRect(Int32* left, Int32* top, Int32* right, Int32* bottom) const;  // inclusive
  // largest frame of the render size's aspect ratio
  void SafeFrameRect(Int32* left, Int32* top, Int32* right, Int32* bottom) const;
  // while a picture of this size is rendered, both frames are the whole picture; 0, 0 ends it
  void SetRenderFrame(Int32 width, Int32 height);
  // by who starts such a render, before: the centred part of the picture that the camera's angle spans; it ends with
  // the render; 0, 0: all of it
  void SetRenderSafeFrame(Int32 width, Int32 height);

  // How the camera shown maps the world to pixels, for who asks about many points.
  struct Projection {
    Matrix camera, toCamera;  // its place, and the way back
    Float pixelsPerUnit;      // at distance 1, or everywhere in parallel views
    Bool parallel;
    Float centreX, centreY;
    Vector ToScreen(Vector const& p) const;
    Vector ToWorld(Float x, Float y, Float depth) const;
    Bool IsBehind(Float depth) const { return !parallel && depth <= 0; }  // the camera
  };
  Projection GetProjection() const;

  BaseView();
  void CopyClassState(BaseList2D& dest, COPYFLAGS, AliasTrans*) const override;
  Int32 GetClassBranches(BranchEntry out[], Int32 max) const override;

 protected:
  GeListHead mCameras;    // the editor camera
  BaseLink mSceneCamera;  // empty: the editor camera is shown
  Bool mOpen = true;
  Int32 mWidth = 800, mHeight = 600, mRenderWidth = 0, mRenderHeight = 0, mRenderSafeWidth = 0, mRenderSafeHeight = 0;
};

// One thing drawn in a view.
enum class DrawKind { Line, Grip, Points, Texture };  // circles and arcs are lines of many points
struct DrawRecord {
  DrawKind kind;
  Int32 pass;                  // DrawPass
  BaseList2D* owner;           // whose Draw it was; a key, like all addresses that were noted earlier
  std::vector<Vector> points;  // in the world; of a texture in pixels of the view
  Vector color;
  Float size = 1;              // in pixels
  std::vector<Vector> colors;  // of each point, when they differ
  std::vector<Vector> uvs;
  std::shared_ptr<BaseBitmap> texture;  // as it was then
  Bool hasAlpha = false;
};
namespace DrawPass {
constexpr Int32 Object = 0, Handles = 2;
}

// A view of a document. It is drawn anew after every event; what that drew stays readable until the next time. Main
// thread.
class BaseDraw : public BaseView {
 public:
  // null: shows its editor camera, or the camera is in another document
  BaseObject* GetSceneCamera(BaseDocument const* doc) const;
  BaseObject* GetEditorCamera() const;  // never null
  void UseCamera(BaseObject* camera);   // null: editor camera
  // A closed view stays a node of its document. The last open one keeps its roles.
  Bool IsOpenView(BaseDocument const* doc) const;
  void CloseView();
  void Resize(Int32 width, Int32 height);  // at least 1; draws again
  void SetPixelRatio(Float ratio);         // 2: its picture is twice as wide and high, for screens with fine pixels
  void Activate();                         // becomes the active view of its document
  void UseForRendering();                  // becomes its render view
  void GetFrameScreen(Int32* left, Int32* top, Int32* right, Int32* bottom) const;
  Bool GetParameterData(Int32 id, GeData& value) const;  // 1068 Int32 enhanced viewport mode

  // Drawing, inside Draw of objects and scene hooks. Points are counted from the matrix, which starts as the world.
  void UseMatrix(Matrix const& m);
  void UsePen(Vector const& color, Int32 flags = 0);
  void UsePointSize(Float size);
  void DrawLine(Vector const& a, Vector const& b, Int32 flags);  // 0
  void DrawCircle(Matrix const& m);                              // unit circle in the matrix's xy plane
  // in the xy plane, from the x axis towards y
  void DrawArcLine(Vector const& center, Float radius, Float from, Float to, Int32 segments);
  void DrawGrip(Vector const& p, Int32 type, Int32 flags = 0);  // 3 = big
  // 3 floats per colour
  void DrawPoints(Int32 count, maxon::Vec3<Float32> const* points, Float32 const* colors = nullptr,
                  maxon::Vec3<Float32> const* normals = nullptr);
  // screen space; count 4; alpha 10 none, 12 from the bitmap; 2097200
  void DrawTexture(BaseBitmap const* bmp, Vector const* points, Vector const* colors, Vector const* normals,
                   Vector const* uvs, Int32 count, Int32 alpha, Int32 flags);
  Int32 HotHandle(BaseObject const* op) const;                                  // under the pointer; -1 none
  Bool IsNearPixel(Vector const& p, Int32 x, Int32 y, Int32 range = 10) const;  // world point near a pixel

  // What the user sees
  std::vector<DrawRecord> const& GetRecords() const;  // everything drawn since the last redraw began
  BaseBitmap* GetImage();  // the document's surfaces, shaded, then the records; the view's, until the next redraw
  Float GetPixelRatio() const { return mPixelRatio; }
  Projection GetImageProjection(Int32& width, Int32& height) const;  // to the picture's own pixels

  static BaseDraw* Alloc();  // with its editor camera
  BaseDraw();
  ~BaseDraw() override;
  void Redraw();
  void ShowRendered(BaseBitmap const* picture);  // a copy, over all else until the document changes; null: no longer
  Bool ShowsRendered() const { return mRendered != nullptr; }
  void SetPointer(BaseObject* object, Int32 handle);  // what the mouse is over; null, -1: nothing
  Bool IsPointedAt(BaseObject const* op) const;

 private:
  void Begin(BaseList2D* owner, Int32 pass);  // with a fresh matrix and pen
  void DrawRendered();
  DrawRecord& Record(DrawKind kind, std::vector<Vector> points);

  BaseLink mPointedObject;
  Int32 mPointedHandle = -1;

  std::vector<DrawRecord> mRecords;
  std::unique_ptr<BaseBitmap> mRendered;  // as large as the view
  std::unique_ptr<BaseBitmap> mImage;     // made when somebody looks
  std::unique_ptr<ShadedView> mSurfaces;  // below what was drawn in the last picture
  Bool mIsDrawing = false;
  Int32 mPass = DrawPass::Object;
  BaseList2D* mOwner = nullptr;
  Matrix mMatrix;
  Vector mPen{1, 1, 1};
  Float mPointSize = 1;
  Float mPixelRatio = 1;
};
// What Draw is told about the object being drawn.
class BaseDrawHelp {
 public:
  BaseDrawHelp(BaseDraw& view, BaseDocument* document, BaseObject* object);
  BaseObject* DrawnObject() const;
  Matrix GlobalMatrix() const;
  BaseDocument* DrawnDocument() const;
  Bool IsSelected() const;
  Bool IsHovered() const;  // the two activity queries, in this order

 private:
  BaseDraw& mView;
  BaseDocument* mDocument;
  BaseObject* mObject;
};
namespace ViewportSelect {
// front-most first; false: nothing there; 5, 0
Bool PickObject(BaseDraw* bd, BaseDocument* doc, Int32 x, Int32 y, Int32 radius, Int32 flags, AtomArray& hits);
}
// redraws one or all views of the active document now; 0x1102, 4461826
void DrawViews(Int32 flags, BaseDraw* bd = nullptr);
