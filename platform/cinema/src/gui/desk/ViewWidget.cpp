/*
 * Shows the picture of the active document's view and turns the mouse into camera moves, object
 * drags and clicks. A press decides what follows: it makes a CameraDrag or an ArrowDrag, or clicks
 * and remembers the object that was caught. Moves drive whichever drag exists, and a release ends
 * them all. The view is looked up in each event, since the active document can change in between.
 * The arrows are computed anew for painting, hovering and pressing, so they match the object's
 * present place.
 */
#include "cinema/src/gui/desk/ViewWidget.h"

#include <QAbstractButton>
#include <QHBoxLayout>
#include <QMouseEvent>
#include <QPainter>
#include <QWheelEvent>
#include <algorithm>
#include <cmath>
#include <memory>

#include "cinema/Animation.h"
#include "cinema/AtomArray.h"
#include "cinema/AttributePanel.h"
#include "cinema/BaseBitmap.h"
#include "cinema/BaseDocument.h"
#include "cinema/BaseObject.h"
#include "cinema/HostScript.h"
#include "cinema/src/gui/Drag.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/ToQt.h"
#include "cinema/src/gui/desk/ViewCamera.h"
#include "cinema/src/views/ViewHand.h"

namespace {

QUALIFIER QualifierOf(Qt::KeyboardModifiers modifiers) {
  QUALIFIER q{};
  if (modifiers & Qt::ShiftModifier) q |= QUALIFIER::Shift;
  if (modifiers & Qt::ControlModifier) q |= QUALIFIER::Ctrl;
  if (modifiers & Qt::AltModifier) q |= QUALIFIER::Alt;
  return q;
}

// --- the arrows at what is selected ---

constexpr int ArrowLength = 70, ArrowReach = 6;
constexpr QRgb ArrowColours[] = {0xE05050, 0x60C060, 0x5080E0};

// A null object means that there are no arrows; Find() and Paint() then do nothing, and the other
// fields must not be used.
struct Arrows {
  BaseObject* object = nullptr;
  Vector axes[3];
  QPointF start, ends[3];

  explicit Arrows(BaseDraw const& view) {
    object = view.GetDocument()->GetActiveObject();
    if (!object) return;
    BaseView::Projection const projection = view.GetProjection();
    Matrix const place = object->GetMg();
    Vector const middle = projection.ToScreen(place.offset);
    // There is no sensible screen position behind the viewer, and a camera's own arrows would sit
    // right in the eye of who looks through it.
    if (projection.IsBehind(middle.z) || object == view.GetSceneCamera(view.GetDocument())) {
      object = nullptr;
      return;
    }
    start = {middle.x, middle.y};
    // World length of about 70 pixels at the object's depth: with 700 pixels per unit and a depth
    // of 300 it is 30 units. An axis that leans towards the viewer looks shorter.
    Float const length = ArrowLength / projection.pixelsPerUnit * (projection.parallel ? 1 : middle.z);
    Vector const directions[] = {place.xAxis, place.yAxis, place.zAxis};
    for (int i = 0; i < 3; ++i) {
      // Normalized, so that a scaled object gets arrows of the usual length.
      axes[i] = directions[i].GetNormalized();
      Vector const end = projection.ToScreen(place.offset + axes[i] * length);
      ends[i] = {end.x, end.y};
    }
    for (QPointF const& end : ends)
      if (!std::isfinite(end.x()) || !std::isfinite(end.y())) object = nullptr;  // damaged files place things nowhere
  }

  int Find(QPointF at) const {  // -1: none
    for (int i = 0; object && i < 3; ++i) {
      QPointF const way = ends[i] - start;
      Float const length = QPointF::dotProduct(way, way);
      // The length is still squared here: 6 * 6 * 4 is 144, so arrows shorter than 12 pixels
      // cannot be caught. This also keeps zero out of the division below.
      if (length < ArrowReach * ArrowReach * 4) continue;  // it points at the user
      Float const along = QPointF::dotProduct(at - start, way) / length;
      QPointF const beside = at - start - way * along;
      // Along is 0 at the start and 1 at the end of the line. On an arrow of 70 pixels the range
      // runs from 14 to 80.5, which leaves the middle of the object free for clicks and includes
      // the head, 10 pixels beyond the end. Where arrows overlap, the first axis wins.
      if (along > 0.2 && along < 1.15 && std::hypot(beside.x(), beside.y()) < ArrowReach) return i;
    }
    return -1;
  }

  void Paint(QPainter& painter, int hot) const {
    for (int i = 0; object && i < 3; ++i) {
      QColor const color = i == hot ? QColor(Qt::white) : QColor::fromRgb(ArrowColours[i]);
      QPointF const way = ends[i] - start;
      Float const length = std::hypot(way.x(), way.y());
      painter.setPen(QPen(color, 2));
      painter.drawLine(start, ends[i]);
      // So short a line gives no clear direction for a head, and a length of zero would be divided
      // by below.
      if (length < 8) continue;
      QPointF const forward = way / length * 10, side(-forward.y() * 0.4, forward.x() * 0.4);
      painter.setPen(Qt::NoPen);
      painter.setBrush(color);
      painter.drawPolygon(QPolygonF({ends[i] + forward, ends[i] + side, ends[i] - side}));
    }
  }
};

// An object that moves along one of its arrows.
class ArrowDrag {
 public:
  // Start and axis are copied, as the arrows do not outlive the press. They are declared before
  // mCaught because its initializer uses them.
  ArrowDrag(BaseDraw& view, Arrows const& arrows, int axis, QPointF at)
      : mStart(arrows.object->GetMg().offset),
        mAxis(arrows.axes[axis]),
        mCaught(view.ProjectPointOnLine(mStart, mAxis, at.x(), at.y())),
        mDrag(*view.GetDocument(), *arrows.object, EXECUTIONFLAGS::Drag) {}

  void Move(BaseDraw const& view, QPointF at) {
    BaseObject* const object = mDrag.GetDragged();
    if (!object) return;
    Matrix place = object->GetMg();
    // Counts from the start and not from the last step, so rounding does not add up and the object
    // does not jump to the mouse: caught at 20 along the axis and now at 50, it lies 30 from its
    // start. Only the offset is replaced; the rotation stays.
    place.offset = mStart + view.ProjectPointOnLine(mStart, mAxis, at.x(), at.y()) - mCaught;
    object->SetMg(place);
    constexpr Int32 Position = 903;
    KeepAsKeys(*object, Position, object->GetDocument()->GetTime());
    EventAdd();
  }

 private:
  Vector const mStart, mAxis, mCaught;
  ViewDrag mDrag;
};

// --- the widget ---

class ViewWidget : public QWidget, public DropTarget {
 public:
  ViewWidget() {
    setObjectName("view");
    setMinimumSize(200, 150);
    // Without this Qt reports moves only while a button is down, and Hover() would not be called.
    setMouseTracking(true);
    setFocusPolicy(Qt::StrongFocus);
    // Qt no longer clears the background, so paintEvent has to fill the whole widget, even when
    // there is no picture.
    setAttribute(Qt::WA_OpaquePaintEvent);
    auto* const column = new QVBoxLayout(this);
    column->setContentsMargins(Look::Scaled(8), Look::Scaled(4), Look::Scaled(4), 0);
    auto* const head = new QHBoxLayout;
    head->setSpacing(Look::Scaled(2));
    head->addWidget(mShownCamera = MakeCameraMenu());
    head->addStretch(1);
    head->addWidget(MakeCameraButton(13563, CameraMove::Shift, "Drag to move the camera (middle button in the view)"));
    head->addWidget(MakeCameraButton(13564, CameraMove::Approach, "Drag to come closer (wheel in the view)"));
    head->addWidget(MakeCameraButton(13565, CameraMove::Turn, "Drag to turn the camera (right button in the view)"));
    column->addLayout(head);
    column->addStretch(1);
  }

 private:
  void resizeEvent(QResizeEvent*) override { Fit(); }
  void Fit() const {
    Int32 right = 0, bottom = 0;
    BaseDraw* const view = GetShownView();
    if (!view) return;
    view->GetFrameScreen(nullptr, nullptr, &right, &bottom);
    // The frame counts its last pixel, so 799 stands for a width of 800. The comparison spares a
    // resize in every paint.
    if (right + 1 != width() || bottom + 1 != height()) view->Resize(width(), height());
    view->SetPixelRatio(devicePixelRatioF());
  }

  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    painter.fillRect(rect(), palette().color(QPalette::Window));
    Fit();  // of another document
    BaseDraw* const view = GetShownView();
    BaseBitmap const* const image = view ? view->GetImage() : nullptr;
    if (!image) return;
    BaseObject const* const camera = view->GetSceneCamera(view->GetDocument());
    QString const name = ToQt(camera ? camera->GetName() : view->GetName()) + " ▾";
    // Setting the text asks for another paint, so it is set only when it differs.
    if (name != mShownCamera->text()) mShownCamera->setText(name);
    QImage shown = ViewOf(*image, 0, 0, image->GetWidth(), image->GetHeight());
    // The picture is in device pixels: with a ratio of 2, one of 1600 pixels covers 800 of the
    // widget.
    shown.setDevicePixelRatio(view->GetPixelRatio());
    painter.drawImage(0, 0, shown);
    painter.setRenderHint(QPainter::Antialiasing);
    Arrows(*view).Paint(painter, mHotArrow);
  }

  void mousePressEvent(QMouseEvent* event) override {
    BaseDraw* const view = GetShownView();
    if (!view) return;
    mLast = event->position();
    bool const turns = event->modifiers() & Qt::AltModifier;
    // Right turns and middle shifts; with Alt, left turns, middle shifts and right approaches.
    // Only a left button without Alt gets past this block.
    if (event->button() != Qt::LeftButton || turns) {
      mMove = event->button() == Qt::MiddleButton           ? CameraMove::Shift
              : turns && event->button() == Qt::RightButton ? CameraMove::Approach
                                                            : CameraMove::Turn;
      mCamera = std::make_unique<CameraDrag>(*view);
      return;
    }

    Int32 const x = Int32(mLast.x()), y = Int32(mLast.y());
    QUALIFIER const q = QualifierOf(event->modifiers());
    if (view->GetDocument()->Pick(nullptr)) return HostScript::Get().Click(view, x, y, 1, q);  // also below the arrows
    Arrows const arrows(*view);
    // The arrows lie over the scene and come before the click, which could select something else
    // underneath.
    if (int const axis = arrows.Find(mLast); axis >= 0) {
      mArrow = std::make_unique<ArrowDrag>(*view, arrows, axis, mLast);
      return;
    }
    // The click comes first because it may change the selection, which is read right after it.
    HostScript::Get().Click(view, x, y, 1, q);
    constexpr Int32 ManagerObjects = 1;
    AtomArray selected;
    view->GetDocument()->GetActiveObjects(selected);
    ActiveObjectManager_SetObjects(ManagerObjects, selected);  // also when it was selected before
    CaughtHandle caught = CatchHandle(*view, x, y, q);
    if (!caught.object) caught = {FindObject(*view, x, y), ObjectDrag::WholeObject};
    // Only what is selected after the click can be dragged; an object that the click has just
    // deselected stays where it is.
    mCaught.SetLink(caught.object && caught.object->HasBits(NodeBit::Selected) ? caught.object : nullptr);
    mCaughtHandle = caught.handle;
  }

  void mouseMoveEvent(QMouseEvent* event) override {
    BaseDraw* const view = GetShownView();
    if (!view) return;
    if (!event->buttons()) return Hover(*view, event->position());
    QPointF const step = event->position() - mLast;
    constexpr int Slack = 4;  // a click is no drag
    auto* const caught = static_cast<BaseObject*>(mCaught.ForceGetLink());
    if (caught && !mObject) {
      // Returns before mLast is updated, so the step keeps growing from the point of the press: 3
      // across and 1 down are enough to begin, and the first move then makes up for the whole way.
      if (step.manhattanLength() < Slack) return;
      Vector place = view->WorldToScreen(caught->GetMg().offset);
      // A caught handle starts at the point of the press, with the depth of the object's origin; a
      // whole object starts at its origin on the screen.
      if (mCaughtHandle != ObjectDrag::WholeObject) place = {mLast.x(), mLast.y(), place.z};
      mObject = std::make_unique<ObjectDrag>(*view, *caught, mCaughtHandle, place);
    }
    mLast = event->position();
    if (mCamera) mCamera->Move(mMove, step.x(), step.y());
    if (mArrow) mArrow->Move(*view, mLast);
    if (mObject) mObject->Move(step.x(), step.y(), QualifierOf(event->modifiers()));
  }

  void mouseReleaseEvent(QMouseEvent*) override {
    mCamera.reset();
    mArrow.reset();
    mObject.reset();
    mCaught.SetLink(nullptr);
  }

  void wheelEvent(QWheelEvent* event) override {
    constexpr Float PixelsPerStep = 0.25;
    // A usual wheel notch is 120, which makes 30 pixels, and Move() then covers 1 - exp(-0.15),
    // about 14 percent of the distance. The drag lives for this one event, so centre and floor are
    // found afresh each time.
    if (BaseDraw* const view = GetShownView())
      CameraDrag(*view).Move(CameraMove::Approach, event->angleDelta().y() * PixelsPerStep, 0);
  }

  void Hover(BaseDraw& view, QPointF at) {
    int const hot = Arrows(view).Find(at);
    // Repaints only when another arrow, or none, is under the mouse. The scene below is told of
    // the mouse only where no arrow covers it.
    if (hot != std::exchange(mHotArrow, hot)) update();
    if (hot < 0) HostScript::Get().Hover(&view, Int32(at.x()), Int32(at.y()));
  }
  void leaveEvent(QEvent*) override {
    if (std::exchange(mHotArrow, -1) >= 0) update();
    if (BaseDraw* const view = GetShownView()) view->SetPointer(nullptr, -1);
  }

  // Materials fall on objects.
  Int32 Hover(DragContent const&, int x, int y) override {
    BaseDraw* const view = GetShownView();
    return view && FindObject(*view, x, y) ? Cursor::DropAccepted : Cursor::Forbidden;
  }
  Bool Take(DragContent const& content, int x, int y) override {
    BaseDraw* const view = GetShownView();
    // Looked up again at the drop and not remembered from Hover(); without an object here the drop
    // is refused.
    BaseObject* const object = view ? FindObject(*view, x, y) : nullptr;
    return object && DropOnObject(content, *object);
  }

  QAbstractButton* mShownCamera;
  int mHotArrow = -1;
  QPointF mLast;
  CameraMove mMove = CameraMove::Turn;
  std::unique_ptr<CameraDrag> mCamera;
  std::unique_ptr<ArrowDrag> mArrow;
  BaseLink mCaught;  // until the mouse moves
  Int32 mCaughtHandle = ObjectDrag::WholeObject;
  std::unique_ptr<ObjectDrag> mObject;
};

}  // namespace

// It has no parent yet, so it belongs to the caller until it is put into a layout or window.
QWidget* MakeViewWidget() { return new ViewWidget; }
