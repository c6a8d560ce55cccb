/*
 * Holds the scene while it is being edited and turns it into the form that rays are traced
 * against. Edits only change the stored groups, instances, lights, suns, environments and mask;
 * freeze() then views the geometry on the workers, places the instances, resolves their materials
 * and numbers their sources. keepStructures() hands the geometry of a frozen scene back to its
 * groups, so that the next freeze() can take it over where nothing changed. A frozen scene points
 * into this store, to instances, groups and shaders, so these must outlive its use.
 */
#include "nubrixcore/src/SceneStore.h"

#include <unordered_map>

#include "nubrixcore/Placement.h"
#include "nubrixcore/src/CallRecorder.h"
#include "nubrixcore/src/GeometryBuilder.h"
#include "nubrixcore/src/MaterialCompile.h"
#include "nubrixcore/src/PostProcess.h"
#include "nubrixcore/src/RunOnWorkers.h"
#include "tintora/Randomizer.h"

namespace Kestal::Nubrix {

using Testing::recordCall;

namespace {

// Pairs keys and values by position and ignores the surplus of the longer list: three keys with
// two values store two entries. A key that is there already gets the new value, and keys not named
// keep theirs.
void storeUserProperties(FlatMap<uint64_t, Any>& target, ArrayView<uint64_t const> keys, ArrayView<Any const> values) {
  for (size_t i = 0; i < std::min(keys.size(), values.size()); ++i) target[keys[i]] = values[i];
}
// Null if the key is absent. The result points into the map, so it must not be kept across a
// change of the properties.
Any const* findUserProperty(FlatMap<uint64_t, Any> const& properties, uint64_t key) {
  auto* entry = properties.find(key);
  return entry == properties.end() ? nullptr : &entry->value;
}

// An object that is turned inside out or by half a turn between two samples is flat halfway.
bool canMove(SceneInstance const& instance) {
  // Three samples give four halves, tested at 1/4, 1/2, 3/4 and 1: each sample and each midpoint.
  // Time 0 is left out because addInstances has tested it already. Without motion the number is
  // negative, the loop does not run and the answer is true.
  int const halves = 2 * (instance.motion.size() - 1);
  for (int i = 1; i <= halves; ++i) {
    AffineTm const objectToWorld = instance.getObjectToWorld(float(i) / float(halves));
    if (!canHoldRays(objectToWorld, objectToWorld.inverse())) return false;
  }
  return true;
}

// Position of the entry with that key, or the count.
template<class Entry> int findKey(Stack<Entry> const& entries, OpaqueHandle const& key) {
  // The search is linear, and callers must compare the result with the size before they use it as
  // an index.
  int i = 0;
  while (i < entries.size() && !(entries[i].key == key)) ++i;
  return i;
}

}

// ---- instances

void InstanceStore::setTransform(AnimatedType<AffineTm> const& transform) {
  recordCall(mGroup.getCoreName(), "setTransform", transform.samples.size());
  mTransform = transform;
}

void InstanceStore::addMaterial(EntityHolder<IMaterialHandle> material) {
  recordCall(mGroup.getCoreName(), "addMaterial", material ? material->getClassName() : StringView());
  // A null material takes a place too, so that the positions of those after it stay right.
  mMaterials.push_back(std::move(material));
}

void InstanceStore::dropMaterials() {
  recordCall(mGroup.getCoreName(), "dropMaterials");
  mMaterials.clear();
}

void InstanceStore::setUserProperties(ArrayView<uint64_t const> keys, ArrayView<Any const> values) {
  recordCall(mGroup.getCoreName(), "setUserProperties", int(keys.size()));
  storeUserProperties(mUserProperties, keys, values);
}

Any const* InstanceStore::getUserProperty(uint64_t key) const { return findUserProperty(mUserProperties, key); }

// ---- groups

String const& GroupStore::getCoreName() const { return mScene.getCoreName(); }

void GroupStore::addObject(EntityHolder<IGeometryObject> object) {
  recordCall(getCoreName(), "addObject", object ? object->getClassName() : StringView());
  // The first object after reset() pushes out the old ones, later calls append: reset, add A, add
  // B leaves A and B. Even a null object clears the old ones.
  if (std::exchange(mAreObjectsStale, false)) mObjects.clear();
  if (object) mObjects.push_back(std::move(object));
}

void GroupStore::setObject(EntityHolder<IGeometryObject> object) {
  recordCall(getCoreName(), "setObject", object ? object->getClassName() : StringView());
  // Without this, an addObject() that follows would throw away the object set here.
  mAreObjectsStale = false;
  mObjects.clear();
  if (object) mObjects.push_back(std::move(object));
}

EntityHolder<IGeometryObject> GroupStore::getObject(int index) const {
  // A negative index becomes a huge unsigned number, so that one comparison refuses both ends of
  // the range.
  return unsigned(index) < unsigned(mObjects.size()) ? mObjects[index] : EntityHolder<IGeometryObject>();
}

IInstance* GroupStore::addInstance(AnimatedType<AffineTm> const& transform, OpaqueHandle source) {
  recordCall(getCoreName(), "addInstance", source);
  mInstances.push_back(makeAutoPtr<InstanceStore>(*this, transform, source));
  // The instance is allocated on its own, so this pointer stays valid when the list grows, until
  // reset() or the removal of the group.
  return mInstances.back().get();
}

void GroupStore::reset() {
  recordCall(getCoreName(), "reset");
  mInstances.clear();
  // The objects stay for now: a caller that only adds instances again goes on with the same
  // geometry.
  mAreObjectsStale = true;
}

void GroupStore::setUserProperties(ArrayView<uint64_t const> keys, ArrayView<Any const> values) {
  recordCall(getCoreName(), "setUserProperties", int(keys.size()));
  storeUserProperties(mUserProperties, keys, values);
}

Any const* GroupStore::getUserProperty(uint64_t key) const { return findUserProperty(mUserProperties, key); }

// ---- scene

IGeometryGroup* SceneStore::createGeometryGroup() {
  recordCall(mCoreName, "createGeometryGroup");
  if (Testing::takeFault(Testing::Fault::CreateGroup)) return nullptr;
  std::lock_guard guard(mLock);
  uint64_t id = mNextGroupId++;
  return (mGroups[id] = makeAutoPtr<GroupStore>(*this, id)).get();
}

void SceneStore::removeGeometryGroup(IGeometryGroup* group) {
  recordCall(mCoreName, "removeGeometryGroup");
  if (!group) return;
  std::lock_guard guard(mLock);
  // The cast is unchecked, so the group must come from this store. Its instances go with it, and
  // pointers to them end here too.
  mGroups.erase(static_cast<GroupStore*>(group)->mId);
}

void SceneStore::beginLights() {
  recordCall(mCoreName, "beginLights");
  mLightShaders.clear();
}

int SceneStore::addLightShader(AutoPtr<ILightShader> shader) {
  recordCall(mCoreName, "addLightShader", shader ? shader->getSource() : OpaqueHandle());
  // A null shader uses up a number as well, and beginLights() does not start the count again, so a
  // light added later does not get the id of one that was dropped.
  int id = mNextLightId++;
  if (shader) mLightShaders.push_back({id, std::move(shader)});
  return id;
}

void SceneStore::removeLightShader(ILightShader* shader) {
  recordCall(mCoreName, "removeLightShader");
  // Returns right after erasing, since the positions behind the entry have shifted.
  for (int i = 0; i < mLightShaders.size(); ++i)
    if (mLightShaders[i].shader.get() == shader) return mLightShaders.erase(i);
}

Optional<Sun> SceneStore::getSun(OpaqueHandle const& key) const {
  int i = findKey(mSuns, key);
  return i < mSuns.size() ? Optional<Sun>(mSuns[i].data) : Optional<Sun>();
}

void SceneStore::setSun(Sun const& sun, OpaqueHandle const& key) {
  recordCall(mCoreName, "setSun", key);
  int i = findKey(mSuns, key);
  if (i < mSuns.size())
    mSuns[i].data = sun;
  else
    mSuns.push_back({key, sun});
}

void SceneStore::removeSun(OpaqueHandle const& key) {
  recordCall(mCoreName, "removeSun", key);
  if (int i = findKey(mSuns, key); i < mSuns.size()) mSuns.erase(i);
}

void SceneStore::setEnvironment(ColorOrMap const& color, OpaqueHandle const& key) {
  recordCall(mCoreName, "setEnvironment", key, color.hasMap());
  int i = findKey(mEnvironments, key);
  // Black without a map means no environment: it removes the entry of that key or adds none, and
  // getEnvironment() then returns an empty value.
  bool isBlack = !color.hasMap() && color.color == Rgb();
  if (i < mEnvironments.size() && isBlack)
    mEnvironments.erase(i);
  else if (i < mEnvironments.size())
    mEnvironments[i].color = color;
  else if (!isBlack)
    mEnvironments.push_back({key, color});
}

Optional<ColorOrMap> SceneStore::getEnvironment(OpaqueHandle const& key) const {
  int i = findKey(mEnvironments, key);
  return i < mEnvironments.size() ? Optional<ColorOrMap>(mEnvironments[i].color) : Optional<ColorOrMap>();
}

void SceneStore::clearKeyedEnvironments() {
  recordCall(mCoreName, "clearKeyedEnvironments");
  // Runs from the back, so that erasing moves only entries that were visited already. The entry
  // with the default key stays.
  for (int i = mEnvironments.size(); i-- > 0;)
    if (!(mEnvironments[i].key == OpaqueHandle())) mEnvironments.erase(i);
}

void SceneStore::setAtmosphere(AutoPtr<IVolumeShader> atmosphere) {
  recordCall(mCoreName, "setAtmosphere", bool(atmosphere));
  mAtmosphere = std::move(atmosphere);
}

void SceneStore::setGlobalMedium(EntityHolder<IMaterialHandle> material) {
  recordCall(mCoreName, "setGlobalMedium", bool(material));
  mGlobalMedium = std::move(material);
}

void SceneStore::setMask(ExcludedNodes const& nodes, bool keepOutside) {
  recordCall(mCoreName, "setMask", int(nodes.nodes.size()), nodes.inclusive, keepOutside);
  // An empty list of excluded nodes leaves nothing out, so it is stored as no mask. An empty
  // inclusive list remains a mask.
  bool acceptsAll = nodes.nodes.empty() && !nodes.inclusive;
  mMask = acceptsAll ? Optional<ExcludedNodes>() : Optional<ExcludedNodes>(nodes);
  mKeepOutsideMask = keepOutside;
}

void SceneStore::clear() {
  recordCall(mCoreName, "clear");
  {
    std::lock_guard guard(mLock);
    mFrozen.reset();
    mGroups.clear();
  }
  mLightShaders.clear();
  mSuns.clear();
  mEnvironments.clear();
  mAtmosphere.reset();
  mGlobalMedium.reset();
  mMask.reset();
}

// Fills the group directly instead of through its interface, so that these steps do not show up
// among the recorded calls. The identity transform puts the object into the world as it stands.
IGeometryGroup* SceneStore::addOwnObject(EntityHolder<IGeometryObject> object, EntityHolder<IMaterialHandle> material) {
  std::lock_guard guard(mLock);
  uint64_t id = mNextGroupId++;
  GroupStore& group = *(mGroups[id] = makeAutoPtr<GroupStore>(*this, id));
  group.mObjects.push_back(std::move(object));
  group.mInstances.push_back(makeAutoPtr<InstanceStore>(group, AffineTm(), NO_SOURCE));
  group.mInstances.back()->mMaterials.push_back(std::move(material));
  return &group;
}

void SceneStore::removeOwnObject(IGeometryGroup* group) {
  std::lock_guard guard(mLock);
  mGroups.erase(static_cast<GroupStore*>(group)->mId);
}

void SceneStore::releaseData() {
  recordCall(mCoreName, "releaseData");
  dropStructures();
}

void SceneStore::dropStructures() {
  std::lock_guard guard(mLock);
  mFrozen.reset();
  // Only the groups let go of their geometry; a frozen scene that someone still holds keeps its
  // own share. The next freeze() finds nothing to take over.
  for (auto& [id, group] : mGroups) group->mGeometry.reset();
}

SharedPtr<FrozenScene> SceneStore::getFrozen() const {
  std::lock_guard guard(mLock);
  return mFrozen;
}

// ---- freezing

FrozenScene::FrozenScene() = default;
FrozenScene::~FrozenScene() = default;

SharedPtr<GroupGeometry> SceneStore::freezeGeometry(GroupStore const& group, int bvhQuality) {
  auto geometry = makeSharedPtr<GroupGeometry>();
  HashBuilder key;
  geometry->objects.reserve(group.mObjects.size());
  for (auto const& object : group.mObjects) {
    ObjectView view = GeometryBuilder::makeView(*object);
    key.add(view.key);
    geometry->primitiveCount += view.primitiveCount;
    geometry->objects.push_back(std::move(view));
  }
  geometry->key = key.add(uint64_t(bvhQuality)).value;
  // An equal key means equal objects and quality, so the kept geometry is returned with whatever
  // was built on it, and the new views are dropped. A different bvhQuality alone changes the key.
  return group.mGeometry && group.mGeometry->key == geometry->key ? group.mGeometry : geometry;
}

void SceneStore::addInstances(GroupStore& group, SharedPtr<GroupGeometry> const& geometry, FrozenScene& scene) {
  for (auto const& placement : group.mInstances) {
    AnimatedType<AffineTm> const& transform = placement->mTransform;
    AffineTm const& start = transform.samples.empty() ? transform.value : transform.samples[0];
    AffineTm const worldToObject = start.inverse();
    // Such an instance is left out, so the scene can hold fewer instances than the groups do.
    if (!canHoldRays(start, worldToObject)) continue;
    SceneInstance& instance = scene.instances.emplace_back();
    instance.handle = placement.get();
    instance.group = &group;
    instance.source = placement->mSource;
    instance.geometry = geometry;
    instance.objectToWorld = start;
    instance.worldToObject = worldToObject;
    if (getMovingSampleCount(transform) > 1)
      instance.motion = Stack<AffineTm>(ArrayView<AffineTm const>(transform.samples));
    // If the path passes through a flat state, the instance stands still at its first sample
    // instead of vanishing.
    if (!canMove(instance)) instance.motion.clear();
    instance.defaultMaterial = &scene.materials->get(nullptr);
    instance.materials.reserve(placement->mMaterials.size());
    for (auto const& material : placement->mMaterials)
      instance.materials.push_back(&scene.materials->get(material.get()));
  }
}

// Random choices by object come from the smallest hash among an object's instances: addresses differ in every process.
static void numberSources(Stack<SceneInstance>& instances) {
  std::unordered_map<void const*, uint64_t> numbers;
  numbers.reserve(size_t(instances.size()));
  for (SceneInstance const& instance : instances) {
    Any const* const hash = instance.handle->getUserProperty(Randomizer::INSTANCE_HASH);
    uint64_t const* const known = hash ? hash->getIf<uint64_t>() : nullptr;
    // Without a hash, the count of sources so far serves as the number. For sources A, B, A this
    // gives A 0 and B 1; the second A offers 2, but the smaller 0 stays.
    uint64_t const number = known ? *known : numbers.size();
    uint64_t& smallest = numbers.try_emplace(instance.source.pointer, number).first->second;
    smallest = std::min(smallest, number);
  }
  // Needs a second pass, because the smallest number of a source is known only after its last
  // instance.
  for (SceneInstance& instance : instances) instance.sourceNumber = numbers[instance.source.pointer];
}

SharedPtr<FrozenScene> SceneStore::freeze(RenderSettings const& settings, Pixel imageSize,
                                          std::atomic<bool> const& cancelled) {
  auto scene = makeSharedPtr<FrozenScene>();
  {
    std::lock_guard guard(mLock);
    mFrozen = scene;
  }
  scene->settings = settings;
  scene->camera = CameraModel(mCamera, imageSize);
  scene->materials = makeAutoPtr<MaterialCompiler>();
  Stack<GroupStore*> groups;
  for (auto& [id, group] : mGroups)
    if (!group->mInstances.empty()) groups.push_back(group.get());
  // Sized beforehand, so that each worker writes only to its own place and needs no lock.
  scene->groups.resize(groups.size());
  runOnWorkers(*Scheduler::getWorkerThreadScheduler(), groups.size(), 64, [&](int i) {
    if (!cancelled) scene->groups[i] = freezeGeometry(*groups[i], settings.bvhQuality);
  });
  int instanceCount = 0;
  for (GroupStore const* group : groups) instanceCount += group->mInstances.size();
  scene->instances.reserve(instanceCount);
  for (int i = 0; i < groups.size(); ++i) {
    // After a cancellation, places in the list of geometry may still be null, so this test must
    // come before addInstances(). The caller then gets a partly filled scene.
    if (cancelled) return scene;
    addInstances(*groups[i], scene->groups[i], *scene);
  }
  numberSources(scene->instances);
  for (SceneInstance const& instance : scene->instances) {
    // Motion can also lie in the objects: several samples of positions or spheres count even where
    // the instance stands still.
    bool moves = !instance.motion.empty();
    for (ObjectView const& view : instance.geometry->objects)
      moves = moves || view.positions.size() > 1 || view.spheres.size() > 1;
    if (moves) scene->camera.setSceneMoves();
  }
  scene->suns = mSuns;
  scene->environments = mEnvironments;
  // Shaders and atmosphere are passed as plain pointers that this store goes on owning. Replacing
  // or removing them ends their life, even if a frozen scene still refers to them.
  for (auto const& entry : mLightShaders) scene->lightShaders.push_back({entry.id, entry.shader.get()});
  scene->atmosphere = mAtmosphere.get();
  // Tested first because get(nullptr) yields the default material, which would then pass for a
  // medium.
  if (mGlobalMedium) scene->globalMedium = &scene->materials->get(mGlobalMedium.get());
  scene->mask = mMask;
  scene->keepOutsideMask = mKeepOutsideMask;
  return scene;
}

void SceneStore::keepStructures(FrozenScene const& scene) {
  // Instances of one group share its geometry, so repeated assignments store the same pointer. The
  // groups must still exist when this is called.
  for (SceneInstance const& instance : scene.instances) instance.group->mGeometry = instance.geometry;
}

}
