#pragma once

#include "dataobjects/DataObject.h"

namespace Kestal::Nubrix {
struct MaterialIds : DataObject<MaterialIds> {
  Property<int> single{"single", 0};  // used when perPrimitive is empty
  ListProperty<int> perPrimitive{"perPrimitive"};
};
}
