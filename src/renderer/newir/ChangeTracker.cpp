#include "renderer/newir/ChangeTracker.h"

#include "cinema/BaseDocument.h"

namespace Kestal::Nubrix {

void ChangeTracker::initialize(BaseDocument& document) {
  reset();
  mRecords.clear();
  mDocument = &document;
}

// Not built yet: nothing is found.
void ChangeTracker::update(std::unordered_set<C4DNodeUuid> const&) {}
void ChangeTracker::updateObject(BaseObject&, Inherited const&, std::unordered_set<C4DNodeUuid> const&,
                                 SiblingPositions&) {}
bool ChangeTracker::isValidRenderInstance(BaseObject&) const { return false; }

void ChangeTracker::reset() {
  newObjects.clear();
  changedObjects.clear();
  newInstances.clear();
  movedObjects.clear();
  removedObjects.clear();
  removedInstances.clear();
  hierarchyChangedObjects.clear();
  replacedObjects.clear();
}

void ChangeTracker::addChangedObject(BaseObject& object) {
  if (object.GetDocument() == mDocument) changedObjects.push_back({&object, &object});
}

BaseObject* ChangeTracker::getParentObject(BaseObject const& object) {
  BaseObject* const parent = object.GetUp();
  return parent ? parent : object.GetCacheParent();
}

}
