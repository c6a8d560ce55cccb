// The window, and the way of mouse and keyboard into the widget that it shows.
#include "dialogs/MaterialLibraryDialog.h"

#include <algorithm>

#include "cinema/Menus.h"
#include "cinema/RenderTypes.h"
#include "qt/WidgetProxyAdapter.h"
#include "utils/Converter.h"

namespace Kestal::Nubrix {

namespace {

constexpr Int32 GROUP = 900, AREA = 1000, MESSAGE = 1001;
// Takes away the bit that stretches and keeps the one that claims space, so the label stands in
// the middle of the window.
constexpr Int32 CENTRED = (BFH_SCALEFIT & ~FitH) | (BFV_SCALEFIT & ~FitV);
constexpr Int32 LOADING_INTERVAL = 50;  // ms between two looks whether it has ended

namespace Input {
constexpr Int32 Device = FourCC("ipdv"), Channel = FourCC("ipca"), Value = FourCC("ipva"), X = FourCC("ipvx"),
                Y = FourCC("ipvy"), Qualifier = FourCC("ipqa"), DoubleClick = FourCC("ipdb"), Text = FourCC("iptx");
constexpr Int32 Mouse = FourCC("mous"), Keyboard = FourCC("keyb");
constexpr Int32 Left = 1, Right = 2, Middle = 3, Wheel = 100;
}
constexpr Int32 FOCUS_GAINED = FourCC("fcon"), FOCUS_LOST = FourCC("fcof");
constexpr Int32 CURSOR_WANTED = FourCC("cinf"), CURSOR_REMOVED = FourCC("cirm");

struct KeyPair {
  Int32 host;
  int qt;
};
// Keys whose codes differ between the host and Qt. A key that is not listed is passed on with the
// host's code.
constexpr KeyPair KEYS[] = {{Key::Backspace, Qt::Key_Backspace},
                            {Key::Tab, Qt::Key_Tab},
                            {Key::Enter, Qt::Key_Enter},
                            {Key::Escape, Qt::Key_Escape},
                            {Key::Space, Qt::Key_Space},
                            {Key::Delete, Qt::Key_Delete},
                            {Key::Up, Qt::Key_Up},
                            {Key::Down, Qt::Key_Down},
                            {Key::Left, Qt::Key_Left},
                            {Key::Right, Qt::Key_Right},
                            {Key::PageUp, Qt::Key_PageUp},
                            {Key::PageDown, Qt::Key_PageDown},
                            {Key::Home, Qt::Key_Home},
                            {Key::End, Qt::Key_End},
                            {Key::Insert, Qt::Key_Insert}};

struct CursorPair {
  int qt;  // Qt::CursorShape
  Int32 host;
};
// Searched by the Qt shape, so several of them may share one of the host: the waiting and the busy
// cursor both become Busy. A shape that is not listed is shown as the arrow.
constexpr CursorPair CURSORS[] = {{Qt::CrossCursor, Cursor::Pick},        {Qt::WaitCursor, Cursor::Busy},
                                  {Qt::IBeamCursor, Cursor::Text},        {Qt::SizeVerCursor, Cursor::SizeV},
                                  {Qt::SizeHorCursor, Cursor::SizeH},     {Qt::SizeAllCursor, Cursor::SizeAll},
                                  {Qt::PointingHandCursor, Cursor::Hand}, {Qt::ForbiddenCursor, Cursor::Forbidden},
                                  {Qt::WhatsThisCursor, Cursor::Help},    {Qt::BusyCursor, Cursor::Busy},
                                  {Qt::OpenHandCursor, Cursor::Grab},     {Qt::ClosedHandCursor, Cursor::Grab}};

// The host's three lowest bits are Shift, Ctrl and Alt, and Qt has the same order from bit 25 on.
// Shift with Alt is 5, and 5 << 25 is 0x0A000000, Qt's flags for these two. Higher bits are masked
// off, as they would turn into other modifiers.
Qt::KeyboardModifiers toModifiers(Int32 qualifier) { return Qt::KeyboardModifiers::fromInt((qualifier & 7) << 25); }

}

// --- the area ---

MaterialLibraryUserArea* MaterialLibraryUserArea::mLastMouseMoveUi = nullptr;

// The adapter is made from the parameter and not from mBrowser, which is declared after it and so
// is still empty at that point.
MaterialLibraryUserArea::MaterialLibraryUserArea(SharedPtr<MaterialLibraryBrowser> const& browser)
    : mPixels(BaseBitmap::Alloc()),
      mAdapter(std::make_unique<WidgetProxyAdapter>(browser->getDialogWidget())),
      mBrowser(browser) {
  connectActions();
  mAdapter->setContextMenuCallback([this](QWidget* widget, Pixel const& position) { onContextMenu(widget, position); });
}

MaterialLibraryUserArea::~MaterialLibraryUserArea() {
  // The callback that runs when the pointer leaves finds its area through this static pointer, and
  // would otherwise call one that is gone.
  if (mLastMouseMoveUi == this) mLastMouseMoveUi = nullptr;
  disconnectActions();
}

void MaterialLibraryUserArea::invalidateDialogHandle() { mAdapter->setParentWindowHandle({}); }

Bool MaterialLibraryUserArea::Init() {
  // A change in the widget leads to a redraw of the area, and this in turn fetches the new pixels
  // from the adapter.
  mAdapter->setRedrawCallBack([this] { Redraw(); });
  return true;
}

Bool MaterialLibraryUserArea::GetMinSize(Int32& w, Int32& h) {
  w = mAdapter->getMinimalWidth();
  h = mAdapter->getMinimalHeight();
  return true;
}

void MaterialLibraryUserArea::Sized(Int32, Int32) { synchronizePosition(); }

// Tells the widget which window it lies in and where. It is called on resizing, drawing and mouse
// events, because the area can move within its window without a change of size. Without a window
// the last position stays.
void MaterialLibraryUserArea::synchronizePosition() {
  HostWindow const* const window = GetDialog() ? GetDialog()->GetWindow() : nullptr;
  Int32 x = 0, y = 0;
  if (!window || !LocalToWindow(&x, &y)) return;
  mAdapter->setParentWindowHandle({window->native});
  mAdapter->synchronizeWithWindow(x, y, GetWidth(), GetHeight());
}

void MaterialLibraryUserArea::DrawMsg(Int32, Int32, Int32, Int32, BaseContainer const&) {
  synchronizePosition();
  mAdapter->render(mAdapter->getDevicePixelRatio(),
                   [this](int width, int height, unsigned char const* pixels, int bytesPerLine) {
                     constexpr Int32 DEPTH = 24, BYTES = 3, DONE = 1;
                     if (!mPixels) return;
                     // The bitmap is kept between draws and made anew when either side is too
                     // small. After 800 x 600, a picture of 400 x 300 uses its upper left part.
                     if (mPixels->GetWidth() < width || mPixels->GetHeight() < height)
                       if (mPixels->Init(width, height, DEPTH) != DONE) return;
                     // Copied row by row, since a row in memory may be longer than width * 3
                     // bytes. The product is computed in 64 bits so that a large picture can't
                     // overflow it.
                     for (int y = 0; y < height; ++y)
                       mPixels->WriteRow(0, y, width, pixels + int64_t(y) * bytesPerLine, BYTES, ColourMode::Rgb8);
                     // The source is measured in pixels of the picture and the target in units of
                     // the area, so a picture rendered at a higher pixel ratio is scaled to fit.
                     PutBitmap(mPixels.get(), 0, 0, GetWidth(), GetHeight(), 0, 0, width, height, 0);
                   });
}

// Keys count as handled whatever the widget does with them. Mouse events count so if their place
// can be converted and their channel is known; other devices are left to the host.
Bool MaterialLibraryUserArea::InputEvent(BaseContainer const& event) {
  Int32 const channel = event.GetInt32(Input::Channel);
  switch (event.GetInt32(Input::Device)) {
    case Input::Keyboard:
      keyboardEvent(channel, event);
      return true;
    case Input::Mouse:
      return mouseEvent(channel, event);
    default:
      return false;
  }
}

void MaterialLibraryUserArea::keyboardEvent(Int32 channel, BaseContainer const& event) {
  // Letters and digits need no entry in the table, because Qt uses their ASCII codes: 'A' is 65 in
  // both. The typed text is passed separately.
  auto const key = std::ranges::find(KEYS, channel, &KeyPair::host);
  mAdapter->keyboard(key != std::end(KEYS) ? key->qt : channel, Converter::convertString(event.GetString(Input::Text)),
                     toModifiers(event.GetInt32(Input::Qualifier)));
}

Bool MaterialLibraryUserArea::mouseEvent(Int32 channel, BaseContainer const& event) {
  synchronizePosition();
  Int32 x = event.GetInt32(Input::X), y = event.GetInt32(Input::Y);
  if (!GlobalToLocal(&x, &y)) return false;
  // The event belongs to the caller and is valid just for this call, during which the browser may
  // start a drag that needs it. The earlier pointer is put back at the end instead of null, so a
  // nested event does not take it from the outer one.
  BaseContainer const* const outer = std::exchange(mCurrentInput, &event);
  Bool isHandled = true;
  if (channel == Input::Left || channel == Input::Middle)
    mouseClickEvent(channel, {x, y}, event);
  else if (channel == Input::Right)
    mAdapter->contextMenu({x, y});
  else if (channel == Input::Wheel)
    mAdapter->mouseWheel({x, y}, event.GetInt32(Input::Value));
  else
    isHandled = false;
  mCurrentInput = outer;
  return isHandled;
}

// Handles a whole click, from press to release, before it returns. A double click is passed on by
// itself, without following the mouse.
void MaterialLibraryUserArea::mouseClickEvent(Int32 channel, Pixel position, BaseContainer const& event) {
  Qt::MouseButton const button = channel == Input::Left ? Qt::LeftButton : Qt::MiddleButton;
  Qt::KeyboardModifiers const modifiers = toModifiers(event.GetInt32(Input::Qualifier));
  if (event.GetBool(Input::DoubleClick)) return mAdapter->mouseDoubleClick(button, position, modifiers);

  // Until the button is released the widget follows the mouse.
  mAdapter->mousePress(button, position, modifiers);
  MouseDragStart(channel, position.x, position.y, MOUSEDRAGFLAGS::DONTHIDEMOUSE);
  Float dx = 0, dy = 0;
  BaseContainer state;
  while (MouseDrag(&dx, &dy, &state) == MOUSEDRAGRESULT::CONTINUE) {
    Int32 x = state.GetInt32(Input::X), y = state.GetInt32(Input::Y);
    // The place from the host is used when the state has content and can be converted. Otherwise
    // the last place is moved on by the reported delta, which is subtracted: at x = 100 a dx of 3
    // gives 97.
    bool const isKnown = state.GetId() && GlobalToLocal(&x, &y);
    position = isKnown ? Pixel(x, y) : Pixel(position.x - int(dx), position.y - int(dy));
    mAdapter->mouseMove(button, position, toModifiers(state.GetInt32(Input::Qualifier)));
  }
  MouseDragEnd();
  // Sent however the drag ended, so the widget is not left with a pressed button. The place is the
  // last one known.
  mAdapter->mouseRelease(button, position, Qt::NoModifier);
}

Bool MaterialLibraryUserArea::Message(BaseContainer const& message, BaseContainer& result) {
  switch (message.GetId()) {
    case FOCUS_GAINED:
    case FOCUS_LOST:
      mAdapter->setFocusEnable(message.GetId() == FOCUS_GAINED);
      break;
    case CURSOR_WANTED:
      return tellCursor(message, result);
    case CURSOR_REMOVED:
      // A place outside the widget ends the hover state of whatever lay under the pointer.
      mAdapter->mouseMove(Qt::NoButton, {-1, -1}, Qt::NoModifier);
      break;
  }
  return GeUserArea::Message(message, result);
}

// Answers which cursor and which bubble help belong to the pointer's place. If the place can't be
// converted, the result stays empty, yet the message still counts as answered.
Bool MaterialLibraryUserArea::tellCursor(BaseContainer const& request, BaseContainer& result) {
  constexpr Int32 SCREEN_X = 3, SCREEN_Y = 4, SHAPE = 1, BUBBLE = 2;
  Int32 x = request.GetInt32(SCREEN_X), y = request.GetInt32(SCREEN_Y);
  if (ScreenToLocal(&x, &y)) {
    // The move has to come first: the cursor and the tool tip asked for below are those of the
    // part of the widget that the pointer has reached.
    mAdapter->mouseMove(Qt::NoButton, {x, y}, Qt::NoModifier);
    auto const cursor = std::ranges::find(CURSORS, mAdapter->cursor(), &CursorPair::qt);
    result.SetId(CURSOR_WANTED);
    result.SetInt32(SHAPE, cursor != std::end(CURSORS) ? cursor->host : Cursor::Arrow);
    if (String const bubble = mAdapter->toolTip(); !bubble.empty()) {
      ::String text;
      Converter::ConvertString(bubble, text);
      result.SetString(BUBBLE, text);
    }
  }
  mLastMouseMoveUi = this;
  // The callback captures nothing and goes through the static pointer, which it empties as it
  // reads it. So an area gets the message once, and one destroyed meanwhile gets none.
  RemoveLastCursorInfo([] {
    BaseContainer answer;
    if (auto* const last = std::exchange(mLastMouseMoveUi, nullptr))
      last->Message(BaseContainer(CURSOR_REMOVED), answer);
  });
  return true;
}

void MaterialLibraryUserArea::onContextMenu(QWidget* widget, Pixel const& position) {
  // A negative index means that no material lies there, and no menu is shown.
  int const material = mBrowser->materialIndexByPosition(widget, position);
  if (material < 0) return;
  constexpr Int32 FIRST_ACTION = 900000, AT_THE_MOUSE = -1, FLAGS = 72;
  auto const actions = mBrowser->getMaterialMenuActions(material);
  BaseContainer menu;
  for (int i = 0; i < actions.size(); ++i) {
    ::String text;
    Converter::ConvertString(actions[i].first, text);
    menu.SetString(FIRST_ACTION + i, text);
  }
  // Takes the first id off again, so entry 900002 is action 2. A menu closed without a choice
  // gives a negative number, which the range check below drops.
  Int32 const chosen = ShowPopupMenu(GetDialog(), AT_THE_MOUSE, AT_THE_MOUSE, menu, FLAGS) - FIRST_ACTION;
  if (chosen >= 0 && chosen < actions.size()) actions[chosen].second(material);
}

// --- the dialog ---

MaterialLibraryDialog::MaterialLibraryDialog(SharedPtr<MaterialLibraryBrowser> const& browser)
    : mArea(browser), mBrowser(browser) {}
MaterialLibraryDialog::~MaterialLibraryDialog() = default;

// Succeeds even if the library is missing, as the window then shows a message. The timer runs
// while loading goes on and not after a failure.
Bool MaterialLibraryDialog::CreateLayout() {
  SetTitle("Nubrix Material Library");
  BeginGroup(GROUP, BFH_SCALEFIT | BFV_SCALEFIT, 1, 1);
  SetGap(0, 0);
  SetPadding(0, 0, 0, 0);
  bool const isLoaded = addContent();
  EndGroup();
  if (!isLoaded) SetTimer(LOADING_INTERVAL);
  return true;
}

// Adds one of three things: the area, the failure message or the loading message. The result tells
// whether loading has ended, not whether it went well, so a failed library is not waited for.
bool MaterialLibraryDialog::addContent() {
  bool const isLoaded = mBrowser->isLibraryLoaded();
  if (isLoaded && mBrowser->getLibrary()) {
    AddArea(AREA, BFH_SCALEFIT | BFV_SCALEFIT);
    PlaceArea(mArea, AREA);
  } else {
    AddLabel(MESSAGE, CENTRED, isLoaded ? "Failed to load material library" : "Loading...");
  }
  return isLoaded;
}

void MaterialLibraryDialog::Timer(BaseContainer const&) {
  if (!mBrowser->isLibraryLoaded()) return;
  // Zero stops the timer, so the content is exchanged once.
  SetTimer(0);
  // The loading message has to leave the group before the content is added, and the group is laid
  // out again afterwards.
  ClearGroup(GROUP);
  addContent();
  Relayout(GROUP);
}

// The area is a member and outlives the window. Its handle is emptied here and set again when the
// area is next placed in a window.
void MaterialLibraryDialog::DestroyWindow() {
  mBrowser->closeBiggerPreview();
  mArea.invalidateDialogHandle();
}

}
