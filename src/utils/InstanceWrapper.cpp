#include "utils/InstanceWrapper.h"

#include "cinema/NodeTypes.h"

namespace Kestal::Nubrix {

BaseObject* findShownObject(BaseObject& object, BaseDocument const* document) {
  if (!object.IsInstanceOf(Oinstance)) return nullptr;
  using namespace InstanceParameter;
  BaseContainer const& c = *object.GetDataInstance();
  Int32 const mode = c.GetInt32(Mode);
  return mode == RenderInstance || mode == MultiInstance ? c.GetObjectLink(LinkedObject, document) : nullptr;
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
  return multi ? multi->GetInstanceCount() : 1;
}

InstanceWrapper iterateInstances(BaseObject* object) { return InstanceWrapper(object); }

}
