#include "kestal/FileDialogs.h"

#include <cstdlib>

#include "kestal/FileUtils.h"

namespace Kestal::Wx {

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

Stack<Io::Path> FileDialogScript::show(Shown dialog) {
  std::lock_guard lock(mLock);
  mShown.push_back(std::move(dialog));
  if (mAnswers.empty()) return {};
  Stack<Io::Path> paths = std::move(mAnswers[0]);
  mAnswers.erase(0);
  return paths;
}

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
