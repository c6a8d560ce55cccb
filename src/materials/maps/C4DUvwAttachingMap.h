#pragma once

#include "materials/maps/AbstractCinemaMap.h"
#include "materials/shaders/MultiShader.h"
#include "tintora/OverridableShadeContext.h"

namespace Kestal::Nubrix {

// A shade point with other texture coordinates.
class C4DUvwShadeContext : public OverridableShadeContext {
 public:
  C4DUvwShadeContext(IShadeContext const& wrapped, Pos const& uvw) : OverridableShadeContext(wrapped), mUvw(uvw) {}
  Pos getUvw(int) const override { return mUvw; }
  int getMaterialGBufferId() const override { return MultiShader::getOriginalGBufferId(*mWrapped); }

 private:
  Pos mUvw;
};

// Evaluates a core map with the texture coordinates that the host's mapping gives at the point.
class C4DUvwAttachingMap : public EntityClass<C4DUvwAttachingMap, AbstractCinemaMap> {
 public:
  C4DUvwAttachingMap() = default;
  C4DUvwAttachingMap(MaterialPool&, EntityHolder<IMap> const& inner);
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;

 private:
  template<class Evaluate> auto evaluate(IShadeContext const&, Evaluate) const;

  ColorOrMap::Evaluator mInner;
  MaterialPool* mPool = nullptr;
};

}
