/*
 * Shows the list of rendered pictures beside a canvas with the chosen one, and keeps both current
 * while a render runs. A timer calls Follow, which matches the rows with the host's pictures,
 * renews outdated thumbnails and hands the shown image to the canvas. Choosing a row goes through
 * Show instead, and both ways end in ShowState, which writes the line below. Pixels are read under
 * HoldPictures and pass through ToScreen. The outside reaches the window only through the
 * functions that MakePictureWindow returns.
 */
#include "cinema/src/gui/desk/PictureWindow.h"

#include <QHBoxLayout>
#include <QLabel>
#include <QListWidget>
#include <QMenuBar>
#include <QMouseEvent>
#include <QPainter>
#include <QPushButton>
#include <QSplitter>
#include <QWheelEvent>
#include <algorithm>
#include <cmath>

#include "cinema/BaseBitmap.h"
#include "cinema/BaseLink.h"
#include "cinema/BaseList2D.h"
#include "cinema/ColorProfile.h"
#include "cinema/Colour.h"
#include "cinema/CommandData.h"
#include "cinema/PictureViewer.h"
#include "cinema/RenderDocument.h"
#include "cinema/src/HostState.h"
#include "cinema/src/gui/Interface.h"
#include "cinema/src/gui/Look.h"
#include "cinema/src/gui/ToQt.h"
#include "cinema/src/gui/desk/MenuFilling.h"
#include "cinema/src/render/PictureNodes.h"

#ifdef __SANITIZE_THREAD__
extern "C" void AnnotateIgnoreReadsBegin(char const* file, int line);
extern "C" void AnnotateIgnoreReadsEnd(char const* file, int line);
#endif

namespace {

constexpr Int32 ToPictureViewer = 3;  // renders, for CheckIsRunning

// The window shows a picture while the render writes it: some pixels may be those of the pass before. The thread
// sanitizer would examine every one of them, and a large picture would take it minutes.
struct ReadsWhatRenders {
#ifdef __SANITIZE_THREAD__
  ReadsWhatRenders() { AnnotateIgnoreReadsBegin(__FILE__, __LINE__); }
  ~ReadsWhatRenders() { AnnotateIgnoreReadsEnd(__FILE__, __LINE__); }
#else
  // Written out though empty: with a constructor of its own, the otherwise unused local object
  // brings no compiler warning.
  ReadsWhatRenders() {}
#endif
};

// As the screen shows it: linear pictures get the curve of sRGB.
QImage ToScreen(BaseBitmap const& bitmap) {
  ReadsWhatRenders const reads;
  // Pictures without a profile, or with one that is not linear, are shown with their values as
  // they are.
  if (!bitmap.GetProfile() || !bitmap.GetProfile()->IsLinear())
    return ToQt(bitmap).convertToFormat(QImage::Format_RGB32);
  constexpr int Steps = 4096;
  // Built once, at the first linear picture. It has 4097 entries, so that 1.0 has its own, and
  // serves all three channels.
  static std::vector<uchar> const curve = [] {
    std::vector<uchar> result(Steps + 1);
    for (int i = 0; i <= Steps; ++i) {
      Float const value = TransformColor(Vector(Float(i) / Steps, 0, 0), COLORSPACETRANSFORMATION::LinearToView).x;
      result[std::size_t(i)] = uchar(std::lround(std::clamp(value, 0.0, 1.0) * 255));
    }
    return result;
  }();
  QImage image(bitmap.GetWidth(), bitmap.GetHeight(), QImage::Format_RGB32);
  std::vector<Float32> row(std::size_t(bitmap.GetWidth()) * 4);
  // 0.5 gives 2048.5 and so entry 2048; values above 1 take the last entry, negative ones the
  // first.
  auto const show = [](Float32 value) {  // what is not a number is black
    return curve[std::size_t(value > 0 ? std::min(value, 1.f) * Steps + 0.5f : 0)];
  };
  for (int y = 0; y < image.height(); ++y) {
    auto* const line = reinterpret_cast<QRgb*>(image.scanLine(y));
    // The row holds four floats for each pixel, of which the fourth is not shown.
    bitmap.ReadRow(0, y, bitmap.GetWidth(), row.data());
    for (std::size_t i = 0; i < row.size(); i += 4)
      line[i / 4] = qRgb(show(row[i]), show(row[i + 1]), show(row[i + 2]));
  }
  return image;
}

// One picture, fitted or enlarged. The wheel enlarges about the pointer, the mouse moves what does not fit.
class Canvas : public QWidget {
 public:
  Canvas() {
    setMinimumSize(160, 120);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Expanding);
  }
  // Zoom and offset stay, so a picture that is still being rendered does not jump with each new
  // look.
  void Show(QImage image) {
    mImage = std::move(image);
    update();
  }
  Float GetZoom() const { return mZoom > 0 ? mZoom : GetFit(); }
  // Keeps the point of the picture under `about` in place. With the pointer 100 right of the
  // middle, no offset and zoom going from 1 to 2, the offset becomes 100 - 100 * 2 = -100: what
  // lay at 100 now lies at 200 - 100. GetZoom must still give the old zoom here, so mZoom is set
  // afterwards.
  void SetZoom(Float zoom, QPointF about) {
    Float const next = std::clamp(zoom, 0.05, 32.0);
    QPointF const middle = QRectF(rect()).center();
    mOffset = (about - middle) - (about - middle - mOffset) * (next / GetZoom());
    mZoom = next;
    update();
  }
  void Fit() {
    mZoom = 0;
    mOffset = {};
    update();
  }

 private:
  // At most 1, so small pictures are not enlarged: 800 × 400 in a canvas of 400 × 300 gives min(1,
  // 0.5, 0.75) = 0.5. The test for a null image also avoids dividing by zero.
  Float GetFit() const {
    if (mImage.isNull()) return 1;
    return std::min({1.0, Float(width()) / mImage.width(), Float(height()) / mImage.height()});
  }
  void paintEvent(QPaintEvent*) override {
    QPainter painter(this);
    painter.fillRect(rect(), QColor(0x28, 0x28, 0x28));
    if (mImage.isNull()) {
      painter.setPen(palette().color(QPalette::Disabled, QPalette::Text));
      painter.drawText(rect(), Qt::AlignCenter, "Nothing was rendered yet");
      return;
    }
    Float const zoom = GetZoom();
    QSizeF const size = QSizeF(mImage.size()) * zoom;
    QPointF const corner = QRectF(rect()).center() + mOffset - QPointF(size.width() / 2, size.height() / 2);
    // Smoothed only when made smaller; enlarged pixels keep their hard edges. The corner is
    // rounded to whole units to keep them steady.
    painter.setRenderHint(QPainter::SmoothPixmapTransform, zoom < 1);
    painter.drawImage(QRectF(QPointF(std::round(corner.x()), std::round(corner.y())), size), mImage);
  }
  void wheelEvent(QWheelEvent* event) override {
    // A usual wheel notch is 120, which gives a factor of 2^0.5, about 1.41; two notches double
    // the size.
    SetZoom(GetZoom() * std::exp2(event->angleDelta().y() / 240.0), event->position());
  }
  void mousePressEvent(QMouseEvent* event) override { mLast = event->position(); }
  void mouseMoveEvent(QMouseEvent* event) override {
    mOffset += event->position() - std::exchange(mLast, event->position());
    // Dragging a fitted picture fixes its present zoom, so it no longer follows the size of the
    // window until Fit is called.
    if (mZoom <= 0) mZoom = GetFit();
    update();
  }
  void mouseDoubleClickEvent(QMouseEvent*) override { Fit(); }

  QImage mImage;
  Float mZoom = 0;  // 0: fitted
  // mOffset leads from the middle of the canvas to the middle of the picture, in units of the
  // widget; mLast is where the mouse was at its last event.
  QPointF mOffset, mLast;
};

// Row i of mHistory belongs to mFrames[i]; whatever changes one must change the other, with the
// list's signals blocked in between.
class Window : public QWidget {
 public:
  Window() : mTimer([this] { Follow(); }) {
    auto* const column = new QVBoxLayout(this);
    column->setContentsMargins(0, 0, 0, 0);
    column->setSpacing(0);
    column->addWidget(mMenus = new QMenuBar);
    auto* const parts = new QSplitter;
    parts->addWidget(mCanvas = new Canvas);
    parts->addWidget(mHistory = new QListWidget);
    parts->setStretchFactor(0, 1);
    parts->setSizes({Look::Scaled(700), Look::Scaled(170)});
    column->addWidget(parts, 1);
    auto* const line = new QHBoxLayout;
    line->setContentsMargins(Look::Scaled(8), Look::Scaled(3), Look::Scaled(8), Look::Scaled(3));
    line->setSpacing(Look::Scaled(8));
    line->addWidget(mState = new QLabel);
    line->addWidget(mOffer = new QPushButton);
    line->addStretch(1);
    column->addLayout(line);
    mState->setObjectName("state");
    mOffer->setObjectName("offer");
    mOffer->hide();
    connect(mOffer, &QPushButton::clicked, [this] { CallCommand(mOffered); });
    mHistory->setIconSize({Look::Scaled(64), Look::Scaled(48)});
    mHistory->setUniformItemSizes(true);
    // Choosing the last row follows the newest picture again; any other row stays chosen while
    // more arrive.
    connect(mHistory, &QListWidget::currentRowChanged, [this](int row) {
      mFollows = row == mHistory->count() - 1;
      Show();
    });
    constexpr Int32 EveryMs = 150;
    // Started last, since Follow uses the widgets made above.
    mTimer.Start(EveryMs);
  }

  void Read() {
    FillMenuBar(*mMenus, "M_PV");
    Follow();
  }

  BaseBitmap* GetShown() const { return GetPicture(GetShownNode()); }

 private:
  // Null if no row is chosen or the node is gone.
  BaseList2D* GetShownNode() const {
    int const row = mHistory->currentRow();
    return row >= 0 && std::size_t(row) < mFrames.size() ? mFrames[std::size_t(row)].node.ForceGetLink() : nullptr;
  }

  struct Frame {
    BaseLink node;
    // -1 marks an entry whose picture was not read yet.
    Int32 change = -1;    // of the picture that its thumbnail shows
    bool isDone = false;  // likewise
  };

  // A film's pictures differ in their numbers, single ones in their names.
  static QString GetLabel(PictureNode const& picture, std::size_t place) {
    String const ofRendering = picture.GetRendering().GetName();
    String const name = ofRendering.IsEmpty() ? picture.GetName() : ofRendering;
    // With neither name, place 2 becomes "Picture 3".
    QString const text = name.IsEmpty() ? QString("Picture %1").arg(place + 1) : ToQt(name);
    return picture.GetRendering().pictureCount > 1 ? text + QString("\nFrame %1").arg(picture.frame) : text;
  }

  void Follow() {
    auto const hold = HoldPictures();
    // A new request brings the view back to the newest picture, even if the user had chosen an
    // older one.
    if (Int32 const requests = CountRequests(); requests != std::exchange(mRequests, requests)) mFollows = true;
    std::vector<BaseList2D*> const frames = ListPictures();
    // Only what is new is read: the others may lie on disk.
    std::size_t known = 0;
    // Counts the entries that agree from the start. A B C against A B D gives 2, so only C is
    // replaced; if A is dropped from the front, all rows are made anew.
    while (known < std::min(frames.size(), mFrames.size()) && mFrames[known].node.ForceGetLink() == frames[known])
      ++known;
    bool const isSame = known == frames.size() && known == mFrames.size();
    if (!isSame) {
      // Otherwise currentRowChanged would alter mFollows and show a picture while rows and mFrames
      // disagree.
      QSignalBlocker const silent(mHistory);
      // Worked out before rows are deleted, because deleting can move the current row.
      int const chosen = mFollows ? int(frames.size()) - 1 : std::min(mHistory->currentRow(), int(frames.size()) - 1);
      while (std::size_t(mHistory->count()) > known) delete mHistory->takeItem(mHistory->count() - 1);
      mFrames.resize(known);
      for (std::size_t i = known; i < frames.size(); ++i) {
        mFrames.emplace_back().node.SetLink(frames[i]);
        new QListWidgetItem(GetLabel(static_cast<PictureNode const&>(*frames[i]), i), mHistory);
      }
      mHistory->setCurrentRow(chosen);
    }
    for (std::size_t i = 0; i < mFrames.size(); ++i) {
      auto const* const node = static_cast<PictureNode*>(mFrames[i].node.ForceGetLink());
      BaseBitmap const* const picture = node ? node->Get() : nullptr;
      bool const isDone = node && node->IsKept();
      bool const isShown = int(i) == mHistory->currentRow();
      // The shown picture is read again if the list changed, as the blocked signal did not draw
      // it, or if it is unfinished and the pause is over. A new change count or state is not held
      // back by the pause.
      bool const isLive = isShown && (!isSame || (!isDone && GetHostClock() >= mNextLook));
      bool const isKnown = picture && picture->GetChangeCount() == mFrames[i].change && isDone == mFrames[i].isDone;
      if (!picture || (isKnown && !isLive)) continue;
      // Noted before the pixels are read, so a change during the reading is noticed at the next
      // turn.
      mFrames[i].change = picture->GetChangeCount();
      mFrames[i].isDone = isDone;
      Int64 const start = GetHostClock();
      QImage const image = ToScreen(*picture);
      mHistory->item(int(i))->setIcon(QPixmap::fromImage(
          image.scaled(mHistory->iconSize() * devicePixelRatioF(), Qt::KeepAspectRatio, Qt::SmoothTransformation)));
      if (isShown) Show(image);
      constexpr Int64 Pause = 4;  // times as long: large pictures leave the user most of the main thread
      // A look that took 40 ms puts off the next one by 160 ms.
      mNextLook = GetHostClock() + Pause * (GetHostClock() - start);
    }
    if (!isSame && mHistory->currentItem()) mHistory->scrollToItem(mHistory->currentItem());
    if (mFrames.empty()) Show(QImage());
    ShowState();
  }

  void Show() {
    auto const hold = HoldPictures();
    BaseBitmap const* const picture = GetShown();
    Show(picture ? ToScreen(*picture) : QImage());
  }
  // The canvas comes first, because the text tells its zoom, which may depend on the new image's
  // size.
  void Show(QImage const& image) {
    mCanvas->Show(image);
    ShowState();
  }

  // The picture's size, and what its renderer tells of it.
  void ShowState() {
    BaseBitmap const* const picture = GetShown();
    mOffered = picture ? picture->GetData(PictureLabel::OfferedCommand).GetInt32() : 0;
    // A command that is offered but not enabled at present keeps its button hidden.
    bool const isOffered = mOffered != 0 && CommandState(mOffered) & CommandEnabled;
    if (isOffered) mOffer->setText(ToQt(CommandName(mOffered)));
    mOffer->setVisible(isOffered);
    if (!picture) return mState->setText(" ");
    QString text = QString("%1 × %2 pixels   shown at %3 %")
                       .arg(picture->GetWidth())
                       .arg(picture->GetHeight())
                       .arg(std::lround(mCanvas->GetZoom() * 100));
    auto const& node = *static_cast<PictureNode const*>(GetShownNode());
    if (Int32 const count = node.GetRendering().pictureCount; count > 1) {
      Int32 place = 1;
      // Counts the nodes before this one: with two of them the place is 3, whatever the frame
      // number is.
      for (GeListNode const* former = node.GetPred(); former; former = former->GetPred()) ++place;
      text += QString("   Frame %1, picture %2 of %3").arg(node.frame).arg(place).arg(count);
    }
    GeData const seconds = picture->GetData(PictureLabel::Seconds);
    // One of three is shown: the renderer's own text first, then the note of a running render
    // while the newest is followed, then the seconds.
    String const told = picture->GetData(PictureLabel::ProgressText).GetString();
    if (!told.IsEmpty())
      text += "   " + ToQt(told);
    else if (CheckIsRunning(ToPictureViewer) && mFollows)
      text += "   Rendering…";
    else if (seconds.GetType() != DataType::None)
      text += QString("   %1 s").arg(seconds.GetInt32());
    if (node.savedAs.IsSet()) text += "   Saved as " + ToQt(node.savedAs.GetFile().GetString());
    mState->setText(text);
  }

  QMenuBar* mMenus;
  Canvas* mCanvas;
  QListWidget* mHistory;
  QLabel* mState;
  QPushButton* mOffer;
  Int32 mOffered = 0;  // a command
  std::vector<Frame> mFrames;
  Int32 mRequests = 0;   // that were followed
  bool mFollows = true;  // the newest
  Int64 mNextLook = 0;   // at the picture that is being rendered
  // Declared last, so it is made after the fields that Follow uses and destroyed before them.
  HostTimer mTimer;
};

}  // namespace

// The casts hold only for a widget made here.
PictureWindow MakePictureWindow() {
  return {new Window, [](QWidget& widget) { static_cast<Window&>(widget).Read(); },
          [](QWidget& widget) { return static_cast<Window&>(widget).GetShown(); }};
}
