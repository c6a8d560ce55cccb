/*
 * Gets file names from prepared answers or from a person at a Qt dialog. Both free functions pack
 * their arguments into a Shown for the one FileDialogScript, which notes it and takes the oldest
 * answer; a person is asked only when none is left. Answers and notes share mLock.
 */
#include "kestal/FileDialogs.h"

#include <QApplication>
#include <QFileDialog>
#include <cstdlib>

#include "kestal/FileUtils.h"
#include "kestal/LibWx.h"
#include "kestal/Thread.h"

namespace Kestal::Wx {

// If the constructor throws over an unreadable script, the static stays uninitialized and the next
// call tries again.
FileDialogScript& FileDialogScript::get() {
  static auto* script = new FileDialogScript;
  return *script;
}

FileDialogScript::FileDialogScript() {
  char const* file = std::getenv("KESTAL_DIALOG_SCRIPT");
  if (!file || !*file) return;
  Optional<String> text =
      Io::readTextFile(Io::Path(String::fromUtf8(file)), Io::TextEncoding::Utf8, Io::OpenFlag::Read);
  if (!text)
    throw Exception(String("The script for file dialogs cannot be read: ") + StringView(String::fromUtf8(file)));
  StringView lines = *text;
  // The final line break ends the last answer; left in, it could count as one more, empty answer,
  // which is a cancelled dialog.
  if (lines.endsWith(L"\n")) lines = lines.substr(0, lines.size() - 1);
  for (StringView line : lines.explode(L"\n")) {
    Stack<Io::Path> paths;
    for (StringView path : line.explode(L"\t"))
      if (!path.empty()) paths.push_back(Io::Path(String(path)));
    mAnswers.push_back(std::move(paths));
  }
}

void FileDialogScript::answer(Stack<Io::Path> paths) {
  std::lock_guard lock(mLock);
  mAnswers.push_back(std::move(paths));
}

Stack<FileDialogScript::Shown> FileDialogScript::takeShown() {
  std::lock_guard lock(mLock);
  return std::exchange(mShown, {});
}

namespace {

// These two platforms draw nothing, so a dialog there would wait forever.
bool isSomebodyThere() {
  return QCoreApplication::instance() && QGuiApplication::platformName() != "offscreen" &&
         QGuiApplication::platformName() != "minimal";
}

QString toQt(String const& text) { return QString::fromStdString(text.toUtf8()); }

// Waits for the person at the screen; tasks of the main thread run on.
Stack<Io::Path> askPerson(FileDialogScript::Shown const& shown) {
  constexpr int NEW_NAME = 1, WITHOUT_QUESTION = 2, POLL_MS = 5;
  bool const isNew = shown.flags & NEW_NAME;
  QFileDialog dialog(nullptr, toQt(shown.title));
  dialog.setOption(QFileDialog::DontUseNativeDialog);
  dialog.setOption(QFileDialog::DontConfirmOverwrite, shown.flags & WITHOUT_QUESTION);
  dialog.setAcceptMode(isNew ? QFileDialog::AcceptSave : QFileDialog::AcceptOpen);
  dialog.setFileMode(isNew ? QFileDialog::AnyFile : QFileDialog::ExistingFiles);
  if (!shown.start.empty()) dialog.selectFile(toQt(shown.start.genericStr()));

  QStringList labels, suffixes;
  for (Io::FileFilter const& filter : shown.filters) {
    QStringList patterns;
    for (String const& pattern : filter.patterns)
      patterns << (toQt(pattern) == "*" ? QString("*") : "*." + toQt(pattern));
    // Qt reads the patterns from the parentheses, so those in the label are replaced: "Images
    // (png)" with png and jpg becomes "Images (*.png *.jpg)".
    labels << toQt(filter.label).section(" (", 0, 0) + " (" + patterns.join(' ') + ")";
    // Kept at the same index as its label. "*.png" gives "png"; a bare "*" gives no suffix.
    suffixes << (patterns.size() && patterns[0].size() > 2 ? patterns[0].mid(2) : QString());
  }
  dialog.setNameFilters(labels);
  // A new name gets the suffix of the chosen format.
  auto const useSuffix = [&](QString const& label) { dialog.setDefaultSuffix(suffixes.value(labels.indexOf(label))); };
  QObject::connect(&dialog, &QFileDialog::filterSelected, useSuffix);
  // The signal comes only when the filter is changed, so the first one is applied by hand.
  if (isNew) useSuffix(dialog.selectedNameFilter());

  dialog.setWindowModality(Qt::ApplicationModal);
  dialog.setWindowFlag(Qt::WindowStaysOnTopHint);  // a frame buffer that stays above the others must not hide it
  dialog.show();
  // Accepting and cancelling both hide the dialog, which ends the loop; result() then tells them
  // apart.
  while (dialog.isVisible()) {
    LibWx::processWxWidgetsPendingEvents();
    sleep(POLL_MS);
  }
  Stack<Io::Path> paths;
  if (dialog.result() == QDialog::Accepted)
    for (QString const& file : dialog.selectedFiles())
      paths.push_back(Io::Path(String::fromUtf8(file.toUtf8().constData())));
  return paths;
}

}

Stack<Io::Path> FileDialogScript::show(Shown dialog) {
  std::unique_lock lock(mLock);
  mShown.push_back(dialog);
  if (mAnswers.empty()) {
    // The wait can be long, and events handled in it may call answer() or takeShown(), which need
    // this lock.
    lock.unlock();
    return isSomebodyThere() ? askPerson(dialog) : Stack<Io::Path>();
  }
  Stack<Io::Path> paths = std::move(mAnswers[0]);
  mAnswers.erase(0);
  return paths;
}

// An empty path means cancelled; of several scripted paths only the first counts.
Io::Path filenameSaveDlg(WindowHandle, String const& title, ArrayView<Io::FileFilter const> filters, int flags,
                         Io::Path const& start) {
  Stack<Io::Path> paths = FileDialogScript::get().show({title, Stack<Io::FileFilter>(filters), flags, start});
  return paths.empty() ? Io::Path() : paths[0];
}

Stack<Io::Path> multiFilenameOpenDlg(WindowHandle, String const& title, ArrayView<Io::FileFilter const> filters,
                                     Io::Path const& start) {
  return FileDialogScript::get().show({title, Stack<Io::FileFilter>(filters), 0, start});
}

}
