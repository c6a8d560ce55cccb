/*
 * Shows a part of the picture and turns mouse and keys into moves, zooms, picks and render
 * regions. Each change of the view ends in changeView, which orders the visible part from the
 * owner. The answer comes to take, is converted in strips by convertNextRows and replaces mShown
 * only when complete; until then paintEvent draws the older sheet, over mOverview where that
 * leaves gaps. mCorner and mZoom link picture and canvas coordinates, while regions are kept as
 * fractions of the picture.
 */
#include "nubrixui/src/Canvas.h"

#include <QMouseEvent>
#include <QPainter>
#include <QTimer>
#include <chrono>
#include <cmath>

namespace Kestal::Nubrix {

namespace {

// Zoom is the number of canvas pixels to one pixel of the picture.
constexpr double LEAST_ZOOM = 1.0 / 64, GREATEST_ZOOM = 64;
constexpr int ROWS_AT_ONCE = 16, LONGEST_TURN_MS = 5;
constexpr int CLICK_REACH = 4;  // a press that moves further is a drag

// Adding 0.5 rounds to the nearest step: 0.5 gives 127.5 and becomes 128. Values outside 0 to 1
// are cut off first, as they would not fit into a byte.
uchar toByte(float value) { return uchar(std::clamp(value, 0.f, 1.f) * 255 + 0.5f); }

}

Canvas::Canvas(Owner& owner) : mOwner(owner) {
  setObjectName("canvas");
  // Without tracking, Qt sends moves only while a button is down, and the pointed pixel would not
  // follow the mouse.
  setMouseTracking(true);
  setFocusPolicy(Qt::ClickFocus);
  // Qt then leaves the background alone, so paintEvent has to fill the whole area itself.
  setAttribute(Qt::WA_OpaquePaintEvent);
  setMinimumSize(160, 90);
}

// ---- what is in view

void Canvas::setFrameSize(Pixel size) {
  if (size == mFrameSize) return;
  mFrameSize = size;
  // Both sheets are placed by pixel coordinates of the former size and would land in the wrong
  // spot.
  mShown = mOverview = {};
  mIsFitted ? fit() : changeView();
}

void Canvas::setChannel(int channel) {
  if (channel == mChannel) return;
  mChannel = channel;
  // The overview would fill gaps with the former channel. mShown may stay on the screen until the
  // new picture replaces it.
  mOverview = {};
  changeView();
}

void Canvas::fit() {
  mIsFitted = true;
  // The 1.0 keeps small pictures from being enlarged. On a canvas of 1280 x 720 a picture of 1920
  // x 1080 gets zoom 0.667, one of 640 x 360 gets 1 and starts at (320, 180).
  if (mFrameSize.x > 0 && mFrameSize.y > 0)
    mZoom =
        std::clamp(std::min({double(width()) / mFrameSize.x, double(height()) / mFrameSize.y, 1.0}), LEAST_ZOOM, 1.0);
  place({(width() - mFrameSize.x * mZoom) / 2, (height() - mFrameSize.y * mZoom) / 2});
}

void Canvas::zoom(double zoom, QPointF const& fixedPoint) {
  QPointF const pixel = toPicture(fixedPoint);
  mZoom = std::clamp(zoom, LEAST_ZOOM, GREATEST_ZOOM);
  mIsFitted = false;
  // Chosen so that the pixel under fixedPoint stays there: with the corner at 0 and the zoom going
  // from 1 to 2, point 100 shows pixel 100, and the corner moves to -100. place may still shift it
  // at the edges.
  place(fixedPoint - pixel * mZoom);
}

// A picture smaller than the canvas stays in its middle, a larger one covers it.
void Canvas::place(QPointF const& corner) {
  // On a canvas 800 wide, a picture of 600 starts at 100, and one of 1000 may start between -200
  // and 0. Rounding keeps the corner on whole canvas pixels.
  auto const keep = [](double position, double picture, double canvas) {
    if (picture <= canvas) return std::round((canvas - picture) / 2);
    return std::round(std::clamp(position, canvas - picture, 0.0));
  };
  mCorner = {keep(corner.x(), mFrameSize.x * mZoom, width()), keep(corner.y(), mFrameSize.y * mZoom, height())};
  changeView();
}

QPointF Canvas::toPicture(QPointF const& point) const { return (point - mCorner) / mZoom; }
QPointF Canvas::toCanvas(QPointF const& pixel) const { return pixel * mZoom + mCorner; }

void Canvas::changeView() {
  update();
  QPointF const first = toPicture({0, 0}), last = toPicture({double(width()), double(height())});
  PictureOrder order;
  order.channel = mChannel;
  // Rounded outwards, so that pixels cut by the canvas edge are ordered too, then limited to the
  // picture.
  order.min = {std::clamp(int(std::floor(first.x())), 0, mFrameSize.x),
               std::clamp(int(std::floor(first.y())), 0, mFrameSize.y)};
  order.max = {std::clamp(int(std::ceil(last.x())), 0, mFrameSize.x),
               std::clamp(int(std::ceil(last.y())), 0, mFrameSize.y)};
  Pixel const part(order.max.x - order.min.x, order.max.y - order.min.y);
  // Samples are reduced for a small zoom but never multiplied: 1000 pixels at zoom 0.5 are ordered
  // as 500 samples, 200 pixels at zoom 4 as 200.
  double const scale = std::min(mZoom, 1.0);
  order.size = {std::max(1, int(std::round(part.x * scale))), std::max(1, int(std::round(part.y * scale)))};
  if (part.x > 0 && part.y > 0) mOwner.orderPicture(order);
  mOwner.viewChanged();
}

// ---- the way of a picture to the screen

void Canvas::take(std::shared_ptr<ShownPicture> picture) {
  // Orders are answered later, so a picture may arrive for a channel or size that has changed
  // since; it is dropped.
  if (picture->order.channel != mChannel || !(picture->frameSize == mFrameSize)) return;
  Pixel const size = picture->pixels.getSize();
  if (size.x < 1 || size.y < 1) return;
  // While a conversion is under way its next turn is already posted. That turn goes on with the
  // new picture from row 0; starting another here would leave two chains running.
  bool const isBusy = bool(mIncoming);
  mIncoming = std::move(picture);
  mConverted = {QImage(size.x, size.y, QImage::Format_RGB32), mIncoming->order, mIncoming->passes};
  mConvertedRows = 0;
  if (!isBusy) convertNextRows();
}

// The application's colours can be had on the main thread only, which must stay free: a large picture takes several
// turns.
void Canvas::convertNextRows() {
  if (!mIncoming) return;
  auto const start = std::chrono::steady_clock::now();
  Pixel const size = mIncoming->pixels.getSize();
  while (mConvertedRows < size.y) {
    int const count = std::min(ROWS_AT_ONCE, size.y - mConvertedRows);
    BitmapImpl<Rgb, false> rows(size.x, count);
    std::copy_n(&mIncoming->pixels(0, mConvertedRows), int64_t(size.x) * count, rows.data());
    mOwner.convertPicture(rows);
    for (int y = 0; y < count; ++y) {
      auto* const line = reinterpret_cast<QRgb*>(mConverted.image.scanLine(mConvertedRows + y));
      for (int x = 0; x < size.x; ++x) {
        Rgb const& pixel = rows(x, y);
        line[x] = qRgb(toByte(pixel.r), toByte(pixel.g), toByte(pixel.b));
      }
    }
    mConvertedRows += count;
    // Checked after each strip, so every turn converts at least one, however slow the
    // application's conversion is.
    if (std::chrono::steady_clock::now() - start > std::chrono::milliseconds(LONGEST_TURN_MS) &&
        mConvertedRows < size.y) {
      // With this as context, Qt drops the call if the canvas is destroyed first.
      QTimer::singleShot(0, this, [this] { convertNextRows(); });
      return;
    }
  }
  mShown = std::exchange(mConverted, {});
  mIncoming.reset();
  // A sheet of the whole picture also serves as background for later views. The copy is cheap, as
  // QImage shares its pixels.
  if (mShown.order.min == Pixel() && mShown.order.max == mFrameSize) mOverview = mShown;
  update();
  mOwner.viewChanged();
}

void Canvas::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  painter.fillRect(rect(), palette().color(QPalette::Shadow));
  if (mFrameSize.x < 1 || mFrameSize.y < 1) {
    painter.setPen(palette().color(QPalette::Disabled, QPalette::WindowText));
    painter.drawText(rect(), Qt::AlignCenter, "Nothing rendered yet");
    return;
  }
  painter.fillRect(QRectF(mCorner, QSizeF(mFrameSize.x * mZoom, mFrameSize.y * mZoom)), Qt::black);
  QPointF const first = toPicture({0, 0}), last = toPicture({double(width()), double(height())});
  PictureOrder const& order = mShown.order;
  // Compares the sheet with the visible part cut to the picture, so empty space around a small
  // picture does not count as a gap.
  bool const coversAll = order.min.x <= std::max(first.x(), 0.0) && order.min.y <= std::max(first.y(), 0.0) &&
                         order.max.x >= std::min(last.x(), double(mFrameSize.x)) &&
                         order.max.y >= std::min(last.y(), double(mFrameSize.y));
  if (!coversAll) draw(painter, mOverview);
  draw(painter, mShown);
  drawRegions(painter);
}

void Canvas::draw(QPainter& painter, Sheet const& sheet) const {
  if (sheet.image.isNull()) return;
  if (mZoom >= 1 && sheet.isExact()) return drawPixels(painter, sheet);
  QPointF const from = toCanvas({double(sheet.order.min.x), double(sheet.order.min.y)}),
                to = toCanvas({double(sheet.order.max.x), double(sheet.order.max.y)});
  QRectF place(from, to);
  // What was made for this zoom is shown as it is.
  if (std::abs(place.width() - sheet.image.width()) <= 1 && std::abs(place.height() - sheet.image.height()) <= 1)
    return painter.drawImage(QPointF(std::round(from.x()), std::round(from.y())), sheet.image);
  // Reached, for example, by an old sheet after a zoom: it is stretched smoothly until the new one
  // arrives.
  painter.setRenderHint(QPainter::SmoothPixmapTransform);
  painter.drawImage(place, sheet.image);
}

// The same rounding as for the pointer: what is under it is what is shown there.
void Canvas::drawPixels(QPainter& painter, Sheet const& sheet) const {
  // Limited to the canvas, so the work depends on its size and not on the zoom.
  QRect const place = QRectF(toCanvas({double(sheet.order.min.x), double(sheet.order.min.y)}),
                             toCanvas({double(sheet.order.max.x), double(sheet.order.max.y)}))
                          .toAlignedRect()
                          .intersected(rect());
  if (place.isEmpty()) return;
  // The source column for each canvas column is worked out once for all rows. At zoom 4 with the
  // corner at 0, canvas column 7 has its centre at 1.875 and shows pixel 1, column 8 at 2.125
  // shows pixel 2. The clamp catches edges that were rounded outwards.
  std::vector<int> columns(place.width());
  for (int x = 0; x < place.width(); ++x)
    columns[x] = std::clamp(int(std::floor(toPicture({place.x() + x + 0.5, 0}).x())) - sheet.order.min.x, 0,
                            sheet.image.width() - 1);
  QImage pixels(place.size(), QImage::Format_RGB32);
  int former = -1;
  for (int y = 0; y < place.height(); ++y) {
    int const row = std::clamp(int(std::floor(toPicture({0, place.y() + y + 0.5}).y())) - sheet.order.min.y, 0,
                               sheet.image.height() - 1);
    auto* const line = reinterpret_cast<QRgb*>(pixels.scanLine(y));
    // Neighbouring rows often show the same pixels: at zoom 4 about three of four are copies of
    // the one above. Starting from -1, the first row is never taken for a copy.
    if (row == std::exchange(former, row)) {
      std::copy_n(reinterpret_cast<QRgb const*>(pixels.constScanLine(y - 1)), place.width(), line);
      continue;
    }
    auto const* const source = reinterpret_cast<QRgb const*>(sheet.image.constScanLine(row));
    for (int x = 0; x < place.width(); ++x) line[x] = source[columns[x]];
  }
  painter.drawImage(place.topLeft(), pixels);
}

Optional<Pixel> Canvas::findPixel(QPointF const& place) const {
  QPointF const point = toPicture({std::floor(place.x()) + 0.5, std::floor(place.y()) + 0.5});
  // floor rather than a plain cast: -0.5 becomes -1 and lies outside, where a cast would give
  // pixel 0.
  Pixel const pixel(int(std::floor(point.x())), int(std::floor(point.y())));
  if (pixel.x < 0 || pixel.y < 0 || pixel.x >= mFrameSize.x || pixel.y >= mFrameSize.y) return {};
  return pixel;
}

Optional<Pixel> Canvas::getPointedPixel() const { return mHasPointer ? findPixel(mPointer) : Optional<Pixel>(); }

QColor Canvas::getShownColor(Pixel pixel) const {
  PictureOrder const& order = mShown.order;
  if (mShown.image.isNull() || pixel.x < order.min.x || pixel.y < order.min.y || pixel.x >= order.max.x ||
      pixel.y >= order.max.y)
    return {};
  // The sheet may hold fewer samples than pixels: with 1000 pixels in 500 samples, pixel 501 reads
  // sample 250. The 64-bit product keeps large sizes from overflowing.
  int const x = int(int64_t(pixel.x - order.min.x) * mShown.image.width() / (order.max.x - order.min.x)),
            y = int(int64_t(pixel.y - order.min.y) * mShown.image.height() / (order.max.y - order.min.y));
  return mShown.image.pixelColor(x, y);
}

// ---- mouse and keys

void Canvas::resizeEvent(QResizeEvent*) {
  // A fitted picture follows the canvas size until the user zooms or moves it.
  mIsFitted ? fit() : place(mCorner);
  mOwner.canvasResized();
}

void Canvas::wheelEvent(QWheelEvent* event) {
  // Qt reports 120 for a usual wheel notch; two notches double the zoom.
  double const notches = event->angleDelta().y() / 120.0;
  double next = mZoom * std::pow(std::sqrt(2.0), notches);
  // On the way from far to near every pixel is seen as it is once.
  if ((mZoom < 0.999 && next > 1) || (mZoom > 1.001 && next < 1) || std::abs(next - 1) < 0.02) next = 1;
  zoom(next, event->position());
  event->accept();
}

void Canvas::mousePressEvent(QMouseEvent* event) {
  mPressed = mPointer = event->position();
  mIsClick = true;
  mIsMoving = event->button() == Qt::MiddleButton;
  if (mIsMoving) return setCursor(Qt::ClosedHandCursor);
  if (!mHasRegionTool || event->button() != Qt::LeftButton || mFrameSize.x < 1) return;
  // Searched from the last region, which is drawn on top. If none is hit, the index ends at -1 and
  // a new region begins.
  for (mDraggedRegion = int(mRegions.size()) - 1; mDraggedRegion >= 0; --mDraggedRegion)
    if (getRegion(mDraggedRegion).contains(mPressed)) return;
  mIsNewRegion = true;
  QPointF const pixel = toPicture(mPressed);
  mRegions.push_back({pixel.x() / mFrameSize.x, pixel.y() / mFrameSize.y, 0, 0});
  mDraggedRegion = int(mRegions.size()) - 1;
}

void Canvas::mouseMoveEvent(QMouseEvent* event) {
  QPointF const moved = event->position() - mPointer;
  mPointer = event->position();
  mHasPointer = true;
  // Counts both directions together: 3 across and 2 down make 5, a drag. Coming back does not make
  // it a click again.
  if ((mPointer - mPressed).manhattanLength() > CLICK_REACH) mIsClick = false;
  if (mIsMoving) {
    mIsFitted = false;
    return place(mCorner + moved);
  }
  if (mDraggedRegion >= 0) {
    QPointF const step(moved.x() / mZoom / mFrameSize.x, moved.y() / mZoom / mFrameSize.y);
    QRectF& region = mRegions[mDraggedRegion];
    // A new region grows from its first corner and may have a negative size until the button is
    // released.
    mIsNewRegion ? region.setBottomRight(region.bottomRight() + step) : region.translate(step);
    update();
  }
  mOwner.viewChanged();
}

void Canvas::mouseReleaseEvent(QMouseEvent* event) {
  // The end of a move returns here, so the middle button never picks.
  if (std::exchange(mIsMoving, false)) return setCursor(mHasRegionTool ? Qt::CrossCursor : Qt::ArrowCursor);
  if (int const dragged = std::exchange(mDraggedRegion, -1); dragged >= 0) {
    bool const isNew = std::exchange(mIsNewRegion, false);
    if (!mIsClick) {
      // Puts a region drawn up or to the left in order and cuts it to the picture. One that was
      // dragged right out becomes empty, and storeRegions removes it.
      mRegions[dragged] = mRegions[dragged].normalized() & QRectF(0, 0, 1, 1);
      return storeRegions();
    }
    if (isNew) mRegions.pop_back();  // nothing was drawn: the click picks
  }
  if (!std::exchange(mIsClick, false) || mFrameSize.x < 1) return;
  // Takes the centre of the canvas pixel, as findPixel does, so the pick hits the pixel that is
  // shown under the pointer.
  QPointF const pixel = toPicture({std::floor(event->position().x()) + 0.5, std::floor(event->position().y()) + 0.5});
  Vector2 const point(float(pixel.x() / mFrameSize.x), float(pixel.y() / mFrameSize.y));
  if (point.x < 0 || point.y < 0 || point.x >= 1 || point.y >= 1) return;
  mOwner.picked(point, event->button() == Qt::RightButton ? MouseButton::Secondary : MouseButton::Primary);
}

void Canvas::contextMenuEvent(QContextMenuEvent* event) { event->accept(); }  // the right button picks

void Canvas::leaveEvent(QEvent*) {
  mHasPointer = false;
  mOwner.viewChanged();
}

void Canvas::keyPressEvent(QKeyEvent* event) {
  QPointF const middle(width() / 2.0, height() / 2.0);
  switch (event->key()) {
    case Qt::Key_H:
    case Qt::Key_F:
      return fit();
    case Qt::Key_1:
      return zoom(1, middle);
    case Qt::Key_Plus:
      return zoom(mZoom * 2, middle);
    case Qt::Key_Minus:
      return zoom(mZoom / 2, middle);
    case Qt::Key_Delete:
    case Qt::Key_Backspace:
      // Deletes just the topmost region under the pointer. Without the tool or a hit, the key goes
      // on to QWidget, which leaves it to the parent.
      for (int i = int(mRegions.size()) - 1; mHasRegionTool && i >= 0; --i) {
        if (!getRegion(i).contains(mPointer)) continue;
        mRegions.erase(mRegions.begin() + i);
        return storeRegions();
      }
      break;
    default:
      break;
  }
  QWidget::keyPressEvent(event);
}

// ---- render regions

void Canvas::setRegionTool(bool on) {
  mHasRegionTool = on;
  setCursor(on ? Qt::CrossCursor : Qt::ArrowCursor);
  update();
}

void Canvas::setRegions(ArrayView<Vector2 const> corners, bool areUsed) {
  // A drag holds an index into mRegions, which replacing the list would make invalid; the release
  // stores the user's own state anyway.
  if (mDraggedRegion >= 0) return;
  mRegionsAreUsed = areUsed;
  mRegions.clear();
  // Four corners make one region, an incomplete rest is ignored: 10 corners give two regions.
  for (size_t i = 0; i + 4 <= size_t(corners.size()); i += 4) {
    QPolygonF outline;
    for (size_t corner = 0; corner < 4; ++corner)
      outline << QPointF(corners[int(i + corner)].x, corners[int(i + corner)].y);
    mRegions.push_back(outline.boundingRect());
  }
  update();
}

// Gives canvas coordinates, normalized so that drawing and contains also work for a region still
// being drawn backwards.
QRectF Canvas::getRegion(int index) const {
  QRectF const& region = mRegions[index];
  return QRectF(toCanvas({region.left() * mFrameSize.x, region.top() * mFrameSize.y}),
                toCanvas({region.right() * mFrameSize.x, region.bottom() * mFrameSize.y}))
      .normalized();
}

void Canvas::storeRegions() {
  // One that is too small to see was a slip of the hand.
  std::erase_if(mRegions, [&](QRectF const& region) {
    // Measured in picture pixels, not on the canvas: in a picture 1000 wide, a width of 0.001 is
    // one pixel and goes, 0.003 stays.
    return region.width() * mFrameSize.x < 2 || region.height() * mFrameSize.y < 2;
  });
  // Written in the same groups of four that setRegions reads, so the regions survive the way to
  // the owner and back.
  Stack<Vector2> corners;
  for (QRectF const& region : mRegions)
    for (QPointF const& corner : {region.topLeft(), region.topRight(), region.bottomRight(), region.bottomLeft()})
      corners.push_back(Vector2(float(corner.x()), float(corner.y())));
  update();
  mOwner.regionsChanged(corners);
}

void Canvas::drawRegions(QPainter& painter) const {
  // Regions in use stay visible when the tool is off.
  if (!mHasRegionTool && !mRegionsAreUsed) return;
  for (int i = 0; i < int(mRegions.size()); ++i) {
    // The wide dark line under the narrow bright one keeps the outline visible on light and dark
    // pictures.
    painter.setPen(QPen(palette().color(QPalette::Shadow), 3));
    painter.drawRect(getRegion(i));
    painter.setPen(QPen(palette().color(QPalette::Highlight).lighter(140), 1));
    painter.drawRect(getRegion(i));
  }
}

}
