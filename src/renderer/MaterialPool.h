#pragma once

#include "foundation/AutoPtr.h"
#include "foundation/Optional.h"
#include "kestal/Entity.h"
#include "materials/utils/MapProperties.h"
#include "nubrix/Forward.h"
#include "tintora/ShadingTypes.h"

namespace Kestal {
class IMap;
class MaterialMapSlot;
struct ExcludedNodes;
}

namespace Kestal::Nubrix {

namespace Detail {
enum class MaterialPoolSpecialMaterial : int;
enum class MaterialPoolSpecialMap : int;
}
class AwaitedImages;
class IMaterialHandle;
class MaterialDependencies;
enum class MaterialOverrideFlag : int;
struct BaseMaterialSlot;
struct DisplacementMaterialData;
struct EnvironmentMap;
struct MaterialRayVisibility;
struct MaterialSlot;

// Core materials and maps of the host materials and shaders that one render uses; the front of the classes in
// renderer/materials, which do the work. The thread that drives the frame prepares it; then builder tasks and the
// core's workers ask for groups, shaders and what is built already.
class MaterialPool : public Noncopyable {
 public:
  enum class Flag : int { Interactive = 1, NoHostShading = 2, ExternalShaders = 4, ExportShaders = 8 };
  using MaterialSlot = Nubrix::MaterialSlot;
  using EnvironmentMap = Nubrix::EnvironmentMap;
  using Displacement = Optional<DisplacementMaterialData>;

  MaterialPool();
  explicit MaterialPool(RenderSession&);
  ~MaterialPool();
  void initialize(BaseDocument*, Flags<Flag>);
  void finalize();
  void reset();  // end of a frame

  // Of one frame, in this order; prepareObjectMaterials before the geometry is built.
  void determineC4DHandledMaterials(VideoPostStruct const* call);
  void setMaterialOverride(BaseMaterial*, Flags<MaterialOverrideFlag> const&, ExcludedNodes const*);
  void prepareObjectMaterials(RenderFrameData&);

  // Materials
  MaterialSlot& getOrCreateMaterialSlot(BaseMaterial* material, BaseThread* thread);
  MaterialSlot* getMaterialSlot(BaseMaterial* material);  // null: none yet
  EntityHolder<IMaterialHandle> getOrCreateMaterial(BaseMaterial*, BaseThread*, Flags<MaterialFlag>);
  EntityHolder<IMaterialHandle> getMaterial(BaseMaterial*, MaterialRayVisibility, Flags<MaterialFlag>,
                                            Displacement const&) const;
  MaterialRayVisibility getMaterialVisibility(BaseMaterial*) const;
  EntityHolder<IMaterialHandle> getSpecialMaterial(Detail::MaterialPoolSpecialMaterial, MaterialRayVisibility,
                                                   Flags<MaterialFlag>, Displacement const&) const;
  DisplacementMaterialData getDisplacement(BaseMaterial*, BaseThread*) const;
  bool preserveMaterial(BaseMaterial* material, bool keepGlass, bool keepForeign) const;
  bool isConvertible(BaseMaterial const&) const;  // a foreign material that scene conversion knows

  // Edits of the rendered document, between two renders of an interactive session. What shows the node, in a chain of
  // any length, is built anew with the next frame, and nothing else (MaterialPoolUpdates.cpp).
  void markDependenciesDirty(BaseList2D&);    // any node that has changed
  void removeShaders(BaseList2D& owner);      // before all shaders of a node are freed
  bool removeMaterial(BaseMaterial&);         // false: the host's scene still uses it, so it must not be freed yet
  bool canEditMaterial(BaseMaterial&) const;  // false: it must be exchanged for another one

  // What finished slots show (MaterialVariants)
  EntityHolder<IMaterialHandle> createModifiedMaterial(BaseMaterialSlot const& slot, Flags<MaterialFlag> flags,
                                                       Displacement const& displacement) const;
  BaseMaterialSlot const* getSubmaterialForRay(BaseMaterialSlot const& slot, RayType type) const;
  MaterialMapSlot getSlotOpacity(BaseMaterialSlot const& slot, RayType type) const;

  // Groups: the core material of one set of polygons
  EntityHolder<IMaterialHandle> createMaterialGroup(ManualRayObject const& object,
                                                    GeometryMaterialAssignmentsConverter const& assignments,
                                                    int groupIndex, BaseThread* thread, Flags<MaterialFlag> flags);
  DisplacementMaterialData createDisplacementForMaterialGroup(GeometryMaterialAssignmentsConverter const& assignments,
                                                              int groupIndex, BaseThread* thread,
                                                              BaseObject const* topObject) const;
  void clearMaterialGroupCache();

  // Environment, volumes, lights
  EnvironmentMap getEnvironmentMap(BaseMaterial*, BaseThread*);
  EntityHolder<IMaterialHandle> getVolumeMaterial(BaseMaterial*, BaseThread*);  // empty: none
  EntityHolder<IMaterialHandle> getNubrixLightMaterial(ManualRayLight const&, BaseObject const&) const;
  EntityHolder<IMaterialHandle> getCinemaLightMaterial(RayLight const*, BaseObject const*) const;

  // Shaders
  EntityHolder<IMap> getShader(BaseShader* shader, BaseThread* thread, Flags<ShaderFlag> flags, MapProperties use);
  EntityHolder<IMap> getSpecialMap(Detail::MaterialPoolSpecialMap kind) const;
  void addAuxiliaryMap(EntityHolder<AuxiliaryCinemaMap> const& map);
  void removeAuxiliaryMap(AuxiliaryCinemaMap* map);
  void storeManualShader(BaseShader* shader, BaseMaterial* material);
  bool samplesHostShaders() const;  // while it renders: they look at the host's records of the objects
  MaterialDependencies* getDependencies();
  AwaitedImages& getImages();  // that shaders show and the disk still gives

  // Document and render settings
  BaseDocument* getDocument() const { return mDocument; }
  Flags<Flag> getFlags() const { return mFlags; }
  double getSceneScale() const { return mSceneScale; }
  int getColorProfile() const { return mColorProfile; }
  bool isLinearWorkflow() const { return mLinearWorkflow; }
  bool showsUnsupportedAsDefault() const { return mUnsupportedAsDefault; }
  int getGroupDisplacementMode() const { return mGroupDisplacementMode; }
  BaseMaterial* getDefaultMaterial() const { return mDefaultMaterial; }
  VirtualTexData const& getDefaultTexData(int projection) const;  // UVW, sphere, flat
  SharedMaterialTLS& getSharedTls() const;
  RenderSession* getSession() const { return mSession; }

 private:
  struct Parts;  // the classes in renderer/materials
  void updateDocumentValues(BaseDocument*);

  RenderSession* mSession = nullptr;
  BaseDocument* mDocument = nullptr;
  Flags<Flag> mFlags;
  double mSceneScale = 1;
  int mColorProfile = 2;
  bool mLinearWorkflow = true, mUnsupportedAsDefault = false;
  int mGroupDisplacementMode = 0;
  BaseMaterial* mDefaultMaterial = nullptr;  // owned
  AutoPtr<Parts> mParts;
};

}
