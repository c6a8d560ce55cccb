#include "renderer/ObjectBuilder.h"

#include "cinema/BaseDocument.h"
#include "conversion/ObjectConverter.h"
#include "nubrix/utils/InstanceData.h"
#include "nubrixcore/Placement.h"
#include "renderer/AnimationPool.h"
#include "renderer/MaterialPool.h"
#include "tags/CompositingTag.h"

using namespace Kestal::Nubrix;
using Kestal::EntityHolder;
using Kestal::Flags;
using Kestal::OpaqueHandle;
using Kestal::SharedPtr;
using Kestal::Task;

namespace {

Flags<MaterialFlag> getMaterialFlags(InstanceData const& data) {
  Flags<MaterialFlag> flags = MaterialFlag::Default;
  if (Kestal::Optional<bool> propagates = data.getBufferFlag())
    flags = flags | (*propagates ? MaterialFlag::PropagationOff : MaterialFlag::PropagationOn);
  return flags;
}

}

SharedPtr<Task> ObjectBuilderTaskCreator::process() try {
  Kestal::Scheduler& scheduler = *Kestal::Scheduler::getWorkerThreadScheduler();
  for (int i = 0; i < scheduler.parallelWorkerThreadsCount(); ++i)
    scheduler.submit(Kestal::makeSharedPtr<ObjectBuilderTask>(mData), Kestal::TaskPriority::Normal,
                     Kestal::TaskNesting::Child);
  return {};
} catch (std::bad_alloc const&) {
  mData.stopOutOfMemory();
  return {};
}

SharedPtr<Task> ObjectBuilderTask::process() try {
  int const i = (*mData.nextIndex)++;
  if (i < 0 || i >= mData.count) return {};
  ObjectPool::TemporaryObjectProperties& entry = mData.properties[i];
  if (!mData.instances) {
    if (entry.object && entry.group)
      ObjectPool::buildObjectGeometry(*mData.videoPost, *mData.materialPool, *entry.group, entry.materialAssignments,
                                      *entry.object, mData.documents[Kestal::Scheduler::getWorkerThreadIndex()]);
  } else if (entry.object) {
    buildObjectInstance(entry);
  }
  return sharedFromThis();
} catch (std::bad_alloc const&) {
  mData.stopOutOfMemory();
  return {};
}

void ObjectBuilderTask::buildObjectInstance(ObjectPool::TemporaryObjectProperties& entry) {
  // Instances share the group of the object at the root of their chain, and its materials unless they have their own.
  RayObject* const ray = entry.object->getRayObject();
  ObjectPool::TemporaryObjectProperties* root = &entry;
  for (int steps = 0; root && root->object && root->object->getRayObject()->instance; ++steps) {
    int const source = root->object->getRayObject()->instance->source;
    root = source >= 0 && source < mData.count && steps < mData.count ? &mData.properties[source] : nullptr;
  }
  if (!root || !root->group) return;
  BaseTag* const compositing = CompositingTag::GetCompositing(ray->link);
  if (auto const* own = CompositingTag::compositingTagCast(compositing)) own->OverrideVisibility(*ray);

  VolumeData& vd = *mData.videoPost->vd;
  ObjectPool::Assignments* assignments = &root->materialAssignments;
  if (root != &entry && !entry.sourceHasTextures) {
    entry.materialAssignments = ObjectPool::Assignments(vd, *entry.object);
    assignments = &entry.materialAssignments;
  }

  Kestal::AffineTm const matrix = ObjectPool::GetInstanceMatrix(ray);
  if (!canHoldRays(matrix, matrix.inverse())) *mData.unreachable = ray;
  static Kestal::SpinLock geometryLock;  // the core adds instances one after the other
  {
    std::lock_guard lock(geometryLock);
    entry.instance = root->group->addInstance(matrix, OpaqueHandle(entry.realObject));
  }
  SharedPtr<InstanceData> const data =
      InstanceData::constructAsProperties(*entry.instance, *entry.object, vd, *assignments,
                                          *mData.materialPool->getDefaultTexData(0).getTexData(), compositing);
  mData.animationPool->registerObjectInstance(*entry.object, *entry.instance);

  if (entry.instance->getMaterialCount()) return;
  Flags<MaterialFlag> const flags = getMaterialFlags(*data);
  for (int i = 0; i < assignments->distinctAssignments.size(); ++i)
    entry.instance->addMaterial(
        mData.materialPool->createMaterialGroup(*entry.object, *assignments, i, mData.videoPost->thread, flags));
  if (assignments->distinctAssignments.empty())
    entry.instance->addMaterial(mData.materialPool->getSpecialMaterial(
        SpecialMaterials::Kind::Default, MaterialRayVisibility(*ray), MaterialFlag::Default, {}));
}
