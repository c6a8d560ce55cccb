// The way from the caller's scene to the one that is rendered.
#include "nubrixcore/Placement.h"
#include "nubrixcore/src/basics/RunOnWorkers.h"
#include "nubrixcore/src/frame/PostProcess.h"
#include "nubrixcore/src/lights/Lights.h"
#include "nubrixcore/src/materials/MaterialCompile.h"
#include "nubrixcore/src/media/LoadedGrid.h"
#include "nubrixcore/src/scene/Displacement.h"
#include "nubrixcore/src/scene/GeometryBuilder.h"
#include "nubrixcore/src/scene/SceneStore.h"
#include "tintora/Randomizer.h"

namespace Kestal::Nubrix {

namespace {

// An object that is turned inside out or by half a turn between two samples is flat halfway.
bool canMove(SceneInstance const& instance) {
  // Checks each sample after the first and each middle between two: three samples give the times
  // 0.25, 0.5, 0.75 and 1. The start is left to readInstance, which has tested it before. Without
  // motion the loop does not run and the answer is true.
  int const halves = 2 * (instance.motion.size() - 1);
  for (int i = 1; i <= halves; ++i) {
    AffineTm const objectToWorld = instance.getObjectToWorld(float(i) / float(halves));
    if (!canHoldRays(objectToWorld, objectToWorld.inverse())) return false;
  }
  return true;
}

// Looks only at the materials assigned to the instance, not at its default one, so an instance
// without any gives false.
template<class Test> bool hasMaterial(SceneInstance const& instance, Test const& test) {
  return std::ranges::any_of(instance.materials, [&](CompiledMaterial const* material) { return test(*material); });
}

// The default material counts here even if others are assigned. One material that lets light
// through is enough to leave Opaque, and one with a medium or straight glass then decides for
// Transparent over CutOut.
RayMask findMask(SceneInstance const& instance) {
  auto const doesAny = [&](auto const& test) { return test(*instance.defaultMaterial) || hasMaterial(instance, test); };
  if (!doesAny([](CompiledMaterial const& material) { return !material.blocksLight; })) return RayMask::Opaque;
  bool const hasInside = doesAny([](CompiledMaterial const& material) {
    CompiledMaterial const* const seen = material.forRay[int(RayType::normal)];
    return material.medium || (seen && (seen->hasStraightGlass || seen->medium));
  });
  return hasInside ? RayMask::Transparent : RayMask::CutOut;
}

void note(std::set<int>& instances, int place, bool belongs) {
  if (belongs)
    instances.insert(place);
  else
    instances.erase(place);
}

// One shared empty geometry for all places without an instance. It spares the users of a geometry
// a null test, and its address tells setGeometry what not to count as a group.
SharedPtr<GroupGeometry> const& getNoGeometry() {
  static auto const nothing = makeSharedPtr<GroupGeometry>();
  return nothing;
}

}

// ---- the frozen scene

FrozenScene::FrozenScene()
    : materials(makeAutoPtr<MaterialCompiler>()),
      displacements(makeAutoPtr<KeptDisplacements>()),
      lights(makeAutoPtr<KeptLights>(*this)) {}
FrozenScene::~FrozenScene() = default;

// Replaces what stands at a place and keeps the sets and counts of the scene in step with it. Each
// count changes by the difference between the new and the old instance, so both have to be intact
// until the move further down.
void FrozenScene::setInstance(int place, SceneInstance next) {
  SceneInstance& instance = instances[place];
  bool const glows = hasMaterial(next, [](auto const& material) { return material.emission; });
  // Also when the old instance glowed and the new one does not: the lights have to forget it.
  if (glows || glowingInstances.contains(place)) lights->near.markChanged();
  note(glowingInstances, place, glows);
  note(catcherInstances, place, hasMaterial(next, [](auto const& material) {
         return std::ranges::any_of(material.forRay, [](auto* seen) { return seen && seen->isCatcher; });
       }));
  note(displacedInstances, place, hasMaterial(next, [](auto const& material) { return material.displacement; }));
  counts.movingInstances += next.moves - instance.moves;
  counts.instances += bool(next.handle) - bool(instance.handle);

  // Compares only transform, motion and mask. A changed geometry is reported by setGeometry, so a
  // place can be in the list twice.
  if (!(next.objectToWorld == instance.objectToWorld && next.motion == instance.motion && next.mask == instance.mask))
    movedInstances.push_back(place);
  // Any of these can change which hash is the smallest of a source, so numberSources has to go
  // through all instances again.
  if (!(next.source == instance.source && next.hash == instance.hash) || !next.handle != !instance.handle)
    mAreSourcesNumbered = false;
  next.sourceNumber = instance.sourceNumber;
  // The old geometry stays in the instance for now, because setGeometry needs it to take its
  // primitives off the counts.
  SharedPtr<GroupGeometry> const geometry = std::exchange(next.geometry, instance.geometry);
  instance = std::move(next);
  setGeometry(place, geometry);
}

// Counts primitives twice over: a geometry of 100 primitives in three instances adds 300 to the
// instanced ones but 100 to the unique ones. The geometry given must not be null.
void FrozenScene::setGeometry(int place, SharedPtr<GroupGeometry> const& geometry) {
  SceneInstance& instance = instances[place];
  if (instance.geometry == geometry) return;
  if (instance.geometry) {
    counts.instancedPrimitives -= instance.geometry->primitiveCount;
    auto const users = mUsers.find(instance.geometry.get());
    // The last user takes the entry along. This has to happen before the pointer is replaced
    // below, which may free the geometry whose address is the key.
    if (--users->second == 0) {
      counts.uniquePrimitives -= instance.geometry->primitiveCount;
      mUsers.erase(users);
    }
  }
  counts.instancedPrimitives += geometry->primitiveCount;
  if (++mUsers[geometry.get()] == 1) counts.uniquePrimitives += geometry->primitiveCount;
  counts.groups = int(mUsers.size() - mUsers.count(getNoGeometry().get()));

  instance.geometry = geometry;
  movedInstances.push_back(place);
  if (glowingInstances.contains(place)) lights->near.markChanged();
}

// Only a value of exactly this type counts. A property of another type is treated like a missing
// one.
static uint64_t const* findNumber(SceneInstance const& instance, uint64_t key) {
  Any const* const value = instance.handle ? instance.handle->getUserProperty(key) : nullptr;
  return value ? value->getIf<uint64_t>() : nullptr;
}

// Addresses differ in every process: an object without a number of its own has the smallest hash among its instances.
void FrozenScene::numberSources() {
  // Goes on only if setInstance saw a change that matters for the numbers.
  if (std::exchange(mAreSourcesNumbered, true)) return;
  std::unordered_map<void const*, uint64_t> numbers;
  for (SceneInstance const& instance : instances) {
    if (!instance.handle || findNumber(instance, Randomizer::SOURCE_NUMBER)) continue;
    // Without a hash, the number of sources met so far stands in for it. Instances of one source
    // with the hashes 9 and 4 both get 4.
    uint64_t const number = instance.hash.value_or(numbers.size());
    uint64_t& smallest = numbers.try_emplace(instance.source.pointer, number).first->second;
    smallest = std::min(smallest, number);
  }
  // Needs a second pass, as the smallest hash is known only after all instances were seen. A
  // number that the object brings along wins.
  for (SceneInstance& instance : instances) {
    if (!instance.handle) continue;
    uint64_t const* const own = findNumber(instance, Randomizer::SOURCE_NUMBER);
    instance.sourceNumber = own ? *own : numbers[instance.source.pointer];
  }
}

// ---- reading

bool SceneStore::canGoOn(RenderSettings const& settings) const {
  // A frame that somebody holds stays as it is.
  if (!mKeepsScene || !mFrozen || mFrozen.getStrongCount() != 1) return false;
  // Geometry and materials are made for these.
  return mFrozen->settings.bvhQuality == settings.bvhQuality && mFrozen->settings.caustics == settings.caustics;
}

// Starts a new frozen scene and makes everything count as changed. Groups keep their geometry, and
// readGeometry takes it up again where its key still fits.
void SceneStore::beginFrozen() {
  auto scene = makeSharedPtr<FrozenScene>();
  {
    std::lock_guard guard(mLock);
    // After the swap the local pointer holds the former scene, so that it is released at the end
    // of the function and not under the lock.
    std::swap(mFrozen, scene);
  }
  mMarkedPlaces.clear();
  mFreePlaces.clear();
  if (mPlaces.empty()) return;  // all groups are marked still
  mPlaces.clear();
  for (auto& [id, group] : mGroups) {
    group->markChanged();
    group->mFormerPlaces.clear();
    for (auto const& placement : group->mInstances) {
      // Both resets belong together: the list of marked places is empty now, and an instance that
      // still believed itself marked would not get into it again.
      placement->mPlace = -1;
      placement->mIsMarked = false;
    }
  }
}

// Makes views of all objects and a key from theirs. If the key is that of the group's present
// geometry, the present one is returned, so the caller sees the same pointer and leaves the
// instances unmarked.
SharedPtr<GroupGeometry> SceneStore::readGeometry(GroupStore const& group, int bvhQuality) {
  auto geometry = makeSharedPtr<GroupGeometry>();
  HashBuilder key;
  geometry->objects.reserve(group.mObjects.size());
  for (auto const& object : group.mObjects) {
    ObjectView view = GeometryBuilder::makeView(*object);
    key.add(view.key);
    geometry->primitiveCount += view.primitiveCount;
    geometry->objects.push_back(std::move(view));
  }
  // The quality is part of the key because structures built for another one cannot be used.
  geometry->key = key.add(uint64_t(bvhQuality)).value;
  return group.mGeometry && group.mGeometry->key == geometry->key ? group.mGeometry : geometry;
}

// The marked place without a placement makes readInstances put an empty instance there.
void SceneStore::emptyPlace(int place) {
  std::lock_guard guard(mMarkLock);
  mPlaces[place] = nullptr;
  mMarkedPlaces.push_back(place);
}

// New instances take the places of the group's former ones, so that little changes when a caller adds them anew, and
// then the lowest. Groups come in the order of their creation, whatever thread added the instances.
void SceneStore::findPlaces(GroupStore& group) {
  // With the former places 3 and 5 and the free place 1, three new instances get 3, 5 and 1. A
  // fourth would be appended.
  auto former = group.mFormerPlaces.begin();
  for (auto const& placement : group.mInstances) {
    int& place = placement->mPlace;
    if (place >= 0) continue;
    if (former != group.mFormerPlaces.end())
      place = *former++;
    else if (!mFreePlaces.empty())
      place = mFreePlaces.extract(mFreePlaces.begin()).value();
    else {
      place = int(mPlaces.size());
      mPlaces.emplace_back();
    }
    mPlaces[place] = placement.get();
    // Only now, since markChanged ignores an instance without a place.
    placement->markChanged();
  }
  // Former places that found no successor are open to all groups from here on.
  mFreePlaces.insert(former, group.mFormerPlaces.end());
  group.mFormerPlaces.clear();
}

void SceneStore::readGroups(int bvhQuality, std::atomic<bool> const& cancelled) {
  // Ids rise with each new group, so sorting gives the order of creation. An id can be there twice
  // if its group was marked again after an interruption.
  std::sort(mMarkedGroups.begin(), mMarkedGroups.end());
  mMarkedGroups.erase(std::unique(mMarkedGroups.begin(), mMarkedGroups.end()), mMarkedGroups.end());
  std::vector<GroupStore*> groups;
  groups.reserve(mMarkedGroups.size());
  for (uint64_t id : mMarkedGroups) {
    if (cancelled) return;
    // A group may have been removed since it was marked, which is why the list has ids and not
    // pointers.
    if (auto group = mGroups.find(id); group != mGroups.end()) groups.push_back(group->second.get());
  }

  // Copies of an object have groups of their own, but one geometry: what is read for the first serves all.
  std::unordered_map<IGeometryObject const*, GroupStore*> firsts;
  auto const findModel = [&](GroupStore& group) {
    // An object that others hold as well may be in several groups. A group without instances is
    // left out, because its geometry is not read and it could not serve as a model.
    bool const isCopy =
        !group.mInstances.empty() && group.mObjects.size() == 1 && group.mObjects[0].getStrongCount() > 1;
    return isCopy ? firsts.try_emplace(group.mObjects[0].get(), &group).first->second : &group;
  };
  // Found before the workers start, as they could not share the map of first groups.
  std::vector<GroupStore*> models;
  models.reserve(groups.size());
  for (GroupStore* const group : groups) models.push_back(findModel(*group));

  // What was read before an interruption stays.
  auto const readAll = [&](bool ofCopies) {
    runOnWorkers(*Scheduler::getWorkerThreadScheduler(), int(groups.size()), 64, [&](int i) {
      GroupStore &group = *groups[i], &model = *models[i];
      // The mark is taken off last, so a group that belongs to the other pass or comes after a
      // cancellation keeps it for later.
      if (cancelled || (&group != &model) != ofCopies || !std::exchange(group.mIsMarked, false)) return;
      SharedPtr<GroupGeometry> geometry;
      if (ofCopies)
        geometry = model.mGeometry;
      else if (!group.mInstances.empty())
        geometry = readGeometry(group, bvhQuality);
      if (group.mGeometry == geometry) return;
      group.mGeometry = std::move(geometry);
      // Instances that are new have no place yet and are marked by findPlaces.
      for (auto const& placement : group.mInstances) placement->markChanged();
    });
  };
  readAll(false);
  // A second pass, because copies take the geometry that their model got in the first.
  if (!firsts.empty()) readAll(true);
  // One after the other, since all groups draw on the same places.
  for (GroupStore* group : groups) {
    if (cancelled) return;
    findPlaces(*group);
  }
  // Reached only when nothing was cancelled. Otherwise the whole list stays and the next call
  // passes quickly over groups already read.
  mMarkedGroups.clear();
}

// Translates one placement. A transform that cannot hold rays gives an instance without handle and
// with empty geometry, which takes up its place but is not counted. The group's geometry must have
// been read before.
SceneInstance SceneStore::readInstance(InstanceStore const& placement, MaterialCompiler& materials) {
  SceneInstance instance;
  instance.geometry = getNoGeometry();
  instance.defaultMaterial = &materials.get({});
  AnimatedType<AffineTm> const& transform = placement.mTransform;
  AffineTm const& start = transform.samples.empty() ? transform.value : transform.samples[0];
  AffineTm const worldToObject = start.inverse();
  if (!canHoldRays(start, worldToObject)) return instance;

  instance.handle = &placement;
  instance.group = &placement.mGroup;
  instance.source = placement.mSource;
  // The handle has to be set by now, because the number is looked up through it.
  if (uint64_t const* const hash = findNumber(instance, Randomizer::INSTANCE_HASH)) instance.hash = *hash;
  instance.geometry = placement.mGroup.mGeometry;

  instance.objectToWorld = start;
  instance.worldToObject = worldToObject;
  if (getMovingSampleCount(transform) > 1)
    instance.motion = Stack<AffineTm>(ArrayView<AffineTm const>(transform.samples));
  // An object that would be flat on its way stands still at its first sample instead.
  if (!canMove(instance)) instance.motion.clear();
  // Vertices or spheres with several samples count as movement too, even if the transform stands
  // still.
  instance.moves =
      !instance.motion.empty() || std::ranges::any_of(instance.geometry->objects, [](ObjectView const& view) {
        return view.positions.size() > 1 || view.spheres.size() > 1;
      });

  instance.materials.reserve(placement.mMaterials.size());
  for (auto const& material : placement.mMaterials) instance.materials.push_back(&materials.get(material));
  instance.mask = findMask(instance);
  return instance;
}

void SceneStore::readInstances(FrozenScene& scene, std::atomic<bool> const& cancelled) {
  auto const grids = LoadedGrid::getAll();  // the next materials mostly want those of the dropped ones
  // The displacements are told which materials went, so that they let go of what they kept for
  // them.
  if (mAreMaterialsDropped.exchange(false)) scene.displacements->forget(scene.materials->dropUnused());
  std::sort(mMarkedPlaces.begin(), mMarkedPlaces.end());
  mMarkedPlaces.erase(std::unique(mMarkedPlaces.begin(), mMarkedPlaces.end()), mMarkedPlaces.end());
  scene.instances.resize(int(mPlaces.size()));
  auto place = mMarkedPlaces.begin();
  for (; place != mMarkedPlaces.end() && !cancelled; ++place) {
    SceneInstance instance;
    instance.geometry = getNoGeometry();
    if (InstanceStore* const placement = mPlaces[*place]) {
      // Taken off before reading, so that a later change marks the instance again.
      placement->mIsMarked = false;
      instance = readInstance(*placement, *scene.materials);
    }
    scene.setInstance(*place, std::move(instance));
  }
  // Only the places dealt with leave the list: if two of five were read before a cancellation,
  // three wait for the next call.
  mMarkedPlaces.erase(mMarkedPlaces.begin(), place);
}

// Brings the kept scene up to date or starts a new one. After a cancellation the scene returned is
// incomplete, but the marks left over let the next call go on from there.
SharedPtr<FrozenScene> SceneStore::freeze(RenderSettings const& settings, Pixel imageSize,
                                          std::atomic<bool> const& cancelled) {
  // Has to come before the pointer is copied, as a second holder would make canGoOn refuse.
  if (!canGoOn(settings)) beginFrozen();
  SharedPtr<FrozenScene> scene = mFrozen;
  scene->settings = settings;
  // Set before instances are read, since that is when materials get compiled.
  scene->materials->tracesGlass = settings.caustics;
  readGroups(settings.bvhQuality, cancelled);
  if (!cancelled) readInstances(*scene, cancelled);
  if (cancelled) return scene;
  scene->numberSources();

  scene->camera = CameraModel(mCamera, imageSize);
  // Needs the counts and materials that readInstances has just updated.
  if (scene->counts.movingInstances > 0 || scene->materials->hasMovingMedia()) scene->camera.setSceneMoves();
  scene->suns = mSuns;
  scene->environments = mEnvironments;
  scene->lightShaders.clear();
  // Plain pointers: the store goes on owning the shaders.
  for (auto const& entry : mLightShaders) scene->lightShaders.push_back({entry.id, entry.shader.get()});
  scene->atmosphere = mAtmosphere.get();
  scene->globalMedium = mGlobalMedium ? &scene->materials->get(mGlobalMedium) : nullptr;
  scene->mask = mMask;
  return scene;
}

}
