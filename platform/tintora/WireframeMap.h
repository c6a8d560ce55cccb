#pragma once

#include "tintora/IMap.h"

namespace Kestal {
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
    Property<bool> allEdges{"allEdges", false};  // also edges inside quadrangles
    Property<float> edgePixels{"edgePixels", 1};
    Property<float> edgeWorld{"edgeWorld", 0.3f};
    Property<float> vertexPixels{"vertexPixels", 1};
    Property<float> vertexWorld{"vertexWorld", 0.3f};
    Property<float> roundness{"roundness", 0};  // bump across the wire
  } data;
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  void prepareForRendering() const override;
};
}
