#pragma once

#include "kestal/NodeHandles.h"
#include "tintora/IMap.h"

namespace Kestal {
struct RayIntersection;

// Bends the normal near edges as if they were rounded, also where two objects meet. Works as a bump; its colour shows
// the bent normal.
class RoundEdgesMap : public EntityClass<RoundEdgesMap, IMap> {
 public:
  // Mesh rounds only what belongs to the object itself; the settings from `excludeMode` on that choose surfaces and the
  // number of samples are ignored.
  enum class Algorithm : int { Rays = 0, Mesh = 1 };
  // What makes edges: everything, the object itself, all but the list, or all other objects.
  enum class ExcludeMode : uint8_t { None = 0, SameObject = 1, List = 2, OtherObjects = 3 };
  struct Data : DataObject<Data> {
    Property<Algorithm> algorithm{"algorithm", Algorithm::Rays};
    Property<float> strength{"strength", 1};
    Property<ColorOrMap> radius{"radius", Rgb(10, 10, 10)};
    Property<float> radiusScale{"radiusScale", 1};
    Property<ExcludeMode> excludeMode{"excludeMode", ExcludeMode::None};
    Property<ExcludedNodes> excluded{"excluded"};
    Property<ColorOrMap> additionalInput{"additionalInput"};
    Property<float> additionalStrength{"additionalStrength", 1};
    Property<int> samples{"samples", 10};
    Property<bool> sameMaterialOnly{"sameMaterialOnly", false};
  } data;
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  void prepareForRendering() const override;

 private:
  struct Prepared {
    ColorOrMap::Evaluator radius, additional;
    float strength = 0, radiusScale = 0, additionalStrength = 0;
    ExcludeMode excludeMode = ExcludeMode::None;
    ExcludedNodes excluded;
    int samples = 0;
    bool sameMaterialOnly = false;
  };
  struct Edge {
    float distance;  // as a share of the reach; 1: none
    Dir normal;      // of the surface behind it
  };
  bool makesEdges(RayIntersection const&, bool isOwn) const;
  Edge findEdge(IShadeContext const&, Dir const& direction, float reach, Dir const& normal) const;
  Dir getMeanNormal(IShadeContext const&, Dir const& normal, float radius) const;
  mutable Prepared mPrepared;
};
}
