/*
 * Spreads image work over the processors, blurs images, and makes the glow that bright spots cast.
 * For a glow, makeBright sizes a small buffer, gather fills it with what exceeds the threshold,
 * make turns it into halos and streaks, and add lays the result, enlarged, over a part of the full
 * image. Gathering may go strip by strip, but make needs all strips to be in. Loops over rows and
 * columns run through forParts, which returns once its parts are finished, so each stage can read
 * what the one before wrote. Blurring and adding change the colours and leave the fourth channel
 * as it was.
 */
#include "nubrixcore/src/frame/ImageFilters.h"

#include <tbb/blocked_range.h>
#include <tbb/parallel_for.h>

#include <array>
#include <vector>

#include "nubrixcore/src/basics/Hit.h"
#include "tintora/MapMath.h"

#ifdef __SANITIZE_THREAD__
#include <sanitizer/tsan_interface.h>
#endif

namespace Kestal::Nubrix {

namespace {

// Work that libtbb hands to another thread: the thread sanitizer does not see it and would take all of it for races.
struct Handover {
#ifdef __SANITIZE_THREAD__
  // What was written before give() counts as visible after take() on the same object, so forParts
  // needs one pair for the way into the loop and one for the way out.
  void give() { __tsan_release(this); }
  void take() { __tsan_acquire(this); }
#else
  void give() {}
  void take() {}
#endif
};

}

void forParts(int count, int smallestPart, std::function<void(int first, int end)> const& body) {
  static Handover begun, done;
  begun.give();
  // The calling thread waits here. Parts overlap in time, so body may write only to what belongs
  // to its own indices; a count of 0 never calls it.
  tbb::parallel_for(tbb::blocked_range<int>(0, count, size_t(smallestPart)), [&](auto const& part) {
    begun.take();
    body(part.begin(), part.end());
    done.give();
  });
  done.take();
}

// ---- blur

namespace {

constexpr int ROUNDS = 3;  // boxes that come close to a bell curve

// Box radius whose third repetition has the wanted standard deviation.
float getBoxRadius(float radius) { return (std::sqrt(4 * radius * radius + 1) - 1) / 2; }

// The radius need not be whole: pixels inside the window count 1, the two just outside it count
// the fraction. A deviation of 2 gives a box radius of 1.56, so reach is 1, edge 0.56 and norm 1 /
// 4.12. Both vectors need the same length, at least 1; what source held is lost.
void blurLine(std::vector<Float4>& line, std::vector<Float4>& source, float radius) {
  int const length = int(line.size()), reach = int(radius);
  float const edge = radius - float(reach), norm = 1 / (1 + 2 * radius);
  for (int round = 0; round < ROUNDS; ++round) {
    // The result of the last round becomes the source of the next, and its old source is free to
    // be overwritten.
    std::swap(line, source);
    auto const held = [&](int i) -> Float4 const& { return source[std::clamp(i, 0, length - 1)]; };
    std::array<double, 3> sum{};  // of floats it would drift along the line
    for (int i = -reach; i <= reach; ++i)
      for (int channel = 0; channel < 3; ++channel) sum[channel] += held(i)[channel];
    for (int i = 0; i < length; ++i) {
      Float4 const &before = held(i - reach - 1), &after = held(i + reach + 1), &leaving = held(i - reach);
      for (int channel = 0; channel < 3; ++channel) {
        line[i][channel] = (float(sum[channel]) + edge * (before[channel] + after[channel])) * norm;
        // The window moves on by one: the pixel to its right comes in, its leftmost goes out. So
        // the cost per pixel does not grow with the radius.
        sum[channel] += double(after[channel]) - leaving[channel];
      }
      // Coverage is carried through unblurred; without this line the swap would bring up whatever
      // the other vector held.
      line[i][3] = source[i][3];
    }
  }
}

}

// Each round looks one pixel further than its whole reach. A deviation of 2 has a box radius of
// 1.56, which makes 3 * (1 + 1) = 6 pixels.
int getBlurReach(float radius) { return radius > 0 ? ROUNDS * (int(getBoxRadius(radius)) + 1) : 0; }

void blur(ImageBuffer& image, float radius) {
  // Written this way round, the test also stops a radius that is not a number. Empty images must
  // stop here because blurLine clamps to length - 1.
  if (!(radius > 0) || image.pixels.empty()) return;
  float const box = getBoxRadius(radius);
  forParts(image.height, 8, [&](int first, int end) {
    std::vector<Float4> line(image.width), scratch(image.width);
    for (int y = first; y < end; ++y) {
      std::copy_n(&image.at(0, y), image.width, line.data());
      blurLine(line, scratch, box);
      std::copy_n(line.data(), image.width, &image.at(0, y));
    }
  });
  // Columns are taken side by side: each row is then read in one piece.
  constexpr int TOGETHER = 8;
  // Rounded up, so the last group may be narrower: 20 columns make 3 groups, the last one with 4.
  forParts((image.width + TOGETHER - 1) / TOGETHER, 1, [&](int first, int end) {
    std::array<std::vector<Float4>, TOGETHER> columns;
    std::vector<Float4> scratch(image.height);
    for (int part = first; part < end; ++part) {
      int const start = part * TOGETHER, count = std::min(TOGETHER, image.width - start);
      for (auto& column : columns) column.resize(image.height);
      for (int y = 0; y < image.height; ++y)
        for (int i = 0; i < count; ++i) columns[i][y] = image.at(start + i, y);
      for (int i = 0; i < count; ++i) blurLine(columns[i], scratch, box);
      for (int y = 0; y < image.height; ++y)
        for (int i = 0; i < count; ++i) image.at(start + i, y) = columns[i][y];
    }
  });
}

// ---- bloom and glare

namespace {

constexpr int SHRINKING = 4;  // halos and streaks are soft: a sixteenth of the pixels shows them as well

// Both images must have the same size.
void addScaled(ImageBuffer& target, ImageBuffer const& added, float factor) {
  for (int i = 0; i < target.pixels.size(); ++i)
    for (int channel = 0; channel < 3; ++channel) target.pixels[i][channel] += added.pixels[i][channel] * factor;
}

// The profile of a streak: how much a spot adds at each distance, in straight pieces. The sum over a straight piece
// follows from sums of sums at its ends, so that a streak costs the same whatever its length.
class StreakProfile {
 public:
  // reach must be at least 1. As there is at most one piece per pixel on each side, the rounded
  // places stay distinct and no slope is divided by 0.
  StreakProfile(Glow const& glow, int reach) : reach(reach) {
    int const pieces = std::min(reach, 16);
    std::vector<Knot> knots;
    for (int i = -pieces; i <= pieces; ++i) {
      // Full in the middle and 0 at both ends; halfway out a quarter is left.
      float const away = float(std::abs(i)) / float(pieces), fade = (1 - away) * (1 - away);
      float const phase = 2 * HALF_TURN * (away + glow.colorShift);
      Knot knot{int(std::lround(double(i) * reach / pieces)), {}};
      for (int channel = 0; channel < 3; ++channel) {
        constexpr float SPECTRUM[] = {0, 1, -1};
        float const color = 0.5f + 0.5f * std::cos(phase - SPECTRUM[channel] * 2 * HALF_TURN / 3);
        // Divided by the reach, a longer streak is fainter and brings about the same light in
        // total.
        knot.value[channel] = fade * MapMath::mix(1, color, glow.colorIntensity) / float(reach);
      }
      knots.push_back(knot);
    }
    // How much the slope changes at each of them.
    for (size_t i = 0; i < knots.size(); ++i) {
      Knot bend{knots[i].place, {}};
      for (int channel = 0; channel < 3; ++channel) {
        auto const slope = [&](size_t from) {
          return (knots[from + 1].value[channel] - knots[from].value[channel]) /
                 (knots[from + 1].place - knots[from].place);
        };
        // Beyond the profile the slope is 0, so the outermost knots bend by the whole slope of
        // their piece. For a reach of 1 and a middle value of v the bends are v, -2v and v.
        bend.value[channel] = (i + 1 < knots.size() ? slope(i) : 0) - (i > 0 ? slope(i - 1) : 0);
      }
      mBends.push_back(bend);
    }
  }

  int const reach;

  // sums[i]: of the sums of all pixels before i - reach
  Float4 evaluate(std::vector<std::array<double, 3>> const& sums, int place) const {
    // With the bends v, -2v and v, and S for the sums of sums, v * (S(x - 1) - 2 * S(x) + S(x +
    // 1)) is just v times pixel x. Large numbers nearly cancel each other here, which floats would
    // not survive on long lines.
    std::array<double, 3> result{};
    for (Knot const& bend : mBends) {
      auto const& sum = sums[place + reach + bend.place];
      for (int channel = 0; channel < 3; ++channel) result[channel] += bend.value[channel] * sum[channel];
    }
    return {{float(result[0]), float(result[1]), float(result[2]), 0}};
  }

 private:
  struct Knot {
    int place;
    std::array<double, 3> value;
  };
  std::vector<Knot> mBends;
};

// Lines through every bright spot, their colour running through the spectrum outwards. The image is walked along
// parallel lines, one for each row (or column, for steep ones), and every pixel lies between two of them.
void addStreak(ImageBuffer& target, ImageBuffer const& bright, Glow const& glow, float angle, float length) {
  float const alongX = std::cos(angle), alongY = std::sin(angle);
  // Walking along the longer axis keeps the slope within -1 … 1. For steep streaks x and y change
  // roles from here on, in the buffer of lines too.
  bool const isSteep = std::abs(alongY) > std::abs(alongX);
  float const slope = isSteep ? alongX / alongY : alongY / alongX;
  int const width = isSteep ? bright.height : bright.width, height = isSteep ? bright.width : bright.height;
  auto const at = [&](auto& image, int x, int y) -> auto& { return isSteep ? image.at(y, x) : image.at(x, y); };
  StreakProfile const profile(glow,
                              std::max(1, int(std::lround(length * std::max(std::abs(alongX), std::abs(alongY))))));

  float const drift = slope * float(width - 1);
  int const firstLine = int(std::floor(std::min(-drift, 0.f))),
            lineCount = int(std::ceil(float(height - 1) + std::max(-drift, 0.f))) + 2 - firstLine;
  ImageBuffer lines(width, lineCount);
  forParts(lineCount, 8, [&](int first, int end) {
    std::vector<std::array<double, 3>> sums(width + 2 * profile.reach + 1);
    for (int line = first; line < end; ++line) {
      std::array<double, 3> sum{}, sumOfSums{};
      // The walk starts a reach before the image and ends a reach behind it, so that every place
      // evaluate asks for is filled. Out there the border pixels repeat.
      for (int x = -profile.reach; x <= width + profile.reach; ++x) {
        // Stored before pixel x is added, as evaluate counts on.
        sums[x + profile.reach] = sumOfSums;
        float const y = std::clamp(float(line + firstLine) + slope * float(x), 0.f, float(height - 1));
        // Leaves room for the row above, except in an image of a single row, where both are the
        // same.
        int const column = std::clamp(x, 0, width - 1), row = std::min(int(y), std::max(height - 2, 0));
        Float4 const &below = at(bright, column, row), &above = at(bright, column, std::min(row + 1, height - 1));
        for (int channel = 0; channel < 3; ++channel) {
          sum[channel] += MapMath::mix(below[channel], above[channel], y - float(row));
          sumOfSums[channel] += sum[channel];
        }
      }
      for (int x = 0; x < width; ++x) lines.at(x, line) = profile.evaluate(sums, x);
    }
  });
  forParts(height, 16, [&](int first, int end) {
    for (int y = first; y < end; ++y)
      for (int x = 0; x < width; ++x) {
        // The equation of the lines turned round: which of them passes at or just below this
        // pixel, and how far above it the pixel lies.
        float const place = float(y) - slope * float(x) - float(firstLine);
        int const line = std::clamp(int(place), 0, lineCount - 2);
        for (int channel = 0; channel < 3; ++channel)
          at(target, x, y)[channel] +=
              MapMath::mix(lines.at(x, line)[channel], lines.at(x, line + 1)[channel], place - float(line));
      }
  });
}

}

// Rounded up, so that an incomplete block at the edge gets a pixel as well: 1921 columns make 481.
ImageBuffer Glow::makeBright(Pixel fullSize) {
  return {(fullSize.x + SHRINKING - 1) / SHRINKING, (fullSize.y + SHRINKING - 1) / SHRINKING};
}

// Rows 8 to 16 fill rows 2 and 3 of bright, so different strips write to different rows. The image
// must hold the full width.
void Glow::gather(ImageBuffer const& image, int first, int end, ImageBuffer& bright) const {
  forParts((end - first + SHRINKING - 1) / SHRINKING, 4, [&](int firstLine, int endLine) {
    for (int y = first / SHRINKING + firstLine; y < first / SHRINKING + endLine; ++y)
      for (int x = 0; x < bright.width; ++x) {
        Float4 sum;
        for (int row = 0; row < SHRINKING; ++row)
          for (int column = 0; column < SHRINKING; ++column) {
            // Blocks that stick out of the whole image repeat its last column or row; taking off
            // the origin then gives the place within this part.
            Float4 const& pixel = image.at(std::min(x * SHRINKING + column, image.fullSize.x - 1) - image.origin.x,
                                           std::min(y * SHRINKING + row, image.fullSize.y - 1) - image.origin.y);
            // The threshold comes off before averaging, so that a lone spot is not lost among dark
            // neighbours: one pixel of 17 over a threshold of 1 leaves 16 / 16 = 1.
            for (int channel = 0; channel < 3; ++channel) sum[channel] += std::max(pixel[channel] - threshold, 0.f);
          }
        for (int channel = 0; channel < 3; ++channel) bright.at(x, y)[channel] = sum[channel] / (SHRINKING * SHRINKING);
      }
  });
}

ImageBuffer Glow::make(ImageBuffer const& bright) const {
  ImageBuffer result(bright.width, bright.height);
  if (bright.pixels.empty()) return result;
  float const reach = size / 100 * float(bright.width);

  // Bloom: narrow, middle and wide halos on top of each other.
  ImageBuffer halo = bright;
  // Each pass blurs the halo of the pass before, and deviations add up as squares. With 480
  // columns and a size of 8.5 the reach is 40.8; passes of 5.1, 10.2 and 20.4 give halos of about
  // 5.1, 11.4 and 23.4.
  for (float const share : {0.25f, 0.5f, 1.f}) {
    blur(halo, reach * share / 2);
    addScaled(result, halo, 0.1f * bloom);
  }

  // Glare
  if (!(glare > 0)) return result;
  // Kept apart from the halos, so that the blur below softens the streaks alone.
  ImageBuffer lines(bright.width, bright.height);
  // A streak runs both ways from its spot, so half a turn is shared out: 3 streaks with a rotation
  // of 15 lie at 15, 75 and 135 degrees.
  for (int streak = 0; streak < streaks; ++streak)
    addStreak(lines, bright, *this, (rotation + 180 * float(streak) / float(streaks)) * HALF_TURN / 180, reach * 2);
  blur(lines, streakBlur * reach / 4);
  addScaled(result, lines, 0.2f * glare);
  return result;
}

void Glow::add(ImageBuffer& part, ImageBuffer const& glow) {
  if (glow.pixels.empty()) return;
  float const scaleX = float(glow.width) / float(part.fullSize.x), scaleY = float(glow.height) / float(part.fullSize.y);
  // Between the pixels, the borders held.
  struct Place {
    int from, to;
    float share;
  };
  auto const find = [](int pixel, float scale, int count) {
    // Pixel centres are matched, not corners. At a scale of a quarter, pixel 5 falls on 5.5 / 4 -
    // 0.5 = 0.875, and pixel 0 on -0.375, which is held at 0.
    float const place = std::clamp((float(pixel) + 0.5f) * scale - 0.5f, 0.f, float(count - 1));
    return Place{int(place), std::min(int(place) + 1, count - 1), place - std::floor(place)};
  };
  std::vector<Place> columns;
  // Places follow from the position in the whole image, so parts treated separately meet without a
  // seam. Columns are the same for each row and need finding only once.
  for (int x = 0; x < part.width; ++x) columns.push_back(find(part.origin.x + x, scaleX, glow.width));
  forParts(part.height, 8, [&](int first, int end) {
    for (int y = first; y < end; ++y) {
      Place const row = find(part.origin.y + y, scaleY, glow.height);
      Float4 const *const lower = &glow.at(0, row.from), *const upper = &glow.at(0, row.to);
      for (int x = 0; x < part.width; ++x) {
        auto const& [from, to, share] = columns[x];
        for (int channel = 0; channel < 3; ++channel)
          part.at(x, y)[channel] +=
              MapMath::mix(MapMath::mix(lower[from][channel], lower[to][channel], share),
                           MapMath::mix(upper[from][channel], upper[to][channel], share), row.share);
      }
    }
  });
}

}
