#pragma once

#include "conversion/GeometryMaterialAssignmentsConverter.h"
#include "kestal/Scheduler.h"
#include "nubrixcore/Scene.h"
#include "renderer/RenderFrameData.h"

namespace Conversion {
class ImplicitTask;
}

// Builds the core's geometry groups, instances and lights from the per-frame store. Owns no core object: they live in
// the core scene.
class ObjectPool : public Kestal::Noncopyable {
 public:
  using Assignments = Kestal::Nubrix::GeometryMaterialAssignmentsConverter;

  // Per ray-object handle, while UpdateGeometry runs.
  struct TemporaryObjectProperties {
    Kestal::Nubrix::ManualRayObject const* object = nullptr;
    Kestal::Nubrix::IGeometryGroup* group = nullptr;  // null for instances
    Assignments materialAssignments;
  };
  // Says while it lives that geometry is built.
  class BuildingMark : public Kestal::Noncopyable {
   public:
    explicit BuildingMark(std::atomic<bool>& building) : mBuilding(building) { mBuilding = true; }
    ~BuildingMark() { mBuilding = false; }

   private:
    std::atomic<bool>& mBuilding;
  };
  // What an interactive render keeps in the core scene, for all ray objects and lights with one identity: an object and
  // its instances. A record lives as long as it has instances.
  struct GeometryGroupInfo {
    Kestal::Nubrix::IGeometryGroup* group = nullptr;
    Kestal::Nubrix::RayObjectHandle source;  // its geometry fills the group
    std::unordered_set<Kestal::Nubrix::RayObjectHandle> instances;
    Assignments materialAssignments;  // of that geometry
  };
  struct LightGroupInfo {
    Kestal::Nubrix::IGeometryGroup* group = nullptr;
    std::unordered_set<Kestal::Nubrix::RayLightHandle> instances;
    // When it was built. Spheres that are scaled unevenly become meshes; listed groups change without their lights.
    bool isScaledEvenly = true;
    Kestal::ExcludedNodes listed;
  };

  ObjectPool(Kestal::Nubrix::RenderSession*, Kestal::Nubrix::MaterialPool*, Kestal::Nubrix::AnimationPool&);
  ~ObjectPool();
  // 0 when built, 6 when stopped; throws out of memory
  int UpdateGeometry(Kestal::Nubrix::RenderFrameData&, Kestal::ExcludedNodes*, bool multithreaded);
  // Instead of it in an interactive render, also for its first picture: what the frame data notes as changed, and only
  // that. Objects first (ObjectPoolUpdates.cpp).
  int UpdateGeometryInteractive(Kestal::Nubrix::RenderFrameData&);
  void UpdateLightsInteractive(Kestal::Nubrix::RenderFrameData&);
  static void buildObjectGeometry(VideoPostStruct const&, Kestal::Nubrix::MaterialPool&,
                                  Kestal::Nubrix::IGeometryGroup&, Assignments& filled,
                                  Kestal::Nubrix::ManualRayObject const&, BaseDocument* scratch);
  static BaseObject* getRealObject(RayObject const&);
  static Kestal::AffineTm GetInstanceMatrix(RayObject const*);
  static Kestal::AffineTm GetLightMatrix(RayLight const*);
  static uint64_t GetVirtualObjectGUID(BaseObject*);  // 0 for null

  // Lights one by one. The first fills the group anew, or makes it when it is null.
  void buildLight(Kestal::Nubrix::IGeometryGroup*&, Kestal::Nubrix::RenderFrameData&,
                  Kestal::Nubrix::ManualRayLight const&);
  static bool isGeometryLight(Kestal::Nubrix::ManualRayLight const&);
  bool isNubrixSun(Kestal::Nubrix::ManualRayLight const&) const;

 private:
  static bool checkThreadBreak(Kestal::Nubrix::RenderFrameData const&);
  static bool isWanted(BaseObject&, Kestal::ExcludedNodes const*);  // takes part in the render
  void prepareGroup(Kestal::Nubrix::IGeometryGroup*&);
  void prepareObjectsAndGeometryGroups(Kestal::Nubrix::RenderFrameData&, Kestal::ExcludedNodes*);
  void prepareLights(Kestal::Nubrix::RenderFrameData&, Kestal::ExcludedNodes*);
  void buildGeometry(Kestal::Nubrix::RenderFrameData&, bool multithreaded);
  static bool isForeign(Kestal::Nubrix::ManualRayLight const&);  // the host's, or another renderer's
  void buildForeignLight(Kestal::Nubrix::IGeometryGroup*&, Kestal::Nubrix::RenderFrameData&,
                         Kestal::Nubrix::ManualRayLight const&);
  void updateForeignLights(Kestal::Nubrix::RenderFrameData&);
  void addShaderLight(Kestal::Nubrix::ManualRayLight const&);
  void addLightInstance(Kestal::Nubrix::IGeometryGroup&, Kestal::Nubrix::ManualRayLight const&);
  static Kestal::AffineTm getLightTransform(Kestal::Nubrix::ManualRayLight const&);
  static bool isScaledEvenly(Kestal::Nubrix::ManualRayLight const&);
  static Kestal::ExcludedNodes getListedNodes(Kestal::Nubrix::ManualRayLight const&);
  TemporaryObjectProperties const* findRoot(TemporaryObjectProperties const&) const;
  static std::unordered_set<BaseObject*> findLightShapes(Kestal::Nubrix::RenderFrameData&);
  void updateLightShapes(Kestal::Nubrix::RenderFrameData&, std::unordered_set<Kestal::Nubrix::C4DNodeUuid>& renewed);
  bool renewGroup(Kestal::Nubrix::RenderFrameData&, Kestal::Nubrix::C4DNodeUuid const&, GeometryGroupInfo&);
  void renewInstances(Kestal::Nubrix::RenderFrameData&, Kestal::Nubrix::C4DNodeUuid const&, LightGroupInfo&);
  Kestal::SharedPtr<Conversion::ImplicitTask> createImplicitTask(Kestal::Nubrix::ManualRayLight const&,
                                                                 Kestal::Nubrix::RenderFrameData&) const;

  Kestal::Nubrix::RenderSession* mSession;
  Kestal::Nubrix::MaterialPool* mMaterialPool;
  Kestal::Nubrix::AnimationPool& mAnimationPool;
  bool mAllowNewImplicit;
  Kestal::Array<TemporaryObjectProperties> mTemporaryProperties;

  // Interactive renders, by the identity of the host object
  std::unordered_map<Kestal::Nubrix::C4DNodeUuid, GeometryGroupInfo> mGeometryGroups;
  std::unordered_map<Kestal::Nubrix::C4DNodeUuid, LightGroupInfo> mLightGroups;
  std::unordered_set<Kestal::Nubrix::C4DNodeUuid> mLightShapes;
  std::unordered_map<Kestal::Nubrix::RayLightHandle, Kestal::Nubrix::IGeometryGroup*> mForeignLights;  // null: a shader
};
