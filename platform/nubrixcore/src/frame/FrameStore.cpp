/*
 * Gathers weighted samples per pixel for beauty, guides and elements, and turns them into pictures
 * on request. A worker fills a TileSamples after begin, and addTile adds it to the planes of a
 * Layout under that tile's lock. Reading goes the other way: read lets ChannelReader divide the
 * sums by their weights under the same locks, sends the image through the display chain, and
 * readRegion, readPreview and getImage give the result its final form. mLock guards the pointers
 * and marks of the store, not the samples. A new size or a change of elements puts another Layout
 * in place of the current one, so whoever holds the former goes on with matching planes.
 */
#include "nubrixcore/src/frame/FrameStore.h"

#include "nubrixcore/src/basics/CallRecorder.h"
#include "nubrixcore/src/basics/RenderSettings.h"
#include "nubrixcore/src/frame/KeptPicture.h"
#include "tintora/DotFont.h"

namespace Kestal::Nubrix {

using Testing::recordCall;

namespace {

// The pixels of a row whose middles lie inside a quadrangle, whatever way it is drawn: between every odd and the next
// even crossing of its edges.
void fillRow(Vector2 const* corners, float y, int width, uint8_t* row) {
  constexpr float NONE = std::numeric_limits<float>::infinity();  // comes last
  StaticArray<float, 4> crossings{{NONE, NONE, NONE, NONE}};
  int count = 0;
  for (int i = 0, j = 3; i < 4; j = i++) {
    Vector2 const &a = corners[i], &b = corners[j];
    // An edge counts when exactly one of its ends lies above y. Level edges drop out, which keeps
    // the division below from a zero, and a corner shared by two edges is not counted twice for
    // one passage.
    if ((a.y > y) == (b.y > y)) continue;
    // Where the edge meets the row: from (0, 0) to (1, 1) at y = 0.25 this gives x = 0.25.
    float const x = (b.x - a.x) * (y - a.y) / (b.y - a.y) + a.x;
    // A corner that is not finite can give NaN, which has no place in an order and would break the
    // sort.
    if (!std::isnan(x)) crossings[count++] = x;
  }
  std::sort(crossings.begin(), crossings.end());
  // The first pixel whose middle is at x or right of it. With a width of 10, crossings at 0.25 and
  // 0.75 give 2 and 7, so pixels 2 to 6 are filled. The clamp comes before the conversion to int,
  // which could not hold a far-off crossing.
  auto const toPixel = [&](float x) { return int(std::clamp(std::ceil(x * float(width) - 0.5f), 0.f, float(width))); };
  for (int i = 0; i + 1 < count; i += 2) {
    int const first = toPixel(crossings[i]);
    // Only ones are written, so quadrangles that overlap in a row unite instead of cutting each
    // other out.
    std::fill_n(row + first, std::max(0, toPixel(crossings[i + 1]) - first), uint8_t(1));
  }
}

// Elements that are made from other channels when someone reads them.
bool isComputed(RenderElementType type) { return int(type) >= int(RenderElementType::Beauty); }

}

// Where the two do not meet, min ends up beyond max: 0..10 and 20..30 give 20..10. Whoever takes a
// size from the result has to compare them first.
FrameRegion intersect(FrameRegion const& a, FrameRegion const& b) {
  return {{std::max(a.min.x, b.min.x), std::max(a.min.y, b.min.y)},
          {std::min(a.max.x, b.max.x), std::min(a.max.y, b.max.y)}};
}

RegionMask::RegionMask(ISettings const& source, Pixel size) {
  SettingsReader settings(source);
  Property property = settings.get(Setting::RenderRegions);
  auto corners = property.toVec2Array();
  // Leaving mPixels empty means that every pixel is accepted, so a switched-off setting or fewer
  // than four corners renders the whole image.
  if (!settings.getBool(Setting::RenderRegionsOn) || corners.size() < 4) return;
  mWidth = size.x;
  mPixels.resize(size.x * size.y);
  // Corners count y from the top and rows run from the bottom, hence the 1 minus: row 0 of 100 is
  // tested at 0.995. Corners left over after the last group of four are ignored; six make one
  // quadrangle.
  for (int y = 0; y < size.y; ++y)
    for (size_t region = 0; region + 4 <= corners.size(); region += 4)
      fillRow(&corners[region], 1 - (float(y) + 0.5f) / float(size.y), size.x, &mPixels[y * size.x]);
}

RenderElementType ElementChannel::getType() const {
  // The type is held either as the enum or as a plain number; anything else counts as code 0.
  auto type = data.elementType.get();
  if (auto* named = type.getIf<RenderElementType>()) return *named;
  auto* code = type.getIf<int>();
  return RenderElementType(code ? *code : 0);
}

bool ElementChannel::isSameAs(RenderElementData const& other) const {
  // Each render has a copy of the document with nodes of its own.
  bool const hasNodes = getType() == RenderElementType::LightSelect || getType() == RenderElementType::Map;
  // Settings decide too where they can be compared: an element with one changed value must not go
  // on with samples made under the former value. For the others type and name have to do.
  if (!isFromFile && !hasNodes) return asGeneric(data).areStoredValuesEqual(asGeneric(other));
  return getType() == ElementChannel{other, {}}.getType() && data.name.get() == other.name.get();
}

// ---- samples of a tile

void TileSamples::begin(Pixel tileMin, Pixel tileMax, int elementCount, bool hasGuides) {
  min = tileMin;
  max = tileMax;
  // Filled after the resize, so that an object used for one tile after another starts each time
  // from zero sums.
  auto clear = [](auto& list, int count) {
    list.resize(count);
    std::fill(list.begin(), list.end(), std::remove_reference_t<decltype(list[0])>());
  };
  // Full size even for a tile cut off by the image's edge, because getIndex counts with a fixed
  // row length: pixel (33, 2) of the tile at (32, 0) is 2 * 32 + 1 = 65.
  clear(beauty, TileSamples::PIXELS);
  clear(sums, TileSamples::PIXELS);
  clear(elements, TileSamples::PIXELS * elementCount);
  // Two blocks of PIXELS records one after the other. addTile takes an empty list as a sign that
  // there are no guides.
  clear(guides, hasGuides ? 2 * TileSamples::PIXELS : 0);
}

// ---- layout

FrameStore::Layout::Layout(Pixel newSize) : size(newSize), region{{0, 0}, newSize} {
  // Rounded up, so a remainder gets a tile of its own: a width of 100 gives 131 / 32 = 4 tiles,
  // the last one 4 pixels wide.
  tilesX = (size.x + TileSamples::SIZE - 1) / TileSamples::SIZE;
  tilesY = (size.y + TileSamples::SIZE - 1) / TileSamples::SIZE;
  beauty = makeSharedPtr<PixelPlane<Float4>>(getPixelCount());
  sums = makeSharedPtr<PixelPlane<SampleSums>>(getPixelCount());
  // Held by pointer like the planes: the copies that changeLayout makes share the locks together
  // with the samples these guard. Separate locks would let two holders write to one plane at once.
  tiles = makeSharedPtr<TileStates>();
  tiles->locks = std::make_unique<SimpleLock[]>(size_t(getTileCount()));
  tiles->plans.resize(getTileCount());
}

// With four tiles in a row, index 5 starts at (32, 32). The far corner is cut at the image's edge.
FrameRegion FrameStore::Layout::getTile(int index) const {
  Pixel min{index % tilesX * TileSamples::SIZE, index / tilesX * TileSamples::SIZE};
  return {min, {std::min(min.x + TileSamples::SIZE, size.x), std::min(min.y + TileSamples::SIZE, size.y)}};
}

SharedPtr<FrameStore::Layout> FrameStore::getLayout() const {
  // The lock covers only the copy of the pointer. The caller's own reference then keeps the layout
  // alive, whatever takes its place. Null until a size or an element was set.
  std::lock_guard guard(mLock);
  return mLayout;
}

// Copies the layout, lets `change` alter the copy and swaps it in. The copy is shallow, so the
// samples stay. `change` runs with mLock held and therefore works on the layout it is given and on
// guarded fields directly, not through getLayout.
template<class Change> void FrameStore::changeLayout(Change const& change) {
  std::lock_guard guard(mLock);
  if (!mLayout) mLayout = makeSharedPtr<Layout>(Pixel(0, 0));
  auto changed = makeSharedPtr<Layout>(*mLayout);
  change(*changed);
  mLayout = changed;
  // A kept glow owns the layout it was made from, which its key would no longer match, and would
  // hold on to planes that nobody reads.
  mGlow.reset();
}

Pixel FrameStore::getSize() const {
  auto layout = getLayout();
  return layout ? layout->size : Pixel();
}

FrameRegion FrameStore::getRegion() const {
  auto layout = getLayout();
  return layout ? layout->region : FrameRegion();
}

void FrameStore::setSizeAndRegion(Pixel size, FrameRegion const& region) {
  recordCall(mCoreName, "setSizeAndRegion", size, region);
  // A negative size becomes 0, so that pixel and tile counts cannot be negative.
  size = {std::max(size.x, 0), std::max(size.y, 0)};
  FrameRegion inside = intersect(region, {{0, 0}, size});
  // The same size keeps all samples; only the region to render changes.
  if (size == getSize()) return changeLayout([&](Layout& layout) { layout.region = inside; });

  // All planes first: when memory runs out, the old image stays.
  auto resized = makeSharedPtr<Layout>(size);
  resized->region = inside;
  // Elements stay in their order, so their indices remain valid, but start again from empty
  // planes. Guides are not carried over; prepareGuides has to be called again after a change of
  // size.
  if (auto old = getLayout())
    for (ElementChannel const& element : old->elements) {
      resized->elements.push_back(element);
      if (element.plane) resized->elements.back().plane = makeSharedPtr<PixelPlane<Float4>>(resized->getPixelCount());
    }
  std::lock_guard guard(mLock);
  mLayout = resized;
  mGlow.reset();
  // Retired planes, denoised images and former marks are laid out for the old pixel count and
  // would be indexed wrongly with the new one.
  mRetired.clear();
  mDenoised.reset();
  mContent = {};
  mFormer.clear();
  // Nothing is rendered at this size yet, so hasImage answers false until setFinestStep reports a
  // pass.
  mFinestStep = 0;
}

int FrameStore::addElement(RenderElementData const& data) { return addElement(data, false); }

int FrameStore::addElement(RenderElementData const& data, bool isFromFile) {
  recordCall(mCoreName, "addElement", data.name.get());
  // switchD becomes keepsMainValue: the channel then votes for one value instead of averaging.
  ElementChannel added{data, {}, data.switchD.get(), isFromFile};
  changeLayout([&](Layout& layout) {
    // An element that clearElements put aside gets its plane back with the samples in it. It
    // leaves mRetired, or a second equal element would add to the same plane.
    for (int i = 0; i < mRetired.size() && !added.plane; ++i)
      if (mRetired[i].isSameAs(data)) {
        added.plane = mRetired[i].plane;
        mRetired.erase(i);
      }
    // A computed element keeps a null plane, which is how addTile, clearPixel and ChannelReader
    // recognise it.
    if (!added.plane && !isComputed(added.getType()))
      added.plane = makeSharedPtr<PixelPlane<Float4>>(layout.getPixelCount());
    layout.elements.push_back(added);
  });
  return getElementCount() - 1;
}

void FrameStore::clearElements() {
  recordCall(mCoreName, "clearElements");
  // The elements put aside earlier are replaced, not added to: only those of the latest call can
  // be found again, and two calls in a row leave none.
  changeLayout([&](Layout& layout) { mRetired = std::exchange(layout.elements, {}); });
}

int FrameStore::getElementCount() const {
  auto layout = getLayout();
  return layout ? layout->elements.size() : 0;
}

String FrameStore::getElementName(int index) const {
  if (index == -1) return "Beauty";
  if (index == -2) return "Alpha";
  auto layout = getLayout();
  // As unsigned numbers, negative indices become huge, so one comparison rejects both ends.
  return layout && unsigned(index) < unsigned(layout->elements.size()) ? layout->elements[index].data.name.get()
                                                                       : String();
}

RenderElementData FrameStore::getElement(int index) const {
  auto layout = getLayout();
  return layout && unsigned(index) < unsigned(layout->elements.size()) ? layout->elements[index].data
                                                                       : RenderElementData();
}

void FrameStore::setFullFrame(Optional<FrameRegion> const& region, bool keepImage) {
  recordCall(mCoreName, "setFullFrame", region, keepImage);
  {
    // The lock ends with this block because getSize and clear take it themselves.
    std::lock_guard guard(mLock);
    mFullFrame = region;
  }
  if (!region || keepImage) return;
  // Everything around the rectangle: below, above, left, right.
  Pixel size = getSize(), min = region->min, max = region->max;
  // For a rectangle from (10, 20) to (30, 40) in an image of 100 x 80, these are rows 0..20, rows
  // 40..80, and within rows 20..40 the columns 0..10 and 30..100. They do not overlap, and clear
  // skips those that are empty because the rectangle touches an edge.
  for (FrameRegion const& outside :
       {FrameRegion{{0, 0}, {size.x, min.y}}, FrameRegion{{0, max.y}, size}, FrameRegion{{0, min.y}, {min.x, max.y}},
        FrameRegion{{max.x, min.y}, {size.x, max.y}}})
    clear(outside);
}

// A larger step means that only a coarse grid of the first pass is there.
bool FrameStore::hasImage() const { return mFinestStep == 1; }

void FrameStore::setDisplay(SharedPtr<DisplayChain const> display) {
  std::lock_guard guard(mLock);
  mDisplay = std::move(display);
  mGlow.reset();
}
SharedPtr<DisplayChain const> FrameStore::getDisplay() const {
  std::lock_guard guard(mLock);
  return mDisplay;
}
void FrameStore::setRegions(SharedPtr<RegionMask const> regions) {
  std::lock_guard guard(mLock);
  mRegions = std::move(regions);
}
SharedPtr<RegionMask const> FrameStore::getRegions() const {
  std::lock_guard guard(mLock);
  return mRegions;
}
bool FrameStore::hasFormer() const {
  std::lock_guard guard(mLock);
  return !mFormer.empty();
}
void FrameStore::forgetFormer() {
  std::lock_guard guard(mLock);
  mFormer.clear();
}
bool FrameStore::keepAround(RegionMask const& regions) {
  // A picture still kept from before counts as well, since the finest step need not be 1 while a
  // render of regions runs.
  if (regions.acceptsAll() || (!hasImage() && !hasFormer())) return false;
  {
    auto const pixels = size_t(getLayout()->getPixelCount());
    std::lock_guard guard(mLock);
    // First everything is marked, including what earlier regions rendered; takeIn then clears the
    // marks and the samples inside the new regions.
    mFormer.assign(pixels, true);
  }
  takeIn(regions);
  return true;
}
void FrameStore::takeIn(RegionMask const& regions) {
  auto const layout = getLayout();
  // Marks made for another size would not belong to these pixels.
  if (mFormer.empty() || int64_t(mFormer.size()) != layout->getPixelCount()) return;
  for (int tile = 0; tile < layout->getTileCount(); ++tile) {
    auto const [min, max] = layout->getTile(tile);
    std::lock_guard guard(layout->tiles->locks[tile]);
    for (int y = min.y; y < max.y; ++y)
      for (int x = min.x; x < max.x; ++x) {
        int64_t const pixel = int64_t(y) * layout->size.x + x;
        // A pixel without a mark was taken in before and may hold samples of the running render,
        // which must stay.
        if (!mFormer[size_t(pixel)] || !regions.accepts(x, y)) continue;
        mFormer[size_t(pixel)] = false;
        // The new count makes the key of a kept glow outdated, as the cleared pixel no longer adds
        // to it.
        ++layout->tiles->changes;
        layout->clearPixel(pixel);
      }
  }
}
SharedPtr<KeptPicture const> FrameStore::copyPicture() const {
  // hasFormer takes mLock, so it is asked before the guard below.
  if (!hasImage() && !hasFormer()) return {};
  std::lock_guard guard(mLock);
  return makeSharedPtr<KeptPicture>(*mLayout, mDenoised.get(), mDisplay ? mDisplay->getDenoiseAmount() : 0);
}
void FrameStore::prepareGuides() {
  if (auto layout = getLayout(); layout && layout->guides) return;
  // Two records per pixel: the second half of the plane starts at the pixel count. Whoever holds
  // the former layout has no guides there, and addTile then leaves them out.
  changeLayout([](Layout& layout) { layout.guides = makeSharedPtr<PixelPlane<Float4>>(2 * layout.getPixelCount()); });
}
void FrameStore::setDenoised(SharedPtr<DenoisedImages const> images) {
  std::lock_guard guard(mLock);
  mDenoised = std::move(images);
  mGlow.reset();
}
void FrameStore::setContent(FileStats const& content) {
  std::lock_guard guard(mLock);
  mContent = content;
}
FileStats FrameStore::getContent() const {
  std::lock_guard guard(mLock);
  return mContent;
}

bool FrameStore::hasMergedAllRows() const {
  std::lock_guard guard(mLock);
  // No rows at all means that nothing was merged, which must not pass for a complete image.
  return !mMergedRows.empty() && std::find(mMergedRows.begin(), mMergedRows.end(), false) == mMergedRows.end();
}

FrameBufferMemory FrameStore::getMemory() const {
  auto layout = getLayout();
  if (!layout) return {};
  FrameBufferMemory memory;
  int64_t plane = layout->getPixelCount() * int64_t(sizeof(Float4));
  // Beauty and sums both take four floats per pixel and count as two planes; guides add two more.
  // An image of 1000 x 1000 has 16 MB per plane, so 32 MB without guides and 64 MB with them.
  memory.beauty = plane * (2 + (layout->guides ? 2 : 0));
  for (ElementChannel const& element : layout->elements)
    if (element.plane) memory.elements += plane;
  return memory;
}

// ---- samples

void ElementChannel::vote(Float4& sum, Float4 const& added) {
  // The first vote is taken over as it is, which also keeps isSimilar from dividing by zero votes.
  // The caller must not pass an `added` without votes.
  if (sum[3] == 0) {
    sum = added;
    return;
  }
  // Compares the values themselves, without their votes. They may differ by one percent of the
  // larger one, plus a little so that values near 0 can match.
  auto isSimilar = [&](int channel) {
    float a = sum[channel] / sum[3], b = added[channel] / added[3];
    return std::abs(a - b) <= 1e-4f + 0.01f * std::max(std::abs(a), std::abs(b));
  };
  if (isSimilar(0) && isSimilar(1) && isSimilar(2)) {
    for (int channel = 0; channel < 4; ++channel) sum[channel] += added[channel];
    return;
  }
  constexpr float LEAST = 1e-3f;  // after a draw the former value stays until the next vote
  // Value 2 with 3 votes, held as 6 and 3, meets value 5 with 1 vote. The former wins with 3 - 1 =
  // 2 votes left: rest is 2/3 and the sum becomes 4 and 2, still the value 2. In a draw the strict
  // comparison keeps the former.
  Float4 const& winner = added[3] > sum[3] ? added : sum;
  float const rest = std::max(std::abs(added[3] - sum[3]), LEAST) / winner[3];
  sum = {{winner[0] * rest, winner[1] * rest, winner[2] * rest, winner[3] * rest}};
}

void FrameStore::Layout::clearPixel(int64_t i) {
  (*beauty)[i] = {};
  (*sums)[i] = {};
  // The second guide of a pixel lies one full pixel count further on.
  if (guides) (*guides)[i] = (*guides)[i + getPixelCount()] = {};
  for (ElementChannel const& element : elements)
    if (element.plane) (*element.plane)[i] = {};
}

void FrameStore::addTile(Layout& layout, TileSamples const& samples, TilePlan const& plan,
                         Function<void()> const& count) {
  // The corner of the samples picks the tile: (64, 32) with four tiles in a row gives 1 * 4 + 2 =
  // 6. All samples must lie in this one tile, as no other lock is taken.
  int tile = samples.min.y / TileSamples::SIZE * layout.tilesX + samples.min.x / TileSamples::SIZE;
  std::lock_guard guard(layout.tiles->locks[tile]);
  ++layout.tiles->changes;
  layout.tiles->plans[tile] = plan;
  auto add = [](Float4& sum, Float4 const& value) {
    for (int channel = 0; channel < 4; ++channel) sum[channel] += value[channel];
  };
  for (int y = samples.min.y; y < samples.max.y; ++y)
    for (int x = samples.min.x; x < samples.max.x; ++x) {
      int from = samples.getIndex(x, y);
      int64_t to = int64_t(y) * layout.size.x + x;
      // Without new samples a pixel is left alone, so around the regions the former picture stays
      // visible.
      if (samples.sums[from].count == 0) continue;
      // A pixel that holds less than one whole sample has only a first impression. It is thrown
      // away when a whole sample comes: 0.5 and then 1 leaves a count of 1, not 1.5.
      if (samples.sums[from].count >= 1 && (*layout.sums)[to].count < 1) layout.clearPixel(to);
      (*layout.sums)[to].add(samples.sums[from]);
      add((*layout.beauty)[to], samples.beauty[from]);
      if (layout.guides && !samples.guides.empty()) {
        add((*layout.guides)[to], samples.guides[from]);
        add((*layout.guides)[to + layout.getPixelCount()], samples.guides[from + TileSamples::PIXELS]);
      }
      for (int element = 0; element < layout.elements.size(); ++element) {
        ElementChannel& channel = layout.elements[element];
        // Elements lie block after block: pixel 65 of element 2 is at 2 * 1024 + 65 = 2113. The
        // samples must therefore have been begun with as many elements as this layout has.
        Float4 const& value = samples.elements[element * TileSamples::PIXELS + from];
        // Besides saving work, this keeps vote from dividing by a weight of 0.
        if (!channel.plane || value[3] == 0) continue;
        if (channel.keepsMainValue)
          ElementChannel::vote((*channel.plane)[to], value);
        else
          add((*channel.plane)[to], value);
      }
    }
  // Still under the tile's lock, so `count` must not ask for that lock again.
  if (count) count();
}

void FrameStore::clear(Optional<FrameRegion> const& region) {
  recordCall(mCoreName, "clear", region);
  auto layout = getLayout();
  if (!layout) return;
  // Only a clear of everything forgets the former picture and the merged rows and restarts the
  // timer; with a region they stay.
  if (!region) {
    std::lock_guard guard(mLock);
    mFormer.clear();
    mMergedRows.clear();
    mTimeSinceClear.reset();
  }
  FrameRegion all{{0, 0}, layout->size}, cleared = region ? intersect(*region, all) : all;
  // Each tile is locked on its own, so a reader at the same time may find some tiles cleared and
  // others not yet.
  for (int tile = 0; tile < layout->getTileCount(); ++tile) {
    FrameRegion part = intersect(layout->getTile(tile), cleared);
    if (part.min.x >= part.max.x || part.min.y >= part.max.y) continue;
    std::lock_guard guard(layout->tiles->locks[tile]);
    ++layout->tiles->changes;
    for (int y = part.min.y; y < part.max.y; ++y)
      for (int x = part.min.x; x < part.max.x; ++x) { layout->clearPixel(int64_t(y) * layout->size.x + x); }
  }
}

// ---- reading

namespace {

// Whole coverage stays 1, whatever the samples weigh.
Float4 divided(Float4 const& value, float weight) {
  return {{value[0] / weight, value[1] / weight, value[2] / weight, value[3] / weight}};
}
Float4 scaled(Float4 const& value, float factor) {
  return {{value[0] * factor, value[1] * factor, value[2] * factor, value[3] * factor}};
}

// Answers one channel pixel by pixel: colour per sample weight, and coverage as the fourth float.
class ChannelReader {
 public:
  ChannelReader(FrameStore::Layout const& layout, DisplayChain const* display, DenoisedImages const* denoised,
                int channel, int finestStep)
      : mLayout(layout), mDenoised(denoised), mChannel(channel), mFinestStep(finestStep) {
    // Without a display the amount stays 0 and blend returns the plain samples. A Beauty element
    // brings an amount of its own.
    if (display) mDenoiseAmount = display->getDenoiseAmount();
    if (channel >= 0 && layout.elements[channel].getType() == RenderElementType::Beauty)
      mDenoiseAmount = layout.elements[channel].data.virtualBeauty.get().denoiseAmount.get();
    mType = channel >= 0    ? layout.elements[channel].getType()
            : channel == -1 ? RenderElementType::Beauty
                            : RenderElementType::Alpha;
    prepareLightMix(display);
    if (mType == RenderElementType::SamplingFocus) prepareSamplingFocus();
  }

  // The tile of the pixel is locked.
  Float4 read(int x, int y) const {
    // While the first pass runs, a pixel without samples shows its next neighbour on a coarser grid.
    int64_t i = int64_t(y) * mLayout.size.x + x;
    // With a finest step of 8, pixel (13, 6) tries (12, 6), (12, 4) and (8, 0) until one has
    // samples. Steps up to the tile size stay inside the pixel's own tile, so its lock is enough.
    for (int step = 2; step <= mFinestStep && (*mLayout.sums)[i].count == 0; step *= 2)
      i = int64_t(y & ~(step - 1)) * mLayout.size.x + (x & ~(step - 1));
    SampleSums const& sums = (*mLayout.sums)[i];
    if (sums.weight == 0 || sums.count == 0) return {};

    Float4 beauty = divided((*mLayout.beauty)[i], sums.weight);
    if (mDenoised) beauty = blend(beauty, mDenoised->beauty.get(), i);
    // The beauty is the answer wherever none of the cases below applies.
    Float4 value = beauty;
    if (mChannel == -2)
      value = {{beauty[3], beauty[3], beauty[3], 0}};
    else if (mType == RenderElementType::SamplingFocus)
      value = scaled({{sums.count, sums.count, sums.count, 0}}, mFocusScale);
    else if (mChannel >= 0 && mLayout.elements[mChannel].plane)
      value = getElement(mChannel, i);
    else if (mIsMixed)
      value = mixLights(beauty, i);
    // Coverage comes from the beauty for every channel; the fourth float of an element is its own
    // weight and says nothing about coverage.
    value[3] = beauty[3];
    return value;
  }
  float getWeight(int x, int y) const { return (*mLayout.sums)[int64_t(y) * mLayout.size.x + x].weight; }

 private:
  Float4 getElement(int element, int64_t pixel) const {
    Float4 const& sum = (*mLayout.elements[element].plane)[pixel];
    if (sum[3] == 0) return {};
    // The denoised images may know fewer elements than the layout has; those beyond the end stay
    // as they are.
    bool isDenoised = mDenoised && element < mDenoised->elements.size();
    return blend(divided(sum, sum[3]), isDenoised ? mDenoised->elements[element].get() : nullptr, pixel);
  }
  Float4 blend(Float4 noisy, PixelPlane<Float4> const* smooth, int64_t pixel) const {
    // Moves each colour toward the smooth one: from 0.8 toward 0.4 by an amount of 0.5 gives 0.6.
    // Coverage is left out, and a null plane changes nothing.
    for (int channel = 0; smooth && channel < 3; ++channel)
      noisy[channel] += ((*smooth)[pixel][channel] - noisy[channel]) * mDenoiseAmount;
    return noisy;
  }

  void prepareLightMix(DisplayChain const* display) {
    // Alpha and elements with samples of their own are never mixed from lights.
    if (mChannel == -2 || (mChannel >= 0 && mLayout.elements[mChannel].plane)) return;
    for (int i = 0; i < mLayout.elements.size(); ++i)
      if (mLayout.elements[i].getType() == RenderElementType::LightSelect) mLights.push_back(i);
    mIsMixed = display && !display->isLightMixNeutral();
    // One factor more than there are lights: the last is for the light that belongs to no group.
    // mixLights relies on it when it takes the back of the list.
    for (int i = 0; mIsMixed && i <= mLights.size(); ++i) mFactors.push_back(display->getLightFactor(i));
  }

  // Every light group by its factor; what belongs to no group by the last one.
  Float4 mixLights(Float4 const& beauty, int64_t pixel) const {
    Float4 mixed, rest = beauty;
    auto addGroup = [&](Float4 const& light, Rgb const& factor) {
      mixed[0] += light[0] * factor.r;
      mixed[1] += light[1] * factor.g;
      mixed[2] += light[2] * factor.b;
    };
    for (int group = 0; group < mLights.size(); ++group) {
      Float4 light = getElement(mLights[group], pixel);
      // A beauty of 1.0 with one group of 0.6 leaves 0.4. With factors 2 and 0.5 the pixel becomes
      // 1.2 + 0.2 = 1.4.
      for (int channel = 0; channel < 3; ++channel) rest[channel] -= light[channel];
      addGroup(light, mFactors[group]);
    }
    addGroup(rest, mFactors.back());
    // Groups can add up to more than the beauty, for instance when each was denoised on its own.
    // The rest is then negative and could pull the mix below 0.
    for (int channel = 0; channel < 3; ++channel) mixed[channel] = std::max(mixed[channel], 0.f);
    return mixed;
  }

  void prepareSamplingFocus() {
    auto focus = mLayout.elements[mChannel].data.samplingFocus.get();
    mFocusScale = focus.multiplier.get();
    if (!focus.relativeOutput.get()) return;
    double sum = 0;
    for (int64_t i = 0; i < mLayout.getPixelCount(); ++i) sum += (*mLayout.sums)[i].count;
    // Relative to the average count: counts of 1, 1, 2 and 4 add up to 8 over 4 pixels, so the
    // scale is halved and a pixel with the average of 2 shows exactly the multiplier.
    if (sum > 0) mFocusScale *= float(double(mLayout.getPixelCount()) / sum);
  }

  // Only borrowed, like the denoised images: the creator must hold both for as long as it reads.
  FrameStore::Layout const& mLayout;
  DenoisedImages const* mDenoised;  // null: the plain samples
  float mDenoiseAmount = 0;
  int mChannel, mFinestStep;
  RenderElementType mType;
  Stack<int> mLights;
  Stack<Rgb> mFactors;
  bool mIsMixed = false;
  float mFocusScale = 1;
};

// One line of text on a dark band along the lower edge of the whole image.
void drawStamp(ImageBuffer& image, StringView text, bool onlyStamp) {
  // Sized by the whole image, not by the part at hand, so that parts read one by one fit together.
  // A width of 2400 gives a scale of 2 and a margin of 4.
  int scale = std::max(1, image.fullSize.x / 1200), margin = 2 * scale;
  int bandHeight = DotFont::HEIGHT * scale + 2 * margin;
  for (int row = 0; row < image.height && image.origin.y + row < bandHeight; ++row)
    for (int column = 0; column < image.width; ++column) {
      // Image rows run upwards, while y counts down from the top line of the text.
      int x = image.origin.x + column - margin, y = bandHeight - 1 - margin - image.origin.y - row;
      int character = x / scale / DotFont::WIDTH;
      // x is tested before `character` is used: a small negative x divides to 0 and would draw the
      // first letter into the margin.
      bool isInk = x >= 0 && y >= 0 && character < text.size() &&
                   DotFont::isSet(text[character], x / scale % DotFont::WIDTH, y / scale);
      Float4& pixel = image.at(column, row);
      for (int channel = 0; channel < 3; ++channel) pixel[channel] = isInk ? 1 : pixel[channel] * 0.3f;
      // The stamp element starts from an image without samples, so its band has to be given
      // coverage here.
      if (onlyStamp) pixel[3] = 1;
    }
}

}

SharedPtr<KeptGlow const> FrameStore::findGlow(GlowKey const& key) const {
  std::lock_guard guard(mLock);
  return mGlow && mGlow->key == key ? mGlow : SharedPtr<KeptGlow const>();
}
void FrameStore::keepGlow(SharedPtr<KeptGlow const> glow) const {
  std::lock_guard guard(mLock);
  std::swap(mGlow, glow);  // the former one ends outside the lock
}

ImageBuffer FrameStore::read(int channel, int flags, FrameRegion const& region, int step) const {
  SharedPtr<Layout> layout = getLayout();
  if (Testing::takeFault(Testing::Fault::ReadRegion)) throw Exception("The frame buffer could not be read");
  // Before there is a layout, only -1 and -2 pass this test and yield an empty image.
  if (channel < -2 || channel >= (layout ? layout->elements.size() : 0))
    throw Exception("The frame buffer has no such channel");
  if (!layout) return {};
  SharedPtr<DisplayChain const> display = getDisplay();

  // What an element does not want is left out.
  if (channel >= 0) {
    RenderElementData const& data = layout->elements[channel].data;
    if (!data.switchB.get()) flags &= ~ReadFlag::ToneMapped;
    if (!data.switchC.get()) flags &= ~ReadFlag::Effects;
  }
  bool onlyGlow = channel >= 0 && layout->elements[channel].getType() == RenderElementType::BloomGlare;
  bool onlyStamp = channel >= 0 && layout->elements[channel].getType() == RenderElementType::RenderStamp;
  // Coverage is read as it is: these two flags alone switch off denoising, tone mapping and
  // effects.
  if (channel == -2) flags = ReadFlag::Weighted | ReadFlag::Linear;

  SharedPtr<DenoisedImages const> denoised;
  if (flags & ReadFlag::Denoised) {
    std::lock_guard guard(mLock);
    denoised = mDenoised;
  }
  ChannelReader const reader(*layout, display.get(), denoised.get(), channel, mFinestStep);

  // Copies the part that lies on the grid of `step`, tile by tile.
  auto const collect = [&](FrameRegion part) {
    // With a step of 4, columns 5 to 14 start at 4 and give (10 + 3) / 4 = 3 columns: 4, 8 and 12.
    part.min = {part.min.x / step * step, part.min.y / step * step};
    ImageBuffer image((part.max.x - part.min.x + step - 1) / step, (part.max.y - part.min.y + step - 1) / step);
    image.origin = {part.min.x / step, part.min.y / step};
    image.fullSize = {(layout->size.x + step - 1) / step, (layout->size.y + step - 1) / step};
    if (onlyStamp) return image;
    forParts(layout->getTileCount(), 8, [&](int first, int end) {
      for (int tile = first; tile < end; ++tile) {
        FrameRegion const seen = intersect(layout->getTile(tile), part);
        if (seen.min.x >= seen.max.x || seen.min.y >= seen.max.y) continue;
        std::lock_guard guard(layout->tiles->locks[tile]);
        // Starts at the first grid line inside the tile. With a step of 64, the tile at 32 would
        // start at 64, which is its end, and gives nothing.
        for (int y = (seen.min.y + step - 1) / step * step; y < seen.max.y; y += step)
          for (int x = (seen.min.x + step - 1) / step * step; x < seen.max.x; x += step) {
            Float4 value = reader.read(x, y);
            // Turns the average back into a sum. The weight is the pixel's own, so one that only
            // borrowed a coarse neighbour's colour becomes 0.
            if (!(flags & ReadFlag::Weighted)) value = scaled(value, reader.getWeight(x, y));
            image.at((x - part.min.x) / step, (y - part.min.y) / step) = value;
          }
      }
    });
    return image;
  };

  // Through the display chain. Sharpening looks at what lies around a pixel, bloom and glare at the whole image.
  DisplayChain::Steps steps;
  steps.toneMapping = flags & ReadFlag::ToneMapped;
  steps.effects = flags & ReadFlag::Effects;
  steps.onlyGlow = onlyGlow;
  FrameRegion const all{{0, 0}, layout->size};
  bool const isChained = display && !onlyStamp, hasGlow = isChained && display->hasGlow(steps);
  // The chain counts its margin in pixels of the image it gets, which are `step` pixels of the
  // layout apart.
  int const margin = isChained ? display->getMargin(steps) * step : 0;
  FrameRegion const wanted =
      intersect(all, {{region.min.x - margin, region.min.y - margin}, {region.max.x + margin, region.max.y + margin}});
  ImageBuffer image = collect(wanted);
  if (isChained) {
    // The glow is gathered from what this returns and added by applyRest, so the order of the
    // three matters. The bands below go through applyFirst too, or their glow would differ from
    // that of a whole image.
    display->applyFirst(image, steps);
    SharedPtr<KeptGlow const> glow;
    if (hasGlow) {
      GlowKey const key{layout.get(), display.get(), denoised.get(), layout->tiles->changes, channel, flags, step};
      glow = findGlow(key);
      if (!glow) {
        auto const made = makeSharedPtr<KeptGlow>();
        made->key = key;
        // The key compares addresses. As long as these objects live, no new one can have the same
        // address and match by mistake.
        made->owners = {layout, display, denoised};
        ImageBuffer bright = Glow::makeBright(image.fullSize);
        // The whole image is already at hand and need not be collected a second time.
        if (wanted == all) {
          display->getGlow().gather(image, 0, image.height, bright);
        } else {
          // In bands that fit into the processor's memory.
          int const height = std::max(64, margin * 4 / step), bands = (image.fullSize.y + height - 1) / height;
          forParts(bands, 1, [&](int first, int end) {
            for (int band = first; band < end; ++band) {
              int const start = band * height, last = std::min(start + height, image.fullSize.y);
              // Each band is read with the margin around it, so that applyFirst finds the
              // neighbours of its outer rows; only rows from start to last are gathered, and none
              // twice.
              ImageBuffer part =
                  collect(intersect(all, {{0, start * step - margin}, {layout->size.x, last * step + margin}}));
              display->applyFirst(part, steps);
              display->getGlow().gather(part, start, last, bright);
            }
          });
        }
        made->image = display->getGlow().make(bright);
        keepGlow(made);
        glow = made;
      }
    }
    display->applyRest(image, steps, glow ? &glow->image : nullptr);
  }

  // Elements are data for compositing, which has an element of its own for the stamp.
  if ((flags & ReadFlag::Stamp && channel == -1) || onlyStamp)
    if (String text = stampText ? stampText() : String(); !text.empty()) drawStamp(image, text, onlyStamp);
  // The surroundings are cut off only now, after the chain has used them. Rounding is the same as
  // in collect, so the size does not depend on whether there was a margin. The region must lie
  // inside the image, as the callers see to.
  if (margin > 0)
    image = image.cut({region.min.x / step, region.min.y / step},
                      {(region.max.x + step - 1) / step, (region.max.y + step - 1) / step});
  return image;
}

PixelBlock FrameStore::readRegion(int channel, int flags, FrameRegion const& region) const {
  recordCall(mCoreName, "readRegion", channel, flags, region);
  int width = std::max(region.max.x - region.min.x, 0), height = std::max(region.max.y - region.min.y, 0);
  FrameRegion inside = intersect(region, {{0, 0}, getSize()});
  bool isEmpty = inside.min.x >= inside.max.x || inside.min.y >= inside.max.y;
  // Gives read a size of zero instead of a negative one. It is still called, so a wrong channel
  // throws for an empty region too.
  if (isEmpty) inside.max = inside.min;
  ImageBuffer image = read(channel, flags, inside, 1);
  if (flags & ReadFlag::ToneMapped && !(flags & ReadFlag::Linear)) image.encode(false);

  PixelBlock block;
  block.rowLength = width;
  uint64_t bytes = uint64_t(width) * uint64_t(height) * sizeof(Float4);
  // The block leaves with this memory, and the receiver has to give it back with kestalFree, as
  // getImage does.
  auto* pixels = static_cast<Float4*>(kestalMalloc(bytes, 16));
  // What the region covers outside the image stays zero, in its fourth float too.
  std::uninitialized_value_construct_n(pixels, int64_t(width) * height);
  for (int y = 0; y < image.height && !isEmpty; ++y)
    for (int x = 0; x < image.width; ++x) {
      // The block has its top row first. For rows 10 to 20 the lowest image row goes to 20 - 1 -
      // 10 = 9, the last of the block. Columns shift likewise when the region starts left of the
      // image.
      int row = region.max.y - 1 - (inside.min.y + y);
      Float4& pixel = pixels[int64_t(row) * width + inside.min.x + x - region.min.x];
      pixel = image.at(x, y);
      if (!(flags & ReadFlag::Alpha)) pixel[3] = 1;
    }
  block.pixels = pixels->v;
  return block;
}

RegionPreview<Rgb> FrameStore::readPreview(int channel, int step, int flags, FrameRegion const& region) const {
  recordCall(mCoreName, "readPreview", channel, step, flags, region);
  RegionPreview<Rgb> preview;
  FrameRegion inside = intersect(region, {{0, 0}, getSize()});
  if (inside.min.x >= inside.max.x || inside.min.y >= inside.max.y) return preview;
  // A coarse image fills what it lacks where a sharp one stays around it.
  step = std::max({step, hasFormer() ? 1 : mFinestStep.load(), 1});
  ImageBuffer image = read(channel, flags, inside, step);
  if (!(flags & ReadFlag::Linear)) image.encode(true);

  preview.width = image.width;
  preview.height = image.height;
  // The size in image pixels, which getFullResolution needs to stretch a coarse preview again.
  preview.fullWidth = inside.max.x - inside.min.x;
  preview.fullHeight = inside.max.y - inside.min.y;
  preview.count = image.pixels.size();
  preview.pixels.resize(image.pixels.size());
  for (int y = 0; y < image.height; ++y)
    for (int x = 0; x < image.width; ++x) {
      // Previews have their top row first, while the image counts from the bottom.
      Float4 const& value = image.at(x, image.height - 1 - y);
      preview.pixels[y * image.width + x] = {value[0], value[1], value[2], flags & ReadFlag::Alpha ? value[3] : 1};
    }
  return preview;
}

BitmapImpl<Rgb, false> FrameStore::getImage(int channel, FrameRegion const& region, int flags) const {
  PixelBlock block = readRegion(channel, flags, region);
  // Gives the block back on every way out, also when making the bitmap throws.
  struct Free {
    float* pixels;
    ~Free() { kestalFree(pixels); }
  } guard{block.pixels};
  int height = std::max(region.max.y - region.min.y, 0);
  BitmapImpl<Rgb, false> image(block.rowLength, height);
  for (int i = 0; i < block.rowLength * height; ++i) {
    float const* pixel = block.pixels + int64_t(i) * 4;
    image.data()[i] = {pixel[0], pixel[1], pixel[2], pixel[3]};
  }
  return image;
}

template<> RegionPreview<Rgb> RegionPreview<Rgb>::getFullResolution() && {
  if (width == fullWidth && height == fullHeight) return std::move(*this);
  RegionPreview full;
  full.width = full.fullWidth = fullWidth;
  full.height = full.fullHeight = fullHeight;
  // Multiplied as 64-bit numbers, so that the product of two large sides does not overflow.
  full.count = int64_t(fullWidth) * fullHeight;
  if (full.count < 1 || width < 1 || height < 1) return full;
  full.pixels.resize(int(full.count));

  // Every pixel fills a square; the last column fills the rest of its rows.
  int scale = int(std::ceil(std::max(float(fullWidth) / float(width), float(fullHeight) / float(height))));
  // The test of row / scale keeps the loop from reading past the last row of the preview.
  for (int row = 0; row < fullHeight && row / scale < height; ++row)
    for (int column = 0; column < fullWidth; ++column)
      full.pixels[row * fullWidth + column] = pixels[row / scale * width + std::min(column / scale, width - 1)];
  return full;
}

}
