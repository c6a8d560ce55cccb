#pragma once

#include "materials/maps/AbstractCinemaMap.h"
#include "materials/shaders/MultiShader.h"
#include "tintora/UvwShadeContext.h"

namespace Kestal::Nubrix {

// A shade point with the texture coordinates of the host's mapping.
class C4DUvwShadeContext : public UvwShadeContext {
 public:
  using UvwShadeContext::UvwShadeContext;
  int getMaterialGBufferId() const override { return MultiShader::getOriginalGBufferId(*mWrapped); }
};

// Evaluates a core map with the texture coordinates that the host's mapping gives at the point.
class C4DUvwAttachingMap : public EntityClass<C4DUvwAttachingMap, AbstractCinemaMap> {
 public:
  C4DUvwAttachingMap() = default;
  C4DUvwAttachingMap(MaterialPool&, EntityHolder<IMap> const& inner);
  // The map bound to the host's mapping; the map as it is for pools that know no host.
  static EntityHolder<IMap> attach(MaterialPool&, EntityHolder<IMap> const&);
  RgbAlpha evalColorImpl(IShadeContext const&, MapCache*) const override;
  MonoAlpha evalMonoImpl(IShadeContext const&, MapCache*) const override;
  Dir evalBumpImpl(IShadeContext const&, MapCache*) const override;

 private:
  template<class Evaluate> auto evaluate(IShadeContext const&, bool needsTangents, Evaluate) const;

  ColorOrMap::Evaluator mInner;
  MaterialPool* mPool = nullptr;
};

}
