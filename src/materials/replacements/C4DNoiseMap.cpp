// The host's noise, from its own functions.
#include <algorithm>
#include <bit>
#include <cmath>
#include <memory>

#include "cinema/C4DNoise.h"
#include "materials/maps/AbstractCinemaMap.h"
#include "materials/maps/ShaderMapper.h"
#include "materials/replacements/ShaderReplacements.h"
#include "materials/utils/CinemaNoiseParameters.h"

namespace Kestal::Nubrix {

namespace {

using enum CinemaNoise::Spaces;

// After how many cells the noise repeats; 0: never.
Int32 getRepeat(double period, double factor) {
  // Rounds the product up to a power of two and takes one off: a period of 3 with factor 2 gives
  // 6, then 8, then 7. The limit applies before the conversion, which a huge product would
  // overflow, and makes 1023 the largest result. Products below 1 still give 1, and the negated
  // test sends NaN to 0.
  constexpr double NOTHING = 1e-5, LONGEST = 1024;
  if (!(period > NOTHING && factor > NOTHING)) return 0;
  return std::max(1, int(std::bit_ceil(uint32_t(std::min(period * factor, LONGEST)))) - 1);
}

}

class C4DNoiseMap final : public EntityClass<C4DNoiseMap, AbstractCinemaMap> {
 public:
  C4DNoiseMap() = default;
  C4DNoiseMap(BaseContainer const&, ShaderMappingHelper const&, Rgb const& color1, Rgb const& color2);

  RgbAlpha evalColorImpl(IShadeContext const& context, MapCache*) const override { return {getColor(context), 1}; }
  MonoAlpha evalMonoImpl(IShadeContext const& context, MapCache*) const override {
    return {getColor(context).getMean(), 1};
  }

 private:
  // The host allocates the noise, so it has to go back through Free() and not through delete.
  struct FreeNoise {
    void operator()(C4DNoise* noise) const { C4DNoise::Free(noise); }
  };
  // Runs from the point in the chosen space through the noise value to the clipped blend of the
  // two colours.
  Rgb getColor(IShadeContext const&) const;
  float evalNoise(IShadeContext const&) const;
  Pos getPoint(ShaderMapper&, IShadeContext const&) const;

  ShaderMappingHelper mMapping;
  std::unique_ptr<C4DNoise, FreeNoise> mNoise;
  Int32 mKind = 0, mSpace = 0, mRepeat = 0;  // kind 0: no noise
  double mOctaves = 5, mDetail = 1;
  bool mIsAbsolute = false;
  ::Vector mFrequency;
  float mCycles = 1, mLowClip = 0, mHighClip = 1;
  Rgb mBase, mSpan;  // colour where the noise is 0, and from there to 1
};

C4DNoiseMap::C4DNoiseMap(BaseContainer const& parameters, ShaderMappingHelper const& mapping, Rgb const& color1,
                         Rgb const& color2)
    : mMapping(mapping) {
  using namespace CinemaNoise;
  constexpr Int32 FIRST_KIND = 2000, LAST_KIND = 2098;
  constexpr double MOST_OCTAVES = 21;
  auto const getFloat = [&](Int32 id, double preset) { return float(parameters.GetFloat(id, preset)); };

  Int32 const seed = parameters.GetInt32(Seed), kind = parameters.GetInt32(Kind);
  mNoise.reset(parameters.GetBool(OtherLattice) ? C4DNoise::Alloc2(seed) : C4DNoise::Alloc(seed));
  mOctaves = parameters.GetFloat(Octaves, 5);
  // Rounded up, so that a fraction has its octave prepared, too: 4.3 gives 5.
  Int32 const wholeOctaves = Int32(std::ceil(std::clamp(mOctaves, 1.0, MOST_OCTAVES)));
  // The kind is set only when the noise exists and its setup succeeded. A kind other than 0
  // therefore means that mNoise can be used, which evalNoise() relies on.
  if (kind > FIRST_KIND && kind <= LAST_KIND && mNoise && mNoise->InitFbm(wholeOctaves, 1.92, 0.5)) mKind = kind;
  mSpace = parameters.GetInt32(Space);
  mDetail = parameters.GetFloat(Attenuation, 1);
  mIsAbsolute = parameters.GetBool(Absolute);
  mRepeat = getRepeat(parameters.GetFloat(LoopPeriod), parameters.GetFloat(LoopFactor));
  ::Vector const size = parameters.GetVector(RelativeScale, {1, 1, 1}) * parameters.GetFloat(Scale, 1);
  // A size of 2 gives a frequency of 0.5. A size of 0 gives 0 instead of a division by zero, and
  // the noise then does not vary along that axis.
  auto const invert = [](double length) { return length != 0 ? 1 / length : 0; };
  mFrequency = {invert(size.x), invert(size.y), invert(size.z)};

  // Number of times the noise is folded between 0 and 1. With a setting of 1 this is 2, and a
  // noise of 0.75 becomes 1.5, which evalNoise() folds back to 0.5.
  mCycles = getFloat(Cycles, 0) + 1;
  mLowClip = getFloat(LowClip, 0);
  mHighClip = getFloat(HighClip, 1);
  // Contrast -1 gives factor 0, 0 gives 1 and 1 gives 3. Colours are spread around 0.5 and then
  // brightened: with contrast 0.5 the factor is 2 and the grey -0.5, so 0.75 becomes 1 while 0.5
  // stays. As this is linear, it can be worked into both colours once instead of at each
  // evaluation; in the span the grey cancels out.
  float const contrast = getFloat(Contrast, 0), factor = contrast < 0 ? contrast + 1 : 2 * contrast + 1;
  float const grey = (1 - factor) / 2 + getFloat(Brightness, 0);
  mBase = Rgb(grey, grey, grey) + color1 * factor;
  mSpan = (color2 - color1) * factor;
}

Rgb C4DNoiseMap::getColor(IShadeContext const& context) const {
  constexpr float TINY = 1.1920929e-7f;
  // Limits of 0.2 and 0.7 turn a noise of 0.45 into 0.5. Equal limits give a hard step instead of
  // a division by zero, and swapped ones a negative divisor, which reverses the ramp.
  float const range = mHighClip - mLowClip, divisor = std::abs(range) < TINY ? TINY : range;
  return mBase + mSpan * std::clamp((evalNoise(context) - mLowClip) / divisor, 0.f, 1.f);
}

Pos C4DNoiseMap::getPoint(ShaderMapper& mapper, IShadeContext const& context) const {
  constexpr float CELLS = 10;  // across a texture
  switch (mSpace) {
    case TextureSpace:
      return mapper.resolveTextureSpaceMapping();
    case ObjectSpace:
      return mapper.resolveObjectSpaceMapping(context);
    case WorldSpace:
      return mapper.resolveWorldSpaceMapping();
    case CameraSpace:
      return mapper.resolveCameraSpaceMapping(context);
    case ScreenSpace:
    case RasterSpace:
      return mapper.resolveScreenSpaceMapping(context);
    // Other spaces use the texture's coordinates, enlarged so that the pattern is not a single
    // cell wide.
    default:
      return mapper.resolveTextureMapping(context) * CELLS;
  }
}

float C4DNoiseMap::evalNoise(IShadeContext const& context) const {
  constexpr double SAMPLE_RADIUS = 0.25;
  // Has to precede the mapper, which dereferences the pool: a map made by the default constructor
  // has kind 0 and returns here.
  if (mDetached || !mKind) return 0;
  ShaderMapper mapper(*mMapping.pool, context, nullptr);
  // Depends on the numeric order of the spaces: those from TextureSpace to CameraSpace take solid
  // noise, the others a flat one.
  bool const isFlat = mSpace < TextureSpace || mSpace > CameraSpace;
  ::Vector const point = vectorCast<::Vector>(getPoint(mapper, context)) * mFrequency;
  // The time is fixed at 0, so the pattern does not move.
  double const value = mNoise->Noise(mKind, isFlat, point, 0, mOctaves, mIsAbsolute, SAMPLE_RADIUS, mDetail, mRepeat);
  // up and down again
  return 1 - std::abs(std::fmod(float(value) * mCycles, 2.f) - 1);
}

// Bump requests are turned down, as C4DNoiseMap has no bump evaluation of its own.
bool NoiseShaderReplacement::canReplace(BaseShader* shader, MapProperties properties) const {
  return !(properties.bits & MapProperties::Bump) && HostShaderReplacement::canReplace(shader, properties);
}

EntityHolder<IMap> NoiseShaderReplacement::buildMap(BaseNubrixShader::BuildShaderData const& request,
                                                    BaseShader* shader) const {
  BaseContainer const& parameters = *shader->GetDataInstance();
  return makeEntity<C4DNoiseMap>(parameters, ShaderMappingHelper{request.pool, request.properties},
                                 getLinearColor(request, parameters, CinemaNoise::Color1),
                                 getLinearColor(request, parameters, CinemaNoise::Color2));
}

}
