#pragma once

#include <QElapsedTimer>
#include <QWidget>

#include "nubrixui/WxVfb.h"
#include "nubrixui/src/Canvas.h"

class QLabel;
class QPushButton;
class QTabBar;
class QTimer;

namespace Kestal::Nubrix {

class HistoryPanel;
class ImagePanel;
class LightPanel;

// The frame-buffer window as it is on the screen. It belongs to its WxVfb and tells it through VfbUser what the user
// does.
class VfbView : public QWidget, private Canvas::Owner {
 public:
  VfbView(WxVfb&, IRenderingCore&, PictureFetcher&);

  void resizeCanvas(Pixel);  // with the window around it, as far as the screen has room beside other windows
  void placeOnScreen();      // where the host's panels on the right stay free
  void take(std::shared_ptr<ShownPicture>);
  void refresh();  // state, passes and title, as the core has them now
  void setStatus(String const&);
  void showSaving(String const& progress, bool isOver);
  void setPostProcessing(String const& text, uint32_t enabledControls);
  Canvas& getCanvas() { return *mCanvas; }
  HistoryPanel& getHistory() { return *mHistoryPanel; }

 private:
  QWidget* makeHead();
  QWidget* makeFoot();
  QPushButton* makeButton(QString const& text, QString const& tip, std::function<void()> clicked);
  void refreshChannels();
  void renderBegan();
  void renderEnded();
  void followPasses();
  void changeSetting(int setting, Property const&);
  void stop();
  void showStatus();
  QString describePixel(Pixel) const;

  bool event(QEvent*) override;
  void keyPressEvent(QKeyEvent*) override;
  void closeEvent(QCloseEvent*) override;

  void orderPicture(PictureOrder const&) override;
  void convertPicture(BitmapImpl<Rgb, false>&) override;
  void picked(Vector2 point, MouseButton) override;
  void viewChanged() override;
  void canvasResized() override;
  void regionsChanged(Stack<Vector2> const& corners) override;

  WxVfb& mWindow;
  IRenderingCore& mCore;
  PictureFetcher& mFetcher;
  Canvas* mCanvas;
  ImagePanel* mImagePanel;
  LightPanel* mLightPanel;
  HistoryPanel* mHistoryPanel;
  QTabBar* mChannels;
  std::vector<int> mChannelNumbers;  // of the tabs
  QPushButton *mRender, *mStop, *mRegionTool, *mHostButton;
  std::vector<QPushButton*> mSavers;  // grey before there is a picture
  QAction* mResumeLast;
  QLabel *mStatus, *mPixel;
  QPushButton* mZoom = nullptr;  // made last
  bool mIsRendering = false, mIsStopping = false;
  uint64_t mShownPasses = 0;
  QElapsedTimer mLastPicture;   // that was fetched because a pass had ended
  QTimer* mFollower = nullptr;  // runs while the core renders
  QString mStatusText, mSavingText;
  bool mIsSaving = false;
};

}
