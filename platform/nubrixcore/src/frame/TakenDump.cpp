/*
 * Moves the samples of a region out of the frame's layout into a dump of uncompressed tiles, and
 * reads such dumps back row by row. Writer and reader find a tile by the same formula and share
 * the channel order and the marks that tell which values are means. Means are sums divided by
 * their weight and rounded, so reading multiplies them back. While a `TakenDump` lives, the layout
 * lacks its samples; the destructor merges them again unless they are kept out.
 */
#include "nubrixcore/src/frame/TakenDump.h"

#include <array>
#include <bit>
#include <functional>
#include <numeric>

#include "nubrixcore/src/frame/ImageFilters.h"

namespace Kestal::Nubrix {

// Head, table of places, then the tiles, each behind its own small head. Only tiles at the right
// and bottom edges are smaller, so those before this one in its row have full width: with a size
// of 32 and an image of 100 x 50, tile (1, 1) has 32 * 100 + 32 * 18 = 3776 pixels before it. A
// row past the end adds no height.
int64_t PlainTiles::getPlace(int column, int row) const {
  int64_t const pixelBytes = int64_t(sizeof(float)) * channelCount, top = std::min(row * SIZE, height);
  int64_t const pixelsBefore = top * width + (row < getRows() ? int64_t(column) * SIZE * getHeight(row) : 0);
  int64_t const tilesBefore = int64_t(row) * getColumns() + column;
  return headSize + PLACE_BYTES * getColumns() * getRows() + HEAD_BYTES * tilesBefore + pixelBytes * pixelsBefore;
}

// The file sorts its channels by name: the result holds, for each place in the file, the channel's
// index in the record.
static std::vector<int> getFileOrder(PixelRecord const& record) {
  std::vector<std::string> const names = record.getNames();
  std::vector<int> order(names.size());
  std::iota(order.begin(), order.end(), 0);
  std::sort(order.begin(), order.end(), [&](int a, int b) { return names[size_t(a)] < names[size_t(b)]; });
  return order;
}

// The binary digits that means have. Data such as depths and identities stay exact, and so do weights.
static std::vector<int> findDigits(FrameStore::Layout const& layout, PixelRecord const& record) {
  constexpr int LIGHT = 12, DIRECTION = 16;
  std::vector<int> digits(size_t(record.getSize()));
  auto const mark = [&](int first, int count, int needed) { std::fill_n(digits.begin() + first, count, needed); };
  mark(PixelRecord::Red, 3, LIGHT);
  mark(PixelRecord::OddLuminance, 2, LIGHT);
  for (int element = 0; element < record.elementCount; ++element) {
    using enum RenderElementType;
    RenderElementType const type = layout.elements[element].getType();
    bool const isLight = type <= LightSelect || type == Caustics;
    bool const isDirection = type >= Normals && type <= NormalsDiscrepancy;
    if ((isLight || isDirection) && !layout.elements[element].keepsMainValue)
      mark(record.getElement(element), 3, isLight ? LIGHT : DIRECTION);
  }
  if (record.hasGuides) mark(record.getGuide(0), 8, LIGHT);
  return digits;
}

// Elements hold three values and then their weight, so the offsets 0, 1 and 2 all lead to 3.
// Everything else, guides included, goes by the pixel's own weight.
static int getWeight(PixelRecord const& record, int value) {
  bool const isOfElement = value >= record.getElement(0) && value < record.getGuide(0);
  return isOfElement ? value + 3 - (value - record.getElement(0)) % 4 : int(PixelRecord::Weight);
}

static float roundTo(int digits, float number) {
  // Twelve digits clear the lower 12 bits of the float. Adding nearly half of that range first
  // rounds to the nearest, and a carry runs on into the exponent correctly, as from just under 2
  // to 2.
  uint32_t const rest = (1u << (24 - digits)) - 1;
  return std::bit_cast<float>((std::bit_cast<uint32_t>(number) + rest / 2) & ~rest);
}

// A tile's column, row, two zeros and the count of its bytes.
static std::array<int32_t, 5> makeTileHead(PlainTiles const& tiles, int column, int row) {
  int const floats = tiles.getWidth(column) * tiles.getHeight(row) * tiles.channelCount;
  return {column, row, 0, 0, int32_t(sizeof(float)) * floats};
}

// Tiles are visited in parallel and in no fixed order, so `visit` may write only to what belongs
// to its tile or to the thread.
static void visitTiles(PlainTiles const& tiles, Function<void(int column, int row)> const& visit) {
  int const columns = tiles.getColumns();
  forParts(columns * tiles.getRows(), 1, [&](int first, int end) {
    for (int tile = first; tile < end; ++tile) visit(tile % columns, tile / columns);
  });
}

PlainDump::PlainDump(uint8_t const* bytes, int64_t size, FrameRegion const& region, PixelRecord const& record,
                     std::string const& means)
    : mData(bytes),
      mRegion(region),
      mRecord(record),
      mRecordSize(record.getSize()),
      mMeans(means),
      mPlaces(size_t(mRecordSize)) {
  std::vector<int> const order = getFileOrder(record);
  // The reverse of the file order: from a value's index to its place in the file.
  for (int place = 0; place < mRecordSize; ++place) mPlaces[size_t(order[size_t(place)])] = place;
  mTiles = {0, region.max.x - region.min.x, region.max.y - region.min.y, mRecordSize};
  // With a head of 0, `getEnd` counts all bytes but the head's; what is left of the size has to be
  // the head. If the dump is laid out differently, the tile heads are not found where expected and
  // it does not count as plain.
  mTiles.headSize = size - mTiles.getEnd();
  mIsPlain = mTiles.headSize > 0 && int(mMeans.size()) == mRecordSize;
  for (int row = 0; row < mTiles.getRows() && mIsPlain; ++row)
    for (int column = 0; column < mTiles.getColumns() && mIsPlain; ++column) {
      auto const head = makeTileHead(mTiles, column, row);
      mIsPlain = std::memcmp(mData + mTiles.getPlace(column, row), head.data(), sizeof head) == 0;
    }
}

// `valueCount` has to include the weight of each mean among the values, or the product uses stale
// numbers. Rows are stored from the top while y grows upwards, hence `top - y`. The values handed
// to `visit` last only until the thread's next row.
void PlainDump::visitRows(int valueCount, Visit const& visit) const {
  visitTiles(mTiles, [&](int column, int row) {
    int const width = mTiles.getWidth(column);
    int const left = mRegion.min.x + column * PlainTiles::SIZE, top = mRegion.max.y - 1 - row * PlainTiles::SIZE;
    thread_local std::vector<float> values;
    values.resize(size_t(STEPS.value * mRecordSize));
    int64_t const lineBytes = mTiles.getLineBytes(column), planeBytes = lineBytes * mTiles.getHeight(row);
    uint8_t const* from = mData + mTiles.getPlace(column, row) + PlainTiles::HEAD_BYTES;
    for (int y = 0; y < mTiles.getHeight(row); ++y, from += lineBytes) {
      auto const getLine = [&](int value) { return &values[size_t(value * STEPS.value)]; };
      for (int value = 0; value < valueCount; ++value)
        std::memcpy(getLine(value), from + planeBytes * mPlaces[size_t(value)], size_t(lineBytes));
      // Starts after all lines are copied, since an element's weight lies behind its values.
      // Weights themselves are not marked as means and stay as they are.
      for (int value = 0; value < valueCount; ++value)
        if (mMeans[size_t(value)] == '1')
          std::transform(getLine(value), getLine(value) + width, getLine(getWeight(mRecord, value)), getLine(value),
                         std::multiplies());
      visit(left, left + width, top - y, values.data());
    }
  });
}

TakenDump::TakenDump(SharedPtr<FrameStore::Layout> layout, FrameRegion const& region, GetRoom const& getRoom)
    : mLayout(std::move(layout)),
      mRegion(region),
      mRecord(PixelRecord::of(*mLayout, false)),
      mOrder(getFileOrder(mRecord)),
      mDigits(findDigits(*mLayout, mRecord)) {
  std::vector<uint8_t> const head = DumpFile::makeHead(*mLayout, mRegion, {}, mRecord, getMeans());
  mTiles = {int64_t(head.size()), region.max.x - region.min.x, region.max.y - region.min.y, mRecord.getSize()};
  // Asked for before any sample is taken, so a failure here leaves the layout as it was. The
  // destructor still reads this memory, which therefore has to outlast the object.
  mData = getRoom(mTiles.getEnd());
  if (!mData) throw OutOfMemoryException();
  std::copy(head.begin(), head.end(), mData);

  visitTiles(mTiles, [this](int column, int row) { takeTile(column, row); });
  ++mLayout->tiles->changes;
}

// Takes whole pixels row by row but writes them by channel: all lines of one channel in the tile,
// then those of the next.
void TakenDump::takeTile(int column, int row) {
  int const width = mTiles.getWidth(column), height = mTiles.getHeight(row), channels = mRecord.getSize();
  int64_t const place = mTiles.getPlace(column, row);
  auto const head = makeTileHead(mTiles, column, row);
  static_assert(sizeof head == PlainTiles::HEAD_BYTES && sizeof place == PlainTiles::PLACE_BYTES);
  std::memcpy(mData + mTiles.headSize + sizeof place * size_t(row * mTiles.getColumns() + column), &place,
              sizeof place);
  uint8_t* const to = static_cast<uint8_t*>(std::memcpy(mData + place, head.data(), sizeof head)) + sizeof head;
  int64_t const lineBytes = mTiles.getLineBytes(column);

  Pixel const corner{mRegion.min.x + column * PlainTiles::SIZE, mRegion.max.y - row * PlainTiles::SIZE};
  // One buffer for each thread, as several tiles are taken at once.
  thread_local std::vector<float> pixels;
  pixels.resize(size_t(PlainTiles::SIZE) * size_t(channels));
  float most = 0;
  for (int y = 0; y < height; ++y) {
    mRecord.takeRow(*mLayout, corner.x, corner.x + width, corner.y - 1 - y, pixels.data());
    for (int x = 0; x < width; ++x) most = std::max(most, pixels[size_t(x * channels + PixelRecord::Count)]);
    uint8_t* line = to + lineBytes * y;
    for (int const channel : mOrder) {
      float numbers[PlainTiles::SIZE];
      for (int x = 0; x < width; ++x) numbers[x] = pixels[size_t(x * channels + channel)];
      if (int const digits = mDigits[size_t(channel)])
        for (int x = 0, weight = getWeight(mRecord, channel); x < width; ++x) {
          float const sum = pixels[size_t(x * channels + weight)];
          // A pixel without weight stores 0; the division would give NaN.
          numbers[x] = sum != 0 ? roundTo(digits, numbers[x] / sum) : 0;
        }
      std::memcpy(line, numbers, size_t(lineBytes));
      // On to the same row in the next channel's block.
      line += lineBytes * height;
    }
  }
  // Raises the shared maximum without a lock: a failed exchange loads the current value into
  // `known`, and the loop ends once that is no smaller than `most`.
  for (float known = mMostSamples; known < most && !mMostSamples.compare_exchange_weak(known, most);) {}
}

// What comes back are the rounded means times their weights, so sums can differ slightly from
// those taken.
TakenDump::~TakenDump() {
  if (mIsKeptOut || !mData) return;
  Io::MemoryInputStream stream(mData, mTiles.getEnd());
  DumpFile::merge(stream, *mLayout, true, 0, mData);
}

// One digit for each value in the record's order, not the file's; `PlainDump` demands exactly that
// many.
std::string TakenDump::getMeans() const {
  std::string means;
  for (int const digits : mDigits) means += digits ? '1' : '0';
  return means;
}

uint64_t TakenDump::limitPasses(uint64_t passes) const {
  return std::min(passes, DumpFile::getMostPasses(mMostSamples));
}

// The head is as long whatever they say.
void TakenDump::setStats(FileStats const& stats) {
  std::vector<uint8_t> const head = DumpFile::makeHead(*mLayout, mRegion, stats, mRecord, getMeans());
  if (int64_t(head.size()) != mTiles.headSize) throw Exception("The numbers of a dump have no room in it");
  std::copy(head.begin(), head.end(), mData);
}

}
