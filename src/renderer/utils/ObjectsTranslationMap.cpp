/*
 * Maps the objects of a document copy, and what is in their caches, to the addresses of the user's
 * objects, paired by walking both documents in step or by translated links.
 */
#include "renderer/utils/ObjectsTranslationMap.h"

#include "renderer/newir/IrLinkTranslator.h"
#include "utils/NodeUtils.h"

namespace Kestal::Nubrix {

using ObjectIterator = Detail::C4DNodeIterator<BaseObject>;

ObjectsTranslationMap::ObjectsTranslationMap(BaseDocument& copy, BaseDocument& user) {
  ObjectIterator original(user.GetFirstObject());
  // Pairs go by position alone, so an object added on one side would shift those after it.
  for (ObjectIterator object(copy.GetFirstObject()); object && original; ++object, ++original)
    addObject(**object, **original);
}

ObjectsTranslationMap::ObjectsTranslationMap(BaseDocument& copy, IrLinkTranslator& links) {
  for (ObjectIterator object(copy.GetFirstObject()); object; ++object) {
    auto const record = links.records.reverse.find(*object);
    if (record != links.records.reverse.end()) addObject(**object, static_cast<BaseObject&>(*record->second->first));
  }
}

void ObjectsTranslationMap::addObject(BaseObject& copy, BaseObject& original) {
  mOriginals[&copy] = &original;
  BaseObject* const deformed = copy.GetDeformCache();
  // A deform cache takes the place of the plain one. Made objects get the same original, and
  // recursion reaches their own caches.
  for (ObjectIterator made(deformed ? deformed : copy.GetCache()); made; ++made) addObject(**made, original);
}

BaseObject* ObjectsTranslationMap::findObject(BaseDocument& user, BaseObject const* object) const {
  auto const found = mOriginals.find(object);
  if (found == mOriginals.end()) return nullptr;
  // The stored address may be stale, so it is compared with the objects present and never
  // dereferenced.
  for (ObjectIterator present(user.GetFirstObject()); present; ++present)
    if (*present == found->second) return *present;
  return nullptr;
}

}
