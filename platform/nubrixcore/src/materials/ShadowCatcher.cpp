/*
 * Compiles the settings of a surface that catches shadows and gives it two layers: an optional
 * reflection and a diffuse lobe below it. The constructor also copies the modes and limits the
 * strength to 0 to 1.
 */
#include "nubrixcore/src/materials/ShadowCatcher.h"

namespace Kestal::Nubrix {

ShadowCatcher::ShadowCatcher(ShadowCatcherMtlData const& data)
    : SurfaceMaterial(data.common.get()),
      shading(data.shadingMode.get()),
      projection(data.projectMode.get()),
      receivesIndirectLight(data.boolOption.get()),
      strength(std::clamp(data.floatOption.get(), 0.f, 1.f)),
      hasEnvironment(data.overrideEnvironment.get()),
      mBackdrop(slot(data.projectionMap.get())),
      mEnvironment(slot(data.environmentMap.get())),
      mReflection(slot(data.reflectionColor.get())),
      mIor(slot(data.reflectionIor.get())),
      mGlossiness(slot(data.reflectionValue.get())),
      mBump(bump(data.bump.get())) {
  isCatcher = true;
}

void ShadowCatcher::addLobes(MaterialPoint const& point, float weight, Rgb const& color, Bsdf& bsdf) const {
  Dir const matt = mBump.getNormal(point), normal = bsdf.getUsableNormal(matt);
  float rest = weight;
  // The reflection takes its part first and returns what is left. Black reflection is skipped, so
  // the diffuse lobe keeps the full weight. Glossiness is turned into roughness: 0.8 becomes 0.2.
  if (!mReflection.isZero())
    rest = addDielectric(bsdf, point, mReflection.getColor(point), weight, normal,
                         getAlpha(1 - mGlossiness.getNumber(point), point), std::max(mIor.getNumber(point), 0.01f));
  bsdf.add(Lobe::Kind::Diffuse, BsdfComp::diffuse, color * rest, matt);
}

AutoPtr<CompiledMaterial> compileShadowCatcher(ShadowCatcherMtlData const& data) {
  return AutoPtr<CompiledMaterial>(new ShadowCatcher(data));
}

}
