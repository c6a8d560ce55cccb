/*
 * Writes frame values into one block of memory as an uncompressed tiled dump, and reads such a
 * dump back: a head, a table of tile places, then the tiles, each with a small head of its own.
 * TakenDump fills the block through visitTiles and, unless it is kept out, merges it into the
 * layout when destroyed. PlainDump checks that given bytes are laid out this way and hands out
 * their rows. Both sides share getPlace, getFileOrder and makeTileHead, so a change there alters
 * writing and reading together.
 */
#include "nubrixcore/src/TakenDump.h"

#include <array>
#include <bit>
#include <numeric>

#include "nubrixcore/src/ImageFilters.h"

namespace Kestal::Nubrix {

// Tiles to the left are all SIZE wide, so only the height of the row varies. A row just past the
// last is allowed: top stops at the height and the column adds no pixels, which gives the end of
// the last tile. If SIZE were 64, tile 1, 1 of a 100 x 70 region would have 64 * 100 + 64 * 6 =
// 6784 pixels and three tile heads before it.
int64_t PlainTiles::getPlace(int column, int row) const {
  int64_t const pixelBytes = int64_t(sizeof(float)) * channelCount, top = std::min(row * SIZE, height);
  int64_t const pixelsBefore = top * width + (row < getRows() ? int64_t(column) * SIZE * getHeight(row) : 0);
  int64_t const tilesBefore = int64_t(row) * getColumns() + column;
  return headSize + PLACE_BYTES * getColumns() * getRows() + HEAD_BYTES * tilesBefore + pixelBytes * pixelsBefore;
}

// The result maps a place in the file to a channel of the record, sorted by name: R, G, B gives 2,
// 1, 0.
static std::vector<int> getFileOrder(PixelRecord const& record) {
  std::vector<std::string> const names = record.getNames();
  std::vector<int> order(names.size());
  std::iota(order.begin(), order.end(), 0);
  std::sort(order.begin(), order.end(), [&](int a, int b) { return names[size_t(a)] < names[size_t(b)]; });
  return order;
}

// Data such as depths and identities stay exact, and so do weights, which would no longer equal each other.
static std::vector<bool> findLight(FrameStore::Layout const& layout, PixelRecord const& record) {
  std::vector<bool> isLight(size_t(record.getSize()));
  auto const mark = [&](int first, int count) { std::fill_n(isLight.begin() + first, count, true); };
  mark(PixelRecord::Red, 3);
  mark(PixelRecord::OddLuminance, 1);
  for (int element = 0; element < record.elementCount; ++element) {
    RenderElementType const type = layout.elements[element].getType();
    // Depends on the order of the enum: a type added before LightSelect counts as light and gets
    // rounded.
    bool const showsLight = type <= RenderElementType::LightSelect || type == RenderElementType::Caustics;
    if (showsLight && !layout.elements[element].keepsMainValue) mark(record.getElement(element), 3);
  }
  if (record.hasGuides) mark(record.getGuide(0), 8);
  return isLight;
}

// Clears the low 8 bits of the mantissa, rounding to the nearest value, and an exact half towards
// zero: a low byte of 0x80 goes down, 0x81 goes up. A carry into the exponent correctly gives the
// next power of two.
static float roundLight(float sum) {
  constexpr uint32_t REST = 0xff;
  return std::bit_cast<float>((std::bit_cast<uint32_t>(sum) + REST / 2) & ~REST);
}

// A tile's column, row, two zeros and the count of its bytes.
static std::array<int32_t, 5> makeTileHead(PlainTiles const& tiles, int column, int row) {
  int const floats = tiles.getWidth(column) * tiles.getHeight(row) * tiles.channelCount;
  return {column, row, 0, 0, int32_t(sizeof(float)) * floats};
}

// The callbacks work on one tile each and keep their row buffers per thread; what they share must
// be atomic, as mMostSamples is.
static void visitTiles(PlainTiles const& tiles, Function<void(int column, int row)> const& visit) {
  int const columns = tiles.getColumns();
  forParts(columns * tiles.getRows(), 1, [&](int first, int end) {
    for (int tile = first; tile < end; ++tile) visit(tile % columns, tile / columns);
  });
}

PlainDump::PlainDump(uint8_t const* bytes, int64_t size, FrameRegion const& region, PixelRecord const& record)
    : mData(bytes), mRegion(region), mRecordSize(record.getSize()), mPlaces(size_t(mRecordSize)) {
  std::vector<int> const order = getFileOrder(record);
  // The inverse of the file order: from a channel of the record to its place in a tile's line.
  for (int place = 0; place < mRecordSize; ++place) mPlaces[size_t(order[size_t(place)])] = place;
  mTiles = {0, region.max.x - region.min.x, region.max.y - region.min.y, mRecordSize};
  // With a head size of 0, getEnd() counts all but the head, so the rest of the size must be the
  // head. Only then do the places below fall inside the data.
  mTiles.headSize = size - mTiles.getEnd();
  mIsPlain = mTiles.headSize > 0;
  for (int row = 0; row < mTiles.getRows() && mIsPlain; ++row)
    for (int column = 0; column < mTiles.getColumns() && mIsPlain; ++column) {
      auto const head = makeTileHead(mTiles, column, row);
      mIsPlain = std::memcmp(mData + mTiles.getPlace(column, row), head.data(), sizeof head) == 0;
    }
}

void PlainDump::visitRows(int valueCount, Visit const& visit) const {
  visitTiles(mTiles, [&](int column, int row) {
    int const width = mTiles.getWidth(column);
    // The file runs downwards from the top, the region's y upwards with max.y exclusive.
    int const left = mRegion.min.x + column * PlainTiles::SIZE, top = mRegion.max.y - 1 - row * PlainTiles::SIZE;
    thread_local std::vector<float> values;
    values.resize(size_t(STEPS.value * mRecordSize));
    int64_t const lineBytes = int64_t(sizeof(float)) * width;
    uint8_t const* from = mData + mTiles.getPlace(column, row) + PlainTiles::HEAD_BYTES;
    for (int y = 0; y < mTiles.getHeight(row); ++y, from += lineBytes * mRecordSize) {
      // Values lie STEPS.value floats apart in record order, whatever the width. The buffer is
      // filled anew for each row, so a visitor must copy what it wants to keep.
      for (int value = 0; value < valueCount; ++value)
        std::memcpy(&values[size_t(value * STEPS.value)], from + lineBytes * mPlaces[size_t(value)], size_t(lineBytes));
      visit(left, left + width, top - y, values.data());
    }
  });
}

TakenDump::TakenDump(SharedPtr<FrameStore::Layout> layout, FrameRegion const& region, GetRoom const& getRoom)
    : mLayout(std::move(layout)),
      mRegion(region),
      mRecord(PixelRecord::of(*mLayout, false)),
      mOrder(getFileOrder(mRecord)),
      mIsLight(findLight(*mLayout, mRecord)) {
  std::vector<uint8_t> const head = DumpFile::makeHead(*mLayout, mRegion, {}, mRecord);
  mTiles = {int64_t(head.size()), region.max.x - region.min.x, region.max.y - region.min.y, mRecord.getSize()};
  mData = getRoom(mTiles.getEnd());
  if (!mData) throw OutOfMemoryException();
  std::copy(head.begin(), head.end(), mData);

  visitTiles(mTiles, [this](int column, int row) { takeTile(column, row); });
  ++mLayout->tiles->changes;
}

void TakenDump::takeTile(int column, int row) {
  int const width = mTiles.getWidth(column), height = mTiles.getHeight(row), channels = mRecord.getSize();
  int64_t const place = mTiles.getPlace(column, row);
  auto const head = makeTileHead(mTiles, column, row);
  static_assert(sizeof head == PlainTiles::HEAD_BYTES && sizeof place == PlainTiles::PLACE_BYTES);
  std::memcpy(mData + mTiles.headSize + sizeof place * size_t(row * mTiles.getColumns() + column), &place,
              sizeof place);
  uint8_t* to = static_cast<uint8_t*>(std::memcpy(mData + place, head.data(), sizeof head)) + sizeof head;

  Pixel const corner{mRegion.min.x + column * PlainTiles::SIZE, mRegion.max.y - row * PlainTiles::SIZE};
  thread_local std::vector<float> pixels;
  pixels.resize(size_t(PlainTiles::SIZE) * size_t(channels));
  float most = 0;
  for (int y = 0; y < height; ++y) {
    mRecord.takeRow(*mLayout, corner.x, corner.x + width, corner.y - 1 - y, pixels.data());
    for (int x = 0; x < width; ++x) most = std::max(most, pixels[size_t(x * channels + PixelRecord::Count)]);
    // Turns interleaved pixels into one line per channel, in file order.
    for (int const channel : mOrder) {
      float line[PlainTiles::SIZE];
      for (int x = 0; x < width; ++x) line[x] = pixels[size_t(x * channels + channel)];
      if (mIsLight[size_t(channel)]) std::transform(line, line + width, line, roundLight);
      std::memcpy(to, line, sizeof(float) * size_t(width));
      to += sizeof(float) * size_t(width);
    }
  }
  // Raises the shared maximum without a lock. A failed exchange reloads `known`: with 64 here,
  // finding 32 tries again, finding 128 ends the loop.
  for (float known = mMostSamples; known < most && !mMostSamples.compare_exchange_weak(known, most);) {}
}

TakenDump::~TakenDump() {
  if (mIsKeptOut || !mData) return;
  // Reads the block again, so the memory from getRoom must last until here unless the dump is kept
  // out.
  Io::MemoryInputStream stream(mData, mTiles.getEnd());
  DumpFile::merge(stream, *mLayout, true);
}

uint64_t TakenDump::limitPasses(uint64_t passes) const {
  return std::min(passes, DumpFile::getMostPasses(mMostSamples));
}

// The head is as long whatever they say.
void TakenDump::setStats(FileStats const& stats) {
  std::vector<uint8_t> const head = DumpFile::makeHead(*mLayout, mRegion, stats, mRecord);
  // The tiles are placed behind the first head, so one of another length would not fit. Checked
  // before copying, which leaves the old head whole on failure.
  if (int64_t(head.size()) != mTiles.headSize) throw Exception("The numbers of a dump have no room in it");
  std::copy(head.begin(), head.end(), mData);
}

}
