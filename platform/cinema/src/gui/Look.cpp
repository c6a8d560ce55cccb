/*
 * Gives the application its style, colours and font, and builds the labels and folding groups of
 * its windows. Install has to run before widgets are built, because they read Scaled once, in
 * their constructors, and Scaled reads the application's font. Keep only marks a window; the event
 * filter that Install sets up later finds the mark and gives the widgets in that window the host's
 * style. In a group the bar keeps the open state and draws the arrow, while MakeGroup ties it to
 * the content through shared functions.
 */
#include "cinema/src/gui/Look.h"

#include <QApplication>
#include <QFontDatabase>
#include <QHBoxLayout>
#include <QLabel>
#include <QMouseEvent>
#include <QPainter>
#include <QStyle>

#include "cinema/src/gui/HostStyle.h"
#include "cinema/src/gui/ToQt.h"

namespace {

// Both the size that Install sets and the divisor in Scaled, so that sizes written for this font
// come out unchanged.
constexpr int FontSize = 11;

struct PaletteRow {
  QPalette::ColorRole role;
  QRgb color, disabled;
};
constexpr PaletteRow Colors[] = {
    {QPalette::Window, 0x404040, 0x404040},
    {QPalette::WindowText, 0xF0F0F0, 0xA0A0A0},
    {QPalette::Button, 0x333333, 0x3A3A3A},
    {QPalette::ButtonText, 0xC0C0C0, 0x808080},
    {QPalette::Base, 0x505050, 0x484848},
    {QPalette::AlternateBase, 0x484848, 0x484848},
    {QPalette::Text, 0xF0F0F0, 0xA0A0A0},
    {QPalette::PlaceholderText, 0xA0A0A0, 0x808080},
    {QPalette::BrightText, 0xFFFFFF, 0xA0A0A0},
    {QPalette::Highlight, 0x6080C0, 0x606060},
    {QPalette::HighlightedText, 0xFFFFFF, 0xA0A0A0},
    {QPalette::Light, 0x505050, 0x505050},
    {QPalette::Midlight, 0x484848, 0x484848},
    {QPalette::Mid, 0x303030, 0x303030},
    {QPalette::Dark, 0x303030, 0x303030},
    {QPalette::Shadow, 0x202020, 0x202020},
    {QPalette::ToolTipBase, 0x202020, 0x202020},
    {QPalette::ToolTipText, 0xF0F0F0, 0xF0F0F0},
    {QPalette::Link, 0x80A8F0, 0x808080},
    {QPalette::LinkVisited, 0x80A8F0, 0x808080},
};

// A label that a layout may squeeze down to a single ellipsis. A plain QLabel would insist on the
// width of its whole text and widen the window.
class CutLabel : public QLabel {
 public:
  using QLabel::QLabel;
  QSize minimumSizeHint() const override { return {fontMetrics().horizontalAdvance("…"), QLabel::sizeHint().height()}; }

 private:
  // Whether the text fits depends on the present width, so it is decided at each painting, and the
  // tooltip follows: the whole text when cut, none when it fits.
  void paintEvent(QPaintEvent* event) override {
    bool const fits = fontMetrics().horizontalAdvance(text()) <= contentsRect().width();
    setToolTip(fits ? QString() : text());
    if (fits) return QLabel::paintEvent(event);
    QPainter painter(this);
    QString const cut = fontMetrics().elidedText(text(), Qt::ElideRight, contentsRect().width());
    style()->drawItemText(&painter, contentsRect(), int(alignment()), palette(), isEnabled(), cut, foregroundRole());
  }
};

// The head of a group. A click anywhere on it folds the group.
class GroupBar : public QWidget {
 public:
  GroupBar(String const& title, int level, bool isOpen) : mIsOpen(isOpen), mLevel(level) {
    setFixedHeight(Look::Scaled(Look::RowHeight));
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);  // whatever stands in it
    auto* const line = new QHBoxLayout(this);
    // The 18 on the left stay free for the arrow, which paintEvent draws in a square of the same
    // width.
    line->setContentsMargins(Look::Scaled(18), 0, Look::Scaled(4), 0);
    line->setSpacing(Look::Scaled(4));
    QLabel* const text = Look::MakeLabel(title);
    QFont font = text->font();
    font.setBold(true);
    text->setFont(font);
    // Lets clicks on the title through to the bar, which does the folding.
    text->setAttribute(Qt::WA_TransparentForMouseEvents);
    line->addWidget(text, 1);
    mTitle = text;
  }
  std::function<void(bool)> folded;
  void Fold(bool isOpen, bool canOpen) {
    mIsOpen = isOpen;
    mCanOpen = canOpen;
    mTitle->setEnabled(canOpen);
    update();
  }

 private:
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    if (mLevel == 0)
      painter.fillRect(rect(), palette().color(QPalette::Button));
    else
      painter.fillRect(0, height() - 1, width(), 1, palette().color(QPalette::Mid));
    DrawArrow(painter, QRect(0, 0, Look::Scaled(18), height()), mIsOpen ? Qt::DownArrow : Qt::RightArrow,
              palette().color(mCanOpen ? QPalette::Normal : QPalette::Disabled, QPalette::ButtonText));
  }
  void mousePressEvent(QMouseEvent* event) override {
    // Other buttons, and clicks while the group cannot open, are left to the parent widget.
    if (event->button() != Qt::LeftButton || !mCanOpen) return event->ignore();
    mIsOpen = !mIsOpen;
    update();
    // Called without a test, and an empty std::function would throw: whoever makes a bar has to
    // set this, as MakeGroup does.
    folded(mIsOpen);
  }
  QLabel* mTitle;
  bool mIsOpen, mCanOpen = true;
  int const mLevel;
};

constexpr char HostsWindow[] = "window of the host";

// Plug-ins of the process may give the application a style of their own. What belongs to the host gets its style
// before any other one has touched it.
class StyleKeeper : public QObject {
 public:
  // Owns the style, since QWidget::setStyle does not take it over.
  explicit StyleKeeper(QStyle* style) : QObject(qApp), mStyle(style) { style->setParent(this); }

 private:
  // Returns false on every path, so that the widget still gets its Polish event after the style
  // was set.
  bool eventFilter(QObject* object, QEvent* event) override {
    if (event->type() != QEvent::Polish || !object->isWidgetType()) return false;
    auto* const widget = static_cast<QWidget*>(object);
    // A style set on a widget does not pass to its children, so each widget is looked at by itself
    // and searches its parents for the mark.
    for (QWidget const* each = widget; each; each = each->parentWidget())
      if (each->property(HostsWindow).toBool()) {
        widget->setStyle(mStyle);
        break;
      }
    return false;
  }
  QStyle* const mStyle;
};

}

void Look::Install() {
  QApplication::setStyle(MakeHostStyle());
  // A second style object, because QApplication owns the first one and deletes it when somebody
  // sets another.
  qApp->installEventFilter(new StyleKeeper(MakeHostStyle()));
  QPalette palette;
  for (PaletteRow const& row : Colors) {
    // Without a group this sets the colour for all of them, so the disabled one has to come after
    // it.
    palette.setColor(row.role, QColor::fromRgb(row.color));
    palette.setColor(QPalette::Disabled, row.role, QColor::fromRgb(row.disabled));
  }
  QApplication::setPalette(palette);

  QFont font("Inter");
  if (!QFontDatabase::hasFamily("Inter")) {
    font = QFont("DejaVu Sans");
    font.setStretch(QFont::SemiCondensed);
  }
  font.setPixelSize(FontSize);
  QApplication::setFont(font);
}

// StyleKeeper looks for the mark when a widget is polished, usually just before it is first shown.
// Set it before that.
void Look::Keep(QWidget& window) { window.setProperty(HostsWindow, true); }

// Multiplies before it divides and cuts off the rest: at a font of 16, 20 becomes 320 / 11 = 29. A
// font set in points has a pixelSize of -1, which the max keeps from making sizes negative.
int Look::Scaled(int pixels) { return pixels * std::max(1, QApplication::font().pixelSize()) / FontSize; }

QLabel* Look::MakeLabel(String const& text) {
  auto* const label = new CutLabel(ToQt(text));
  label->setTextFormat(Qt::PlainText);
  return label;
}

Look::FoldedGroup Look::MakeGroup(String const& title, int level, Bool isOpen,
                                  std::function<void(QWidget& content)> build, std::function<void(Bool)> folded) {
  auto* const whole = new QWidget;
  auto* const column = new QVBoxLayout(whole);
  column->setContentsMargins(0, 0, 0, 0);
  column->setSpacing(0);
  auto* const bar = new GroupBar(title, level, isOpen);
  auto* const content = new QWidget;
  column->addWidget(bar);
  column->addWidget(content);

  // What is folded is not built before it opens.
  auto const isBuilt = std::make_shared<bool>(false);
  // This function is copied into the bar's callback and into `fold`. The flag is shared between
  // the copies, so that whichever opens the group first builds it and the others don't build
  // again. It is set before `build` runs, so a call from inside does not build twice either.
  auto const show = [content, build, isBuilt](bool on) {
    if (on && !std::exchange(*isBuilt, true)) build(*content);
    content->setVisible(on);
  };
  // The content already lies in `whole` here; shown without a parent it would become a window of
  // its own.
  show(isOpen);
  bar->folded = [show, folded](bool on) {
    show(on);
    if (folded) folded(on);
  };
  auto const fold = [show, bar](Bool on, Bool canOpen) {
    bar->Fold(on, canOpen);
    show(on);
  };
  return {whole, bar, fold};
}
