#pragma once

#include "kestal/NodeHandles.h"
#include "tintora/IMap.h"

namespace Kestal {
// Blends two colours by how much of the world close by covers the point. Off surfaces and where there is no world, as
// in a preview, nothing does.
class AoMap : public EntityClass<AoMap, IMap> {
 public:
  enum class NormalMode : int { Outside, Inside, Both };  // the side of the surface that is looked from
  // What covers the point: all but the list, the object itself, or all others.
  enum class ExcludeMode : int { List = 0, SameObject = 1, OtherObjects = 2 };
  struct Data : DataObject<Data> {
    Property<ColorOrMap> occludedColor{"occludedColor", Rgb()};
    Property<ColorOrMap> unoccludedColor{"unoccludedColor", Rgb(1, 1, 1)};
    Property<int> samples{"samples", 50};    // in 50 passes; a map that is shown on its own takes all at once
    Property<float> falloff{"falloff", 1};   // 0: what is far away covers as much as what is near
    Property<float> spread{"spread", 0.8f};  // 1: all that the surface sees, 0: only what is straight above it
    Property<NormalMode> normalMode{"normalMode", NormalMode::Outside};
    Property<Dir> direction{"direction", Dir()};  // bias added to the normal
    Property<float> maxDistance{"maxDistance", 100};
    Property<ColorOrMap> distanceMap{"distanceMap", Rgb(1, 1, 1)};  // multiplies the distance
    Property<ExcludeMode> excludeMode{"excludeMode", ExcludeMode::List};
    Property<ExcludedNodes> excluded{"excluded"};
  } data;
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  void prepareForRendering() const override;

 private:
  struct Prepared {
    ColorOrMap::Evaluator occluded, unoccluded, distance;
    int samples = 0;
    float falloff = 0, spread = 0, maxDistance = 0;
    NormalMode normalMode = NormalMode::Outside;
    Dir direction;
    ExcludeMode excludeMode = ExcludeMode::List;
    ExcludedNodes excluded;
  };
  float getOcclusion(IShadeContext const&, MapCache*) const;  // 0 … 1
  float castRays(IShadeContext const&, float reach) const;
  mutable Prepared mPrepared;
};
}
