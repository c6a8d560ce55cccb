/*
 * Moves the camera of the shown view: by dragging, by choosing another one from a menu, or by
 * framing what is selected. A CameraDrag finds its centre and the floor once, when it is made, and
 * each Move() then works out a new matrix from the camera's present one. The button keeps such a
 * drag from press to release. Button and menu ask for the shown view when they are used and do not
 * store it, as another document may have become active.
 */
#include "cinema/src/gui/desk/ViewCamera.h"

#include <QMenu>
#include <QMouseEvent>
#include <QPainter>
#include <QToolButton>
#include <algorithm>
#include <cmath>
#include <limits>
#include <memory>
#include <numbers>

#include "cinema/Animation.h"
#include "cinema/AtomArray.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseObject.h"
#include "cinema/Icons.h"
#include "cinema/NodeTypes.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/ToQt.h"
#include "cinema/src/gui/desk/Desk.h"

BaseDraw* GetShownView() {
  BaseDocument const* const document = GetActiveDocument();
  return document ? document->GetActiveView() : nullptr;
}

CameraDrag::CameraDrag(BaseDraw& view)
    : CameraDrag(view, *view.GetDocument(), view.GetSceneCamera(view.GetDocument())) {}

// Without a scene camera the view's own editor camera is moved. The floor starts at minus
// infinity, so a document without floors sets no limit to Turn().
CameraDrag::CameraDrag(BaseDraw& view, BaseDocument& document, BaseObject* sceneCamera)
    : mDrag(document, sceneCamera ? *sceneCamera : *view.GetEditorCamera(), EXECUTIONFLAGS::Move, sceneCamera),
      mPixelsPerUnit(view.GetProjection().pixelsPerUnit),
      mFloor(-std::numeric_limits<Float>::infinity()) {
  FindCentre(document);
  FindFloor(document.GetFirstObject(), view.GetProjection().camera.offset.y);
}

void CameraDrag::Move(CameraMove kind, Float dx, Float dy) {
  BaseObject* const camera = mDrag.GetDragged();
  if (!camera) return;
  Matrix place = camera->GetMg();
  // Distance divided by pixels per unit is the size of a pixel at the centre's depth in a
  // perspective view: at 400 away and 800 pixels per unit, 10 pixels shift by 5 units, and the
  // scene follows the mouse. Approaching covers a share of the distance: 200 pixels to the right
  // give 1 - 1/e, about 63 percent, so the step stays shorter than the distance however far the
  // mouse goes.
  if (kind == CameraMove::Turn)
    Turn(place, dx, dy);
  else if (kind == CameraMove::Shift)
    place.offset += (place.yAxis * dy - place.xAxis * dx) * (GetDistance(place) / mPixelsPerUnit);
  else
    place.offset += place.zAxis * (GetDistance(place) * (1 - std::exp(-(dx - dy) / 200)));
  camera->SetMg(place);
  EventAdd();
}

void CameraDrag::FindCentre(BaseDocument const& document) {
  AtomArray selected;
  document.GetActiveObjects(selected);
  Vector sum;
  Int32 count = 0;
  for (Int32 i = 0; i < selected.GetCount(); ++i) {
    auto const* const object = static_cast<BaseObject*>(selected.At(i));
    if (object->GetType() == Ocamera) continue;  // it may stand where the view looks from
    // The box centre is in the object's own space, so its matrix takes it into the world. With
    // nothing but cameras selected the count stays 0 and the centre is left as it was.
    sum += object->GetMg() * object->GetBoxCentre();
    ++count;
  }
  if (count > 0) mCentre = sum / count;
}

void CameraDrag::FindFloor(BaseObject const* first, Float height) {
  for (BaseObject const* object = first; object; object = object->GetNext()) {
    Float const floor = object->GetMg().offset.y;
    // Of floors at 0, 50 and 300 and a camera at 100, this keeps 50. A floor above the camera must
    // not count, or Turn() would hold the camera to a height that it has never had.
    if (object->GetType() == NodeType::Floor && floor < height) mFloor = std::max(mFloor, floor);
    FindFloor(object->GetDown(), height);
  }
}

Float CameraDrag::GetDistance(Matrix const& place) const {
  constexpr Float Least = 10;
  // This is the depth along the view axis, not the straight distance. It is negative for a centre
  // behind the camera; the lower bound keeps shifting and approaching alive there and close to the
  // centre.
  return std::max(Least, Dot(mCentre - place.offset, place.zAxis));
}

// From below a floor there is nothing to see: the camera comes down to it and no further.
void CameraDrag::Turn(Matrix& place, Float dx, Float dy) const {
  constexpr Float AnglePerPixel = 0.004, Smallest = 0.1, AboveFloor = 1;
  Matrix const before = place;
  // Each round starts from the old place with half the pitch: a dy of 8 is tried as 8, 4, 2 and so
  // on down to 0.125. A camera that is already too low may still rise or stay level. If no round
  // fits, only the heading is applied.
  for (; std::abs(dy) > Smallest; dy /= 2) {
    place = GetTurned(before, dx * AnglePerPixel, dy * AnglePerPixel);
    if (place.offset.y >= mFloor + AboveFloor || place.offset.y >= before.offset.y) return;
  }
  place = GetTurned(before, dx * AnglePerPixel, 0);
}

Matrix CameraDrag::GetTurned(Matrix const& place, Float heading, Float pitch) const {
  constexpr Float Steepest = std::numbers::pi / 2 - 0.01;
  Vector angles = MatrixToHPB(place);
  // Rebuilt from the angles so that it differs from the new matrix in nothing but the rotation; a
  // scale in the given matrix would otherwise change the distance to the centre.
  Matrix const before = HPBToMatrix(angles);
  angles.x -= heading;
  // Stops just short of the vertical, where heading and banking can no longer be told apart.
  angles.y = std::clamp(angles.y - pitch, -Steepest, Steepest);
  Matrix after = HPBToMatrix(angles);
  // The way from the centre to the camera is taken into the old camera's axes and out again
  // through the new ones, so the centre keeps its spot in the picture while the camera circles it.
  after.offset = mCentre + after.TransformVector((~before).TransformVector(place.offset - mCentre));
  return after;
}

namespace {

// Of what views show of an object and of all below it, in the world.
struct WorldBox {
  static constexpr Float Endless = std::numeric_limits<Float>::infinity();
  // Starts inside out, so that the first point sets both ends. Add() changes the three axes
  // together, which is why IsEmpty() needs to look at one only.
  Vector low{Endless, Endless, Endless}, high = -low;
  Bool IsEmpty() const { return !(low.x <= high.x); }

  void Add(Vector const& point) {
    // One infinite or undefined coordinate spoils the sum, so a single test covers all three.
    if (!std::isfinite(point.x + point.y + point.z)) return;
    low = {std::min(low.x, point.x), std::min(low.y, point.y), std::min(low.z, point.z)};
    high = {std::max(high.x, point.x), std::max(high.y, point.y), std::max(high.z, point.z)};
  }
  void AddTree(BaseObject const& object) {
    Vector const centre = object.GetBoxCentre(), radius = object.GetBoxRadius();
    Matrix const place = object.GetMg();
    // The bits of the number choose the signs: corner 5 is +x, -y, +z. All eight are needed
    // because the object may be rotated. Without an extent nothing is added, but the children are
    // still visited.
    for (Int32 corner = 0; corner < 8 && radius != Vector(); ++corner)
      Add(place * (centre + Vector(corner & 1 ? radius.x : -radius.x, corner & 2 ? radius.y : -radius.y,
                                   corner & 4 ? radius.z : -radius.z)));
    for (BaseObject const* child = object.GetDown(); child; child = child->GetNext())
      if (!child->HasBits(NodeBit::Control)) AddTree(*child);  // a generator shows what it makes of the others
  }
};

class CameraButton : public QWidget {
 public:
  CameraButton(Int32 icon, CameraMove kind, QString const& bubble) : mKind(kind) {
    setFixedSize(Look::Scaled(20), Look::Scaled(20));
    setCursor(Qt::SizeAllCursor);
    setToolTip(bubble);
    NodeIcon found;
    if (FindIcon(icon, found)) mIcon = ToQt(found);
  }

 private:
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.drawImage(rect().adjusted(2, 2, -2, -2), mIcon);
  }
  void mousePressEvent(QMouseEvent* event) override {
    if (BaseDraw* const view = GetShownView()) mDrag = std::make_unique<CameraDrag>(*view);
    mLast = event->globalPosition();
  }
  void mouseMoveEvent(QMouseEvent* event) override {
    // The exchange stores the new position and returns the old one, so each event passes on only
    // its own step.
    QPointF const step = event->globalPosition() - std::exchange(mLast, event->globalPosition());
    if (mDrag) mDrag->Move(mKind, step.x(), step.y());
  }
  void mouseReleaseEvent(QMouseEvent*) override { mDrag.reset(); }

  CameraMove const mKind;
  QImage mIcon;
  QPointF mLast;
  std::unique_ptr<CameraDrag> mDrag;
};

QString GetShownName(BaseObject const& camera) {
  String const name = camera.GetName();
  return ToQt(name.IsEmpty() ? camera.GetTypeName() : name);
}

class CameraMenu : public QToolButton {
 public:
  CameraMenu() {
    setObjectName("camera");
    setToolTip("The camera that the view looks through");
    setFocusPolicy(Qt::NoFocus);
    setAutoRaise(true);
    // Its own way to show a menu would hold up the main loop.
    connect(this, &QToolButton::pressed, [this] {
      Fill();
      mMenu.popup(mapToGlobal(rect().bottomLeft()));
      // The popup returns at once and the menu gets the release of the mouse, so the button has to
      // be raised by hand.
      setDown(false);
      setAttribute(Qt::WA_UnderMouse, false);  // nobody tells that the mouse leaves while the menu is open
    });
  }

 private:
  void Fill() {
    mMenu.clear();
    BaseDraw const* const view = GetShownView();
    if (!view) return;
    BaseDocument const& document = *view->GetDocument();
    BaseObject const* const shown = view->GetSceneCamera(&document);
    Add("Default View", nullptr, !shown);
    mMenu.addSeparator();
    AddCameras(document.GetFirstObject(), shown);
  }
  void AddCameras(BaseObject* first, BaseObject const* shown) {
    for (BaseObject* object = first; object; object = object->GetNext()) {
      // Qt takes a single & in a menu text as the mark of a shortcut letter, and a doubled one as
      // the character.
      if (object->GetType() == Ocamera) Add(GetShownName(*object).replace('&', "&&"), object, object == shown);
      AddCameras(object->GetDown(), shown);
    }
  }
  void Add(QString const& name, BaseObject* camera, bool isShown) {
    QAction* const entry = mMenu.addAction(name);
    entry->setCheckable(true);
    entry->setChecked(isShown);
    // The main loop runs on while the menu is open and the camera may be deleted, so the entry
    // keeps a link instead of a pointer and resolves it when it is chosen.
    BaseLink link;
    link.SetLink(camera);
    connect(entry, &QAction::triggered, [link] {
      BaseDraw* const view = GetShownView();
      if (!view) return;
      view->UseCamera(static_cast<BaseObject*>(link.GetLink(view->GetDocument())));
      view->GetDocument()->SetChanged();
      EventAdd();
    });
  }

  QMenu mMenu;
};

}  // namespace

// The camera keeps its direction and goes where all of it can be seen.
Bool Desk::FrameSelected(BaseDocument* document) {
  BaseDraw* const view = document->GetActiveView();
  if (!view) return false;
  BaseObject* const sceneCamera = view->GetSceneCamera(document);
  AtomArray selected;
  document->GetActiveObjects(selected);
  WorldBox box, places;  // what has no extent counts where there is nothing else
  for (Int32 i = 0; i < selected.GetCount(); ++i) {
    auto const& object = *static_cast<BaseObject*>(selected.At(i));
    // The camera that is about to move must not be part of its own target.
    if (&object == sceneCamera) continue;
    box.AddTree(object);
    places.Add(object.GetMg().offset);
  }
  if (box.IsEmpty()) box = places;
  if (box.IsEmpty()) return false;

  constexpr Float Least = 20, Filled = 2 / 3.0;  // of the smaller side of the view
  Int32 left, top, right, bottom;
  view->SafeFrameRect(&left, &top, &right, &bottom);
  // The frame includes its last pixel: from 0 to 599 it is 600 wide.
  Float const side = std::min(right - left, bottom - top) + 1;
  BaseView::Projection const shown = view->GetProjection();
  Float const radius = std::max(Least, (box.high - box.low).GetLength() / 2);
  // With 800 pixels per unit and a side of 600, the radius shall fill 200 pixels, so the distance
  // is 4 radii. In a parallel view distance does not change the size, and 4 radii merely keep the
  // camera in front of the box.
  Float const distance = radius * (shown.parallel ? 4 : shown.pixelsPerUnit / (Filled * side / 2));

  BaseObject& camera = sceneCamera ? *sceneCamera : *view->GetEditorCamera();
  document->StartUndo();
  // Recorded before the matrix changes, so that undo finds the old place. Moving the editor camera
  // leaves no such record.
  if (sceneCamera) document->AddUndo(UNDOTYPE::CHANGE_SMALL, sceneCamera);
  Matrix place = camera.GetMg();
  place.offset = (box.low + box.high) * 0.5 - shown.camera.zAxis * distance;
  camera.SetMg(place);
  constexpr Int32 Position = 903;
  KeepAsKeys(camera, Position, document->GetTime());
  document->EndUndo();
  EventAdd();
  return true;
}

QWidget* MakeCameraButton(Int32 icon, CameraMove kind, QString const& bubble) {
  return new CameraButton(icon, kind, bubble);
}
QAbstractButton* MakeCameraMenu() { return new CameraMenu; }
