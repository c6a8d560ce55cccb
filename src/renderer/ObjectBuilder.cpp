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

void applyCompositingTag(ManualRayObject const& object) {
  RayObject& ray = *object.getRayObject();
  if (auto const* own = CompositingTag::compositingTagCast(CompositingTag::GetCompositing(ray.link)))
    own->OverrideVisibility(ray);
}

IInstance& addObjectInstance(ObjectBuildData const& data, IGeometryGroup& group, ManualRayObject const& object,
                             ObjectPool::Assignments const& assignments) {
  RayObject const& ray = *object.getRayObject();
  MaterialPool& materials = *data.materialPool;
  static Kestal::SpinLock geometryLock;  // the core adds instances one after the other
  IInstance* instance;
  {
    std::lock_guard lock(geometryLock);
    instance = group.addInstance(ObjectPool::GetInstanceMatrix(&ray), OpaqueHandle(ObjectPool::getRealObject(ray)));
  }
  SharedPtr<InstanceData> const properties = InstanceData::constructAsProperties(
      *instance, object, *data.videoPost->vd, assignments, *materials.getDefaultTexData(0).getTexData(),
      CompositingTag::GetCompositing(ray.link));
  data.animationPool->registerObjectInstance(object, *instance);

  if (instance->getMaterialCount()) return *instance;
  Flags<MaterialFlag> const flags = getMaterialFlags(*properties);
  for (int i = 0; i < assignments.distinctAssignments.size(); ++i)
    instance->addMaterial(materials.createMaterialGroup(object, assignments, i, data.videoPost->thread, flags));
  if (assignments.distinctAssignments.empty())
    instance->addMaterial(materials.getSpecialMaterial(SpecialMaterials::Kind::Default, MaterialRayVisibility(ray),
                                                       MaterialFlag::Default, {}));
  return *instance;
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
  applyCompositingTag(*entry.object);

  ObjectPool::Assignments* assignments = &root->materialAssignments;
  if (root != &entry && !entry.sourceHasTextures) {
    entry.materialAssignments = ObjectPool::Assignments(*mData.videoPost->vd, *entry.object);
    assignments = &entry.materialAssignments;
  }
  addObjectInstance(mData, *root->group, *entry.object, *assignments);
  Kestal::AffineTm const matrix = ObjectPool::GetInstanceMatrix(ray);
  if (!canHoldRays(matrix, matrix.inverse())) *mData.unreachable = ray;
}
