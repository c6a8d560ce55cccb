#include "gui/LutFileSelectionHelper.h"

#include "conversion/Converter.h"
#include "kestal/FileUtils.h"

namespace Kestal::Nubrix {

Io::Path LutFileSelectionHelper::getDefaultPath() { return Io::StandardPaths::lutBundle().value_or(Io::Path()); }

// Every new node of some types asks for it, so the folder is read only once.
Filename LutFileSelectionHelper::getC4DPath() const {
  static Io::Path const FIRST = [] {
    String const extension("cube");
    Stack<Io::Path> const files = Io::getFiles(getDefaultPath(), 0, ArrayView<String const>(&extension, 1));
    return files.empty() ? Io::Path() : files[0];
  }();
  Filename first;
  if (!(FIRST == Io::Path())) Converter::convertPath(FIRST, first);
  return first;
}

}
