#pragma once

#include "tintora/IMap.h"
#include "tintora/ShadeContext.h"

namespace Kestal::Nubrix {

// light evaluated by the plug-in; called by many workers at once
class ILightShader : public Polymorphic {
 public:
  virtual BsdfComponents getIllumination(IShadeContext const& context, WideRGB& transport) const = 0;
  void setSource(OpaqueHandle const& source) { mSource = source; }
  OpaqueHandle const& getSource() const { return mSource; }

 protected:
  OpaqueHandle mSource = NO_SOURCE;
};
class IVolumeShader : public Polymorphic {
 public:
  // haze of the sky map's own parameters; null for another map
  static AutoPtr<IVolumeShader> createAtmosphericShader(EntityHolder<IMap> skyMap);
  virtual WideRGB evaluate(Pos const& from, Pos const& to, WideRGB& transmittance) const = 0;
};

}
