/*
 * Supplies a constant colour, or a host shader's sample after a multiplier and an offset. When the
 * core evaluates the mix, the channel data come from the thread's sChannelData; evalOutput is
 * handed its own.
 */
#include "materials/maps/SimpleMaps.h"

#include "cinema/BaseShader.h"
#include "utils/Converter.h"

namespace Kestal::Nubrix {

// The mean is taken once: (0.3, 0.6, 0.9) answers mono calls with 0.6.
SimpleColorMap::SimpleColorMap(Rgb const& color) : mColor(color), mMono(color.getMean()) {}

RgbAlpha SimpleColorMap::evalColorImpl(IShadeContext const&, MapCache*) const { return {mColor, 1}; }
MonoAlpha SimpleColorMap::evalMonoImpl(IShadeContext const&, MapCache*) const { return {mMono, 1}; }
::Vector SimpleColorMap::evalOutput(ChannelData&) const { return Converter::toVector(mColor); }

// One pointer per thread, so host calls that run in parallel do not see each other's data.
thread_local ChannelData* ExternalColorMixMap::sChannelData = nullptr;

static Rgb sampleMix(BaseShader* shader, ChannelData* data, MixInfo const& mix) {
  // Without a shader or channel data the sample is black and only the offset remains. Otherwise
  // 0.5 with multiplier 2 and offset -0.25 gives 0.75.
  Rgb const sample = shader && data ? Converter::toRgb(shader->Sample(data)) : Rgb();
  auto const& [offset, multiplier] = std::tie(mix.colorOffset, mix.colorMultiplier);
  return {sample.r * multiplier[0] + offset[0], sample.g * multiplier[1] + offset[1],
          sample.b * multiplier[2] + offset[2]};
}

RgbAlpha ExternalColorMixMap::evalColorImpl(IShadeContext const&, MapCache*) const {
  return {sampleMix(mShader, sChannelData, mMix), 1};
}
MonoAlpha ExternalColorMixMap::evalMonoImpl(IShadeContext const&, MapCache*) const {
  return {sampleMix(mShader, sChannelData, mMix).getMean(), 1};
}
::Vector ExternalColorMixMap::evalOutput(ChannelData& data) const {
  return Converter::toVector(sampleMix(mShader, &data, mMix));
}
void ExternalColorMixMap::detachFromRenderContext(MaterialPool* pool) {
  AbstractCinemaMap::detachFromRenderContext(pool);
  // Later evaluations no longer touch the shader and give the offset.
  mShader = nullptr;
}

}
