/*
 * Saves the accumulated samples of a frame buffer as a tiled OpenEXR file and adds such a file
 * back into a frame buffer. Writing goes through the region in tiles from the top row down and
 * hands the bytes to a stream through a proxy; reading checks the header first and then adds the
 * pixels one by one to the layout. Both sides rely on one channel order, that of getChannelNames.
 * Pixels are copied and changed under the lock of their render tile, the statistics under the
 * frame buffer's own lock. A merge needs a layout of the file's image size, so sizeToImage comes
 * before loadImage when the buffer has another size.
 */
#include "nubrixcore/src/DumpFile.h"

#include <OpenImageIO/filesystem.h>
#include <OpenImageIO/imageio.h>

#include <sstream>

#include "kestal/FileUtils.h"
#include "nubrixcore/src/CallRecorder.h"

namespace Kestal::Nubrix {

namespace {

// makeHeader accepts exactly this tile size, so another TileSamples::SIZE makes existing files
// unreadable.
constexpr int FILE_TILE = 2 * TileSamples::SIZE;
// A thousand elements are as many as the three digits in the channel names can number, 000 to 999.
constexpr int MAX_SIDE = 1 << 17, MAX_ELEMENTS = 1000;

// Channels before those of the elements; an element has four.
constexpr char const* FIXED_CHANNELS[] = {
    "R", "G", "B", "A", "weight", "count", "oddLuminance", "oddWeight", "planTarget", "planRate", "planPasses"};
// The 11 fixed channels are read by position in merge: in[4] to in[7] are the sums, in[8] to
// in[10] the plan, and the elements begin at in[11]. A new channel moves them all.
constexpr int FIXED_COUNT = int(std::size(FIXED_CHANNELS));

// The order here is the order in which write puts its values and merge expects them. Two elements
// and the guides give 11 + 4 * 2 + 4 * 2 = 27 names.
std::vector<std::string> getChannelNames(int elementCount, bool hasGuides) {
  std::vector<std::string> names(std::begin(FIXED_CHANNELS), std::end(FIXED_CHANNELS));
  for (int element = 0; element < elementCount; ++element)
    for (char const* channel : {"R", "G", "B", "weight"}) {
      char name[32];
      std::snprintf(name, sizeof name, "element%03d.%s", element, channel);
      names.push_back(name);
    }
  if (hasGuides)
    for (char const* guide : {"albedo", "normal"})
      for (char const* channel : {".R", ".G", ".B", ".weight"}) names.push_back(std::string(guide) + channel);
  return names;
}

// The library sorts channels in its own way: where each of ours is in the file; empty when one is missing.
std::vector<int> findChannels(OIIO::ImageSpec const& spec, DumpFile::Header const& header) {
  std::vector<int> places;
  for (std::string const& name : getChannelNames(header.elements.size(), header.hasGuides)) {
    auto at = std::find(spec.channelnames.begin(), spec.channelnames.end(), name);
    // The fixed names are always asked for, so a successful search is never empty and merge can
    // take empty as failure.
    if (at == spec.channelnames.end()) return {};
    places.push_back(int(at - spec.channelnames.begin()));
  }
  return places;
}

// Streams of the foundation for the image library; positions count from where the stream stood. Their exceptions end
// here: the library expects short counts.
template<class Work> bool succeeds(Work const& work) {
  try {
    work();
    return true;
  } catch (Exception const&) { return false; }
}

// Offsets of the library are relative to mStart: if the stream stood at 100, a seek to 8 goes to
// 108.
class OutputProxy : public OIIO::Filesystem::IOProxy {
 public:
  explicit OutputProxy(Io::SeekableBinaryOutputStream& stream)
      : IOProxy("dump.exr", Write), mStream(stream), mStart(stream.tellp()) {}
  char const* proxytype() const override { return "stream"; }
  int64_t tell() override { return mStream.tellp() - mStart; }
  bool seek(int64_t offset) override {
    return succeeds([&] { mStream.seekp(mStart + offset); });
  }
  // All or nothing: after an exception the library hears of 0 bytes, even if some have reached the
  // stream.
  size_t write(void const* data, size_t size) override {
    return succeeds([&] { mStream.write(data, int64_t(size)); }) ? size : 0;
  }

 private:
  Io::SeekableBinaryOutputStream& mStream;
  int64_t mStart;
};

class InputProxy : public OIIO::Filesystem::IOProxy {
 public:
  explicit InputProxy(Io::SeekableBinaryInputStream& stream)
      : IOProxy("dump.exr", Read), mStream(stream), mStart(stream.tellg()) {
    // The size is measured once, by a trip to the end and back. Exceptions are not caught here;
    // they leave the constructor and are dealt with in FrameStore.
    stream.seekg(0, Io::SeekOrigin::End);
    mSize = stream.tellg() - mStart;
    stream.seekg(mStart);
  }
  char const* proxytype() const override { return "stream"; }
  int64_t tell() override { return mPosition; }
  // Moves only the proxy's own position, held inside the data; the stream itself moves in pread.
  bool seek(int64_t offset) override {
    mPosition = std::clamp<int64_t>(offset, 0, mSize);
    return true;
  }
  size_t read(void* buffer, size_t size) override {
    size_t count = pread(buffer, size, mPosition);
    mPosition += int64_t(count);
    return count;
  }
  // Leaves mPosition alone. The lock keeps the seek and the read together, since the stream has a
  // single position. Near the end the count is cut: 100 bytes wanted at 950 of 1000 give 50. A
  // stream that throws gives 0.
  size_t pread(void* buffer, size_t size, int64_t offset) override {
    std::lock_guard guard(mLock);
    if (offset >= mSize) return 0;
    int64_t count = 0;
    succeeds([&] {
      mStream.seekg(mStart + offset);
      count = mStream.read(buffer, std::min(int64_t(size), mSize - offset));
    });
    return size_t(count);
  }
  size_t size() const override { return size_t(mSize); }

 private:
  Io::SeekableBinaryInputStream& mStream;
  SimpleLock mLock;
  int64_t mStart, mSize = 0, mPosition = 0;
};

// One line per element: type, filter, switches, name.
std::string describeElements(FrameStore::Layout const& layout) {
  std::ostringstream text;
  for (ElementChannel const& element : layout.elements) {
    RenderElementData const& data = element.data;
    std::string name = data.name.get().toUtf8();
    // A line break inside a name would begin a new element for parseElements.
    std::replace(name.begin(), name.end(), '\n', ' ');
    text << int(element.getType()) << ' ' << data.filter.get() << ' ' << data.switchA.get() << ' ' << data.switchB.get()
         << ' ' << data.switchC.get() << ' ' << data.switchD.get() << ' ' << name << '\n';
  }
  return text.str();
}

// Stops at the first line that does not parse or after MAX_ELEMENTS. The list is then too short
// for the channels, and makeHeader refuses the file by their number.
Stack<DumpFile::Element> parseElements(std::string const& text) {
  Stack<DumpFile::Element> elements;
  std::istringstream lines(text);
  for (std::string line; std::getline(lines, line) && elements.size() < MAX_ELEMENTS;) {
    std::istringstream words(line);
    DumpFile::Element element;
    int type = 0;
    words >> type >> element.filter;
    for (bool& isOn : element.switches) words >> isOn;
    // Asked before the name is read, because an empty name is allowed and would make getline fail.
    if (!words) break;
    // Takes the one blank between the last switch and the name, so that further blanks stay part
    // of the name.
    words.get();
    std::string name;
    std::getline(words, name);
    element.type = RenderElementType(type);
    element.name = String::fromUtf8(name);
    elements.push_back(element);
  }
  return elements;
}

Expected<DumpFile::Header> makeHeader(OIIO::ImageSpec const& spec) {
  DumpFile::Header header;
  header.size = {spec.full_width, spec.full_height};
  bool isDump = spec.get_int_attribute("nubrix:dump") == 1 && spec.nchannels >= FIXED_COUNT &&
                spec.tile_width == FILE_TILE && spec.tile_height == FILE_TILE;
  if (!isDump) return String("The file holds no samples of a render");
  if (header.size.x < 1 || header.size.y < 1 || header.size.x > MAX_SIDE || header.size.y > MAX_SIDE)
    return String("The image size in the file is not usable");
  // The file's rows go down, the core's go up.
  int top = header.size.y - spec.y;
  // Undoes the flip in write. With a full height of 100, spec.y = 10 and 30 rows, top is 90 and
  // the region goes from y = 60 up to 90.
  header.region = {{spec.x, top - spec.height}, {spec.x + spec.width, top}};
  if (header.region.min.x < 0 || header.region.min.y < 0 || header.region.max.x > header.size.x ||
      header.region.max.y > header.size.y)
    return String("The region in the file lies outside its image");
  header.elements = parseElements(std::string(spec.get_string_attribute("nubrix:elements")));
  header.hasGuides = spec.get_int_attribute("nubrix:guides") == 1;
  if (spec.nchannels != FIXED_COUNT + 4 * (header.elements.size() + (header.hasGuides ? 2 : 0)))
    return String("The channels of the file do not fit its elements");

  // Statistics are stored as decimal text, which holds 64 bits. A missing attribute gives the
  // value for absent; text without a number gives 0.
  auto getNumber = [&](char const* name, int64_t absent) {
    std::string text(spec.get_string_attribute(name));
    return text.empty() ? absent : int64_t(std::strtoll(text.c_str(), nullptr, 10));
  };
  // Negative passes are raised to 0 before the cast, where -1 would become an enormous count. The
  // noise may be negative: -1 stands for a file without it.
  header.stats = {uint64_t(std::max<int64_t>(getNumber("nubrix:passes", 0), 0)),
                  std::max<int64_t>(getNumber("nubrix:renderTime", 0), 0), getNumber("nubrix:noise", -1)};
  return header;
}

// The renderer counts on from such numbers, in integers.
bool isCount(float number) { return number >= 0 && number <= 1e9f; }

// The proxy is declared first so that it is destroyed last: the input reads through it as long as
// it exists. An empty stream is not offered to the library and leaves input null.
struct OpenDump {
  InputProxy proxy;
  std::unique_ptr<OIIO::ImageInput> input;
  explicit OpenDump(Io::SeekableBinaryInputStream& stream) : proxy(stream) {
    if (proxy.size() > 0) input = OIIO::ImageInput::open("dump.exr", nullptr, &proxy);
    if (!input) OIIO::geterror();  // taken, or the library keeps it for its next caller
  }
};

}

// The region must lie inside the layout, since pixels are addressed without a check;
// FrameStore::dump clips it before.
bool DumpFile::write(Io::SeekableBinaryOutputStream& stream, FrameStore::Layout const& layout,
                     FrameRegion const& region, FileStats const& stats) {
  int width = region.max.x - region.min.x, height = region.max.y - region.min.y;
  // A region wholly beside the frame arrives here turned around: 900 to 1000 clipped to a width of
  // 800 gives 800 - 900 = -100.
  if (width < 1 || height < 1) return false;
  bool const hasGuides = bool(layout.guides);
  int channelCount = FIXED_COUNT + 4 * (layout.elements.size() + (hasGuides ? 2 : 0));
  OIIO::ImageSpec spec(width, height, channelCount, OIIO::TypeDesc::FLOAT);
  spec.x = region.min.x;
  spec.y = layout.size.y - region.max.y;
  spec.full_width = layout.size.x;
  spec.full_height = layout.size.y;
  spec.tile_width = spec.tile_height = FILE_TILE;
  spec.channelnames = getChannelNames(layout.elements.size(), hasGuides);
  // This compression loses nothing, which matters because the sums are added to later.
  spec.attribute("compression", "zips");
  spec.attribute("nubrix:dump", 1);
  spec.attribute("nubrix:elements", describeElements(layout));
  spec.attribute("nubrix:guides", int(hasGuides));
  spec.attribute("nubrix:passes", std::to_string(stats.passes));
  spec.attribute("nubrix:renderTime", std::to_string(stats.renderTimeMs));
  spec.attribute("nubrix:noise", std::to_string(stats.noise));

  // The name only selects the format by its ending. No file of that name is made, as the proxy is
  // set before open.
  auto output = OIIO::ImageOutput::create("dump.exr");
  OutputProxy proxy(stream);
  if (!output || !output->set_ioproxy(&proxy) || !output->open("dump.exr", spec)) return false;

  Stack<float> pixels;
  pixels.resize(FILE_TILE * FILE_TILE * channelCount);
  for (int top = 0; top < height; top += FILE_TILE)
    for (int left = 0; left < width; left += FILE_TILE) {
      // The library takes whole tiles even at the right and lower edge; without this the rest
      // would hold values of the tile before.
      std::fill(pixels.begin(), pixels.end(), 0.f);
      for (int row = top; row < std::min(top + FILE_TILE, height); ++row)
        for (int column = left; column < std::min(left + FILE_TILE, width); ++column) {
          int x = region.min.x + column, y = region.max.y - 1 - row;
          // In 64 bits, as two sides of MAX_SIDE make 2^34 pixels.
          int64_t pixel = int64_t(y) * layout.size.x + x;
          int tile = y / TileSamples::SIZE * layout.tilesX + x / TileSamples::SIZE;
          // Taken for each pixel, because a file tile starts at the region's corner and can touch
          // several render tiles. The channels of one pixel belong together; different pixels may
          // come from different moments of a running render.
          std::lock_guard guard(layout.tiles->locks[tile]);
          float* out = &pixels[((row - top) * FILE_TILE + column - left) * channelCount];
          // Each call moves out onward, so the order of the calls is the order of the channels.
          auto put = [&](std::initializer_list<float> values) { out = std::copy(values.begin(), values.end(), out); };
          Float4 const& beauty = (*layout.beauty)[pixel];
          SampleSums const& sums = (*layout.sums)[pixel];
          put({beauty[0], beauty[1], beauty[2], beauty[3]});
          put({sums.weight, sums.count, sums.oddLuminance, sums.oddWeight});
          // The plan belongs to the tile and is repeated in each of its pixels, since the file has
          // room for values per pixel only.
          TilePlan const& plan = layout.tiles->plans[tile];
          put({plan.target, plan.rate, float(plan.passes)});
          for (ElementChannel const& element : layout.elements) {
            // An element without a plane still fills its four places, or everything behind it
            // would shift.
            Float4 value = element.plane ? (*element.plane)[pixel] : Float4();
            put({value[0], value[1], value[2], value[3]});
          }
          // Both guides share one plane: all albedo pixels, then all normals, one pixel count
          // further on.
          for (int guide = 0; hasGuides && guide < 2; ++guide) {
            Float4 const& value = (*layout.guides)[pixel + guide * layout.getPixelCount()];
            put({value[0], value[1], value[2], value[3]});
          }
        }
      if (!output->write_tile(spec.x + left, spec.y + top, 0, OIIO::TypeDesc::FLOAT, pixels.data())) return false;
    }
  // Some of the file is written only on closing, so success is not known before.
  return output->close();
}

// Leaves the pixels unread; sizeToImage needs only the description.
Expected<DumpFile::Header> DumpFile::readHeader(Io::SeekableBinaryInputStream& stream) {
  OpenDump dump(stream);
  if (!dump.input) return String("The file is no readable OpenEXR image");
  return makeHeader(dump.input->spec());
}

// Everything that refuses the file is checked before the first pixel changes. Later trouble, a
// broken tile or an impossible count, only marks the result incomplete, and the rest is still
// added.
Expected<MergeResult> DumpFile::merge(Io::SeekableBinaryInputStream& stream, FrameStore::Layout& layout,
                                      bool takesPlans) {
  OpenDump dump(stream);
  if (!dump.input) return String("The file is no readable OpenEXR image");
  OIIO::ImageSpec spec = dump.input->spec();
  Expected<Header> header = makeHeader(spec);
  if (!header) return header.error();
  if (header->size != layout.size) return String("The file has another image size");

  // Where each element of the file goes.
  MergeResult result;
  result.stats = header->stats;
  // One entry per element of the file, null where the layout has no match; such samples are
  // dropped.
  Stack<PixelPlane<Float4>*> targets;
  Stack<bool> keepsMainValue;
  Stack<bool> isFound;  // per element of the layout; several may have one name
  isFound.resize(layout.elements.size());
  for (Element const& element : header->elements) {
    targets.push_back(nullptr);
    keepsMainValue.push_back(false);
    for (int i = 0; i < layout.elements.size(); ++i) {
      ElementChannel const& own = layout.elements[i];
      // Equal elements pair up in order: the second of two with the same type and name skips the
      // first, which is already found. If the file has only one, the second stays unfound.
      if (isFound[i] || own.getType() != element.type || own.data.name.get() != element.name) continue;
      targets.back() = own.plane.get();
      keepsMainValue.back() = own.keepsMainValue;
      isFound[i] = true;
      break;
    }
  }
  // Only elements that the layout has and the file lacks count here, not the reverse.
  result.incomplete = std::find(isFound.begin(), isFound.end(), false) != isFound.end();
  std::vector<int> places = findChannels(spec, *header);
  if (places.empty()) return String("The channels of the file do not fit its elements");

  std::vector<float> in(places.size());
  Stack<float> pixels;
  pixels.resize(FILE_TILE * FILE_TILE * spec.nchannels);
  for (int top = 0; top < spec.height; top += FILE_TILE)
    for (int left = 0; left < spec.width; left += FILE_TILE) {
      if (!dump.input->read_tile(spec.x + left, spec.y + top, 0, OIIO::TypeDesc::FLOAT, pixels.data())) {
        // Takes the message away from the input; the loop then goes on with the tiles that can
        // still be read.
        dump.input->geterror();
        result.incomplete = true;
        continue;
      }
      for (int row = top; row < std::min(top + FILE_TILE, spec.height); ++row)
        for (int column = left; column < std::min(left + FILE_TILE, spec.width); ++column) {
          // The inverse of the flip in write: with a height of 100 and spec.y = 10, row 0 is y =
          // 89.
          int x = spec.x + column, y = layout.size.y - 1 - spec.y - row;
          int64_t pixel = int64_t(y) * layout.size.x + x;
          int tile = y / TileSamples::SIZE * layout.tilesX + x / TileSamples::SIZE;
          float const* stored = &pixels[((row - top) * FILE_TILE + column - left) * spec.nchannels];
          // From here on the values stand in the order of getChannelNames, whatever order the
          // library chose.
          for (size_t channel = 0; channel < places.size(); ++channel) in[channel] = stored[places[channel]];
          // No samples: the pixel, its tile's plan and the change counter stay untouched.
          if (in[5] == 0) continue;
          // Also catches NaN, for which both comparisons are false.
          if (!isCount(in[5])) {
            result.incomplete = true;
            continue;
          }
          std::lock_guard guard(layout.tiles->locks[tile]);
          ++layout.tiles->changes;
          auto add = [](Float4& sum, float const* value) {
            for (int channel = 0; channel < 4; ++channel) sum[channel] += value[channel];
          };
          // Raw sums can simply be added: 1.5 at weight 3 and 0.1 at weight 1 make 1.6 at weight
          // 4, a mean of 0.4, where averaging the two means would give 0.3.
          add((*layout.beauty)[pixel], in.data());
          (*layout.sums)[pixel].add({in[4], in[5], in[6], in[7]});
          // The plan is replaced, not added, and only for loadImage; a plain merge keeps the plans
          // of the layout. The limit of isCount, 1e9, also lets the passes fit an int.
          if (takesPlans && isCount(in[8]) && isCount(in[9]) && isCount(in[10]))
            layout.tiles->plans[tile] = {in[8], in[9], int(in[10])};
          for (int element = 0; element < targets.size(); ++element) {
            // Counted by the file's elements, matched or not: element 2 begins at in[11 + 8].
            float const* value = in.data() + FIXED_COUNT + 4 * element;
            if (!targets[element] || value[3] == 0) continue;
            // Such planes are not summed channel by channel; vote combines the two values. The
            // flag comes from the layout, since the file does not record it.
            if (keepsMainValue[element])
              ElementChannel::vote((*targets[element])[pixel], {{value[0], value[1], value[2], value[3]}});
            else
              add((*targets[element])[pixel], value);
          }
          // The guides stand behind all elements of the file. A layout without guides ignores
          // them, and the result is not incomplete for that.
          for (int guide = 0; header->hasGuides && layout.guides && guide < 2; ++guide)
            add((*layout.guides)[pixel + guide * layout.getPixelCount()],
                in.data() + FIXED_COUNT + 4 * (targets.size() + guide));
        }
    }
  return result;
}

// ---- the frame buffer's side

bool FrameStore::dump(FrameRegion const& region, Io::SeekableBinaryOutputStream& stream) const {
  Testing::recordCall(mCoreName, "dump", region);
  auto layout = getLayout();
  if (!layout) return false;
  FrameRegion inside{{std::max(region.min.x, 0), std::max(region.min.y, 0)},
                     {std::min(region.max.x, layout->size.x), std::min(region.max.y, layout->size.y)}};
  try {
    return DumpFile::write(stream, *layout, inside, mStats.getFileStats());
  } catch (Exception const&) {  // the stream's: no space, no permission
    return false;
  }
}

bool FrameStore::dump(FrameRegion const& region, Io::Path const& path) const {
  try {
    Io::replaceFile(path, [&](Io::FileOutputStream& file) {
      // The callback has no result to return, so failure leaves it as an exception and becomes
      // false below.
      if (!dump(region, file)) throw Exception("There is nothing to write, or no space for it");
    });
    return true;
  } catch (Exception const&) { return false; }
}

Expected<MergeResult> FrameStore::merge(Io::SeekableBinaryInputStream& stream) {
  Testing::recordCall(mCoreName, "merge");
  return addSamples(stream, false);
}

Expected<MergeResult> FrameStore::addSamples(Io::SeekableBinaryInputStream& stream, bool takesPlans) {
  if (Testing::takeFault(Testing::Fault::Merge)) return String("The samples could not be merged");
  auto layout = getLayout();
  if (!layout) return String("The frame buffer has no size yet");
  // Turns exceptions of the stream into an error value, so both kinds of failure take the same way
  // out.
  Expected<MergeResult> result = [&]() -> Expected<MergeResult> {
    try {
      return DumpFile::merge(stream, *layout, takesPlans);
    } catch (Exception const& error) { return String::fromUtf8(error.what()); }
  }();
  if (!result) return result;
  // Statistics follow only once the samples are in, even if incomplete. Passes and time add up,
  // 100 and 50 to 150; the noise cannot be added and is taken from the file.
  std::lock_guard guard(mLock);
  mContent.passes += result->stats.passes;
  mContent.renderTimeMs += result->stats.renderTimeMs;
  mContent.noise = result->stats.noise;
  if (mContent.passes > 0) mFinestStep = 1;
  return result;
}

Expected<MergeResult> FrameStore::addSamples(Io::Path const& path, bool takesPlans) {
  try {
    Io::FileInputStream file;
    file.open(path);
    if (file.isOpen()) return addSamples(file, takesPlans);
  } catch (Exception const& error) { return String::fromUtf8(error.what()); }
  // Reached when the file did not open but nothing was thrown either.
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
    // Nothing has changed up to here, so an unusable file leaves the frame buffer as it was.
    setSizeAndRegion(header->size, header->region);
    if (header->hasGuides) prepareGuides();
    clearElements();
    // Added in the file's order, which lets a later merge pair elements of equal type and name
    // correctly.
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
  // Samples and statistics are emptied first, so the file replaces them instead of adding to them.
  // The size is not adapted: a file of another size is refused and the buffer stays empty.
  clear({});
  setContent({});
  Expected<MergeResult> const result = addSamples(path, true);
  // False does not mean empty: after an incomplete merge the samples that could be read remain.
  return result && !result->incomplete;
}

}
