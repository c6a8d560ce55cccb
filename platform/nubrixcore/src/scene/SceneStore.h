#pragma once

#include <atomic>
#include <map>
#include <set>
#include <unordered_map>
#include <vector>

#include "foundation/FlatMap.h"
#include "nubrixcore/Scene.h"
#include "nubrixcore/src/basics/RenderSettings.h"
#include "nubrixcore/src/scene/Cameras.h"
#include "nubrixcore/src/scene/Geometry.h"
#include "nubrixcore/src/scene/SceneContents.h"

namespace Kestal::Nubrix {

class CompiledMaterial;  // this and the next: MaterialCompile.h
class MaterialCompiler;
struct KeptDisplacements;  // Displacement.h
struct KeptLights;         // Lights.h
class DisplayChain;
class GroupStore;
class SceneStore;

// One placement of a group as the integrator sees it. The place of one that was removed or cannot be hit stays empty:
// without handle, with a geometry that has no objects.
struct SceneInstance {
  IInstance const* handle = nullptr;
  GroupStore* group = nullptr;
  OpaqueHandle source;
  Optional<uint64_t> hash;    // the caller's number for this instance
  uint64_t sourceNumber = 0;  // of the source, the same in every process
  SharedPtr<GroupGeometry> geometry;
  AffineTm objectToWorld, worldToObject;              // at the start of the shutter
  Stack<AffineTm> motion;                             // empty or all samples of the shutter
  Stack<CompiledMaterial const*> materials;           // by material id; an entry is never null
  CompiledMaterial const* defaultMaterial = nullptr;  // for ids outside the list
  RayMask mask = RayMask::Opaque;                     // by all of its materials
  bool moves = false;                                 // while the shutter is open, by itself or in its geometry
  int getObjectCount() const { return geometry->objects.size(); }
  ObjectView const& getObject(int index) const { return geometry->objects[index]; }

  CompiledMaterial const& getMaterial(int id) const {
    return *(unsigned(id) < unsigned(materials.size()) ? materials[id] : defaultMaterial);
  }
  AffineTm getObjectToWorld(float time) const;
  AffineTm getWorldToObject(float time) const {
    return motion.empty() ? worldToObject : getObjectToWorld(time).inverse();
  }
};

struct SceneLightShader {
  int id = 0;
  ILightShader const* shader = nullptr;
};

struct SceneCounts {
  int instances = 0, movingInstances = 0, groups = 0;
  int64_t uniquePrimitives = 0, instancedPrimitives = 0;
};

// Everything that integrator, lights and maps may ask of the scene while a render runs. Built by SceneStore at the
// start of render(), unchanged until its end, read by all workers without locks. In an interactive session it serves
// the next render, too: each stage of the preparation keeps its results here, with the list of what it still has to
// do. An interrupted stage leaves its list, so that the next render finds the rest.
struct FrozenScene : Polymorphic, Noncopyable {
  RenderSettings settings;
  CameraModel camera;
  AutoPtr<MaterialCompiler> materials;
  Stack<SceneInstance> instances;
  SceneCounts counts;
  Stack<SceneSun> suns;
  Stack<SceneEnvironment> environments;
  Stack<SceneLightShader> lightShaders;
  IVolumeShader const* atmosphere = nullptr;
  CompiledMaterial const* globalMedium = nullptr;  // null: none
  Optional<ExcludedNodes> mask;                    // others are not rendered
  SharedPtr<DisplayChain const> display;           // how colours will be shown

  std::set<int> displacedInstances, glowingInstances, catcherInstances;  // by their materials
  AutoPtr<KeptDisplacements> displacements;
  AutoPtr<KeptLights> lights;
  std::vector<int> movedInstances;  // the tree shows them as they were: elsewhere, in other geometry or other light
  Geometry geometry{*this};

  FrozenScene();
  ~FrozenScene() override;
  void setInstance(int place, SceneInstance);
  void setGeometry(int instance, SharedPtr<GroupGeometry> const&);
  void numberSources();  // once all instances are set

 private:
  bool mAreSourcesNumbered = false;
  std::unordered_map<GroupGeometry const*, int> mUsers;  // how many instances show it
};

// What the caller wrote about one placement. Owned by its group; never moves.
class InstanceStore final : public IInstance {
 public:
  InstanceStore(GroupStore& group, AnimatedType<AffineTm> const& transform, OpaqueHandle source)
      : mGroup(group), mTransform(transform), mSource(source) {}
  void setTransform(AnimatedType<AffineTm> const&) override;
  void addMaterial(EntityHolder<IMaterialHandle>) override;
  int getMaterialCount() const override { return mMaterials.size(); }
  void dropMaterials() override;
  OpaqueHandle getSource() const override { return mSource; }
  void setUserProperties(ArrayView<uint64_t const> keys, ArrayView<Any const> values) override;
  Any const* getUserProperty(uint64_t key) const override;

 private:
  friend class GroupStore;
  friend class SceneStore;
  void markChanged();

  GroupStore& mGroup;
  int mPlace = -1;         // in the frozen scene; -1: not there yet
  bool mIsMarked = false;  // as changed since a render read it
  AnimatedType<AffineTm> mTransform;
  OpaqueHandle mSource;
  Stack<EntityHolder<IMaterialHandle>> mMaterials;
  FlatMap<uint64_t, Any> mUserProperties;
};

// Geometry objects with their placements; keeps the acceleration structure of the last render while the objects stay
// the same. Owned by the scene; never moves.
class GroupStore final : public IGeometryGroup {
 public:
  GroupStore(SceneStore& scene, uint64_t id) : mScene(scene), mId(id) {}
  void addObject(EntityHolder<IGeometryObject>) override;
  void setObject(EntityHolder<IGeometryObject>) override;
  int getObjectCount() const override { return mObjects.size(); }
  EntityHolder<IGeometryObject> getObject(int index) const override;
  IInstance* addInstance(AnimatedType<AffineTm> const&, OpaqueHandle source) override;
  void reset() override;
  void setUserProperties(ArrayView<uint64_t const> keys, ArrayView<Any const> values) override;
  Any const* getUserProperty(uint64_t key) const override;
  String const& getCoreName() const;
  uint64_t getId() const { return mId; }

 private:
  friend class InstanceStore;
  friend class SceneStore;
  void markChanged();
  void removeInstances();

  SceneStore& mScene;
  uint64_t mId;
  bool mIsMarked = false;  // objects or instances changed since a render read them
  Stack<EntityHolder<IGeometryObject>> mObjects;
  bool mAreObjectsStale = false;  // thrown away when the next object comes
  SpinLock mInstancesLock;        // builder tasks add instances of one group at once
  Stack<AutoPtr<InstanceStore>> mInstances;
  std::vector<int> mFormerPlaces;  // of instances that were removed: the next ones take them first
  FlatMap<uint64_t, Any> mUserProperties;
  SharedPtr<GroupGeometry> mGeometry;  // as the last render read it
};

// The scene as the caller builds it, and the way from there to the frozen scene of one render.
class SceneStore final : public IScene {
 public:
  explicit SceneStore(String coreName) : mCoreName(std::move(coreName)) {}

  IGeometryGroup* createGeometryGroup() override;
  void removeGeometryGroup(IGeometryGroup*) override;
  void beginLights() override;
  int addLightShader(AutoPtr<ILightShader>) override;
  void removeLightShader(ILightShader*) override;
  Optional<Sun> getSun(OpaqueHandle const& key) const override;
  void setSun(Sun const&, OpaqueHandle const& key) override;
  void removeSun(OpaqueHandle const& key) override;
  void setEnvironment(ColorOrMap const&, OpaqueHandle const& key) override;
  Optional<ColorOrMap> getEnvironment(OpaqueHandle const& key) const override;
  void clearKeyedEnvironments() override;
  void setAtmosphere(AutoPtr<IVolumeShader>) override;
  void setGlobalMedium(EntityHolder<IMaterialHandle>) override;
  CameraData& getCameraData() override { return mCamera; }
  void setMask(ExcludedNodes const&, bool keepOutside) override;
  bool keepsOutsideMask() const { return mMask && mKeepOutsideMask; }
  void clear() override;
  void releaseData() override;

  // Whether a render goes on with the frozen scene of the last one, where only marked changes are read.
  void setKeepsScene(bool keeps) { mKeepsScene = keeps; }
  // Called on a worker. Reads the scene for a render: materials compiled, geometry as views, what did not change brings
  // its structures along. Returns early, incomplete, when cancelled; the next call then goes on with what is missing.
  SharedPtr<FrozenScene> freeze(RenderSettings const&, Pixel imageSize, std::atomic<bool> const& cancelled);
  void dropStructures();  // frees what renders left for the next one
  SceneContents getContents(ISceneExportConfig const&) const;
  // The last one, until the scene is cleared or its data are released.
  SharedPtr<FrozenScene> getFrozen() const;
  String const& getCoreName() const { return mCoreName; }
  // The renderer's own objects, for a while: they are no calls of the caller.
  IGeometryGroup* addOwnObject(EntityHolder<IGeometryObject>, EntityHolder<IMaterialHandle>);
  void removeOwnObject(IGeometryGroup*);

 private:
  struct LightShaderEntry {
    int id;
    AutoPtr<ILightShader> shader;
  };
  friend class GroupStore;
  friend class InstanceStore;
  bool canGoOn(RenderSettings const&) const;
  void beginFrozen();
  void readGroups(int bvhQuality, std::atomic<bool> const& cancelled);
  void readInstances(FrozenScene&, std::atomic<bool> const& cancelled);
  static SharedPtr<GroupGeometry> readGeometry(GroupStore const&, int bvhQuality);
  static SceneInstance readInstance(InstanceStore const&, MaterialCompiler&);
  void findPlaces(GroupStore&);
  void emptyPlace(int place);

  String mCoreName;
  mutable SimpleLock mLock;  // guards the groups and the frozen scene
  SharedPtr<FrozenScene> mFrozen;
  std::map<uint64_t, AutoPtr<GroupStore>> mGroups;  // in the order of their creation

  // What has changed since a render read it. Builder tasks mark different groups and instances at once.
  bool mKeepsScene = false;
  SimpleLock mMarkLock;
  std::vector<uint64_t> mMarkedGroups;
  std::vector<int> mMarkedPlaces;
  std::vector<InstanceStore*> mPlaces;  // who stands where in the frozen scene; null: nobody
  std::set<int> mFreePlaces;
  std::atomic<bool> mAreMaterialsDropped{false};

  uint64_t mNextGroupId = 0;
  int mNextLightId = 0;
  Stack<LightShaderEntry> mLightShaders;
  Stack<SceneSun> mSuns;
  Stack<SceneEnvironment> mEnvironments;
  AutoPtr<IVolumeShader> mAtmosphere;
  EntityHolder<IMaterialHandle> mGlobalMedium;
  CameraData mCamera;
  Optional<ExcludedNodes> mMask;
  bool mKeepOutsideMask = false;
};

}
