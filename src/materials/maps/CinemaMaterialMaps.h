#pragma once

#include "materials/maps/AbstractCinemaMap.h"
#include "materials/utils/ChannelReader.h"

// What the host's standard material says of reflection and refraction, in the core's terms. Maps without textures
// answer the core that they are constants.
namespace Kestal::Nubrix {

namespace CinemaMaterial {
struct Layer;
}

// Another reading of one colour or texture. `Own` turns colours and numbers into what they mean.
template<class Own> class ReadingMap : public EntityClass<Own, IInternalMap> {
 public:
  ReadingMap() = default;
  explicit ReadingMap(ColorOrMap const& source) : mSource(source) {}
  Optional<OptimizedMap> tryToOptimize() const override {
    if (mSource.map) return {};
    Rgb const color = Own::readColor(mSource.constantColor.getRgb(), mSource.constantMono.value);
    return OptimizedMap{{color, 1}, {Own::readNumber(mSource.constantMono.value), 1}, {}};
  }
  RgbAlpha evalColorImpl(IShadeContext const& context, MapCache* cache) const override {
    Rgb const color = mSource.evalColor(context, cache).getRgb();
    return {Own::readColor(color, mSource.evalMono(context, cache).value), 1};
  }
  MonoAlpha evalMonoImpl(IShadeContext const& context, MapCache* cache) const override {
    return {Own::readNumber(mSource.evalMono(context, cache).value), 1};
  }
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override { return {}; }
  void prepareForRendering() const override {}

 private:
  ColorOrMap::Evaluator mSource;
};

// Refraction that the transparency stands for.
class RefractionMap : public ReadingMap<RefractionMap> {
 public:
  using ReadingMap::ReadingMap;
  static Rgb readColor(Rgb const&, float mono);
  static float readNumber(float number) { return number * number; }
};

// Glossiness of a reflectance layer, from its roughness.
class ReflectionGlossinessMap : public ReadingMap<ReflectionGlossinessMap> {
 public:
  using ReadingMap::ReadingMap;
  static MaterialMapSlot makeColorOrMap(CinemaMaterial::Layer const&, ChannelReader const&);
  static Rgb readColor(Rgb const&, float mono);
  static float readNumber(float roughness);
};

// The core's anisotropy of a reflectance layer.
class ReflectionAnisotropyMap : public ReadingMap<ReflectionAnisotropyMap> {
 public:
  using ReadingMap::ReadingMap;
  static MaterialMapSlot makeColorOrMap(CinemaMaterial::Layer const&, ChannelReader const&);
  static Rgb readColor(Rgb const&, float mono);
  static float readNumber(float anisotropy);
};

// Colour of a reflectance layer: its own or the colour channel's, masked, as strong as the stronger of two strengths.
class ReflectionColorMap : public EntityClass<ReflectionColorMap, IInternalMap> {
 public:
  ReflectionColorMap() = default;
  ReflectionColorMap(ColorOrMap const& color, ColorOrMap const& mask, ColorOrMap const& strength1,
                     ColorOrMap const& strength2)
      : mColor(color), mMask(mask), mStrength1(strength1), mStrength2(strength2), mBrightness(1) {}
  static MaterialMapSlot makeColorOrMap(CinemaMaterial::Layer const&, ChannelReader const&);
  void setBaseColor(ColorOrMap const& color) { mBaseColor = ColorOrMap::Evaluator(color); }
  void setReflectionBrightness(float brightness) { mBrightness = brightness; }

  Optional<OptimizedMap> tryToOptimize() const override;
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override { return {0, 1}; }
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override { return {}; }
  void prepareForRendering() const override {}

 private:
  template<class GetColor, class GetNumber> Rgb combine(GetColor, GetNumber) const;

  ColorOrMap::Evaluator mColor, mMask, mStrength1, mStrength2;
  Optional<ColorOrMap::Evaluator> mBaseColor;
  float mBrightness = 0;
};

// A reflection that lies over other layers. As a number, the share of the light that it takes from them; as a colour,
// the tint that it gives that light.
class ReflectionCoverMap : public EntityClass<ReflectionCoverMap, IInternalMap> {
 public:
  ReflectionCoverMap() = default;
  ReflectionCoverMap(MaterialMapSlot const& color, MaterialMapSlot const& ior) : mColor(color), mIor(ior) {
    mColor.foldConstantMap();
  }
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override { return {}; }
  void prepareForRendering() const override {}

 private:
  MaterialMapSlot::Evaluator mColor, mIor;
};

}
