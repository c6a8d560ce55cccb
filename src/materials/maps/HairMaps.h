#pragma once

#include "nubrix/Forward.h"
#include "tintora/IMap.h"

// The host's hair material as the core's hair material asks for it, at a point of a strand.
namespace Kestal::Nubrix {

// The two lowest bits select the result: colours come as colour, the others as number.
enum class C4DHairMapType : uint8_t {
  Color = 0,
  Primary = 1,
  Secondary = 2,
  Transmission = 3,
  Highlight = 16,
  PrimaryGlossiness = 17,
  SecondaryGlossiness = 18
};

// A number at each point, which as a colour is grey.
template<class Own> class HairMap : public EntityClass<Own, IInternalMap> {
 public:
  RgbAlpha evalColorImpl(IShadeContext const& context, MapCache* cache) const override {
    float const number = this->evalMonoImpl(context, cache).value;
    return {Rgb(number, number, number), 1};
  }
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override { return {}; }
  void prepareForRendering() const override {}
};

class C4DHairEvaluationMap : public HairMap<C4DHairEvaluationMap> {
 public:
  C4DHairEvaluationMap() = default;
  C4DHairEvaluationMap(MaterialPool& pool, C4DHairMapType type) : mPool(&pool), mType(type) {}
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  static float calculateIor(float reflection, float backLight);

 private:
  Float4 evaluate(IShadeContext const&, MapCache*) const;

  MaterialPool* mPool = nullptr;
  C4DHairMapType mType{};
};

class C4DHairOpacityMap : public HairMap<C4DHairOpacityMap> {
 public:
  C4DHairOpacityMap() = default;
  explicit C4DHairOpacityMap(MaterialPool& pool) : mPool(&pool) {}
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;

 private:
  MaterialPool* mPool = nullptr;
};

class C4DHairIorMap : public HairMap<C4DHairIorMap> {
 public:
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
};

}
