#pragma once

#include <unordered_map>
#include <unordered_set>

#include "cinema/Render.h"
#include "conversion/GeometryMaterialAssignmentsConverter.h"
#include "foundation/StaticArray.h"
#include "kestal/Locks.h"
#include "kestal/NodeHandles.h"
#include "materials/maps/AbstractCinemaMap.h"
#include "materials/utils/MapProperties.h"
#include "materials/utils/RawMaterialData.h"
#include "nubrix/utils/VDPool.h"
#include "renderer/utils/EnhancedRayLight.h"
#include "renderer/utils/EnhancedRayObject.h"

namespace Kestal::Nubrix {

enum class MaterialFlag : int {
  PropagationOff = 1,
  PropagationOn = 2,
  Propagation = PropagationOff | PropagationOn,
  KeepOpacity = 256,
  Default = 508
};
enum class MaterialOverrideFlag : int {
  KeepDisplacement = 2,
  KeepLightMaterials = 4,
  KeepGlassMaterials = 8,
  KeepForeignMaterials = 16
};
namespace Detail {
enum class MaterialPoolSpecialMaterial : int { Unsupported = 0, Default = 1, ExitOpacity = 2 };
enum class MaterialPoolSpecialMap : int { Fallback = 0 };
}

// Core materials and maps of the host materials and shaders that one render uses. Prepared by the video-post thread;
// builder tasks and the core's workers ask it while it renders, under its lock where they build.
class MaterialPool : public Noncopyable {
 public:
  enum class Flag : int { Interactive = 1, NoHostShading = 2, ExternalShaders = 4, ExportShaders = 8 };

  struct OverrideState {
    BaseMaterial* material = nullptr;  // null: no override
    bool keepDisplacement = false, keepLightMaterials = false, keepGlassMaterials = false, keepForeignMaterials = false;
    ExcludedNodes nodes;
    uint64_t nodesHash = 0;
  };
  struct BaseMaterialSlot {
    EntityHolder<IMaterialHandle> material;  // empty until built
    RawMaterialData data;
  };
  struct MaterialSlot : BaseMaterialSlot {
    bool dirty = true, visited = false;
    bool building = false;  // asked for again: the material links itself
    DisplacementMaterialData displacement;
    Stack<BaseList2D*> dependencies;
  };
  struct ShaderSlot {
    EntityHolder<IMap> map;
    bool building = false;  // asked for again: the shader links itself
    MapProperties properties;
    Flags<ShaderFlag> flags;
    Stack<BaseList2D*> dependencies;
  };
  struct SpecialMaterialSlot {
    EntityHolder<IMaterialHandle> material;
    RawMaterialData::Data data;
  };
  struct MaterialGroupKey {
    BaseObject* object = nullptr;
    int groupIndex = 0;
    AssignedPolygonMaterials assignment;
    uint32_t flags = 0, overrideBits = 0;
    bool operator==(MaterialGroupKey const&) const = default;
    struct Hasher {
      size_t operator()(MaterialGroupKey const&) const;
    };
  };
  struct MaterialGroupCachedValue {
    StaticArray<EntityHolder<IMaterialHandle>, 4, RayType> materials;  // an empty one: as for normal rays
    MaterialRayVisibility visibility;
    Stack<std::pair<MaterialRayVisibility, EntityHolder<IMaterialHandle>>> switchers;  // made so far
    EntityHolder<IMaterialHandle> getMaterial(MaterialRayVisibility const&);
  };
  struct EnvironmentMap {
    ColorOrMap map;
    bool flag = false;
    MaterialRayVisibility visibility;
  };

  MaterialPool();
  explicit MaterialPool(RenderSession&);
  ~MaterialPool();
  void initialize(BaseDocument*, Flags<Flag>);
  void finalize();
  void reset();  // end of a frame

  // Of one frame, in this order; prepareObjectMaterials before the geometry is built.
  void determineC4DHandledMaterials(VideoPostStruct const*);
  void setMaterialOverride(BaseMaterial*, Flags<MaterialOverrideFlag> const&, ExcludedNodes const*);
  void prepareObjectMaterials(RenderFrameData&);
  using AssignedMaterials = Stack<BaseMaterial*, HybridAllocator<BaseMaterial*, 4>>;
  static AssignedMaterials getAssignedMaterials(VolumeData&, RayObject const&);

  // Materials
  MaterialSlot& getOrCreateMaterialSlot(BaseMaterial*, BaseThread*);
  MaterialSlot* getMaterialSlot(BaseMaterial*);  // null when there is none
  MaterialSlot const* getMaterialSlot(BaseMaterial*) const;
  EntityHolder<IMaterialHandle> getOrCreateMaterial(BaseMaterial*, BaseThread*, Flags<MaterialFlag>);
  EntityHolder<IMaterialHandle> getMaterial(BaseMaterial*, MaterialRayVisibility, Flags<MaterialFlag>,
                                            Optional<DisplacementMaterialData>);
  MaterialRayVisibility getMaterialVisibility(BaseMaterial*);
  SpecialMaterialSlot getSpecialMaterial(Detail::MaterialPoolSpecialMaterial, MaterialRayVisibility,
                                         Flags<MaterialFlag>, Optional<DisplacementMaterialData>) const;
  bool preserveMaterial(BaseMaterial*, bool keepGlass, bool keepForeign);
  bool canReplaceMaterial(BaseMaterial*);
  EntityHolder<IMaterialHandle> createModifiedMaterial(BaseMaterialSlot const&, Flags<MaterialFlag>,
                                                       Optional<DisplacementMaterialData>) const;
  MaterialSlot* getSubmaterialForRay(MaterialSlot&, RayType);  // null: none
  StaticArray<MaterialSlot*, 4> getSubmaterialsForRays(MaterialSlot&);
  MaterialMapSlot getSlotOpacity(MaterialSlot&, RayType);

  // Groups: the core material of one set of polygons. Any number of threads at once, once the slots are built.
  EntityHolder<IMaterialHandle> createMaterialGroup(ManualRayObject const&, GeometryMaterialAssignmentsConverter const&,
                                                    int groupIndex, BaseThread*, Flags<MaterialFlag>);
  DisplacementMaterialData createDisplacementForMaterialGroup(GeometryMaterialAssignmentsConverter const&,
                                                              int groupIndex, BaseThread*, BaseObject const*);
  void clearMaterialGroupCache();

  // Environment, volumes, lights, displacement
  DisplacementMaterialData getDisplacement(BaseMaterial*, BaseThread*);
  EnvironmentMap getEnvironmentMap(BaseMaterial*, BaseThread*);
  EntityHolder<IMaterialHandle> getVolumeMaterial(BaseMaterial*, BaseThread*);  // empty: none
  EntityHolder<IMaterialHandle> getNubrixLightMaterial(ManualRayLight const&, BaseObject const&);
  EntityHolder<IMaterialHandle> getCinemaLightMaterial(RayLight const*, BaseObject const*);
  void debugMapInMaterial(MaterialMapSlot, NativeMtlData&);
  // Of the host's standard material; `notHostShaded`: its shaders are not initialised by the host.
  RawMaterialData buildCinemaMaterial(BaseMaterial*, BaseThread*, bool notHostShaded);

  // Shaders
  EntityHolder<IMap> getShader(BaseShader*, BaseThread*, Flags<ShaderFlag>, MapProperties);
  static EntityHolder<IMap> getShaderVariation(EntityHolder<IMap> const&, AbstractCinemaMap::MapVariation,
                                               SharedPtr<VirtualTexData>);
  EntityHolder<IMap> getSpecialMap(Detail::MaterialPoolSpecialMap) const;
  void addAuxiliaryMap(EntityHolder<AuxiliaryCinemaMap> const&);
  void removeAuxiliaryMap(AuxiliaryCinemaMap*);
  void removeShader(BaseShader*);
  void storeManualShader(BaseShader*, BaseMaterial*);

  BaseDocument* getDocument() const { return mDocument; }
  Flags<Flag> getFlags() const { return mFlags; }
  double getSceneScale() const { return mSceneScale; }
  int getColorProfile() const { return mColorProfile; }
  bool isLinearWorkflow() const { return mLinearWorkflow; }
  BaseMaterial* getDefaultMaterial() const { return mDefaultMaterial; }
  VirtualTexData const& getDefaultTexData(int projection) const {
    return mDefaultTexData[projection];
  }  // UVW, sphere, flat
  int getGroupDisplacementMode() const { return mGroupDisplacementMode; }
  SharedMaterialTLS& getSharedTls() const { return mSharedTls; }
  RenderSession* getSession() const { return mSession; }

 private:
  // Sets a slot's mark as long as the slot is built.
  struct BuildingMark : Noncopyable {
    bool& isBuilding;
    explicit BuildingMark(bool& isBuilding) : isBuilding(isBuilding) { isBuilding = true; }
    ~BuildingMark() { isBuilding = false; }
  };
  // Slots that a walk along linked materials has passed: a circle of links ends where it would meet itself.
  struct SlotPath {
    BaseMaterialSlot const* slot;
    SlotPath const* outer = nullptr;
  };
  // What the material override does to one object.
  struct ObjectOverride {
    BaseMaterial* material = nullptr;  // null: none for this kind of object
    bool isListed = false;             // the override's nodes name the object
    bool applies = false;              // to its materials, as the nodes say
  };
  using OptionalDisplacement = Optional<DisplacementMaterialData>;

  void initializeSpecialSlots();
  void updateDocumentValues(BaseDocument*);
  void sortMaterial(BaseMaterial*);
  void collectRayObjectMaterials(VolumeData&, RayObject const*);
  void propagateMaterialDirtyFlag(MaterialSlot&);
  void notifyMaterialChanges(RenderFrameData&);
  void detachAuxiliaryMaps();
  void detachSlotShaderFromContext(ShaderSlot&);

  bool isConvertible(BaseMaterial const&) const;
  bool translateMaterial(BaseMaterial&, BaseThread*, MaterialSlot&);
  void addDisplacement(MaterialSlot&) const;
  EntityHolder<IMaterialHandle> createSlotMaterial(MaterialSlot&) const;
  EntityHolder<IMaterialHandle> getMaterialInternal(BaseMaterial*, BaseThread*, MaterialRayVisibility,
                                                    Flags<MaterialFlag>, bool create, OptionalDisplacement const&);
  EntityHolder<IMap> buildShaderMap(BaseShader&, BaseThread*, ShaderSlot const&);
  // Notes the nodes that a material or shader was built from, so that their edits rebuild it. Not built yet: no session
  // is interactive.
  template<class Node> void addDependenciesFor(Node&, Stack<BaseList2D*>& /* out */) {}

  BaseMaterialSlot const* findSubslot(SlotPath const&, int index) const;
  EntityHolder<IMaterialHandle> modifyMaterial(SlotPath const&, Flags<MaterialFlag>, OptionalDisplacement const&) const;
  EntityHolder<IMaterialHandle> modifyLayers(SlotPath const&, Flags<MaterialFlag>, OptionalDisplacement const&) const;
  Optional<RaySwitcherMtlData> createModifiedRaySwitcherMaterial(SlotPath const&, Flags<MaterialFlag>,
                                                                 OptionalDisplacement const&) const;
  BaseMaterialSlot const* findShownSlot(SlotPath const&, RayType) const;
  MaterialMapSlot getOpacity(SlotPath const&, RayType) const;
  MaterialMapSlot getLayeredOpacity(SlotPath const&, RayType) const;

  ObjectOverride getObjectOverride(RayObject const&) const;
  OptionalDisplacement getGroupDisplacement(RayObject const&, GeometryMaterialAssignmentsConverter const&,
                                            int groupIndex, BaseThread*);
  template<class Build>
  EntityHolder<IMaterialHandle> getGroupMaterial(MaterialGroupKey const&, MaterialRayVisibility const&, Build);
  MaterialGroupCachedValue buildMaterialGroup(RayObject const&, GeometryMaterialAssignmentsConverter const&,
                                              int groupIndex, Flags<MaterialFlag>, ObjectOverride const&,
                                              OptionalDisplacement const&);

  RenderSession* mSession = nullptr;
  mutable RecursiveLock mLock;  // shader slots
  BaseDocument* mDocument = nullptr;
  Flags<Flag> mFlags;
  bool mUnsupportedAsDefault = false, mAllowImplicit = false;
  double mSceneScale = 1;
  int mColorProfile = 2;
  bool mLinearWorkflow = true;
  mutable SharedMaterialTLS mSharedTls;
  OverrideState mOverride;
  Optional<OverrideState> mPreviousOverride;
  std::unordered_map<BaseShader*, ShaderSlot> mShaderSlots;
  std::unordered_map<AuxiliaryCinemaMap const*, WeakEntityHolder<AuxiliaryCinemaMap>> mAuxiliaryMaps;
  SimpleLock mAuxiliaryLock;
  std::unordered_map<BaseMaterial*, MaterialSlot> mMaterialSlots;
  MaterialSlot mMissingSlot;       // stands for no material
  bool mHasDisplacements = false;  // of any slot
  // The groups of one geometry build, spread by their hash so that the builder tasks hardly ever wait for each other.
  struct MaterialGroupCache {
    SimpleLock lock;
    std::unordered_map<MaterialGroupKey, MaterialGroupCachedValue, MaterialGroupKey::Hasher> groups;
  };
  StaticArray<MaterialGroupCache, 64> mMaterialGroups;
  EntityHolder<IMap> mFallbackMap;
  StaticArray<SpecialMaterialSlot, 3> mSpecialMaterials;
  EntityHolder<AuxiliaryCinemaMap> mExitOpacityMap;  // stays attached from frame to frame
  std::unordered_set<BaseMaterial*> mC4DHandledMaterials, mUsedNubrixMaterials;
  BaseMaterial* mDefaultMaterial = nullptr;  // owned
  VirtualTexData mDefaultTexData[3];
  GeListHead* mManualShaderList = nullptr;  // owned
  std::unordered_multimap<BaseMaterial*, BaseShader*> mManualShaders;
  int mGroupDisplacementMode = 0;
};

// Stores the material for one ray type of a ray-switcher description.
void setRaySwitcherMaterial(RaySwitcherMtlData&, EntityHolder<IMaterialHandle> const&, RayType);

}
