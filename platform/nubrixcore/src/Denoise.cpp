/*
 * Smooths a noisy picture by weighted means over a square window. For each channel the rows pass
 * through three rounds: prepareRow copies means, noise and guides into planes, prepareSurroundings
 * spreads the noise estimate and tames fireflies, smoothRow weighs neighbours and writes the
 * result. A round reads rows that the one before has written, so it may start only when that one
 * is through with all rows. The frame's sums are read under tile locks in the first round; the
 * later two work on the copied planes alone.
 */
#include "nubrixcore/src/Denoise.h"

#include <bit>
#include <memory>

#include "nubrixcore/src/Hit.h"
#include "nubrixcore/src/RunOnWorkers.h"

namespace Kestal::Nubrix {

namespace {

// std::exp for x up to 0, in a form that the compiler can use for several pixels at once. The result differs from it
// only where that does not matter beside a weight of 1.
inline float getDecay(float x) {
  // Splits e^x into 2^n times e^rest. Adding ROUNDING leaves the nearest integer n in the lowest
  // bits of the double, where it can be moved into the exponent field. For x = -1 the exponent is
  // -1.4427, so n = -1, power = 0.5, rest = -0.307 and the result 0.5 * 0.736 = 0.368. The
  // compiler must not reorder this arithmetic, or the rounding cancels out.
  constexpr double LOG2_E = 1.4426950408889634, LN_2 = 0.6931471805599453, ROUNDING = 0x1.8p52;
  double const exponent = double(std::max(x, -40.f)) * LOG2_E, rounded = exponent + ROUNDING;
  double const power = std::bit_cast<double>((std::bit_cast<uint64_t>(rounded) + 1023) << 52);
  double const rest = (exponent - (rounded - ROUNDING)) * LN_2;
  double series = 1;
  // The Taylor series from its last term inwards; |rest| is at most about 0.35, so eight terms are
  // plenty for a float.
  for (int i = 8; i > 0; --i) series = 1 + series * rest * (1. / i);
  return float(power * series);
}

float square(float x) { return x * x; }

// Goes along whole rows, one step for all of their pixels after the other: so the compiler takes several at once.
class ChannelDenoiser {
 public:
  // In mode 2 a radius of 1.5 gives a reach of 5, thus a window of 11 x 11 pixels; other modes use
  // 7 x 7. The planes start uninitialized, and the layout is kept by reference, so it has to
  // outlive this object.
  ChannelDenoiser(FrameStore::Layout const& layout, RenderSettings const& settings)
      : mLayout(layout),
        mSize(layout.size),
        mReach(settings.denoiseMode == 2 ? std::clamp(int(std::lround(3 * settings.denoiseRadius)), 1, 12) : 3),
        mRemovesFireflies(settings.removeFireflies),
        mValues(std::make_unique_for_overwrite<float[]>(size_t(VALUE_COUNT * layout.getPixelCount()))) {}

  // Three rounds, each for all rows in any order. element -1: beauty
  void prepareRow(int element, int y) {
    float* const to = getRow(0, y);
    int64_t const plane = mLayout.getPixelCount();
    auto const put = [&](int x, int value, float a, float b, float c) {
      to[value * plane + x] = a;
      to[(value + 1) * plane + x] = b;
      to[(value + 2) * plane + x] = c;
    };
    for (int x = 0; x < mSize.x;) {
      // Goes through the row tile by tile and holds one tile's lock at a time, just while its
      // pixels are copied.
      std::lock_guard guard(mLayout.tiles->locks[y / TileSamples::SIZE * mLayout.tilesX + x / TileSamples::SIZE]);
      for (int const end = std::min((x / TileSamples::SIZE + 1) * TileSamples::SIZE, mSize.x); x < end; ++x) {
        int64_t const i = int64_t(y) * mSize.x + x;
        SampleSums const& sums = (*mLayout.sums)[i];
        Float4 const& beauty = (*mLayout.beauty)[i];
        Float4 const& sum = element < 0 ? beauty : (*mLayout.elements[element].plane)[i];
        // The beauty's weight lies in the sums, that of an element in its own fourth component.
        float const weight = element < 0 ? sums.weight : sum[3];
        Rgb const color = weight > 0 ? Rgb(sum[0], sum[1], sum[2]) * (1 / weight) : Rgb();
        put(x, RED, color.r, color.g, color.b);
        // The half of the samples apart from all of them: its square is about the variance of the mean.
        float const brightness = getLuminance(color);
        float const all = sums.weight > 0 ? getLuminance({beauty[0], beauty[1], beauty[2]}) / sums.weight : 0;
        // With a mean of 1.2 for the odd half and 1.0 for all, apart is 0.2 and the variance 0.04.
        // Without odd samples the whole brightness counts as noise.
        float const apart = sums.oddWeight > 0 ? sums.oddLuminance / sums.oddWeight - all : all;
        // Noise is measured on the beauty only; an element gets its part by brightness. One that
        // gives a quarter of the light gets a sixteenth of the variance.
        float const share = all > 0 && element >= 0 ? brightness / all : 1;
        to[BRIGHTNESS * plane + x] = brightness;
        to[VARIANCE * plane + x] = apart * apart * share * share;
        Float4 const albedo = mLayout.guides ? (*mLayout.guides)[i] : Float4();
        Float4 const normal = mLayout.guides ? (*mLayout.guides)[i + plane] : Float4();
        // The normal has no weight of its own and is divided by that of the albedo.
        float const scale = albedo[3] > 0 ? 1 / albedo[3] : 0;
        put(x, ALBEDO, albedo[0] * scale, albedo[1] * scale, albedo[2] * scale);
        constexpr float LIKE_NO_OTHER = 10;  // beside a render region lies nothing that belongs to its picture
        put(x, NORMAL, sums.weight > 0 ? normal[0] * scale : LIKE_NO_OTHER, normal[1] * scale, normal[2] * scale);
      }
    }
  }

  void prepareSurroundings(int y) {
    // One pixel's few samples say little about its noise: its surroundings are asked, too.
    constexpr int REACH = 2;
    int const first = std::max(y - REACH, 0), last = std::min(y + REACH, mSize.y - 1);
    // NOISE becomes the mean of VARIANCE over 5 x 5 pixels, fewer at the border: a corner divides
    // by 3 * 3. Adding up one shift at a time keeps the inner loop a plain run along the row.
    float* const noise = getRow(NOISE, y);
    std::fill_n(noise, mSize.x, 0.f);
    for (int ny = first; ny <= last; ++ny)
      for (int shift = -REACH; shift <= REACH; ++shift) {
        float const* const variance = getRow(VARIANCE, ny) + shift;
        for (int x = std::max(0, -shift); x < std::min(mSize.x, mSize.x - shift); ++x) noise[x] += variance[x];
      }
    for (int x = 0; x < mSize.x; ++x)
      noise[x] /= float((last - first + 1) * (std::min(x + REACH, mSize.x - 1) - std::max(x - REACH, 0) + 1));

    // Firefly removal changes this copy only. RED stays as it was, because other rows may be
    // reading it at the same time.
    for (int channel = 0; channel < 3; ++channel)
      std::copy_n(getRow(RED + channel, y), mSize.x, getRow(SHOWN_RED + channel, y));
    // Pixels at the border lack some of the eight neighbours that removeFirefly reads.
    if (mRemovesFireflies && y > 0 && y < mSize.y - 1)
      for (int x = 1; x < mSize.x - 1; ++x) removeFirefly(x, y);
  }

  void smoothRow(int y, PixelPlane<Float4>& out) const {
    Sums sums(mSize.x);
    for (int ny = std::max(y - mReach, 0); ny <= std::min(y + mReach, mSize.y - 1); ++ny)
      for (int shift = -mReach; shift <= mReach; ++shift) addNeighbours(y, ny, shift, sums);
    for (int x = 0; x < mSize.x; ++x) {
      // The pixel itself is in the window and normally counts with weight 1. The sum fails this
      // test where NaN has got in; then the pixel keeps its own unsmoothed colour.
      bool const isKnown = sums.weights[x] > 0;
      float const scale = isKnown ? 1 / sums.weights[x] : 1;
      Float4& pixel = out[int64_t(y) * mSize.x + x];
      for (int channel = 0; channel < 3; ++channel)
        pixel[channel] = (isKnown ? sums.colors[channel][x] : getRow(RED + channel, y)[x]) * scale;
      pixel[3] = 0;
    }
  }

 private:
  // What is known of each pixel, in planes; colours, albedo and normal have three.
  enum : int { RED = 0, SHOWN_RED = 3, ALBEDO = 6, NORMAL = 9, BRIGHTNESS = 12, VARIANCE, NOISE, VALUE_COUNT };
  float* getRow(int value, int y) const {
    return &mValues[size_t(value * mLayout.getPixelCount() + int64_t(y) * mSize.x)];
  }

  // Of a row; the differences have a pixel more at both ends.
  struct Sums {
    explicit Sums(int width) : weights(size_t(width)) {
      for (auto& color : colors) color.resize(size_t(width));
      for (auto& row : differences) row.resize(size_t(width) + 2);
    }
    std::vector<float> weights, colors[3], differences[3];
  };

  // Looks from every pixel of a row at the one that lies `shift` further in another row.
  void addNeighbours(int y, int ny, int shift, Sums& sums) const {
    // Keeps both pixels inside the row: at width 10 a shift of 2 takes x from 0 to 7, a shift of
    // -2 from 2 to 9.
    int const first = std::max(0, -shift), end = std::min(mSize.x, mSize.x - shift);
    int rows = 0;
    for (int dy = -1; dy <= 1; ++dy) {
      auto& differences = sums.differences[dy + 1];
      // The buffers are used again for each shift, and columns or rows left out below must count
      // as 0.
      std::fill(differences.begin(), differences.end(), 0.f);
      // A row takes part only if it exists around both pixels; rows keeps the count for the mean.
      if (std::min(y, ny) + dy < 0 || std::max(y, ny) + dy >= mSize.y) continue;
      ++rows;
      float const *const own = getRow(BRIGHTNESS, y + dy), *const other = getRow(BRIGHTNESS, ny + dy) + shift;
      // Moved by one, so that above[x] to above[x + 2] are the columns x - 1 to x + 1 and need no
      // test at the ends.
      float* const to = differences.data() + 1;
      for (int x = first; x < end; ++x) to[x] = square(own[x] - other[x]);
    }

    float const *const above = sums.differences[0].data(), *const beside = sums.differences[1].data(),
                       *const below = sums.differences[2].data();
    float const *const ownNoise = getRow(NOISE, y), *const otherNoise = getRow(NOISE, ny) + shift;
    float const *own[6], *other[6], *shown[3];
    for (int i = 0; i < 6; ++i) {
      own[i] = getRow(ALBEDO + i, y);
      other[i] = getRow(ALBEDO + i, ny) + shift;
    }
    for (int channel = 0; channel < 3; ++channel) shown[channel] = getRow(SHOWN_RED + channel, ny) + shift;
    float *const red = sums.colors[0].data(), *const green = sums.colors[1].data(), *const blue = sums.colors[2].data(),
                 *const weights = sums.weights.data();
#pragma GCC ivdep
    for (int x = first; x < end; ++x) {
      // The surfaces
      float const albedo =
          square(own[0][x] - other[0][x]) + square(own[1][x] - other[1][x]) + square(own[2][x] - other[2][x]);
      float const normal =
          square(own[3][x] - other[3][x]) + square(own[4][x] - other[4][x]) + square(own[5][x] - other[5][x]);
      // An albedo that differs by 0.1 in one channel alone lowers the weight to e^-1, about 0.37.
      // Pixels without samples have a normal so far off that nothing is left.
      float const similarity = getDecay(-albedo * 100 - normal * 10);
      // Difference of two 3 x 3 surroundings beyond what their noise explains
      float const difference = above[x] + above[x + 1] + above[x + 2] + beside[x] + beside[x + 1] + beside[x + 2] +
                               below[x] + below[x + 1] + below[x + 2];
      // At either end of the range one column is missing, so the sum is divided by the pixels
      // really compared: 9 inside, 4 in a corner.
      int const columns = 3 - int(x == first) - int(x == end - 1);
      // The neighbour's noise excuses no more than the pixel's own, or a very noisy neighbour
      // would pass as similar to everything. With own noise 0.01, the other's 0.05 and a mean
      // difference of 0.04, distance is (0.04 - 0.02) / 0.06 = 0.33 and the weight factor 0.72.
      float const expected = ownNoise[x] + std::min(ownNoise[x], otherNoise[x]);
      float const distance = (difference / float(rows * columns) - expected) / (1e-8f + ownNoise[x] + otherNoise[x]);
      // A difference below the expected noise earns no extra: the factor stays at 1.
      float const weight = similarity < 1e-3f ? 0 : similarity * getDecay(-std::max(distance, 0.f));
      red[x] += shown[0][x] * weight;
      green[x] += shown[1][x] * weight;
      blue[x] += shown[2][x] * weight;
      weights[x] += weight;
    }
  }

  // A pixel far brighter than all around it shows the middle one of its neighbours.
  void removeFirefly(int x, int y) {
    std::pair<float, int64_t> around[8];
    int count = 0;
    float brightest = 0;
    for (int dy = -1; dy <= 1; ++dy)
      for (int dx = -1; dx <= 1; ++dx)
        if (dx || dy) {
          float const brightness = getRow(BRIGHTNESS, y + dy)[x + dx];
          around[count++] = {brightness, int64_t(y + dy) * mSize.x + x + dx};
          brightest = std::max(brightest, brightness);
        }
    // Beside neighbours of brightness up to 1, a pixel of 2 stays and one of 2.1 is replaced.
    if (getRow(BRIGHTNESS, y)[x] <= 2 * brightest) return;
    // Places the fifth of the eight by brightness. All three channels then come from that one
    // pixel, so no new hue arises. BRIGHTNESS stays as it was, for the neighbours' tests and for
    // the weights.
    std::nth_element(around, around + 4, around + 8);
    for (int channel = 0; channel < 3; ++channel)
      getRow(SHOWN_RED + channel, y)[x] = getRow(RED + channel, 0)[around[4].second];
  }

  FrameStore::Layout const& mLayout;
  Pixel mSize;
  int mReach;
  bool mRemovesFireflies;
  std::unique_ptr<float[]> const mValues;
};

}

SharedPtr<DenoisedImages> denoise(FrameStore::Layout const& layout, RenderSettings const& settings,
                                  Scheduler& scheduler, std::atomic<bool> const& cancelled,
                                  Function<void(float)> const& progress) {
  // -1 stands for the beauty, which is smoothed in every case; the others are indices of elements.
  Stack<int> channels{-1};
  for (int element = 0; element < layout.elements.size(); ++element)
    if (layout.elements[element].plane && layout.elements[element].data.switchA.get()) channels.push_back(element);

  auto images = makeSharedPtr<DenoisedImages>();
  // As long as the layout's list, so that indices agree; elements that are not smoothed keep an
  // empty entry.
  images->elements.resize(layout.elements.size());
  // One set of planes serves all channels in turn; prepareRow fills it anew for each.
  ChannelDenoiser denoiser(layout, settings);
  for (int i = 0; i < channels.size(); ++i) {
    auto plane = makeSharedPtr<PixelPlane<Float4>>(layout.getPixelCount());
    auto prepare = [&](int y) {
      if (!cancelled) denoiser.prepareRow(channels[i], y);
    };
    auto smooth = [&](int y) {
      if (!cancelled) denoiser.smoothRow(y, *plane);
    };
    auto prepareSurroundings = [&](int y) {
      if (!cancelled) denoiser.prepareSurroundings(y);
    };
    // Each call has to return only after its last row, since the next round looks at rows above
    // and below.
    runOnWorkers(scheduler, layout.size.y, 4, prepare);
    runOnWorkers(scheduler, layout.size.y, 4, prepareSurroundings);
    runOnWorkers(scheduler, layout.size.y, 4, smooth);
    // Asked before the plane is stored, as skipped rows leave it incomplete. Channels already done
    // are dropped as well.
    if (cancelled) return {};
    (channels[i] < 0 ? images->beauty : images->elements[channels[i]]) = plane;
    progress(float(i + 1) / float(channels.size()));
  }
  return images;
}

}
