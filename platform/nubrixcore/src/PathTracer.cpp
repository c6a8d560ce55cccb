#include "nubrixcore/src/PathTracer.h"

#include "nubrixcore/src/CutOuts.h"

namespace Kestal::Nubrix {
namespace {

Rgb const WHITE(1, 1, 1);

}

PathTracer::PathTracer(Integrator::State const& state, CameraSample const& camera, Sampler& sampler,
                       SampleResult& result)
    : mState(state),
      mScene(state.scene),
      mSettings(state.scene.settings),
      mCamera(camera),
      mSampler(sampler),
      mResult(result),
      mMedia(state.cameraMedia),
      mRay(camera.ray),
      mBranches(state.branches && sampler.getIndex() > 0) {}

void PathTracer::run() {
  mResult.radiance = {};
  mResult.albedo = WHITE;  // as long as nothing but the sky is there
  mResult.normal = {};
  mResult.masked = false;
  mResult.rays = 0;
  if (!mState.elements.isEmpty()) mState.elements.begin(mResult.elements);
  while (step()) {}
  mResult.alpha = mBranchAlpha + mAlpha * mShare;
  if (mNotes) finishNotes();
  if (!mState.elements.isEmpty()) {
    divideReflected();
    mState.elements.finish(mParts, mResult.radiance, mResult.alpha, mResult.elements);
  }
}

bool PathTracer::step() {
  // Find the next surface.
  Hit hit;
  ++mResult.rays;
  CutOutHoles holes(mScene, mCamera, mRay, mType, mDepth, mSampler);
  if (!mIsCaptured && !mState.elements.isEmpty()) holes.showFirstSurface();
  bool const seesHoles = mDepth > 0 || !mScene.mask;  // the mask asks for objects, with their holes
  bool isHit = mScene.geometry.trace(mRay, hit, RayMask::All, seesHoles ? &holes : nullptr);

  // Light changes on the way; it may turn aside before the surface.
  if (!mMedia.isEmpty() && !passMedium(isHit ? hit.distance - mRay.minDistance : FAR)) {
    if (std::exchange(mIsSeenThrough, false)) mAlpha = 1;
    return !isBlack(mThroughput);
  }
  if (isHit && mScene.atmosphere) {
    WideRGB passed;
    Rgb haze = wideToLight(mScene.atmosphere->evaluate(mRay.origin, hit.position, passed));
    if (!mIsGlance) add(mThroughput * haze, 0, mDepth ? mParts.volumeIndirect : mParts.volumeDirect, mRoughDepth > 1);
    mThroughput = mThroughput * Rgb(passed.v[0], passed.v[1], passed.v[2]);
  }
  if (!isHit) {
    if (mCaught)
      showCaught();
    else
      addBackground();
    return false;
  }

  // The mask leaves whole pixels out.
  SceneInstance const& instance = mScene.instances[hit.instance];
  if (mDepth == 0 && mScene.mask && !mScene.mask->accepts(instance.source.pointer)) {
    mResult.masked = true;
    return false;
  }

  // Some materials let this kind of ray pass.
  CompiledMaterial const* material = instance.getMaterial(hit.material).forRay[int(mType)];
  if (!material) {
    mRay.minDistance = hit.distance + hit.epsilon;
    return ++mPassedLayers <= mSettings.maxTransparencyDepth;
  }
  return shadeSurface(hit, *material, holes.getOpacity(hit));
}

// ---- surfaces ----

bool PathTracer::shadeSurface(Hit& hit, CompiledMaterial const& material, Optional<float> knownOpacity) {
  MaterialPoint point{hit, -mRay.direction, hit.backside ? -hit.normal : hit.normal, mType};
  if (mIsAfterDiffuse) point.leastAlpha = mSettings.roughenAfterDiffuse * mSettings.roughenAfterDiffuse;
  // A blurred view of a sharp highlight is noise for long: without caustics it is no sharper than the view.
  if (!mSettings.caustics) point.leastGlossyAlpha = std::min(mSpread, 0.3f);

  // Only maps and light shaders need the context; many materials have neither.
  MapCache cache;
  alignas(ShadeContext) unsigned char room[sizeof(ShadeContext)];
  ShadeContext* context = nullptr;
  mMaterial = &material;
  mPoint = &point;
  if (material.usesMaps || !mScene.lightShaders.empty()) {
    context = new (room) ShadeContext(mScene, mCamera, mRay, hit, mType, mDepth, mSampler);
    context->setServices(this);
    context->setWeight({{mThroughput.r, mThroughput.g, mThroughput.b, 1}});
    // Light that rough surfaces have spread brings no details of textures.
    constexpr float WIDENING = 0.1f;
    if (mRoughDepth > 0) context->setWidth(hit.distance * mSpread * WIDENING);
    point.context = context;
    point.cache = &cache;
  }

  // Where colours bend differently, the path keeps one of them.
  if (material.splitsLight && mWavelength < 0) {
    mWavelength = std::min(int(mSampler.next() * 3), 2);
    float const kept[3] = {float(mWavelength == 0), float(mWavelength == 1), float(mWavelength == 2)};
    mThroughput = mThroughput * Rgb(kept[0], kept[1], kept[2]) * 3;
  }
  point.wavelength = std::max(mWavelength, 0);
  // Light bends where it enters solid glass. From inside it would be mirrored for good where shadow rays get out.
  bool const entersGlass = material.hasSolidGlass && !hit.backside;
  // Paths that end before they are out again go straight on, as samples do, and meet what those leave to them.
  if (entersGlass && mSawThroughGlass) mSeeksOnlyLights |= mDepth - mVolumeDepth + 1 >= mSettings.maxRayDepth;
  bool const goesStraight = mSeeksOnlyLights && !mIsGlance, isBent = !goesStraight && (mIsLightKnown || entersGlass);
  point.passesStraight = mSawThroughGlass && material.hasStraightGlass && !isBent;

  // What glows shows by its opacity, what lights shines in full; then the ray may pass.
  float opacity = material.isOpaque ? 1 : knownOpacity ? *knownOpacity : material.getOpacity(point);
  if (mCaught && material.emission && material.emission->lightsOthers) {
    showCaught();  // reflections of lamps are on the photograph already
    return false;
  }
  if (material.emission) addEmission(hit, point, material, opacity);
  if (opacity <= 0 || (opacity < 1 && mSampler.next() >= opacity)) return passThrough(hit, point, material);
  if (mDepth == 1 && mDensity > 0 && !mStartsInMedium && !mIsGlance && !mState.elements.isEmpty())
    noteBlockedSky(material);
  if (mSeeksOnlyLights) {
    if (!point.passesStraight) return false;
    mIsLightKnown |= entersGlass;
    mThroughput = mThroughput * material.getGlassTransmission(point);
    return !isBlack(mThroughput) && goStraightOn(hit, point, material);
  }

  Bsdf bsdf;
  bsdf.begin(point.outgoing, hit.backside ? -hit.geometryNormal : hit.geometryNormal);
  material.addLobes(point, 1, bsdf);
  bsdf.finish();
  if (!hit.backside && bsdf.isOpaque()) bsdf.setHorizon(hit.normal);
  bsdf.setGuide(mState.guide.find(hit.position, point.normal));
  if (mGuideShare > 0) describeForDenoiser(point, bsdf);
  if (!mSettings.lightCalculation) {
    showFlat(hit, point, bsdf);
    return false;
  }

  Vertex vertex{hit.position, mScene.instances[hit.instance].source, &hit, &bsdf};
  vertex.ignoresRefraction = mSawThroughGlass && material.hasStraightGlass;
  vertex.isSolidGlass = material.hasSolidGlass;
  vertex.ignoresLamps = hidesLamps(point, bsdf);
  if (material.isCatcher || mCaught) {
    if (Optional<bool> const goesOn = shadeCatcher(vertex, point, material, context)) return *goesOn;
  }
  if (mayGlance()) bsdf.addGlances();
  Branching const branching = getBranching(bsdf);
  if (branching == Branching::Rough) mRaysOn = getRoughWays();
  gatherLight(vertex, context);
  Departure const departure{hit, point, material, bsdf, vertex};
  if (branching == Branching::Rough) return leaveRough(departure);
  if (branching == Branching::Glass) return leaveGlass(departure);
  return leaveSurface(departure, mSampler.next3());
}

// Sharp highlights of lamps that light up diffuse surfaces are caustics; the even light of the sky is none.
bool PathTracer::hidesLamps(MaterialPoint const& point, Bsdf const& bsdf) const {
  if (mSettings.caustics || mSpread < 1) return false;
  for (int i = 0; i < bsdf.getLobeCount(); ++i)
    if (bsdf.getLobe(i).kind == Lobe::Kind::Glossy && bsdf.getLobe(i).alphaX <= point.leastGlossyAlpha) return true;
  return false;
}

// The ray goes on as if the surface were not there.
bool PathTracer::passThrough(Hit const& hit, MaterialPoint const& point, CompiledMaterial const& material) {
  bool showsWhatIsBehind = material.propagation == RenderElementPropagation::All ||
                           material.propagation == RenderElementPropagation::Opacity;
  if (!mIsCaptured && !showsWhatIsBehind) {
    Bsdf bsdf;
    bsdf.begin(point.outgoing, point.normal);
    captureSurface(hit, point, material, bsdf);
  }
  return goStraightOn(hit, point, material);
}
bool PathTracer::goStraightOn(Hit const& hit, MaterialPoint const& point, CompiledMaterial const& material) {
  crossSurface(hit, point, material, mRay.direction);
  mRay.minDistance = hit.distance + hit.epsilon;
  return ++mPassedLayers <= mSettings.maxTransparencyDepth;
}

bool PathTracer::leaveSurface(Departure const& departure, Pos const& numbers) {
  auto const& [hit, point, material, bsdf, vertex] = departure;
  // Choose where the light comes from.
  if (!mIsGlance) glance(departure, numbers);
  BsdfSample sample = bsdf.sample(numbers.z, {numbers.x, numbers.y});

  // Guides and geometry elements describe this surface, or what glass and mirrors show.
  using Propagation = RenderElementPropagation;
  bool isRefracted = sample.isMirror && sample.component == BsdfComp::refract;
  bool isReflected = sample.isMirror && sample.component == BsdfComp::reflect;
  bool goesOn =
      (isRefracted && (material.propagation == Propagation::All || material.propagation == Propagation::Refraction)) ||
      (isReflected && material.propagation == Propagation::Reflection);
  if (!mIsCaptured && !goesOn) captureSurface(hit, point, material, bsdf);

  // Coverage: only what is seen through refraction may stay transparent.
  bool staysTransparent = sample.component == BsdfComp::refract && material.alpha != AlphaInteraction::Full;
  if (mIsSeenThrough && material.alpha == AlphaInteraction::Ignored) staysTransparent = true;
  if (mIsSeenThrough && !staysTransparent) {
    mIsSeenThrough = false;
    mAlpha = 1;
  }

  // Panes change no direction: behind them the last ray meets what it would meet without.
  if (point.passesStraight && sample.component == BsdfComp::refract) {
    mThroughput = mThroughput * sample.weight;
    return !isBlack(mThroughput) && goStraightOn(hit, point, material);
  }

  // Where the path ends, its last ray may still meet the lights that samples asked for.
  bool isDiffuse = sample.component == BsdfComp::diffuse || sample.component == BsdfComp::translucency;
  mSeeksOnlyLights |= mDepth - mVolumeDepth >= mSettings.maxRayDepth;
  mSeeksOnlyLights |= isDiffuse && (!mSettings.indirectLight || (!mSettings.fullIndirectDepth && mIsAfterDiffuse));
  if (isBlack(sample.weight) || (mSeeksOnlyLights && !mIsGlance && (sample.isMirror || sample.subsurface)))
    return false;
  if (mDepth == 0 && !mState.elements.isEmpty()) noteFirstShares(bsdf, sample);
  mThroughput = mThroughput * sample.weight;
  if (sample.subsurface) {
    mRaysOn = 1;
    return leaveSubsurface(hit, sample);
  }
  if (mNotes && sample.component == BsdfComp::diffuse) beginLesson(hit, point, sample.direction);

  // Remember what the lights met next have to know.
  mDensity = sample.density * float(std::exchange(mRaysOn, 1));
  mLightShare = sample.lightShare;
  if (!sample.isMirror) {
    mLightSamples = getLightSamples();
    ++mRoughDepth;
    mSpread = std::max(mSpread, sample.spread);
    mOrigin = hit.position;
    mUp = vertex.getUp();
    mReceiver = vertex.receiver;
    mIsAfterDiffuse = isDiffuse;
    mSawThroughGlass |= isDiffuse || !vertex.isInGlass(sample.direction);
    mIsLightKnown &= !isDiffuse && vertex.isInGlass(sample.direction);
    mAreLampsHidden = vertex.ignoresLamps && sample.component == BsdfComp::reflect;
  }
  mIsMirrored = sample.isMirror && (mIsMirrored || (sample.component == BsdfComp::reflect && !mIsLightKnown));
  if (vertex.ignoresRefraction && sample.component == BsdfComp::refract) mIsLightKnown = true;
  mType = sample.component == BsdfComp::reflect   ? RayType::reflected
          : sample.component == BsdfComp::refract ? RayType::refracted
                                                  : RayType::normal;
  crossSurface(hit, point, material, sample.direction);
  goOn(hit.getOrigin(sample.direction), sample.direction);
  return mIsGlance ? mState.lights.isAhead(mRay.origin, mRay.direction) : survives();
}

void PathTracer::goOn(Pos const& origin, Dir const& direction) {
  mRay.origin = origin;
  mRay.direction = direction;
  mRay.minDistance = 0;
  mRay.maxDistance = Ray::infinity;
  ++mDepth;
}

// Weak paths end by chance, the others carry their light. The fourth root lets most of them go on: what the others must
// carry is noise that costs more time than their rays.
bool PathTracer::survives() {
  if (mDepth < mSettings.rouletteStart) return true;
  float chance = std::min(std::sqrt(std::sqrt(MapMath::largest(mThroughput) / mShare)), 0.95f);
  if (mSampler.next() >= chance) return false;
  mThroughput = mThroughput * (1 / chance);
  return true;
}

void PathTracer::crossSurface(Hit const& hit, MaterialPoint const& point, CompiledMaterial const& material,
                              Dir const& direction) {
  if (!material.medium) return;
  float before = dot(mRay.direction, hit.geometryNormal), after = dot(direction, hit.geometryNormal);
  if (before * after <= 0) return;  // reflected
  if (after > 0)
    mMedia.leave(hit.instance);
  else if (!mMedia.contains(hit.instance))
    mMedia.enter(hit.instance, *material.medium, point);
}

void PathTracer::showFlat(Hit const& hit, MaterialPoint const& point, Bsdf const& bsdf) {
  if (!mIsCaptured) captureSurface(hit, point, *mMaterial, bsdf);
  Rgb color = mMaterial->getSourceColor(point, BsdfComp::diffuse);
  mAlpha = 1;
  add(mThroughput * color * std::abs(dot(point.normal, point.outgoing)), 0, mParts.direct[0], false);
}

void PathTracer::captureSurface(Hit const& hit, MaterialPoint const& point, CompiledMaterial const& material,
                                Bsdf const& bsdf) {
  mIsCaptured = true;
  if (mState.elements.isEmpty()) return;
  mState.elements.writeSurface({mScene, mCamera, mRay, hit, material, point, bsdf, mSampler, mType, mDepth},
                               mResult.elements);
}

// Mirrors and clear glass by what they show, too: textures and edges stay sharp there. The sky is white. Normals are
// those of the relief, as its light follows them.
void PathTracer::describeForDenoiser(MaterialPoint const& point, Bsdf const& bsdf) {
  Dir normal = bsdf.isEmpty() ? point.normal : Dir{};
  for (int i = 0; i < bsdf.getLobeCount(); ++i) normal = normal + bsdf.getLobe(i).normal * bsdf.getLobe(i).pick;
  mResult.normal = mResult.normal + normal * mGuideShare;
  mGuideShare = bsdf.isEmpty() || !bsdf.hasOnlyMirrors() ? 0 : mGuideShare / 2;
  if (mGuideShare > 0) return;
  Rgb const color = mThroughput * (1 / mShare) * (bsdf.isEmpty() ? WHITE : bsdf.getAlbedo());
  mResult.albedo = {std::min(color.r, 1.f), std::min(color.g, 1.f), std::min(color.b, 1.f)};
}

// A direction may be due to several components: a white highlight on blue paint leaves the paint's own light blue.
void PathTracer::noteFirstShares(Bsdf const& bsdf, BsdfSample const& sample) {
  BsdfValue const value = sample.density > 0 ? bsdf.evaluate(sample.direction) : BsdfValue();
  Rgb const sum = value.getSum();
  for (int c = 0; c < 4; ++c) {
    float const ofMirror = c == int(sample.component) ? 1 : 0;  // which has no values
    auto const divide = [&](float part, float whole) { return whole > 0 ? part / whole : ofMirror; };
    Rgb const& part = value.component[c];
    mFirstShares[c] = {divide(part.r, sum.r), divide(part.g, sum.g), divide(part.b, sum.b)};
  }
}

// What came by way of the first surface belongs to the components that sent it on.
void PathTracer::divideReflected() {
  for (int c = 0; c < 4; ++c) {
    mParts.direct[c] = mParts.direct[c] + mReflectedDirect * mFirstShares[c];
    mParts.indirect[c] = mParts.indirect[c] + mReflectedIndirect * mFirstShares[c];
  }
}

}
