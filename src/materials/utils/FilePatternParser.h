#pragma once

#include <vector>

#include "cinema/Filename.h"
#include "kestal/Path.h"

namespace Kestal::Nubrix {

// File names of a texture that consists of tiles: "wood_<udim>.png". A token stands for the number of a tile: <u> and
// <v> count from 0, <U> and <V> from 1, <udim> is 1001 + u + 10 v. As many letters as there are, so many digits the
// number has at least: <uu>, <UUU>; <u2> is <uu>.
class FilePatternParser {
 public:
  // How the tiles are numbered; the values are those of the bitmap shader's parameter, where 0 is a single image.
  enum Kind : int { Custom = 1, Udim = 2, UvFrom0 = 3, UvFrom1 = 4, UuvvFrom0 = 5, UuvvFrom1 = 6 };
  struct Naming {
    int kind = Custom;
    ::String prefix, extension;  // before the number, and behind it with the dot
  };

  void parsePattern(::String const& pattern, Filename const& directory);
  Io::Path generateFileName(int u, int v) const;  // u and v count from 0
  ::String modifyPatternType(int kind);           // the same files numbered otherwise; empty for Custom
  int getKind() const { return mKind; }
  bool hasUdim() const { return has(UdimNumber); }
  bool countsInU() const { return has(UFrom0) || has(UFrom1) || hasUdim(); }
  bool countsInV() const { return has(VFrom0) || has(VFrom1) || hasUdim(); }

  static Naming detectFilePattern(Filename const&);
  static ::String getStandardPattern(int kind);  // empty for Custom

 private:
  enum Token { UFrom0, UFrom1, VFrom0, VFrom1, UdimNumber, End };
  struct Part {
    ::String text;  // before the token
    Token token = End;
    int width = 0;
  };
  bool has(Token) const;
  int findKind() const;

  Filename mDirectory;
  ::String mPattern;
  std::vector<Part> mParts;
  int mKind = Custom;
};

}
