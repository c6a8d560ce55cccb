#pragma once

#include "tintora/IMap.h"

namespace Kestal {
// Draws the edges and corners of the polygons that a surface is made of. Off surfaces and where there is no world, as
// in a preview, there are none.
class WireframeMap : public EntityClass<WireframeMap, IMap> {
 public:
  enum class WidthSpace : int { World = 0, Pixels = 1 };
  struct Data : DataObject<Data> {
    Property<ColorOrMap> wireColor{"wireColor", Rgb(1, 1, 1)};
    Property<ColorOrMap> baseColor{"baseColor", Rgb(0.5f, 0.5f, 0.5f)};
    Property<ColorOrMap> vertexColor{"vertexColor", Rgb()};
    Property<WidthSpace> widthSpace{"widthSpace", WidthSpace::World};
    Property<bool> vertices{"vertices", false};
    Property<bool> edges{"edges", true};
    Property<bool> allEdges{"allEdges", false};   // also those that only divide a polygon into triangles
    Property<float> edgePixels{"edgePixels", 1};  // of the whole wire: each of the polygons beside it shows half
    Property<float> edgeWorld{"edgeWorld", 0.3f};
    Property<float> vertexPixels{"vertexPixels", 1};
    Property<float> vertexWorld{"vertexWorld", 0.3f};
    Property<float> roundness{"roundness", 0};  // bump across the wire; 1: like half a pipe
  } data;
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  void prepareForRendering() const override;

 private:
  struct Prepared {
    ColorOrMap::Evaluator wire, base, vertex;
    bool isInPixels = false, allEdges = false;
    float edgeWidth = 0, vertexWidth = 0;  // 0: none
    float roundness = 0;
  };
  struct Place {
    ColorOrMap::Evaluator const* color;
    Pos fromMiddle;  // of the wire; 1 at its border
  };
  Place getPlace(IShadeContext const&) const;
  mutable Prepared mPrepared;
};
}
