#pragma once

#include "materials/maps/AbstractCinemaMap.h"

namespace Kestal::Nubrix {

// Bends the surface as a texture of normals says, whatever space these were written in, and by an ordinary bump on top.
// The core's map of the same name knows only normals that lie along the surface.
class NormalMap : public EntityClass<NormalMap, AbstractCinemaMap> {
 public:
  struct NormalMapData {
    enum Space : int { Tangent = 0, Object = 1 };  // any other: world
    int space = Tangent;
    Float4 offset{{-1, -1, 0, 0}}, scale{{2, 2, 1, 0}};  // normal: colour x scale + offset
    bool swap = false;                                   // x and y
    ColorOrMap::Evaluator normals{ColorOrMap()};         // without a map only the bump counts
    ColorOrMap::Evaluator bump{ColorOrMap()};
    float bumpMultiplier = 1;
  };

  NormalMap() = default;
  NormalMap(MaterialPool& pool, NormalMapData const& data) : mPool(&pool), mData(data) {}
  // The texture as it is decoded: the colours that previews show.
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  void detachFromRenderContext(MaterialPool*) override;

 private:
  Dir decode(Rgb const&) const;
  Dir toWorld(Dir const& decoded, Dir const& normal, IShadeContext const&) const;

  MaterialPool* mPool = nullptr;
  NormalMapData mData;
};

}
