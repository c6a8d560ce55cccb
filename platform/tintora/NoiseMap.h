/*
 * Declares a procedural noise map between two colours or maps. Its pattern comes from the mapped
 * position and its own settings, while the two inputs are evaluated at the shaded point as usual.
 * Shading reads Prepared, not Data.
 */
#pragma once

#include "tintora/IMap.h"
#include "tintora/UvMapper.h"

namespace Kestal {
class NoiseMap : public EntityClass<NoiseMap, IMap> {
 public:
  KESTAL_MEMBER_ENUM(Type, int, REGULAR, FRACTAL)
  struct Data : DataObject<Data> {
    Property<EntityHolder<UvMapper>> uvMapper{"uvMapper"};
    Property<ColorOrMap> color1{"color1", Rgb()};
    Property<ColorOrMap> color2{"color2", Rgb(1, 1, 1)};
    Property<Type> type{"type", Type::REGULAR};
    // Edge of one noise cell at the first level, in the mapper's units: larger values give a
    // coarser pattern.
    Property<float> size{"size", 15};
    // Need not be whole, and counts for FRACTAL only.
    Property<float> levels{"levels", 6, ClampToRange(1, 20)};
    Property<float> minThreshold{"minThreshold", 0, ClampToRange(0, 1)};
    Property<float> maxThreshold{"maxThreshold", 1, ClampToRange(0, 1)};
  } data;
  NoiseMap();
  float computeNoise(IShadeContext const&, MapCache*) const;  // 0..1
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;
  void prepareForRendering() const override;

 private:
  struct Prepared {
    ColorOrMap::Evaluator color1, color2;
    // Shared with the property when that is set, otherwise a default made during preparation.
    EntityHolder<UvMapper> mapper;
    float size = 15, levels = 1, low = 0, high = 1;
  };
  // The weight of color2: 0 at the low threshold, 1 at full width above it.
  float getBlend(IShadeContext const&, MapCache*) const;
  mutable Prepared mPrepared;
};
}
