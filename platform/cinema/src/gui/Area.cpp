// User areas as widgets: their place in a window, what reaches them there, and when they are drawn.
#include "cinema/src/gui/Area.h"

#include <QApplication>
#include <QHelpEvent>
#include <QMouseEvent>
#include <QPainter>
#include <QVBoxLayout>
#include <QWidget>
#include <algorithm>

#include "cinema/GuiColors.h"
#include "cinema/src/UserScript.h"
#include "cinema/src/gui/Drag.h"
#include "cinema/src/gui/Hand.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/ToQt.h"

namespace {

// Plain pointers, which do not keep a state alive: whatever ends a state or takes it out of its
// window must erase it here. An entry has its widget set for as long as it is listed.
std::vector<AreaState*> gShown;  // areas in windows

QUALIFIER QualifierOf(Qt::KeyboardModifiers modifiers) {
  return (modifiers & Qt::ShiftModifier ? QUALIFIER::Shift : QUALIFIER::None) |
         (modifiers & Qt::ControlModifier ? QUALIFIER::Ctrl : QUALIFIER::None) |
         (modifiers & Qt::AltModifier ? QUALIFIER::Alt : QUALIFIER::None);
}

struct CursorRow {
  Int32 cursor;
  Qt::CursorShape qt;
};
constexpr CursorRow Cursors[] = {{Cursor::Busy, Qt::WaitCursor},       {Cursor::Pick, Qt::CrossCursor},
                                 {Cursor::Help, Qt::WhatsThisCursor},  {Cursor::Forbidden, Qt::ForbiddenCursor},
                                 {Cursor::SizeH, Qt::SizeHorCursor},   {Cursor::SizeV, Qt::SizeVerCursor},
                                 {Cursor::SizeAll, Qt::SizeAllCursor}, {Cursor::Hand, Qt::PointingHandCursor},
                                 {Cursor::Grab, Qt::ClosedHandCursor}, {Cursor::Text, Qt::IBeamCursor}};

class AreaWidget : public QWidget, public DropTarget {
 public:
  AreaWidget(std::shared_ptr<AreaState> state, bool takesInput) : mState(std::move(state)) {
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
    // Without input, the mouse events go to whatever lies beneath the widget.
    setAttribute(Qt::WA_TransparentForMouseEvents, !takesInput);
    setMouseTracking(takesInput);
    setFocusPolicy(takesInput ? Qt::StrongFocus : Qt::NoFocus);
  }
  ~AreaWidget() override {
    // The area may have moved to a newer widget since, or LetGo has already cut the tie. The entry
    // in gShown then is not this widget's to remove.
    if (mState->widget != this) return;
    mState->widget = nullptr;
    std::erase(gShown, mState.get());
  }

  Int32 Hover(DragContent const& content, int x, int y) override {
    // Cleared first, so that the cursor of an earlier hover cannot pass for the answer to this
    // one.
    mState->dropCursor = 0;
    return SendDrag(MakeDragMessage(content, x, y)) ? mState->dropCursor : 0;
  }
  Bool Take(DragContent const& content, int x, int y) override {
    constexpr Int32 IsDropped = 5;
    BaseContainer message = MakeDragMessage(content, x, y);
    message.SetBool(IsDropped, true);
    return SendDrag(message);
  }
  void Lose(DragContent const& content) override {
    constexpr Int32 IsLost = 7;
    // The drag has no place in the area any more, so the position lies outside it.
    BaseContainer message = MakeDragMessage(content, -1, -1);
    message.SetBool(IsLost, true);
    SendDrag(message);
  }

 private:
  bool SendDrag(BaseContainer const& message) {
    BaseContainer answer;
    return IsShown() && mState->Call([&](GeUserArea& area) { return area.Message(message, answer); });
  }
  // The state is shared and outlives both partners: the area is null once the plug-in has
  // destroyed it, and the widget is another one once the area was placed elsewhere. Such a
  // leftover widget paints its background and sends nothing.
  bool IsShown() const { return mState->widget == this && mState->area; }

  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    painter.fillRect(rect(), ToQt(GetGuiColor(GuiColor::Background)));
    if (!IsShown()) return;
    // The painter lives on this stack frame, so the state may point at it only during DrawMsg. The
    // text colours start afresh with each drawing, whatever the last one set.
    mState->painter = &painter;
    mState->textColor = GuiColor::Text;
    mState->textBackground = GuiColor::TextBackground;
    // The corners are inclusive: a widget 200 pixels wide is drawn from 0 to 199.
    mState->Call([&](GeUserArea& area) { area.DrawMsg(0, 0, width() - 1, height() - 1, {}); });
    mState->painter = nullptr;
  }
  void resizeEvent(QResizeEvent*) override {
    if (IsShown()) mState->Call([&](GeUserArea& area) { area.Sized(width(), height()); });
  }

  // --- input ---

  void Note(QPointF at, Qt::KeyboardModifiers modifiers) {
    mState->pointerX = int(at.x());
    mState->pointerY = int(at.y());
    mState->qualifier = QualifierOf(modifiers);
  }
  // Takes position and qualifier from the state, so mouse events must call Note first. Key events
  // carry no position and use the last one noted. Positions count from the window's corner: the
  // pointer at 5, 7 in an area placed at 40, 60 is sent as 45, 67.
  BaseContainer MakeMessage(Int32 device, Int32 channel, Int32 value) const {
    QPoint const place = mapTo(window(), QPoint(mState->pointerX, mState->pointerY));
    BaseContainer message(FourCC("inpt"));
    message.SetInt32(FourCC("ipdv"), device);
    message.SetInt32(FourCC("ipca"), channel);
    message.SetInt32(FourCC("ipva"), value);
    message.SetInt32(FourCC("ipvx"), place.x());
    message.SetInt32(FourCC("ipvy"), place.y());
    message.SetInt32(FourCC("ipqa"), Int32(mState->qualifier));
    return message;
  }
  bool Send(BaseContainer const& message) {
    return IsShown() && mState->Call([&](GeUserArea& area) { return area.InputEvent(message); });
  }
  void SendPress(QMouseEvent& event, bool twice) {
    Note(event.position(), event.modifiers());
    Int32 const channel = event.button() == Qt::LeftButton ? 1 : event.button() == Qt::RightButton ? 2 : 3;
    // Reset before the message goes out, because the release of the previous click left it true.
    mState->drag.isReleased = false;
    BaseContainer message = MakeMessage(FourCC("mous"), channel, 1);
    message.SetBool(FourCC("ipdb"), twice);
    // A press that the area does not want stays unaccepted, and Qt offers it to the parent widget.
    // Wheel and keys do the same.
    event.setAccepted(Send(message));
  }
  void mousePressEvent(QMouseEvent* event) override { SendPress(*event, false); }
  void mouseDoubleClickEvent(QMouseEvent* event) override { SendPress(*event, true); }
  void mouseReleaseEvent(QMouseEvent* event) override {
    Note(event->position(), event->modifiers());
    // The area gets no message for a release; it shows only in the drag state.
    mState->drag.isReleased = true;
  }
  void mouseMoveEvent(QMouseEvent* event) override {
    Note(event->position(), event->modifiers());
    // Moves without a button arrive only because the constructor turned mouse tracking on. While a
    // button is held the cursor stays as it is.
    if (event->buttons() == Qt::NoButton) AskForCursor(event->globalPosition().toPoint());
  }
  void wheelEvent(QWheelEvent* event) override {
    Note(event->position(), event->modifiers());
    constexpr Int32 Wheel = 100;
    event->setAccepted(Send(MakeMessage(FourCC("mous"), Wheel, event->angleDelta().y())));
  }
  void keyPressEvent(QKeyEvent* event) override {
    mState->qualifier = QualifierOf(event->modifiers());
    // Escape marks the drag as cancelled and is still sent as an ordinary key.
    if (event->key() == Qt::Key_Escape) mState->drag.isCancelled = true;
    BaseContainer message = MakeMessage(FourCC("keyb"), Hand::KeyOf(event->key()), 1);
    message.SetString(FourCC("iptx"), FromQt(event->text()));
    event->setAccepted(Send(message));
  }
  void focusInEvent(QFocusEvent*) override { Tell(BaseContainer(FourCC("fcon"))); }
  void focusOutEvent(QFocusEvent*) override { Tell(BaseContainer(FourCC("fcof"))); }
  void leaveEvent(QEvent*) override {
    Tell(BaseContainer(FourCC("cirm")));
    // Taken out before it is called, so that it runs once and may itself set a new one.
    if (auto* const left = std::exchange(mState->left, nullptr)) left();
  }

  BaseContainer Tell(BaseContainer const& message) {
    BaseContainer answer;
    if (IsShown()) mState->Call([&](GeUserArea& area) { return area.Message(message, answer); });
    return answer;
  }
  void AskForCursor(QPoint screen) {
    constexpr Int32 CursorWanted = FourCC("cinf"), ScreenX = 3, ScreenY = 4, Shape = 1, Bubble = 2;
    BaseContainer question(CursorWanted);
    question.SetInt32(ScreenX, screen.x());
    question.SetInt32(ScreenY, screen.y());
    BaseContainer const answer = Tell(question);
    Int32 const shape = answer.GetInt32(Shape, Cursor::Arrow);
    auto const row = std::ranges::find(Cursors, shape, &CursorRow::cursor);
    // A shape without a row appears as the arrow, yet SetShownCursor gets the number that the area
    // asked for. With no answer, the default arrow and an empty tool tip replace the earlier ones.
    setCursor(row != std::end(Cursors) ? row->qt : Qt::ArrowCursor);
    setToolTip(ToQt(answer.GetString(Bubble)));
    SetShownCursor(shape);
  }

  std::shared_ptr<AreaState> const mState;
};

// The lasting place of an area in a dialog. The gadget's own widget is an empty frame that stays
// in the layout, while the area widget inside it can be exchanged or removed.
class AreaPlace : public Gadget {
 public:
  explicit AreaPlace(GadgetOrder const& order) : Gadget(order, new QWidget), mDialog(order.dialog) {
    (new QVBoxLayout(widget))->setContentsMargins(0, 0, 0, 0);
  }
  void Put(GeUserArea& area, Bool takesInput) {
    LetGo();
    mContent = MakeAreaWidget(area, mDialog, takesInput);
    // Null when the area's Init refused; the place then stays empty.
    if (mContent) widget->layout()->addWidget(mContent);
  }
  void LetGo() override {
    QWidget* const content = std::exchange(mContent, nullptr);
    if (!content) return;
    // Looked up by widget, not by area: if the area has since been placed elsewhere, nothing
    // matches and its state there is left alone.
    auto const shown = std::ranges::find(gShown, content, &AreaState::widget);
    if (shown != gShown.end()) {
      (*shown)->timer.Start(0);
      (*shown)->widget = nullptr;
      gShown.erase(shown);
    }
    // The tie is cut by now, so events that hiding sets off no longer reach the area. Deletion
    // waits for the event loop, which lets the widget finish an event that it may be in the middle
    // of.
    content->hide();
    content->deleteLater();
  }

 private:
  HostDialog* const mDialog;
  QWidget* mContent = nullptr;
};

}

AreaState::AreaState(GeUserArea& area)
    : area(&area), timer([this] {
        if (widget) Call([](GeUserArea& called) { called.Timer(BaseContainer()); });
      }) {}

GeUserArea::GeUserArea() : mState(std::make_shared<AreaState>(*this)) {}
GeUserArea::~GeUserArea() {
  // A widget may still hold the state after this; the null tells it that there is no area left to
  // call.
  mState->area = nullptr;
  mState->timer.Start(0);
  std::erase(gShown, mState.get());
}

QWidget* MakeAreaWidget(GeUserArea& area, HostDialog* dialog, Bool takesInput) {
  AreaState& state = AreaState::Of(area);
  // An area is listed once, even when it moves here straight from another widget.
  std::erase(gShown, &state);
  auto* const widget = new AreaWidget(state.shared_from_this(), takesInput);
  state.widget = widget;
  state.dialog = dialog ? dialog->weak_from_this() : std::weak_ptr<HostDialog>();
  // Widget, dialog and entry are in place before the first call into the area, so Init already
  // runs as a shown area.
  gShown.push_back(&state);
  if (!state.Call([](GeUserArea& called) { return called.Init(); })) {
    // The destructor of the widget also clears the state's pointer and takes the entry out of
    // gShown.
    delete widget;
    return nullptr;
  }
  Int32 width = 0, height = 0;
  if (state.Call([&](GeUserArea& called) { return called.GetMinSize(width, height); }))
    widget->setMinimumSize(ToPixels(width), ToPixels(height));
  state.Call([](GeUserArea& called) { return called.InitValues(); });
  return widget;
}

std::unique_ptr<Gadget> MakeArea(GadgetOrder const& order) { return std::make_unique<AreaPlace>(order); }

Bool GeDialog::AddArea(Int32 id, Int32 flags, Int32 w, Int32 h) {
  return mHost->Add(GadgetKind::Area, id, flags, w, h);
}
Bool GeDialog::PlaceArea(GeUserArea& area, Int32 id, Int32 areaFlags) {
  constexpr Int32 Input = 3;
  auto* const place = dynamic_cast<AreaPlace*>(mHost->Find(id));
  // The cast gives null for an unknown id as well as for a gadget of another kind. Either of the
  // two lowest flag bits turns input on.
  if (place) place->Put(area, areaFlags & Input);
  return place;
}

// Testing and clearing the wish is one atomic step, so one raised just afterwards is kept for the
// next round.
void RedrawAreas() {
  for (AreaState* const state : gShown)
    if (state->wantsRedraw.exchange(false)) state->widget->update();
}

// An area may add, move or destroy areas while it handles the message. The loop therefore runs
// over a copy, and looks each pointer up in the live list before using it.
void SendCoreToAreas(Int32 id, BaseContainer const& message) {
  for (AreaState* const state : std::vector(gShown))
    if (std::ranges::find(gShown, state) != gShown.end())
      state->Call([&](GeUserArea& area) { return area.CoreMessage(id, message); });
}
