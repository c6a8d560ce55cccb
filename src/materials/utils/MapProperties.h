#pragma once

#include "kestal/Base.h"

namespace Kestal::Nubrix {

class AbstractCinemaMap;
class ExternalColorMixMap;

// What the asker of a shader's map wants it for; handed on to the maps. The pool stores it.
struct MapProperties {
  enum Bit : uint32_t { RefractionIor = 0x1, Opacity = 0x2, Displacement = 0x4, Bump = 0x8, Standard = 0x300 };
  uint32_t bits = Standard;
  bool keepsFromAskingIor() const { return bits & (RefractionIor | Displacement); }
  bool operator==(MapProperties const&) const = default;
};

enum class ShaderFlag : int {
  NoColorConversion = 1,  // scalar data
  InitializeShader = 2    // the pool initialises the host shader itself
};

enum class MaterialFlag : int {
  PropagationOff = 1,
  PropagationOn = 2,
  Propagation = PropagationOff | PropagationOn,
  KeepOpacity = 256,
  Default = 508
};
}
