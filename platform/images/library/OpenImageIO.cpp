/*
 * Implements the image library's interface with OpenImageIO, and is reached through
 * getImageLibrary() alone. A reader or writer translates between FileHeader and ImageSpec, passes
 * the bytes of a Content through an IOProxy, and turns each failed call into a Problem with the
 * library's own text. Opening and creating first make sure that the thread pool has threads, since
 * stopThreads() may have emptied it.
 */
#include <OpenImageIO/filesystem.h>
#include <OpenImageIO/imageio.h>
#include <OpenImageIO/thread.h>

#include "images/ImageLibrary.h"

namespace Images {
namespace {

using OIIO::ImageSpec;
using OIIO::TypeDesc;

constexpr char const *COLOR_SPACE = "oiio:ColorSpace", *PROFILE = "ICCProfile";

// The first line: the library repeats itself in further ones. Taken, or it keeps it for its next caller.
template<class Source> Problem takeProblem(Source const& source, char const* otherwise) {
  // Without a line break find() gives npos, and the whole text is taken.
  std::string const text = source.geterror(), first = text.substr(0, text.find('\n'));
  return Problem(first.empty() ? otherwise : first);
}
// Stands in as the source of the error when create() returned null and there is no input or output
// to ask.
struct Global {
  static std::string geterror() { return OIIO::geterror(); }
};

class Proxy final : public OIIO::Filesystem::IOProxy {
 public:
  Proxy(Content& content, Mode mode) : IOProxy("", mode), mContent(content) {}
  char const* proxytype() const override { return "content"; }
  size_t size() const override { return mContent.getSize(); }
  // Leaves m_pos alone, so that several threads can read at their own places; only read() and
  // write() move it.
  size_t pread(void* to, size_t count, int64_t place) override {
    return place < 0 ? 0 : mContent.read(to, count, uint64_t(place));
  }
  size_t read(void* to, size_t count) override {
    size_t const done = pread(to, count, m_pos);
    m_pos += int64_t(done);
    return done;
  }
  size_t write(void const* from, size_t count) override {
    // All or nothing: after a failure the position stays where it was.
    if (m_pos < 0 || !mContent.write(from, count, uint64_t(m_pos))) return 0;
    m_pos += int64_t(count);
    return count;
  }

 private:
  Content& mContent;
};

TypeDesc getType(Number number) {
  return number == Number::Byte    ? TypeDesc::UINT8
         : number == Number::Short ? TypeDesc::UINT16
         : number == Number::Half  ? TypeDesc::HALF
                                   : TypeDesc::FLOAT;
}
// Half is asked first, since it counts as a floating point type too. Doubles become Float, and
// whole numbers of more than 8 bits become Short.
Number getNumber(TypeDesc type) {
  return type == TypeDesc::HALF                                                ? Number::Half
         : type.is_floating_point()                                            ? Number::Float
         : type.basetype == TypeDesc::UINT8 || type.basetype == TypeDesc::INT8 ? Number::Byte
                                                                               : Number::Short;
}

FileHeader makeHeader(ImageSpec const& spec) {
  FileHeader header;
  header.width = spec.width;
  header.height = spec.height;
  header.left = spec.x;
  header.top = spec.y;
  header.fullWidth = spec.full_width;
  header.fullHeight = spec.full_height;
  // Tiles that are not square are reported as rows. Files with rows have 0 for both sides and get
  // 0 as well.
  header.tileSize = spec.tile_width == spec.tile_height ? spec.tile_width : 0;
  header.number = getNumber(spec.format);
  header.channels = spec.channelnames;
  // The names are what getChannelCount() counts, so there must be one per channel, even if it is
  // empty.
  header.channels.resize(size_t(spec.nchannels));
  header.alpha = spec.alpha_channel;
  // Only single whole numbers and texts are kept besides the colour space and the profile; values
  // of other types, such as floats, are dropped.
  for (OIIO::ParamValue const& value : spec.extra_attribs) {
    std::string const name(value.name());
    if (name == COLOR_SPACE)
      header.colorSpace = value.get_string();
    else if (name == PROFILE)
      header.profile.assign(static_cast<uint8_t const*>(value.data()),
                            static_cast<uint8_t const*>(value.data()) + value.datasize());
    else if (value.type() == TypeDesc::INT)
      header.numbers[name] = value.get_int();
    else if (value.type() == TypeDesc::STRING)
      header.texts[name] = value.get_string();
  }
  return header;
}

ImageSpec makeSpec(FileHeader const& header) {
  ImageSpec spec(header.width, header.height, header.getChannelCount(), getType(header.number));
  // Without a larger picture the spec keeps what its constructor set: the full size is the
  // picture's own, at 0, 0.
  if (header.fullWidth > 0) {
    spec.x = header.left;
    spec.y = header.top;
    spec.full_width = header.fullWidth;
    spec.full_height = header.fullHeight;
  }
  spec.tile_width = spec.tile_height = header.tileSize;
  spec.channelnames = header.channels;
  spec.alpha_channel = header.alpha;
  for (auto const& [name, value] : header.numbers) spec.attribute(name, value);
  for (auto const& [name, value] : header.texts) spec.attribute(name, value);
  // Set after the texts, so that these fields win over an entry of the same name there.
  if (!header.colorSpace.empty()) spec.attribute(COLOR_SPACE, header.colorSpace);
  if (!header.profile.empty())
    spec.attribute(PROFILE, TypeDesc(TypeDesc::UINT8, int(header.profile.size())), header.profile.data());
  return spec;
}

// The library knows only a plain function and a void pointer, so the Progress travels as that
// pointer. Its true is passed on and stops the work.
bool reportProgress(void* progress, float done) { return (*static_cast<Progress const*>(progress))(done); }

class LibraryReader final : public TileReader {
 public:
  LibraryReader(std::string const& format, std::string const& name, Content* content)
      : mInput(OIIO::ImageInput::create(format)) {
    if (!mInput) throw takeProblem(Global(), "it is of an unknown format");
    if (content) setContent(format, *content);
    ImageSpec settings, spec;
    // Otherwise the library multiplies colours by alpha: a stored 200 at half alpha would arrive
    // as 100.
    settings["oiio:UnassociatedAlpha"] = 1;
    // The proxy has to be set by now, as open() already reads the header through it.
    if (!mInput->open(name, spec, settings)) throw takeProblem(*mInput, "the file is damaged");
    if (spec.depth > 1) throw Problem("it holds no flat picture");
    mHeader = makeHeader(spec);
  }

  void read(int firstChannel, int endChannel, Number number, void* pixels, size_t stride,
            Progress const& progress) override {
    // Subimage 0 at its full size. With automatic strides a row takes `stride` times the width. An
    // empty Progress must become null, since calling it would throw.
    if (!mInput->read_image(0, 0, firstChannel, endChannel, getType(number), pixels, OIIO::stride_t(stride),
                            OIIO::AutoStride, OIIO::AutoStride, progress ? reportProgress : nullptr,
                            const_cast<Progress*>(&progress)))
      throw takeProblem(*mInput, "the file is damaged");
  }

  void readTiles(int left, int right, int top, int bottom, float* pixels) override {
    // The places are those of the larger picture, so they include the header's left and top. The 0
    // and 1 are the single layer of a flat picture.
    if (!mInput->read_tiles(0, 0, left, right, top, bottom, 0, 1, 0, mHeader.getChannelCount(), TypeDesc::FLOAT,
                            pixels))
      throw takeProblem(*mInput, "the file is damaged");
  }

 private:
  void setContent(std::string const& format, Content& content) {
    if (format == "jpeg") {  // wants all bytes at once
      mBytes.resize(content.getSize());
      // Shortened to what really arrived, so that the decoder never sees the unfilled rest.
      mBytes.resize(content.read(mBytes.data(), mBytes.size(), 0));
      mProxy = std::make_unique<OIIO::Filesystem::IOMemReader>(mBytes.data(), mBytes.size());
    } else {
      mProxy = std::make_unique<Proxy>(content, Proxy::Read);
    }
    // A format that cannot read through a proxy is refused here, instead of looking for a file of
    // that name.
    if (!mInput->supports("ioproxy") || !mInput->set_ioproxy(mProxy.get()))
      throw Problem("it can be read from files only");
  }

  // Declared before the proxy and so destroyed after it: for JPEG the proxy points into these
  // bytes, which must not be resized once it exists.
  std::vector<char> mBytes;
  std::unique_ptr<OIIO::Filesystem::IOProxy> mProxy;  // outlives its user
  std::unique_ptr<OIIO::ImageInput> mInput;
};

class LibraryWriter final : public TileWriter {
 public:
  LibraryWriter(std::string const& format, FileHeader const& header, Content& content)
      : mProxy(content, Proxy::Write), mOutput(OIIO::ImageOutput::create(format)) {
    if (!mOutput) throw takeProblem(Global(), "it is of an unknown format");
    // The proxy goes first, as open() may already write through it.
    check(mOutput->set_ioproxy(&mProxy) && mOutput->open(format, makeSpec(header)));
  }

  // The output's own spec is asked, because open() may replace a type that the format does not
  // have.
  Number getNumber() const override { return Images::getNumber(mOutput->spec().format); }
  void writeRows(int top, int bottom, float const* pixels) override {
    // Callers hand over floats whatever the file holds; the library converts them to the type of
    // its spec.
    check(mOutput->write_scanlines(top, bottom, 0, TypeDesc::FLOAT, pixels));
  }
  void writeTiles(int left, int right, int top, int bottom, float const* pixels) override {
    check(mOutput->write_tiles(left, right, top, bottom, 0, 1, TypeDesc::FLOAT, pixels));
  }
  // Closing writes what is still due, so it can fail like any row. Without this call such a
  // failure reaches nobody.
  void finish() override { check(mOutput->close()); }

 private:
  void check(bool isDone) const {
    if (!isDone) throw takeProblem(*mOutput, "it could not be encoded");
  }

  Proxy mProxy;  // outlives its user: an output that is given up writes to it until its end
  std::unique_ptr<OIIO::ImageOutput> mOutput;
};

class OpenImageIO final : public ImageLibrary {
  std::unique_ptr<TileReader> open(std::string const& format, std::string const& name, Content* content) override {
    startThreads();
    return std::make_unique<LibraryReader>(format, name, content);
  }
  std::unique_ptr<TileWriter> create(std::string const& format, FileHeader const& header, Content& content) override {
    startThreads();
    return std::make_unique<LibraryWriter>(format, header, content);
  }
  static void startThreads() {
    // A size of -1 lets the library choose the number of threads. A pool that has some is left as
    // it is.
    if (OIIO::default_thread_pool()->size() == 0) OIIO::default_thread_pool()->resize(-1);
  }
  void stopThreads() override { OIIO::default_thread_pool()->resize(0); }
};

}
}

// C linkage keeps the name unmangled, since ImageLibrary::get() finds this function by its text.
// Both must change together.
extern "C" __attribute__((visibility("default"))) Images::ImageLibrary* getImageLibrary() {
  static auto* const library = new Images::OpenImageIO;  // other threads may use it until the very end
  return library;
}
