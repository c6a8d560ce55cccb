/*
 * Declares a map that gives the colour of the sky for a direction, with a sun as part of its
 * settings. What the user sets lives in data, while the state that rendering reads hangs behind
 * mPrepared and stays apart from the properties. Because preparing is a const operation, that
 * pointer is mutable.
 */
#pragma once

#include "tintora/IMap.h"

namespace Kestal {

namespace Nubrix {
struct Sun;
}

class SkyMap : public EntityClass<SkyMap, IMap> {
 public:
  KESTAL_MEMBER_ENUM(Model, int, preetham, razovovi, hosek, prg)
  struct SkyMapData : DataObject<SkyMapData> {
    Property<Dir> dirUp{"dirUp", Dir(0, 0, 1)};
    // The nested structs only group members in code. The property names carry the group as a
    // prefix instead, so sun.dirTo is called "sun_dirTo".
    struct {
      Property<Dir> dirTo{"sun_dirTo", Dir(0, 0, 1)};
      Property<Rgb> totalFlux{"sun_totalFlux", Rgb()};
    } sun;
    Property<Model> mode{"mode", Model::prg};
    Property<float> multiplier{"multiplier", 1, MinimumValue(0)};
    Property<float> horizonBlur{"horizonBlur", 0, ClampToRange(0, 1)};
    Property<Rgb> groundColor{"groundColor", Rgb(0.25f, 0.25f, 0.25f)};
    Property<bool> skyAffectGround{"skyAffectGround", true};
    Property<float> turbidity{"turbidity", 2.5f, ClampToRange(1.7f, 10)};
    struct {
      Property<float> altitude{"prg_altitude", 0, ClampToRange(0, 15000)};
      Property<bool> enableVolumeShader{"prg_enableVolumeShader", false};
      Property<float> volumeShaderScale{"prg_volumeShaderScale", 1};
    } prg;
    struct {
      // Brings byte values into 0..1: the 132 of the blue channel becomes about 0.52. No gamma
      // curve is undone here.
      Property<Rgb> zenith{"razovovi_zenith", Rgb(16, 59, 132) * (1 / 255.f)};
      Property<Rgb> horizon{"razovovi_horizon", Rgb(73, 115, 139) * (1 / 255.f)};
      Property<float> sunGlow{"razovovi_sunGlow", 1, ClampToRange(0, 1)};
      Property<float> sunSideGlow{"razovovi_sunSideGlow", 0.2f, ClampToRange(0, 1)};
    } razovovi;
  } data;
  static bool isPrgSkyAvailable();  // this and the next: true; tests switch them off
  static bool isPrgSunAvailable();
  // Belongs to no single map: a switch made here holds for all of them.
  static void setPrgAvailable(bool sky, bool sun);
  // What haze fades into: the sky in a direction, the horizon where that leads into the ground. After ensurePrepared().
  Rgb getSkyBehind(Dir const& direction) const;
  static Rgb getTotalSunFlux(Nubrix::Sun const&, int samples);  // callers pass 1000
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  void prepareForRendering() const override;

 private:
  // Only declared here, so changes to its content do not touch the files that include this header.
  struct Prepared;
  Rgb getRadiance(Dir const& direction, float sine) const;
  mutable SharedPtr<Prepared> mPrepared;
};

}
