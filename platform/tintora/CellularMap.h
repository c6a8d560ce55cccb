/*
 * Declares a map that colours a cell pattern with three inputs. The properties in data hold the
 * settings; prepareForRendering() turns them into mPrepared, from which computeNoise() and the
 * evaluation methods read.
 */
#pragma once

#include "tintora/IMap.h"
#include "tintora/UvMapper.h"

namespace Kestal {
class CellularMap : public EntityClass<CellularMap, IMap> {
 public:
  KESTAL_MEMBER_ENUM(CellShape, int, CIRCULAR, CHIPS)
  struct Data : DataObject<Data> {
    Property<CellShape> shape{"shape", CellShape::CIRCULAR};
    Property<ColorOrMap> highColor{"highColor", Rgb(1, 1, 1)};
    Property<ColorOrMap> midColor{"midColor", Rgb(0.5f, 0.5f, 0.5f)};
    Property<ColorOrMap> lowColor{"lowColor", Rgb()};
    Property<EntityHolder<UvMapper>> uvMapper{"uvMapper"};
    // The range keeps size away from 0, since prepareForRendering() divides by it.
    Property<float> size{"size", 10, ClampToRange(0.1f, 50)};
  } data;
  CellularMap();
  float computeNoise(IShadeContext const&, MapCache*) const;  // 0..1
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  void prepareForRendering() const override;

 private:
  struct Prepared {
    ColorOrMap::Evaluator high, mid, low;
    EntityHolder<UvMapper> mapper;
    float scale = 1, first = 1, second = 1;  // 1 / size; weights of the two nearest points
  };
  // mutable because prepareForRendering() is const and fills it.
  mutable Prepared mPrepared;
};
}
