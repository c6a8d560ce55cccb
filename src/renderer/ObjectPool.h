#pragma once

#include "conversion/GeometryMaterialAssignmentsConverter.h"
#include "kestal/Scheduler.h"
#include "nubrixcore/Scene.h"
#include "renderer/RenderFrameData.h"

// Builds the core's geometry groups, instances and lights from the per-frame store. Owns no core object: they live in
// the core scene.
class ObjectPool : public Kestal::Noncopyable {
 public:
  using Assignments = Kestal::Nubrix::GeometryMaterialAssignmentsConverter;

  // Per ray-object handle, while UpdateGeometry runs.
  struct TemporaryObjectProperties {
    Kestal::Nubrix::ManualRayObject const* object = nullptr;
    BaseObject* realObject = nullptr;                 // top-most cache parent of the source
    Kestal::Nubrix::IGeometryGroup* group = nullptr;  // null for instances
    Kestal::Nubrix::IInstance* instance = nullptr;
    bool sourceHasTextures = false;
    Assignments materialAssignments;
  };
  struct GeometryGroupInfo {
    Kestal::Nubrix::IGeometryGroup* group = nullptr;
    Kestal::Nubrix::RayObjectHandle handle;
    std::unordered_set<Kestal::Nubrix::RayObjectHandle> instances;
    Assignments materialAssignments;
  };
  ObjectPool(Kestal::Nubrix::RenderSession*, Kestal::Nubrix::MaterialPool*, Kestal::Nubrix::AnimationPool&);
  ~ObjectPool();
  // 0 when built, 6 when stopped; throws out of memory
  int UpdateGeometry(Kestal::Nubrix::RenderFrameData&, Kestal::ExcludedNodes*, bool multithreaded);
  static void buildObjectGeometry(VideoPostStruct const&, Kestal::Nubrix::MaterialPool&,
                                  Kestal::Nubrix::IGeometryGroup&, Assignments& filled,
                                  Kestal::Nubrix::ManualRayObject const&, BaseDocument* scratch);
  static BaseObject* getRealObject(RayObject const&);
  static Kestal::AffineTm GetInstanceMatrix(RayObject const*);
  static Kestal::AffineTm GetLightMatrix(RayLight const*);
  static uint64_t GetVirtualObjectGUID(BaseObject*);  // 0 for null
  static bool isGeometryLight(Kestal::Nubrix::ManualRayLight const&);
  bool isNubrixSun(Kestal::Nubrix::ManualRayLight const&) const;

 private:
  void prepareObjectsAndGeometryGroups(Kestal::Nubrix::RenderFrameData&, Kestal::ExcludedNodes*);
  void prepareLights(Kestal::Nubrix::RenderFrameData&, Kestal::ExcludedNodes*);
  void buildGeometry(Kestal::Nubrix::RenderFrameData&, bool multithreaded);
  void addLightInstance(Kestal::Nubrix::IGeometryGroup&, Kestal::Nubrix::RayLightHandle,
                        Kestal::Nubrix::ManualRayLight const&);
  void addShaderLight(Kestal::Nubrix::ManualRayLight const&);

  Kestal::Nubrix::RenderSession* mSession;
  Kestal::Nubrix::MaterialPool* mMaterialPool;
  Kestal::Nubrix::AnimationPool& mAnimationPool;
  bool mAllowNewImplicit;
  Kestal::Array<TemporaryObjectProperties> mTemporaryProperties;
  std::unordered_map<Kestal::Nubrix::C4DNodeUuid, GeometryGroupInfo> mGeometryGroups;
};
