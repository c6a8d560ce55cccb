#pragma once

#include <QImage>
#include <QWidget>

#include "nubrixui/VfbCallbacks.h"
#include "nubrixui/src/PictureFetcher.h"

namespace Kestal::Nubrix {

// Shows the picture: the wheel zooms around the pointer, the middle button moves, the others pick. While the region
// tool is on, the left button draws, moves and removes rectangles. From a zoom of 1 on every pixel is a square of one
// colour.
class Canvas : public QWidget {
 public:
  struct Owner {
    virtual void orderPicture(PictureOrder const&) = 0;
    virtual void convertPicture(BitmapImpl<Rgb, false>&) = 0;  // encoded colours into those of the screen
    virtual void picked(Vector2 point, MouseButton) = 0;       // fraction of the picture
    virtual void viewChanged() = 0;                            // zoom, or the pixel under the pointer
    virtual void canvasResized() = 0;
    virtual void regionsChanged(Stack<Vector2> const& corners) = 0;  // four for each, fractions of the picture

   protected:
    ~Owner() = default;
  };
  explicit Canvas(Owner&);

  void setFrameSize(Pixel);
  void setChannel(int);
  int getChannel() const { return mChannel; }
  void take(std::shared_ptr<ShownPicture>);
  void setRegions(ArrayView<Vector2 const> corners, bool areUsed);
  void setRegionTool(bool on);

  double getZoom() const { return mZoom; }  // pixels of the screen for each of the picture's
  bool isFitted() const { return mIsFitted; }
  void zoom(double zoom, QPointF const& fixedPoint);
  void fit();
  QPointF toPicture(QPointF const& point) const;  // in pixels of the picture
  QPointF toCanvas(QPointF const& pixel) const;
  Optional<Pixel> findPixel(QPointF const& point) const;  // of the picture; empty: beside it
  Optional<Pixel> getPointedPixel() const;                // under the pointer
  QColor getShownColor(Pixel) const;                      // of a pixel; invalid: not on the screen
  uint64_t getShownPasses() const { return mShown.passes; }
  QImage const& getOverview() const { return mOverview.image; }  // the whole picture, as it was last shown; or null

 private:
  struct Sheet {  // pixels as they are on the screen, and where they belong
    QImage image;
    PictureOrder order;
    uint64_t passes = 0;
    bool isExact() const {
      return image.width() == order.max.x - order.min.x && image.height() == order.max.y - order.min.y;
    }
  };
  void paintEvent(QPaintEvent*) override;
  void resizeEvent(QResizeEvent*) override;
  void wheelEvent(QWheelEvent*) override;
  void mousePressEvent(QMouseEvent*) override;
  void mouseMoveEvent(QMouseEvent*) override;
  void mouseReleaseEvent(QMouseEvent*) override;
  void leaveEvent(QEvent*) override;
  void keyPressEvent(QKeyEvent*) override;
  void contextMenuEvent(QContextMenuEvent*) override;

  void changeView();  // orders what is in view now
  void place(QPointF const& corner);
  void convertNextRows();
  void draw(QPainter&, Sheet const&) const;
  void drawPixels(QPainter&, Sheet const&) const;
  void drawRegions(QPainter&) const;
  QRectF getRegion(int index) const;  // on the canvas
  void storeRegions();

  Owner& mOwner;
  Pixel mFrameSize;
  int mChannel = -1;
  double mZoom = 1;
  QPointF mCorner;  // of the picture on the canvas; whole numbers
  bool mIsFitted = true;

  Sheet mShown, mOverview;  // overview: the newest one that had everything
  std::shared_ptr<ShownPicture> mIncoming;
  Sheet mConverted;  // of the incoming picture, as far as it is done
  int mConvertedRows = 0;

  QPointF mPointer, mPressed;
  bool mHasPointer = false, mIsMoving = false, mIsClick = false;
  bool mHasRegionTool = false, mRegionsAreUsed = false;
  std::vector<QRectF> mRegions;  // fractions of the picture
  int mDraggedRegion = -1;
  bool mIsNewRegion = false;
};

}
