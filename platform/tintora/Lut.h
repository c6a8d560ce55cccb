#pragma once

#include "kestal/Color.h"
#include "kestal/Path.h"

namespace Kestal {
// ".cube", 1D and 3D, trilinear; the core's display chain uses it too
class Lut {
 public:
  explicit Lut(Io::Path const&);  // an unreadable file gives the identity and a warning text
  String const& getWarning() const;
  Rgb operator()(Rgb const&) const;
};
}
