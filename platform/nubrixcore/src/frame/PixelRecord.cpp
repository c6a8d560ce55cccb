/*
 * Turns the state of pixels into flat runs of floats and adds such runs to a frame again. copy and
 * takeRow write records through copyPixel; add and addRow check them and add them through
 * addPixels. Both ways lock the tile whose pixels they touch, one tile at a time, so they can run
 * beside each other. The order of values in getNames, copyPixel and the offsets used for reading
 * has to stay the same. Values that cannot be right are left out and reported by a result of
 * false, while the rest is still added.
 */
#include "nubrixcore/src/frame/PixelRecord.h"

#include <atomic>

#include "nubrixcore/src/frame/ImageFilters.h"

namespace Kestal::Nubrix {

namespace {

constexpr float BRIGHTEST = 1e12f;  // of a sample; the sun itself has some millions

bool areBelow(float const* values, int count, float limit) {
  // A comparison with something that is not a number is false, so such values fail here just as
  // infinite ones do.
  return std::all_of(values, values + count, [&](float value) { return std::abs(value) <= limit; });  // numbers, too
}

void addTo(Float4& sum, float const* value) {
  for (int channel = 0; channel < 4; ++channel) sum[channel] += value[channel];
}
float* put(Float4 const& value, float* to) { return std::copy(value.v, value.v + 4, to); }

// Calls visit(pixel, tile, place in the row) for some pixels of a row, with their tile locked.
template<class Visit>
void visitRow(FrameStore::Layout& layout, int const left, int const right, int const y, Visit const& visit) {
  // Goes from tile border to tile border, so that a lock is taken once per stretch and released
  // before the next one is taken.
  for (int x = left; x < right;) {
    int const tile = y / TileSamples::SIZE * layout.tilesX + x / TileSamples::SIZE;
    int const tileEnd = std::min((x / TileSamples::SIZE + 1) * TileSamples::SIZE, right);
    std::lock_guard guard(layout.tiles->locks[tile]);
    for (; x < tileEnd; ++x) visit(int64_t(y) * layout.size.x + x, tile, x - left);
  }
}
// The same for all pixels of the part, with their place in it.
template<class Visit> void visitPixels(FrameStore::Layout& layout, FrameRegion const& part, Visit const& visit) {
  // Records start with the highest row: for a part from y 10 to 14, row 0 is y 13. Each pixel has
  // its own place, so rows can be written side by side.
  int const width = part.max.x - part.min.x, height = part.max.y - part.min.y;
  forParts(height, 8, [&](int first, int end) {
    for (int row = first; row < end; ++row)
      visitRow(layout, part.min.x, part.max.x, part.max.y - 1 - row,
               [&](int64_t pixel, int tile, int x) { visit(pixel, tile, int64_t(row) * width + x); });
  });
}

}

PixelRecord PixelRecord::of(FrameStore::Layout const& layout, bool hasPlans) {
  return {layout.elements.size(), hasPlans, bool(layout.guides)};
}

std::vector<std::string> PixelRecord::getNames() const {
  // One name for each float, in the order in which copyPixel writes them.
  std::vector<std::string> names{"R", "G", "B", "A", "weight", "count", "oddLuminance", "oddWeight"};
  if (hasPlans) names.insert(names.end(), {"planTarget", "planRate", "planPasses"});
  for (int element = 0; element < elementCount; ++element)
    for (char const* channel : {"R", "G", "B", "weight"}) {
      char name[32];
      std::snprintf(name, sizeof name, "element%03d.%s", element, channel);
      names.push_back(name);
    }
  if (hasGuides)
    for (char const* guide : {"albedo", "normal"})
      for (char const* channel : {".R", ".G", ".B", guidesVersion == 1 ? ".weight" : ".odd"})
        names.push_back(std::string(guide) + channel);
  return names;
}

// The target needs getSize() floats for every pixel of the part.
void PixelRecord::copy(FrameStore::Layout& layout, FrameRegion const& part, float* to) const {
  int const size = getSize();
  visitPixels(layout, part,
              [&](int64_t pixel, int tile, int64_t place) { copyPixel(layout, pixel, tile, to + place * size); });
}

void PixelRecord::takeRow(FrameStore::Layout& layout, int left, int right, int y, float* to) const {
  int const size = getSize();
  visitRow(layout, left, right, y, [&](int64_t pixel, int tile, int place) {
    copyPixel(layout, pixel, tile, to + place * size);
    // Cleared under the same lock as the copy, so that nothing added by addRow in between can be
    // lost or counted twice.
    layout.clearPixel(pixel);
  });
}

// The record must fit the layout, as one made by of() does: elements are taken from the layout
// itself, and hasGuides needs its guides to be there. Returns the place behind the last float
// written.
float* PixelRecord::copyPixel(FrameStore::Layout const& layout, int64_t pixel, int tile, float* to) const {
  to = put((*layout.beauty)[pixel], to);
  SampleSums const& sums = (*layout.sums)[pixel];
  for (float const value : {sums.weight, sums.count, sums.oddLuminance, sums.oddWeight}) *to++ = value;
  // A plan belongs to a tile, so all pixels of the tile repeat it.
  TilePlan const& plan = layout.tiles->plans[tile];
  if (hasPlans)
    for (float const value : {plan.target, plan.rate, float(plan.passes)}) *to++ = value;
  // An element without a plane still takes up its four floats, or everything behind it would
  // shift.
  for (ElementChannel const& element : layout.elements)
    to = put(element.plane ? (*element.plane)[pixel] : Float4(), to);
  for (int guide = 0; hasGuides && guide < 2; ++guide)
    to = put((*layout.guides)[pixel + guide * layout.getPixelCount()], to);
  return to;
}

bool PixelRecord::isPossible(float const* pixel) {
  // Sums may grow with the number of samples: a count of 100 allows up to 1e14. Plans, elements
  // and guides are not looked at here.
  return isCount(pixel[Count]) && areBelow(pixel, Plan, BRIGHTEST * std::max(pixel[Count], 1.f));
}

// targets gives for each element of the record its index in the layout, or a negative number to
// leave it out.
bool PixelRecord::add(FrameStore::Layout& layout, FrameRegion const& part, float const* from, Stack<int> const& targets,
                      bool takesPlans) const {
  // Parts on several threads may report a failure; it is only ever set to false, so their order
  // does not matter.
  std::atomic<bool> isComplete = true;
  int const size = getSize(), width = part.max.x - part.min.x;
  forParts(part.max.y - part.min.y, 8, [&](int first, int end) {
    for (int row = first; row < end; ++row)
      if (!addRow(layout, part.min.x, part.max.x, part.max.y - 1 - row, from + int64_t(row) * width * size, {1, size},
                  targets))
        isComplete = false;
  });
  if (takesPlans && hasPlans)
    visitPixels(layout, part, [&](int64_t, int tile, int64_t place) {
      float const* const added = from + place * size;
      // Every pixel with samples writes the plan of its tile, so the last one visited stays.
      // Pixels without samples, or with a plan that is no set of counts, do not overwrite it.
      if (float const* plan = added + Plan; added[Count] > 0 && std::all_of(plan, plan + 3, isCount))
        layout.tiles->plans[tile] = {plan[0], plan[1], int(plan[2])};
    });
  // Counted even if some values were refused, since others may have been added.
  ++layout.tiles->changes;
  return isComplete;
}

bool PixelRecord::addRow(FrameStore::Layout& layout, int left, int right, int y, float const* from, Steps steps,
                         Stack<int> const& targets) const {
  bool isComplete = true;
  for (int x = left, end = 0; x < right; x = end) {
    end = std::min((x / TileSamples::SIZE + 1) * TileSamples::SIZE, right);
    std::lock_guard guard(layout.tiles->locks[y / TileSamples::SIZE * layout.tilesX + x / TileSamples::SIZE]);
    // Joined without a short cut, so that the stretches after a refused pixel are added too.
    isComplete &=
        addPixels(layout, int64_t(y) * layout.size.x + x, end - x, from + (x - left) * steps.pixel, steps, targets);
  }
  return isComplete;
}

// Up to a tile's width of them, each plane for itself: the fastest way through the memory.
bool PixelRecord::addPixels(FrameStore::Layout& layout, int64_t first, int count, float const* from, Steps steps,
                            Stack<int> const& targets) const {
  // The steps allow for both layouts: records with their values side by side, or planes with the
  // same value of neighbouring pixels side by side.
  auto const get = [&](int pixel, int value) { return from[pixel * steps.pixel + value * steps.value]; };
  auto const getFour = [&](int pixel, int value) {
    return Float4{{get(pixel, value), get(pixel, value + 1), get(pixel, value + 2), get(pixel, value + 3)}};
  };
  bool isComplete = true;
  // The caller holds the lock of the tile, and count may not exceed its width, the size of these
  // arrays. known lists the pixels that passed; elements and guides are added for these alone.
  int known[TileSamples::SIZE], knownCount = 0;
  float limits[TileSamples::SIZE];
  for (int i = 0; i < count; ++i) {
    if (get(i, Count) == 0) continue;
    float values[Plan];
    for (int value = 0; value < Plan; ++value) values[value] = get(i, value);
    // Past this point the weight is above 0, which the division for older guides relies on. Pixels
    // with a count of 0 were skipped without counting as a failure.
    if (!isPossible(values) || values[Weight] <= 0) {
      isComplete = false;
      continue;
    }
    known[knownCount++] = i;
    limits[i] = BRIGHTEST * std::max(values[Count], 1.f);
    addTo((*layout.beauty)[first + i], values);
    (*layout.sums)[first + i].add({values[Weight], values[Count], values[OddLuminance], values[OddWeight]});
  }

  for (int element = 0; element < elementCount; ++element) {
    // An element without a place in this layout is passed over, and the result may still be
    // complete.
    if (targets[element] < 0 || !layout.elements[targets[element]].plane) continue;
    ElementChannel const& channel = layout.elements[targets[element]];
    Float4* const to = &(*channel.plane)[first];
    for (int const* i = known; i != known + knownCount; ++i) {
      Float4 const value = getFour(*i, getElement(element));
      if (value[3] == 0) continue;
      // Refuses this element alone; the pixel's beauty and its other elements stay added. Where
      // the main value is kept, weights go into a vote and may not be negative.
      if (!areBelow(value.v, 4, limits[*i]) || (channel.keepsMainValue && value[3] < 0))
        isComplete = false;
      else if (channel.keepsMainValue)
        ElementChannel::vote(to[*i], value);
      else
        addTo(to[*i], value.v);
    }
  }
  for (int guide = 0; hasGuides && layout.guides && guide < 2; ++guide)
    for (int const* i = known; i != known + knownCount; ++i) {
      Float4 value = getFour(*i, getGuide(guide));
      if (guidesVersion < GUIDES) {
        int64_t const place = first + *i;
        Pixel const pixel{int(place % layout.size.x), int(place / layout.size.x)};
        // Older records have no odd sum for guides. It is estimated as the odd samples' share of
        // the weight: with an odd weight of 8 out of 16, half of the mixed value.
        value[3] = SampleSums::mix({value[0], value[1], value[2]}, pixel) * get(*i, OddWeight) / get(*i, Weight);
      }
      if (areBelow(value.v, 4, limits[*i]))
        addTo((*layout.guides)[first + *i + guide * layout.getPixelCount()], value.v);
      else
        isComplete = false;
    }
  return isComplete;
}

}
