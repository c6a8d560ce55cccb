/*
 * Shows the list of an ErrorWindow as a small window that stays on top. Each refresh builds all
 * entries anew from the messages and swaps them in as the content of the scroll area. Clicks go
 * the other way: buttons of an entry call back into the ErrorWindow with the index of their
 * message, the check box sets its display mode, and closing clears it.
 */
#include "nubrixui/src/ErrorView.h"

#include <QCheckBox>
#include <QHBoxLayout>
#include <QLabel>
#include <QPainter>
#include <QPainterPath>
#include <QPushButton>
#include <QScrollArea>
#include <QSignalBlocker>

#include "nubrixui/ErrorWindow.h"
#include "nubrixui/src/QtText.h"

namespace Kestal::Nubrix {

namespace {

constexpr int MOST_SHOWN = 200, SIGN_SIZE = 20;
constexpr int ALL = 0, NO_WARNINGS = 1;

// A yellow triangle for warnings, a red disc for errors.
QPixmap makeSign(bool isError) {
  QPixmap sign(SIGN_SIZE, SIGN_SIZE);
  sign.fill(Qt::transparent);
  QPainter painter(&sign);
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(Qt::NoPen);
  painter.setBrush(isError ? QColor(0xD0, 0x50, 0x48) : QColor(0xE0, 0xB0, 0x40));
  if (isError) {
    painter.drawEllipse(QRectF(1, 1, 18, 18));
  } else {
    QPolygonF const triangle({{10, 1.5}, {19, 18}, {1, 18}});
    // The outline has the colour of the filling; its round joins soften the corners of the
    // triangle.
    painter.setPen(QPen(painter.brush(), 1.5, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    painter.drawPolygon(triangle);
  }
  painter.setPen(QPen(isError ? Qt::white : QColor(0x30, 0x28, 0x10), 2.2, Qt::SolidLine, Qt::RoundCap));
  painter.drawLine(QPointF(10, isError ? 5.5 : 7.5), QPointF(10, 11.5));
  // With the round cap of the pen a single point becomes the dot of the exclamation mark.
  painter.drawPoint(QPointF(10, 15));
  return sign;
}

// The buttons keep a reference to messages and the index, not the entry's data, so the ErrorWindow
// has to outlive the widget and the index must be the one in its own list.
QWidget* makeEntry(ErrorWindow& messages, int index, ErrorWindow::Shown const& shown) {
  auto* const entry = new QWidget;
  auto* const row = new QHBoxLayout(entry);
  row->setContentsMargins(8, 8, 8, 8);
  row->setSpacing(8);
  auto* const sign = new QLabel;
  sign->setPixmap(makeSign(shown.message.severity > 0));
  row->addWidget(sign, 0, Qt::AlignTop);

  auto* const column = new QVBoxLayout;
  row->addLayout(column, 1);
  auto* const text = new QLabel(toQt(shown.message.message));
  // Without this the label would guess the format, and a message with angle brackets could be
  // taken for markup.
  text->setTextFormat(Qt::PlainText);
  text->setWordWrap(true);
  text->setTextInteractionFlags(Qt::TextSelectableByMouse);
  column->addWidget(text);
  if (!shown.message.link.empty()) {
    // The link is escaped because it stands inside a quoted attribute, which a quotation mark in
    // it would end early.
    auto* const link =
        new QLabel(QString("<a href=\"%1\">Read more</a>").arg(toQt(shown.message.link).toHtmlEscaped()));
    link->setOpenExternalLinks(true);
    column->addWidget(link);
  }
  if (!shown.message.callbacks.empty()) {
    auto* const buttons = new QHBoxLayout;
    for (int i = 0; i < shown.message.callbacks.size(); ++i) {
      auto* const button = new QPushButton(toQt(shown.message.callbacks[i].label));
      QObject::connect(button, &QPushButton::clicked, entry, [&messages, index, i] { messages.clickButton(index, i); });
      buttons->addWidget(button);
    }
    buttons->addStretch();
    column->addLayout(buttons);
  }
  if (shown.count > 1) {
    auto* const count = new QLabel(QString("%1 times").arg(shown.count));
    count->setForegroundRole(QPalette::PlaceholderText);
    row->addWidget(count, 0, Qt::AlignTop);
  }
  return entry;
}

}

ErrorView::ErrorView(ErrorWindow& messages)
    : QWidget(nullptr, Qt::Dialog | Qt::WindowCloseButtonHint | Qt::WindowDoesNotAcceptFocus), mMessages(messages) {
  // Showing the window leaves the active one active; the window flag above does the same for
  // clicks into this one.
  setAttribute(Qt::WA_ShowWithoutActivating);
  setWindowFlag(Qt::WindowStaysOnTopHint);  // the frame buffer would hide why its picture is black
  setWindowTitle("Nubrix messages");
  auto* const column = new QVBoxLayout(this);
  column->setContentsMargins(0, 0, 0, 0);
  column->setSpacing(0);
  mList = new QScrollArea;
  mList->setFrameShape(QFrame::NoFrame);
  mList->setWidgetResizable(true);
  mList->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  column->addWidget(mList, 1);

  auto* const foot = new QHBoxLayout;
  foot->setContentsMargins(8, 6, 8, 6);
  foot->setSpacing(6);
  // The foot has to stay the second item of the column: refresh asks item 1 for its height.
  column->addLayout(foot);
  mOnlyErrors = new QCheckBox("Show errors only");
  connect(mOnlyErrors, &QCheckBox::toggled, this,
          [this](bool on) { mMessages.setDisplayMode(on ? NO_WARNINGS : ALL); });
  foot->addWidget(mOnlyErrors);
  foot->addStretch();
  auto* const close = new QPushButton("Close");
  connect(close, &QPushButton::clicked, this, [this] { this->close(); });
  foot->addWidget(close);
}

// Who closes the window has read what is in it.
void ErrorView::closeEvent(QCloseEvent* event) {
  // Both the button and the frame of the window lead here, but a plain hide does not and leaves
  // the messages in place.
  mMessages.clear();
  QWidget::closeEvent(event);
}

void ErrorView::refresh() {
  // Setting the check box from the display mode would otherwise emit toggled and set that mode
  // again from within the refresh.
  QSignalBlocker const quiet(mOnlyErrors);
  mOnlyErrors->setChecked(mMessages.getDisplayMode() == NO_WARNINGS);
  auto const messages = mMessages.getMessages();
  auto* const content = new QWidget;
  auto* const column = new QVBoxLayout(content);
  column->setContentsMargins(0, 0, 0, 0);
  column->setSpacing(0);
  // Only the newest 200 become widgets: of 250 messages, 249 down to 50 are shown, and the last
  // line speaks of 50 older ones.
  int const first = std::max(0, messages.size() - MOST_SHOWN);
  for (int i = messages.size() - 1; i >= first; --i) {
    QWidget* const entry = makeEntry(mMessages, i, messages[i]);
    entry->setAutoFillBackground(true);
    // The shade follows the index and not the row, so an entry keeps it when a newer message is
    // appended and appears above.
    entry->setBackgroundRole(i % 2 ? QPalette::Window : QPalette::AlternateBase);
    column->addWidget(entry);
  }
  if (first > 0) column->addWidget(new QLabel(QString("… and %1 older ones").arg(first)), 0, Qt::AlignCenter);
  column->addStretch();
  // A button of the former list may be what led here.
  if (QWidget* const former = mList->takeWidget()) {
    // Deleting at once could destroy a button whose click is still being handled, so the old
    // content is hidden now and deleted later by the event loop.
    former->hide();
    former->deleteLater();
  }
  mList->setWidget(content);
  constexpr int WIDTH = 520, LARGEST_HEIGHT = 300;
  // Wrapped text needs more height in a narrow window, so the height is asked for at the width of
  // a first opening.
  int const needed = content->heightForWidth(WIDTH) + layout()->itemAt(1)->sizeHint().height();
  // A visible window that is high enough keeps its size. A hidden one opens 520 wide and as high
  // as needed, up to 300: 180 stays 180, 700 becomes 300.
  if (!isVisible() || height() < needed) resize(isVisible() ? width() : WIDTH, std::min(needed, LARGEST_HEIGHT));
}

}
