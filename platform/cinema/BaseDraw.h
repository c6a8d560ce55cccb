#pragma once

#include <vector>

#include "cinema/BaseLink.h"
#include "cinema/BaseList2D.h"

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
  Vector ProjectPointOnPlane(const Vector& p, const Vector& normal, Float x, Float y, Int32* error = nullptr) const;
  Vector ProjectPointOnLine(const Vector& p, const Vector& direction, Float x, Float y) const;
  Vector WorldToScreen(const Vector& p) const;  // x, y pixels, z depth
  // point of the pixel's ray at that depth; 0 and 1 give the ray
  Vector ScreenToWorld(Float x, Float y, Float depth) const;
  void FrameRect(Int32* left, Int32* top, Int32* right, Int32* bottom) const;  // inclusive
  // largest frame of the render size's aspect ratio
  void SafeFrameRect(Int32* left, Int32* top, Int32* right, Int32* bottom) const;
  // while a picture of this size is rendered, both frames are the whole picture; 0, 0 ends it
  void SetRenderFrame(Int32 width, Int32 height);

  BaseView();
  void CopyClassState(BaseList2D& dest, COPYFLAGS, AliasTrans*) const override;
  Int32 GetClassBranches(BranchEntry out[], Int32 max) const override;

 protected:
  struct Projection {  // of the camera shown
    Matrix camera;
    Float pixelsPerUnit;  // at distance 1, or everywhere in parallel views
    Bool parallel;
    Float centreX, centreY;
  };
  Projection GetProjection() const;

  GeListHead mCameras;    // the editor camera
  BaseLink mSceneCamera;  // empty: the editor camera is shown
  Int32 mWidth = 800, mHeight = 600, mRenderWidth = 0, mRenderHeight = 0;
};
struct DrawRecord {
  Int32 kind;
  Int32 pass;
  BaseList2D* owner;
  Matrix matrix;
  Vector color;
  std::vector<Vector> points;
  Float size;
  const BaseBitmap* bitmap;
};
class BaseDraw : public BaseView {
 public:
  // null: shows its editor camera, or the camera is in another document
  BaseObject* GetSceneCamera(const BaseDocument* doc) const;
  BaseObject* GetEditorCamera() const;  // never null
  void UseCamera(BaseObject* camera);   // null: editor camera
  Bool IsOpenView(const BaseDocument* doc) const;
  void CloseView();
  void GetFrameScreen(Int32* left, Int32* top, Int32* right, Int32* bottom) const;
  Bool GetParameterData(Int32 id, GeData& value) const;  // 1068 Int32 enhanced viewport mode

  static BaseDraw* Alloc();  // with its editor camera

 private:
  Bool mOpen = true;

  void UseMatrix(const Matrix& m);
  void UsePen(const Vector& color, Int32 flags = 0);
  void UsePointSize(Float size);
  void DrawLine(const Vector& a, const Vector& b, Int32 flags);  // 0
  void DrawCircle(const Matrix& m);                              // unit circle in the matrix's xy plane
  void DrawArcLine(const Vector& center, Float radius, Float from, Float to, Int32 segments);
  void DrawGrip(const Vector& p, Int32 type, Int32 flags = 0);  // 3 = big
  // 3 floats per colour
  void DrawPoints(Int32 count, const maxon::Vec3<Float32>* points, const Float32* colors = nullptr,
                  const maxon::Vec3<Float32>* normals = nullptr);
  // screen space; count 4; alpha 10 none, 12 from the bitmap; 2097200
  void DrawTexture(const BaseBitmap* bmp, const Vector* points, const Vector* colors, const Vector* normals,
                   const Vector* uvs, Int32 count, Int32 alpha, Int32 flags);
  Int32 HotHandle(const BaseObject* op) const;                                  // -1 none
  Bool IsNearPixel(const Vector& p, Int32 x, Int32 y, Int32 range = 10) const;  // world point near a pixel
  const std::vector<DrawRecord>& GetRecords() const;  // everything drawn since the last redraw began
  BaseBitmap* GetImage();                             // lines, points, textures of that redraw
};
class BaseDrawHelp {
 public:
  BaseObject* DrawnObject() const;
  Matrix GlobalMatrix() const;
  BaseDocument* DrawnDocument() const;
  Bool IsSelected() const;
  Bool IsHovered() const;  // the two activity queries, in this order
};
namespace ViewportSelect {
// front-most first; false: nothing there; 5, 0
Bool PickObject(BaseDraw* bd, BaseDocument* doc, Int32 x, Int32 y, Int32 radius, Int32 flags, AtomArray& hits);
}
// redraws one or all views of the active document now; 0x1102, 4461826
void DrawViews(Int32 flags, BaseDraw* bd = nullptr);
