/*
 * Pixels of a frame are flattened into rows of floats and added back to a frame from them. Names,
 * copying and adding share one order of values: colour, sums, plan if there is one, elements, then
 * guides; a change to one needs the same change in the others. Pixels are visited tile by tile
 * under the lock of the tile, so several threads can work on one frame. Values that come in are
 * checked first, and the result tells whether all of them could be taken.
 */
#include "nubrixcore/src/PixelRecord.h"

#include <atomic>

#include "nubrixcore/src/ImageFilters.h"

namespace Kestal::Nubrix {

namespace {

constexpr float BRIGHTEST = 1e12f;  // of a sample; the sun itself has some millions

bool areBelow(float const* values, int count, float limit) {
  return std::all_of(values, values + count, [&](float value) { return std::abs(value) <= limit; });  // numbers, too
}

void addTo(Float4& sum, float const* value) {
  for (int channel = 0; channel < 4; ++channel) sum[channel] += value[channel];
}
// Returns the place behind the last value, so that calls can follow each other.
float* put(Float4 const& value, float* to) { return std::copy(value.v, value.v + 4, to); }

// Calls visit(pixel, tile, place in the row) for some pixels of a row, with their tile locked.
template<class Visit>
void visitRow(FrameStore::Layout& layout, int const left, int const right, int const y, Visit const& visit) {
  // Each turn covers the stretch of the row within one tile and holds only that lock. If SIZE were
  // 16, pixels 10 to 39 would go as 10 to 15, 16 to 31 and 32 to 39.
  for (int x = left; x < right;) {
    int const tile = y / TileSamples::SIZE * layout.tilesX + x / TileSamples::SIZE;
    int const tileEnd = std::min((x / TileSamples::SIZE + 1) * TileSamples::SIZE, right);
    std::lock_guard guard(layout.tiles->locks[tile]);
    for (; x < tileEnd; ++x) visit(int64_t(y) * layout.size.x + x, tile, x - left);
  }
}
// The same for all pixels of the part, with their place in it.
template<class Visit> void visitPixels(FrameStore::Layout& layout, FrameRegion const& part, Visit const& visit) {
  // Rows of the record run against y: for a part with y from 0 to 3, row 0 holds y = 3.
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
  std::vector<std::string> names{"R", "G", "B", "A", "weight", "count", "oddLuminance", "oddWeight"};
  if (hasPlans) names.insert(names.end(), {"planTarget", "planRate", "planPasses"});
  for (int element = 0; element < elementCount; ++element)
    for (char const* channel : {"R", "G", "B", "weight"}) {
      // Three digits keep the names in order: element 7 gives element007.R and so on.
      char name[32];
      std::snprintf(name, sizeof name, "element%03d.%s", element, channel);
      names.push_back(name);
    }
  if (hasGuides)
    for (char const* guide : {"albedo", "normal"})
      for (char const* channel : {".R", ".G", ".B", ".weight"}) names.push_back(std::string(guide) + channel);
  return names;
}

void PixelRecord::copy(FrameStore::Layout& layout, FrameRegion const& part, float* to) const {
  int const size = getSize();
  visitPixels(layout, part,
              [&](int64_t pixel, int tile, int64_t place) { copyPixel(layout, pixel, tile, to + place * size); });
}

void PixelRecord::takeRow(FrameStore::Layout& layout, int left, int right, int y, float* to) const {
  int const size = getSize();
  visitRow(layout, left, right, y, [&](int64_t pixel, int tile, int place) {
    // Copied and cleared under the same lock, so no sample added in between can get lost.
    copyPixel(layout, pixel, tile, to + place * size);
    layout.clearPixel(pixel);
  });
}

float* PixelRecord::copyPixel(FrameStore::Layout const& layout, int64_t pixel, int tile, float* to) const {
  to = put((*layout.beauty)[pixel], to);
  SampleSums const& sums = (*layout.sums)[pixel];
  for (float const value : {sums.weight, sums.count, sums.oddLuminance, sums.oddWeight}) *to++ = value;
  // A plan belongs to a whole tile and is repeated in each of its pixels.
  TilePlan const& plan = layout.tiles->plans[tile];
  if (hasPlans)
    for (float const value : {plan.target, plan.rate, float(plan.passes)}) *to++ = value;
  // An element without a plane still writes four zeros, or all values after it would move.
  for (ElementChannel const& element : layout.elements)
    to = put(element.plane ? (*element.plane)[pixel] : Float4(), to);
  // Both guides lie in one buffer, the second one a whole image behind the first.
  for (int guide = 0; hasGuides && guide < 2; ++guide)
    to = put((*layout.guides)[pixel + guide * layout.getPixelCount()], to);
  return to;
}

bool PixelRecord::isPossible(float const* pixel) {
  // These are sums, so the limit grows with the count: 4 samples may reach 4e12. The plan and what
  // follows are checked elsewhere.
  return isCount(pixel[Count]) && areBelow(pixel, Plan, BRIGHTEST * std::max(pixel[Count], 1.f));
}

bool PixelRecord::add(FrameStore::Layout& layout, FrameRegion const& part, float const* from, Stack<int> const& targets,
                      bool takesPlans) const {
  // Parts of the image may be visited at the same time, and each can report a failure.
  std::atomic<bool> isComplete = true;
  int const size = getSize();
  visitPixels(layout, part, [&](int64_t pixel, int tile, int64_t place) {
    float const* const added = from + place * size;
    if (!addPixel(layout, pixel, added, targets)) isComplete = false;
    // Pixels without samples bring no plan. The others write theirs under the lock of the tile,
    // and the last one stays.
    if (float const* plan = added + Plan;
        takesPlans && hasPlans && added[Count] > 0 && std::all_of(plan, plan + 3, isCount))
      layout.tiles->plans[tile] = {plan[0], plan[1], int(plan[2])};
  });
  ++layout.tiles->changes;
  return isComplete;
}

bool PixelRecord::addRow(FrameStore::Layout& layout, int left, int right, int y, float const* from,
                         Stack<int> const& targets) const {
  bool isComplete = true;
  int const size = getSize();
  // Neither takes plans nor counts a change, unlike add.
  visitRow(layout, left, right, y,
           [&](int64_t pixel, int, int place) { isComplete &= addPixel(layout, pixel, from + place * size, targets); });
  return isComplete;
}

bool PixelRecord::addPixel(FrameStore::Layout& layout, int64_t pixel, float const* from,
                           Stack<int> const& targets) const {
  // An empty pixel is no failure. One with impossible sums is refused as a whole, before anything
  // is added.
  if (from[Count] == 0) return true;
  if (!isPossible(from) || from[Weight] <= 0) return false;
  addTo((*layout.beauty)[pixel], from);
  (*layout.sums)[pixel].add({from[Weight], from[Count], from[OddLuminance], from[OddWeight]});

  bool isComplete = true;
  float const limit = BRIGHTEST * std::max(from[Count], 1.f);
  for (int element = 0; element < elementCount; ++element) {
    float const* const value = from + getElement(element);
    // A negative target means that this frame has no place for the element; that does not make the
    // result incomplete.
    if (targets[element] < 0 || value[3] == 0) continue;
    ElementChannel const& channel = layout.elements[targets[element]];
    if (!channel.plane) continue;
    // A bad element is left out alone, while the colour and the other elements stay added.
    // Elements that keep a main value are not summed: the new value votes with its weight, which
    // must not be negative.
    if (!areBelow(value, 4, limit) || (channel.keepsMainValue && value[3] < 0))
      isComplete = false;
    else if (channel.keepsMainValue)
      ElementChannel::vote((*channel.plane)[pixel], {{value[0], value[1], value[2], value[3]}});
    else
      addTo((*channel.plane)[pixel], value);
  }
  for (int guide = 0; hasGuides && layout.guides && guide < 2; ++guide) {
    float const* const value = from + getGuide(guide);
    if (areBelow(value, 4, limit))
      addTo((*layout.guides)[pixel + guide * layout.getPixelCount()], value);
    else
      isComplete = false;
  }
  return isComplete;
}

}
