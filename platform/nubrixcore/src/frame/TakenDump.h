#pragma once

#include "nubrixcore/src/frame/DumpFile.h"

namespace Kestal::Nubrix {

// Where the samples lie in a dump on its way to another machine. It begins like an OpenEXR file without compression:
// the head, the places of its tiles as eight bytes each, the tiles one after another. A tile begins with its column,
// its row, two zeros and the count of its bytes, four bytes each. Its samples lie otherwise, as they shrink better so:
// all of one channel after those of another, in the order of the channels' names, rows from the top.
struct PlainTiles {
  static constexpr int SIZE = 2 * TileSamples::SIZE, HEAD_BYTES = 20, PLACE_BYTES = 8;
  int64_t headSize = 0;
  int width = 0, height = 0, channelCount = 0;

  int getColumns() const { return (width + SIZE - 1) / SIZE; }
  int getRows() const { return (height + SIZE - 1) / SIZE; }
  int getWidth(int column) const { return std::min(SIZE, width - column * SIZE); }
  int getHeight(int row) const { return std::min(SIZE, height - row * SIZE); }
  int64_t getPlace(int column, int row) const;
  int64_t getLineBytes(int column) const { return int64_t(sizeof(float)) * getWidth(column); }
  int64_t getEnd() const { return getPlace(0, getRows()); }
};

// Reads such a dump where it lies, on all processors.
class PlainDump : Noncopyable {
 public:
  PlainDump(uint8_t const* bytes, int64_t size, FrameRegion const&, PixelRecord const&, std::string const& means);
  bool isPlain() const { return mIsPlain; }  // else it is damaged
  // Calls visit(left, right, y, values) for all rows of its tiles, on many threads. Of the pixels' records only the
  // first values are there, so many: one of all pixels, then the next.
  static constexpr PixelRecord::Steps STEPS{PlainTiles::SIZE, 1};
  using Visit = Function<void(int left, int right, int y, float const* values)>;
  void visitRows(int valueCount, Visit const&) const;

 private:
  uint8_t const* const mData;
  FrameRegion const mRegion;
  PixelRecord const mRecord;
  int const mRecordSize;
  std::string const mMeans;  // by value of the record: '1' for those that are divided by the weight of their samples
  std::vector<int> mPlaces;  // of the record's values in the file's order
  PlainTiles mTiles;
  bool mIsPlain = false;
};

// Samples on their way out of a layout: a dump in one block of memory, which goes to another machine at once. Light is
// there as the mean of its samples, with one binary digit more than in the half floats that pictures are stored with:
// what follows is noise, which no line can compress. Unless they are kept out, the samples return at the end.
class TakenDump : Noncopyable {
 public:
  using GetRoom = Function<uint8_t*(int64_t size)>;  // null: there is none
  // Throws when there is no memory; then every sample is still where it was.
  TakenDump(SharedPtr<FrameStore::Layout>, FrameRegion const&, GetRoom const&);
  ~TakenDump();
  uint64_t limitPasses(uint64_t passes) const;  // to as many as a merge believes with these samples
  void setStats(FileStats const&);
  void keepOut() { mIsKeptOut = true; }

 private:
  void takeTile(int column, int row);
  std::string getMeans() const;  // as PlainDump wants to know them

  SharedPtr<FrameStore::Layout> const mLayout;
  FrameRegion const mRegion;
  PixelRecord const mRecord;
  std::vector<int> const mOrder;   // of the record's values in the file
  std::vector<int> const mDigits;  // by value of the record; 0: it is no mean, and exact
  PlainTiles mTiles;
  uint8_t* mData = nullptr;
  std::atomic<float> mMostSamples{0};  // of a pixel
  bool mIsKeptOut = false;
};

}
