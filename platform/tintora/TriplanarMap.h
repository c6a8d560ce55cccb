#pragma once

#include "foundation/StaticArray.h"
#include "tintora/IMap.h"

namespace Kestal {
// Projects its inputs onto a surface along three axes, each onto what faces it, and blends them in between. Off
// surfaces, which face nothing, it is the first input as it is.
class TriplanarMap : public EntityClass<TriplanarMap, IMap> {
 public:
  enum class Axis : uint8_t { X, Y, Z, NegX };
  enum class Space : int { Local = 0, World = 1 };
  // For each input the axes of u, of the image's upright, and of the projection, as seen from the projection's end;
  // from the other end u runs the other way, so that no image is mirrored. Callers write (2, 1, 0), (0, 2, 1), (3, 1,
  // 2).
  using Axes = StaticArray<StaticArray<Axis, 3>, 3>;
  struct Data : DataObject<Data> {
    Property<StaticArray<ColorOrMap, 3>> inputs{"inputs"};
    Property<Axes> projectedAxes{"projectedAxes"};
    Property<ColorOrMap> blend{"blend", Rgb(0.5f, 0.5f, 0.5f)};  // 0: sharp borders, 1: as wide as can be
    Property<bool> singleInput{"singleInput", true};             // input 0 for all axes
    Property<float> size{"size", 100};                           // length that a texture covers
    Property<Dir> offset{"offset", Dir()};                       // lengths
    Property<Dir> rotation{"rotation", Dir()};                   // heading, pitch and bank in radians
    Property<Space> space{"space", Space::Local};
    Property<AffineTm> reference{"reference", AffineTm()};  // its inverse is applied in space 1
  } data;
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  void prepareForRendering() const override;

 private:
  struct Prepared {
    StaticArray<ColorOrMap::Evaluator, 3> inputs;
    Axes axes;
    ColorOrMap::Evaluator blend;
    Space space = Space::Local;
    AffineTm toTexture, fromTexture;  // from the space to the texture's lengths over its size, and back
  };
  struct Surface;
  template<class Value> using Query = Value (ColorOrMap::Evaluator::*)(IShadeContext const&, MapCache*) const;
  template<class Value> Value blendInputs(IShadeContext const&, MapCache*, Query<Value>) const;
  mutable Prepared mPrepared;
};
}
