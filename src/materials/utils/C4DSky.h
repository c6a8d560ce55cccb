#pragma once

#include "foundation/FlatMap.h"
#include "foundation/StaticArray.h"
#include "nubrixcore/Scene.h"
#include "renderer/MaterialPool.h"
#include "renderer/RenderFrameData.h"

namespace Kestal::Nubrix {

// The scene's suns, environment, atmosphere and global volume, from the render settings and the document's skies.
class C4DSky : public Noncopyable {
 public:
  C4DSky();
  ~C4DSky();
  void setup(IScene&, MaterialPool&, RenderFrameData&);
  void reset();
  bool getEnvironmentFlag() const { return mEnvironmentFlag; }
  bool isCoreSun(BaseObject* sun) const { return mSuns.contains(sun); }
  StaticArray<BaseObject*, 4> const& getSources() const { return mSources; }  // host objects behind the channels
  TexData* getTexData(RayType) const;  // mapping of what the channel shows; null: none
  static TexData*& mappingOverride();  // of the calling thread, while an environment map evaluates its inner map

 private:
  // The four channels: every other ray, reflection, refraction, camera.
  struct RayChannelSource {
    BaseList2D* node = nullptr;  // a material when it comes from the render settings, else a sky or background
    uint32_t dirtyCount = 0;
    RayObject* rayObject = nullptr;  // of the host's render, when it lists the object
    int mappingBaseId = 0;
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
    Stack<BaseObject*> skies;
  };
  using Sources = StaticArray<RayChannelSource, 4>;

  BaseObject* setupSuns(IScene&, RenderFrameData&);
  int fillEnvironmentFromRenderSettings(RenderFrameData&, Sources&);
  EnvironmentObjects collectEnvironmentObjects(RenderFrameData&);
  void fillEnvironmentFromCinemaSkies(RenderFrameData&, EnvironmentObjects const&, Sources&, int remaining);
  int fillEnvironmentFromCinemaSky(BaseObject&, RayObject*, Sources&);
  bool updateChannels(MaterialPool&, RenderFrameData&, Sources const&);
  void updateChannel(RenderFrameData&, RayChannelData&, RayChannelSource const&);
  bool updateMap(MaterialPool&, BaseThread*, RayChannelData&);
  ColorOrMap createMap() const;
  void setupGlobalVolume(IScene&, MaterialPool&, RenderFrameData&);

  StaticArray<RayChannelData, 4> mChannels;
  FlatMap<BaseObject*, uint32_t> mSuns;  // with their last dirty counts
  BaseMaterial* mVolumeMaterial = nullptr;
  int mVolumeDirty = -1;
  bool mEnvironmentFlag = true;
  StaticArray<BaseObject*, 4> mSources{};
};

// An environment, mapped with the host texture data it belongs to.
class NubrixEnviroMap : public EntityClass<NubrixEnviroMap, IMap> {
 public:
  NubrixEnviroMap() = default;
  NubrixEnviroMap(ColorOrMap const& inner, TexData* texData) : mInner(inner), mTexData(texData) {}
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  void prepareForRendering() const override {}

 private:
  ColorOrMap::Evaluator mInner;
  TexData* mTexData = nullptr;
};

}
