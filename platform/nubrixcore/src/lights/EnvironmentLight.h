#pragma once

#include "nubrixcore/src/lights/SkyTable.h"
#include "nubrixcore/src/scene/SceneStore.h"

namespace Kestal::Nubrix {

// One environment entry: a colour or a map around the scene, and a table that finds its bright places.
class EnvironmentLight {
 public:
  EnvironmentLight(FrozenScene const&, ColorOrMap const&);
  bool isBlack() const { return !mColor.map && mColor.constantColor.getRgb() == Rgb(); }

  // Maps are evaluated on the scheduler's workers; the caller is none of them. Unusable when cancelled.
  void buildTable(Scheduler&, std::atomic<bool> const& cancelled);
  // A finished table is good for the same colour or map, as long as that looks the same.
  bool shows(ColorOrMap const&, Scheduler&);

  float getMeanRadiance() const { return mMean; }
  // Divides the samples between a sun and the rest, by whether rays that go on from surfaces find the sky as well.
  // Answers how uneven the sky is to those.
  float divideSamples(bool areRaysGood);
  Rgb getRadiance(CameraSample const&, Ray const&, RayType, int depth, Sampler&) const;
  Dir sample(Pos const& numbers, float& density) const;  // per solid angle
  float getDensity(Dir const&) const;

 private:
  float look(Dir const&, float width) const;
  std::vector<float> lookAround(Scheduler&) const;

  FrozenScene const& mScene;
  ColorOrMap mSource;
  ColorOrMap::Evaluator mColor;
  SkyTable mTable;               // of a map
  std::vector<float> mGlimpses;  // a few places of the map, as the table has them
  float mMean = 0;
};

}
