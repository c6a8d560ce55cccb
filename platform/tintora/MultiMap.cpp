/*
 * Shows one of several entries, chosen by an id from Randomizer, and varies its hue, saturation
 * and gamma. pick makes the choice and also returns a number for the variations, so both stay the
 * same wherever the id is the same. It relies on prepareForRendering having built the entry list
 * and the running sums side by side.
 */
#include "tintora/MultiMap.h"

#include "tintora/MapMath.h"

namespace Kestal {
namespace {

// These modes give an id that is used as an index, so pick runs through the entries in turn and
// ignores their frequencies.
bool isPlainNumber(Randomizer::Mode mode) {
  return mode == Randomizer::Mode::SubMaterial || mode == Randomizer::Mode::MaterialId ||
         mode == Randomizer::Mode::ObjectId;
}

}

void MultiMap::prepareForRendering() const {
  // The two empty lists at the end clear what an earlier preparation left; without them the loop
  // below would append to it.
  mPrepared = {data.mode.get(),
               data.seed.get(),
               data.gammaVariation.get(),
               data.hueVariation.get(),
               data.saturationVariation.get(),
               data.mixAmount.get(),
               {},
               {}};
  float sum = 0;
  for (MapSlot const& slot : data.entries.get()) {
    mPrepared.entries.emplace_back(slot.value);
    // A negative frequency counts as 0, so the sums never fall, which the search in pick depends
    // on.
    mPrepared.frequencies.push_back(sum += std::max(slot.frequency, 0.f));
  }
}

// The entry that this point shows, and a number that varies it; no entries: -1.
int MultiMap::pick(IShadeContext const& context, uint32_t& random) const {
  int count = mPrepared.entries.size();
  if (!count) return -1;
  uint32_t id = Randomizer::pick(mPrepared.mode, mPrepared.seed, context);
  // Hashed from the id, not from the entry, so two objects that show the same entry still vary
  // differently.
  random = MapMath::hashCell(int(id), mPrepared.seed, 1);
  // Wraps to 0..count-1 for negative ids too: with 3 entries, 4 gives 1 and -1 gives 2.
  if (isPlainNumber(mPrepared.mode)) return int(((int64_t(int32_t(id)) % count) + count) % count);
  float total = mPrepared.frequencies.back(), place = MapMath::toUnit(id) * total;
  // With no positive frequency to go by, the entries are chosen evenly.
  if (!(total > 0)) return int(id % uint32_t(count));
  // Frequencies 1 and 3 give the sums 1 and 4: a place of 0.8 picks entry 0, one of 2 picks entry
  // 1. Because equality moves on, an entry of frequency 0 at the front is passed over; the bound
  // stops rounding from running off the end.
  int index = 0;
  while (index < count - 1 && place >= mPrepared.frequencies[index]) ++index;
  return index;
}

RgbAlpha MultiMap::evalColorImpl(IShadeContext const& context, MapCache* cache) const {
  uint32_t random = 0;
  int index = pick(context, random);
  if (index < 0) return {{}, 1};
  RgbAlpha color = mPrepared.entries[index].evalColor(context, cache);
  // The mean needs a look at all the entries, a cost that is avoided at a mixAmount of 1.
  if (mPrepared.mixAmount != 1) {
    RgbAlpha mean;
    float share = 1 / float(mPrepared.entries.size());
    for (auto const& entry : mPrepared.entries) {
      RgbAlpha c = entry.evalColor(context, cache);
      mean = RgbAlpha(mean.getRgb() + c.getRgb() * share, mean.a + c.a * share);
    }
    color = MapMath::mix(mean, color, mPrepared.mixAmount);
  }
  // A number in -1..1; a different step for hue, saturation and gamma keeps the three independent
  // of each other.
  auto vary = [&](int step) { return MapMath::toUnit(MapMath::hashCell(int(random), step, 2)) * 2 - 1; };
  if (mPrepared.hueVariation != 0 || mPrepared.saturationVariation != 0) {
    Hsv hsv = toHsv(color.getRgb());
    hsv.h += 360 * mPrepared.hueVariation * vary(1);
    // Brings the hue back into one turn: 450 becomes 90, and -30 becomes 330.
    hsv.h -= 360 * std::floor(hsv.h / 360);
    hsv.s = MapMath::clamp01(hsv.s * (1 + mPrepared.saturationVariation * vary(2)));
    color = RgbAlpha(toRgb(hsv), color.a);
  }
  if (mPrepared.gammaVariation != 0) {
    // The power of two makes brighter and darker equally strong: a variation of 1 gives gammas
    // from 0.5 to 2.
    float gamma = std::exp2(mPrepared.gammaVariation * vary(3));
    // Zero and negative channels stay as they are, since pow of a negative base with a fractional
    // exponent is NaN.
    auto bend = [gamma](float c) { return c > 0 ? std::pow(c, gamma) : c; };
    color = RgbAlpha({bend(color.r), bend(color.g), bend(color.b)}, color.a);
  }
  return MapMath::finite(color);
}
MonoAlpha MultiMap::evalMonoImpl(IShadeContext const& context, MapCache* cache) const {
  return MapMath::meanOf(evalColorImpl(context, cache));
}
Dir MultiMap::evalBumpImpl(IShadeContext const& context, MapCache* cache) const {
  uint32_t random = 0;
  // The same pick as for the colour, so the relief belongs to the entry that is seen.
  int index = pick(context, random);
  return index < 0 ? Dir() : mPrepared.entries[index].evalBump(context, cache);
}

void serializeValue(SerializationVisitor& visitor, MultiMap::MapSlot& slot) {
  visitor.value(L"value", slot.value);
  visitor.value(L"frequency", slot.frequency);
}

}
