#pragma once

#include <array>

#include "kestal/Timer.h"
#include "nubrixcore/Core.h"
#include "nubrixcore/src/frame/PostProcess.h"

namespace Kestal::Nubrix {

// One record per pixel, rows from the bottom, zero at first. Throws OutOfMemoryException.
template<class T> class PixelPlane : public Polymorphic, Noncopyable {
 public:
  static_assert(std::is_trivially_copyable_v<T>);
  explicit PixelPlane(int64_t pixelCount)
      : mPixels(static_cast<T*>(kestalMallocClear(uint64_t(pixelCount) * sizeof(T)))) {}
  ~PixelPlane() override { kestalFree(mPixels); }
  T& operator[](int64_t i) { return mPixels[i]; }
  T const& operator[](int64_t i) const { return mPixels[i]; }

 private:
  T* mPixels;
};

// What the beauty channel's samples of a pixel amount to, beside their colours.
struct SampleSums {
  static constexpr float FIRST_IMPRESSION = 0.5f;  // the count of pixels whose sample the first whole one replaces
  float weight = 0, count = 0;
  float oddLuminance = 0, oddWeight = 0;  // the odd samples alone: the difference to all of them is the noise
  void add(SampleSums const& o) {
    weight += o.weight;
    count += o.count;
    oddLuminance += o.oddLuminance;
    oddWeight += o.oddWeight;
  }
  // One number of three: what the odd samples know of a guide. The signs are others in each of four pixels, so that
  // together they show a change of whatever kind, and as large as it is.
  static float mix(Rgb const& values, Pixel pixel) {
    bool const isOddColumn = pixel.x % 2, isOddRow = pixel.y % 2;
    return (isOddRow ? -values.r : values.r) + (isOddColumn ? -values.g : values.g) +
           (isOddRow != isOddColumn ? -values.b : values.b);
  }
};

// The samples of one pass over one tile, filled by one worker.
struct TileSamples {
  static constexpr int SIZE = 32, PIXELS = SIZE * SIZE;
  Pixel min, max;        // core coordinates
  Stack<Float4> beauty;  // sum of colour x weight; coverage x weight
  Stack<SampleSums> sums;
  Stack<Float4> elements;  // element after element; colour x weight, weight
  Stack<Float4> guides;    // albedo, then normals, each with the odd samples' mix; empty without denoising

  void begin(Pixel tileMin, Pixel tileMax, int elementCount, bool hasGuides);
  int getIndex(int x, int y) const { return (y - min.y) * SIZE + x - min.x; }
  Float4* getElement(int element) { return elements.data() + element * SIZE * SIZE; }
};

// How many samples each pixel of a tile has after its last pass, and how many every pass adds.
struct TilePlan {
  float target = 0, rate = 1;
  int passes = 0;
};

// One element's samples with what describes it.
struct ElementChannel {
  // Votes for a value in its place: value x votes, votes. Equal ones add up, others take each other's votes; so a mask
  // is clean along edges and in glass, where samples see now this, now that.
  static void vote(Float4& sum, Float4 const& added);

  RenderElementData data;
  SharedPtr<PixelPlane<Float4>> plane;  // null: computed from the other channels when it is read
  bool keepsMainValue = false;          // the value that most samples have instead of the average
  bool isFromFile = false;              // a dump knows its elements by type and name only
  bool isSameAs(RenderElementData const&) const;
  RenderElementType getType() const;
};

// Results of the denoiser: colours per sample weight.
struct DenoisedImages : Polymorphic {
  SharedPtr<PixelPlane<Float4>> beauty;
  Stack<SharedPtr<PixelPlane<Float4>>> elements;  // null: not denoised
};

struct TileStates : Polymorphic {
  std::unique_ptr<SimpleLock[]> locks;
  Stack<TilePlan> plans;            // written under the tile's lock by whoever renders it
  std::atomic<int64_t> changes{0};  // of samples; counted under the tile's lock
};

// What bloom and glare add to a picture, kept for the next look at a part of it.
struct GlowKey {
  void const *layout, *display, *denoised;
  int64_t changes;
  int channel, flags, step;
  bool operator==(GlowKey const&) const = default;
};
struct KeptGlow : Polymorphic {
  GlowKey key;
  std::array<SharedPtr<Polymorphic const>, 3> owners;  // so that no other object takes the address of one
  ImageBuffer image;
};

FrameRegion intersect(FrameRegion const&, FrameRegion const&);

// The parts of the image that are rendered: quadrangles in fractions of the image, y from the top. Empty: everything.
class RegionMask : public Polymorphic {
 public:
  RegionMask(ISettings const&, Pixel imageSize);
  bool accepts(int x, int y) const { return mPixels.empty() || mPixels[y * mWidth + x]; }
  bool acceptsAll() const { return mPixels.empty(); }

 private:
  int mWidth = 0;
  Stack<uint8_t> mPixels;  // rows from the bottom
};

class KeptPicture;  // KeptPicture.h

// The accumulated samples of all channels. Tiles have their own locks: a worker takes one to add a finished tile, a
// reader while it copies the tile. Changes of size or elements swap the whole layout, so that readers and workers that
// still hold the old one are never disturbed.
class FrameStore final : public IFrameBuffer {
 public:
  explicit FrameStore(String coreName, Stats& stats) : mCoreName(std::move(coreName)), mStats(stats) {}

  Pixel getSize() const override;
  FrameRegion getRegion() const override;
  void setSizeAndRegion(Pixel size, FrameRegion const& region) override;
  int addElement(RenderElementData const&) override;
  void clearElements() override;
  int getElementCount() const override;
  String getElementName(int index) const override;
  RenderElementData getElement(int index) const override;
  void setFullFrame(Optional<FrameRegion> const&, bool keepImage) override;
  bool hasImage() const override;
  bool hasFirstImpression() const override { return mFinestStep > 0; }
  PixelBlock readRegion(int channel, int flags, FrameRegion const&) const override;
  RegionPreview<Rgb> readPreview(int channel, int step, int flags, FrameRegion const&) const override;
  BitmapImpl<Rgb, false> getImage(int channel, FrameRegion const&, int flags) const override;
  bool dump(FrameRegion const&, Io::Path const&) const override;
  bool dump(FrameRegion const&, Io::SeekableBinaryOutputStream&) const override;
  bool take(FrameRegion const&, Function<uint8_t*(int64_t size)> const& getRoom) override;
  Expected<MergeResult> merge(Io::Path const&) override;
  Expected<MergeResult> merge(Io::SeekableBinaryInputStream&) override;
  Expected<MergeResult> merge(void const* dump, int64_t size) override;
  void clear(Optional<FrameRegion> const& region) override;
  bool sizeToImage(Io::Path const&) override;
  bool loadImage(Io::Path const&) override;

  // ---- for the renderer

  // Size, channels and sums as they are now; valid as long as it is held.
  struct Layout;
  SharedPtr<Layout> getLayout() const;
  // `count` is called in the same step: whoever takes these samples finds them counted.
  static void addTile(Layout&, TileSamples const&, TilePlan const&, Function<void()> const& count = {});

  void setDisplay(SharedPtr<DisplayChain const> display);
  SharedPtr<DisplayChain const> getDisplay() const;
  void setRegions(SharedPtr<RegionMask const>);
  SharedPtr<RegionMask const> getRegions() const;
  // Makes room for a render of regions: what lies around them in a whole picture stays as it is. False: there is
  // neither a region nor a picture.
  bool keepAround(RegionMask const&);
  // Regions that grew or moved while the render runs find nothing of the former picture. Before workers read them.
  void takeIn(RegionMask const&);
  bool hasFormer() const;  // around its regions
  void forgetFormer();     // the next render goes on with all that is there
  // Asked at every read that shows the stamp; an empty text: none. Set before the first read.
  Function<String()> stampText;
  SharedPtr<KeptPicture const> copyPicture() const;  // as it is shown now; null: there is none
  // Planes for what the denoiser wants to know; they stay while the size does.
  void prepareGuides();
  void setDenoised(SharedPtr<DenoisedImages const>);  // null: none
  // Samples are complete on every step-th pixel of every step-th row; 1 after a whole pass, 0 before anything.
  void setFinestStep(int step) { mFinestStep = step; }
  FrameBufferMemory getMemory() const;

  // What the sums contain, for renders that go on from them.
  void setContent(FileStats const&);
  FileStats getContent() const;
  // Whether each row was part of a merged file since the last whole clear, with samples or without.
  bool hasMergedAllRows() const;

 private:
  int addElement(RenderElementData const&, bool isFromFile);
  Expected<MergeResult> addSamples(Io::SeekableBinaryInputStream&, bool isOwn, uint8_t const* inMemory = nullptr);
  Expected<MergeResult> addSamples(Io::Path const&, bool isOwn);
  ImageBuffer read(int channel, int flags, FrameRegion const&, int step) const;
  SharedPtr<KeptGlow const> findGlow(GlowKey const&) const;  // null: it has to be made
  void keepGlow(SharedPtr<KeptGlow const>) const;
  template<class Change> void changeLayout(Change const&);  // on a copy that then takes the old one's place

  String mCoreName;
  Stats& mStats;             // dumps carry its numbers
  mutable SimpleLock mLock;  // guards what follows
  SharedPtr<Layout> mLayout;
  std::vector<bool> mFormer;       // pixels that still show the picture of before the render; empty: none
  Stack<ElementChannel> mRetired;  // removed, but found again when the same element is added anew
  Optional<FrameRegion> mFullFrame;
  SharedPtr<DisplayChain const> mDisplay;
  SharedPtr<RegionMask const> mRegions;
  SharedPtr<DenoisedImages const> mDenoised;
  mutable SharedPtr<KeptGlow const> mGlow;
  FileStats mContent;
  std::vector<bool> mMergedRows;
  Timer mTimeSinceClear;
  std::atomic<int> mFinestStep{0};
};

// Never changes once it is shared, except for the samples themselves.
struct FrameStore::Layout : Polymorphic {
  Pixel size;
  FrameRegion region;
  int tilesX = 0, tilesY = 0;
  SharedPtr<PixelPlane<Float4>> beauty, guides;  // guides as in TileSamples; null without denoising
  SharedPtr<PixelPlane<SampleSums>> sums;
  Stack<ElementChannel> elements;
  SharedPtr<TileStates> tiles;

  explicit Layout(Pixel size);
  int64_t getPixelCount() const { return int64_t(size.x) * size.y; }
  int getTileCount() const { return tilesX * tilesY; }
  FrameRegion getTile(int index) const;
  void clearPixel(int64_t index);  // its tile is locked
};

}
