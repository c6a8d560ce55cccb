#include "nubrixcore/src/Denoise.h"

#include "nubrixcore/src/Hit.h"
#include "nubrixcore/src/RunOnWorkers.h"

namespace Kestal::Nubrix {

namespace {

class ChannelDenoiser {
 public:
  ChannelDenoiser(FrameStore::Layout const& layout, RenderSettings const& settings)
      : mLayout(layout),
        mSize(layout.size),
        mReach(settings.denoiseMode == 2 ? std::clamp(int(std::lround(3 * settings.denoiseRadius)), 1, 12) : 3),
        mRemovesFireflies(settings.removeFireflies) {
    int64_t count = layout.getPixelCount();
    mColor.resize(count);
    mBrightness.resize(count);
    mVariance.resize(count);
    mNoise.resize(count);
    mAlbedo.resize(count);
    mNormal.resize(count);
  }

  // element -1: beauty. The rows may be prepared and smoothed in any order, all of them prepared first.
  void prepareRow(int element, int y) {
    for (int x = 0; x < mSize.x; ++x) {
      int64_t i = int64_t(y) * mSize.x + x;
      std::lock_guard guard(mLayout.tiles->locks[y / TileSamples::SIZE * mLayout.tilesX + x / TileSamples::SIZE]);
      SampleSums const& sums = (*mLayout.sums)[i];
      Float4 const& beauty = (*mLayout.beauty)[i];
      Float4 const& sum = element < 0 ? beauty : (*mLayout.elements[element].plane)[i];
      float weight = element < 0 ? sums.weight : sum[3];
      mColor[i] = weight > 0 ? Rgb(sum[0], sum[1], sum[2]) * (1 / weight) : Rgb();
      mBrightness[i] = getLuminance(mColor[i]);
      // The half of the samples apart from all of them: its square is about the variance of the mean.
      float all = sums.weight > 0 ? getLuminance({beauty[0], beauty[1], beauty[2]}) / sums.weight : 0;
      float apart = sums.oddWeight > 0 ? sums.oddLuminance / sums.oddWeight - all : all;
      float share = all > 0 && element >= 0 ? mBrightness[i] / all : 1;
      mVariance[i] = apart * apart * share * share;
      if (!mLayout.guides) continue;
      Float4 const &albedo = (*mLayout.guides)[i], &normal = (*mLayout.guides)[i + mLayout.getPixelCount()];
      float scale = albedo[3] > 0 ? 1 / albedo[3] : 0;
      mAlbedo[i] = Rgb(albedo[0], albedo[1], albedo[2]) * scale;
      mNormal[i] = Dir(normal[0], normal[1], normal[2]) * scale;
    }
  }

  // One pixel's few samples say little about its noise: its surroundings are asked, too.
  void prepareNoiseRow(int y) {
    constexpr int REACH = 2;
    for (int x = 0; x < mSize.x; ++x) {
      float sum = 0;
      int count = 0;
      for (int ny = std::max(y - REACH, 0); ny <= std::min(y + REACH, mSize.y - 1); ++ny)
        for (int nx = std::max(x - REACH, 0); nx <= std::min(x + REACH, mSize.x - 1); ++nx, ++count)
          sum += mVariance[int64_t(ny) * mSize.x + nx];
      mNoise[int64_t(y) * mSize.x + x] = sum / float(count);
    }
  }

  void smoothRow(int y, PixelPlane<Float4>& out) const {
    for (int x = 0; x < mSize.x; ++x) {
      int64_t own = int64_t(y) * mSize.x + x;
      Rgb sum;
      float weights = 0;
      for (int ny = std::max(y - mReach, 0); ny <= std::min(y + mReach, mSize.y - 1); ++ny)
        for (int nx = std::max(x - mReach, 0); nx <= std::min(x + mReach, mSize.x - 1); ++nx) {
          int64_t other = int64_t(ny) * mSize.x + nx;
          float weight = getGuideWeight(own, other);
          if (weight < 1e-3f) continue;
          weight *= std::exp(-std::max(getPatchDistance(x, y, nx, ny), 0.f));
          sum = sum + getColor(nx, ny) * weight;
          weights += weight;
        }
      Rgb color = weights > 0 ? sum * (1 / weights) : mColor[own];
      out[own] = {{color.r, color.g, color.b, 0}};
    }
  }

 private:
  float getGuideWeight(int64_t a, int64_t b) const {
    Rgb albedo = mAlbedo[a] - mAlbedo[b];
    Dir normal = mNormal[a] - mNormal[b];
    float difference = albedo.r * albedo.r + albedo.g * albedo.g + albedo.b * albedo.b;
    return std::exp(-difference * 100 - dot(normal, normal) * 10);
  }

  // Difference of two 3 x 3 surroundings beyond what their noise explains.
  float getPatchDistance(int x, int y, int nx, int ny) const {
    float ownNoise = mNoise[int64_t(y) * mSize.x + x], otherNoise = mNoise[int64_t(ny) * mSize.x + nx], sum = 0;
    int count = 0;
    for (int dy = -1; dy <= 1; ++dy)
      for (int dx = -1; dx <= 1; ++dx) {
        int ax = x + dx, ay = y + dy, bx = nx + dx, by = ny + dy;
        if (std::min({ax, ay, bx, by}) < 0 || std::max(ax, bx) >= mSize.x || std::max(ay, by) >= mSize.y) continue;
        float difference = mBrightness[int64_t(ay) * mSize.x + ax] - mBrightness[int64_t(by) * mSize.x + bx];
        sum += difference * difference;
        ++count;
      }
    float expected = ownNoise + std::min(ownNoise, otherNoise);
    return (sum / float(count) - expected) / (1e-8f + ownNoise + otherNoise);
  }

  // A pixel far brighter than all around it shows the middle one of its neighbours.
  Rgb getColor(int x, int y) const {
    Rgb const& color = mColor[int64_t(y) * mSize.x + x];
    if (!mRemovesFireflies || x == 0 || y == 0 || x == mSize.x - 1 || y == mSize.y - 1) return color;
    std::pair<float, Rgb const*> around[8];
    int count = 0;
    for (int dy = -1; dy <= 1; ++dy)
      for (int dx = -1; dx <= 1; ++dx)
        if (dx || dy) {
          Rgb const& neighbour = mColor[int64_t(y + dy) * mSize.x + x + dx];
          around[count++] = {getLuminance(neighbour), &neighbour};
        }
    float brightest = std::max_element(around, around + 8)->first;
    if (getLuminance(color) <= 2 * brightest) return color;
    std::nth_element(around, around + 4, around + 8);
    return *around[4].second;
  }

  FrameStore::Layout const& mLayout;
  Pixel mSize;
  int mReach;
  bool mRemovesFireflies;
  std::vector<Rgb> mColor, mAlbedo;
  std::vector<float> mBrightness, mVariance, mNoise;
  std::vector<Dir> mNormal;
};

}

SharedPtr<DenoisedImages> denoise(FrameStore::Layout const& layout, RenderSettings const& settings,
                                  Scheduler& scheduler, std::atomic<bool> const& cancelled,
                                  Function<void(float)> const& progress) {
  Stack<int> channels{-1};
  for (int element = 0; element < layout.elements.size(); ++element)
    if (layout.elements[element].plane && layout.elements[element].data.switchA.get()) channels.push_back(element);

  auto images = makeSharedPtr<DenoisedImages>();
  images->elements.resize(layout.elements.size());
  ChannelDenoiser denoiser(layout, settings);
  for (int i = 0; i < channels.size(); ++i) {
    auto plane = makeSharedPtr<PixelPlane<Float4>>(layout.getPixelCount());
    auto prepare = [&](int y) {
      if (!cancelled) denoiser.prepareRow(channels[i], y);
    };
    auto smooth = [&](int y) {
      if (!cancelled) denoiser.smoothRow(y, *plane);
    };
    auto prepareNoise = [&](int y) {
      if (!cancelled) denoiser.prepareNoiseRow(y);
    };
    runOnWorkers(scheduler, layout.size.y, 4, prepare);
    runOnWorkers(scheduler, layout.size.y, 4, prepareNoise);
    runOnWorkers(scheduler, layout.size.y, 4, smooth);
    if (cancelled) return {};
    (channels[i] < 0 ? images->beauty : images->elements[channels[i]]) = plane;
    progress(float(i + 1) / float(channels.size()));
  }
  return images;
}

}
