#pragma once

namespace Kestal::Nubrix {

// One shader that several materials use. Not built yet: no material shares one.
class SharedShaderControlBlock {
 public:
  static void setup() {}
};

}
