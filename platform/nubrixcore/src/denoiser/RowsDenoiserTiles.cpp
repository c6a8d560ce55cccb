/*
 * Works on tiles of 64 by 24 pixels: weights neighbouring pixels by how alike they are, fits their
 * light by least squares, and averages the fits into the final picture and its elements.
 * smoothGuides writes smoothed albedo and normals, which weighGuides reads later. explainTile
 * takes weights from one half of the samples and has explain fit the other half, adding to mSums
 * and mElementSums. collectRow turns these sums into colours and remaining noise, and smoothRest
 * blends those once more, multiplies the albedo back in and writes the output. collectRow
 * overwrites the planes of ODD_MEAN and the element colours, so fits that still read those rows
 * must be done before.
 */
#include <cstring>
#include <vector>

#include "nubrixcore/src/denoiser/RowsDenoiser.h"

namespace Kestal::Nubrix {

namespace {

// Has to equal Known::CAUSES, which is private and out of reach for the functions here; explain
// hands them matrices of that size, so a mismatch would not compile.
constexpr int CAUSES = 6;

constexpr float square(float x) { return x * x; }
inline float sumSquares(float const* const (&a)[3], float const* const (&b)[3], int x) {
  return square(a[0][x] - b[0][x]) + square(a[1][x] - b[1][x]) + square(a[2][x] - b[2][x]);
}

// GCC finds too few of them by itself where they lie in records.
using Four = float __attribute__((vector_size(16)));
// Copying spares the source any alignment to 16 bytes. Four floats are always read, so four must
// be there.
inline Four load(float const* from) {
  Four result;
  std::memcpy(&result, from, sizeof result);
  return result;
}
inline void store(Four const& values, float* to) { std::memcpy(to, &values, sizeof values); }

// By Cholesky's factors; the diagonal holds their reciprocals.
void factorize(float (&matrix)[CAUSES][CAUSES]) {
  // Reads and writes only the lower triangle, and explain fills no more than that. Row by row,
  // each diagonal is ready before a later row multiplies by it. With 4 in the first corner, 2
  // below it and 5 beside that, the factors are 1/2, 1 and 1/2.
  for (int i = 0; i < CAUSES; ++i)
    for (int j = 0; j <= i; ++j) {
      float rest = matrix[i][j];
      for (int k = 0; k < j; ++k) rest -= matrix[i][k] * matrix[j][k];
      // The lower bound keeps the root real and the reciprocal finite when rounding leaves
      // nothing, or less, of a diagonal.
      matrix[i][j] = i == j ? 1 / std::sqrt(std::max(rest, 1e-9f)) : rest * matrix[j][j];
    }
}

// The answers take the place of the right sides.
template<class Value, int COUNT> void solve(float const (&factors)[CAUSES][CAUSES], Value (&right)[CAUSES][COUNT]) {
  // Forwards through the lower factor, then backwards through its transpose, which is why the
  // indices are swapped below. The diagonal is multiplied, as it already holds reciprocals. Values
  // may be floats or vectors of four, each lane being a right side of its own.
  for (int i = 0; i < CAUSES; ++i)
    for (int c = 0; c < COUNT; ++c) {
      for (int k = 0; k < i; ++k) right[i][c] -= factors[i][k] * right[k][c];
      right[i][c] *= factors[i][i];
    }
  for (int i = CAUSES - 1; i >= 0; --i)
    for (int c = 0; c < COUNT; ++c) {
      for (int k = i + 1; k < CAUSES; ++k) right[i][c] -= factors[k][i] * right[k][c];
      right[i][c] *= factors[i][i];
    }
}

}

// Those that are alike enough, in the order of their rows.
void RowsDenoiser::Neighbours::find(float const* weights, int reach, int64_t centre, int columns) {
  for (int row = -reach; row <= reach; ++row)
    for (int column = -reach; column <= reach; ++column) {
      // Each candidate is written to the next free slot, and the count moves on only if it is
      // kept. The weights must come in this very order, rows outside and columns inside, as
      // explainTile lays them out. The count is not reset, so one object serves one search.
      all[count] = {centre + int64_t(row) * columns + column, *weights++};
      count += all[count].weight >= LEAST_WEIGHT;
    }
}

// Weights from 1 to 0: how much the surroundings of a tile's pixels differ from those of the pixels so far away, beyond
// what their noise explains. In every step-th row.
template<int PATCH>
void RowsDenoiser::compare(int left, int top, int dx, int dy, Guide const& guide, int step, Tile& weights) const {
  // Patches are summed over columns first and then along the row, so their cost grows with the
  // side and not with the area. Planes are read up to PATCH pixels around the tile, and around the
  // shifted tile as well.
  constexpr int SIZE = 2 * PATCH + 1, ALL = WIDTH + 2 * PATCH;
  auto const [colors, noise, tolerance, smallest] = guide;
  float differences[HEIGHT + 2 * PATCH][ALL];
  for (int row = 0; row < HEIGHT + 2 * PATCH; ++row) {
    int const y = top + row - PATCH, x0 = left - PATCH;
    float* const to = differences[row];
    float const* own[3];
    float const* other[3];
    for (int c = 0; c < 3; ++c) {
      own[c] = getRow(colors + c, y) + x0;
      other[c] = getRow(colors + c, y + dy) + x0 + dx;
    }
    float const *const ownNoise = getRow(noise, y) + x0, *const otherNoise = getRow(noise, y + dy) + x0 + dx;
#pragma GCC ivdep
    for (int x = 0; x < ALL; ++x) {
      // Noise of the other pixel excuses a difference only as far as the own noise does: with 1
      // here and 3 there 2 is expected, with 3 here and 1 there 4. Differences below that turn
      // negative and make up for others in the patch.
      float const a = ownNoise[x], b = otherNoise[x], expected = a + (a < b ? a : b);
      to[x] = (sumSquares(own, other, x) - expected) / (smallest + tolerance * (a + b));
    }
  }
  // Rows in between are left unset, so whoever reads the weights must use the same step.
  for (int row = 0; row < HEIGHT; row += step) {
    float columns[ALL];
#pragma GCC ivdep
    for (int x = 0; x < ALL; ++x) {
      float sum = 0;
      for (int i = 0; i < SIZE; ++i) sum += differences[row + i][x];
      columns[x] = sum;
    }
    float* const to = weights[row];
#pragma GCC ivdep
    for (int x = 0; x < WIDTH; ++x) {
      float sum = 0;
      for (int i = 0; i < SIZE; ++i) sum += columns[x + i];
      // One minus a quarter of the patch's mean: a mean of 0 or less gives 1, a mean of 2 gives
      // 0.5 and after the fourth power 0.0625, a mean of 4 or more gives 0. A pixel compared with
      // itself thus always has the weight 1.
      float weight = 1 - sum * (0.25f / (SIZE * SIZE));
      weight = weight < 0 ? 0 : weight > 1 ? 1 : weight;
      to[x] = square(square(weight));
    }
  }
}

// The same for the mean of larger surroundings: it tells faint light from darkness where single pixels are too noisy.
void RowsDenoiser::weighMeans(int left, int top, int dx, int dy, int half, Tile& weights) const {
  // A mean of 7 by 7 pixels has a 49th of their noise. The weight is 1 up to the expected squared
  // difference and 0 from nine times that on. With noise of 0.49 in both, 0.02 is expected; means
  // that are 0.3 apart give 1 - 0.07 / 0.16 = 0.56, to the fourth power about 0.1.
  constexpr float TOLERANCE = 8, SHARE = 1 / square(2 * MEAN_REACH + 1.f), SMALLEST = 1e-20f;
  for (int row = 0; row < HEIGHT; row += STEP) {
    int const y = top + row;
    float const *const own = getRow(ODD_MEAN + half, y) + left,
                       *const other = getRow(ODD_MEAN + half, y + dy) + left + dx,
                       *const ownNoise = getRow(NOISE, y) + left, *const otherNoise = getRow(NOISE, y + dy) + left + dx;
    float* const to = weights[row];
#pragma GCC ivdep
    for (int x = 0; x < WIDTH; ++x) {
      float const expected = (ownNoise[x] + otherNoise[x]) * SHARE;
      float weight = 1 - (square(own[x] - other[x]) - expected) / (SMALLEST + TOLERANCE * expected);
      weight = weight < 0 ? 0 : weight > 1 ? 1 : weight;
      // Multiplies what compare has left there, so compare must run first, with the same step.
      to[x] *= square(square(weight));
    }
  }
}

template<int COUNT>
void RowsDenoiser::addTile(int left, int top, int dx, int dy, int plane, Tile const& weights, Tile& total,
                           Tile (&sums)[COUNT]) const {
  // Adds the shifted pixels of COUNT consecutive planes. Sums and total grow from call to call, so
  // the caller clears them before the first shift. Every row of the weights is read, which needs
  // compare with a step of 1.
  for (int row = 0; row < HEIGHT; ++row) {
    for (int x = 0; x < WIDTH; ++x) total[row][x] += weights[row][x];
    for (int i = 0; i < COUNT; ++i) {
      float const* const other = getRow(plane + i, top + row + dy) + left + dx;
      for (int x = 0; x < WIDTH; ++x) sums[i][row][x] += weights[row][x] * other[x];
    }
  }
}

// Albedo and normals are noisy themselves where something is blurred, or where samples see one layer or another of a
// material. Each for itself: the albedo of round things is smoothed as well, whose normals are nowhere alike.
void RowsDenoiser::smoothGuides(int left, int top) {
  // Without noise, the weight is gone once squared differences average 4e-5, so that clean guides
  // keep fine detail.
  constexpr float SMALLEST = 1e-5f;
  for (auto const& [guide, smooth] : {std::pair{Guide{ALBEDO, ALBEDO_NOISE, 0.5f, SMALLEST}, int(SMOOTH_ALBEDO)},
                                      {Guide{NORMAL, NORMAL_NOISE, 0.5f, SMALLEST}, int(SMOOTH_NORMAL)}}) {
    Tile weights, total = {}, sums[3] = {};
    for (int dy = -GUIDE_REACH; dy <= GUIDE_REACH; ++dy)
      for (int dx = -GUIDE_REACH; dx <= GUIDE_REACH; ++dx) {
        compare<1>(left, top, dx, dy, guide, 1, weights);
        addTile(left, top, dx, dy, guide.colors, weights, total, sums);
      }
    for (int c = 0; c < 3; ++c)
      for (int row = 0; row < HEIGHT; ++row)
        for (int x = 0; x < WIDTH; ++x) getRow(smooth + c, top + row)[left + x] = sums[c][row][x] / total[row][x];
  }
}

void RowsDenoiser::explainTile(int left, int top) {
  // Strict: where both pixels have the noise v, a patch's weight falls to 0 when its squared
  // differences average 3.6 v, while 2 v are expected.
  constexpr float TOLERANCE = 0.2f;
  int const size = 2 * mReach + 1, count = size * size;
  thread_local std::vector<float> weights;
  // All the weights around one pixel lie side by side, as Neighbours::find reads them, and the
  // pixels follow each other at a distance of count. The loop below fills this one shift at a
  // time, hence its stride. The buffer stays with the thread and is not allocated for each tile.
  weights.resize(size_t(count * (WIDTH / STEP) * (HEIGHT / STEP)));
  for (int half = 0; half < 2; ++half) {
    for (int i = 0; i < count; ++i) {
      Tile tile;
      int const dx = i % size - mReach, dy = i / size - mReach;
      compare<3>(left, top, dx, dy, {half ? EVEN : ODD, NOISE, TOLERANCE}, STEP, tile);
      weighMeans(left, top, dx, dy, half, tile);
      float* to = &weights[size_t(i)];
      for (int row = 0; row < HEIGHT; row += STEP)
        for (int x = 0; x < WIDTH; x += STEP, to += count) *to = tile[row][x];
    }
    float* from = weights.data();
    for (int row = 0; row < HEIGHT; row += STEP)
      for (int x = 0; x < WIDTH; x += STEP, from += count)
        if (left + x < mLayout.size.x) explain(left + x, top + row, 1 - half, from);
  }
}

// The light around a pixel as a sum of its causes, by least squares.
void RowsDenoiser::explain(int x, int y, int half, float const* weights) {
  // Results are added to the sums of pixels up to mReach away, beyond the tile too and without
  // locks, so tiles that reach the same pixels must not run at the same time.
  float const albedoNoise = getRow(ALBEDO_NOISE, y)[x], normalNoise = getRow(NORMAL_NOISE, y)[x];
  constexpr float ALBEDO_MATTERS = 7.5f, NORMAL_MATTERS = 10;
  float const normalMatters = NORMAL_MATTERS / (1 + 100 * normalNoise);  // less where something blurs them
  Four const matters{ALBEDO_MATTERS, normalMatters, normalMatters, normalMatters};
  Known const& centre = mKnown[getPlace(x, y)];
  if (centre.isRendered == 0) return;
  Neighbours neighbours;
  neighbours.find(weights, mReach, getPlace(x, y), mColumns);

  // Products of causes, colours and 1, each with each. The last two causes share a vector with that 1.
  Four const origin = load(centre.causes), place{centre.causes[4], centre.causes[5], 0, 0};
  // Everything is taken relative to the centre, which keeps the products small and loses less to
  // rounding. Loading from the fifth cause on also brings in isRendered, which is 1 for all that
  // count; this depends on the order of the fields in Known.
  Four surfaces[4] = {}, places[CAUSES] = {}, colors[CAUSES] = {}, placeSum{}, colorSum{};
  int count = 0;
  for (int i = 0; i < neighbours.count; ++i) {
    auto const [at, alike] = neighbours.all[i];
    Known const& other = mKnown[at];
    Four const a = load(other.causes) - origin, b = load(other.causes + 4) - place, difference = a * a * matters;
    // Narrows the choice by albedo and normal. A difference of 0.2 in the albedo's brightness
    // alone costs 7.5 * 0.04 = 0.3, so 0.7 is left and its fourth power is 0.24. Place costs
    // nothing here.
    float const rest = 1 - (difference[0] + difference[1] + difference[2] + difference[3]);
    float const weight = rest > 0 ? alike * other.isRendered * square(square(rest)) : 0;
    // The list is compacted in place with the final weights. The count never passes i, so no
    // unread entry is lost.
    neighbours.all[count] = {at, weight};
    if (weight < LEAST_WEIGHT) continue;
    ++count;
    Four const weightedA = a * weight, weightedB = b * weight, weightedColor = load(other.colors[half]) * weight;
    for (int k = 0; k < 4; ++k) {
      surfaces[k] += weightedA * a[k];
      places[k] += weightedB * a[k];
      colors[k] += weightedColor * a[k];
    }
    for (int k = 0; k < 2; ++k) {
      places[4 + k] += weightedB * b[k];
      colors[4 + k] += weightedColor * b[k];
    }
    placeSum += weightedB;
    colorSum += weightedColor;
  }
  neighbours.count = count;

  // Causes that are noisy themselves explain less than they seem to.
  constexpr float SMALLEST = 1e-6f;
  float const ofNormals = 30 * normalNoise, noise[CAUSES] = {3 * albedoNoise, ofNormals, ofNormals, ofNormals};
  constexpr int ONE = 2;  // its place beside the last causes
  Causes causes;
  // The sum of the weights. The centre is rendered and like itself, so it is at least 1 and can be
  // divided by.
  causes.scale = 1 / placeSum[ONE];
  Four slopes[CAUSES][1], base = colorSum * causes.scale;
  // From here on sums become means, and products become covariances: the mean of the product less
  // the product of the means. Products of two places are found in the last two rows of places.
  for (int i = 0; i < CAUSES; ++i) causes.means[i] = (i < 4 ? places[i][ONE] : placeSum[i - 4]) * causes.scale;
  for (int i = 0; i < CAUSES; ++i) {
    for (int j = 0; j <= i; ++j) {
      float const product = i < 4 ? surfaces[i][j] : places[j][i - 4];
      causes.matrix[i][j] = product * causes.scale - causes.means[i] * causes.means[j];
    }
    // Noise on the diagonal shrinks a slope: if a cause varies by 0.01 and its noise counts as
    // 0.01, too, its slope is halved when it stands alone. Places have no noise. The small
    // constant gives a cause that is the same everywhere a slope near 0 instead of a division by
    // nothing.
    causes.matrix[i][i] = std::max(causes.matrix[i][i], 0.f) + SMALLEST + noise[i];
    slopes[i][0] = colors[i] * causes.scale - base * causes.means[i];
  }
  factorize(causes.matrix);
  solve(causes.matrix, slopes);
  // Moves the base from the mean of the neighbours to the centre, where all differences are 0.
  for (int i = 0; i < CAUSES; ++i) base -= slopes[i][0] * causes.means[i];
  // The fourth lane becomes 1, so that the weight itself is added there, by which collectRow
  // divides. Slopes leave it alone as long as the unused fourth colour is the same for all.
  base[3] = 1;

  for (int i = 0; i < count; ++i) {
    auto const [at, weight] = neighbours.all[i];
    Four const a = load(mKnown[at].causes) - origin, b = load(mKnown[at].causes + 4) - place;
    Four color = base + slopes[4][0] * b[0] + slopes[5][0] * b[1];
    for (int k = 0; k < 4; ++k) color += slopes[k][0] * a[k];
    float* const to = mSums[at].colors[half];
    // A fitted plane can dip below 0 away from the centre; such light counts as 0, but its weight
    // still counts.
    store(load(to) + (color > 0 ? color : Four{}) * weight, to);
  }
  // Once per pixel, in the pass whose weights come from the even half. Hence collectRow divides
  // elements by the weights of half 0 only.
  if (half == 0 && !mElements.empty()) explainElements(centre, neighbours, causes);
}

// What explains the picture explains its parts: weights and causes are the same.
void RowsDenoiser::explainElements(Known const& centre, Neighbours const& neighbours, Causes const& causes) {
  // Runs over the neighbours twice for each group: first to gather the sums, then to hand out the
  // fitted colours. The weights are those that explain has narrowed.
  auto const forNeighbours = [&](auto const& visit) {
    for (int n = 0; n < neighbours.count; ++n) {
      auto const [at, weight] = neighbours.all[n];
      float values[CAUSES];
      for (int i = 0; i < CAUSES; ++i) values[i] = mKnown[at].causes[i] - centre.causes[i];
      visit(weight, values, at * mElementFloats);
    }
  };
  // Needs mElementFloats to be a multiple of GROUP. Five elements have 15 floats, rounded up to
  // 24, which makes two groups.
  for (int group = 0; group < mElementFloats; group += GROUP) {
    float sums[GROUP] = {}, slopes[CAUSES][GROUP] = {};
    forNeighbours([&](float weight, float const* values, int64_t place) {
      float const* const colors = &mElementColors[place + group];
      float weighted[GROUP];
      for (int k = 0; k < GROUP; ++k) sums[k] += weighted[k] = weight * colors[k];
      for (int i = 0; i < CAUSES; ++i)
        for (int k = 0; k < GROUP; ++k) slopes[i][k] += values[i] * weighted[k];
    });
    for (int i = 0; i < CAUSES; ++i)
      for (int k = 0; k < GROUP; ++k) slopes[i][k] = (slopes[i][k] - causes.means[i] * sums[k]) * causes.scale;
    // The matrix must already be factorized. It depends on causes and weights alone, so only the
    // right sides are new for each group.
    solve(causes.matrix, slopes);
    float base[GROUP];
    for (int k = 0; k < GROUP; ++k) {
      base[k] = sums[k] * causes.scale;
      for (int i = 0; i < CAUSES; ++i) base[k] -= slopes[i][k] * causes.means[i];
    }
    forNeighbours([&](float weight, float const* values, int64_t place) {
      float colors[GROUP];
      for (int k = 0; k < GROUP; ++k) colors[k] = base[k];
      for (int i = 0; i < CAUSES; ++i)
        for (int k = 0; k < GROUP; ++k) colors[k] += slopes[i][k] * values[i];
      float* const to = &mElementSums[place + group];
      for (int k = 0; k < GROUP; ++k) to[k] += weight * (colors[k] > 0 ? colors[k] : 0);
    });
  }
}

// Both halves of the result, and how far they are apart: the noise that is left.
void RowsDenoiser::collectRow(int y) {
  // Rows and columns of the margin take mirrored results, so smoothRest can look past the edges:
  // row -1 is row 0 and row -2 is row 1.
  int const fromY = getInside(y, mLayout.size.y);
  for (int x = -MARGIN; x < mLayout.size.x + MARGIN; ++x) {
    int64_t const from = getPlace(getInside(x, mLayout.size.x), fromY);
    auto const& halves = mSums[from].colors;
    float difference = 0;
    for (int c = 0; c < 3; ++c) {
      float const a = halves[0][c] / halves[0][3], b = halves[1][c] / halves[1][3];
      getRow(COLOR + c, y)[x] = (a + b) / 2;
      difference += square(a - b);
    }
    // The squared difference of independent halves is on average the sum of their variances, and
    // their mean has a quarter of that. Halves of 1.0 and 1.2 give 1.1 with a noise of 0.01 from
    // this channel; the three channels are added.
    getRow(NOISE + 1, y)[x] = difference / 4;
    int64_t const to = getPlace(x, y) * mElementFloats;
    for (int k = 0; k < mElementFloats; ++k)
      mElementColors[to + k] = mElementSums[from * mElementFloats + k] / halves[0][3];
  }
}

void RowsDenoiser::weighGuides(int left, int top, int dx, int dy, Tile& weights) const {
  // Without noise, squared differences of 0.2 in albedo or 0.15 in normals rule a pixel out, and
  // both use up the same allowance: half of each is enough as well. Noise in the guides widens
  // both limits.
  constexpr float ALBEDO_TOLERANCE = 0.2f, NORMAL_TOLERANCE = 0.15f, OF_NOISE = 10;
  for (int row = 0; row < HEIGHT; ++row) {
    auto const getOwn = [&](int plane) { return getRow(plane, top + row) + left; };
    auto const getOther = [&](int plane) { return getRow(plane, top + row + dy) + left + dx; };
    float const *albedo[3], *otherAlbedo[3], *normal[3], *otherNormal[3];
    for (int c = 0; c < 3; ++c) {
      albedo[c] = getOwn(SMOOTH_ALBEDO + c);
      normal[c] = getOwn(SMOOTH_NORMAL + c);
      otherAlbedo[c] = getOther(SMOOTH_ALBEDO + c);
      otherNormal[c] = getOther(SMOOTH_NORMAL + c);
    }
    float const *const albedoNoise = getOwn(ALBEDO_NOISE), *const otherAlbedoNoise = getOther(ALBEDO_NOISE),
                       *const normalNoise = getOwn(NORMAL_NOISE), *const otherNormalNoise = getOther(NORMAL_NOISE);
#pragma GCC ivdep
    for (int x = 0; x < WIDTH; ++x) {
      float const alike =
          1 -
          sumSquares(albedo, otherAlbedo, x) / (ALBEDO_TOLERANCE + OF_NOISE * (albedoNoise[x] + otherAlbedoNoise[x])) -
          sumSquares(normal, otherNormal, x) / (NORMAL_TOLERANCE + OF_NOISE * (normalNoise[x] + otherNormalNoise[x]));
      // Only narrows what compare has written before.
      weights[row][x] *= alike > 0 ? square(square(alike)) : 0;
    }
  }
}

// Along edges, few surroundings are alike: there smaller ones help. Then light becomes colour again.
void RowsDenoiser::smoothRest(int left, int top, DenoisedImages& out) const {
  // Looser than in explainTile: at equal noise v, a patch is ruled out when its squared
  // differences average 14 v, seven times what is expected.
  constexpr float TOLERANCE = 1.5f;
  Tile weights, total = {}, sums[3] = {};
  size_t const floats = size_t(mElementFloats);
  thread_local std::vector<float> elements;
  // Cleared for each tile, as the thread keeps the buffer.
  elements.assign(floats * WIDTH * HEIGHT, 0.f);
  for (int dy = -LAST_REACH; dy <= LAST_REACH; ++dy)
    for (int dx = -LAST_REACH; dx <= LAST_REACH; ++dx) {
      compare<1>(left, top, dx, dy, {COLOR, NOISE, TOLERANCE}, 1, weights);
      weighGuides(left, top, dx, dy, weights);
      addTile(left, top, dx, dy, COLOR, weights, total, sums);
      for (int row = 0; row < HEIGHT && floats > 0; ++row) {
        float const* from = &mElementColors[getPlace(left + dx, top + row + dy) * mElementFloats];
        float* to = &elements[floats * size_t(row * WIDTH)];
        // Elements use the weights of the picture and later its total, so they are blended exactly
        // as it is.
        for (int x = 0; x < WIDTH; ++x, from += floats, to += floats)
          for (size_t k = 0; weights[row][x] > 0 && k < floats; ++k) to[k] += weights[row][x] * from[k];
      }
    }

  for (int y = top; y < std::min(top + HEIGHT, mEnd); ++y)
    for (int x = left; x < std::min(left + WIDTH, mLayout.size.x); ++x) {
      // Pixels that are not rendered keep what the output held before.
      if (mKnown[getPlace(x, y)].isRendered == 0) continue;
      int const row = y - top, column = x - left;
      // The output is indexed by the whole picture without margins, unlike the planes, which go by
      // getPlace.
      int64_t const pixel = int64_t(y) * mLayout.size.x + x;
      for (int c = 0; c < 3; ++c)
        (*out.beauty)[pixel][c] = sums[c][row][column] / total[row][column] * getDivisor(c, x, y);
      float const* const light = floats > 0 ? &elements[floats * size_t(row * WIDTH + column)] : nullptr;
      for (int i = 0; i < mElements.size(); ++i)
        for (int c = 0; c < 3; ++c)
          (*out.elements[mElements[i]])[pixel][c] = light[3 * i + c] / total[row][column] * getDivisor(c, x, y);
      // Comes last, since it adds to the values that were just assigned.
      addKept(x, y, out);
    }
}

// Few samples see a lamp in glass: a pixel inside it that has none takes what those around it have.
void RowsDenoiser::addKept(int x, int y, DenoisedImages& out) const {
  constexpr int SURROUNDED = 6;
  struct Source {
    int64_t pixel;
    float share;
  };
  Source sources[9];
  int count = 0;
  // Places outside the picture are skipped and not mirrored. A pixel on the border has at most
  // five neighbours, fewer than SURROUNDED, so it never borrows.
  auto const add = [&](int column, int row) {
    if (column < 0 || column >= mLayout.size.x || row < 0 || row >= mLayout.size.y) return;
    float const kept = getRow(KEPT, row)[column];
    if (kept > 0) sources[count++] = {int64_t(row) * mLayout.size.x + column, kept};
  };
  // A pixel that has kept something uses only its own. Otherwise at most eight neighbours are
  // found, as the pixel itself adds nothing again.
  add(x, y);
  if (count == 0) {
    for (int i = 0; i < 9; ++i) add(x + i % 3 - 1, y + i / 3 - 1);
    if (count < SURROUNDED) return;
  }
  int64_t const pixel = int64_t(y) * mLayout.size.x + x;
  for (int i = 0; i < count; ++i) {
    auto const [from, kept] = sources[i];
    // A sum divided by its weight is the pixel's mean colour, and the shares are averaged over the
    // sources: six neighbours that each keep 0.5 of a colour of 3 add 0.25 each, 1.5 together. A
    // source without weight adds nothing, but is still counted.
    auto const addTo = [&, share = kept / float(count)](PixelPlane<Float4>& plane, Float4 const& sum, float weight) {
      for (int c = 0; c < 3 && weight > 0; ++c) plane[pixel][c] += share * sum[c] / weight;
    };
    // The weight of the picture is kept in the sample sums, that of an element in its own fourth
    // component.
    addTo(*out.beauty, (*mLayout.beauty)[from], (*mLayout.sums)[from].weight);
    for (int const element : mElements) {
      Float4 const& sum = (*mLayout.elements[element].plane)[from];
      addTo(*out.elements[element], sum, sum[3]);
    }
  }
}

}
