#include "renderer/ObjectPool.h"

#include "cinema/BaseDocument.h"
#include "cinema/Render.h"
#include "conversion/Converter.h"
#include "conversion/ObjectConverter.h"
#include "conversion/scene/Conversion.h"
#include "exchange/ExchangeRegister.h"
#include "kestal/Memory.h"
#include "lights/LightParameters.h"
#include "renderer/Hair.h"
#include "renderer/MaterialPool.h"
#include "renderer/ObjectBuilder.h"
#include "renderer/RenderSession.h"
#include "renderer/utils/RayObjectHelpers.h"
#include "utils/Logging.h"

using namespace Kestal::Nubrix;
using Kestal::ExcludedNodes;

namespace {

constexpr int WAIT_MS = 50;

// True from a build's start to its end, however it ends.
class BuildingMark : public Kestal::Noncopyable {
 public:
  explicit BuildingMark(RenderFrameData& frameData) : mFrameData(frameData) { frameData.building = true; }
  ~BuildingMark() { mFrameData.building = false; }

 private:
  RenderFrameData& mFrameData;
};

// Empty host documents, one per worker.
class ScratchDocuments : public Kestal::Noncopyable {
 public:
  explicit ScratchDocuments(int count) {
    for (int i = 0; i < count; ++i) mDocuments.push_back(BaseDocument::Alloc());
  }
  ~ScratchDocuments() {
    for (BaseDocument*& document : mDocuments) BaseList2D::Free(document);
  }
  BaseDocument** data() { return mDocuments.data(); }

 private:
  Kestal::Stack<BaseDocument*> mDocuments;
};

// Lets a worker free what was needed for every object, while the render goes on.
class FreeingTask : public Kestal::Task {
 public:
  explicit FreeingTask(Kestal::Array<ObjectPool::TemporaryObjectProperties>&& properties)
      : mProperties(std::move(properties)) {}
  Kestal::SharedPtr<Task> process() override {
    mProperties = {};
    return {};
  }

 private:
  Kestal::Array<ObjectPool::TemporaryObjectProperties> mProperties;
};

}

ObjectPool::ObjectPool(RenderSession* session, MaterialPool* materialPool, AnimationPool& animationPool)
    : mSession(session),
      mMaterialPool(materialPool),
      mAnimationPool(animationPool),
      mAllowNewImplicit(Conversion::allowNewImplicit(materialPool->getDocument())) {}

ObjectPool::~ObjectPool() = default;

int ObjectPool::UpdateGeometry(RenderFrameData& frameData, ExcludedNodes* excluded, bool multithreaded) {
  BuildingMark const building(frameData);
  struct Emptied {
    Kestal::Array<TemporaryObjectProperties>& properties;
    Kestal::Scheduler& scheduler;
    ~Emptied() {
      try {
        auto task = Kestal::makeSharedPtr<FreeingTask>(std::move(properties));
        scheduler.submit(task, Kestal::TaskPriority::Normal, Kestal::TaskNesting::Independent);
      } catch (std::exception const&) {}
      properties = {};
    }
  } const emptied{mTemporaryProperties, mSession->core->getScheduler()};
  mMaterialPool->clearMaterialGroupCache();
  mTemporaryProperties.resize(frameData.getObjects().getHandleLimit(), false);

  if (checkThreadBreak(frameData)) return RenderResult::UserBreak;
  prepareObjectsAndGeometryGroups(frameData, excluded);
  if (checkThreadBreak(frameData)) return RenderResult::UserBreak;
  prepareLights(frameData, excluded);
  if (checkThreadBreak(frameData)) return RenderResult::UserBreak;
  buildGeometry(frameData, multithreaded);
  if (checkThreadBreak(frameData) || !frameData.building) return RenderResult::UserBreak;
  return RenderResult::Ok;
}

bool ObjectPool::checkThreadBreak(RenderFrameData const& frameData) {
  BaseThread* const thread = frameData.videoPostStruct->thread;
  return thread && thread->TestBreak();
}

bool ObjectPool::isWanted(BaseObject& object, ExcludedNodes const* excluded) {
  return (!excluded || excluded->accepts(&object)) && !isLeftOut(object);
}

void ObjectPool::prepareGroup(IGeometryGroup*& group) {
  if (group)
    group->reset();
  else
    group = mSession->core->getScene().createGeometryGroup();
}

void ObjectPool::prepareObjectsAndGeometryGroups(RenderFrameData& frameData, ExcludedNodes* excluded) {
  // Objects that only show the shape of a light.
  std::unordered_set<BaseList2D*> lightShapes;
  for (auto const& [handle, light] : frameData.getLights())
    lightShapes.insert(light.getLight()->link->GetDataInstance()->GetLink(HostLightParameter::ShapeLink,
                                                                          frameData.videoPostStruct->document));
  lightShapes.erase(nullptr);

  IScene& scene = mSession->core->getScene();
  for (int handle = 0; handle < mTemporaryProperties.size(); ++handle) {
    ManualRayObject const* object = frameData.getObjects().find({handle});
    RayObject* const ray = object ? object->getRayObject() : nullptr;
    if (!ray) continue;
    TemporaryObjectProperties& entry = mTemporaryProperties[handle];
    entry.object = object;
    ManualRayObject const* textured = ray->instance ? frameData.getObjects().find({ray->instance->source}) : object;
    entry.sourceHasTextures = textured && textured->getRayObject()->textureCount > 0;
    entry.realObject = getRealObject(*ray);
    if (!entry.realObject || ray->instance) continue;
    if (!isWanted(*entry.realObject, excluded) || lightShapes.contains(ray->link)) continue;
    entry.group = scene.createGeometryGroup();
  }
}

void ObjectPool::buildGeometry(RenderFrameData& frameData, bool multithreaded) {
  constexpr int BACKGROUND = -2;
  Kestal::Scheduler& scheduler = mSession->core->getScheduler();
  scheduler.setParallelWorkerThreadsCount(multithreaded ? frameData.videoPostStruct->vd->GetThreadCount() : 1);
  scheduler.setWorkerThreadsPriority(BACKGROUND);

  std::atomic<int> nextIndex;
  std::atomic<bool> outOfMemory{false};
  std::atomic<RayObject*> unreachable{nullptr};
  ScratchDocuments documents(scheduler.parallelWorkerThreadsCount());
  ObjectBuildData data;
  data.properties = mTemporaryProperties.data();
  data.count = mTemporaryProperties.size();
  data.videoPost = frameData.videoPostStruct;
  data.materialPool = mMaterialPool;
  data.animationPool = &mAnimationPool;
  data.documents = documents.data();
  data.nextIndex = &nextIndex;
  data.outOfMemory = &outOfMemory;
  data.unreachable = &unreachable;
  for (bool const instances : {false, true}) {
    nextIndex = 0;
    data.instances = instances;
    auto task = Kestal::makeSharedPtr<ObjectBuilderTaskCreator>(data);
    scheduler.submit(task, Kestal::TaskPriority::Normal, Kestal::TaskNesting::Child);
    bool stopped = false;
    while (!task->waitFor(WAIT_MS)) {
      if (!checkThreadBreak(frameData) && frameData.building) continue;
      stopped = true;
      data.stop();
    }
    if (outOfMemory) throw Kestal::OutOfMemoryException();
    if (stopped) return;
  }
  // A line on the console only: generators often scale their clones down to nothing.
  if (RayObject const* const ray = unreachable)
    logInfo("Objects that are flat or stand nowhere are left out, such as " + getRealObject(*ray)->GetLabel());
}

void ObjectPool::buildObjectGeometry(VideoPostStruct const& call, MaterialPool& pool, IGeometryGroup& group,
                                     Assignments& filled, ManualRayObject const& object, BaseDocument* scratch) {
  // Some objects hand over their geometry themselves, also from inside the cache of another one.
  RayObject const& ray = *object.getRayObject();
  for (BaseObject const* source : {getRealObject(ray), ray.link ? ray.link->GetCacheParent() : nullptr}) {
    auto const exchange = source ? ExchangeRegister::MAP.find(source->GetType()) : ExchangeRegister::MAP.end();
    if (exchange == ExchangeRegister::MAP.end()) continue;
    if (!(exchange->second->getInfo() & ExchangeInterface::SuppliesGeometry)) continue;
    int materialCount = ray.textureCount;
    exchange->second->parseObject(call, source, materialCount, group);
    filled = Assignments::createFromTrivialAssignments(*call.vd, object, materialCount);
    return;
  }

  filled = Hair::isHair(ray) ? Assignments::createFromTrivialAssignments(*call.vd, object, 0)
                             : Assignments(*call.vd, object);
  if (!ObjectConverter::RayObjectToGeometryGroup(*call.vd, pool, object, group, filled, call.thread, scratch))
    ObjectConverter::createDummyTriangleObject(group);
}

BaseObject* ObjectPool::getRealObject(RayObject const& ray) {
  return getTopGenerator(ray.instance ? ray.instance->instanceObject : ray.link);
}

Kestal::AffineTm ObjectPool::GetInstanceMatrix(RayObject const* ray) {
  return Converter::toAffineTm(ray->transformation);
}
Kestal::AffineTm ObjectPool::GetLightMatrix(RayLight const* light) {
  return Converter::toAffineTm(light->transformation);
}

uint64_t ObjectPool::GetVirtualObjectGUID(BaseObject* object) {
  if (!object) return 0;
  BaseObject* const top = getTopGenerator(object);
  Kestal::HashBuilder hash;
  hash.add(top->GetGuid());
  while (object && object != top) {
    hash.value = (hash.value ^ uint64_t(int64_t(object->GetUniqueIP()))) * 0x100000001B3;
    object = getAbove(*object);
  }
  return hash.value;
}
