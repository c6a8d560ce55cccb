#pragma once

#include <atomic>

#include "nubrixcore/src/basics/RenderSettings.h"
#include "nubrixcore/src/frame/FrameStore.h"

namespace Kestal::Nubrix {

// Smooths some rows of a picture, and for their sake a margin around them. Of every colour only the light is smoothed:
// it is divided by the albedo, which keeps textures. The samples of each pixel are two halves: pixels that are alike in
// one half smooth each other in the other, so that noise never takes itself for a pattern. Around every second pixel of
// every second row, the light of those alike is explained as a sum of shares of albedo, normal and place; what this
// makes of a pixel counts for it, from all around. So edges stay, which normals know, and the slopes of soft shadows.
// Elements are smoothed as the picture is.
class RowsDenoiser {
 public:
  RowsDenoiser(FrameStore::Layout const&, RenderSettings const&, Stack<int> const& elements, int first, int end);
  // `progress` is told from many threads how much is done, up to 1.
  void run(Scheduler&, std::atomic<bool> const& cancelled, DenoisedImages& out,
           Function<void(float)> const& progress = {});
  static int getMostRows(int width, int elementCount);  // at once, for 300 MB

 private:
  static constexpr int WIDTH = 64, HEIGHT = 24;  // of the tiles that are smoothed at once
  static constexpr int STEP = 2;                 // light is explained around every second pixel

  // How far around a pixel the steps look, the first of them first.
  static constexpr int NOISE_REACH = 2, GUIDE_REACH = 3, HIGHLIGHT_REACH = 2, LIMIT_REACH = 2, ROUGHNESS_REACH = 3,
                       COMMON_REACH = 4, MEAN_REACH = 3, MOST_REACH = 10, LAST_REACH = 4;
  // Hence the margins in which their results are needed, the last of them first: each is that of the next step and its
  // reach. Patches of pixels are compared with one more around them.
  static constexpr int EXPLAINED = LAST_REACH + 2;                      // the noise that is left is a mean, too
  static constexpr int COMMON = EXPLAINED + 2 * MOST_REACH + STEP - 1;  // pixels explain those that explain others
  static constexpr int ROUGH = COMMON + COMMON_REACH;
  static constexpr int LIMITED = ROUGH + ROUGHNESS_REACH;
  static constexpr int MARGIN = LIMITED + LIMIT_REACH;
  static constexpr int SMOOTH_GUIDES = MARGIN - NOISE_REACH - GUIDE_REACH - 1;  // as far as they can be
  static constexpr float OWN_WEIGHT = 1, LEAST_WEIGHT = 1e-3f;

  // What is known of each pixel, in planes. Colours, albedo and normals have three; noise, the variance, has two: of
  // the surroundings, then of the pixel alone.
  enum : int {
    ODD = 0,
    EVEN = 3,
    NOISE = 6,
    ALBEDO = 8,
    NORMAL = 11,
    ALBEDO_NOISE = 14,
    NORMAL_NOISE = 16,
    SMOOTH_ALBEDO = 18,
    SMOOTH_NORMAL = 21,
    COLOR = 24,             // for a light of 1; in the end the result
    ODD_MEAN = COLOR,       // meanwhile the mean brightness around, of each half
    DIRECTION = COLOR + 2,  // and how rough the light around is in one direction
    ODD_LIGHT = 27,
    EVEN_LIGHT,
    HIGHLIGHT,  // brightness around it; 0: it is none
    KEPT,       // what is left out of the smoothing, as a share of the colour
    ROUGHNESS,  // how far a pixel is from the mean of its neighbours
    PLANE_COUNT
  };
  // What explains a pixel's light, and this: of the odd samples and of the others.
  struct Known {
    static constexpr int CAUSES = 6;
    float causes[CAUSES];  // brightness of the albedo, normal, place
    float isRendered;      // 1, or 0
    float unused;          // four at a time are read
    float colors[2][4];    // the last is unused
  };
  struct Sum {
    float colors[2][4];  // the last is their weight
  };
  using Tile = float[HEIGHT][WIDTH];
  struct Guide {
    int colors, noise;
    float tolerance;          // for differences, as a share of the noise
    float smallest = 1e-20f;  // differences that matter
  };
  // Pixels around one that are like it.
  struct Neighbours {
    static constexpr int MOST = (2 * MOST_REACH + 1) * (2 * MOST_REACH + 1);
    struct Neighbour {
      int64_t place;
      float weight;
    } all[MOST + 1];
    int count = 0;
    void find(float const* weights, int reach, int64_t centre, int columns);
  };
  // Of the pixels around one, for explaining their colours by least squares.
  struct Causes {
    float means[Known::CAUSES], matrix[Known::CAUSES][Known::CAUSES], scale;
  };

  int64_t getPixelCount() const { return int64_t(mColumns) * mRows; }
  int64_t getPlace(int x, int y) const { return int64_t(y - mFirst + MARGIN) * mColumns + x + MARGIN; }
  float* getRow(int plane, int y) const { return &mPlanes[plane * getPixelCount() + getPlace(0, y)]; }
  // Beyond its edges the picture is mirrored.
  static int getInside(int i, int size) {
    return std::clamp(i < 0 ? -1 - i : i >= size ? 2 * size - 1 - i : i, 0, size - 1);
  }
  float getDivisor(int channel, int x, int y) const;

  // Before: each for whole rows
  void prepareRow(int y);
  void prepareGuides(int x, int y, Pixel from, SampleSums const&);
  void findHighlights(int y);
  float getDarkness(int x, int y, int side, float limit) const;
  float getLight(int x, int y) const;
  void keepHighlights(int y);
  void limitColor(int x, int y, float (&color)[3], float (&lights)[2]) const;
  void limitRow(int y);
  void prepareElements(int x, int y, float const (&shares)[3]);
  void measureBrightness(int y);
  void measureRoughness(int y);
  void addCommonNoise(int y);
  void averageRow(int from, int reach, int to, int y);

  // Smoothing: for tiles (RowsDenoiserTiles.cpp)
  template<int PATCH> void compare(int left, int top, int dx, int dy, Guide const&, int step, Tile& weights) const;
  void weighMeans(int left, int top, int dx, int dy, int half, Tile& weights) const;
  template<int COUNT>
  void addTile(int left, int top, int dx, int dy, int plane, Tile const& weights, Tile& total,
               Tile (&sums)[COUNT]) const;
  void smoothGuides(int left, int top);
  void explainTile(int left, int top);
  void explain(int x, int y, int half, float const* weights);
  void explainElements(Known const& centre, Neighbours const&, Causes const&);
  void collectRow(int y);
  void smoothRest(int left, int top, DenoisedImages& out) const;
  void addKept(int x, int y, DenoisedImages& out) const;
  void weighGuides(int left, int top, int dx, int dy, Tile& weights) const;

  FrameStore::Layout const& mLayout;
  Stack<int> const& mElements;
  int const mFirst, mEnd, mColumns, mRows, mReach;
  int const mElementFloats;  // of a pixel: three for each, rounded up to whole GROUPs
  bool const mRemovesFireflies;
  mutable PixelPlane<float> mPlanes;
  PixelPlane<Known> mKnown;
  PixelPlane<Sum> mSums;
  PixelPlane<float> mElementColors, mElementSums;
  static constexpr int GROUP = 12;  // floats of elements that are explained at once
};

}
