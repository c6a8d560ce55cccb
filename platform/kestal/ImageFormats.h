#pragma once

#include "kestal/Image.h"

namespace Kestal::Detail {

// one row of the table of image formats; the row's number is the format's
struct ImageFormatRow {
  StringView name, mimeType, extensions;  // separated by blanks
  int features;
  int maxDepth;
  char const* library;         // name of the format's reader and writer
  std::string_view signature;  // first bytes of every file; empty: none
  char const* compression;     // the usual one
};
ArrayView<ImageFormatRow const> getImageFormatRows();

}
