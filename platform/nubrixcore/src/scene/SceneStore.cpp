/*
 * Holds the scene that a caller describes step by step and keeps track of what changed since it
 * was last frozen. Changes to groups and instances put an id or a place on a list, once until it
 * is worked off, and freezing reads little more than those. Suns, environments, light shaders and
 * the mask have no marks, because freezing takes them over whole. One lock guards the groups and
 * the frozen scene, another the lists of marks, and each group has one for adding instances.
 */
#include "nubrixcore/src/scene/SceneStore.h"

#include "nubrixcore/src/basics/CallRecorder.h"

namespace Kestal::Nubrix {

using Testing::recordCall;

namespace {

// Adds to what is there: keys that are not named keep their values. Of three keys with two values,
// the third is ignored.
void storeUserProperties(FlatMap<uint64_t, Any>& target, ArrayView<uint64_t const> keys, ArrayView<Any const> values) {
  for (size_t i = 0; i < std::min(keys.size(), values.size()); ++i) target[keys[i]] = values[i];
}
// The pointer leads into the map, so it should not be kept beyond the next change of the
// properties.
Any const* findUserProperty(FlatMap<uint64_t, Any> const& properties, uint64_t key) {
  auto* entry = properties.find(key);
  return entry == properties.end() ? nullptr : &entry->value;
}

// Position of the entry with that key, or the count.
template<class Entry> int findKey(Stack<Entry> const& entries, OpaqueHandle const& key) {
  int i = 0;
  while (i < entries.size() && !(entries[i].key == key)) ++i;
  return i;
}

}

// ---- instances

void InstanceStore::markChanged() {
  // An instance without a place cannot be listed yet and must not count as marked either, so the
  // place is tested first. findPlaces marks it once it has one.
  if (mPlace < 0 || std::exchange(mIsMarked, true)) return;
  std::lock_guard guard(mGroup.mScene.mMarkLock);
  mGroup.mScene.mMarkedPlaces.push_back(mPlace);
}

void InstanceStore::setTransform(AnimatedType<AffineTm> const& transform) {
  recordCall(mGroup.getCoreName(), "setTransform", transform.samples.size());
  // Callers may set the same transform again without causing any work.
  if (mTransform == transform) return;
  mTransform = transform;
  markChanged();
}

void InstanceStore::addMaterial(EntityHolder<IMaterialHandle> material) {
  recordCall(mGroup.getCoreName(), "addMaterial", material ? material->getClassName() : StringView());
  // A null material is stored as well, so that those after it keep their positions.
  mMaterials.push_back(std::move(material));
  markChanged();
}

void InstanceStore::dropMaterials() {
  recordCall(mGroup.getCoreName(), "dropMaterials");
  mMaterials.clear();
  // Lets the next freeze throw out compiled materials that nobody uses any more.
  mGroup.mScene.mAreMaterialsDropped = true;
  markChanged();
}

void InstanceStore::setUserProperties(ArrayView<uint64_t const> keys, ArrayView<Any const> values) {
  recordCall(mGroup.getCoreName(), "setUserProperties", int(keys.size()));
  storeUserProperties(mUserProperties, keys, values);
  // An instance's hash and source number can come from these properties, so it has to be read
  // again.
  markChanged();
}

Any const* InstanceStore::getUserProperty(uint64_t key) const { return findUserProperty(mUserProperties, key); }

// ---- groups

String const& GroupStore::getCoreName() const { return mScene.getCoreName(); }

void GroupStore::markChanged() {
  if (std::exchange(mIsMarked, true)) return;
  std::lock_guard guard(mScene.mMarkLock);
  mScene.mMarkedGroups.push_back(mId);
}

// Empties the places at once but remembers them in their order, so that the group's next instances
// can move in.
void GroupStore::removeInstances() {
  for (auto const& placement : mInstances) {
    // Never frozen since it was added, so there is nothing to empty.
    if (placement->mPlace < 0) continue;
    mScene.emptyPlace(placement->mPlace);
    mFormerPlaces.push_back(placement->mPlace);
  }
  mInstances.clear();
  mScene.mAreMaterialsDropped = true;
}

void GroupStore::addObject(EntityHolder<IGeometryObject> object) {
  recordCall(getCoreName(), "addObject", object ? object->getClassName() : StringView());
  // After a reset the old objects stay until the first new one arrives. A group that only gets new
  // instances thus keeps its geometry.
  if (std::exchange(mAreObjectsStale, false)) mObjects.clear();
  if (object) mObjects.push_back(std::move(object));
  markChanged();
}

void GroupStore::setObject(EntityHolder<IGeometryObject> object) {
  recordCall(getCoreName(), "setObject", object ? object->getClassName() : StringView());
  // The objects are replaced anyway. A flag left standing would make the next addObject throw this
  // one away.
  mAreObjectsStale = false;
  mObjects.clear();
  if (object) mObjects.push_back(std::move(object));
  markChanged();
}

EntityHolder<IGeometryObject> GroupStore::getObject(int index) const {
  // As unsigned, a negative index is larger than any size, so one comparison covers both ends.
  // Outside the range the result is null.
  return unsigned(index) < unsigned(mObjects.size()) ? mObjects[index] : EntityHolder<IGeometryObject>();
}

IInstance* GroupStore::addInstance(AnimatedType<AffineTm> const& transform, OpaqueHandle source) {
  recordCall(getCoreName(), "addInstance", source);
  auto placement = makeAutoPtr<InstanceStore>(*this, transform, source);
  // Several threads may add to one group. The pointer returned stays good when the list grows,
  // since the list holds owners and not the instances themselves.
  std::lock_guard guard(mInstancesLock);
  markChanged();
  mInstances.push_back(std::move(placement));
  return mInstances.back().get();
}

void GroupStore::reset() {
  recordCall(getCoreName(), "reset");
  removeInstances();
  // Only marks the objects as outdated; addObject clears them when it is called next.
  mAreObjectsStale = true;
  markChanged();
}

void GroupStore::setUserProperties(ArrayView<uint64_t const> keys, ArrayView<Any const> values) {
  recordCall(getCoreName(), "setUserProperties", int(keys.size()));
  // Unlike those of an instance, these properties mark nothing as changed.
  storeUserProperties(mUserProperties, keys, values);
}

Any const* GroupStore::getUserProperty(uint64_t key) const { return findUserProperty(mUserProperties, key); }

// ---- scene

IGeometryGroup* SceneStore::createGeometryGroup() {
  recordCall(mCoreName, "createGeometryGroup");
  if (Testing::takeFault(Testing::Fault::CreateGroup)) return nullptr;
  std::lock_guard guard(mLock);
  // Ids are not used again, so their order remains that of creation.
  uint64_t id = mNextGroupId++;
  GroupStore& group = *(mGroups[id] = makeAutoPtr<GroupStore>(*this, id));
  group.markChanged();  // here, where no others wait to do the same
  return &group;
}

void SceneStore::removeGeometryGroup(IGeometryGroup* group) {
  recordCall(mCoreName, "removeGeometryGroup");
  if (group) removeOwnObject(group);
}

void SceneStore::beginLights() {
  recordCall(mCoreName, "beginLights");
  mLightShaders.clear();
}

int SceneStore::addLightShader(AutoPtr<ILightShader> shader) {
  recordCall(mCoreName, "addLightShader", shader ? shader->getSource() : OpaqueHandle());
  // The id is used up even if there is no shader, so the caller gets a number of its own in either
  // case.
  int id = mNextLightId++;
  if (shader) mLightShaders.push_back({id, std::move(shader)});
  return id;
}

void SceneStore::removeLightShader(ILightShader* shader) {
  recordCall(mCoreName, "removeLightShader");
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
  // Black without a map means no environment: it removes an entry or keeps one from being made.
  // Black with a map is stored.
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
  // Backwards, so that erasing does not shift entries still to be looked at. The main environment
  // has the null key and stays.
  for (int i = mEnvironments.size(); i-- > 0;)
    if (!(mEnvironments[i].key == OpaqueHandle())) mEnvironments.erase(i);
}

void SceneStore::setAtmosphere(AutoPtr<IVolumeShader> atmosphere) {
  recordCall(mCoreName, "setAtmosphere", bool(atmosphere));
  mAtmosphere = std::move(atmosphere);
}

void SceneStore::setGlobalMedium(EntityHolder<IMaterialHandle> material) {
  recordCall(mCoreName, "setGlobalMedium", bool(material));
  mAreMaterialsDropped = true;
  mGlobalMedium = std::move(material);
}

void SceneStore::setMask(ExcludedNodes const& nodes, bool keepOutside) {
  recordCall(mCoreName, "setMask", int(nodes.nodes.size()), nodes.inclusive, keepOutside);
  // Excluding nothing is the same as having no mask. An empty list that is inclusive accepts
  // nothing and is therefore kept.
  bool acceptsAll = nodes.nodes.empty() && !nodes.inclusive;
  mMask = acceptsAll ? Optional<ExcludedNodes>() : Optional<ExcludedNodes>(nodes);
  mKeepOutsideMask = keepOutside;
}

void SceneStore::clear() {
  recordCall(mCoreName, "clear");
  {
    std::lock_guard guard(mLock);
    // Without a frozen scene the next freeze begins anew, which also empties the lists of marked
    // and free places that are not touched here.
    mFrozen.reset();
    mGroups.clear();
    mMarkedGroups.clear();
    mPlaces.clear();
  }
  mLightShaders.clear();
  mSuns.clear();
  mEnvironments.clear();
  mAtmosphere.reset();
  mGlobalMedium.reset();
  mMask.reset();
}

// Makes a group with a single instance at the origin in one go. The lists are filled directly, and
// the one mark on the group is enough, since the instance gets its place and its own mark while
// freezing.
IGeometryGroup* SceneStore::addOwnObject(EntityHolder<IGeometryObject> object, EntityHolder<IMaterialHandle> material) {
  std::lock_guard guard(mLock);
  uint64_t id = mNextGroupId++;
  GroupStore& group = *(mGroups[id] = makeAutoPtr<GroupStore>(*this, id));
  group.mObjects.push_back(std::move(object));
  group.mInstances.push_back(makeAutoPtr<InstanceStore>(group, AffineTm(), NO_SOURCE));
  group.mInstances.back()->mMaterials.push_back(std::move(material));
  group.markChanged();
  return &group;
}

void SceneStore::removeOwnObject(IGeometryGroup* group) {
  auto* const store = static_cast<GroupStore*>(group);
  store->removeInstances();
  // The group will have no further instances, so its places go to the others.
  mFreePlaces.insert(store->mFormerPlaces.begin(), store->mFormerPlaces.end());
  std::lock_guard guard(mLock);
  mGroups.erase(store->mId);
}

void SceneStore::releaseData() {
  recordCall(mCoreName, "releaseData");
  dropStructures();
}

void SceneStore::dropStructures() {
  std::lock_guard guard(mLock);
  mFrozen.reset();
  // The groups need no marks here: without a frozen scene, the next freeze marks those whose
  // instances had places.
  for (auto& [id, group] : mGroups) group->mGeometry.reset();
}

// Whoever holds the result keeps it unchanged, because canGoOn then makes the next freeze start a
// new scene.
SharedPtr<FrozenScene> SceneStore::getFrozen() const {
  std::lock_guard guard(mLock);
  return mFrozen;
}

// ---- for scene files

static Stack<SceneContents::Number> getNumbers(FlatMap<uint64_t, Any> const& properties) {
  Stack<SceneContents::Number> numbers;
  for (auto const& property : properties) {
    // A value has one type, so at most one of the three calls adds a number. Properties of other
    // types are left out.
    auto add = [&]<class T>(T const* number) {
      if (number) numbers.push_back({property.key, *number});
    };
    add(property.value.getIf<uint32_t>());
    add(property.value.getIf<uint64_t>());
    add(property.value.getIf<Rgb>());
  }
  return numbers;
}

// Copies the description as it stands, without freezing it. Objects and materials are shared
// through their handles.
SceneContents SceneStore::getContents(ISceneExportConfig const& config) const {
  SceneContents contents;
  contents.camera = mCamera;
  contents.suns = mSuns;
  contents.environments = mEnvironments;
  contents.hasAtmosphere = bool(mAtmosphere);
  contents.globalMedium = mGlobalMedium;
  contents.mask = mMask;
  contents.keepOutsideMask = mKeepOutsideMask;
  contents.lightShaderCount = mLightShaders.size();
  for (auto const& [id, group] : mGroups) {
    SceneContents::Group& target = contents.groups.emplace_back();
    target.objects = group->mObjects;
    for (auto const& placement : group->mInstances) {
      // The source that the export settings name goes first; the stored one serves where they name
      // none.
      OpaqueHandle const source = config.getTrueSourceNode(*placement);
      target.placements.push_back({placement->mTransform, source == NO_SOURCE ? placement->mSource : source,
                                   getNumbers(placement->mUserProperties), placement->mMaterials});
    }
  }
  return contents;
}

}
