/*
 * Runs a step for many items on the scheduler's workers, and puts objects into geometry groups as
 * instances. run() submits a StartingTask, which submits one WorkerTask per worker; these draw
 * item numbers from the shared counter mNextItem through runNext() until none is left. Meanwhile
 * the calling thread waits and asks whether to stop. Lack of memory on a worker is kept in a flag
 * and thrown again by run() on the caller's thread. addObjectInstance() needs none of this state
 * and can serve as part of a step.
 */
#include "renderer/ObjectBuilder.h"

#include "cinema/BaseDocument.h"
#include "nubrix/utils/InstanceData.h"
#include "nubrix/utils/VDPool.h"
#include "renderer/AnimationPool.h"
#include "renderer/MaterialPool.h"
#include "renderer/materials/SpecialMaterials.h"
#include "tags/CompositingTag.h"

using namespace Kestal::Nubrix;
using Kestal::Flags;
using Kestal::OpaqueHandle;
using Kestal::SharedPtr;
using Kestal::Task;

// --- many at once ---

// Takes one item per run and goes on with itself until all are taken.
class ObjectBuilder::WorkerTask : public Task {
 public:
  explicit WorkerTask(ObjectBuilder& builder) : mBuilder(builder) {}
  SharedPtr<Task> process() override { return mBuilder.runNext() ? sharedFromThis() : SharedPtr<Task>(); }

 private:
  ObjectBuilder& mBuilder;
};

class ObjectBuilder::StartingTask : public Task {
 public:
  explicit StartingTask(ObjectBuilder& builder) : mBuilder(builder) {}
  // run() waits for this task alone, which is why the workers are submitted as its children. Lack
  // of memory is caught here and noted for run(); workers that were already submitted find the
  // counter stopped.
  SharedPtr<Task> process() override try {
    Kestal::Scheduler& scheduler = mBuilder.mScheduler;
    for (int i = 0; i < scheduler.parallelWorkerThreadsCount(); ++i)
      scheduler.submit(Kestal::makeSharedPtr<WorkerTask>(mBuilder), Kestal::TaskPriority::Normal,
                       Kestal::TaskNesting::Child);
    return {};
  } catch (std::bad_alloc const&) {
    mBuilder.mIsOutOfMemory = true;
    mBuilder.stop();
    return {};
  }

 private:
  ObjectBuilder& mBuilder;
};

ObjectBuilder::ObjectBuilder(Kestal::Scheduler& scheduler, int threads, Kestal::Function<bool()> const& isStopped)
    : mScheduler(scheduler), mIsStopped(isStopped) {
  constexpr int BACKGROUND = -2;
  mScheduler.setParallelWorkerThreadsCount(threads);
  mScheduler.setWorkerThreadsPriority(BACKGROUND);
  // Counted by what the scheduler reports after the setting above, since runNext() picks the
  // document by worker index.
  for (int i = 0; i < mScheduler.parallelWorkerThreadsCount(); ++i) mDocuments.push_back(BaseDocument::Alloc());
}

ObjectBuilder::~ObjectBuilder() {
  for (BaseDocument*& document : mDocuments) BaseList2D::Free(document);
}

bool ObjectBuilder::run(int count, Step const& step) {
  constexpr int WAIT_MS = 50;
  if (count == 0) return true;
  mStep = &step;
  mCount = count;
  // The last run left the counter past its end or far below zero, so it must be reset before a
  // worker can start.
  mNextItem = 0;
  auto task = Kestal::makeSharedPtr<StartingTask>(*this);
  mScheduler.submit(task, Kestal::TaskPriority::Normal, Kestal::TaskNesting::Child);
  bool isStopped = false;
  while (!task->waitFor(WAIT_MS)) {
    // The wait ends every 50 ms to ask for a stop. Once stopped, the loop no longer asks but keeps
    // waiting, because items under way still use the step and the documents.
    if (!isStopped && !mIsStopped()) continue;
    isStopped = true;
    stop();
  }
  if (mIsOutOfMemory) throw Kestal::OutOfMemoryException();
  return !isStopped;
}

bool ObjectBuilder::runNext() try {
  int const item = mNextItem++;
  // Negative after stop(), too high when all are taken. With 3 items and 2 workers, 0, 1 and 2 are
  // built, and 3 and 4 each end a worker.
  if (item < 0 || item >= mCount) return false;
  (*mStep)(item, mDocuments[Kestal::Scheduler::getWorkerThreadIndex()]);
  return true;
} catch (std::bad_alloc const&) {
  // The exception must not leave the task. stop() makes the other workers end at their next draw.
  mIsOutOfMemory = true;
  stop();
  return false;
}

// --- instances ---

static Flags<MaterialFlag> getMaterialFlags(InstanceData const& data) {
  Flags<MaterialFlag> flags = MaterialFlag::Default;
  if (Kestal::Optional<bool> propagates = data.getBufferFlag())
    flags = flags | (*propagates ? MaterialFlag::PropagationOff : MaterialFlag::PropagationOn);
  return flags;
}

void addObjectInstance(InstanceSources const& sources, IGeometryGroup& group, ManualRayObject const& object,
                       RayObject const* source, ObjectPool::Assignments const& ofSource) {
  // What the renderer's own tag says of the object's visibility counts for its materials.
  RayObject& ray = *object.getRayObject();
  BaseTag* const compositing = object.getCompositingTag();
  if (auto const* own = CompositingTag::compositingTagCast(compositing)) own->OverrideVisibility(ray);

  // Equal links are not enough: a source without textures does not count as the same, and the
  // object's assignments are then worked out anew.
  bool const wearsTheSame = !source || (source->textureCount && source->textureLink == ray.textureLink);
  ObjectPool::Assignments const own =
      wearsTheSame ? ObjectPool::Assignments() : ObjectPool::Assignments(*sources.videoPost->vd, object);
  ObjectPool::Assignments const& assignments = wearsTheSame ? ofSource : own;

  IInstance* const instance =
      group.addInstance(ObjectPool::GetInstanceMatrix(&ray), OpaqueHandle(object.getTopObject()));
  object.setInstance(instance, &group);
  MaterialPool& materials = *sources.materials;
  SharedPtr<InstanceData> const properties =
      InstanceData::constructAsProperties(*instance, object, *sources.videoPost->vd, assignments,
                                          *materials.getDefaultTexData(0).getTexData(), compositing);
  sources.animations->registerObjectInstance(object, *instance);

  // An instance that has materials by now keeps them.
  if (instance->getMaterialCount()) return;
  Flags<MaterialFlag> const flags = getMaterialFlags(*properties);
  // Materials are added in the order of distinctAssignments, so number i of the instance belongs
  // to assignment i.
  for (int i = 0; i < assignments.distinctAssignments.size(); ++i)
    instance->addMaterial(materials.createMaterialGroup(object, assignments, i, sources.videoPost->thread, flags));
  // The loop adds nothing for an object without assignments; the default material keeps its
  // instance from having none.
  if (assignments.distinctAssignments.empty())
    instance->addMaterial(materials.getSpecialMaterial(SpecialMaterials::Kind::Default, MaterialRayVisibility(ray),
                                                       MaterialFlag::Default, {}));
}
