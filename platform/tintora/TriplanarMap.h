#pragma once

#include "foundation/StaticArray.h"
#include "tintora/IMap.h"

namespace Kestal {
// position 7 of the group left out: nobody sets it
class TriplanarMap : public EntityClass<TriplanarMap, IMap> {
 public:
  enum class Axis : uint8_t { X, Y, Z, NegX };
  enum class Space : int { Local = 0, World = 1 };
  // u, v and projection axis per input; callers write (2, 1, 0), (0, 2, 1), (3, 1, 2)
  using Axes = StaticArray<StaticArray<Axis, 3>, 3>;
  struct Data : DataObject<Data> {
    Property<StaticArray<ColorOrMap, 3>> inputs{"inputs"};
    Property<Axes> projectedAxes{"projectedAxes"};
    Property<ColorOrMap> blend{"blend", Rgb(0.5f, 0.5f, 0.5f)};
    Property<bool> singleInput{"singleInput", true};  // input 0 for all axes
    Property<float> size{"size", 100};                // length
    Property<Dir> offset{"offset", Dir()};            // lengths
    Property<Dir> rotation{"rotation", Dir()};        // radians
    Property<Space> space{"space", Space::Local};
    Property<AffineTm> reference{"reference", AffineTm()};  // its inverse is applied in space 1
  } data;
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  void prepareForRendering() const override;
};
}
