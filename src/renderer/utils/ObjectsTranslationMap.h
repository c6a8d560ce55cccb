#pragma once

#include <unordered_map>

#include "nubrix/Forward.h"

namespace Kestal::Nubrix {

// Objects of a rendered copy, and of what its generators made, to the user's objects. It holds addresses only: either
// document may change or be gone.
class ObjectsTranslationMap {
 public:
  ObjectsTranslationMap(BaseDocument& copy, BaseDocument& user);  // both still alike
  ObjectsTranslationMap(BaseDocument& copy, IrLinkTranslator&);
  BaseObject* findObject(BaseDocument& user, BaseObject const*) const;  // null when the user has deleted it

 private:
  void addObject(BaseObject& copy, BaseObject& original);

  std::unordered_map<BaseObject const*, BaseObject*> mOriginals;
};

}
