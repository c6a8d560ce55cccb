/*
 * Keeps a picture as averages, so that a later render can read a pixel from it like the result of
 * one sample. The constructor divides the sums of a frame by their weights and mixes in denoised
 * colours; read then fills a sample result from these planes. They are copies, so the frame's sums
 * may change afterwards.
 */
#include "nubrixcore/src/frame/KeptPicture.h"

namespace Kestal::Nubrix {

KeptPicture::KeptPicture(FrameStore::Layout const& layout, DenoisedImages const* denoised, float denoiseAmount)
    : mSize(layout.size) {
  int64_t const pixelCount = layout.getPixelCount();
  // Colours per weight; where that is 0 there was nothing.
  auto const copy = [&](PixelPlane<Float4> const& sums, auto const& getWeight, PixelPlane<Float4> const* smooth,
                        int planes = 1) {
    auto const colors = makeSharedPtr<PixelPlane<Float4>>(planes * pixelCount);
    for (int64_t i = 0; i < planes * pixelCount; ++i) {
      float const weight = getWeight(i);
      if (weight == 0) continue;
      Float4& color = (*colors)[i];
      // An element is divided by its own fourth value, which so becomes 1: 6, 3, 0 and 3 turn into
      // 2, 1, 0 and 1.
      for (int channel = 0; channel < 4; ++channel) color[channel] = sums[i][channel] / weight;
      // The fourth channel is not denoised. An amount of 0.25 moves a colour of 2 towards 4 as far
      // as 2.5.
      for (int channel = 0; channel < 3 && smooth; ++channel)
        color[channel] += ((*smooth)[i][channel] - color[channel]) * denoiseAmount;
    }
    return colors;
  };
  // The two guide planes lie one behind the other and share the samples of their pixel, hence the
  // remainder.
  auto const getSamples = [&](int64_t i) { return (*layout.sums)[i % pixelCount].weight; };
  mBeauty = copy(*layout.beauty, getSamples, denoised ? denoised->beauty.get() : nullptr);
  if (layout.guides) mGuides = copy(*layout.guides, getSamples, nullptr, 2);
  for (int element = 0; element < layout.elements.size(); ++element) {
    PixelPlane<Float4> const* const sums = layout.elements[element].plane.get();
    // There may be fewer denoised elements than elements; the rest keep their plain averages.
    bool const isDenoised = denoised && element < denoised->elements.size();
    mElements.push_back(sums ? copy(
                                   *sums, [&](int64_t i) { return (*sums)[i][3]; },
                                   isDenoised ? denoised->elements[element].get() : nullptr)
                             : Plane());
  }
}

// The pixel must lie within getSize(), and result needs room for as many elements as the layout
// had. Parts the picture lacks are left untouched in result.
void KeptPicture::read(Pixel pixel, SampleResult& result) const {
  int64_t const i = int64_t(pixel.y) * mSize.x + pixel.x;
  auto const getColor = [](Float4 const& value) { return Rgb(value[0], value[1], value[2]); };
  result.radiance = getColor((*mBeauty)[i]);
  result.alpha = (*mBeauty)[i][3];
  if (mGuides) {
    Float4 const& normal = (*mGuides)[i + int64_t(mSize.x) * mSize.y];
    result.albedo = getColor((*mGuides)[i]);
    result.normal = {normal[0], normal[1], normal[2]};
  }
  for (int element = 0; element < mElements.size(); ++element)
    if (mElements[element]) result.elements[element] = (*mElements[element])[i];
}

}
