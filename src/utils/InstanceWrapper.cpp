/*
 * Finds what an instance object refers to and lists its elements. A multi-instance gives one
 * element for each of its instances, any other object exactly one, with its own matrix and white
 * as the colour.
 */
#include "utils/InstanceWrapper.h"

#include "cinema/NodeTypes.h"

namespace Kestal::Nubrix {

BaseObject* findLinkedObject(BaseObject& object, BaseDocument const* document) {
  if (!object.IsInstanceOf(Oinstance)) return nullptr;
  return object.GetDataInstance()->GetObjectLink(InstanceParameter::LinkedObject, document);
}

BaseObject* findShownObject(BaseObject& object, BaseDocument const* document) {
  BaseObject* const linked = findLinkedObject(object, document);
  using namespace InstanceParameter;
  // Without a link, as with objects that are no instances, the mode counts as Plain and the
  // container is not asked: the same id could mean something else there.
  Int32 const mode = linked ? object.GetDataInstance()->GetInt32(Mode) : Int32(Plain);
  return mode == RenderInstance || mode == MultiInstance ? linked : nullptr;
}

// null: a single instance
static InstanceObject const* getMultiInstance(BaseObject const* object) {
  if (!object || !object->IsInstanceOf(Oinstance)) return nullptr;
  auto const* instance = static_cast<InstanceObject const*>(object);
  return instance->IsMultiInstance() ? instance : nullptr;
}

C4DInstanceData InstanceWrapper::Iterator::operator*() const {
  if (InstanceObject const* multi = getMultiInstance(mInstance))
    return {multi->GetInstanceMatrix(int(mIndex)), multi->GetInstanceColor(int(mIndex)), mIndex, true};
  return {mInstance->GetMg(), {1, 1, 1}, 0, false};
}

int64_t InstanceWrapper::size() const {
  InstanceObject const* multi = getMultiInstance(mInstance);
  // A multi-instance without instances gives an empty range.
  return multi ? multi->GetInstanceCount() : 1;
}

InstanceWrapper iterateInstances(BaseObject* object) { return InstanceWrapper(object); }

}
