#pragma once

#include "nubrix/Forward.h"

namespace Kestal::Nubrix {

// Objects of a rendered copy to the user's objects. Not built yet: it knows none.
class ObjectsTranslationMap {
 public:
  ObjectsTranslationMap(BaseDocument& /* copy */, BaseDocument& /* user */) {}
  ObjectsTranslationMap(BaseDocument& /* copy */, IrLinkTranslator&) {}
  BaseObject* findObject(BaseDocument& /* user */, BaseObject const*) const { return nullptr; }
};

}
