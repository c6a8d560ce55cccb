/*
 * Turns a frame's raw sample sums into an OpenEXR file and adds such files to a frame again.
 * write() describes the layout in a header, then copies and writes the region part by part.
 * merge() goes the other way: makeHeader() checks the header, samples from elsewhere are looked
 * through once, and then the samples are added, either through the image library or, when the file
 * has "nubrix:means", through PlainDump. The FrameStore methods at the end wrap this with streams
 * and paths, turn exceptions into results and keep the counts of passes and time. describe() and
 * makeHeader() must agree on names and number formats.
 */
#include "nubrixcore/src/frame/DumpFile.h"

#include <optional>
#include <sstream>

#include "images/ImageLibrary.h"
#include "kestal/FileUtils.h"
#include "nubrixcore/src/basics/CallRecorder.h"
#include "nubrixcore/src/frame/ImageFilters.h"
#include "nubrixcore/src/frame/TakenDump.h"

namespace Kestal::Nubrix {

namespace {

constexpr int FILE_TILE = 2 * TileSamples::SIZE;
constexpr int MAX_SIDE = 1 << 17, MAX_ELEMENTS = 1000;
constexpr int64_t MOST_PASSES = 1'000'000'000, LONGEST_TIME = MOST_PASSES * 1000;  // ms

// The library sorts channels in its own way: where each of ours is in the file; empty when one is missing.
std::vector<int> findChannels(Images::FileHeader const& file, PixelRecord const& record) {
  std::vector<int> places;
  for (std::string const& name : record.getNames()) {
    auto at = std::find(file.channels.begin(), file.channels.end(), name);
    if (at == file.channels.end()) return {};
    places.push_back(int(at - file.channels.begin()));
  }
  return places;
}

// Streams of the foundation for the image library; places count from where the stream stood.
class OutputContent final : public Images::Content {
 public:
  explicit OutputContent(Io::SeekableBinaryOutputStream& stream) : mStream(stream), mStart(stream.tellp()) {}
  uint64_t getSize() const override { return mSize; }
  size_t read(void*, size_t, uint64_t) override { return 0; }
  bool write(void const* data, size_t size, uint64_t place) override try {
    // Writes that follow on from each other need no seek; only a jump to another place moves the
    // stream.
    if (place != mPlace) mStream.seekp(mStart + int64_t(place));
    mStream.write(data, int64_t(size));
    mPlace = place + size;
    // A write further back must not make the file look shorter: 100 bytes, then 8 at place 20,
    // leave the size at 100.
    mSize = std::max(mSize, mPlace);
    return true;
  } catch (Exception const&) { return false; }

 private:
  Io::SeekableBinaryOutputStream& mStream;
  int64_t const mStart;
  uint64_t mPlace = 0, mSize = 0;
};

class InputContent final : public Images::Content {
 public:
  explicit InputContent(Io::SeekableBinaryInputStream& stream) : mStream(stream), mStart(stream.tellg()) {
    stream.seekg(0, Io::SeekOrigin::End);
    mSize = uint64_t(stream.tellg() - mStart);
    stream.seekg(mStart);
  }
  uint64_t getSize() const override { return mSize; }
  size_t read(void* buffer, size_t size, uint64_t place) override try {
    // Seek and read belong together: a second thread between them would move the stream, and this
    // one would get the wrong bytes.
    std::lock_guard guard(mLock);
    if (place >= mSize) return 0;
    mStream.seekg(mStart + int64_t(place));
    return size_t(mStream.read(buffer, int64_t(std::min<uint64_t>(size, mSize - place))));
  } catch (Exception const&) { return 0; }

 private:
  Io::SeekableBinaryInputStream& mStream;
  SimpleLock mLock;
  int64_t const mStart;
  uint64_t mSize = 0;
};

// One line per element: type, filter, switches, name.
std::string describeElements(FrameStore::Layout const& layout) {
  std::ostringstream text;
  for (ElementChannel const& element : layout.elements) {
    RenderElementData const& data = element.data;
    std::string name = data.name.get().toUtf8();
    // A line break in a name would start a new line, which parseElements() would take for another
    // element.
    std::replace(name.begin(), name.end(), '\n', ' ');
    text << int(element.getType()) << ' ' << data.filter.get() << ' ' << data.switchA.get() << ' ' << data.switchB.get()
         << ' ' << data.switchC.get() << ' ' << data.switchD.get() << ' ' << name << '\n';
  }
  return text.str();
}

Stack<DumpFile::Element> parseElements(std::string const& text) {
  Stack<DumpFile::Element> elements;
  std::istringstream lines(text);
  // "3 1 0 0 1 0 Key light" gives type 3, filter on, the third switch on and the name "Key light".
  // Reading stops at the first line that does not fit; the elements before it stay, and
  // makeHeader() compares them with the channel count afterwards.
  for (std::string line; std::getline(lines, line) && elements.size() < MAX_ELEMENTS;) {
    std::istringstream words(line);
    DumpFile::Element element;
    int type = 0;
    words >> type >> element.filter;
    for (bool& isOn : element.switches) words >> isOn;
    if (!words) break;
    // Takes the one space before the name, so that spaces a name begins with are kept and an empty
    // name stays empty.
    words.get();
    std::string name;
    std::getline(words, name);
    element.type = RenderElementType(type);
    element.name = String::fromUtf8(name);
    elements.push_back(element);
  }
  return elements;
}

PixelRecord getRecord(Images::FileHeader const& file, DumpFile::Header const& header) {
  return {header.elements.size(), file.getNumber("nubrix:plans", 1) == 1, header.hasGuides,
          file.getNumber("nubrix:guides")};
}

Expected<DumpFile::Header> makeHeader(Images::FileHeader const& file) {
  DumpFile::Header header;
  header.size = {file.fullWidth, file.fullHeight};
  bool const isDump = file.getNumber("nubrix:dump") == 1 && file.tileSize == FILE_TILE;
  if (!isDump) return String("The file holds no samples of a render");
  if (header.size.x < 1 || header.size.y < 1 || header.size.x > MAX_SIDE || header.size.y > MAX_SIDE)
    return String("The image size in the file is not usable");
  // The file's rows go down, the core's go up.
  int top = header.size.y - file.top;
  // In an image 1080 high, a file region that begins at 100 and is 200 high gets the rows 780 to
  // 980. describe() does the reverse.
  header.region = {{file.left, top - file.height}, {file.left + file.width, top}};
  // Later steps use the region without asking again; addSamples() marks its rows in a list as long
  // as the image is high.
  if (header.region.min.x < 0 || header.region.min.y < 0 || header.region.max.x > header.size.x ||
      header.region.max.y > header.size.y)
    return String("The region in the file lies outside its image");
  header.elements = parseElements(file.getText("nubrix:elements"));
  int const guides = file.getNumber("nubrix:guides");
  header.hasGuides = guides > 0 && guides <= PixelRecord::GUIDES;
  if (file.getChannelCount() != getRecord(file, header).getSize())
    return String("The channels of the file do not fit its elements");

  // These counts need 64 bits and come as text. Base 10 is given because describe() pads with
  // zeros, which base 0 would read as octal.
  auto getNumber = [&](char const* name, int64_t absent) {
    std::string const text = file.getText(name);
    return text.empty() ? absent : int64_t(std::strtoll(text.c_str(), nullptr, 10));
  };
  // Negative passes are raised to 0 before the cast, which would turn them into a huge number.
  // Noise may be negative: -1 stands for unknown.
  header.stats = {uint64_t(std::max<int64_t>(getNumber("nubrix:passes", 0), 0)),
                  std::max<int64_t>(getNumber("nubrix:renderTime", 0), 0), getNumber("nubrix:noise", -1)};
  if (header.stats.passes > MOST_PASSES || header.stats.renderTimeMs > LONGEST_TIME)
    return String("No render makes as many passes as the file says, or takes as long");
  return header;
}

// Holds an opened file, or in `problem` the reason why `reader` is null. The reader works on
// `content` through a pointer, so `content` must stand first: it is made before the reader and
// destroyed after it, and an OpenDump must stay where it is.
struct OpenDump {
  InputContent content;
  std::unique_ptr<Images::TileReader> reader;
  String problem;
  // Only as OpenEXR: else the library tries what it has for all other formats on bytes that may come from anyone.
  explicit OpenDump(Io::SeekableBinaryInputStream& stream) : content(stream) {
    try {
      reader = Images::ImageLibrary::get().open("openexr", "dump.exr", &content);
    } catch (Images::Problem const& reason) {
      problem = "The file is no readable OpenEXR image: " + String::fromUtf8(reason.what());
    }
  }
};

// Files are written and read in parts, so that buffers stay small: some of the file's tiles that lie beside each other.
Stack<FrameRegion> split(FrameRegion const& region, int64_t partBytes, PixelRecord const& record) {
  int64_t const tileBytes = int64_t(sizeof(float)) * FILE_TILE * FILE_TILE * record.getSize();
  // A part is at most one row of file tiles high and as wide as fits into partBytes, but at least
  // one tile. If a tile takes 1 MiB, PART_BYTES gives parts eight tiles wide; 0 gives single
  // tiles, which readParts() uses.
  int const width = int(std::clamp<int64_t>(partBytes / tileBytes, 1, MAX_SIDE / FILE_TILE)) * FILE_TILE;
  Stack<FrameRegion> parts;
  // Counted from the upper edge, because the file's tiles start there: only the last row may be
  // lower than a tile.
  for (int top = region.max.y; top > region.min.y; top -= FILE_TILE)
    for (int left = region.min.x; left < region.max.x; left += width)
      parts.push_back({{left, std::max(top - FILE_TILE, region.min.y)}, {std::min(left + width, region.max.x), top}});
  return parts;
}
constexpr int64_t PART_BYTES = 8 << 20;

int64_t getFloatCount(FrameRegion const& part, PixelRecord const& record) {
  return int64_t(part.max.x - part.min.x) * (part.max.y - part.min.y) * record.getSize();
}

// Numbers all have one length, so that they can be written once the samples are there.
std::string describe(int64_t number) {
  char text[24];
  // The sign counts towards the 20 places: -1 has 19 digits after the minus. The lowest int64
  // fills just these 20, so the length never varies.
  std::snprintf(text, sizeof text, "%020lld", static_cast<long long>(number));
  return text;
}

Images::FileHeader describe(FrameStore::Layout const& layout, FrameRegion const& region, FileStats const& stats,
                            PixelRecord const& record, char const* compression) {
  Images::FileHeader file;
  file.width = region.max.x - region.min.x;
  file.height = region.max.y - region.min.y;
  file.left = region.min.x;
  file.top = layout.size.y - region.max.y;
  file.fullWidth = layout.size.x;
  file.fullHeight = layout.size.y;
  file.tileSize = FILE_TILE;
  file.number = Images::Number::Float;
  file.channels = record.getNames();
  file.texts["compression"] = compression;
  file.texts["nubrix:elements"] = describeElements(layout);
  file.texts["nubrix:passes"] = describe(int64_t(stats.passes));
  file.texts["nubrix:renderTime"] = describe(stats.renderTimeMs);
  file.texts["nubrix:noise"] = describe(stats.noise);
  file.numbers["nubrix:dump"] = 1;
  file.numbers["nubrix:guides"] = record.hasGuides ? PixelRecord::GUIDES : 0;
  file.numbers["nubrix:plans"] = record.hasPlans;
  return file;
}

std::unique_ptr<Images::TileWriter> startFile(Images::FileHeader const& file, OutputContent& content) {
  // A region that lies outside the image is empty after intersect(); write() turns this exception
  // into false.
  if (file.width < 1 || file.height < 1) throw Images::Problem("there is nothing to write");
  return Images::ImageLibrary::get().create("openexr", file, content);
}

// Calls visit(part, pixels) with all parts of the file. False: some tiles cannot be read.
template<class Visit>
bool readParts(Images::TileReader& input, DumpFile::Header const& header, PixelRecord const& record,
               Visit const& visit) {
  std::vector<float> pixels;
  auto const read = [&](FrameRegion const& part) {
    pixels.resize(size_t(getFloatCount(part, record)));
    int const top = header.size.y - part.max.y, end = header.size.y - part.min.y;
    try {
      input.readTiles(part.min.x, part.max.x, top, end, pixels.data());
    } catch (Images::Problem const&) { return false; }
    visit(part, pixels);
    return true;
  };
  bool isComplete = true;
  for (FrameRegion const& part : split(header.region, PART_BYTES, record)) {
    // visit has not seen a part that failed, so reading it again in single tiles adds nothing
    // twice, and one damaged tile costs no more than itself.
    if (read(part)) continue;
    // `&=` and not `&&`: the tiles after a damaged one still have to be read.
    for (FrameRegion const& tile : split(part, 0, record)) isComplete &= read(tile);
  }
  return isComplete;
}

// The library's order of channels becomes ours.
void sortChannels(std::vector<float>& pixels, std::vector<int> const& places) {
  int const size = int(places.size());
  forParts(int(pixels.size()) / size, 4096, [&](int first, int end) {
    // With places {2, 0, 1} a pixel stored as a b c becomes c a b. That needs a copy, as writing
    // in place would lose values still to be moved; each run of pixels has its own.
    std::vector<float> sorted(places.size());
    for (int64_t pixel = first; pixel < end; ++pixel) {
      float* const stored = &pixels[size_t(pixel * size)];
      for (int channel = 0; channel < size; ++channel) sorted[size_t(channel)] = stored[places[size_t(channel)]];
      std::copy(sorted.begin(), sorted.end(), stored);
    }
  });
}

// What the samples of others amount to.
struct Contents {
  bool arePossible = true;
  float mostSamples = 0;  // of a pixel
  double samples = 0, weights = 0;
  void add(float const* pixel) {
    arePossible &= PixelRecord::isPossible(pixel);
    mostSamples = std::max(mostSamples, pixel[PixelRecord::Count]);
    samples += pixel[PixelRecord::Count];
    weights += pixel[PixelRecord::Weight];
  }
  void add(Contents const& o) {
    arePossible &= o.arePossible;
    mostSamples = std::max(mostSamples, o.mostSamples);
    samples += o.samples;
    weights += o.weights;
  }
};

Contents getContents(PlainDump const& dump) {
  Contents all;
  SimpleLock lock;
  dump.visitRows(PixelRecord::Plan, [&](int left, int right, int, float const* values) {
    // Rows may come from several threads at once. Each is summed on its own, so the lock is taken
    // once a row and not once a pixel.
    Contents row;
    for (; left < right; ++left, ++values) {
      float pixel[PixelRecord::Plan];
      // A pixel's values do not lie side by side here: each is STEPS.value floats behind the one
      // before, and the next pixel is one float on.
      for (int i = 0; i < PixelRecord::Plan; ++i) pixel[i] = values[i * PlainDump::STEPS.value];
      row.add(pixel);
    }
    std::lock_guard guard(lock);
    all.add(row);
  });
  return all;
}

// False: impossible samples have been left out.
bool addTo(FrameStore::Layout& layout, PlainDump const& dump, PixelRecord const& record, Stack<int> const& targets) {
  std::atomic<bool> isComplete = true;
  dump.visitRows(record.getSize(), [&](int left, int right, int y, float const* values) {
    if (!record.addRow(layout, left, right, y, values, PlainDump::STEPS, targets)) isComplete = false;
  });
  ++layout.tiles->changes;
  return isComplete;
}

bool contains(Stack<int> const& targets, int target) {
  return std::find(targets.begin(), targets.end(), target) != targets.end();
}

// Elements are found by type and name; several may have the same. -1: the layout lacks it.
Stack<int> findTargets(Stack<DumpFile::Element> const& elements, FrameStore::Layout const& layout) {
  Stack<int> targets;
  for (DumpFile::Element const& element : elements) {
    int target = 0;
    // For a layout A, B, B, a file with B, B, C gives 1, 2, -1: the second B passes over the
    // target that is taken, and C runs off the end. Between elements that look alike, the order
    // decides.
    while (target < layout.elements.size() &&
           (contains(targets, target) || layout.elements[target].getType() != element.type ||
            layout.elements[target].data.name.get() != element.name))
      ++target;
    targets.push_back(target < layout.elements.size() ? target : -1);
  }
  return targets;
}

}

// Passes without samples would end the job early. There may be more than samples, since clean tiles are left out at
// times, and a dump that is taken while a pass runs lacks some of its samples.
uint64_t DumpFile::getMostPasses(float mostSamples) {
  constexpr float PASSES_PER_SAMPLE = 10;
  // 2.5 samples let 25 passes be believed, 0.01 still one, and 0 none.
  return uint64_t(std::ceil(mostSamples * PASSES_PER_SAMPLE));
}

bool DumpFile::write(Io::SeekableBinaryOutputStream& stream, FrameStore::Layout& layout, FrameRegion const& region,
                     FileStats const& stats) try {
  PixelRecord const record = PixelRecord::of(layout, true);
  OutputContent content(stream);  // first: an output that is given up writes to it until its end
  auto const output = startFile(describe(layout, region, stats, record, "zips"), content);
  std::vector<float> pixels;
  for (FrameRegion const& part : split(region, PART_BYTES, record)) {
    pixels.resize(size_t(getFloatCount(part, record)));
    record.copy(layout, part, pixels.data());
    int const top = layout.size.y - part.max.y, end = layout.size.y - part.min.y;
    output->writeTiles(part.min.x, part.max.x, top, end, pixels.data());
  }
  // Success is told only after finish(). A Problem ends as false here; other exceptions go up to
  // FrameStore::dump().
  output->finish();
  return true;
} catch (Images::Problem const&) { return false; }

// The library writes it, with room for the places of the tiles.
std::vector<uint8_t> DumpFile::makeHead(FrameStore::Layout const& layout, FrameRegion const& region,
                                        FileStats const& stats, PixelRecord const& record, std::string const& means) {
  Io::MemoryOutputStream stream;
  OutputContent content(stream);
  Images::FileHeader file = describe(layout, region, stats, record, "none");
  file.texts["nubrix:means"] = means;
  auto const output = startFile(file, content);
  auto const getTileCount = [](int length) { return (length + FILE_TILE - 1) / FILE_TILE; };
  // Each tile has an 8-byte entry in the table that ends the output so far, and tiles cut by the
  // edge count in full: a region 2.5 tiles wide and one high has 3 entries, so 24 bytes are left
  // off.
  int64_t const places =
      int64_t(sizeof(int64_t)) * getTileCount(region.max.x - region.min.x) * getTileCount(region.max.y - region.min.y);
  auto const* const bytes = static_cast<uint8_t const*>(stream.getData());
  // The bytes are copied before the locals go: `output` was never finished and may still write to
  // the stream when it is destroyed.
  return {bytes, bytes + stream.getWrittenLength() - places};
}

Expected<DumpFile::Header> DumpFile::readHeader(Io::SeekableBinaryInputStream& stream) {
  OpenDump dump(stream);
  if (!dump.reader) return dump.problem;
  return makeHeader(dump.reader->getHeader());
}

// The checks that refuse a file all come before findTargets(); after it, samples that are bad or
// cannot be read only make the result incomplete. With isOwn the look through the samples
// beforehand is left out.
Expected<MergeResult> DumpFile::merge(Io::SeekableBinaryInputStream& stream, FrameStore::Layout& layout, bool isOwn,
                                      double seconds, uint8_t const* inMemory) {
  OpenDump dump(stream);
  if (!dump.reader) return dump.problem;
  Images::FileHeader const& file = dump.reader->getHeader();
  Expected<Header> const header = makeHeader(file);
  if (!header) return header.error();
  if (header->size != layout.size) return String("The file has another image size");
  PixelRecord const record = getRecord(file, *header);
  std::vector<int> const places = findChannels(file, record);
  if (places.empty()) return String("The channels of the file do not fit its elements");
  // A few more elements than the picture has do no harm; thousands, well compressed, keep all processors busy.
  constexpr int MORE_CHANNELS = 64;
  if (!isOwn && record.getSize() > 2 * PixelRecord::of(layout, true).getSize() + MORE_CHANNELS)
    return String("The file has far more elements than the picture");

  // What comes from a client of the render network is read without the library, which takes ten times as long.
  std::optional<PlainDump> plain;
  // Declared out here so that the memory `plain` was given lasts through both readings below;
  // stays empty when the caller passes `inMemory`.
  std::vector<uint8_t> bytes;
  if (std::string const means = file.getText("nubrix:means"); !means.empty()) {
    size_t const size = dump.content.getSize();
    if (!inMemory) {
      bytes.resize(size);
      dump.content.read(bytes.data(), size, 0);
      inMemory = bytes.data();
    }
    plain.emplace(inMemory, int64_t(size), header->region, record, means);
    if (!plain->isPlain()) return String("A part of the file is missing or damaged");
  }

  MergeResult result{header->stats, false, header->region};
  if (!isOwn) {
    // One look at everything before the first sample is added: it could never be taken out again. Then it is read once
    // more: to keep it could cost more than the file itself.
    Contents contents;
    bool isWhole = true;
    if (plain) {
      contents = getContents(*plain);
    } else {
      isWhole = readParts(*dump.reader, *header, record, [&](FrameRegion const&, std::vector<float>& pixels) {
        // The loop ends at the first impossible pixel, as the file is refused then anyway. Pixels
        // are still in the library's order, so the values are picked through `places`;
        // sortChannels() is left to the second reading.
        for (auto pixel = pixels.begin(); pixel != pixels.end() && contents.arePossible;
             pixel += file.getChannelCount()) {
          float values[PixelRecord::Plan];
          for (int i = 0; i < PixelRecord::Plan; ++i) values[i] = pixel[places[size_t(i)]];
          contents.add(values);
        }
      });
    }
    if (!isWhole) return String("A part of the file is missing or damaged");
    if (!contents.arePossible) return String("The file holds colours or counts that no render has");
    constexpr double FASTEST = 4e9;  // samples a second: hundreds of processors that see nothing
    // The 1 leaves room for a merge right after the start: 4e9 samples at 0 seconds, 4e10 at 9.
    if (std::max(contents.samples, contents.weights) > FASTEST * (1 + seconds))
      return String("No machine takes as many samples as the file holds in the time since the render began");
    // What a part of the picture knows of its noise says nothing about the whole.
    result.stats.passes = std::min(result.stats.passes, getMostPasses(contents.mostSamples));
    result.stats.noise = -1;
  }

  Stack<int> const targets = findTargets(header->elements, layout);
  // What the picture has and the file lacks counts here; an element of the file with target -1
  // does not.
  for (int element = 0; element < layout.elements.size(); ++element) result.incomplete |= !contains(targets, element);
  if (plain) {
    result.incomplete |= !addTo(layout, *plain, record, targets);
    return result;
  }
  // The visitor sets the flag too. That is kept, because the right side of `|=` is evaluated
  // before the left one is read, as C++17 lays down.
  result.incomplete |=
      !readParts(*dump.reader, *header, record, [&](FrameRegion const& region, std::vector<float>& pixels) {
        sortChannels(pixels, places);
        result.incomplete |= !record.add(layout, region, pixels.data(), targets, isOwn);
      });
  return result;
}

// ---- the frame buffer's side

bool FrameStore::dump(FrameRegion const& region, Io::SeekableBinaryOutputStream& stream) const {
  Testing::recordCall(mCoreName, "dump", region);
  auto layout = getLayout();
  if (!layout) return false;
  try {
    return DumpFile::write(stream, *layout, intersect(region, {{0, 0}, layout->size}), mStats.getFileStats());
  } catch (Exception const&) {  // the stream's: no space, no permission
    return false;
  }
}

bool FrameStore::take(FrameRegion const& region, Function<uint8_t*(int64_t)> const& getRoom) {
  Testing::recordCall(mCoreName, "take", region);
  auto layout = getLayout();
  if (!layout) return false;
  try {
    // Asked last: the samples that still come may be none, and a pass that ended meanwhile would never be told.
    TakenDump dump(layout, intersect(region, {{0, 0}, layout->size}), getRoom);
    FileStats stats = mStats.getFileStats();
    stats.passes = dump.limitPasses(stats.passes);  // the others are told with the next samples
    dump.setStats(stats);
    dump.keepOut();
    // Last, so that nothing has been noted as reported if a step above throws.
    mStats.noteReported(stats);
    return true;
  } catch (std::exception const&) { return false; }
}

bool FrameStore::dump(FrameRegion const& region, Io::Path const& path) const {
  try {
    Io::replaceFile(path, [&](Io::FileOutputStream& file) {
      if (!dump(region, file)) throw Exception("There is nothing to write, or no space for it");
    });
    return true;
  } catch (Exception const&) { return false; }
}

Expected<MergeResult> FrameStore::merge(Io::SeekableBinaryInputStream& stream) {
  Testing::recordCall(mCoreName, "merge");
  return addSamples(stream, false);
}

Expected<MergeResult> FrameStore::merge(void const* dump, int64_t size) {
  Testing::recordCall(mCoreName, "merge");
  Io::MemoryInputStream stream(dump, size);
  // The address goes along with the stream, which spares merge() a copy of all bytes when the dump
  // has "nubrix:means".
  return addSamples(stream, false, static_cast<uint8_t const*>(dump));
}

Expected<MergeResult> FrameStore::addSamples(Io::SeekableBinaryInputStream& stream, bool isOwn,
                                             uint8_t const* inMemory) {
  if (Testing::takeFault(Testing::Fault::Merge)) return String("The samples could not be merged");
  auto layout = getLayout();
  if (!layout) return String("The frame buffer has no size yet");
  Expected<MergeResult> result = [&]() -> Expected<MergeResult> {
    try {
      // Milliseconds become the seconds that merge() wants, 90000 giving 90; they bound the
      // samples it believes.
      return DumpFile::merge(stream, *layout, isOwn, double(mTimeSinceClear.getElapsed()) / 1000, inMemory);
    } catch (Exception const& error) { return String::fromUtf8(error.what()); }
  }();
  if (!result) return result;
  // Taken only now, so that the long reading does not hold up whatever else needs mLock. A refused
  // file has returned already and leaves the counts as they were.
  std::lock_guard guard(mLock);
  mContent.passes += result->stats.passes;
  mContent.renderTimeMs += result->stats.renderTimeMs;
  // Replaced, not summed: after samples from elsewhere it is -1, whatever was known before.
  mContent.noise = result->stats.noise;
  if (mContent.passes > 0) mFinestStep = 1;
  mMergedRows.resize(size_t(layout->size.y));
  std::fill(mMergedRows.begin() + result->region.min.y, mMergedRows.begin() + result->region.max.y, true);
  return result;
}

Expected<MergeResult> FrameStore::addSamples(Io::Path const& path, bool isOwn) {
  try {
    Io::FileInputStream file;
    file.open(path);
    if (file.isOpen()) return addSamples(file, isOwn);
  } catch (Exception const& error) { return String::fromUtf8(error.what()); }
  return String("The file cannot be opened");
}

Expected<MergeResult> FrameStore::merge(Io::Path const& path) {
  Testing::recordCall(mCoreName, "merge", path);
  return addSamples(path, false);
}

bool FrameStore::sizeToImage(Io::Path const& path) {
  Testing::recordCall(mCoreName, "sizeToImage", path);
  try {
    Io::FileInputStream file;
    file.open(path);
    if (!file.isOpen()) return false;
    Expected<DumpFile::Header> header = DumpFile::readHeader(file);
    if (!header) return false;
    // Nothing of the frame's size or elements has changed up to here, so a file without a usable
    // header leaves them as they were.
    setSizeAndRegion(header->size, header->region);
    if (header->hasGuides) prepareGuides();
    clearElements();
    // Types, names and order are taken from the file, which is what lets findTargets() match them
    // when its samples are loaded.
    for (DumpFile::Element const& element : header->elements) {
      RenderElementData data;
      data.elementType = Variant<RenderElementType, int>(element.type);
      data.name = element.name;
      data.filter = element.filter;
      data.switchA = element.switches[0];
      data.switchB = element.switches[1];
      data.switchC = element.switches[2];
      data.switchD = element.switches[3];
      addElement(data, true);
    }
    return true;
  } catch (Exception const&) { return false; }
}

bool FrameStore::loadImage(Io::Path const& path) {
  Testing::recordCall(mCoreName, "loadImage", path);
  // Emptied first, as addSamples() only adds; a file that is refused therefore leaves the frame
  // without its former samples.
  clear({});
  setContent({});
  Expected<MergeResult> const result = addSamples(path, true);
  // False may still mean a partly filled frame: the readable parts of a damaged file have been
  // added by then.
  return result && !result->incomplete;
}

}
