#include "gui/LutFileSelectionHelper.h"

#include <algorithm>

#include "conversion/Converter.h"
#include "kestal/FileUtils.h"

namespace Kestal::Nubrix {

Io::Path LutFileSelectionHelper::getDefaultPath() { return Io::StandardPaths::lutBundle().value_or(Io::Path()); }

Filename LutFileSelectionHelper::getC4DPath() const {
  String const extension("cube");
  Stack<Io::Path> const files = Io::getFiles(getDefaultPath(), 0, ArrayView<String const>(&extension, 1));
  Filename first;
  if (!files.empty()) Converter::convertPath(*std::min_element(files.begin(), files.end()), first);
  return first;
}

}
