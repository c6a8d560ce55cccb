/*
 * Keeps a folder of look-up tables, the list of their names and the chosen table in step. Each way
 * of choosing sets the folder or the file first and then lists the folder again, which also finds
 * the index of the choice. Only setPath goes on to pick a listed table; setFile leaves the file as
 * given, with index -1 if nothing listed matches.
 */
#include "gui/LutFileSelectionHelper.h"

#include <algorithm>

#include "cinema/Console.h"
#include "foundation/Guarded.h"
#include "kestal/FileUtils.h"
#include "utils/Converter.h"

namespace Kestal::Nubrix {

namespace {

Stack<Io::Path> listLuts(Io::Path const& folder) {
  String const extension("cube");
  return Io::getFiles(folder, 0, ArrayView<String const>(&extension, 1));
}

Filename toFilename(Io::Path const& path) {
  Filename result;
  if (!path.empty()) Converter::convertPath(path, result);
  return result;
}

}

Io::Path LutFileSelectionHelper::getDefaultPath() { return Io::StandardPaths::lutBundle().value_or(Io::Path()); }
Filename LutFileSelectionHelper::getDefaultC4DPath() { return toFilename(getDefaultPath()); }

// Every new node of some types asks for it, so a folder is read only once.
Filename LutFileSelectionHelper::getDefaultFile() {
  struct Known {
    Io::Path folder, first;
  };
  static Guarded<Known> gKnown;
  // Access is held while the folder is read, so callers at the same time wait for one listing. An
  // empty default folder equals the initial one and is never listed.
  auto const known = gKnown.access();
  if (Io::Path const folder = getDefaultPath(); !(known->folder == folder)) {
    Stack<Io::Path> const files = listLuts(folder);
    *known = {folder, files.empty() ? Io::Path() : files[0]};
  }
  return toFilename(known->first);
}

Filename LutFileSelectionHelper::getC4DDirectory() const { return toFilename(directory); }
Filename LutFileSelectionHelper::getC4DPath() const { return toFilename(selectedFile); }

// --- choosing

void LutFileSelectionHelper::setPath(Io::Path const& path, bool checkFile) {
  // A missing path counts as a folder with checkFile, and as a table without it, whose parent is
  // then listed.
  bool const isFolder = Io::directoryExists(path) || (checkFile && !Io::fileExists(path));
  // Naming the current folder again must not replace the chosen table by the first.
  if (isFolder && path == directory) return;
  directory = isFolder ? path : path.getParent();
  if (!isFolder) selectedFile = path;
  updateCache(true);
  selectListed();
}

void LutFileSelectionHelper::setFile(Filename const& file) {
  Converter::convertPath(file, selectedFile);
  directory = selectedFile.empty() ? getDefaultPath() : selectedFile.getParent();
  updateCache(true);
}

void LutFileSelectionHelper::selectFileByIndex(int index) {
  if (index >= 0 && fileChoices.empty()) updateCache(false);
  bool const isKnown = index >= 0 && index < int(mFiles.size());
  selectedFile = isKnown ? mFiles[index] : directory / Io::Path();
  updateCache(true);
}

// The first, unless there is one of the chosen name.
void LutFileSelectionHelper::selectListed() { selectFileByIndex(std::max(0, selectedFileIndex)); }

// --- the folder

void LutFileSelectionHelper::updateCache(bool force) {
  constexpr int FRESH_MS = 10000;
  // A negative age, after the timer has wrapped, counts as stale.
  int const age = GeGetTimer() - lastUpdateTime;
  if (!force && age >= 0 && age <= FRESH_MS) return;
  fileChoices.clear();
  selectedFileIndex = -1;
  mFiles = listLuts(directory);
  for (Io::Path const& file : mFiles) {
    // The first equal name is a fallback that an exact path overrides. With a.cube and b.cube
    // listed and b.cube of another folder chosen, the index becomes 1.
    bool const hasName = selectedFileIndex < 0 && file.getStem() == selectedFile.getStem();
    if (hasName || file == selectedFile) selectedFileIndex = int(fileChoices.size());
    fileChoices.push_back(file.getStem());
  }
  lastUpdateTime = GeGetTimer();
}

}
