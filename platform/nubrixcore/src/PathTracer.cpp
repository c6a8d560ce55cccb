#include "nubrixcore/src/PathTracer.h"

#include <optional>

#include "nubrixcore/src/CutOuts.h"

namespace Kestal::Nubrix {
namespace {

constexpr float FAR = 1e10f;  // stands for no end where lengths are multiplied
constexpr int BRANCHES = 2;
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
  if (mLessons) finishLessons();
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
    add(mThroughput * haze, 0, mDepth ? mParts.volumeIndirect : mParts.volumeDirect, mRoughDepth > 1);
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
  std::optional<MapCache> cache;  // ours would clear its room for every surface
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
    cache.emplace();
    point.context = context;
    point.cache = &*cache;
  }

  // Where colours bend differently, the path keeps one of them.
  if (material.splitsLight && mWavelength < 0) {
    mWavelength = std::min(int(mSampler.next() * 3), 2);
    float const kept[3] = {float(mWavelength == 0), float(mWavelength == 1), float(mWavelength == 2)};
    mThroughput = mThroughput * Rgb(kept[0], kept[1], kept[2]) * 3;
  }
  point.wavelength = std::max(mWavelength, 0);
  // Light bends where it enters solid glass. From inside it would be mirrored for good where shadow rays get out.
  bool isBent = mIsLightKnown || (material.hasSolidGlass && !hit.backside);
  point.passesStraight = mSawThroughGlass && material.hasStraightGlass && !isBent;

  // What glows shows by its opacity, what lights shines in full; then the ray may pass.
  float opacity = material.isOpaque ? 1 : knownOpacity ? *knownOpacity : material.getOpacity(point);
  if (mCaught && material.emission && material.emission->lightsOthers) {
    showCaught();  // reflections of lamps are on the photograph already
    return false;
  }
  if (material.emission) addEmission(hit, point, material, opacity);
  if (opacity <= 0 || (opacity < 1 && mSampler.next() >= opacity)) return passThrough(hit, point, material);
  if (mDepth == 1 && mDensity > 0 && !mStartsInMedium && !mState.elements.isEmpty()) noteBlockedSky(material);
  if (mSeeksOnlyLights) return false;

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
  bool const branches = branchesAt(bsdf);
  if (branches && !bsdf.hasMirrors()) mRaysOn = BRANCHES;
  gatherLight(vertex, context);
  Departure const departure{hit, point, material, bsdf, vertex};
  if (!branches) return leaveSurface(departure, mSampler.next3());
  return bsdf.hasMirrors() ? leaveGlass(departure) : leaveTwice(departure);
}

// Does the path go on in two ways? Only near the camera, and not where its own look is noisy. In daylight little light
// comes from other surfaces.
bool PathTracer::branchesAt(Bsdf const& bsdf) const {
  constexpr int GLASS_DEPTH = 3;       // into a thing, out of it, and once mirrored inside
  constexpr float LEAST_SHARE = 0.3f;  // weaker ways are not worth another
  if (!mBranches || mRoughDepth > 0 || mVolumeDepth > 0 || mLessons || mCaught || bsdf.isEmpty()) return false;
  if (!bsdf.hasMirrors()) return mShare > LEAST_SHARE && bsdf.isOpaque() && !mState.lights.hasFarLights();
  return bsdf.hasOnlyMirrors() && bsdf.getLobeCount() == 2 && mDepth < GLASS_DEPTH && !mState.elements.hasRawLight();
}

// Most noise comes with the light that surfaces send each other. The first rough surface asks for it twice, which takes
// less time than another look from the camera.
bool PathTracer::leaveTwice(Departure const& departure) {
  Sampler const sampler = mSampler;
  weigh(1.f / BRANCHES);
  mSampler = sampler.getBranch(0, BRANCHES);
  PathTracer branch(*this);
  followBranch(branch, departure, mSampler.next3());
  mIsCaptured = true;
  mSampler = sampler.getBranch(1, BRANCHES);
  return leaveSurface(departure, mSampler.next3());
}

// Glass shows what it mirrors and what is behind, each by its share: choosing one of them would be noise.
bool PathTracer::leaveGlass(Departure const& departure) {
  Pos const numbers = mSampler.next3();
  float const first = departure.bsdf.getLobe(0).pick;
  constexpr float LEAST_SHARE = 0.01f;  // weaker ways are left to chance
  if (!(std::min(first, 1 - first) * mShare > LEAST_SHARE)) return leaveSurface(departure, numbers);
  bool const showsFirst = numbers.z < first;  // in other layers than light, and to the denoiser
  Sampler const sampler = mSampler;
  PathTracer branch(*this);
  branch.weigh(first);
  if (!showsFirst) branch.hideSurfaces();
  followBranch(branch, departure, {numbers.x, numbers.y, first / 2});
  mSampler = sampler;
  weigh(1 - first);
  if (showsFirst) hideSurfaces();
  return leaveSurface(departure, {numbers.x, numbers.y, (1 + first) / 2});
}

void PathTracer::hideSurfaces() {
  mGuideShare = 0;
  mIsCaptured = true;
}

void PathTracer::weigh(float share) {
  mThroughput = mThroughput * share;
  mShare *= share;
}

// Another way to its end, while this path stays where it is.
void PathTracer::followBranch(PathTracer& branch, Departure const& departure, Pos const& numbers) {
  branch.mReflectedDirect = branch.mReflectedIndirect = {};
  branch.mParts = {};
  branch.mBranchAlpha = 0;
  if (branch.leaveSurface(departure, numbers))
    while (branch.step()) {}
  mBranchAlpha += branch.mBranchAlpha + branch.mAlpha * branch.mShare;
  if (mState.elements.isEmpty()) return;
  branch.divideReflected();
  mParts.add(branch.mParts);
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

  // Where the path ends, its last ray may still meet the lights that samples asked for.
  bool isDiffuse = sample.component == BsdfComp::diffuse || sample.component == BsdfComp::translucency;
  mSeeksOnlyLights |= mDepth - mVolumeDepth >= mSettings.maxRayDepth;
  mSeeksOnlyLights |= isDiffuse && (!mSettings.indirectLight || (!mSettings.fullIndirectDepth && mIsAfterDiffuse));
  if (isBlack(sample.weight) || (mSeeksOnlyLights && (sample.isMirror || sample.subsurface))) return false;
  if (mDepth == 0 && !mState.elements.isEmpty()) noteFirstShares(bsdf, sample);
  mThroughput = mThroughput * sample.weight;
  if (sample.subsurface) {
    mRaysOn = 1;
    return leaveSubsurface(hit, sample);
  }
  if (mLessons && sample.component == BsdfComp::diffuse) beginLesson(hit, point, sample.direction);
  if (point.passesStraight && sample.component == BsdfComp::refract) return goStraightOn(hit, point, material);

  // Remember what the lights met next have to know.
  mDensity = sample.density * float(std::exchange(mRaysOn, 1));
  if (!sample.isMirror) {
    mLightSamples = getLightSamples(vertex);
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
  return survives();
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

// Mirrors and clear glass by what they show, too: textures and edges stay sharp there. The sky is white.
void PathTracer::describeForDenoiser(MaterialPoint const& point, Bsdf const& bsdf) {
  mResult.normal = mResult.normal + point.normal * mGuideShare;
  mGuideShare = bsdf.isEmpty() || !bsdf.hasOnlyMirrors() ? 0 : mGuideShare / 2;
  if (mGuideShare > 0) return;
  Rgb const color = mThroughput * (1 / mShare) * (bsdf.isEmpty() ? WHITE : bsdf.getAlbedo());
  mResult.albedo = {std::min(color.r, 1.f), std::min(color.g, 1.f), std::min(color.b, 1.f)};
}

void PathTracer::beginLesson(Hit const& hit, MaterialPoint const& point, Dir const& direction) {
  Dir const local = Microfacet::Frame(point.normal).toLocal(direction);
  GuideTable const* const guide = mState.guide.find(hit.position, point.normal);
  mOpenLessons.push_back({{hit.position, uint8_t(Guide::getSide(point.normal)), uint8_t(GuideTable::getCell(local)), 0},
                          guide ? guide->getFactor(local) : 1,
                          MapMath::luminance(mThroughput),
                          MapMath::luminance(mResult.radiance)});
}

void PathTracer::finishLessons() {
  constexpr float MOST = 1e6f;
  for (auto& [lesson, frequency, throughput, lightBefore] : mOpenLessons) {
    float const light = (MapMath::luminance(mResult.radiance) - lightBefore) / throughput;
    if (!std::isfinite(light)) continue;
    lesson.squaredLight = std::min(light * light / frequency, MOST);
    mLessons->push_back(lesson);
  }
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

// ---- light that the ray meets ----

Rgb& PathTracer::getPartOfMetLight() {
  if (mDepth == 0) return mParts.emission;
  if (mStartsInMedium) return mDepth == 1 ? mParts.volumeDirect : mParts.volumeIndirect;
  return mDepth == 1 ? mReflectedDirect : mReflectedIndirect;
}

float PathTracer::getWeightOfMetLight(LightHit const& light) const {
  if (mRoughDepth == 0) return 1;
  if ((mIsLightKnown && !light.isLeftToRays) || (mAreLampsHidden && !light.isEnvironment)) return 0;
  if (mDensity == 0) {
    // A mirror or glass between a rough surface and the light: shadow rays cannot find it.
    if (!mIsAfterDiffuse || (mIsLightKnown && !mIsMirrored)) return 1;
    if (!mSettings.caustics || !light.makesCaustics) return 0;
    if (light.isEnvironment && !mSettings.environmentCaustics) return 0;
    return mType == RayType::reflected && !mSettings.causticsInReflections ? 0 : 1;
  }
  if (light.density == 0 || !mSettings.directLighting || mSettings.lightSamplingMode == LightSamplingMode::Bsdf)
    return 1;
  if (mSettings.lightSamplingMode == LightSamplingMode::LightsOnly) return 0;
  float a = mDensity, b = light.density * float(mLightSamples);
  return a * a / (a * a + b * b);
}

void PathTracer::addEmission(Hit const& hit, MaterialPoint const& point, CompiledMaterial const& material,
                             float opacity) {
  Rgb radiance = material.getEmission(point);
  if (isBlack(radiance)) return;
  LightHit light;
  // What lights others shows the light that it gives: their colour holds the opacity already.
  float weight = material.emission->lightsOthers ? float(opacity > 0) : opacity;
  if (mRoughDepth > 0) {
    // What glows without lighting others shows in mirrors and behind glass only.
    if (!material.emission->lightsOthers && mType == RayType::normal) return;
    if (!mState.lights.getEmitter(mOrigin, mUp, mReceiver, mRay.direction, hit, light)) return;
    weight = getWeightOfMetLight(light);
    if (weight > 0 && light.density > 0 && mDensity > 0 && mSettings.lightSamplingMode == LightSamplingMode::MIS) {
      Rgb const even(std::min(radiance.r, light.mostEven.r), std::min(radiance.g, light.mostEven.g),
                     std::min(radiance.b, light.mostEven.b));
      radiance = radiance * weight + even * (1 - weight);
      weight = 1;
    }
  } else if (!mState.elements.isEmpty()) {
    mState.lights.getEmitter(mRay.origin, Dir(), OpaqueHandle(), mRay.direction, hit, light);
  }
  if (weight <= 0) return;
  bool isCaustic = mRoughDepth > 0 && mDensity == 0 && mIsAfterDiffuse;
  Rgb carried = mThroughput * radiance * weight;
  if (isCaustic && mSettings.causticElements) mParts.caustics = mParts.caustics + carried;
  add(carried, light.groups, getPartOfMetLight(), mRoughDepth > 1);
}

void PathTracer::addBackground() {
  BackgroundHits lights;
  mState.lights.getBackground(mOrigin, mUp, mReceiver, mCamera, mRay, mType, mDepth, mSampler, lights);
  for (LightHit const& light : lights) {
    float weight = getWeightOfMetLight(light);
    if (weight <= 0) continue;
    Rgb carried = mThroughput * light.radiance * weight;
    if (mRoughDepth > 0 && mDensity == 0 && mIsAfterDiffuse && mSettings.causticElements)
      mParts.caustics = mParts.caustics + carried;
    add(carried, light.groups, getPartOfMetLight(), mRoughDepth > 1);
  }
  if (mIsSeenThrough) mAlpha = std::clamp(1 - mThroughput.getMean() / mShare, 0.f, 1.f);
  if (!mIsCaptured && !mState.elements.isEmpty())
    mState.elements.writeBackground(mScene, mCamera, mRay, mSampler, mResult.elements);
}

// The ray from the first surface has met something, and an even sky is behind it.
void PathTracer::noteBlockedSky(CompiledMaterial const& material) {
  for (LightHit const& sky : mState.lights.getEvenSkies()) {
    Rgb const passed = material.hasStraightGlass ? getPassage(mRay.origin, mRay.direction, FAR).transmission : Rgb();
    mParts.blocked = mParts.blocked + mThroughput * sky.radiance * (WHITE - passed);
  }
}

// ---- light that samples find ----

BsdfValue PathTracer::Vertex::evaluate(Dir const& direction) const {
  if (!bsdf) {
    BsdfValue value;
    value.density = Volumes::getPhase(dot(travel, direction), meanCosine);
    value.component[0] = WHITE * value.density;
    return value;
  }
  BsdfValue value = bsdf->evaluate(direction);
  if (ignoresRefraction) value.component[int(BsdfComp::refract)] = {};
  return value;
}

void PathTracer::gatherLight(Vertex const& vertex, ShadeContext const* context) {
  if (vertex.bsdf && (vertex.bsdf->isEmpty() || vertex.bsdf->hasOnlyMirrors())) return;
  gatherLamps(vertex);
  if (context && !mScene.lightShaders.empty()) gatherLightShaders(vertex, *context);
}

void PathTracer::gatherLamps(Vertex const& vertex) {
  uint32_t const question = mSampler.open();
  if (!mSettings.directLighting || mSettings.lightSamplingMode == LightSamplingMode::Bsdf ||
      !mState.lights.hasSampledLights())
    return;
  int const count = getLightSamples(vertex);
  Dir const up = vertex.getUp();
  std::optional<ShinyPlace> shiny;
  if (mRoughDepth == 0 && vertex.bsdf && vertex.bsdf->hasHighlights()) shiny.emplace(ShinyPlace{*vertex.bsdf});
  for (int i = 0; i < count; ++i) {
    LightSample light =
        mState.lights.sample(vertex.position, vertex.receiver, mCamera, mRay.time, mSampler.answer(question, i, count),
                             mSampler, up, shiny ? &*shiny : nullptr);
    if (!(light.density > 0) || isBlack(light.radiance)) continue;
    BsdfValue value = vertex.evaluate(light.direction);
    if (vertex.ignoresLamps && !light.isEnvironment) value.component[int(BsdfComp::reflect)] = {};
    if (isBlack(value.getSum())) continue;

    // The shadow ray, and the weight against surface rays that may meet the same light.
    Passage passage{WHITE};
    if (!light.isShadowless) passage = getPassageToLamp(vertex, light.direction, light.distance);
    if (passage.isThroughGlass && vertex.isInGlass(light.direction)) value.dropGlossy();
    float weight = 1, samples = float(count);
    Rgb asked = light.radiance;
    if (!light.isShadowless && mSettings.lightSamplingMode == LightSamplingMode::MIS) {
      float a = light.density * samples, b = value.density * float(mRaysOn);
      weight = a * a / (a * a + b * b);
      asked = asked - light.evenPart;
    }
    Rgb const share = mThroughput * (1 / (light.density * light.factor * samples));
    if (mDepth == 0 && !mState.elements.isEmpty())
      mParts.blocked =
          mParts.blocked + value.getSum() * light.radiance * share * (WHITE - passage.transmission) * weight;
    // Rays never find what is bent: that is all of this sample.
    Rgb const counted = asked * (passage.transmission - passage.bent) * weight + light.radiance * passage.bent;
    if (!isBlack(counted)) addByComponent(value, share * counted, light.groups);
  }
}

void PathTracer::gatherLightShaders(Vertex const& vertex, ShadeContext const& context) {
  constexpr int MOST = 16;
  mVertex = &vertex;
  int count = mScene.lightShaders.size(), used = std::min(count, MOST);
  for (int i = 0; i < used; ++i) {
    // Too many for every point: evenly spread ones stand for all.
    int index = count > MOST ? std::min(int((float(i) + mSampler.next()) * float(count) / MOST), count - 1) : i;
    ILightShader const& shader = *mScene.lightShaders[index].shader;
    WideRGB transport;
    BsdfComponents light = shader.getIllumination(context, transport);
    BsdfValue value;
    for (int c = 0; c < 4; ++c) {
      WideRGB& wide = light.component[c];
      for (int j = 0; j < 3; ++j) wide.v[j] *= transport.v[j];
      value.component[c] = wideToLight(wide);
    }
    if (vertex.ignoresLamps) value.component[int(BsdfComp::reflect)] = {};
    if (std::exchange(mIsShadowInGlass, false)) value.dropGlossy();
    if (value.getSum() == Rgb()) continue;
    addByComponent(value, mThroughput * (float(count) / float(used)),
                   mState.elements.getGroups(shader.getSource(), false));
  }
  mVertex = nullptr;
}

PathTracer::Passage PathTracer::getPassageToLamp(Vertex const& vertex, Dir const& direction, float distance) {
  Pos origin = vertex.getOrigin(direction);
  if (vertex.hit && vertex.bsdf) {
    // Light that reaches the round surface would not leave its flat polygon.
    Dir const &flat = vertex.bsdf->getGeometryNormal(), &round = vertex.bsdf->getHorizon();
    if (dot(direction, flat) <= 0 && dot(direction, round) > 0)
      origin = vertex.position + vectorCast<Pos>(mScene.geometry.getBulge(*vertex.hit) + flat * vertex.hit->epsilon);
  }
  if (!(distance < FAR)) return getPassage(origin, direction, distance);

  // The ray starts above the surface: it aims anew, or else it would pass a close lamp by or end in it.
  Pos const lamp = vertex.position + vectorCast<Pos>(direction) * distance;
  Dir const way = vectorCast<Dir>(lamp - origin);
  return getPassage(origin, toUnit(way), getLength(way));
}

// Ends a little before the distance, where the lamp is.
PathTracer::Passage PathTracer::getPassage(Pos const& origin, Dir const& direction, float distance) {
  // Most shadow rays end at the first question.
  Ray ray{origin, 0, direction, Ray::infinity, mRay.time};
  if (distance < FAR) {
    float const extent = std::abs(origin.x) + std::abs(origin.y) + std::abs(origin.z) + distance;
    ray.maxDistance = distance - std::max(distance * 2e-4f, extent * Hit::ROUNDING);
  }
  ++mResult.rays;
  if (mScene.geometry.isOccluded(ray)) return {};
  Passage passage{WHITE};
  int passed = 0;
  if (mScene.geometry.hasCutOuts()) {
    CutOutShadow leaves(mScene, mCamera, ray, RayType::normal, mDepth + 1, mSampler);
    ++mResult.rays;
    if (mScene.geometry.endsAtCutOut(ray, leaves)) return {};
    passage.transmission = WHITE * leaves.getTransmission();
    passed = leaves.getCount();
  }
  bool hasMedia = !mMedia.isEmpty();
  if (!hasMedia && !mScene.geometry.hasTransparentInstances()) return passage;
  MediumStack media;
  if (hasMedia) media = mMedia;
  float start = 0;
  auto attenuate = [&](float end) {
    MediumVisitor const visitor{mScene,        mCamera,         RayType::normal,
                                mDepth + 1,    mSampler,        mRoughDepth + mVolumeDepth > 0,
                                !mayScatter(), mState.isStopped};
    if (hasMedia && !media.isEmpty()) {
      Rgb const passed = MediumWalk(visitor, media, ray, start, std::min(end, FAR) - start).getTransmittance();
      passage.transmission = passage.transmission * passed;
      passage.bent = passage.bent * passed;
    }
    start = end;
  };

  // The rest lets light pass by its opacity or as straight glass.
  Hit hit;
  for (int i = passed; mScene.geometry.hasTransparentInstances() && i <= mSettings.maxTransparencyDepth; ++i) {
    if (i == mSettings.maxTransparencyDepth) return {};
    ++mResult.rays;
    if (!mScene.geometry.trace(ray, hit, RayMask::Transparent)) break;
    ray.minDistance = hit.distance + hit.epsilon;
    CompiledMaterial const* material =
        mScene.instances[hit.instance].getMaterial(hit.material).forRay[int(RayType::normal)];
    if (!material) continue;
    if (material->blocksLight) return {};
    MaterialPoint point{hit, -direction, hit.backside ? -hit.normal : hit.normal, RayType::normal};
    Optional<MapCache> cache;
    alignas(ShadeContext) unsigned char room[sizeof(ShadeContext)];
    if (material->usesMaps) {
      point.context = new (room) ShadeContext(mScene, mCamera, ray, hit, RayType::normal, mDepth + 1, mSampler);
      cache.emplace();
      point.cache = &*cache;
    }
    float opacity = material->isOpaque ? 1 : material->getOpacity(point);
    Rgb glass = material->hasStraightGlass ? material->getGlassTransmission(point) * opacity : Rgb();
    passage.isThroughGlass |= !isBlack(glass);
    if (material->medium) {
      attenuate(hit.distance);
      if (hit.backside) {
        media.leave(hit.instance);
      } else if (!media.contains(hit.instance)) {
        media.enter(hit.instance, *material->medium, point);
        hasMedia = true;
      }
    }
    Rgb const passed = glass + WHITE * (1 - opacity);
    bool const isBent = material->hasSolidGlass && !hit.backside;
    passage.bent = passage.bent * passed + (isBent ? (passage.transmission - passage.bent) * glass : Rgb());
    passage.transmission = passage.transmission * passed;
    if (isBlack(passage.transmission)) return {};
  }
  attenuate(distance);
  return passage;
}

void PathTracer::add(Rgb light, LightGroups groups, Rgb& part, bool isIndirect) {
  float largest = MapMath::largest(light), limit = mRoughDepth == 0 && mDepth == 0 ? Ray::infinity
                                                   : isIndirect                    ? mState.clampIndirect
                                                                                   : mState.clampDirect;
  if (!std::isfinite(light.getMean()) || largest == 0) return;
  limit *= mShare;
  if (largest > limit) light = light * (limit / largest);
  mResult.radiance = mResult.radiance + light;
  if (mState.elements.isEmpty()) return;
  part = part + light;
  mState.elements.addLight(groups, light, mResult.elements);
}

void PathTracer::addByComponent(BsdfValue const& value, Rgb const& scale, LightGroups groups) {
  bool isIndirect = mRoughDepth > 0;
  if (!mState.elements.isEmpty() && mDepth == 0 && !mStartsInMedium) {
    // The same limit for the whole, so that the parts keep adding up.
    Rgb sum = value.getSum() * scale;
    float largest = MapMath::largest(sum), factor = largest > mState.clampDirect ? mState.clampDirect / largest : 1;
    if (!std::isfinite(sum.getMean())) return;
    for (int c = 0; c < 4; ++c) {
      Rgb light = value.component[c] * scale * factor;
      mResult.radiance = mResult.radiance + light;
      mParts.direct[c] = mParts.direct[c] + light;
      mState.elements.addLight(groups, light, mResult.elements);
    }
    return;
  }
  Rgb& part = mStartsInMedium ? (mDepth == 0 ? mParts.volumeDirect : mParts.volumeIndirect) : mReflectedIndirect;
  add(value.getSum() * scale, groups, part, isIndirect);
}

// ---- what light shaders and maps ask ----

BsdfComponents PathTracer::forwardBsdfCos(Dir const& towardsLight) const {
  BsdfComponents wide;
  if (!mVertex) return wide;
  BsdfValue value = mVertex->evaluate(towardsLight);
  for (int i = 0; i < 4; ++i) wide.component[i] = reflectanceToWide(value.component[i]);
  return wide;
}
Float4 PathTracer::getShadowTransmission(Pos const& from, Pos const& to, float, bool) const {
  if (mIgnoresShadows) return {{1, 1, 1, 1}};
  Dir way = vectorCast<Dir>(to - (mVertex ? mVertex->position : from));
  float distance = getLength(way);
  if (!(distance > 0)) return {{1, 1, 1, 1}};
  Dir direction = way * (1 / distance);
  auto& path = const_cast<PathTracer&>(*this);
  Passage passage =
      mVertex ? path.getPassageToLamp(*mVertex, direction, distance) : path.getPassage(from, direction, distance);
  mIsShadowInGlass = passage.isThroughGlass && mVertex && mVertex->isInGlass(direction);
  Rgb const& passed = passage.transmission;
  return {{passed.r, passed.g, passed.b, 1}};
}
float PathTracer::getRefractionIor() const { return mMaterial && mPoint ? mMaterial->getRefractionIor(*mPoint) : 1; }

}
