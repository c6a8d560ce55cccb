#pragma once

#include "cinema/BaseObject.h"
#include "cinema/BaseTag.h"
#include "cinema/ObjectData.h"
#include "foundation/Function.h"
#include "foundation/Optional.h"
#include "lights/SunCandidates.h"
#include "materials/utils/MaterialRayVisibility.h"
#include "plugin/BasePlugin.h"
#include "plugin/PluginIds.h"
#include "tintora/IMap.h"
#include "utils/ContainerWrapper.h"

namespace Kestal::Nubrix {

// The renderer's sky object: a colour, a physical sky, a shader or a material around the scene. In the viewport it
// generates a host sky that shows the same, by a hidden material in a list of its own; renders leave that one out.
// What a render asks for may be called on its thread, everything else on the main thread.
class NubrixSkyObject : public NubrixNodePlugin<NubrixSkyObject, ObjectData, ObjectType::Sky> {
 public:
  enum class EnvironmentType : int { Color = 0, PhysicalSky = 1, Shader = 2, Material = 3 };
  struct BuiltMap {
    ColorOrMap map;
    BaseMaterial* material = nullptr;  // made for the map, in the caller's list
  };

  static Bool registerPlugin();
  Bool Init(GeListNode*) override;
  Bool Read(GeListNode*, HyperFile*, Int32 level) override;
  Bool CopyTo(NodeData*, GeListNode*, GeListNode*, COPYFLAGS, AliasTrans*) override;
  Bool Message(GeListNode*, Int32 type, void* data) override;
  Int32 GetBranchInfo(GeListNode*, BranchEntry[], Int32 max, Int32 flags) override;
  Bool GetDDescription(GeListNode*, Description*, DESCFLAGS_DESC&) override;
  Bool GetDParameter(GeListNode*, DescID const&, GeData&, DESCFLAGS_GET&) override;
  Bool SetDParameter(GeListNode*, DescID const&, GeData const&, DESCFLAGS_SET&) override;
  bool isEnabled(Int32 id, BaseContainer const&) const override;
  Bool AddToExecution(BaseObject*, PriorityList*) override;
  EXECUTIONRESULT Execute(BaseObject*, BaseDocument*, BaseThread*, Int32 priority, EXECUTIONFLAGS) override;
  BaseObject* GetVirtualObjects(BaseObject*, HierarchyHelp*) override;

  // For renders
  EnvironmentType getEnvironmentType() const;
  TextureTag* getAttachedMaterial() const;  // the last texture tag, or null
  MaterialRayVisibility getVisibility() const;
  BaseObject* getAttachedSun(Optional<BaseObject*> const& fallback) const;  // null unless it shows a physical sky
  bool hasAtmosphericShader() const;
  BuiltMap buildMap(MaterialPool&, BaseThread*, GeListHead* materials, Optional<BaseObject*> const& mainSun) const;

  // From the scene hook. The host maps a material dropped on an object by UVW, which a sky does not have.
  static void textureTagInserted(BaseTag&);
  // Of the hidden material; null when there is none yet. The copy of the custom shader follows it.
  BaseShader* getFirstPreviewShader() const;

 private:
  BaseObject* getObject() const { return static_cast<BaseObject*>(GetNode()); }
  ConstContainerWrapper getContainer() const { return ContainerWrapper(getObject()); }
  BaseShader* getCustomShader() const;
  void correctTextureTagMapping();
  void linkBestSun();
  void linkSunOfOldDocument();
  void takeAtmosphere();
  void forEachOtherAtmosphere(Function<void(BaseObject&)> const& visit) const;

  // The hidden material (NubrixSkyObjectPreview.cpp)
  BaseMaterial* getPreviewMaterial() const;  // null when there is none yet
  BaseShader* initializePreview();           // gives the sky shader; null when there is no such shader
  void updateCustomShader(BaseShader*, bool force);
  void showPhysicalSky(BaseObject& hostSky);
  void showCustomShader(BaseObject& hostSky);

  GeListHead mMaterials;   // at most one
  BaseLink mCustomShader;  // whose copy the hidden material has
  Int32 mCustomShaderDirty = -1;
  BaseLink mPendingTag;  // just inserted, its projection may be wrong
  SunCandidates mSunCandidates;
  bool mNeedsSunLink = false;
};

}
