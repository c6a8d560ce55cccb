#pragma once

#include "cinema/BaseMaterial.h"
#include "foundation/Stack.h"

namespace Kestal::Nubrix {

// Materials that a material links, with the parameter that links each.
class SubmaterialList {
 public:
  struct Entry {
    BaseMaterial* parent = nullptr;
    BaseMaterial* material = nullptr;  // may be null
    int parameterId = 0;
  };
  void add(BaseMaterial* parent, int parameterId);  // the material that the parent's parameter links
  Stack<Entry> const& materials() const { return mEntries; }

 private:
  Stack<Entry> mEntries;
};

}
