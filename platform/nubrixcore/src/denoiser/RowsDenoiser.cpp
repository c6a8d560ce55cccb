#include "nubrixcore/src/denoiser/RowsDenoiser.h"

#include "nubrixcore/src/basics/Hit.h"
#include "nubrixcore/src/basics/RunOnWorkers.h"

namespace Kestal::Nubrix {

namespace {

constexpr int FAST_REACH = 4, NORMAL_REACH = 8, FAST_PREVIEW = 5, WITH_RADIUS = 2;

int getReach(RenderSettings const& settings, int most) {
  if (settings.denoiseMode == FAST_PREVIEW) return FAST_REACH;
  float const radius = settings.denoiseMode == WITH_RADIUS ? settings.denoiseRadius : 1;
  return std::clamp(int(std::lround(NORMAL_REACH * radius)), 1, most);
}

constexpr float square(float x) { return x * x; }

}

RowsDenoiser::RowsDenoiser(FrameStore::Layout const& layout, RenderSettings const& settings, Stack<int> const& elements,
                           int first, int end)
    : mLayout(layout),
      mElements(elements),
      mFirst(first),
      mEnd(end),
      mColumns(layout.size.x + 2 * MARGIN + WIDTH),  // whole tiles may stand out
      mRows(end - first + 2 * MARGIN + HEIGHT),
      mReach(getReach(settings, MOST_REACH)),
      mElementFloats((3 * elements.size() + GROUP - 1) / GROUP * GROUP),
      mRemovesFireflies(settings.removeFireflies),
      mPlanes(PLANE_COUNT * getPixelCount()),
      mKnown(getPixelCount()),
      mSums(getPixelCount()),
      mElementColors(mElementFloats * getPixelCount()),
      mElementSums(mElementFloats * getPixelCount()) {}

int RowsDenoiser::getMostRows(int width, int elementCount) {
  constexpr size_t BYTES = 300 << 20;
  size_t const ofPixel = PLANE_COUNT * sizeof(float) + sizeof(Known) + sizeof(Sum) +
                         size_t(elementCount + GROUP / 3) * 6 * sizeof(float) * size_t(elementCount > 0);
  return std::max(int(BYTES / ofPixel / size_t(width + 2 * MARGIN + WIDTH)) - 2 * MARGIN - HEIGHT, 2 * HEIGHT);
}

void RowsDenoiser::run(Scheduler& scheduler, std::atomic<bool> const& cancelled, DenoisedImages& out,
                       Function<void(float)> const& progress) {
  auto const forRows = [&](int margin, auto const& work) {
    runOnWorkers(scheduler, mEnd - mFirst + 2 * margin, 4, [&](int row) {
      if (!cancelled) work(mFirst - margin + row);
    });
  };
  // Nearly all of the time goes into three rounds of tiles.
  auto const countTiles = [this](int margin) { return (mEnd - mFirst + 2 * margin + HEIGHT - 1) / HEIGHT; };
  int const explained = EXPLAINED + mReach;
  float const all = float(countTiles(SMOOTH_GUIDES) + countTiles(explained) + countTiles(0));
  std::atomic<int> done{0};
  // Tiles reach into those beside them: every second row of them at a time, so that the sums never depend on chance.
  auto const forTiles = [&](int margin, int parts, auto const& work) {
    int const count = countTiles(margin);
    int const side = parts > 1 ? 0 : margin;
    for (int part = 0; part < parts; ++part)
      runOnWorkers(scheduler, (count + parts - 1 - part) / parts, 1, [&](int i) {
        for (int x = -side; x < mLayout.size.x + side && !cancelled; x += WIDTH)
          work(x, mFirst - margin + (i * parts + part) * HEIGHT);
        if (progress) progress(float(++done) / all);
      });
  };

  // The albedo first, since the light is what it leaves of the colours.
  forRows(MARGIN, [&](int y) { prepareRow(y); });
  forRows(MARGIN - NOISE_REACH, [&](int y) {
    for (int plane : {ALBEDO_NOISE, NORMAL_NOISE}) averageRow(plane + 1, NOISE_REACH, plane, y);
  });
  forTiles(SMOOTH_GUIDES, 1, [&](int x, int y) { smoothGuides(x, y); });
  forRows(MARGIN, [&](int y) { findHighlights(y); });
  forRows(MARGIN - HIGHLIGHT_REACH, [&](int y) { keepHighlights(y); });
  forRows(LIMITED, [&](int y) { limitRow(y); });
  forRows(LIMITED, [&](int y) { measureBrightness(y); });
  forRows(ROUGH, [&](int y) { measureRoughness(y); });
  forRows(LIMITED - NOISE_REACH, [&](int y) { averageRow(NOISE + 1, NOISE_REACH, NOISE, y); });
  forRows(COMMON, [&](int y) {
    addCommonNoise(y);
    for (int half = 0; half < 2; ++half) averageRow(ODD_LIGHT + half, MEAN_REACH, ODD_MEAN + half, y);
  });

  forTiles(explained, 2, [&](int x, int y) { explainTile(x, y); });
  forRows(EXPLAINED, [&](int y) { collectRow(y); });
  forRows(EXPLAINED - 1, [&](int y) { averageRow(NOISE + 1, 1, NOISE, y); });
  forTiles(0, 1, [&](int x, int y) { smoothRest(x, y, out); });
}

// Black things shine, too: what they mirror must not count for ever so much.
float RowsDenoiser::getDivisor(int channel, int x, int y) const {
  constexpr float BLACK = 0.04f;
  x = std::clamp(x, -SMOOTH_GUIDES, mLayout.size.x + SMOOTH_GUIDES - 1);
  y = std::clamp(y, mFirst - SMOOTH_GUIDES, mEnd + SMOOTH_GUIDES - 1);
  return std::max(getRow(SMOOTH_ALBEDO + channel, y)[x], 0.f) + BLACK;
}

void RowsDenoiser::prepareRow(int y) {
  int const fromY = getInside(y, mLayout.size.y);
  for (int x = -MARGIN; x < mLayout.size.x + MARGIN; ++x) {
    int const fromX = getInside(x, mLayout.size.x);
    std::lock_guard guard(mLayout.tiles->locks[fromY / TileSamples::SIZE * mLayout.tilesX + fromX / TileSamples::SIZE]);
    int64_t const pixel = int64_t(fromY) * mLayout.size.x + fromX;
    SampleSums const& sums = (*mLayout.sums)[pixel];
    if (!(sums.weight > 0)) continue;
    mKnown[getPlace(x, y)].isRendered = x == fromX && y == fromY;

    // Both halves have the colour of all samples, and their own brightness.
    Float4 const& beauty = (*mLayout.beauty)[pixel];
    float const evenWeight = sums.weight - sums.oddWeight, all = getLuminance({beauty[0], beauty[1], beauty[2]});
    for (int c = 0; c < 3; ++c) getRow(COLOR + c, y)[x] = all > 0 ? beauty[c] / all : 0;
    bool const hasHalves = sums.oddWeight > 0 && evenWeight > 0;
    getRow(ODD_LIGHT, y)[x] = hasHalves ? sums.oddLuminance / sums.oddWeight : all / sums.weight;
    getRow(EVEN_LIGHT, y)[x] = hasHalves ? (all - sums.oddLuminance) / evenWeight : all / sums.weight;
    if (!hasHalves) getRow(NOISE + 1, y)[x] = 1;  // it may be all noise
    if (mLayout.guides) prepareGuides(x, y, {fromX, fromY}, sums);
  }
}

void RowsDenoiser::prepareGuides(int x, int y, Pixel from, SampleSums const& sums) {
  struct Row {
    int colors, noise;
    float guess;  // of the noise, for the first pass
  };
  int64_t place = int64_t(from.y) * mLayout.size.x + from.x;
  bool const hasHalves = sums.oddWeight > 0 && sums.weight > sums.oddWeight;
  for (auto const& [colors, noise, guess] : {Row{ALBEDO, ALBEDO_NOISE, 0.003f}, Row{NORMAL, NORMAL_NOISE, 0.03f}}) {
    Float4 const& guide = (*mLayout.guides)[place];
    for (int c = 0; c < 3; ++c) getRow(colors + c, y)[x] = guide[c] / sums.weight;
    // How far the odd samples are from all tells their noise.
    float const all = SampleSums::mix({guide[0], guide[1], guide[2]}, from) / sums.weight;
    getRow(noise + 1, y)[x] = hasHalves ? square(guide[3] / sums.oddWeight - all) : guess;
    place += mLayout.getPixelCount();
  }
}

// Lamps in mirrors and glass, far brighter than white: the least of their light would be a glow around them. They are
// found by the darkness around them: the larger, the darker, since light patches of other things are large, too.
void RowsDenoiser::findHighlights(int y) {
  struct Ring {
    int side;
    float factor;
  };
  for (int x = -MARGIN; x < mLayout.size.x + MARGIN; ++x)
    for (auto const [side, factor] : {Ring{3, 10}, Ring{6, 30}, Ring{12, 100}})
      if (float const around = getDarkness(x, y, side, getLight(x, y) / factor); around > 0) {
        getRow(HIGHLIGHT, y)[x] = around;
        break;
      }
}

// How bright a square around a pixel is; 0 unless nearly all of it is darker than the limit.
float RowsDenoiser::getDarkness(int x, int y, int side, float limit) const {
  constexpr int EACH = 6, AROUND = 4 * EACH, MOST_BRIGHT = 4;
  float around[AROUND];
  int count = 0, brightCount = 0;
  for (int i = -side; i < side; i += side / (EACH / 2))
    for (float const light :
         {getLight(x + i, y - side), getLight(x + side, y + i), getLight(x - i, y + side), getLight(x - side, y - i)}) {
      around[count++] = light;
      brightCount += light >= limit;
      if (brightCount > MOST_BRIGHT) return 0;
    }
  std::nth_element(around, around + AROUND / 2, around + AROUND);
  return std::max(around[AROUND / 2], std::numeric_limits<float>::min());
}

float RowsDenoiser::getLight(int x, int y) const {
  x = std::clamp(x, -MARGIN, mLayout.size.x + MARGIN - 1);
  y = std::clamp(y, mFirst - MARGIN, mEnd + MARGIN - 1);
  return (getRow(ODD_LIGHT, y)[x] + getRow(EVEN_LIGHT, y)[x]) / 2;
}

// Fireflies are as bright, but a single sample shows them: it may reach into four pixels, but is in one half. What is
// left of a lamp at its edge belongs to it.
void RowsDenoiser::keepHighlights(int y) {
  constexpr float BRIGHTER = 2;
  constexpr int FEW_HALVES = 3;
  for (int x = HIGHLIGHT_REACH - MARGIN; x < mLayout.size.x + MARGIN - HIGHLIGHT_REACH; ++x) {
    int count = 0, litHalves = 0;
    float sum = 0;
    bool isLit[2] = {};
    auto const look = [&](int column, int row, bool isBeside) {
      float const around = getRow(HIGHLIGHT, row)[column];
      if (around == 0) return;
      bool const hasHalves = getRow(NOISE + 1, row)[column] == 0;
      for (int half = 0; half < 2; ++half) {
        if (getRow(ODD_LIGHT + half, row)[column] <= BRIGHTER * around) continue;
        isLit[half] = true;
        litHalves += isBeside && (half == 0 || hasHalves);
      }
      count += isBeside;
      sum += isBeside ? around : 0;
    };
    for (int i = 0; i < 9; ++i) look(x + i % 3 - 1, y + i / 3 - 1, true);
    if (litHalves <= FEW_HALVES) continue;
    for (int i = 0; i < 25 && !(isLit[0] && isLit[1]); ++i) look(x + i % 5 - 2, y + i / 5 - 2, false);
    if (!isLit[0] || !isLit[1]) continue;
    float const light = getLight(x, y), own = getRow(HIGHLIGHT, y)[x], around = own > 0 ? own : sum / float(count);
    if (light > BRIGHTER * around) getRow(KEPT, y)[x] = 1 - around / light;
  }
}

// Coloured fireflies, as of dispersed light, hardly show in the brightness, by which the halves are known. So a single
// channel that is far brighter than around is limited, unless the halves differ less than it makes them differ. Other
// noise may hide that: as much as there is around.
void RowsDenoiser::limitColor(int x, int y, float (&color)[3], float (&lights)[2]) const {
  constexpr float FIREFLY = 2, DOUBT = 4, LEAST_REST = 0.3f;
  constexpr float BRIGHTNESS[] = {0.2126f, 0.7152f, 0.0722f};
  float const light = getLight(x, y), apart = std::abs(lights[0] - lights[1]) / 2;
  if (apart == 0) return;
  int brightest = -1;
  float share = 0;  // of it that is too much
  for (int c = 0; c < 3; ++c) {
    auto const getValue = [&](int column, int row) {
      return getRow(COLOR + c, row)[column] * getLight(column, row) / getDivisor(c, column, row);
    };
    float const own = getValue(x, y);
    float most = 0;
    for (int i = 0; i < 9 && most < own; ++i)  // samples reach into the next pixels, not into those behind
      if (i != 4) most = std::max(most, FIREFLY * getValue(x + 2 * (i % 3 - 1), y + 2 * (i / 3 - 1)));
    if (most >= own) continue;
    if (brightest >= 0) return;
    brightest = c;
    share = 1 - most / FIREFLY / own;
  }
  if (brightest < 0) return;

  float const part = BRIGHTNESS[brightest] * color[brightest];  // of the pixel's brightness
  float const tooMuch = part * share, rest = 1 - tooMuch;
  if (rest < LEAST_REST) return;  // its brightness shows it
  float noise = 0;
  for (int i = 0; i < 9; ++i) {
    int const column = x + 2 * (i % 3 - 1), row = y + 2 * (i / 3 - 1);
    if (i != 4) noise += std::abs(getRow(ODD_LIGHT, row)[column] - getRow(EVEN_LIGHT, row)[column]) / 2 / 8;
  }
  if (tooMuch * light > apart + DOUBT * noise) return;
  color[brightest] *= 1 - tooMuch / part;
  for (float& channel : color) channel /= rest;
  float& brighter = lights[lights[0] < lights[1]];
  brighter = std::max(brighter - 2 * light * tooMuch, 0.f);
}

// Light that only one half of the samples shows is far brighter than the truth.
void RowsDenoiser::limitRow(int y) {
  constexpr float PLACE_SCALE = 0.1f, FIREFLY = 3;
  for (int x = -LIMITED; x < mLayout.size.x + LIMITED; ++x) {
    Known& known = mKnown[getPlace(x, y)];
    Sum& sum = mSums[getPlace(x, y)];
    float const odd = getRow(ODD_LIGHT, y)[x], even = getRow(EVEN_LIGHT, y)[x], kept = getRow(KEPT, y)[x];
    float const own[] = {getRow(COLOR, y)[x], getRow(COLOR + 1, y)[x], getRow(COLOR + 2, y)[x]};
    float color[] = {own[0], own[1], own[2]}, lights[] = {odd, even};
    if (kept == 0 && mRemovesFireflies) limitColor(x, y, color, lights);
    for (int half = 0; half < 2; ++half) {
      float brightest = 0;
      for (int row = y - 1; row <= y + 1; ++row) {
        float const* const other = getRow(half ? ODD_LIGHT : EVEN_LIGHT, row) + x;
        brightest = std::max({brightest, other[-1], other[0], other[1]});
      }
      if (kept > 0)
        lights[half] = (odd + even) / 2 * (1 - kept);
      else if (mRemovesFireflies)
        lights[half] = std::min(lights[half], FIREFLY * brightest);
    }

    float difference = 0, mean = 0;
    for (int c = 0; c < 3; ++c) {
      float const light = color[c] / getDivisor(c, x, y);
      for (int half = 0; half < 2; ++half) {
        getRow((half ? EVEN : ODD) + c, y)[x] = light * lights[half];
        known.colors[half][c] = known.isRendered * light * lights[half];
        sum.colors[half][c] = OWN_WEIGHT * known.colors[half][c];  // pixels like no other keep their own
      }
      difference += square(light * (lights[0] - lights[1]));
      mean += square(light * lights[0]);
    }
    for (auto& ofHalf : sum.colors) ofHalf[3] = OWN_WEIGHT;
    float& noise = getRow(NOISE + 1, y)[x];
    noise = noise > 0 ? mean : difference / 2;

    known.causes[0] =
        getLuminance({getRow(SMOOTH_ALBEDO, y)[x], getRow(SMOOTH_ALBEDO + 1, y)[x], getRow(SMOOTH_ALBEDO + 2, y)[x]});
    for (int c = 0; c < 3; ++c) known.causes[1 + c] = getRow(SMOOTH_NORMAL + c, y)[x];
    known.causes[4] = float(x) * PLACE_SCALE;
    known.causes[5] = float(y) * PLACE_SCALE;
    if (known.isRendered == 0 || mElements.empty()) continue;
    float shares[3];
    for (int c = 0; c < 3; ++c)
      shares[c] = own[c] * (odd + even) > 0 ? color[c] * (lights[0] + lights[1]) / (own[c] * (odd + even)) : 1;
    prepareElements(x, y, shares);
  }
}

// They have no halves of their own; of each channel they keep the share that the picture keeps.
void RowsDenoiser::prepareElements(int x, int y, float const (&shares)[3]) {
  int64_t const place = getPlace(x, y) * mElementFloats;
  for (int i = 0; i < mElements.size(); ++i) {
    Float4 const& sum = (*mLayout.elements[mElements[i]].plane)[int64_t(y) * mLayout.size.x + x];
    if (!(sum[3] > 0)) continue;
    for (int c = 0; c < 3; ++c) {
      float const color = sum[c] / sum[3] * shares[c] / getDivisor(c, x, y);
      mElementColors[place + 3 * i + c] = color;
      mElementSums[place + 3 * i + c] = OWN_WEIGHT * color;
    }
  }
}

// The halves' light without the albedo; its noise is that of a channel.
void RowsDenoiser::measureBrightness(int y) {
  for (int half = 0; half < 2; ++half)
    for (int x = -LIMITED; x < mLayout.size.x + LIMITED; ++x) {
      float sum = 0;
      for (int c = 0; c < 3; ++c) sum += getRow((half ? EVEN : ODD) + c, y)[x];
      getRow(ODD_LIGHT + half, y)[x] = sum / std::sqrt(3.f);
    }
}

// How far pixels are from the mean of those beside them. Noise is rough in all directions, but patterns are smooth
// along their lines: no pixel is rougher than its surroundings in their smoothest direction.
void RowsDenoiser::measureRoughness(int y) {
  constexpr int REACH = ROUGHNESS_REACH - 1;  // and their neighbours
  constexpr float OF_SMOOTHEST = 2 / square(2 * REACH + 1.f);
  constexpr float BUMPS_MATTER = 30;  // leaves and relief are rough without any noise
  int const first = -ROUGH, end = mLayout.size.x + ROUGH;
  float *const roughness = getRow(ROUGHNESS, y), *const sums = getRow(DIRECTION, y);
  for (int x = first; x < end; ++x) {
    auto const getDifference = [&](int plane) {
      float const *const above = getRow(plane, y - 1), *const own = getRow(plane, y),
                         *const below = getRow(plane, y + 1);
      return own[x] - (own[x - 1] + own[x + 1] + above[x] + below[x]) / 4;
    };
    float ofLight = 0, ofNormals = 0;
    for (int c = 0; c < 3; ++c) {
      ofLight += square((getDifference(ODD + c) + getDifference(EVEN + c)) / 2);
      ofNormals += square(getDifference(SMOOTH_NORMAL + c));
    }
    roughness[x] = ofLight / (1 + BUMPS_MATTER * ofNormals);
  }

  for (Pixel const& step : {Pixel{1, 0}, Pixel{0, 1}, Pixel{1, 1}, Pixel{1, -1}}) {
    std::fill(sums + first, sums + end, 0.f);
    for (int row = y - REACH; row <= y + REACH; ++row)
      for (int shift = -REACH; shift <= REACH; ++shift) {
        auto const get = [&](int half, int steps) {
          return getRow(ODD_LIGHT + half, row + steps * step.y) + shift + steps * step.x;
        };
        float const *const odd = get(0, 0), *const oddBefore = get(0, -1), *const oddAfter = get(0, 1),
                           *const even = get(1, 0), *const evenBefore = get(1, -1), *const evenAfter = get(1, 1);
#pragma GCC ivdep
        for (int x = first; x < end; ++x)
          sums[x] += square((odd[x] + even[x]) / 2 - (oddBefore[x] + oddAfter[x] + evenBefore[x] + evenAfter[x]) / 4);
      }
    for (int x = first; x < end; ++x) roughness[x] = std::min(roughness[x], OF_SMOOTHEST * sums[x]);
  }
}

// Samples that are spread evenly may err alike in both halves. Such noise is everywhere around, edges are not.
void RowsDenoiser::addCommonNoise(int y) {
  constexpr int REACH = COMMON_REACH, COUNT = (REACH + 1) * (REACH + 1);
  constexpr float OF_MIDDLE = 3;  // their mean is larger than the one in the middle of them
  for (int x = -COMMON; x < mLayout.size.x + COMMON; x += 2) {  // it changes slowly
    float around[COUNT];
    int count = 0;
    for (int row = y - REACH; row <= y + REACH; row += 2)
      for (int column = x - REACH; column <= x + REACH; column += 2) around[count++] = getRow(ROUGHNESS, row)[column];
    std::nth_element(around, around + COUNT / 2, around + COUNT);
    float* const noise = getRow(NOISE, y) + x;
    for (int i = 0; i < 2; ++i) noise[i] = std::max(noise[i], OF_MIDDLE * around[COUNT / 2]);
  }
}

// The mean of the surroundings.
void RowsDenoiser::averageRow(int from, int reach, int to, int y) {
  int const first = reach - MARGIN, end = mLayout.size.x + MARGIN - reach;
  float* const sums = getRow(to, y);
  std::fill(sums + first, sums + end, 0.f);
  float const scale = 1 / square(float(2 * reach + 1));
  for (int row = y - reach; row <= y + reach; ++row)
    for (int shift = -reach; shift <= reach; ++shift) {
      float const* const other = getRow(from, row) + shift;
      for (int x = first; x < end; ++x) sums[x] += other[x] * scale;
    }
}

}
