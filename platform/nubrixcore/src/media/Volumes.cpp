/*
 * Computes what haze and media inside objects do to light. CompiledMedium::create() turns
 * parameters into a medium, or null if it would have no effect. As a ray crosses surfaces,
 * MediumStack keeps the media around it: values of even ones are read once on entering, uneven
 * ones stay as pointers to be read on the way, so those media must outlive their entries. The
 * functions in Volumes then turn such values into transmittance, emission and scattered
 * directions.
 */
#include "nubrixcore/src/media/Volumes.h"

#include "nubrixcore/LightShader.h"
#include "nubrixcore/src/materials/Microfacet.h"
#include "nubrixcore/src/media/GridMedium.h"
#include "tintora/SkyMap.h"

namespace Kestal::Nubrix {
namespace {

// Thin haze over the whole scene. Far things fade into the sky behind them.
class Atmosphere : public IVolumeShader {
 public:
  explicit Atmosphere(EntityHolder<SkyMap> sky) : mSky(std::move(sky)) {
    // Rayleigh and Mie extinction of clear air per metre at the ground; turbidity scales the second.
    auto const& data = mSky->data;
    float scale = data.prg.volumeShaderScale.get(), altitude = data.prg.altitude.get();
    // At altitude 0 a turbidity of 3 gives a haze of 4e-5, so blue loses 7.31e-5 per metre before
    // scaling.
    float haze = 2e-5f * (data.turbidity.get() - 1) * std::exp(-altitude / 1200), air = std::exp(-altitude / 8000);
    mExtinction = Rgb(5.8e-6f * air + haze, 1.35e-5f * air + haze, 3.31e-5f * air + haze) * std::max(scale, 0.f);
    mSky->ensurePrepared();
  }
  WideRGB evaluate(Pos const& from, Pos const& to, WideRGB& transmittance) const override {
    Dir const way = vectorCast<Dir>(to - from);
    Rgb const passed = Volumes::getTransmittance(mExtinction, getLength(way));
    transmittance = reflectanceToWide(passed);
    // What the haze takes from the light behind, it replaces with sky: where 0.37 passes, 0.63 of
    // the sky's colour is added.
    return lightToWide(mSky->getSkyBehind(Microfacet::normalized(way)) * (Rgb(1, 1, 1) - passed));
  }

 private:
  EntityHolder<SkyMap> mSky;
  Rgb mExtinction;
};

// Of one substance; maps may change it from place to place.
class SimpleMedium final : public CompiledMedium {
 public:
  explicit SimpleMedium(SimpleMediumParams const& params)
      : mColor(params.data.attenuationColor.get()),
        mEmission(params.data.emissionColor.get()),
        mAlbedo(params.data.scatteringAlbedo.get()),
        mDistance(params.data.attenuationDist.get()),
        mEmissionDistance(params.data.emissionDist.get()),
        mMeanCosine(std::clamp(params.data.meanCosine.get(), -0.98f, 0.98f)),
        mSingleScattering(params.data.singleScatteringOnly.get()),
        mIsEven(!usesMaps() || params.data.mappingMode.get() == SimpleMediumParams::TextureMappingMode::Mapping2D),
        mStepSize(mIsEven ? 0 : params.data.stepSize.get()) {}

  bool isEven() const override { return mIsEven; }
  // Maps in 2D need the coordinates of a surface, so enter() must know whether one was met.
  bool needsSurface() const override { return mIsEven && usesMaps(); }
  bool canScatter() const override { return mDistance > 0 && !mAlbedo.isZero(); }
  bool usesMaps() const override { return mColor.usesMap() || mEmission.usesMap() || mAlbedo.usesMap(); }
  MediumValues evaluate(MaterialPoint const&) const override;
  Stretch getStretch(Pos const&, Dir const&, float) const override {
    Stretch all;
    // Colour 0 is clamped to 1e-4, which gives about 9.21 / mDistance: a bound that holds whatever
    // colour a map returns.
    all.largestExtinction = all.largestAbsorption = mDistance > 0 ? getExtinction(0) : 0;
    all.glows = mEmissionDistance > 0 && !mEmission.isZero();
    return all;
  }
  float getStepSize(Dir const& direction) const override { return mStepSize / getLength(direction); }

 private:
  // The colour is what remains after mDistance: 0.5 over a distance of 2 gives 0.347. The clamp
  // keeps black from becoming infinite and colours above 1 from adding light.
  float getExtinction(float color) const { return -std::log(std::clamp(color, 1e-4f, 1.f)) / mDistance; }

  // The order of these members counts: mIsEven is set through usesMaps(), which reads the three
  // slots, and mStepSize reads mIsEven.
  CompiledSlot mColor, mEmission, mAlbedo;
  float mDistance, mEmissionDistance, mMeanCosine;
  bool mSingleScattering, mIsEven;
  float mStepSize;  // for textures that are read inside
};

MediumValues SimpleMedium::evaluate(MaterialPoint const& point) const {
  MediumValues values;
  if (mDistance > 0) {
    Rgb color = mColor.getColor(point), albedo = mAlbedo.getColor(point);
    values.extinction = {getExtinction(color.r), getExtinction(color.g), getExtinction(color.b)};
    // An albedo above 1 would scatter more than the extinction takes.
    values.scattering =
        values.extinction * Rgb(std::min(albedo.r, 1.f), std::min(albedo.g, 1.f), std::min(albedo.b, 1.f));
  }
  if (mEmissionDistance > 0) values.emission = mEmission.getColor(point) * (1 / mEmissionDistance);
  values.meanCosine = mMeanCosine;
  values.singleScattering = mSingleScattering;
  return values;
}

}

AutoPtr<IVolumeShader> IVolumeShader::createAtmosphericShader(EntityHolder<IMap> skyMap) {
  auto sky = dynamicPointerCast<SkyMap>(skyMap);
  if (!sky || !sky->data.prg.enableVolumeShader.get()) return {};
  return AutoPtr<IVolumeShader>(new Atmosphere(std::move(sky)));
}

AutoPtr<CompiledMedium> CompiledMedium::create(IMediumParams const* params) {
  if (auto* grids = dynamic_cast<VolumeGridMediumParams const*>(params)) return compileGridMedium(grids->data);
  auto* simple = dynamic_cast<SimpleMediumParams const*>(params);
  if (!simple || (simple->data.attenuationDist.get() <= 0 && simple->data.emissionDist.get() <= 0)) return {};
  return AutoPtr<CompiledMedium>(new SimpleMedium(*simple));
}

void MediumStack::enter(int instance, CompiledMedium const& medium, MaterialPoint const& point) {
  // A ninth medium is ignored; leave() later finds no entry of it and changes nothing.
  if (mCount == CAPACITY) return;
  // A ray that begins inside has met no surface that could say what its maps show: they are read on the way instead.
  bool const isKnown = point.context || !medium.needsSurface();
  if (medium.isEven() && isKnown)
    mEntries[mCount++] = {instance, nullptr, medium.evaluate(point)};
  else
    mEntries[mCount++] = {instance, &medium, {}};
}
void MediumStack::leave(int instance) {
  // From the top, so an instance entered twice loses its latest entry. Those above move down in
  // order, because onlyLast relies on the last being the newest.
  for (int i = mCount - 1; i >= 0; --i)
    if (mEntries[i].instance == instance) {
      std::move(mEntries + i + 1, mEntries + mCount, mEntries + i);
      --mCount;
      return;
    }
}
bool MediumStack::contains(int instance) const {
  for (int i = 0; i < mCount; ++i)
    if (mEntries[i].instance == instance) return true;
  return false;
}

bool MediumStack::canScatter(bool onlyLast) const {
  for (int i = onlyLast ? std::max(mCount - 1, 0) : 0; i < mCount; ++i)
    if (mEntries[i].uneven ? mEntries[i].uneven->canScatter() : !(mEntries[i].values.scattering == Rgb())) return true;
  return false;
}

MediumValues MediumStack::getValues(bool onlyLast) const {
  // Values of an uneven entry are still empty here; its medium has to be evaluated separately.
  if (mCount == 1 || (onlyLast && mCount > 0)) return mEntries[mCount - 1].values;
  MediumValues sum;
  float weight = 0;
  for (int i = 0; i < mCount; ++i) {
    MediumValues const& part = mEntries[i].values;
    sum.extinction = sum.extinction + part.extinction;
    sum.scattering = sum.scattering + part.scattering;
    sum.emission = sum.emission + part.emission;
    // Weighted by scattering: cosines 0.8 and 0 with scattering 3 and 1 give 0.6. Where nothing
    // scatters, it stays 0.
    sum.meanCosine += part.meanCosine * part.scattering.getMean();
    weight += part.scattering.getMean();
    sum.singleScattering |= part.singleScattering;
  }
  if (weight > 0) sum.meanCosine /= weight;
  return sum;
}

namespace Volumes {

Rgb getTransmittance(Rgb const& extinction, float distance) {
  return {std::exp(-extinction.r * distance), std::exp(-extinction.g * distance), std::exp(-extinction.b * distance)};
}

Rgb getEmission(MediumValues const& medium, float distance) {
  // Length that counts after the medium's own loss: extinction 0.5 over 2 gives 1.26. For tiny
  // products the difference would drown in rounding, or divide by zero, so the plain distance
  // stands in.
  auto reach = [distance](float e) { return e * distance > 1e-4f ? (1 - std::exp(-e * distance)) / e : distance; };
  Rgb const &light = medium.emission, &loss = medium.extinction;
  // Without the tests, no emission over an infinite distance would be 0 times infinity, which is
  // NaN.
  return {light.r > 0 ? light.r * reach(loss.r) : 0, light.g > 0 ? light.g * reach(loss.g) : 0,
          light.b > 0 ? light.b * reach(loss.b) : 0};
}

// Henyey and Greenstein
float getPhase(float cosine, float g) {
  float s = std::max(1 + g * g - 2 * g * cosine, 1e-6f);
  return (1 - g * g) / (4 * Microfacet::PI * s * std::sqrt(s));
}
Dir samplePhase(Dir const& travel, float g, Vector2 const& random) {
  float cosine = 1 - 2 * random.x;
  // The formula divides by g, so near 0 the even spread above stays. With g = 0.5, random numbers
  // 0, 0.5 and 1 give cosines 1, 0.6875 and -1.
  if (std::abs(g) > 1e-3f) {
    float s = (1 - g * g) / (1 + g - 2 * g * random.x);
    cosine = std::clamp((1 + g * g - s * s) / (2 * g), -1.f, 1.f);
  }
  float sine = std::sqrt(std::max(1 - cosine * cosine, 0.f)), angle = 2 * Microfacet::PI * random.y;
  return Microfacet::Frame(travel).toWorld({sine * std::cos(angle), sine * std::sin(angle), cosine});
}

}

}
