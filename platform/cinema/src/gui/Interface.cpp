#include "cinema/src/gui/Interface.h"

#include <QApplication>
#include <QKeyEvent>
#include <QPointer>
#include <QScreen>
#include <QWidget>
#include <QWindow>
#include <algorithm>
#include <clocale>
#include <cstdlib>
#include <optional>

#include "cinema/C4DThread.h"
#include "cinema/src/HostState.h"
#include "cinema/src/gui/Area.h"
#include "cinema/src/gui/AttributeManager.h"
#include "cinema/src/gui/ClipText.h"
#include "cinema/src/gui/HostDialog.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/NodePictures.h"
#include "cinema/src/gui/Preferences.h"
#include "cinema/src/gui/ToQt.h"
#include "cinema/src/gui/UserWatch.h"
#include "cinema/src/gui/desk/Desk.h"
#include "cinema/src/gui/desk/Keys.h"
#include "cinema/src/gui/desk/Rescue.h"

namespace {

Bool gIsRunning = false, gIsOwner = false;  // the application may be that of the program around the host
Bool gHasTester = false;                    // whose hands use a screen in the memory
std::vector<std::function<void()>> gToFree;
std::vector<QPointer<QWidget>> gWindows;
QPointer<QWidget> gMainWindow;
std::vector<HostTimer*> gTimers;
Int32 gTurns = 0, gPluginCalls = 0;  // on the stack

bool HasVariable(char const* name) {
  char const* const value = std::getenv(name);
  return value && *value;
}

// Shortcuts work in all windows of the host, with the keys that nothing in them takes.
struct ShortcutFilter : QObject {
  bool eventFilter(QObject* window, QEvent* event) override {
    if (event->type() != QEvent::KeyPress) return false;
    auto const& press = static_cast<QKeyEvent&>(*event);
    return window == gMainWindow ? Keys::Run(press) : Keys::RunBeside(press);
  }
};

// Those with Ctrl also in the windows that plug-ins make themselves, where the others may mean something else.
struct ForeignShortcutFilter : QObject {
  using QObject::QObject;
  // As Qt asks before its own shortcuts: the window may have a use for the key itself.
  static bool IsWanted(QKeyEvent const& press, QWidget& window) {
    QKeyEvent question(QEvent::ShortcutOverride, press.key(), press.modifiers(), press.text());
    question.ignore();
    QApplication::sendEvent(&window, &question);
    return question.isAccepted();
  }
  bool eventFilter(QObject* target, QEvent* event) override {
    auto* const window = event->type() == QEvent::KeyPress ? qobject_cast<QWidget*>(target) : nullptr;
    if (!window || !window->isWindow() || window->isModal() || window->windowType() == Qt::Popup) return false;
    if (std::find(gWindows.begin(), gWindows.end(), window) != gWindows.end()) return false;
    for (auto const& dialog : HostDialog::GetBuilt())
      if (dialog->GetRoot() == window) return false;
    auto const& press = static_cast<QKeyEvent&>(*event);
    return press.modifiers() & Qt::ControlModifier && !IsWanted(press, *window) && Keys::RunBeside(press);
  }
};

QtMessageHandler gPrint = nullptr;

void (*gOnScreenLost)() = nullptr;
Bool gIsScreenLost = false;

void TellScreenIsLost() {
  if (!gOnScreenLost || !GeIsMainThread()) return;
  gIsRunning = false;
  gIsScreenLost = true;
  std::exchange(gOnScreenLost, nullptr)();
}

// Without a screen Qt complains of what its driver lacks, at every window.
void Print(QtMsgType type, QMessageLogContext const& context, QString const& text) {
  if (text.startsWith("The X11 connection broke") || text.startsWith("The Wayland connection")) TellScreenIsLost();
  if (!text.startsWith("This plugin does not support") && !text.startsWith("QStandardPaths: XDG_RUNTIME_DIR not set"))
    gPrint(type, context, text);
}

void FreeNow() {
  // Whoever is freed may leave something else behind.
  while (!gToFree.empty())
    for (auto const& free : std::exchange(gToFree, {})) free();
  QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
}

}

void StartInterface() {
  if (!HasInterface()) return;
  gIsOwner = !QCoreApplication::instance();
  gIsRunning = gIsOwner || qobject_cast<QApplication*>(QCoreApplication::instance());
  if (!gIsOwner) return;
  // Without a screen Qt draws into memory. It refers to the arguments as long as the application lives.
  static char name[] = "cinemahost", platform[] = "-platform", offscreen[] = "offscreen";
  static char* arguments[4];
  std::ranges::copy(std::initializer_list<char*>{name, platform, offscreen, nullptr}, arguments);  // it takes some out
  bool const hasScreen = HasVariable("DISPLAY") || HasVariable("WAYLAND_DISPLAY") || HasVariable("QT_QPA_PLATFORM");
  static int count;
  count = hasScreen ? 1 : 3;
  QCoreApplication::setAttribute(Qt::AA_ShareOpenGLContexts);
  gPrint = qInstallMessageHandler(Print);
  gHasTester = qgetenv("QT_QPA_PLATFORM") == "Offscreen";  // Qt itself takes both
  new QApplication(count, arguments);
  QApplication::setQuitOnLastWindowClosed(false);
  std::setlocale(LC_NUMERIC, "C");  // Qt takes the user's, and numbers in files would get commas
  Look::Install();
  WatchUser();
  qApp->installEventFilter(new ForeignShortcutFilter(qApp));
}

void ServeInterface() {
  if (!gIsRunning) return;
  struct Turn {
    Turn() { ++gTurns; }
    ~Turn() { --gTurns; }
  } const turn;
  RedrawAreas();
  QCoreApplication::processEvents();
  TellHandledDialogs();
  HostTimer::RunAll();
  HostDialog::RunSteps();
  if (gTurns == 1 && gPluginCalls == 0) FreeNow();
}

void CloseWindows() {
  HostDialog::CloseAll();
  Rescue::End();
  Desk::Forget();  // without a question: nobody can keep the host from ending now
  for (QWidget* const window : GetWindows()) window->close();
  EndAttributeManager();
  EndPreferences();
  if (gIsRunning) FreeNow();  // plug-ins free their GUIs while they are still there
}

void EndInterface() {
  if (!gIsRunning) return;
  FreeNow();
  gWindows.clear();
  ForgetNodePictures();
  ForgetTexts();
  gIsRunning = false;
  if (!gIsOwner) return;
  delete qApp;
  qInstallMessageHandler(gPrint);
}

void OnScreenLost(void (*act)()) {
  gOnScreenLost = act;
  // Other libraries end it without a word. Then what was made after this line is gone already.
  static bool const isKnown = std::atexit(TellScreenIsLost) == 0;
  (void)isKnown;
}

Bool IsScreenLost() { return gIsScreenLost; }

Bool IsInterfaceRunning() { return gIsRunning; }
Bool IsSomebodyThere() {
  if (!gIsRunning || gHasTester) return gIsRunning;
  return QGuiApplication::platformName() != "offscreen" && QGuiApplication::platformName() != "minimal";
}

Bool IsMouseHeld() { return gIsRunning && QGuiApplication::mouseButtons() != Qt::NoButton; }

void FreeLater(std::function<void()> free) {
  if (gIsRunning)
    gToFree.push_back(std::move(free));
  else
    free();
}

PluginCall::PluginCall() { ++gPluginCalls; }
PluginCall::~PluginCall() { --gPluginCalls; }

HostTimer::HostTimer(std::function<void()> run) : mRun(std::move(run)) { gTimers.push_back(this); }
HostTimer::~HostTimer() { std::erase(gTimers, this); }

void HostTimer::Start(Int32 ms) {
  mInterval = ms;
  mLast = GetHostClock();
}

void HostTimer::RunAll() {
  // What one of them does may end others.
  for (HostTimer* const timer : std::vector(gTimers)) {
    Int64 const now = GetHostClock();
    if (std::ranges::find(gTimers, timer) == gTimers.end() || !timer->IsRunning()) continue;
    if (now - timer->mLast < timer->mInterval) continue;
    timer->mLast = now;
    timer->mRun();
  }
}

void SetMainWindow(QWidget& window) { gMainWindow = &window; }
QWidget* GetMainWindow() { return gMainWindow; }

void StandBeforeMainWindow(QWidget& window) {
  if (!gMainWindow || gMainWindow == &window) return;
  // Window managers keep only dialogs before the window that they belong to. One that is minimised would be lost.
  if (window.windowType() != Qt::Dialog)
    window.setWindowFlags(Qt::Dialog | Qt::WindowMaximizeButtonHint | Qt::WindowCloseButtonHint);
  window.winId();  // makes both
  gMainWindow->winId();
  window.windowHandle()->setTransientParent(gMainWindow->windowHandle());
}

static constexpr int Gap = 2;  // between windows: managers are not exact to the pixel

// At the side of one that leaves enough room there, the nearest to where it would stand otherwise.
static std::optional<QPoint> FindFreePlace(QRect const& usual, QRect const& screen,
                                           std::vector<QWindow*> const& taken) {
  std::optional<QPoint> best;
  for (QWindow const* const beside : taken) {
    QRect const edge = beside->frameGeometry() + QMargins(Gap, Gap, Gap, Gap);
    for (QPoint const corner :
         {QPoint(edge.right() + 1, usual.top()), QPoint(edge.left() - usual.width(), usual.top()),
          QPoint(usual.left(), edge.bottom() + 1), QPoint(usual.left(), edge.top() - usual.height())}) {
      QRect const place(corner, usual.size());
      bool const isFree =
          std::ranges::none_of(taken, [&](auto* each) { return each->frameGeometry().intersects(place); });
      auto const getWay = [&](QPoint const& to) { return (to - usual.topLeft()).manhattanLength(); };
      if (isFree && screen.contains(place) && (!best || getWay(corner) < getWay(*best))) best = corner;
    }
  }
  return best;
}

// What a window on top gave to another, until that closes: unless the user has moved it since, or others stand there.
class LentRoom : public QObject {
 public:
  LentRoom(QWindow& lender, QRect const& former, QRect const& left, QWidget& window)
      : QObject(&window), mLender(&lender), mFormer(former), mLeft(left) {
    window.installEventFilter(this);
  }
  bool eventFilter(QObject* window, QEvent* event) override {
    if (event->type() != QEvent::Hide || event->spontaneous()) return false;
    deleteLater();
    constexpr int Inexact = 8;
    QWindow const* const closed = static_cast<QWidget*>(window)->windowHandle();
    QWindow const* const main = gMainWindow ? gMainWindow->windowHandle() : nullptr;
    auto const isFree = [&](QWindow const* other) {
      return !other->isExposed() || other == closed || other == main || other == mLender ||
             !other->frameGeometry().intersects(mFormer);
    };
    bool const isAsLeft = mLender && mLender->isVisible() &&
                          (mLender->position() - mLeft.topLeft()).manhattanLength() <= Inexact &&
                          std::abs(mLender->width() - mLeft.width()) <= Inexact;
    if (isAsLeft && std::ranges::all_of(QGuiApplication::topLevelWindows(), isFree)) mLender->setGeometry(mFormer);
    return false;
  }

 private:
  QPointer<QWindow> mLender;
  QRect const mFormer, mLeft;
};

// Both share the screen: one goes to the side where it is already, as narrow as it must be, the other has the rest.
static void MakeRoom(QWindow& onTop, QWidget& window, QRect const& usual, QRect const& screen) {
  bool const isWhole = onTop.windowStates() & (Qt::WindowMaximized | Qt::WindowFullScreen);
  if (isWhole) onTop.showNormal();
  QMargins const frame = onTop.frameMargins();
  int const ofFrame = usual.width() - window.width();
  int const least = onTop.minimumWidth() + frame.left() + frame.right(),
            leastOfNew = window.minimumSizeHint().width() + ofFrame;
  QRect part = onTop.frameGeometry() & screen, rest = usual;
  part.setWidth(std::min(part.width(), std::max(least, screen.width() - usual.width() - Gap)));
  rest.setWidth(std::max(leastOfNew, std::min(rest.width(), screen.width() - part.width() - Gap)));
  bool const isLeft = onTop.frameGeometry().center().x() <= screen.center().x();
  part.moveLeft(isLeft ? screen.left() : screen.right() + 1 - part.width());
  rest.moveLeft(isLeft ? screen.right() + 1 - rest.width() : screen.left());
  QRect const left = part.marginsRemoved(frame);
  if (!isWhole) new LentRoom(onTop, onTop.geometry(), left, window);  // the window owns it
  onTop.setGeometry(left);
  window.resize(rest.width() - ofFrame, window.height());
  window.move(rest.topLeft());
}

void StandBesideWhatStaysOnTop(QWidget& window, bool isPlaced) {
  QRect const screen = window.screen()->availableGeometry();
  std::vector<QWindow*> onTop;
  for (QWindow* const other : QGuiApplication::topLevelWindows())
    if (other != window.windowHandle() && other->isExposed() && other->type() != Qt::ToolTip &&
        other->flags() & Qt::WindowStaysOnTopHint && other->frameGeometry().intersects(screen))
      onTop.push_back(other);
  if (onTop.empty()) return;

  // It will have a frame as the main window has.
  QWindow const* const main = gMainWindow ? gMainWindow->windowHandle() : nullptr;
  QRect usual = window.rect().marginsAdded(main ? main->frameMargins() : QMargins());
  if (isPlaced)
    usual.moveTopLeft(window.pos());
  else
    usual.moveCenter((gMainWindow ? gMainWindow->frameGeometry() : screen).center());
  usual.moveTop(std::max(screen.top(), std::min(usual.top(), screen.bottom() + 1 - usual.height())));
  int hidden = 0;
  for (QWindow const* const other : onTop) {
    QRect const common = other->frameGeometry() & usual;
    hidden += common.width() * common.height();
  }
  // Who has both open may have put one a little over the other.
  constexpr int Bearable = 4;  // a part of the window
  if (hidden <= (window.isVisible() ? usual.width() * usual.height() / Bearable : 0)) return;
  if (auto const place = FindFreePlace(usual, screen, onTop)) return window.move(*place);
  auto const getArea = [](QWindow const* each) { return each->width() * each->height(); };
  MakeRoom(**std::ranges::max_element(onTop, {}, getArea), window, usual, screen);
}

void ShowWindow(QWidget& window, String const& title, Int32 width, Int32 height) {
  bool const isKnown = std::ranges::any_of(gWindows, [&](auto const& each) { return each == &window; });
  std::erase_if(gWindows, [&](auto const& each) { return !each || each == &window; });
  gWindows.push_back(&window);
  static ShortcutFilter filter;
  window.installEventFilter(&filter);
  Look::Keep(window);
  window.setWindowTitle(ToQt(title));
  if (!isKnown) {
    QSize const needed = window.sizeHint();
    QSize size(width > 0 ? width : needed.width(), height > 0 ? height : needed.height());
    if (QGuiApplication::platformName() != "offscreen") size = size.boundedTo(window.screen()->availableSize());
    window.resize(size);
  }
  if (!window.isVisible()) StandBeforeMainWindow(window);
  StandBesideWhatStaysOnTop(window, isKnown);
  window.show();
  window.raise();
  window.activateWindow();
}

std::vector<QWidget*> GetWindows() {
  std::vector<QWidget*> open;
  for (auto const& window : gWindows)
    if (window && window->isVisible()) open.push_back(window);
  return open;
}

void Describe(QWidget const& window, HostWindow& record) {
  record.x = window.x();
  record.y = window.y();
  record.width = window.width();
  record.height = window.height();
  record.pixelRatio = window.devicePixelRatioF();
  record.focused = window.isActiveWindow();
  record.native = reinterpret_cast<void*>(window.winId());
}

Bool IsReachable(QWidget const& widget) {
  QWidget const* const modal = QApplication::activeModalWidget();
  return widget.isVisible() && widget.isEnabled() && (!modal || modal == &widget || modal->isAncestorOf(&widget));
}
