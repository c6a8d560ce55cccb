#pragma once

#include <optional>

#include "nubrixcore/src/paths/ShadowRays.h"

namespace Kestal::Nubrix {

struct Surface;

// A place of the path as maps and light shaders see it, with the answers that only the path has.
class ShaderView final : private IPathServices {
 public:
  template<class Place>  // a hit, or the type of what the ray has met instead
  ShaderView(ShadowRays const& shadowRays, Path const& path, Ray const& ray, Place const& place,
             Surface const* surface = nullptr)
      : context(shadowRays.getContext(ray, place, path.type, path.depth)),
        mShadowRays(shadowRays),
        mPath(path),
        mSurface(surface) {
    context.setServices(this);
  }
  ShadeContext context;
  Vertex const* vertex = nullptr;        // while light shaders run
  bool ignoresShadows = false;           // they ask for the light without other objects
  mutable bool isShadowInGlass = false;  // the last one sent its shadow ray through the vertex's glass from inside

 private:
  BsdfComponents forwardBsdfCos(Dir const& towardsLight) const override;
  Float4 getShadowTransmission(Pos const& from, Pos const& to, float time, bool castersOnly) const override;
  float getRefractionIor() const override;

  ShadowRays const& mShadowRays;
  Path const& mPath;
  Surface const* mSurface;
};

// A surface that the path has met, with its material as this ray sees it. Stays where it was made.
struct Surface : Noncopyable {
  Surface(ShadowRays const&, Path const&, Hit const&, CompiledMaterial const&);
  ShaderView* getView() { return view ? &*view : nullptr; }
  Hit const& hit;
  CompiledMaterial const& material;
  MaterialPoint point;
  MapCache cache;
  std::optional<ShaderView> view;  // only maps and light shaders need it; many materials have neither
};

}
