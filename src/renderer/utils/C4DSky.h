#pragma once

#include <map>

#include "foundation/FlatMap.h"
#include "foundation/StaticArray.h"
#include "lights/SunCandidates.h"
#include "nubrixcore/Scene.h"
#include "renderer/MaterialPool.h"
#include "renderer/RenderFrameData.h"
#include "renderer/materials/EnvironmentMaterials.h"
#include "renderer/utils/EnhancedRayObject.h"

namespace Kestal::Nubrix {

// The scene's suns, environment, atmosphere and global volume, from the render settings and the document's skies.
class C4DSky : public Noncopyable {
 public:
  C4DSky();
  ~C4DSky();
  void setup(IScene&, MaterialPool&, RenderFrameData&);
  void reset();
  void materialDeleted(BaseMaterial const&);  // or replaced: what shows it is set up anew
  bool getEnvironmentFlag() const { return mEnvironmentFlag; }
  bool isCoreSun(BaseObject* sun) const { return mSuns.contains(sun); }
  StaticArray<BaseObject*, 4> const& getSources() const { return mSources; }  // host objects behind the channels
  Stack<BaseObject*> getSkyObjects() const;                                   // the renderer's own
  TexData* getTexData(RayType) const;             // mapping of what the channel shows; null: none
  static thread_local TexData* mMappingOverride;  // set while an environment map evaluates its inner map

 private:
  template<class T> using PerChannel = StaticArray<T, 4>;
  // The four channels: every other ray, reflection, refraction, camera.
  struct RayChannelSource {
    BaseList2D* node = nullptr;  // a material when it comes from the render settings, else a sky or background
    uint32_t dirtyCount = 0;
    RayObject* rayObject = nullptr;  // of the host's render, when it lists the object
    int mappingBaseId = 0;
    bool isTarv = false;  // the sky that a sun brings: a map, or a material made for it
    ColorOrMap tarvMap;
    SharedPtr<BaseMaterial> tarvMaterial;
    int tarvProjection = 0;
    bool operator==(RayChannelSource const&) const = default;
  };
  struct RayChannelData {
    struct SkyData {
      ManualRayObject rayObject;
      VirtualTexData texData;
    };
    ColorOrMap map;
    bool environmentFlag = true;
    SharedPtr<SkyData> sky;
    RayChannelSource source;
  };
  struct EnvironmentObjects {
    BaseObject *foreground = nullptr, *background = nullptr, *environment = nullptr;
    Stack<BaseObject*> skies, nubrixSkies;
  };
  // A sky object of the renderer: it has an environment of its own in the scene.
  struct NubrixEnviroData {
    VirtualTexData texData;
    uint32_t dirtyCount = 0;
    BaseObject* sun = nullptr;
    int64_t sunChanges = -1;
    MaterialPool::EnvironmentMap shown;
    PerChannel<bool> overridden{};     // by the render settings, when the environment was built
    BaseMaterial* material = nullptr;  // made by the sky object, in mMaterials
    EntityHolder<IMap> texture;        // of its shader, which gets another one when an image has arrived
    void releaseMaterial(MaterialPool&);
  };
  using Sources = PerChannel<RayChannelSource>;

  BaseObject* setupSuns(IScene&, MaterialPool&, RenderFrameData&);
  static int fillEmptyChannels(Sources&, RayChannelSource const&, MaterialRayVisibility const&);  // returns how many
  int fillEnvironmentFromRenderSettings(RenderFrameData&, Sources&);
  int fillEnvironmentFromTarv(IScene&, RenderFrameData&, BaseObject* mainSun, Sources&, bool& useCombinedMap);
  static EnvironmentObjects collectEnvironmentObjects(BaseDocument&);
  void fillEnvironmentFromCinemaSkies(RenderFrameData&, EnvironmentObjects const&, Sources&, int remaining);
  int fillEnvironmentFromCinemaSky(BaseObject&, RayObject*, Sources&);
  PerChannel<bool> updateChannels(MaterialPool&, RenderFrameData&, Sources const&, BaseObject* mainSun);
  void updateChannel(RenderFrameData&, RayChannelData&, RayChannelSource const&);
  bool updateMap(MaterialPool&, BaseThread*, RayChannelData&, BaseObject* mainSun);
  static ColorOrMap createSkyMap(BaseTag&, BaseObject* mainSun);
  ColorOrMap createMap() const;
  void setupGlobalVolume(IScene&, MaterialPool&, RenderFrameData&);

  // The renderer's sky objects (C4DSkyNubrix.cpp)
  bool dropNubrixSkies(IScene&, MaterialPool&, Stack<BaseObject*> const& present);
  void setupNubrixSkies(IScene&, MaterialPool&, RenderFrameData&, Stack<BaseObject*> const& skies,
                        PerChannel<bool> const& overridden, bool force, BaseObject* mainSun);
  void rebuildNubrixSkyMaterial(IScene&, MaterialPool&, RenderFrameData&, BaseObject& sky, NubrixEnviroData&,
                                BaseObject* mainSun);
  void updateNubrixSkyExternalMaterial(IScene&, MaterialPool&, RenderFrameData&, BaseObject& sky, NubrixEnviroData&);
  void publishNubrixSky(IScene&, BaseObject& sky, NubrixEnviroData const&) const;
  void wrapInRaySwitcher(ColorOrMap&, MaterialRayVisibility const&, PerChannel<bool> const& overridden) const;

  PerChannel<RayChannelData> mChannels;
  GeListHead* mMaterials = nullptr;  // temporary ones, owned
  std::map<BaseObject*, NubrixEnviroData> mNubrixSkies;
  BaseObject* mAtmosphereSky = nullptr;  // whose atmosphere the scene has
  SunCandidates mSunCandidates;
  Optional<EnvironmentObjects> mEnvironmentObjects;  // until an object changes otherwise than by moving
  FlatMap<BaseObject*, uint32_t> mSuns;              // with their last counts of changes
  BaseMaterial* mVolumeMaterial = nullptr;
  int mVolumeDirty = -1;
  bool mEnvironmentFlag = true;
  StaticArray<BaseObject*, 4> mSources{};
};
}
