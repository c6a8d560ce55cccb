/*
 * Keeps pictures in a folder, each as up to three files with one stem: the samples, a preview and
 * the look. Slow file work goes through run into mQueue, and results come back to the widgets with
 * invokeMethod. mShown tells which stored picture the frame buffer holds, with which look, and
 * whether it was opened from the history; it is read through access, which is held briefly. Jobs
 * that use the frame buffer go through runWithPicture, whose future pictureEnds gives to whoever
 * is about to replace the picture.
 */
#include "nubrixui/src/HistoryPanel.h"

#include <QHBoxLayout>
#include <QLabel>
#include <QPushButton>
#include <algorithm>
#include <filesystem>

#include "nubrixui/src/PictureFetcher.h"
#include "nubrixui/src/QtText.h"

namespace Kestal::Nubrix {

namespace {

namespace fs = std::filesystem;
constexpr char const *PICTURE = ".nbxr", *PREVIEW = ".png", *LOOK = ".look";
constexpr int PREVIEW_WIDTH = 240, PREVIEW_HEIGHT = 135;

std::string findFolder() {
  UiApplicationContext const* const application = Ui::getApplicationContext();
  // Without an application context the folder is empty, and then add and list do nothing.
  return application ? (fs::path(application->getDataDirectory().nativeStr().toUtf8()) / "history").string() : "";
}

// Newest first; their names are their dates.
std::vector<fs::path> findPictures(fs::path const& folder) {
  std::vector<fs::path> pictures;
  std::error_code error;
  // With the error code a folder that does not exist yet yields an empty list instead of an
  // exception.
  for (fs::directory_entry const& entry : fs::directory_iterator(folder, error))
    if (entry.path().extension() == PICTURE) pictures.push_back(entry.path());
  std::sort(pictures.rbegin(), pictures.rend());
  return pictures;
}

// Walks from the newest on and adds up sizes. With 100 allowed and pictures of 40, 40 and 30, the
// sum reaches 110 at the third, which goes, as does everything older. A newest picture that alone
// exceeds the limit is removed too.
void dropOldest(fs::path const& folder, int64_t allowedBytes) {
  int64_t bytes = 0;
  std::error_code error;
  for (fs::path const& picture : findPictures(folder)) {
    // Several looks of a picture share its samples.
    bytes += int64_t(fs::file_size(picture, error) / std::max<uintmax_t>(1, fs::hard_link_count(picture, error)));
    if (bytes <= allowedBytes) continue;
    for (char const* const ending : {PICTURE, PREVIEW, LOOK})
      fs::remove(fs::path(picture).replace_extension(ending), error);
  }
}

QImage toImage(BitmapImpl<Rgb, false> const& picture) {
  // Rounds to the nearest byte after clamping: 0.5 gives 127.5 + 0.5 = 128, and 1 gives 255.
  auto const toByte = [](float value) { return int(std::clamp(value, 0.f, 1.f) * 255 + 0.5f); };
  QImage image(picture.getSize().x, picture.getSize().y, QImage::Format_RGB32);
  for (int y = 0; y < image.height(); ++y)
    for (int x = 0; x < image.width(); ++x) {
      Rgb const& pixel = picture(x, y);
      image.setPixel(x, y, qRgb(toByte(pixel.r), toByte(pixel.g), toByte(pixel.b)));
    }
  return image;
}

}

HistoryPanel::HistoryPanel(WxVfb& window, IRenderingCore& core, Convert convert)
    : mWindow(window), mCore(core), mConvert(std::move(convert)), mFolder(findFolder()) {
  auto* const column = new QVBoxLayout(this);
  column->setContentsMargins(8, 8, 8, 8);
  mList = new QListWidget;
  mList->setIconSize({PREVIEW_WIDTH, PREVIEW_HEIGHT});
  mList->setViewMode(QListView::IconMode);
  mList->setMovement(QListView::Static);
  mList->setResizeMode(QListView::Adjust);
  mList->setSpacing(4);
  auto* const hint = new QLabel("Finished pictures are kept here while \"Keep history\" is on in the preferences.");
  hint->setWordWrap(true);
  column->addWidget(mHint = hint);
  column->addWidget(mList, 1);

  auto* const buttons = new QHBoxLayout;
  buttons->setSpacing(6);
  column->addLayout(buttons);
  auto const addButton = [&](char const* text, char const* tip, void (HistoryPanel::*act)(std::string const&)) {
    auto* const button = new QPushButton(text);
    button->setToolTip(tip);
    connect(button, &QPushButton::clicked, this, [this, act] {
      if (std::string const stem = getChosen(); !stem.empty()) (this->*act)(stem);
    });
    buttons->addWidget(button);
    return button;
  };
  mShow = addButton("Show",
                    "Show this picture again, with all its passes, its colours and its light mix. The document "
                    "stays as it is",
                    &HistoryPanel::show);
  mUse = addButton("Use look", "Give the document the colours and the light mix of this picture", &HistoryPanel::use);
  mResume = addButton("Resume", "Render on from this picture", &HistoryPanel::resume);
  connect(mList, &QListWidget::currentItemChanged, this, [this] { updateButtons(); });
  // Goes through the button, since click does nothing while that is disabled.
  connect(mList, &QListWidget::itemDoubleClicked, this, [this] { mShow->click(); });
  // Comes last, as it uses the list, the hint and all three buttons.
  list();
}

void HistoryPanel::run(std::function<void()> work) {
  mQueue.run([work = std::move(work)] {
    try {
      work();
    } catch (std::exception const&) {}  // a damaged file, or a full disk: the history goes without
  });
}

void HistoryPanel::runWithPicture(std::function<void()> work) {
  // Shared because std::function needs a callable that can be copied, and a promise cannot be.
  auto const end = std::make_shared<std::promise<void>>();
  // The future is stored before the job is queued, so pictureEnds cannot miss a job that has been
  // ordered.
  mShown.access()->stored = end->get_future().share();
  run([end, work = std::move(work)] {
    struct AtEnd {
      std::promise<void>& end;
      // Runs also when work throws, so whoever waits for the picture goes on after a failure, too.
      ~AtEnd() { end.set_value(); }
    } const atEnd{*end};
    work();
  });
}

// ---- pictures that come and go

// Names are whole seconds, and small pictures take less.
std::string HistoryPanel::makeStem() {
  QDateTime const now = QDateTime::currentDateTime();
  // A second picture within the second 05 is named 06. The names contain dots, so endings are
  // appended to a stem: replace_extension would take the seconds for an ending.
  mNewest = mNewest.isValid() ? std::max(now, mNewest.addSecs(1)) : now;
  return (fs::path(mFolder) / mNewest.toString("yyyy-MM-dd HH.mm.ss").toStdString()).string();
}

void HistoryPanel::add() {
  if (mFolder.empty()) return;
  // From megabytes to bytes. The cast comes first, because 4096 << 20 no longer fits into 32 bits.
  int64_t const allowed = int64_t(mCore.getSettings().get(Setting::DiskMemoryLimit).toInt()) << 20;
  std::string const stem = makeStem();
  // Read now and not in the job, as the look may change before the job gets its turn.
  PictureLook const look = PictureLook::read(mCore);
  {
    // The block ends the access before runWithPicture asks for its own.
    auto const shown = mShown.access();
    *shown = {stem, look, {}, false};
  }
  runWithPicture([this, allowed, stem] {
    fs::create_directories(mFolder);
    IFrameBuffer const& frame = mCore.getFrameBuffer();
    if (frame.dump({{0, 0}, frame.getSize()}, Io::Path(String::fromUtf8(stem + PICTURE)))) dropOldest(mFolder, allowed);
  });
  keepLook(stem, look);
}

void HistoryPanel::keepLook(std::string const& stem, PictureLook const& look) {
  Pixel const size = mCore.getFrameBuffer().getSize();
  // Fits the picture into 240 by 135 without enlarging it: 1920 by 1080 is scaled by 0.125 and
  // fills it, 1000 by 4000 becomes 33 by 135. The lower bounds of 1 avoid a division by zero and
  // an empty preview.
  double const scale =
      std::min({1.0, double(PREVIEW_WIDTH) / std::max(size.x, 1), double(PREVIEW_HEIGHT) / std::max(size.y, 1)});
  PictureOrder order;
  order.max = size;
  order.size = {std::max(1, int(size.x * scale)), std::max(1, int(size.y * scale))};
  // The preview is fetched and converted during the call, while the frame buffer still has this
  // look; only the writing is left to the job.
  BitmapImpl<Rgb, false> preview = std::move(fetchPicture(mCore, order)->pixels);
  mConvert(preview);
  run([this, stem, look, image = toImage(preview)] {
    // Relies on running after the job that writes the samples.
    if (!fs::exists(stem + PICTURE)) return;  // it was too large for the history
    look.save(stem + LOOK);
    image.save(QString::fromStdString(stem + PREVIEW));
    QMetaObject::invokeMethod(
        this, [this] { list(); }, Qt::QueuedConnection);
  });
}

// Also a picture that was not finished, or a new look of one that is kept: that shares its samples.
void HistoryPanel::keepShown() {
  PictureLook const look = PictureLook::read(mCore);
  std::string const former = mShown.access()->stem;
  if (former.empty() && mCore.getFrameBuffer().hasImage()) return add();
  // An unchanged look is already stored, so nothing is written.
  if (former.empty() || look == mShown.access()->look) return;
  std::string const stem = makeStem();
  run([former = former + PICTURE, next = stem + PICTURE] {
    std::error_code error;
    fs::create_hard_link(former, next, error);
    // For file systems without hard links. If the copy fails as well it throws, run ends the job,
    // and the job of keepLook finds no file and writes nothing.
    if (error) fs::copy_file(former, next);
  });
  keepLook(stem, look);
}

std::shared_future<void> HistoryPanel::pictureEnds() {
  auto const shown = mShown.access();
  // Forgets the picture and hands out its last future in one access. That future is not valid if
  // no job was started for the picture, so check before waiting.
  return std::exchange(*shown, {}).stored;
}

// ---- what the user does

void HistoryPanel::show(std::string const& stem) {
  // Has to come before the load, which overwrites the samples and the look on display.
  keepShown();
  auto const load = [this](std::string const& wanted) {
    Io::Path const file(String::fromUtf8(wanted + PICTURE));
    return mCore.getFrameBuffer().sizeToImage(file) && mCore.getFrameBuffer().loadImage(file);
  };
  // Disables the button until the load is over, so a second one cannot be queued behind it.
  mIsLoading = true;
  updateButtons();
  std::string const former = mShown.access()->stem;
  runWithPicture([this, stem, load, former] {
    bool const isLoaded = load(stem);
    // The failed attempt may already have resized the frame buffer, so the former picture is
    // loaded again.
    if (!isLoaded) load(former);
    QMetaObject::invokeMethod(this, [this, stem, isLoaded] {
      mIsLoading = false;
      updateButtons();
      if (!isLoaded) {
        mCore.refreshDisplay();
        return mWindow.setStatusText("This picture cannot be read: " + String::fromUtf8(stem + PICTURE));
      }
      if (mCore.getStats().getProgress()) return;  // a render has replaced it already
      if (Optional<PictureLook> const look = PictureLook::load(stem + LOOK)) VfbUser(mWindow).useLook(*look, false);
      {
        // Read back from the core after the look was applied, so a later keepShown compares like
        // with like and does not take an untouched picture for a changed one.
        PictureLook const look = PictureLook::read(mCore);
        auto const shown = mShown.access();
        *shown = {stem, look, {}, true};
      }
      mWindow.setStatusText("From the history: " + String::fromUtf8(fs::path(stem).filename().string()));
      mCore.reapplyPostProcessing();
    });
  });
}

void HistoryPanel::use(std::string const& stem) {
  std::string shownStem;
  bool isOpened;
  {
    auto const shown = mShown.access();
    shownStem = shown->stem;
    isOpened = shown->isOpened;
  }
  // What was made of an opened picture counts, too.
  if (isOpened && shownStem == stem) return VfbUser(mWindow).useLook(PictureLook::read(mCore), true);
  Optional<PictureLook> const look = PictureLook::load(stem + LOOK);
  if (!look) return;
  // Another look of a new picture takes turns with the one that it has now.
  std::error_code error;
  // True for the shown picture itself and for hard links to it, but not for a copy. The present
  // look is kept first if it was changed; then mShown moves to the chosen stem, so the next
  // comparison is made against that look.
  if (!isOpened && !shownStem.empty() && fs::equivalent(shownStem + PICTURE, stem + PICTURE, error)) {
    keepShown();
    auto const shown = mShown.access();
    shown->stem = stem;
    shown->look = *look;
  }
  VfbUser(mWindow).useLook(*look, true);
}

void HistoryPanel::resume(std::string const& stem) {
  VfbUser(mWindow).resumeFromFile(Io::Path(String::fromUtf8(stem + PICTURE)));
}

void HistoryPanel::list() {
  // Read before clear, which drops the current item. The choice is found again by its stem, and is
  // lost if that picture was removed.
  std::string const chosen = getChosen();
  mList->clear();
  if (mFolder.empty()) return;
  for (fs::path const& picture : findPictures(mFolder)) {
    QIcon const icon(QString::fromStdString(fs::path(picture).replace_extension(PREVIEW).string()));
    auto* const item = new QListWidgetItem(icon, QString::fromStdString(picture.stem().string()), mList);
    std::string const stem = fs::path(picture).replace_extension().string();
    // The item shows only the name, while this role carries the full path without ending that
    // getChosen returns.
    item->setData(Qt::UserRole, QString::fromStdString(stem));
    if (stem == chosen) mList->setCurrentItem(item);
  }
  mHint->setVisible(mList->count() == 0);
  updateButtons();
}

void HistoryPanel::updateButtons() {
  std::string const chosen = getChosen();
  mShow->setEnabled(!chosen.empty() && !mIsBusy && !mIsLoading);
  mUse->setEnabled(!chosen.empty() && fs::exists(chosen + LOOK));  // older pictures have none
  mResume->setEnabled(!chosen.empty());
}

void HistoryPanel::setBusy(bool isBusy) {
  // Repeated calls with the same state end here and spare the file check in updateButtons.
  if (isBusy == std::exchange(mIsBusy, isBusy)) return;
  updateButtons();
}

std::string HistoryPanel::getChosen() const {
  QListWidgetItem const* const item = mList->currentItem();
  return item ? item->data(Qt::UserRole).toString().toStdString() : std::string();
}

}
