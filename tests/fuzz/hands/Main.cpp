// hands SEED [COUNT]: for each seed somebody plays at the desk while a picture renders: clicks, drags, keys, menus,
// boxes and closed windows, wherever the dice fall.
#include <QApplication>
#include <QCursor>
#include <QFileDialog>
#include <QMenuBar>
#include <QPointer>
#include <QTimer>
#include <iostream>
#include <optional>

#include "cinema/CommandData.h"
#include "cinema/Desktop.h"
#include "cinema/HostScript.h"
#include "cinema/MainLoop.h"
#include "cinema/NodeTypes.h"
#include "cinema/RenderData.h"
#include "cinema/src/gui/Hand.h"
#include "fuzz/storm/Documents.h"
#include "fuzz/storm/Seeds.h"
#include "menu/CommandIds.h"
#include "plugin/PluginIds.h"

using namespace Kestal::Nubrix;
namespace fs = std::filesystem;

namespace {

constexpr char const* PICTURE = "picture.png";

// The hands move by a timer, so that they also reach what waits for them in a loop of its own: boxes, menus, drags.
class Hands {
 public:
  Hands(Host& host, Dice& dice) : mHost(host), mDice(dice) {}

  void live() {
    constexpr Int32 LONGEST_WAIT = 100000;
    openDocument();
    ShowDesktop();
    moveLater();
    while (mLeft > 0) {
      keepQuick();
      keepRendering();
      layAnswers();
      mHost.Pump(2);
    }
    if (!mHost.PumpUntil([] { return findWindows().empty(); }, LONGEST_WAIT)) report("a window does not close");
    mLife.reset();
    StopAllThreads();  // previews of what was made here may take minutes
    while (BaseDocument* open = GetFirstDocument()) KillDocument(open);
    mHost.Pump();
  }

 private:
  static constexpr Int32 MOVES = 250;

  // --- what they play with ---

  void openDocument() {
    std::vector<Filename> const files = {Filename(fs::absolute(PICTURE).c_str())};
    if (mDice.chance(0.4)) {
      BaseDocument* const made = makeDocument(mDice, files, mDice.chance(0.3));
      InsertDocument(made);
      SetActiveDocument(made);
      return;
    }
    CallCommand(HostCommand::NewDocument);
    for (Int32 const command : {Osphere, Ocube, ObjectType::Sky, CommandId::PhysicalMaterial, CommandId::HairMaterial})
      CallCommand(command);
  }
  // Large pictures and millions of hairs say no more than small ones.
  static void keepQuick() {
    BaseDocument* const document = GetActiveDocument();
    if (!document) return;
    limitHair(*document);
    if (document->GetActiveRenderData()) limitRender(*document);
  }
  static void keepRendering() {
    if (CommandState(CommandId::Interactive) == CommandEnabled) CallCommand(CommandId::Interactive);
  }
  // Nobody looks for files: they could be those of others.
  void layAnswers() {
    HostScript& script = HostScript::Get();
    script.Reset();
    for (Int32 i = 0; i < 5; ++i) {
      char const* const file = mDice.pick(std::initializer_list<char const*>{"hands.json", "hands.c4d", PICTURE, "x"});
      script.Answer(Ask::File, mDice.chance(0.2) ? GeData(false) : GeData(Filename(fs::absolute(file).c_str())));
    }
    script.Always(Ask::File, GeData(false));
    if (mLeft > 0) return;
    script.Always(Ask::Question, GeData("Stop Rendering"), "still being rendered");
    for (char const* const question : {"Save the changes", "never saved"})
      script.Always(Ask::Question, GeData("Don't Save"), question);
  }

  // --- where ---

  // In an order that does not depend on where they lie in the memory.
  static std::vector<QWidget*> findWindows() {
    std::vector<QWidget*> windows;
    for (QWidget* const window : QApplication::topLevelWidgets())
      if (window->isVisible() && window->windowHandle() && window->windowType() != Qt::ToolTip)
        windows.push_back(window);
    std::ranges::stable_sort(windows, {}, [](QWidget* window) { return window->windowTitle(); });
    return windows;
  }
  QWidget* pickWindow() {
    if (QWidget* const popup = QApplication::activePopupWidget(); popup && !mDice.chance(0.1)) return popup;
    if (QWidget* const modal = QApplication::activeModalWidget()) return modal;
    std::vector<QWidget*> const windows = findWindows();
    return windows.empty() ? nullptr : mDice.pick(windows);
  }
  QWidget& pickWidget(QWidget& window) {
    QList<QWidget*> inside = window.findChildren<QWidget*>();
    inside.removeIf([&](QWidget* each) { return !each->isVisible() || each->window() != &window; });
    return inside.empty() || mDice.chance(0.1) ? window : *mDice.pick(inside);
  }
  QPoint pickPlace(QWidget const& widget) { return {mDice.roll(widget.width()), mDice.roll(widget.height())}; }
  QUALIFIER pickQualifier() {
    return mDice.pick(
        std::initializer_list<QUALIFIER>{{}, {}, {}, {}, {}, QUALIFIER::Shift, QUALIFIER::Ctrl, QUALIFIER::Alt});
  }

  // --- how ---

  void moveLater() {
    QTimer::singleShot(1, &*mLife, [this] { move(); });
  }

  void move() {
    constexpr unsigned LONGEST_MOVE = 240;  // seconds
    moveLater();                            // first: the move may wait for the next one
    alarm(LONGEST_MOVE);
    for (QWidget* const window : findWindows())
      if (auto* const files = qobject_cast<QFileDialog*>(window)) return files->reject();
    if (!mHeld) mHeld = findHeld();  // a click has begun a drag
    if (mHeld) return drag();
    if (mLeft-- <= 0) return leave();

    QWidget* const window = pickWindow();
    if (!window) return ShowDesktop();
    struct Action {
      char const* name;
      Int32 weight;
      void (Hands::*act)(QWidget& window);
    };
    static constexpr Action ACTIONS[] = {
        {"click", 50, &Hands::click}, {"press", 15, &Hands::press},    {"key", 15, &Hands::type},
        {"menu", 8, &Hands::useMenu}, {"wheel", 5, &Hands::turnWheel}, {"resize", 2, &Hands::resize},
        {"close", 3, &Hands::close},  {"open", 4, &Hands::open},
    };
    Int32 chosen = mDice.roll(102);
    Action const* action = ACTIONS;
    while (chosen >= action->weight) chosen -= action++->weight;
    std::cout << "  " << action->name << " in " << window->metaObject()->className() << " \""
              << window->windowTitle().toStdString() << '"' << std::flush;
    (this->*action->act)(*window);
  }

  static Int32 findHeld() {
    Qt::MouseButtons const held = QApplication::mouseButtons();
    if (held & Qt::LeftButton) return 1;
    if (held & Qt::RightButton) return 2;
    return held ? 3 : 0;
  }

  static void tell(QWidget const& widget, QPoint at) {
    std::cout << ": " << widget.metaObject()->className() << ' ' << widget.objectName().toStdString() << ' ' << at.x()
              << ' ' << at.y() << std::endl;
  }

  void click(QWidget& window) {
    QWidget& widget = pickWidget(window);
    QPoint const at = pickPlace(widget);
    tell(widget, at);
    QCursor::setPos(widget.mapToGlobal(at));
    Hand::Click(widget, at.x(), at.y(), mDice.chance(0.8) ? 1 : 1 + mDice.roll(3), pickQualifier(), mDice.chance(0.15));
  }

  void press(QWidget& window) {
    QWidget& widget = pickWidget(window);
    QPoint const at = pickPlace(widget);
    tell(widget, at);
    mCaught = &widget;
    mHeld = mDice.chance(0.8) ? 1 : 1 + mDice.roll(3);
    Hand::Reveal(widget, at.x(), at.y());
    QCursor::setPos(widget.mapToGlobal(at));
    Hand::Press(widget, at.x(), at.y(), mHeld, pickQualifier());
  }
  // Until the button is let go, over whatever lies there.
  void drag() {
    std::vector<QWidget*> const windows = findWindows();
    if (windows.empty()) return ShowDesktop();
    QWidget& target = pickWidget(*mDice.pick(windows));
    QPoint const place = target.mapToGlobal(pickPlace(target));
    if (mDice.chance(0.7)) QCursor::setPos(place);
    // What was pressed may lose its window, or a dialog come in front of it: it never hears then that the button is let
    // go.
    auto const getCaught = [&]() -> QWidget& {
      QWidget* const dialog = QApplication::activeModalWidget();
      if (!mCaught || !mCaught->window()->windowHandle()) return dialog ? *dialog : target;
      return dialog && dialog != mCaught->window() ? *dialog : *mCaught;
    };
    QPoint const at = getCaught().mapFromGlobal(place);
    if (mDice.chance(0.7)) return Hand::Move(getCaught(), at.x(), at.y(), pickQualifier());
    if (mDice.chance(0.1)) Hand::Key(getCaught(), Key::Escape);
    Hand::Release(getCaught(), at.x(), at.y(), std::exchange(mHeld, 0));
  }

  void type(QWidget& window) {
    constexpr Int32 NAMED[] = {Key::Enter, Key::Enter,  Key::Tab,      Key::Tab,    Key::Escape, Key::Delete,
                               Key::Space, Key::Up,     Key::Down,     Key::Left,   Key::Right,  Key::Backspace,
                               Key::Home,  Key::PageUp, Key::PageDown, Key::Insert, Key::End};
    constexpr std::string_view TYPED = "0123456789.-+*ABCDEFGHIJKLMNOPQRSTUVWXYZ";  // no way into other folders
    Int32 const key = mDice.chance(0.5) ? mDice.pick(NAMED) : mDice.pick(TYPED);
    std::cout << ": " << key << std::endl;
    Hand::Key(window, key, pickQualifier());
  }

  void useMenu(QWidget& window) {
    QList<QMenuBar*> bars = window.findChildren<QMenuBar*>();
    bars.removeIf([](QMenuBar* bar) { return !bar->isVisible() || bar->actions().empty(); });
    if (bars.empty()) return click(window);
    QMenuBar& bar = *mDice.pick(bars);
    QPoint const at = bar.actionGeometry(mDice.pick(bar.actions())).center();
    tell(bar, at);
    Hand::Click(bar, at.x(), at.y());
  }

  void turnWheel(QWidget& window) {
    QWidget& widget = pickWidget(window);
    QPoint const at = pickPlace(widget);
    tell(widget, at);
    Hand::Wheel(widget, at.x(), at.y(), mDice.chance(0.5) ? 120 : -120, pickQualifier());
  }

  void resize(QWidget& window) {
    std::cout << std::endl;
    window.resize(1 + mDice.roll(1600), 1 + mDice.roll(1000));
  }

  void close(QWidget& window) {
    std::cout << std::endl;
    window.close();
  }

  // Menus lead to all of them, but seldom by chance.
  void open(QWidget& window) {
    constexpr Int32 COMMANDS[] = {CommandId::About,        CommandId::Preferences,     CommandId::UsageData,
                                  CommandId::ColorMapping, CommandId::RenderPasses,    CommandId::FrameBuffer,
                                  CommandId::Converter,    CommandId::MaterialLibrary, HostCommand::RenderSettings};
    if (QApplication::activePopupWidget() || QApplication::activeModalWidget()) return click(window);
    Int32 const command = mDice.pick(COMMANDS);
    std::cout << ": " << CommandName(command).ToUtf8() << std::endl;
    CallCommand(command);
  }

  // One after the other; questions come on the way.
  void leave() {
    layAnswers();
    QWidget* window = QApplication::activePopupWidget();
    if (!window) window = QApplication::activeModalWidget();
    if (std::vector<QWidget*> const windows = findWindows(); !window && !windows.empty()) window = mDice.pick(windows);
    if (window) window->close();
  }

  Host& mHost;
  Dice& mDice;
  std::optional<QObject> mLife{std::in_place};  // the hands rest when it ends
  Int32 mLeft = MOVES, mHeld = 0;               // moves; the button that is down
  QPointer<QWidget> mCaught;                    // where it went down
};

void live(Host& host, Dice& dice) {
  fs::copy_file(SOURCE_DIR "/tests/fuzz/seeds/ImageFile/png", PICTURE, fs::copy_options::overwrite_existing);
  Hands(host, dice).live();
}

}

int main(int argc, char** argv) {
  // Written like this it is a screen in the memory at which somebody sits: boxes and drags wait for the hands.
  setenv("QT_QPA_PLATFORM", "Offscreen", 1);
  for (char const* const screen : {"DISPLAY", "WAYLAND_DISPLAY"}) unsetenv(screen);
  auto const load = [](Host& host) { return host.Load(Filename(PLUGIN)) != nullptr; };
  return runSeeds(argc, argv, {.renderer = VideoPostType::Renderer, .load = load, .live = live});
}
