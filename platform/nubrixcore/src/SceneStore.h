#pragma once

#include <atomic>
#include <map>

#include "foundation/FlatMap.h"
#include "nubrixcore/Scene.h"
#include "nubrixcore/src/Cameras.h"
#include "nubrixcore/src/Geometry.h"
#include "nubrixcore/src/RenderSettings.h"

namespace Kestal::Nubrix {

class CompiledMaterial;  // this and the next: MaterialCompile.h
class MaterialCompiler;
class DisplayChain;
class GroupStore;
class SceneStore;

// One placement of a group as the integrator sees it.
struct SceneInstance {
  IInstance const* handle = nullptr;
  GroupStore* group = nullptr;
  OpaqueHandle source;
  uint64_t sourceNumber = 0;  // of the source, the same in every process
  SharedPtr<GroupGeometry> geometry;
  AffineTm objectToWorld, worldToObject;              // at the start of the shutter
  Stack<AffineTm> motion;                             // empty or all samples of the shutter
  Stack<CompiledMaterial const*> materials;           // by material id; an entry is never null
  CompiledMaterial const* defaultMaterial = nullptr;  // for ids outside the list
  int getObjectCount() const { return geometry->objects.size(); }
  ObjectView const& getObject(int index) const { return geometry->objects[index]; }

  CompiledMaterial const& getMaterial(int id) const {
    return *(unsigned(id) < unsigned(materials.size()) ? materials[id] : defaultMaterial);
  }
  AffineTm getObjectToWorld(float time) const;
};

struct SceneSun {
  OpaqueHandle key;
  Sun data;
};
struct SceneEnvironment {
  OpaqueHandle key;  // null: the main environment
  ColorOrMap color;
};
struct SceneLightShader {
  int id = 0;
  ILightShader const* shader = nullptr;
};

// Everything that integrator, lights and maps may ask of the scene while a render runs. Built by SceneStore at the
// start of render(), unchanged until its end, read by all workers without locks.
struct FrozenScene : Polymorphic, Noncopyable {
  RenderSettings settings;
  CameraModel camera;
  AutoPtr<MaterialCompiler> materials;
  Stack<SharedPtr<GroupGeometry>> groups;
  Stack<SceneInstance> instances;
  Stack<SceneSun> suns;
  Stack<SceneEnvironment> environments;
  Stack<SceneLightShader> lightShaders;
  IVolumeShader const* atmosphere = nullptr;
  CompiledMaterial const* globalMedium = nullptr;  // null: none
  Optional<ExcludedNodes> mask;                    // objects that it refuses are not rendered
  bool keepOutsideMask = false;                    // their pixels keep what they show, else they become transparent
  SharedPtr<DisplayChain const> display;           // how colours will be shown
  Geometry geometry{*this};

  FrozenScene();
  ~FrozenScene() override;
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
  friend class SceneStore;
  GroupStore& mGroup;
  AnimatedType<AffineTm> mTransform;
  OpaqueHandle mSource;
  Stack<EntityHolder<IMaterialHandle>> mMaterials;
  FlatMap<uint64_t, Any> mUserProperties;
};

// Geometry objects with their placements; keeps the acceleration structure of the last render while the objects stay
// the same. Owned by the scene; never moves.
class GroupStore final : public IGeometryGroup {
 public:
  GroupStore(SceneStore const& scene, uint64_t id) : mScene(scene), mId(id) {}
  void addObject(EntityHolder<IGeometryObject>) override;
  void setObject(EntityHolder<IGeometryObject>) override;
  int getObjectCount() const override { return mObjects.size(); }
  EntityHolder<IGeometryObject> getObject(int index) const override;
  IInstance* addInstance(AnimatedType<AffineTm> const&, OpaqueHandle source) override;
  void reset() override;
  void setUserProperties(ArrayView<uint64_t const> keys, ArrayView<Any const> values) override;
  Any const* getUserProperty(uint64_t key) const override;
  String const& getCoreName() const;

 private:
  friend class SceneStore;
  SceneStore const& mScene;
  uint64_t mId;
  Stack<EntityHolder<IGeometryObject>> mObjects;
  bool mAreObjectsStale = false;  // thrown away when the next object comes
  Stack<AutoPtr<InstanceStore>> mInstances;
  FlatMap<uint64_t, Any> mUserProperties;
  SharedPtr<GroupGeometry> mGeometry;  // of the last render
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
  void clear() override;
  void releaseData() override;

  // Called on a worker. Reads the scene for a render: materials compiled, geometry as views, what did not change brings
  // its structures along. Returns early, incomplete, when cancelled.
  SharedPtr<FrozenScene> freeze(RenderSettings const&, Pixel imageSize, std::atomic<bool> const& cancelled);
  void dropStructures();  // frees what renders left for the next one
  // The last one, until the scene is cleared or its data are released.
  SharedPtr<FrozenScene> getFrozen() const;
  // Takes over the structures that the render built.
  void keepStructures(FrozenScene const&);
  String const& getCoreName() const { return mCoreName; }
  // The renderer's own objects, for a while: they are no calls of the caller.
  IGeometryGroup* addOwnObject(EntityHolder<IGeometryObject>, EntityHolder<IMaterialHandle>);
  void removeOwnObject(IGeometryGroup*);

 private:
  struct LightShaderEntry {
    int id;
    AutoPtr<ILightShader> shader;
  };
  static SharedPtr<GroupGeometry> freezeGeometry(GroupStore const&, int bvhQuality);
  static void addInstances(GroupStore&, SharedPtr<GroupGeometry> const&, FrozenScene&);

  String mCoreName;
  mutable SimpleLock mLock;  // guards the groups and the frozen scene
  SharedPtr<FrozenScene> mFrozen;
  std::map<uint64_t, AutoPtr<GroupStore>> mGroups;  // in the order of their creation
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
