/*
 * Builds the frame-buffer window around the canvas and keeps it in step with the core. State comes
 * in through refresh, which compares it with what it saw last and so notices that a render began
 * or ended. Pictures take another way: the canvas orders a part, the fetcher prepares it on its
 * own thread, and take hands a finished one to the canvas. While a render runs, a timer asks for
 * newer pictures between the core's notices. What the user does leaves through VfbUser, or as a
 * changed setting that the fetcher then applies.
 */
#include "nubrixui/src/VfbView.h"

#include <QCloseEvent>
#include <QGuiApplication>
#include <QHBoxLayout>
#include <QLabel>
#include <QPointer>
#include <QPushButton>
#include <QScreen>
#include <QSplitter>
#include <QTimer>

#include "nubrixcore/Help.h"
#include "nubrixcore/RenderLimits.h"
#include "nubrixui/src/HistoryPanel.h"
#include "nubrixui/src/ImagePanel.h"
#include "nubrixui/src/LightPanel.h"
#include "nubrixui/src/MenuButton.h"
#include "nubrixui/src/QtText.h"
#include "nubrixui/src/Tabs.h"

namespace Kestal::Nubrix {

namespace {

constexpr int BEAUTY = -1, ALPHA = -2;
constexpr int PANEL_WIDTH = 290;
constexpr int CHANNEL_ROW = 30, BUTTON_ROW = 36;  // so that the buttons lie 50 pixels below the upper edge
constexpr int BUTTON_HEIGHT = 24, BUTTON_WIDTH = 84, MORE_WIDTH = 22;
// The timer looks every 40 ms, but pictures it asks for lie at least 150 ms apart: with exact
// ticks the fourth, after 160 ms, is the first that may fetch again.
constexpr int FOLLOW_MS = 40, LEAST_BETWEEN_PICTURES_MS = 150;
constexpr double SCREEN_SHARE = 0.66;

using Start = IVfbCallbacks::Start;

bool hasScreen() { return QGuiApplication::platformName() != "offscreen"; }

// Whether a key undoes (false) or redoes (true); empty: neither.
Optional<bool> findUndo(QKeyEvent const& press) {
  // The whole combination has to match, so Ctrl+Shift+Y and Ctrl+Alt+Z do neither.
  QKeyCombination const keys = press.keyCombination();
  if (keys == (Qt::CTRL | Qt::Key_Z)) return false;
  if (keys == (Qt::CTRL | Qt::Key_Y) || keys == (Qt::CTRL | Qt::SHIFT | Qt::Key_Z)) return true;
  return {};
}

}

VfbView::VfbView(WxVfb& window, IRenderingCore& core, PictureFetcher& fetcher)
    : mWindow(window), mCore(core), mFetcher(fetcher) {
  auto* const column = new QVBoxLayout(this);
  column->setContentsMargins(0, 0, 0, 0);
  column->setSpacing(0);
  mCanvas = new Canvas(*this);
  column->addWidget(makeHead());

  auto* const middle = new QSplitter;
  middle->setChildrenCollapsible(true);
  middle->addWidget(mCanvas);
  auto* const tabs = new TabbedPages;
  // The callback only leaves a note for the fetcher, whose thread does the post-processing; calls
  // in quick succession may end in one run.
  mImagePanel = new ImagePanel(core.getSettings(), [this] { mFetcher.readSettings(); });
  tabs->addTab(mImagePanel, "Image");
  mLightPanel = new LightPanel(window, core, [this] { mFetcher.readSettings(); });
  tabs->addTab(mLightPanel, "Lights");
  mHistoryPanel = new HistoryPanel(window, core, [this](BitmapImpl<Rgb, false>& picture) { mWindow.convert(picture); });
  tabs->addTab(mHistoryPanel, "History");
  middle->addWidget(tabs);
  middle->setStretchFactor(0, 1);
  middle->setCollapsible(0, false);
  middle->setSizes({1280, PANEL_WIDTH});
  column->addWidget(middle, 1);
  column->addWidget(makeFoot());
  // Has to exist before the first refresh: when the core already renders, that calls renderBegan,
  // which starts the timer.
  mFollower = new QTimer(this);
  connect(mFollower, &QTimer::timeout, this, [this] { followPasses(); });
  refresh();
}

// ---- what surrounds the picture

QPushButton* VfbView::makeButton(QString const& text, QString const& tip, std::function<void()> clicked) {
  auto* const button = new QPushButton(text);
  button->setToolTip(tip);
  button->setFocusPolicy(Qt::NoFocus);
  button->setFixedHeight(BUTTON_HEIGHT);
  connect(button, &QPushButton::clicked, this, std::move(clicked));
  return button;
}

QWidget* VfbView::makeHead() {
  auto* const head = new QWidget;
  auto* const rows = new QVBoxLayout(head);
  rows->setContentsMargins(0, 0, 0, 0);
  rows->setSpacing(0);

  // The render passes
  mChannels = new Tabs;
  mChannels->setExpanding(false);
  mChannels->setUsesScrollButtons(true);
  mChannels->setElideMode(Qt::ElideNone);
  mChannels->setDrawBase(false);
  mChannels->setFocusPolicy(Qt::NoFocus);
  mChannels->setFixedHeight(CHANNEL_ROW);
  connect(mChannels, &QTabBar::currentChanged, this, [this](int tab) {
    // Qt reports -1 when no tab is current. While refreshChannels rebuilds the tabs the signal is
    // blocked, so the numbers here belong to the tabs.
    if (tab < 0 || tab >= int(mChannelNumbers.size())) return;
    mCanvas->setChannel(mChannelNumbers[tab]);
    VfbUser(mWindow).selectTab({tab, mChannelNumbers[tab]});
  });
  rows->addWidget(mChannels);

  auto* const bar = new QWidget;
  bar->setFixedHeight(BUTTON_ROW);
  auto* const buttons = new QHBoxLayout(bar);
  buttons->setContentsMargins(8, 0, 8, 0);
  buttons->setSpacing(4);
  mSavers = {makeButton("Save…", "Save the shown pass", [this] { VfbUser(mWindow).save(mCanvas->getChannel()); }),
             makeButton("Save all…", "Save the picture and every pass, each as a file of its own",
                        [this] { VfbUser(mWindow).saveAll(); }),
             makeButton("Save state…", "Save all samples, to go on with this render later",
                        [this] { VfbUser(mWindow).dump(); })};
  for (QPushButton* const button : mSavers) buttons->addWidget(button);
  mHostButton = makeButton("", "Show the picture in the host's picture viewer",
                           [this] { VfbUser(mWindow).duplicate(mCanvas->getChannel()); });
  buttons->addWidget(mHostButton);
  buttons->addSpacing(12);
  mRegionTool = makeButton("Region", "Draw rectangles on the picture: only they are rendered", [this] {
    // Qt flips a checkable button before it sends clicked, so isChecked is the new state. The
    // setChecked in refresh sends no clicked and thus does not write the setting back.
    mCanvas->setRegionTool(mRegionTool->isChecked());
    changeSetting(Setting::RenderRegionsOn, mRegionTool->isChecked());
  });
  mRegionTool->setCheckable(true);
  buttons->addWidget(mRegionTool);
  buttons->addStretch();

  mStop = makeButton("Stop", "End the render after this pass; click again to end it at once", [this] { stop(); });
  mStop->setFixedWidth(BUTTON_WIDTH);
  buttons->addWidget(mStop);
  mRender = makeButton("Render", "Render the document", [this] { VfbUser(mWindow).start(Start::Render); });
  mRender->setFixedWidth(BUTTON_WIDTH);
  buttons->addWidget(mRender);
  auto* const more = new MenuButton;
  more->setToolTip("Other ways to render");
  more->setFocusPolicy(Qt::NoFocus);
  more->setFixedSize(MORE_WIDTH, BUTTON_HEIGHT);
  QMenu* const starts = more->entries;
  starts->addAction("Render while you edit", this, [this] { VfbUser(mWindow).start(Start::Interactive); });
  mResumeLast = starts->addAction("Resume last render", this, [this] { VfbUser(mWindow).start(Start::ResumeLast); });
  starts->addAction("Resume from file…", this, [this] { VfbUser(mWindow).start(Start::ResumeFromFile); });
  buttons->addWidget(more);
  rows->addWidget(bar);
  return head;
}

QWidget* VfbView::makeFoot() {
  auto* const foot = new QWidget;
  auto* const line = new QHBoxLayout(foot);
  line->setContentsMargins(8, 2, 8, 2);
  line->setSpacing(8);
  mStatus = new QLabel;
  mStatus->setTextFormat(Qt::PlainText);
  // A long status would otherwise make the window wider. It is cut off instead, and showStatus
  // puts the whole text into the tool tip.
  mStatus->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
  line->addWidget(mStatus, 1);
  mPixel = new QLabel;
  mPixel->setTextFormat(Qt::PlainText);
  line->addWidget(mPixel);
  auto* const zoom = new MenuButton;
  // viewChanged takes a set mZoom as the sign that the foot is there; mPixel, which it writes too,
  // has to be made before.
  mZoom = zoom;
  mZoom->setToolTip("Size on the screen");
  mZoom->setFocusPolicy(Qt::NoFocus);
  mZoom->setFixedWidth(72);
  QMenu* const sizes = zoom->entries;
  sizes->addAction("Fit to window", this, [this] { mCanvas->fit(); });
  for (int const percent : {25, 50, 100, 200, 400})
    sizes->addAction(QString("%1 %").arg(percent), this, [this, percent] {
      mCanvas->zoom(percent / 100.0, QPointF(mCanvas->width() / 2.0, mCanvas->height() / 2.0));
    });
  line->addWidget(mZoom);
  return foot;
}

void VfbView::resizeCanvas(Pixel size) {
  // What surrounds the canvas keeps its size. A window of 1000 x 700 with a canvas of 700 x 600
  // becomes 1300 x 700 for a canvas of 1000 x 600; where 1920 x 1080 are available, the width is
  // then cut to 1267.
  QSize const wanted = this->size() + QSize(size.x, size.y) - mCanvas->size();
  resize(hasScreen() ? wanted.boundedTo(screen()->availableSize() * SCREEN_SHARE) : wanted);
}

void VfbView::placeOnScreen() {
  if (!hasScreen()) return;
  QRect const room = screen()->availableGeometry();
  move(room.topLeft() + QPoint(room.width() / 50, room.height() / 8));
}

// ---- what the core and the plug-in tell

void VfbView::refresh() {
  IFrameBuffer const& frame = mCore.getFrameBuffer();
  bool const isRendering = bool(mCore.getStats().getProgress());
  // The new state is stored before the call, so each change is handled once, even if the handler
  // leads back here. It comes before the buttons because both handlers reset mIsStopping, which
  // the text of Stop depends on.
  if (isRendering != std::exchange(mIsRendering, isRendering)) isRendering ? renderBegan() : renderEnded();
  mStop->setEnabled(isRendering);
  for (QPushButton* const button : mSavers) button->setEnabled(frame.getSize().x > 0 && !mIsSaving);
  for (QPushButton* const button : {mHostButton, mRegionTool}) button->setEnabled(frame.getSize().x > 0);
  mResumeLast->setEnabled(frame.hasImage());
  if (mZoom) mZoom->setEnabled(frame.getSize().x > 0);
  mStop->setText(mIsStopping ? "Cancel" : "Stop");
  refreshChannels();
  mLightPanel->refresh();
  mHistoryPanel->setBusy(isRendering || mIsSaving);
  mCanvas->setFrameSize(frame.getSize());

  QString const hostButton = toQt(mCore.getSettings().get(Setting::HostButtonLabel).toString());
  mHostButton->setText(hostButton);
  mHostButton->setVisible(!hostButton.isEmpty());
  bool const usesRegions = mCore.getSettings().get(Setting::RenderRegionsOn).toBool();
  Property const regions = mCore.getSettings().get(Setting::RenderRegions);
  mCanvas->setRegions(regions.toVec2Array(), usesRegions);
  if (mRegionTool->isChecked() != usesRegions) {
    mRegionTool->setChecked(usesRegions);
    mCanvas->setRegionTool(usesRegions);
  }
  viewChanged();
}

void VfbView::renderBegan() {
  if (!mFollower->isActive()) mFollower->start(FOLLOW_MS);
  mIsStopping = false;
  mShownPasses = 0;
  if (!mIsSaving) mSavingText.clear();
  // Comes before the search for the start channel: a new render may have other passes, and the
  // index has to be that of the present tabs.
  refreshChannels();
  int const first = mCore.getSettings().get(Setting::StartChannel).toInt();
  auto const tab = std::find(mChannelNumbers.begin(), mChannelNumbers.end(), first);
  if (first != ALPHA && tab != mChannelNumbers.end()) mChannels->setCurrentIndex(int(tab - mChannelNumbers.begin()));
}

void VfbView::renderEnded() {
  mIsStopping = false;
  // While rendering, a part 2000 pixels wide that is shown on 1000 is read with step 2, one value
  // for each pixel of the screen. Now the step becomes 1, and four are averaged.
  mFetcher.refresh();  // finer than while it ran
  bool const isKept = mCore.getSettings().get(Setting::KeepHistory).toBool() && mCore.getFrameBuffer().hasImage() &&
                      mCore.getUserStopState() != UserStopState::Cancelled;
  if (isKept) mHistoryPanel->add();
}

// The core tells of new pictures ever more rarely. A finished pass of a large one should not wait for that.
void VfbView::followPasses() {
  if (!mIsRendering) return mFollower->stop();  // the next render starts it
  // While the window is hidden nothing is fetched and mShownPasses stays, so the first tick after
  // it shows again catches up.
  if (!isVisible()) return;
  showStatus();
  uint64_t const passes = mCore.getStats().getPassCount();
  bool const isSoon = mLastPicture.isValid() && mLastPicture.elapsed() < LEAST_BETWEEN_PICTURES_MS;
  // The order of the two tests matters: while it is too soon, mShownPasses is not touched, so a
  // later tick still finds the pass new. Exchanged first, that pass would not be fetched here
  // until another one ends.
  if (isSoon || passes == std::exchange(mShownPasses, passes)) return;
  mLastPicture.start();
  mFetcher.refresh();
  viewChanged();
}

void VfbView::refreshChannels() {
  IFrameBuffer const& frame = mCore.getFrameBuffer();
  std::vector<std::pair<int, QString>> channels;
  // This order fixes the numbers: tab 0 is beauty, tab 1 alpha, tab 2 element 0. Equal names in
  // equal places therefore mean equal numbers, and mChannelNumbers can stay as it is.
  for (int const number : {BEAUTY, ALPHA}) channels.push_back({number, toQt(frame.getElementName(number))});
  for (int i = 0; i < frame.getElementCount(); ++i) channels.push_back({i, toQt(frame.getElementName(i))});
  bool isSame = int(channels.size()) == mChannels->count();
  for (size_t i = 0; isSame && i < channels.size(); ++i) isSame = channels[i].second == mChannels->tabText(int(i));
  if (isSame) return;

  // The shown render pass stays when the new render has it, too.
  QString const shown = mChannels->tabText(mChannels->currentIndex());
  int current = 0;
  // Removing tabs would report indices while the numbers are still the old ones, and VfbUser would
  // hear of choices that nobody made. As setCurrentIndex is silent too, the canvas gets its
  // channel directly at the end.
  QSignalBlocker const quiet(mChannels);
  while (mChannels->count()) mChannels->removeTab(0);
  mChannelNumbers.clear();
  for (auto const& [number, name] : channels) {
    // The count before the tab is added is its index. Of several equal names the last one wins.
    if (name == shown) current = mChannels->count();
    mChannelNumbers.push_back(number);
    mChannels->addTab(name);
  }
  mChannels->setCurrentIndex(current);
  mCanvas->setChannel(mChannelNumbers[current]);
}

void VfbView::take(std::shared_ptr<ShownPicture> picture) {
  mCanvas->setFrameSize(picture->frameSize);
  mCanvas->take(std::move(picture));
}

void VfbView::setStatus(String const& text) {
  mStatusText = toQt(text);
  showStatus();
}

// The last word stays until the next render.
void VfbView::showSaving(String const& progress, bool isOver) {
  mSavingText = toQt(progress);
  // Set before refresh, which greys the save buttons and marks the history as busy by it.
  mIsSaving = !isOver;
  refresh();
  showStatus();
}

// While passes run, how far they are says more than that they run.
void VfbView::showStatus() {
  QString text = mStatusText;
  IStats const& stats = mCore.getStats();
  if (text == "Rendering" && stats.getValue(StatId::RenderTimeMs) > 0) {
    auto const limit = uint64_t(mCore.getSettings().get(Setting::PassLimit).toInt());
    // Only finished passes are counted, so the running one is one more: after 3, this is pass 4.
    // When all 10 of 10 are done but the render has not ended yet, the minimum prevents "Pass 11
    // of 10".
    uint64_t const pass = stats.getPassCount() + (mIsRendering ? 1 : 0);
    text = QString("Pass %1").arg(limit ? std::min(pass, limit) : pass);
    if (limit) text += QString(" of %1").arg(limit);
    if (!hasLimit(mCore.getSettings())) text += ", no limit";
    int64_t const seconds = stats.getValue(StatId::RenderTimeMs) / 1000;
    text += QString(", %1:%2").arg(seconds / 60).arg(seconds % 60, 2, 10, QChar('0'));
  }
  if (!mSavingText.isEmpty()) text = text.isEmpty() ? mSavingText : mSavingText + "   |   " + text;
  mStatus->setText(text);
  mStatus->setToolTip(text);
}

void VfbView::setPostProcessing(String const& text, uint32_t enabledControls) {
  mImagePanel->setInfo(text, enabledControls);
  mLightPanel->setMixable(enabledControls);
}

// ---- what the user does

void VfbView::stop() {
  QPointer<VfbView> const self(this);  // a dialog may show until the render has stopped
  // The first click passes false, the next one true. The flag is set before the call, so a refresh
  // during the dialog already shows "Cancel"; the end of the render clears it.
  VfbUser(mWindow).stop(std::exchange(mIsStopping, true));
  if (self) refresh();
}

void VfbView::changeSetting(int setting, Property const& value) {
  // Stored first, as the fetcher's thread may start to apply it at once.
  mCore.getSettings().set(setting, value);
  mFetcher.readSettings();
}

// Undo and redo mean what the picture shows; the application may have something else in front.
bool VfbView::event(QEvent* event) {
  // Qt sends this event before it tries shortcuts. If it is accepted, the key arrives in
  // keyPressEvent; if not, a shortcut of the application may take it.
  if (event->type() != QEvent::ShortcutOverride) return QWidget::event(event);
  event->setAccepted(VfbUser(mWindow).canUndo() && findUndo(static_cast<QKeyEvent&>(*event)));
  return event->isAccepted();
}

void VfbView::keyPressEvent(QKeyEvent* event) {
  Optional<bool> const isRedo = findUndo(*event);
  // This asks whether there is an answer, not which one: Ctrl+Z yields a false that is present,
  // and goes to undo as well.
  isRedo ? VfbUser(mWindow).undo(*isRedo) : QWidget::keyPressEvent(event);
}

// The window only hides: a render still draws into it.
void VfbView::closeEvent(QCloseEvent* event) {
  event->ignore();
  VfbUser(mWindow).close();
}

void VfbView::orderPicture(PictureOrder const& order) { mFetcher.order(order); }
void VfbView::convertPicture(BitmapImpl<Rgb, false>& rows) { mWindow.convert(rows); }
void VfbView::picked(Vector2 point, MouseButton button) { VfbUser(mWindow).click(point, button); }
void VfbView::regionsChanged(Stack<Vector2> const& corners) { changeSetting(Setting::RenderRegions, corners); }
void VfbView::canvasResized() { mWindow.canvasResized({mCanvas->width(), mCanvas->height()}); }

// As it is on the screen; of render passes that are data, the numbers that files have.
QString VfbView::describePixel(Pixel pixel) const {
  constexpr int LINEAR_VALUE = ReadFlag::Weighted | ReadFlag::Linear;
  IFrameBuffer const& frame = mCore.getFrameBuffer();
  int const channel = mCanvas->getChannel();
  // Beauty and alpha lie below zero and never count as data, nor does an element whose switchB is
  // on. The upper bound keeps a channel that the frame buffer no longer has from being looked up.
  bool const isData = channel >= 0 && channel < frame.getElementCount() && !frame.getElement(channel).switchB.get();
  if (!isData) {
    QColor const color = mCanvas->getShownColor(pixel);
    return color.isValid() ? QString("R %1  G %2  B %3").arg(color.red()).arg(color.green()).arg(color.blue()) : "";
  }
  Pixel const place(pixel.x, frame.getSize().y - 1 - pixel.y);  // the core counts from below
  Rgb const value = frame.getImage(channel, {place, {place.x + 1, place.y + 1}}, LINEAR_VALUE)(0, 0);
  auto const toText = [](float number) { return QString::number(number, 'g', 5); };
  // Three equal values are shown as one number, with five significant digits: 0.123456 becomes
  // 0.12346.
  return value.r == value.g && value.g == value.b
             ? toText(value.r)
             : QString("%1  %2  %3").arg(toText(value.r), toText(value.g), toText(value.b));
}

void VfbView::viewChanged() {
  if (!mZoom) return;
  mZoom->setText(QString("%1 %").arg(std::lround(mCanvas->getZoom() * 100)));
  QString text;
  if (Optional<Pixel> const pixel = mCanvas->getPointedPixel())
    text = QString("%1, %2   ").arg(pixel->x).arg(pixel->y) + describePixel(*pixel);
  mPixel->setText(text);

  // Before there is a picture, the title has nothing to tell of it.
  ISettings const& settings = mCore.getSettings();
  bool const hasPicture = mCore.getFrameBuffer().getSize().x > 0;
  String const title = hasPicture ? settings.get(Setting::WindowTitle).toString() : String();
  // The zoom is among the values, so the title is made anew whenever the view changes.
  QString const expanded = toQt(expandPlaceholders(title, settings, mCore.getStats(), mCore.getFrameBuffer().getSize(),
                                                   float(mCanvas->getZoom())));
  setWindowTitle(expanded.isEmpty() ? "Frame buffer" : expanded);
}

}
