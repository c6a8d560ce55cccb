// Widgets that are drawn into pixels, and the style that they have.
#include <QApplication>
#include <QComboBox>
#include <QGroupBox>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPainter>
#include <QPushButton>
#include <QScrollBar>
#include <QStyleOption>
#include <QTreeWidget>
#include <fstream>

#include "cinema/Desktop.h"
#include "cinema/GeDialog.h"
#include "cinema/HostScript.h"
#include "qt/C4DApplicationStyle.h"
#include "qt/QtSetup.h"
#include "qt/WidgetProxyAdapter.h"
#include "support/RunningPlugin.h"

using namespace Kestal::Nubrix;
using Kestal::Pixel;

namespace {

class EmbeddedWidgets : public RunningPlugin {};

// Writes down what reaches it.
struct Listener : QWidget {
  using QWidget::QWidget;
  // The listed events are noted, accepted and kept from QWidget, so its own handling of them
  // doesn't run. The others, such as painting, take their usual way.
  bool event(QEvent* event) override {
    switch (event->type()) {
      case QEvent::MouseButtonPress:
      case QEvent::MouseMove:
      case QEvent::MouseButtonRelease:
      case QEvent::FocusIn:
      case QEvent::FocusOut:
      case QEvent::Enter:
      case QEvent::Leave:
      case QEvent::KeyPress:
        heard.push_back(event->type());
        event->accept();
        return true;
      default:
        return QWidget::event(event);
    }
  }
  std::vector<int> heard;
  // Hands over the list and leaves an empty one, so each check sees only what came since the last.
  std::vector<int> take() { return std::exchange(heard, {}); }
};

}

TEST_F(EmbeddedWidgets, GetWhatTheMouseAndTheKeyboardDo) {
  // The values of QEvent::Type, as the listener stores them.
  constexpr int PRESS = 2, RELEASE = 3, MOVE = 5, KEY = 6, FOCUS_IN = 8, FOCUS_OUT = 9, ENTER = 10, LEAVE = 11;
  using Events = std::vector<int>;
  QWidget root;
  root.resize(101, 51);
  auto *const left = new Listener(&root), *const right = new Listener(&root);
  // Without tracking, Qt widgets expect moves only while a button is down; the right one is to
  // hear them without.
  right->setMouseTracking(true);
  // The left widget covers x from 0 to 39, the right one from 60 to 100. Between them lies bare
  // root, where the presses at x = 50 find nobody.
  left->setGeometry(0, 0, 40, 51);
  right->setGeometry(60, 0, 41, 51);
  WidgetProxyAdapter adapter(&root);
  Qt::KeyboardModifiers const none;

  // A press holds the widget, wherever the mouse goes.
  EXPECT_FALSE(adapter.mousePress(Qt::LeftButton, {50, 10}, none));
  EXPECT_FALSE(adapter.mouseRelease(Qt::LeftButton, {50, 10}, none));
  EXPECT_TRUE(adapter.mousePress(Qt::LeftButton, {10, 10}, none));
  // This point is outside the root, and the release below is over the right widget. Both still go
  // to the left one, which was pressed.
  EXPECT_TRUE(adapter.mouseMove(Qt::LeftButton, {-80, 300}, none));
  EXPECT_TRUE(adapter.mouseRelease(Qt::LeftButton, {70, 10}, none));
  // ENTER comes only with the first move after the press, not before the press.
  EXPECT_EQ(left->take(), (Events{PRESS, ENTER, MOVE, RELEASE}));
  EXPECT_TRUE(adapter.mouseMove(Qt::NoButton, {70, 10}, none));
  // Leaving the root reaches nobody and returns false, but the right widget is told that the mouse
  // has left it.
  EXPECT_FALSE(adapter.mouseMove(Qt::NoButton, {-1, -1}, none));
  EXPECT_EQ(right->take(), (Events{ENTER, MOVE, LEAVE}));

  // Keys go to what was clicked last.
  left->take();
  adapter.setFocusEnable(true);
  // Enabled twice, yet the left widget must hear of the focus only once.
  adapter.setFocusEnable(true);
  adapter.keyboard(Qt::Key_A, "a", none);
  // Escape is not passed on: of the two keys sent, the check below finds one.
  adapter.keyboard(Qt::Key_Escape, {}, none);
  EXPECT_EQ(left->take(), (Events{FOCUS_IN, KEY}));
  adapter.mousePress(Qt::LeftButton, {70, 10}, none);
  adapter.mouseRelease(Qt::LeftButton, {70, 10}, none);
  EXPECT_EQ(left->take(), (Events{FOCUS_OUT}));

  // One that goes meanwhile is forgotten.
  adapter.mousePress(Qt::LeftButton, {70, 10}, none);
  // Deleted while it holds the mouse and the focus. The release must then report that nobody took
  // it, and the key must not reach the dead widget.
  delete right;
  EXPECT_FALSE(adapter.mouseRelease(Qt::LeftButton, {70, 10}, none));
  adapter.keyboard(Qt::Key_A, "a", none);
  EXPECT_EQ(adapter.cursor(), Qt::ArrowCursor);

  adapter.render(1.5, [](int width, int height, unsigned char const*, int bytesPerLine) {
    // Sizes are rounded up: 101 * 1.5 = 151.5 becomes 152, and 51 * 1.5 = 76.5 becomes 77. A row
    // has three bytes per pixel and no padding, 152 * 3 = 456.
    EXPECT_EQ(Pixel(width, height), Pixel(152, 77));
    EXPECT_EQ(bytesPerLine, 456);
  });
  adapter.setWidget(nullptr);
  // Letting go of the root must hide it and clear the mark that the style looks for, whose name is
  // spelled this way in the code.
  EXPECT_FALSE(root.isVisible() || root.property("embeded").toBool());
}

// What both styles draw differently, in a dialog of the host.
struct HostsOwn : GeDialog {
  Bool CreateLayout() override {
    SetTitle("Style");
    AddPushButton(1000, 0, "Press");
    AddSwitch(1001, 0, "Switch");
    AddTextField(1002, BFH_SCALEFIT);
    AddNumberField(1003, 0);
    AddChoice(1004, 0);
    AddOption(1004, 0, "One");
    AddTable(1005, BFH_SCALEFIT, 200, 60);
    return AddSliderField(1006, BFH_SCALEFIT);
  }
};

TEST_F(EmbeddedWidgets, TheirStyleLeavesTheHostAsItIs) {
  constexpr Int32 NON_MODAL = 20, WINDOW = 1000002;
  ASSERT_TRUE(dynamic_cast<C4DApplicationStyle*>(QApplication::style()));
  // Opens a new dialog for each picture and reads the saved file back. The dialog ends with the
  // call, before the next one takes the same window id.
  auto const takePicture = [&](char const* name) {
    HostsOwn dialog;
    EXPECT_TRUE(dialog.Open(NON_MODAL, WINDOW, 0, 0, 300, 200));
    HostScript::Get().Find(WINDOW).Wait(20);
    std::filesystem::path const file = folder / name;
    EXPECT_TRUE(HostScript::Get().Find(WINDOW).Picture(Filename(file.c_str())));
    return QImage(QString::fromStdString(file.string()));
  };
  QImage const with = takePicture("with.png");
  // Two pictures that failed to load would be equal, so this check gives the comparison at the end
  // its meaning.
  EXPECT_FALSE(with.isNull());

  // Without the plug-in
  Restart({});
  host->Launch();
  // Makes sure that the style is really gone; otherwise it would be compared with itself.
  EXPECT_FALSE(dynamic_cast<C4DApplicationStyle*>(QApplication::style()));
  EXPECT_TRUE(takePicture("without.png") == with);
}

TEST_F(EmbeddedWidgets, GroupBoxesLookAsIfTheyFold) {
  // A cast to a reference throws if another style is set, which ends the test at once.
  C4DApplicationStyle const& style = dynamic_cast<C4DApplicationStyle&>(*QApplication::style());
  QGroupBox box("Title");
  box.setCheckable(true);
  box.resize(200, 100);
  QStyleOptionGroupBox option;
  option.initFrom(&box);
  option.subControls = QStyle::SC_GroupBoxCheckBox | QStyle::SC_GroupBoxLabel;
  int const h = option.fontMetrics.height();
  // The contents take the full width and begin 5 below the height of a line of text. With a height
  // of 16 they start at 21 and are 79 high, which reaches the bottom at 100.
  EXPECT_EQ(style.subControlRect(QStyle::CC_GroupBox, &option, QStyle::SC_GroupBoxContents, &box),
            QRect(0, h + 5, 200, 95 - h));
  EXPECT_TRUE(style.subControlRect(QStyle::CC_GroupBox, &option, QStyle::SC_GroupBoxFrame, &box).isNull());

  // A scroll bar with nothing to scroll has no handle.
  auto const draw = [&](int maximum) {
    QImage image(12, 100, QImage::Format_RGB32);
    image.fill(Qt::black);
    QPainter painter(&image);
    QStyleOptionSlider bar;
    bar.rect = image.rect();
    bar.state = QStyle::State_Enabled;
    bar.orientation = Qt::Vertical;
    bar.subControls = QStyle::SC_All;
    bar.maximum = maximum;
    bar.pageStep = 10;
    style.drawComplexControl(QStyle::CC_ScrollBar, &bar, &painter, nullptr);
    return image;
  };
  QImage const empty = draw(0), used = draw(90);
  // Compares a pixel near the top with one near the bottom. With a maximum of 0 both show the same
  // groove. With 90 and a page of 10 the handle stands at the top, and the two differ.
  EXPECT_EQ(empty.pixel(6, 5), empty.pixel(6, 95));
  EXPECT_NE(used.pixel(6, 5), used.pixel(6, 95));
}

TEST_F(EmbeddedWidgets, ListsOfChoicesOpenBelowTheirField) {
  QWidget root;
  auto* const field = new QComboBox(&root);
  field->setGeometry(30, 20, 80, 20);
  root.setGeometry(300, 200, 200, 100);
  QStyleOptionComboBox option;
  option.initFrom(field);
  auto const getPlace = [&] {
    return QApplication::style()->subControlRect(QStyle::CC_ComboBox, &option, QStyle::SC_ComboBoxListBoxPopup, field);
  };
  QRect const usual = getPlace();
  // The mark is set on the root, not on the field, so the style has to find it from the field
  // upwards.
  root.setProperty("embeded", true);
  EXPECT_EQ(getPlace().size(), usual.size());
  // The global point is the root's place plus the field's: 300 + 30 and 200 + 20. The style
  // answers in the field's own coordinates, hence the mapping.
  EXPECT_EQ(getPlace().topLeft(), field->mapFromGlobal(QPoint(330, 220)));
}
