#pragma once

#include <vector>

#include "kestal/Color.h"
#include "kestal/Path.h"

namespace Kestal {
// ".cube", 1D and 3D, trilinear; the core's display chain uses it too
class Lut {
 public:
  explicit Lut(Io::Path const&);  // an unreadable file gives the identity and a warning text
  String const& getWarning() const;
  Rgb operator()(Rgb const&) const;
  Rgb mapLog(Rgb const&) const;  // a table made for logarithmic colours: 14 stops around middle grey are 0 to 1

 private:
  void read(Io::Path const&);
  Rgb at(int r, int g, int b) const;
  std::vector<Rgb> mColors;  // red runs fastest
  int mSize = 0;             // points per axis; 0: the identity
  bool mIsCube = false;
  Rgb mLow, mHigh{1, 1, 1};
  String mWarning;
};
}
