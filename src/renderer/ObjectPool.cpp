/*
 * Fills the core scene with the geometry, instances and lights of one render, and holds helpers
 * that interactive updates share. A table indexed by ray-object handle carries the state. Objects
 * are noted and groups created on the calling thread, then lights are added, then builder passes
 * fill the groups. Instances come last because they need the finished groups and material
 * assignments. Breaks are polled between the steps and inside the passes, and however the run
 * ends, the table is handed to a task for freeing.
 */
#include "renderer/ObjectPool.h"

#include "cinema/BaseDocument.h"
#include "cinema/C4DThread.h"
#include "cinema/Render.h"
#include "conversion/ObjectConverter.h"
#include "conversion/scene/Conversion.h"
#include "exchange/ExchangeRegister.h"
#include "kestal/Memory.h"
#include "lights/LightParameters.h"
#include "nubrixcore/Placement.h"
#include "renderer/Hair.h"
#include "renderer/MaterialPool.h"
#include "renderer/MeshCopies.h"
#include "renderer/ObjectBuilder.h"
#include "renderer/RenderSession.h"
#include "renderer/utils/RayObjectHelpers.h"
#include "utils/Converter.h"
#include "utils/Logging.h"

using namespace Kestal::Nubrix;
using Kestal::ExcludedNodes;

namespace {

// Lets a worker free what was needed for every object, while the render goes on.
class FreeingTask : public Kestal::Task {
 public:
  explicit FreeingTask(Kestal::Array<ObjectPool::TemporaryObjectProperties>&& properties)
      : mProperties(std::move(properties)) {}
  Kestal::SharedPtr<Task> process() override {
    // Frees the entries while the task runs, not when the last reference to the task happens to
    // go.
    mProperties = {};
    return {};
  }

 private:
  Kestal::Array<ObjectPool::TemporaryObjectProperties> mProperties;
};

}

// The conversion setting is read from the document here; updateForeignLights compares the kept
// value with the current one to notice a change.
ObjectPool::ObjectPool(RenderSession* session, MaterialPool* materialPool, AnimationPool& animationPool)
    : mSession(session),
      mMaterialPool(materialPool),
      mAnimationPool(animationPool),
      mAllowNewImplicit(Conversion::allowNewImplicit(materialPool->getDocument())) {}

ObjectPool::~ObjectPool() = default;

int ObjectPool::UpdateGeometry(RenderFrameData& frameData, ExcludedNodes* excluded, bool multithreaded) {
  // Declared before `emptied`, so the flag falls only after the table has been handed over. If it
  // is cleared during the build, that counts as a break.
  BuildingMark const building(frameData.building);
  // Its destructor runs on a break or an exception too, so the table's pointers into the frame
  // data do not outlast the call.
  struct Emptied {
    Kestal::Array<TemporaryObjectProperties>& properties;
    Kestal::Scheduler& scheduler;
    ~Emptied() {
      // An exception leaving a destructor would end the program, so a failure to make or submit
      // the task is swallowed. The entries are then freed on this thread.
      try {
        auto task = Kestal::makeSharedPtr<FreeingTask>(std::move(properties));
        scheduler.submit(task, Kestal::TaskPriority::Normal, Kestal::TaskNesting::Independent);
      } catch (std::exception const&) {}
      properties = {};
    }
  } const emptied{mTemporaryProperties, mSession->core->getScheduler()};
  mMaterialPool->clearMaterialGroupCache();
  // The handle itself is the index, so the size follows the handle limit and not the number of
  // objects.
  mTemporaryProperties.resize(frameData.getObjects().getHandleLimit(), false);

  if (checkThreadBreak(frameData)) return RenderResult::UserBreak;
  prepareObjectsAndGeometryGroups(frameData, excluded);
  if (checkThreadBreak(frameData)) return RenderResult::UserBreak;
  prepareLights(frameData, excluded);
  if (checkThreadBreak(frameData)) return RenderResult::UserBreak;
  buildGeometry(frameData, multithreaded);
  // buildGeometry returns nothing when it stops early, so the conditions of its stop test are
  // asked again here.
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

// Taken by reference so that a new group reaches the caller's own pointer. An existing group keeps
// its address.
void ObjectPool::prepareGroup(IGeometryGroup*& group) {
  if (group)
    group->reset();
  else
    group = mSession->core->getScene().createGeometryGroup();
}

std::unordered_set<BaseObject*> ObjectPool::findLightShapes(RenderFrameData& frameData) {
  std::unordered_set<BaseObject*> shapes;
  for (auto const& [handle, light] : frameData.getLights())
    shapes.insert(light.getLight()->link->GetDataInstance()->GetObjectLink(HostLightParameter::ShapeLink,
                                                                           frameData.videoPostStruct->document));
  // A light without a shape object puts null into the set, and updateLightShapes makes an identity
  // from each entry.
  shapes.erase(nullptr);
  return shapes;
}

void ObjectPool::prepareObjectsAndGeometryGroups(RenderFrameData& frameData, ExcludedNodes* excluded) {
  std::unordered_set<BaseObject*> const lightShapes = findLightShapes(frameData);
  IScene& scene = mSession->core->getScene();
  for (int handle = 0; handle < mTemporaryProperties.size(); ++handle) {
    ManualRayObject const* object = frameData.getObjects().find({handle});
    RayObject* const ray = object ? object->getRayObject() : nullptr;
    if (!ray) continue;
    TemporaryObjectProperties& entry = mTemporaryProperties[handle];
    // Set before the checks below, because findRoot walks through the entries of instances too. A
    // null group tells the later passes that there is no geometry to build for this entry.
    entry.object = object;
    // The shape of a light gets no group, so instances that lead to it find none at their root and
    // are skipped as well.
    if (ray->instance || lightShapes.contains(ray->link)) continue;
    BaseObject* const topObject = object->getTopObject();  // a long way up in deep hierarchies
    if (!topObject || !isWanted(*topObject, excluded)) continue;
    entry.group = scene.createGeometryGroup();
  }
}

void ObjectPool::buildGeometry(RenderFrameData& frameData, bool multithreaded) {
  ObjectBuilder builder(mSession->core->getScheduler(),
                        multithreaded ? frameData.videoPostStruct->vd->GetThreadCount() : 1,
                        [&] { return checkThreadBreak(frameData) || !frameData.building; });
  VideoPostStruct const& call = *frameData.videoPostStruct;
  int const count = mTemporaryProperties.size();
  MeshCopies copies(*mMaterialPool, mTemporaryProperties);
  if (!builder.run(count, [&](int item, BaseDocument*) { copies.look(item); })) return;
  copies.findOriginals();
  // Copies take over what their originals have then.
  for (bool const areCopies : {false, true}) {
    // The first round builds what is no copy, the second the copies. If item 1 copies item 0,
    // round one builds 0 and passes over 1; round two lets 1 reuse 0, or converts 1 in full when
    // reuse fails.
    if (!builder.run(count, [&](int item, BaseDocument* scratch) {
          auto& [object, group, assignments] = mTemporaryProperties[item];
          if (!object || !group || copies.isCopy(item) != areCopies) return;
          if (!areCopies || !copies.reuse(*call.vd, item))
            buildObjectGeometry(call, *mMaterialPool, *group, assignments, *object, scratch);
        }))
      return;
  }

  InstanceSources const sources{frameData.videoPostStruct, mMaterialPool, &mAnimationPool};
  // Several workers may write this at once. One object is enough for the message, so the last
  // write wins.
  std::atomic<RayObject*> unreachable{nullptr};
  if (!builder.run(count, [&](int item, BaseDocument*) {
        TemporaryObjectProperties const& entry = mTemporaryProperties[item];
        TemporaryObjectProperties const* const root = entry.object ? findRoot(entry) : nullptr;
        if (!root || !root->group) return;
        RayObject* const ray = entry.object->getRayObject();
        // No test of the source index is needed here: findRoot has already gone through it, and a
        // root with a group means that the index was in range and its entry had an object.
        addObjectInstance(sources, *root->group, *entry.object,
                          ray->instance ? mTemporaryProperties[ray->instance->source].object->getRayObject() : nullptr,
                          root->materialAssignments);
        Kestal::AffineTm const matrix = GetInstanceMatrix(ray);
        if (!canHoldRays(matrix, matrix.inverse())) unreachable = ray;
      }))
    return;
  // A line on the console only: generators often scale their clones down to nothing.
  if (RayObject const* const ray = unreachable)
    logInfo("Objects that are flat or stand nowhere are left out, such as " + getRealObject(*ray)->GetLabel());
}

// Instances share the group of the object at the root of their chain.
ObjectPool::TemporaryObjectProperties const* ObjectPool::findRoot(TemporaryObjectProperties const& entry) const {
  int const count = mTemporaryProperties.size();
  TemporaryObjectProperties const* root = &entry;
  // If A is an instance of B and B of C, the walk returns C; an object that is no instance returns
  // itself. The step count breaks rings: with two entries naming each other it goes A, B, A, then
  // 2 < 2 fails and the result is null, as for a source outside the table.
  for (int steps = 0; root && root->object && root->object->getRayObject()->instance; ++steps) {
    int const source = root->object->getRayObject()->instance->source;
    root = source >= 0 && source < count && steps < count ? &mTemporaryProperties[source] : nullptr;
  }
  return root;
}

void ObjectPool::buildObjectGeometry(VideoPostStruct const& call, MaterialPool& pool, IGeometryGroup& group,
                                     Assignments& filled, ManualRayObject const& object, BaseDocument* scratch) {
  // Some objects hand over their geometry themselves, also from inside the cache of another one.
  RayObject const& ray = *object.getRayObject();
  // The first candidate whose exchange supplies geometry wins, and the conversion below is
  // skipped. A null candidate counts as having no exchange.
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
  // If the conversion reports failure, a dummy triangle goes into the group instead.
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
  // Starts from the top generator's GUID and mixes in the unique IP of each level from the object
  // upwards, without the top. For IP 3 beneath IP 1 beneath the top, 3 goes in first, then 1.
  // Multiplying after each XOR makes the order count. The top itself gets the hash of its GUID
  // alone.
  Kestal::HashBuilder hash;
  hash.add(top->GetGuid());
  while (object && object != top) {
    hash.value = (hash.value ^ uint64_t(int64_t(object->GetUniqueIP()))) * 0x100000001B3;
    object = getAbove(*object);
  }
  return hash.value;
}
