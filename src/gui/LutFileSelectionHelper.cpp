#include "gui/LutFileSelectionHelper.h"

#include "conversion/Converter.h"
#include "foundation/Guarded.h"
#include "kestal/FileUtils.h"

namespace Kestal::Nubrix {

Io::Path LutFileSelectionHelper::getDefaultPath() { return Io::StandardPaths::lutBundle().value_or(Io::Path()); }

// Every new node of some types asks for it, so a folder is read only once.
Filename LutFileSelectionHelper::getC4DPath() const {
  struct Known {
    Io::Path folder, first;
  };
  static Guarded<Known> gKnown;
  auto const known = gKnown.access();
  if (Io::Path const folder = getDefaultPath(); !(known->folder == folder)) {
    String const extension("cube");
    Stack<Io::Path> const files = Io::getFiles(folder, 0, ArrayView<String const>(&extension, 1));
    *known = {folder, files.empty() ? Io::Path() : files[0]};
  }
  Filename first;
  if (!(known->first == Io::Path())) Converter::convertPath(known->first, first);
  return first;
}

}
