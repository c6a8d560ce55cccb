#include "nubrixui/src/HistoryPanel.h"

#include <QDateTime>
#include <QHBoxLayout>
#include <QLabel>
#include <QPushButton>
#include <algorithm>
#include <filesystem>

#include "nubrixui/src/QtText.h"

namespace Kestal::Nubrix {

namespace {

namespace fs = std::filesystem;
constexpr char const *PICTURE = ".nbxr", *PREVIEW = ".png";
constexpr int PREVIEW_WIDTH = 240, PREVIEW_HEIGHT = 135;

std::string findFolder() {
  UiApplicationContext const* const application = Ui::getApplicationContext();
  return application ? (fs::path(application->getDataDirectory().nativeStr().toUtf8()) / "history").string() : "";
}

// Newest first; their names are their dates.
std::vector<fs::path> findPictures(fs::path const& folder) {
  std::vector<fs::path> pictures;
  std::error_code error;
  for (fs::directory_entry const& entry : fs::directory_iterator(folder, error))
    if (entry.path().extension() == PICTURE) pictures.push_back(entry.path());
  std::sort(pictures.rbegin(), pictures.rend());
  return pictures;
}

void dropOldest(fs::path const& folder, int64_t allowedBytes) {
  int64_t bytes = 0;
  std::error_code error;
  for (fs::path const& picture : findPictures(folder)) {
    bytes += int64_t(fs::file_size(picture, error));
    if (bytes <= allowedBytes) continue;
    fs::remove(picture, error);
    fs::remove(fs::path(picture).replace_extension(PREVIEW), error);
  }
}

}

HistoryPanel::HistoryPanel(WxVfb& window, IRenderingCore& core) : mWindow(window), mCore(core), mFolder(findFolder()) {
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
  buttons->addStretch();
  auto* const show = new QPushButton("Show");
  show->setToolTip("Show this picture again, with all its passes");
  connect(show, &QPushButton::clicked, this, [this] {
    std::string const file = getChosen();
    if (!file.empty())
      run([this, file] {
        Io::Path const path(String::fromUtf8(file));
        if (mCore.getFrameBuffer().sizeToImage(path) && mCore.getFrameBuffer().loadImage(path)) mCore.refreshDisplay();
      });
  });
  auto* const resume = new QPushButton("Resume");
  resume->setToolTip("Render on from this picture");
  connect(resume, &QPushButton::clicked, this, [this] {
    if (std::string const file = getChosen(); !file.empty())
      VfbUser(mWindow).resumeFromFile(Io::Path(String::fromUtf8(file)));
  });
  buttons->addWidget(mShow = show);
  buttons->addWidget(mResume = resume);
  list();
}

HistoryPanel::~HistoryPanel() {
  if (mThread.joinable()) mThread.join();
}

void HistoryPanel::run(std::function<void()> work) {
  auto const former = std::make_shared<std::thread>(std::move(mThread));
  auto const runInTurn = [former, work = std::move(work)] {
    if (former->joinable()) former->join();
    try {
      work();
    } catch (std::exception const&) {}  // a damaged file, or a full disk: the history goes without
  };
  try {
    mThread = std::thread(runInTurn);
  } catch (std::system_error const&) { runInTurn(); }  // the system allows no more threads
}

void HistoryPanel::add(QImage const& preview) {
  if (mFolder.empty()) return;
  int64_t const allowed = int64_t(mCore.getSettings().get(Setting::DiskMemoryLimit).toInt()) << 20;
  std::string const name = QDateTime::currentDateTime().toString("yyyy-MM-dd HH.mm.ss").toStdString();
  run([this, allowed, preview, stem = fs::path(mFolder) / name] {
    fs::create_directories(mFolder);
    IFrameBuffer const& frame = mCore.getFrameBuffer();
    if (!frame.dump({{0, 0}, frame.getSize()}, Io::Path(String::fromUtf8(stem.string() + PICTURE)))) return;
    preview.scaled(PREVIEW_WIDTH, PREVIEW_HEIGHT, Qt::KeepAspectRatio, Qt::SmoothTransformation)
        .save(QString::fromStdString(stem.string() + PREVIEW));
    dropOldest(mFolder, allowed);
    QMetaObject::invokeMethod(
        this, [this] { list(); }, Qt::QueuedConnection);
  });
}

void HistoryPanel::list() {
  mList->clear();
  if (mFolder.empty()) return;
  for (fs::path const& picture : findPictures(mFolder)) {
    QIcon const icon(QString::fromStdString(fs::path(picture).replace_extension(PREVIEW).string()));
    auto* const item = new QListWidgetItem(icon, QString::fromStdString(picture.stem().string()), mList);
    item->setData(Qt::UserRole, QString::fromStdString(picture.string()));
  }
  mHint->setVisible(mList->count() == 0);
}

void HistoryPanel::setRendering(bool isRendering) { mShow->setEnabled(!isRendering); }

std::string HistoryPanel::getChosen() const {
  QListWidgetItem const* const item = mList->currentItem();
  return item ? item->data(Qt::UserRole).toString().toStdString() : std::string();
}

}
