// Light on the path: what its rays meet, and what samples find at every place.
#include <optional>

#include "nubrixcore/src/CutOuts.h"
#include "nubrixcore/src/PathTracer.h"

namespace Kestal::Nubrix {
namespace {

Rgb const WHITE(1, 1, 1);

}

// ---- light that the ray meets ----

Rgb& PathTracer::getPartOfMetLight() {
  // Each depth has its own sum: at depth 1 the light came directly to the first surface or place
  // in a medium, any deeper it was passed on. Surfaces collect in the two reflected sums, which
  // divideReflected has to settle before the parts are complete.
  if (mDepth == 0) return mParts.emission;
  if (mStartsInMedium) return mDepth == 1 ? mParts.volumeDirect : mParts.volumeIndirect;
  return mDepth == 1 ? mReflectedDirect : mReflectedIndirect;
}

// From 0 to 1, how much of the met light counts. This is the counterpart of the weight in
// gatherLamps: both must use the same formula, or light that rays and samples can both find would
// count twice or too little.
float PathTracer::getWeightOfMetLight(LightHit const& light) const {
  if (mRoughDepth == 0) return 1;
  if ((mIsLightKnown && asksForLights() && !light.isLeftToRays) || (mAreLampsHidden && !light.isEnvironment)) return 0;
  // A density of 0 marks a direction that a mirror or glass gave, so there is nothing to weigh
  // against the samples. After a diffuse surface such light is a caustic, which the settings may
  // drop altogether.
  if (mDensity == 0) {
    // A mirror or glass between a rough surface and the light: shadow rays cannot find it.
    if (!mIsAfterDiffuse || (mIsLightKnown && !mIsMirrored)) return 1;
    if (!mSettings.caustics || !light.makesCaustics) return 0;
    if (light.isEnvironment && !mSettings.environmentCaustics) return 0;
    return mType == RayType::reflected && !mSettings.causticsInReflections ? 0 : 1;
  }
  if (light.density == 0 || !asksForLights()) return 1;
  if (mSettings.lightSamplingMode == LightSamplingMode::LightsOnly) return 0;
  // The squares favour the way that finds the light more easily: with a = 3 and b = 1 the ray
  // counts 9 / 10, and the sample in gatherLamps gets the other 1 / 10.
  float a = light.isGlanced ? mDensity : mDensity * mLightShare, b = light.density * float(mLightSamples);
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
      // The even part counts in full here, because gatherLamps takes it out of its samples; only
      // the rest is weighed. Radiance 10 with an even part of 4 and weight 0.25 gives 10 * 0.25 +
      // 4 * 0.75 = 5.5, which is 4 + 6 * 0.25.
      Rgb const even(std::min(radiance.r, light.mostEven.r), std::min(radiance.g, light.mostEven.g),
                     std::min(radiance.b, light.mostEven.b));
      radiance = radiance * weight + even * (1 - weight);
      weight = 1;
    }
  } else if (!mState.elements.isEmpty() || mLightShare < 1) {
    // Before any rough surface the answer does not matter, since what is seen directly keeps its
    // weight. The call only fills in the light for its groups and for its share.
    mState.lights.getEmitter(mRay.origin, Dir(), OpaqueHandle(), mRay.direction, hit, light);
  }
  if (weight <= 0) return;
  bool isCaustic = mRoughDepth > 0 && mDensity == 0 && mIsAfterDiffuse;
  Rgb carried = mThroughput * radiance * (weight * getShareOfMetLight(light));
  // Caustics are noted here in addition to their usual part, and before add limits them.
  if (isCaustic && mSettings.causticElements) mParts.caustics = mParts.caustics + carried;
  add(carried, light.groups, getPartOfMetLight(), mRoughDepth > 1);
}

void PathTracer::addBackground() {
  BackgroundHits lights;
  mState.lights.getBackground(mOrigin, mUp, mReceiver, mCamera, mRay, mType, mDepth, mSampler, lights);
  for (LightHit const& light : lights) {
    float weight = getWeightOfMetLight(light);
    if (weight <= 0) continue;
    Rgb carried = mThroughput * light.radiance * (weight * getShareOfMetLight(light));
    if (mRoughDepth > 0 && mDensity == 0 && mIsAfterDiffuse && mSettings.causticElements)
      mParts.caustics = mParts.caustics + carried;
    add(carried, light.groups, getPartOfMetLight(), mRoughDepth > 1);
  }
  // What covers the sky is what the throughput has lost on the way. Dividing by mShare takes out
  // the weight of a branch: a throughput of 0.15 at a share of 0.5 leaves 0.3, so alpha is 0.7.
  if (mIsSeenThrough) mAlpha = std::clamp(1 - mThroughput.getMean() / mShare, 0.f, 1.f);
  if (!mIsCaptured && !mState.elements.isEmpty())
    mState.elements.writeBackground(mScene, mCamera, mRay, mSampler, mResult.elements);
}

// The ray from the first surface has met something, and the sky is behind it.
void PathTracer::noteBlockedSky(CompiledMaterial const& material) {
  BackgroundHits lights;
  mState.lights.getBackground(mOrigin, mUp, mReceiver, mCamera, mRay, mType, mDepth, mSampler, lights);
  Rgb hidden;
  // The same weights as in addBackground, so that only light is noted as blocked that the ray
  // would have brought had it met nothing.
  for (LightHit const& light : lights) hidden = hidden + light.radiance * getWeightOfMetLight(light);
  if (isBlack(hidden)) return;
  // Only straight glass lets the sky through here, and then everything behind it along the ray
  // counts as well. Any other material hides the sky wholly.
  Rgb const passed = material.hasStraightGlass ? getPassage(mRay.origin, mRay.direction, FAR).transmission : Rgb();
  mParts.blocked = mParts.blocked + mThroughput * hidden * (WHITE - passed);
}

// ---- light that samples find ----

BsdfValue PathTracer::Vertex::evaluate(Dir const& direction) const {
  // Without a surface the place lies in a medium. Its phase function is both the value and the
  // density, and one component carries it all, so that getSum works as for surfaces.
  if (!bsdf) {
    BsdfValue value;
    value.density = value.drawn = Volumes::getPhase(dot(travel, direction), meanCosine);
    value.component[0] = WHITE * value.density;
    return value;
  }
  BsdfValue value = bsdf->evaluate(direction);
  if (ignoresRefraction) value.component[int(BsdfComp::refract)] = {};
  return value;
}

void PathTracer::gatherLight(Vertex const& vertex, ShadeContext const* context) {
  // Mirrors give light to single directions only, which a sampled lamp never hits: their light is
  // left to the ray that goes on.
  if (vertex.bsdf && (vertex.bsdf->isEmpty() || vertex.bsdf->hasOnlyMirrors())) return;
  gatherLamps(vertex);
  if (context && !mScene.lightShaders.empty()) gatherLightShaders(vertex, *context);
}

void PathTracer::gatherLamps(Vertex const& vertex) {
  // Opened before the early return, so that the sampler is asked the same whether or not there are
  // lamps here.
  uint32_t const question = mSampler.open();
  if (!asksForLights() || !mState.lights.hasSampledLights()) return;
  int const count = getLightSamples();
  Dir const up = vertex.getUp();
  std::optional<ShinyPlace> shiny;
  if (mRoughDepth == 0 && vertex.bsdf && vertex.bsdf->isShiny()) shiny.emplace(ShinyPlace{*vertex.bsdf});
  for (int i = 0; i < count; ++i) {
    LightSample light =
        mState.lights.sample(vertex.position, vertex.receiver, mCamera, mRay.time, mSampler.answer(question, i, count),
                             mSampler, up, shiny ? &*shiny : nullptr);
    if (!(light.density > 0) || isBlack(light.radiance)) continue;
    BsdfValue value = vertex.evaluate(light.direction);
    // Only the reflection of lamps goes; the environment still shows, and so do the other
    // components.
    if (vertex.ignoresLamps && !light.isEnvironment) value.component[int(BsdfComp::reflect)] = {};
    if (isBlack(value.getSum())) continue;

    // The shadow ray, and the weight against surface rays that may meet the same light.
    Passage passage{WHITE};
    if (!light.isShadowless) passage = getPassageToLamp(vertex, light.direction, light.distance);
    if (passage.isThroughGlass && vertex.isInGlass(light.direction)) value.dropGlossy();
    float weight = 1, samples = float(count);
    Rgb asked = light.radiance;
    // Shadowless lamps keep their full weight and their even part, as no ray shares the work with
    // them here. For the others, b holds the density with which the surface draws this direction,
    // times the rays that go on.
    if (!light.isShadowless && mSettings.lightSamplingMode == LightSamplingMode::MIS) {
      float const drawn = light.isGlanced ? value.density : value.drawn;
      float a = light.density * samples, b = drawn * float(mRaysOn);
      weight = a * a / (a * a + b * b);
      asked = asked - light.evenPart;
    }
    // Dividing by the density and the number of samples makes the sum an average, so more samples
    // lower the noise and not the brightness.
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
  // While this is set, forwardBsdfCos and getShadowTransmission answer the shader for this place.
  // It points to the caller's vertex and must be cleared before that is gone.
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
    // getShadowTransmission sets the flag while the shader runs. It is cleared at once, or the
    // next shader would lose its glossy light as well.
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
  // A lamp that far away is seen in the same direction from the moved origin.
  if (!(distance < FAR)) return getPassage(origin, direction, distance);

  // The ray starts above the surface: it aims anew, or else it would pass a close lamp by or end in it.
  Pos const lamp = vertex.position + vectorCast<Pos>(direction) * distance;
  Dir const way = vectorCast<Dir>(lamp - origin);
  return getPassage(origin, toUnit(way), getLength(way));
}

// Ends a little before the distance, where the lamp is.
PathTracer::Passage PathTracer::getPassage(Pos const& origin, Dir const& direction, float distance) {
  Ray ray{origin, 0, direction, Ray::infinity, mRay.time};
  if (distance < FAR) {
    // The gap grows with the distance and with the size of the coordinates, whose rounding could
    // otherwise let the ray hit the lamp itself. A distance of 10 near the origin ends at least
    // 0.002 early.
    float const extent = std::abs(origin.x) + std::abs(origin.y) + std::abs(origin.z) + distance;
    ray.maxDistance = distance - std::max(distance * 2e-4f, extent * Hit::ROUNDING);
  }
  ++mResult.rays;
  CutOutShadow leaves(mScene, mCamera, ray, RayType::normal, mDepth + 1, mSampler);
  Geometry::Obstacle const obstacle = mScene.geometry.findObstacle(ray, leaves);
  if (obstacle == Geometry::Obstacle::Opaque) return {};
  Passage passage{WHITE * leaves.getTransmission()};
  bool const meetsTransparent = obstacle == Geometry::Obstacle::Transparent;
  bool hasMedia = !mMedia.isEmpty();
  // Most of the work below is for media and transparent surfaces: without either, the cut-outs
  // have told everything.
  if (!hasMedia && !meetsTransparent) return passage;
  MediumStack media;
  // A copy, because the shadow ray enters and leaves media on its own while the path stays where
  // it is.
  if (hasMedia) media = mMedia;
  float start = 0;
  // Dims the light over the stretch since the last call, and the bent part alike, so that it stays
  // a part of the whole.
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
  // Cut-outs already passed count towards the limit: with 3 of them and a limit of 8, five more
  // surfaces may be traced, and then the light counts as blocked.
  for (int i = leaves.getCount(); meetsTransparent && i <= mSettings.maxTransparencyDepth; ++i) {
    if (i == mSettings.maxTransparencyDepth) return {};
    ++mResult.rays;
    if (!mScene.geometry.trace(ray, hit, RayMask::Transparent)) break;
    // The next search begins behind this surface, or it would find the same one again.
    ray.minDistance = hit.distance + hit.epsilon;
    CompiledMaterial const* material =
        mScene.instances[hit.instance].getMaterial(hit.material).forRay[int(RayType::normal)];
    if (!material) continue;
    if (material->blocksLight) return {};
    MaterialPoint point{hit, -direction, hit.backside ? -hit.normal : hit.normal, RayType::normal};
    MapCache cache;
    alignas(ShadeContext) unsigned char room[sizeof(ShadeContext)];
    if (material->usesMaps) {
      point.context = new (room) ShadeContext(mScene, mCamera, ray, hit, RayType::normal, mDepth + 1, mSampler);
      point.cache = &cache;
    }
    float opacity = material->isOpaque ? 1 : material->getOpacity(point);
    Rgb glass = material->hasStraightGlass ? material->getGlassTransmission(point) * opacity : Rgb();
    passage.isThroughGlass |= !isBlack(glass);
    if (material->medium) {
      // The stretch up to the surface belongs to the media before it, so it is dimmed before the
      // stack changes. An object that the ray is already in is not entered twice.
      attenuate(hit.distance);
      if (hit.backside) {
        media.leave(hit.instance);
      } else if (!media.contains(hit.instance)) {
        media.enter(hit.instance, *material->medium, point);
        hasMedia = true;
      }
    }
    // Glass dims only the covered share: an opacity of 0.75 with glass that passes 0.8 of the
    // light lets through 0.75 * 0.8 + 0.25 = 0.85.
    Rgb const passed = glass + WHITE * (1 - opacity);
    bool const isBent = material->hasSolidGlass && !hit.backside;
    // Entering solid glass turns the unbent light that goes through it into bent light. This needs
    // the transmission from before the surface, so the next line must come after it.
    passage.bent = passage.bent * passed + (isBent ? (passage.transmission - passage.bent) * glass : Rgb());
    passage.transmission = passage.transmission * passed;
    if (isBlack(passage.transmission)) return {};
  }
  // The last stretch, from the last surface to the lamp.
  attenuate(distance);
  return passage;
}

void PathTracer::add(Rgb light, LightGroups groups, Rgb& part, bool isIndirect) {
  // Light seen directly from the camera has no limit. Elsewhere the limit shrinks with the share
  // of the path, so branches together may not add more than one path could: a limit of 10 becomes
  // 2.5 at a share of 0.25.
  float largest = MapMath::largest(light), limit = mRoughDepth == 0 && mDepth == 0 ? Ray::infinity
                                                   : isIndirect                    ? mState.clampIndirect
                                                                                   : mState.clampDirect;
  if (!std::isfinite(light.getMean()) || largest == 0) return;
  limit *= mShare;
  // All three channels shrink alike, which keeps the hue.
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
    // If the sum is 20 and the limit 10, each component is halved.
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
  // Outside of a shader call there is no surface to ask, and the answer is black.
  if (!mVertex) return wide;
  BsdfValue value = mVertex->evaluate(towardsLight);
  for (int i = 0; i < 4; ++i) wide.component[i] = reflectanceToWide(value.component[i]);
  return wide;
}
Float4 PathTracer::getShadowTransmission(Pos const& from, Pos const& to, float, bool) const {
  // getShadow asks the shaders a second time in this way, to learn what would arrive without
  // obstacles.
  if (mIgnoresShadows) return {{1, 1, 1, 1}};
  // During a shader call the way starts at the shaded place and not at the given point, so that
  // getPassageToLamp can choose the right origin for it.
  Dir way = vectorCast<Dir>(to - (mVertex ? mVertex->position : from));
  float distance = getLength(way);
  if (!(distance > 0)) return {{1, 1, 1, 1}};
  Dir direction = way * (1 / distance);
  // Tracing counts rays and draws from the sampler, though this interface is const.
  auto& path = const_cast<PathTracer&>(*this);
  Passage passage =
      mVertex ? path.getPassageToLamp(*mVertex, direction, distance) : path.getPassage(from, direction, distance);
  mIsShadowInGlass = passage.isThroughGlass && mVertex && mVertex->isInGlass(direction);
  Rgb const& passed = passage.transmission;
  return {{passed.r, passed.g, passed.b, 1}};
}
float PathTracer::getRefractionIor() const { return mMaterial && mPoint ? mMaterial->getRefractionIor(*mPoint) : 1; }

}
