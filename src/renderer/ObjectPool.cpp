#include "renderer/ObjectPool.h"

#include "cinema/BaseDocument.h"
#include "cinema/Render.h"
#include "conversion/Converter.h"
#include "conversion/ObjectConverter.h"
#include "conversion/scene/Conversion.h"
#include "kestal/Memory.h"
#include "lights/LightObjectGeometry.h"
#include "lights/NubrixLight.h"
#include "lights/shaders/LightShaderFactory.h"
#include "nubrix/utils/InstanceData.h"
#include "renderer/AnimationPool.h"
#include "renderer/Hair.h"
#include "renderer/MaterialPool.h"
#include "renderer/ObjectBuilder.h"
#include "renderer/RenderSession.h"
#include "renderer/utils/RayObjectHelpers.h"
#include "tags/CompositingTag.h"

using namespace Kestal::Nubrix;
using Kestal::ExcludedNodes;
using Kestal::OpaqueHandle;

namespace {

constexpr Int32 LIGHT_OBJECT = 1032104, SUN_OBJECT = 1032153;
constexpr Int32 HOST_AREA_LIGHT = 8;
constexpr Int32 LEFT_OUT = 1035739;    // Bool on an object: no geometry of it
constexpr Int32 LIGHT_SHAPE = 100014;  // link of a host light to the object that shows its shape
constexpr int WAIT_MS = 50;

bool isBroken(RenderFrameData const& frameData) {
  BaseThread* const thread = frameData.videoPostStruct->thread;
  return thread && thread->TestBreak();
}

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

bool isLeftOut(BaseObject& object) {
  BaseContainer const* c = object.GetDataInstance();
  return c && c->GetBool(LEFT_OUT);
}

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
      } catch (std::bad_alloc const&) {}
      properties = {};
    }
  } const emptied{mTemporaryProperties, mSession->core->getScheduler()};
  mMaterialPool->clearMaterialGroupCache();
  mTemporaryProperties.resize(frameData.getObjects().getHandleLimit(), false);

  if (isBroken(frameData)) return RenderResult::UserBreak;
  prepareObjectsAndGeometryGroups(frameData, excluded);
  if (isBroken(frameData)) return RenderResult::UserBreak;
  prepareLights(frameData, excluded);
  if (isBroken(frameData)) return RenderResult::UserBreak;
  buildGeometry(frameData, multithreaded);
  if (isBroken(frameData) || !frameData.building) return RenderResult::UserBreak;
  return RenderResult::Ok;
}

void ObjectPool::prepareObjectsAndGeometryGroups(RenderFrameData& frameData, ExcludedNodes* excluded) {
  // Objects that only show the shape of a light.
  std::unordered_set<BaseList2D*> lightShapes;
  for (auto const& [handle, light] : frameData.getLights())
    if (light.getLight() && light.getLight()->link)
      lightShapes.insert(
          light.getLight()->link->GetDataInstance()->GetLink(LIGHT_SHAPE, frameData.videoPostStruct->document));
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
    if (excluded && !excluded->accepts(entry.realObject)) continue;
    if (isLeftOut(*entry.realObject) || lightShapes.contains(ray->link)) continue;
    entry.group = scene.createGeometryGroup();
    mGeometryGroups[object->getUuid()].group = entry.group;
  }
}

void ObjectPool::buildGeometry(RenderFrameData& frameData, bool multithreaded) {
  constexpr int BACKGROUND = -2;
  Kestal::Scheduler& scheduler = mSession->core->getScheduler();
  scheduler.setParallelWorkerThreadsCount(multithreaded ? frameData.videoPostStruct->vd->GetThreadCount() : 1);
  scheduler.setWorkerThreadsPriority(BACKGROUND);

  std::atomic<int> nextIndex;
  std::atomic<bool> outOfMemory{false};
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
  for (bool const instances : {false, true}) {
    nextIndex = 0;
    data.instances = instances;
    auto task = Kestal::makeSharedPtr<ObjectBuilderTaskCreator>(data);
    scheduler.submit(task, Kestal::TaskPriority::Normal, Kestal::TaskNesting::Child);
    bool stopped = false;
    while (!task->waitFor(WAIT_MS)) {
      if (!isBroken(frameData) && frameData.building) continue;
      stopped = true;
      data.stop();
    }
    if (outOfMemory) throw Kestal::OutOfMemoryException();
    if (stopped) return;
  }
}

void ObjectPool::buildObjectGeometry(VideoPostStruct const& call, MaterialPool& pool, IGeometryGroup& group,
                                     Assignments& filled, ManualRayObject const& object, BaseDocument* scratch) {
  filled = Hair::isHair(*object.getRayObject()) ? Assignments::createFromTrivialAssignments(*call.vd, object, 0)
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
    BaseObject* const parent = object->GetUp();
    object = parent ? parent : object->GetCacheParent();
  }
  return hash.value;
}

bool ObjectPool::isGeometryLight(ManualRayLight const& light) {
  return light.getKind() == ManualRayLight::Kind::Geometry;
}
bool ObjectPool::isNubrixSun(ManualRayLight const& light) const { return light.getKind() == ManualRayLight::Kind::Sun; }

void ObjectPool::prepareLights(RenderFrameData& frameData, ExcludedNodes* excluded) {
  constexpr Int32 AREA_WIDTH = 100010, AREA_HEIGHT = 100011;
  constexpr double AREA_SIZE = 200;
  IScene& scene = mSession->core->getScene();
  scene.beginLights();
  for (int handle = 0; handle < frameData.getLights().getHandleLimit(); ++handle) {
    ManualRayLight const* const light = frameData.getLights().find({handle});
    if (!light || !light->getLight() || !light->getTopObject() || isNubrixSun(*light)) continue;
    if (excluded && !excluded->accepts(light->getTopObject())) continue;
    if (isLeftOut(*light->getTopObject())) continue;

    BaseObject* const object = light->getLightObject();
    if (object->IsInstanceOf(LIGHT_OBJECT)) {
      if (IGeometryGroup* group = object->GetNodeData<NubrixLight>()->buildGeometryGroup(scene))
        addLightInstance(*group, {handle}, *light);
    } else if (light->getLight()->type == HOST_AREA_LIGHT) {
      BaseContainer const& c = *object->GetDataInstance();
      IGeometryGroup* const group = scene.createGeometryGroup();
      LightObjectGeometry::fillRectangleGeometry(*group, float(c.GetFloat(AREA_WIDTH, AREA_SIZE)),
                                                 float(c.GetFloat(AREA_HEIGHT, AREA_SIZE)));
      addLightInstance(*group, {handle}, *light);
    } else if (light->getLight()->link && !mSession->sky.isCoreSun(object)) {
      addShaderLight(*light);
    }
  }
}

void ObjectPool::addLightInstance(IGeometryGroup& group, RayLightHandle handle, ManualRayLight const& light) {
  BaseObject* const object = light.getLightObject();
  bool const isOwn = object->IsInstanceOf(LIGHT_OBJECT);
  Kestal::AffineTm transform = GetLightMatrix(light.getLight());
  if (isOwn) transform = transform * object->GetNodeData<NubrixLight>()->getTrianglesMl();
  IInstance& instance = *group.addInstance(transform, OpaqueHandle(light.getTopObject()));
  InstanceData::constructAsProperties(instance, *light.getLight(),
                                      CompositingTag::GetCompositing(light.getLight()->link));
  light.setNubrixInstance(&instance);
  if (isOwn) mAnimationPool.registerLightInstance(handle.index, light, instance);
  instance.addMaterial(isOwn ? mMaterialPool->getNubrixLightMaterial(light, *object)
                             : mMaterialPool->getCinemaLightMaterial(light.getLight(), object));
}

void ObjectPool::addShaderLight(ManualRayLight const& light) {
  Kestal::AutoPtr<ILightShader> shader = LightShaderFactory::createC4DLightShader(*mMaterialPool, *light.getLight());
  if (!shader) return;
  shader->setSource(OpaqueHandle(light.getLight()->link));
  light.setNubrixShader(shader.get());
  mSession->core->getScene().addLightShader(std::move(shader));
}
