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
float* put(Float4 const& value, float* to) { return std::copy(value.v, value.v + 4, to); }

// Calls visit(pixel, tile, place in the part) for all pixels of the part, with their tile locked.
template<class Visit> void visitPixels(FrameStore::Layout& layout, FrameRegion const& part, Visit const& visit) {
  int const width = part.max.x - part.min.x, height = part.max.y - part.min.y;
  forParts(height, 8, [&](int first, int end) {
    for (int row = first; row < end; ++row) {
      int const y = part.max.y - 1 - row;
      for (int x = part.min.x; x < part.max.x;) {
        int const tile = y / TileSamples::SIZE * layout.tilesX + x / TileSamples::SIZE;
        int const tileEnd = std::min((x / TileSamples::SIZE + 1) * TileSamples::SIZE, part.max.x);
        std::lock_guard guard(layout.tiles->locks[tile]);
        for (; x < tileEnd; ++x) visit(int64_t(y) * layout.size.x + x, tile, int64_t(row) * width + x - part.min.x);
      }
    }
  });
}

}

void PixelRecord::copy(FrameStore::Layout& layout, FrameRegion const& part, bool takes, float* to) const {
  int const size = getSize();
  visitPixels(layout, part, [&](int64_t pixel, int tile, int64_t place) {
    copyPixel(layout, pixel, tile, to + place * size);
    if (takes) layout.clearPixel(pixel);
  });
  if (takes) ++layout.tiles->changes;
}

float* PixelRecord::copyPixel(FrameStore::Layout const& layout, int64_t pixel, int tile, float* to) const {
  to = put((*layout.beauty)[pixel], to);
  SampleSums const& sums = (*layout.sums)[pixel];
  for (float const value : {sums.weight, sums.count, sums.oddLuminance, sums.oddWeight}) *to++ = value;
  TilePlan const& plan = layout.tiles->plans[tile];
  if (hasPlans)
    for (float const value : {plan.target, plan.rate, float(plan.passes)}) *to++ = value;
  for (ElementChannel const& element : layout.elements)
    to = put(element.plane ? (*element.plane)[pixel] : Float4(), to);
  for (int guide = 0; hasGuides && guide < 2; ++guide)
    to = put((*layout.guides)[pixel + guide * layout.getPixelCount()], to);
  return to;
}

bool PixelRecord::isPossible(float const* pixel) {
  return isCount(pixel[Count]) && areBelow(pixel, Plan, BRIGHTEST * std::max(pixel[Count], 1.f));
}

bool PixelRecord::add(FrameStore::Layout& layout, FrameRegion const& part, float const* from, Stack<int> const& targets,
                      bool takesPlans) const {
  std::atomic<bool> isComplete = true;
  int const size = getSize();
  visitPixels(layout, part, [&](int64_t pixel, int tile, int64_t place) {
    float const* const added = from + place * size;
    if (!addPixel(layout, pixel, added, targets)) isComplete = false;
    if (float const* plan = added + Plan;
        takesPlans && hasPlans && added[Count] > 0 && std::all_of(plan, plan + 3, isCount))
      layout.tiles->plans[tile] = {plan[0], plan[1], int(plan[2])};
  });
  ++layout.tiles->changes;
  return isComplete;
}

bool PixelRecord::addPixel(FrameStore::Layout& layout, int64_t pixel, float const* from,
                           Stack<int> const& targets) const {
  if (from[Count] == 0) return true;
  if (!isPossible(from) || from[Weight] <= 0) return false;
  addTo((*layout.beauty)[pixel], from);
  (*layout.sums)[pixel].add({from[Weight], from[Count], from[OddLuminance], from[OddWeight]});

  bool isComplete = true;
  float const limit = BRIGHTEST * std::max(from[Count], 1.f);
  for (int element = 0; element < elementCount; ++element) {
    float const* const value = from + getElement(element);
    if (targets[element] < 0 || value[3] == 0) continue;
    ElementChannel const& channel = layout.elements[targets[element]];
    if (!channel.plane) continue;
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
